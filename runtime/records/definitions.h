// The fields of a file as the record layer needs them: definitions with their formulas, and which follow from
// which. Private to this folder.
#pragma once

#include "runtime/formulas/formulas.h"

#include <unordered_map>

namespace records {
using namespace documents;

// A field that is worked out anew when something changes.
struct Dependent {
    Bytes field;
    bool whole = false; // all its repetitions; else the one that changed
    bool event = false; // a record was made or changed: values entered by the program are due
    bool operator==(const Dependent &) const = default;
};

// Whether a formula tells of the list that its record stands in: of its place there, or of how many there
// are.
bool readsList(const Reads &reads);

struct FieldInfo {
    FieldDefinition definition;
    Bytes code; // of a calculation, or of the one that enters its first value
    SummaryOptions summary;
    std::vector<Bytes> repeats;        // catalogue keys of what its code reads repetition by repetition
    bool single = false;               // a calculation with one result, however many repetitions it may have
    bool summarized = false;           // some summary follows from it
    bool readsOthers = false;          // something that it follows from lies in other records, or in lists
    std::vector<Dependent> dependents; // direct and indirect, in the order of evaluation

    int repetitions() const { return definition.options & Repeating ? definition.repetitions : 1; }
    bool is(FieldDefinition::StorageKind kind) const { return definition.storageKind == kind; }
};

struct Definitions {
    explicit Definitions(Document &document);

    const FieldInfo *field(const Bytes &key) const;

    std::unordered_map<Bytes, FieldInfo> fields;
    std::unordered_map<Bytes, Relationship> relationships;
    std::vector<Dependent> created, copied, modified, newDay; // what is due then
    std::vector<Bytes> checkedAtCommit, containers;
    std::vector<Bytes> uniqueSerials; // fields that number new records, and have no value twice
    std::vector<Bytes> uniqueCopied;  // the others of unique values that a copy takes over

private:
    void addBlankResults(Document &document);
    bool followsInAll(const Bytes &source, const std::vector<Dependent> &following,
                      const Bytes &dependent) const;
};

} // namespace records
