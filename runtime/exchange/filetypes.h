// The types of files that records come from and go to, and the marks that texts of all types share.
#pragma once

#include "platform/toolbox/filedialogs.h"
#include "runtime/documents/answer.h"
#include "runtime/exchange/characters.h"

#include <memory>
#include <optional>
#include <span>

namespace exchange {
using namespace toolbox;
using documents::Answer;

class RowReader;
class RowWriter;
struct ReaderOptions;
struct WriterOptions;
using MakeReader = Answer<std::unique_ptr<RowReader>>(const ReaderOptions &);
using MakeWriter = std::unique_ptr<RowWriter>(const WriterOptions &);

// A new type is a row in filetypes.cpp, its name in the resources, and a file with its writer or reader.
struct FileType {
    std::string_view code;      // four characters, as settings and script steps store it
    std::string_view endings;   // of file names, lower case, with blanks between; new files get the first one
    MakeReader *read = nullptr; // none: nothing reads it, or a translator
    MakeWriter *write = nullptr;             // none: records are not exported to it
    std::optional<CharacterSet> ownSet = {}; // that suits those who read it, whatever is usual for texts
    bool isText = false;          // of any length, its values parted by signs: no binary file can be one
    bool takesRepetitions = true; // else the first one of a field
    bool asksCharacters = true;   // when exporting
    bool asksFormats = true;      // whether values look as on the layout

    bool hasEnding(const std::string &ending) const; // in lower case
};
std::span<const FileType> fileTypes(); // the program's own, in the order in which people choose
const FileType *fileType(std::string_view code);
// The type that a file is written as, by its name's ending. Any text may be called .txt: that, and what is no
// ending of ours, says nothing against the one that was chosen.
std::string_view typeOfName(const std::string &path, std::string_view chosen);
Text fileTypeName(const FileType &type);           // for people
FileRequest::Type forDialog(const FileType &type); // that asks for a file

constexpr std::string_view AnyType = "ALL ", SolutionType = "TBPR";

// What separates values in texts. A return within a value travels as BreakInValue.
constexpr char BetweenTabbed = '\t', BreakInValue = '\v', BetweenRepetitions = 29, BetweenValues = ',',
               QuoteMark = '"';

} // namespace exchange
