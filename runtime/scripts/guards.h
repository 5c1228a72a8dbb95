// Ways in which a script comes to change a record that it cannot mean, though no step has failed aloud.
// Private to this folder.
//
// - Deleting right behind a step that found no row would take the window's record: it gives 101 instead.
// - A portal's row that belongs to another record by now is not deleted either: it only goes from the portal,
//   and a loop over the rows comes to the others.
// - Going to a related record would take a portal's row out of use, and the next row would be the first one
//   again. One that the script has gone to stays in use, until it is left or no further row is found. One
//   that only the person has entered does not: the window's record is meant then.
// - In a preview that the script has not entered itself, going to records turns pages, and the record stays
//   the same. From then on only global fields can be changed there.
// - A find that asks for nothing shows all records. They are not deleted or replaced, all of them or all but
//   some that were omitted, until others are chosen: that gives 400.
#pragma once

#include "runtime/scripts/steps.h"

#include <map>
#include <set>

namespace scripts {

class Guards { // of one run, with the scripts that it performs
public:
    Failure perform(StepCall &call); // the step, unless it is one of these

    // For the step that goes to a related record: whether the row in use stays so.
    bool keepsRow(int file);

    // What it has put over the settings of which files, and below which place it keeps that.
    std::map<std::pair<int, Setting>, Bytes> brought;

    std::set<int> unasked; // files that show all records since a find that asked for nothing

private:
    struct Row { // that a step has gone to
        Bytes master, record;
        bool isKept = false;
    };

    Failure refusal(StepCall &call) const;
    void followRow(StepCall &call);
    void leaveRow(StepCall &call);

    // Files, by their ids
    int m_withoutRow = 0;      // where the step before found no row
    std::map<int, Row> m_rows; // as long as they are in use
    std::set<int> m_previewed; // where a step has entered preview
    std::set<int> m_paged;     // where pages were turned before that
};

void followChoice(StepCall &call, const Failure &failure); // of records, by the step

} // namespace scripts
