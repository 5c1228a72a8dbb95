// Ways in which a script comes to change a record that it cannot mean, though no step has failed aloud.
// Private to this folder.
//
// - Deleting right behind a step that found no row would take the window's record: it gives 101 instead.
// - So does deleting a portal's row that belongs to another master by now: it only goes from the portal.
// - In a preview that the script has not entered itself, going to records turns pages, and the record stays
//   the same. From then on only global fields can be changed there.
// - A find that asks for nothing shows all records. They are not deleted or replaced, all of them or all but
//   some that were omitted, until others are chosen: that gives 400.
#pragma once

#include "runtime/scripts/steps.h"

#include <map>

namespace scripts {

class Guards { // of one run, with the scripts that it performs
public:
    Failure perform(StepCall &call); // the step, unless it is one of these

    // What it has put over the settings of which files, and below which place it keeps that.
    std::map<std::pair<int, Setting>, Bytes> brought;

private:
    Failure refusal(StepCall &call) const;

    // Files, by their ids
    int m_withoutRow = 0;               // where the step before found no row
    std::map<int, int> m_unasked;       // that a find for nothing has filled: choicesOf() them by then
    std::map<int, bool> m_isOwnPreview; // where a step has entered it, or, false, turned its pages before
};

} // namespace scripts
