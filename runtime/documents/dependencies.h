// Which fields follow from which: formulas, lookups and summaries, with what follows from those in turn. A
// file keeps it beside its fields, so that whoever changes a value need not look at every definition.
//
// Below [14] stands one list for each field that others follow from. It names them in the order in which they
// must be worked out. Lists of their own tell what is due for new records, for changed ones and on a new day.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

struct DependencyEntry {
    enum Kind : uint8_t {
        SameRepetition = 0,
        Whole = 1, // worked out once, whatever repetition changed
        AllRepetitions = 2,
        SummaryField = 3, // in the list of all only
        MatchField = 4    // `dependent` is a relationship: its related records change
    };
    uint8_t kind = SameRepetition;
    Bytes dependent;

    bool operator==(const DependencyEntry &) const = default;
};

// In place of a field's key.
inline const Bytes OfNewRecords = Key({0}), OfChangedRecords = Key({252}), OfNewDays = Key({253}),
                   OfAll = Key({255});

std::vector<DependencyEntry> dependencies(Document &document, const Bytes &field);

// After definitions or relationships changed. Calculations that read related, global or summary fields lose
// their stored values: those would not follow. `unstored` gets their keys.
Failure rebuildDependencies(Document &document, std::vector<Bytes> *unstored = nullptr);

// What a formula's code reads, and what else ties it to a moment.
struct Reads {
    std::vector<CatalogKey> values, aggregates; // repetition by repetition, and in all
    bool isVolatile = false;                    // asks for a summary's value
    bool emptyTest = false;                     // tells empty fields apart
    bool newDay = false;                        // works out anew every day
    std::vector<uint8_t> status;                // what it asks the status function for
    bool outside = false;                       // asks for chance, the program, other files or plug-ins
};
Reads readsOf(std::string_view code);

// Whether a formula for this field would in the end read the field itself.
bool isCircular(Document &document, const Bytes &field, std::string_view code);

} // namespace documents
