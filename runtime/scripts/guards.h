// Ways in which a script comes to change a record that it cannot mean, though no step has failed aloud.
// Private to this folder.
//
// - Deleting right behind a step that found no row would take the window's record: it gives 101 instead.
// - A portal's row that belongs to another record by now is not deleted either: it only goes from the portal,
//   and a loop over the rows comes to the others.
// - In a preview that the script has not entered itself, going to records turns pages, and the record stays
//   the same. From then on only global fields can be changed there.
#pragma once

#include "runtime/scripts/steps.h"

#include <map>
#include <set>

namespace scripts {

class Guards { // of one run, with the scripts that it performs
public:
    Failure perform(StepCall &call); // the step, unless it is one of these

    // What it has put over the settings of which files, and below which place it keeps that.
    std::map<std::pair<int, Setting>, Bytes> brought;

private:
    Failure refusal(StepCall &call) const;

    // Files, by their ids
    int m_withoutRow = 0;      // where the step before found no row
    std::set<int> m_previewed; // where a step has entered preview
    std::set<int> m_paged;     // where pages were turned before that
};

} // namespace scripts
