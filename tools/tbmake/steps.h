// Steps of scripts and of buttons.
#pragma once

#include "runtime/documents/scripts.h"
#include "runtime/pages/setup.h"
#include "runtime/records/finding.h"
#include "runtime/records/sorting.h"
#include "tools/tbmake/statements.h"

namespace maker {

struct KeptSettings { // with a script, for its steps that sort and find; one of each
    SortOrder sortOrder;
    std::vector<Request> requests;
    std::optional<pages::Setup> paper;
};
Step readStep(Place &place, const Line &line, KeptSettings &settings);
Step readStep(Place &place, const Line &line); // a single one, as buttons have it
void keepSettings(Place &place, const Bytes &script, const KeptSettings &settings, const Line &line);

bool readPaper(Words &words, pages::Setup &setup); // its next words; false when they are about something else
Bytes readFormula(Place &place, Words &words); // the rest of the line, as steps store it
Bytes readLayout(Place &place, Words &words);  // its key
Bytes readScript(Document &document, Words &words);

} // namespace maker
