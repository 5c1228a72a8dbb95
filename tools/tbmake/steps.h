// Steps of scripts and of buttons.
#pragma once

#include "runtime/documents/scripts.h"
#include "runtime/exchange/export.h"
#include "runtime/exchange/import.h"
#include "runtime/pages/setup.h"
#include "runtime/records/finding.h"
#include "runtime/records/sorting.h"
#include "tools/tbmake/statements.h"

namespace maker {

// With a script, for its steps: one of each. Steps may share it, but none takes another's away.
struct KeptSettings {
    struct Import {
        exchange::ImportSettings settings;
        exchange::ImportOrder order;
        bool operator==(const Import &) const = default;
    };
    struct Export {
        exchange::ExportSettings settings;
        exchange::ExportPlan plan;
        bool operator==(const Export &) const = default;
    };
    std::optional<SortOrder> sortOrder;
    std::optional<std::vector<Request>> requests;
    std::optional<pages::Setup> paper;
    std::optional<Import> import;
    std::optional<Export> exports;

    bool isEmpty() const { return !sortOrder && !requests && !paper && !import && !exports; }
};
Step readStep(Place &place, const Line &line, KeptSettings &settings);
Step readStep(Place &place, const Line &line); // a single one, as buttons have it
void keepSettings(Place &place, const Bytes &script, const KeptSettings &settings, const Line &line);

bool readPaper(Words &words, pages::Setup &setup); // its next words; false when they are about something else
Bytes readFormula(Place &place, Words &words);     // the rest of the line, as steps store it
Bytes readLayout(Place &place, Words &words);      // its key
Bytes readScript(Document &document, Words &words);

} // namespace maker
