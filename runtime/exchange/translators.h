// The translator libraries beside the program; see translator.h.
#pragma once

#include "runtime/exchange/readers.h"

namespace exchange {

struct Translator {
    Text name;
    std::string code;                 // of its type
    std::vector<std::string> endings; // lower case
    std::string path;
};
const std::vector<Translator> &translators(); // looked for once
// "dBASE;DBF ,dbf,dbx": absent when the text is no such description.
std::optional<Translator> describedTranslator(std::string_view description);

Answer<std::unique_ptr<RowReader>> openTranslated(const Translator &translator, const ReaderOptions &options);

} // namespace exchange
