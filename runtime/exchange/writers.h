// The formats that rows can be written in.
//
//     ReplacingFile file(path);
//     if (Failure failure = file.begin()) return failure;
//     std::unique_ptr<RowWriter> writer = newWriter("SYLK", {.path = file.path()});
//     ... writer->begin(), write() for each row, finish()
//     return file.commit();
#pragma once

#include "runtime/exchange/characters.h"
#include "runtime/exchange/rows.h"

namespace exchange {

// What the formats' own columns say nothing about.
struct ColumnLook {
    std::optional<FieldFormat> format = {}; // of the layout, if values are to look as there
    bool global = false;                    // one value for all records
};

struct WriterOptions {
    std::string path = {}; // of an empty file
    CharacterSet characterSet = Utf8Set;
    Text title = {};                    // of what is exported: heads pages and layouts
    bool formatted = false;             // write what people see, `shown`, not the values
    std::vector<ColumnLook> looks = {}; // by column; may be shorter
};

// Null for a type that no format is written in. Types have four characters: "TABS", "DBF ".
std::unique_ptr<RowWriter> newWriter(std::string_view type, const WriterOptions &options);

} // namespace exchange
