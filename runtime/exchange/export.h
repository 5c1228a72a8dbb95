// Records of a solution on their way into a file, and what a file remembers of its last export.
//
//     ExportRequest request{.path = "/home/anna/clienti.csv", .order = exportOrder(document)};
//     request.settings.type = "COMS";
//     std::vector<Failure> remarks;
//     if (Failure failure = exportRecords(document, request, remarks)) ...
#pragma once

#include "runtime/exchange/characters.h"
#include "runtime/exchange/rows.h"

#include <map>

namespace exchange {

// ---- What a file remembers. The places are those of its lists; a script may keep copies of its own.

struct ExportSettings {
    bool formatted = false; // as the layout shows the values
    Text type = "TABS";
    CharacterSet characterSet = Utf8Set; // of files of this type
    CharacterSet ofTexts = Utf8Set;      // kept for others, where the type has one of its own

    void setType(const Text &type); // with the character set for it
    bool operator==(const ExportSettings &) const = default;
};
ExportSettings exportSettings(Document &document);
Failure writeExportSettings(Document &document, const ExportSettings &settings); // in an Action

struct ExportField {
    CatalogKey field;
    CatalogKey groupBy = {}; // of a summary: the field whose groups it is worked out for

    bool operator==(const ExportField &) const = default;
};
struct ExportPlan {
    std::vector<ExportField> fields;
    std::vector<CatalogKey> groupsBy; // one row for each of their groups, in place of each record

    bool operator==(const ExportPlan &) const = default;
};
ExportPlan exportOrder(Document &document);
Failure writeExportOrder(Document &document, const ExportPlan &order); // in an Action
// That of a script, which keeps it below a place of its own.
ExportPlan exportOrderIn(FileSlot slot, const Bytes &home);
Failure writeExportOrderIn(FileSlot slot, const Bytes &home, const ExportPlan &order);

// ---- Exporting

// The place of a field among those that the records are sorted by, from 1; 0 when they are not.
int groupLevel(Document &document, const CatalogKey &field);

struct ExportRequest {
    std::string path; // what stands there is replaced once the new file is whole
    ExportSettings settings = {};
    ExportPlan order = {};
    std::map<Bytes, FieldFormat> formats = {}; // by catalogue key, for formatted values
};
// What is shown, in its order. Asks nothing, and changes nothing but the file. Failed, and no file is made or
// changed: 1 the user stopped it, 401 there is no record, 410 no field, 102 one is gone, 800 the file is an
// open solution, 809 the disk is full. `remarks`: what the format had no room for.
Failure exportRecords(Document &document, const ExportRequest &request, std::vector<Failure> &remarks);

} // namespace exchange
