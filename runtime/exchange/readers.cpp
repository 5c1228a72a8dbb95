#include "runtime/exchange/readers.h"

#include "runtime/exchange/infile.h"
#include "runtime/exchange/translators.h"

#include <algorithm>
#include <filesystem>

namespace exchange {
namespace {

// Empty for an ending that tells nothing.
Text typeByName(const std::string &path) {
    struct Other {
        std::string_view ending, type;
    };
    constexpr Other Others[] = {{"xls", "XLS "}, {"xlw", "XLS "}}; // only a translator might read them
    std::string ending = std::filesystem::path(path).extension();
    if (ending.size() < 2) return {};
    ending = QString::fromStdString(ending.substr(1)).toLower().toStdString();
    if (ending == "txt") return {}; // text of any kind
    for (const FileType &type : fileTypes())
        if (type.hasEnding(ending)) return Text(type.code);
    for (const Other &other : Others)
        if (other.ending == ending) return Text(other.type);
    for (const Translator &translator : translators())
        if (std::ranges::count(translator.endings, ending)) return translator.code;
    return {};
}

// Empty when it may be a text.
Text typeByStart(const std::string &start) {
    const auto byte = [&](size_t at) { return at < start.size() ? uint8_t(start[at]) : 0; };
    if (start.starts_with("SQLite format 3")) return Text(SolutionType);
    if (start.starts_with(std::string_view("\0\0\2\0", 4))) return "WKS ";
    if (start.starts_with("ID;")) return "SYLK";
    if (start.starts_with("TABLE")) return "DIF ";
    const bool dated = byte(2) >= 1 && byte(2) <= 12 && byte(3) >= 1 && byte(3) <= 31;
    const int header = byte(8) | byte(9) << 8; // 32 bytes, as many for each field, and one
    if ((byte(0) & 7) == 3 && dated && header % 32 == 1) return "DBF ";
    return {};
}

// By what separates the values of the first lines.
Text typeOfText(const std::string &path) {
    constexpr int Lines = 4;
    constexpr int64_t Most = 1 << 20;
    TextFile file(path, true);
    int64_t tabs = 0, commas = 0, quotes = 0, firstCommas = 0, firstQuotes = 0;
    for (int lines = 0; lines < Lines && file.position() < Most;) {
        const int c = file.next();
        if (c == TextFile::End) break;
        tabs += c == BetweenTabbed;
        commas += c == BetweenValues;
        quotes += c == QuoteMark;
        if (c != TextFile::LineEnd) continue;
        if (lines++ == 0) {
            firstCommas = commas;
            firstQuotes = quotes;
        }
    }
    if (tabs == 0 && separatorOfValues(path) == ';') return "COMS";
    if (tabs > commas || commas == 0) return "TABS";
    if (quotes <= commas) return "COMS";
    return firstQuotes == 0 || firstQuotes < firstCommas ? "MRGE" : "BASC";
}

// What spreadsheets call "Unicode text".
bool isUtf16(const std::string &path) {
    const std::string start = InFile(path).bytes(2);
    return start == "\xFF\xFE" || start == "\xFE\xFF";
}

// Sheets, pictures and archives of today, under whatever name. Old texts may be filled up with zeros at their
// end.
bool isBinary(const std::string &path) {
    constexpr size_t Judged = 4096;
    InFile file(path);
    std::string start = file.bytes(Judged);
    start.erase(start.find_last_not_of(std::string_view("\0\x1A", 2)) + 1);
    return start.starts_with("%PDF-") || start.find('\0') != start.npos;
}

} // namespace

Answer<std::unique_ptr<RowReader>> openRows(std::string_view type, const ReaderOptions &options) {
    const Text name = toText(QString::fromStdString(std::filesystem::path(options.path).filename()));
    Answer<std::unique_ptr<RowReader>> reader = Failure(Fail::NoTranslator);
    const FileType *own = fileType(type);
    const auto translator = std::ranges::find(translators(), type, &Translator::code);
    if (own && own->isText && isUtf16(options.path))
        reader = Failure(Fail::Utf16Text);
    else if (own && own->isText && isBinary(options.path))
        reader = Failure(Fail::NoTranslator);
    else if (own && own->read)
        reader = own->read(options);
    else if (translator != translators().end())
        reader = openTranslated(*translator, options);
    if (!reader.failed() || !reader.failure().about.empty()) return reader;
    return Failure{reader.failure().code, {}, name};
}

Text recognizedType(const std::string &path) {
    if (Text type = typeByName(path); !type.empty()) return type;
    InFile file(path);
    if (file.failure()) return Text(SolutionType);
    if (Text type = typeByStart(file.bytes(255)); !type.empty()) return type;
    return typeOfText(path);
}

CharacterSet recognizedCharacters(const std::string &path, CharacterSet usual) {
    constexpr size_t Judged = 65536;
    InFile file(path);
    if (file.bytes(Utf8Mark.size()) == Utf8Mark) return Utf8Set;
    file.seek(0);
    int c = file.next();
    while (c != InFile::End && c < 0x80)
        c = file.next();
    if (c == InFile::End) return usual;
    file.seek(file.position() - 1);
    if (isUtf8Text(file.bytes(Judged))) return Utf8Set;
    return usual == Utf8Set ? WindowsSet : usual;
}

} // namespace exchange
