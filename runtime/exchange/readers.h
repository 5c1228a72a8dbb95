// The formats that rows can be read from.
//
//     const Text type = recognizedType(path);
//     Answer<std::unique_ptr<RowReader>> reader = openRows(type, {.path = path});
//     if (!reader) return reader.failure();
//     while (Answer<Row> row = (*reader)->next()) use(*row);
#pragma once

#include "runtime/exchange/characters.h"
#include "runtime/exchange/rows.h"

namespace exchange {

struct ReaderOptions {
    std::string path;
    CharacterSet characters = Utf8Set;     // of texts
    IntlFormats formats = SystemFormats(); // in which numbers and dates of sheets are shown
    Document *target = nullptr;            // whose password another solution file tries first
};

// 700: the file is damaged or of another type. 711: no translator for the type.
Answer<std::unique_ptr<RowReader>> openRows(std::string_view type, const ReaderOptions &options);

// By its name's ending, else by its content. Always answers a type, though maybe one that nothing here reads.
Text recognizedType(const std::string &path);
// UTF-8 where a text can be nothing else, and never where it cannot be; else `usual`.
CharacterSet recognizedCharacters(const std::string &path, CharacterSet usual);

} // namespace exchange
