// Reads the tables of dBASE III and IV and of the programs that write the same, with their memos.
#include "runtime/exchange/translator.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <iconv.h>
#include <memory>
#include <string>
#include <vector>

namespace {

constexpr int16_t Damaged = 700, NotFound = -43, Failed = -1;

uint32_t numberAt(const std::string &bytes, size_t at, size_t width) {
    uint32_t value = 0;
    for (size_t i = width; i-- > 0;)
        value = value << 8 | (at + i < bytes.size() ? uint8_t(bytes[at + i]) : 0);
    return value;
}

std::string trimmed(const std::string &text) {
    const std::string all(" \0", 2);
    const size_t first = text.find_first_not_of(all);
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(all) + 1 - first);
}

class File {
public:
    explicit File(const std::string &path) : m_file(std::fopen(path.c_str(), "rb"), std::fclose) {}
    explicit operator bool() const { return m_file != nullptr; }
    std::string read(uint64_t place, size_t count) { // shorter at the end
        std::string bytes(count, '\0');
        if (!m_file || fseeko(m_file.get(), off_t(place), SEEK_SET) != 0) return {};
        bytes.resize(std::fread(bytes.data(), 1, count, m_file.get()));
        return bytes;
    }

private:
    std::unique_ptr<std::FILE, int (*)(std::FILE *)> m_file;
};

// ---- Texts

const char *codePage(int mark) {
    struct Page {
        int mark;
        const char *name;
    };
    constexpr Page Pages[] = {{0x01, "CP437"},  {0x02, "CP850"},  {0x03, "CP1252"}, {0x57, "CP1252"},
                              {0x58, "CP1252"}, {0x59, "CP1252"}, {0x64, "CP852"},  {0xC8, "CP1250"}};
    const auto *page = std::ranges::find(Pages, mark, &Page::mark);
    return page == std::end(Pages) ? nullptr : page->name;
}

// False when the text is not written in that set.
bool convert(const char *from, const std::string &text, std::string &utf8) {
    const iconv_t converter = iconv_open("UTF-8", from);
    if (converter == iconv_t(-1)) return false;
    utf8.assign(text.size() * 4 + 4, '\0');
    char *in = const_cast<char *>(text.data()), *out = utf8.data();
    size_t left = text.size(), room = utf8.size();
    const bool good = iconv(converter, &in, &left, &out, &room) != size_t(-1);
    utf8.resize(utf8.size() - room);
    iconv_close(converter);
    return good;
}

std::string toUtf8(const std::string &text, const char *page) {
    if (std::ranges::all_of(text, [](char c) { return uint8_t(c) < 0x80; })) return text;
    std::string result;
    // Today's programs write UTF-8 without telling.
    if (page ? convert(page, text, result) : convert("UTF-8", text, result) || convert("CP850", text, result))
        return result;
    convert("LATIN1", text, result);
    return result;
}

// ---- The table

struct Field {
    std::string name;
    char type;
    size_t start, length; // in a record
    bool readable = true;
};

class Table {
public:
    explicit Table(const std::string &path) : m_path(path), m_file(path) {}

    int16_t open() {
        if (!m_file) return NotFound;
        const std::string head = m_file.read(0, 32);
        m_version = numberAt(head, 0, 1);
        m_records = numberAt(head, 4, 4);
        m_start = numberAt(head, 8, 2);
        m_size = numberAt(head, 10, 2);
        m_page = codePage(int(numberAt(head, 29, 1)));
        if (head.size() < 32 || m_start < 33 || m_size < 2) return Damaged;
        const uint64_t size = std::filesystem::file_size(m_path);
        m_records = uint32_t(std::min<uint64_t>(m_records, size > m_start ? (size - m_start) / m_size : 0));
        const std::string fields = m_file.read(32, m_start - 32);
        size_t place = 1; // behind the mark of deleted records
        for (size_t at = 0; at + 32 <= fields.size() && fields[at] != '\r'; at += 32) {
            const std::string name = fields.substr(at, 11);
            const size_t length = numberAt(fields, at + 16, 1);
            m_fields.push_back(
                {toUtf8(trimmed(name.substr(0, name.find('\0'))), m_page), fields[at + 11], place, length});
            place += length;
        }
        widenTexts(place);
        // Some programs note there which values are none: nothing that a person entered.
        std::erase_if(m_fields, [](const Field &field) { return field.type == '0'; });
        for (Field &field : m_fields)
            field.readable = std::string_view("CMDINFL").find(field.type) != std::string_view::npos;
        return m_fields.empty() ? Damaged : findMemos();
    }

    const std::string &missingFile() const { return m_missing; }

    const std::vector<Field> &fields() const { return m_fields; }
    uint32_t records() const { return m_records; }

    bool read(uint32_t number) { // from 0; false for a deleted one
        m_record =
            number < m_records ? m_file.read(m_start + uint64_t(number) * m_size, m_size) : std::string();
        return m_record.size() == m_size && m_record[0] != '*';
    }

    // The value of the record read.
    void fill(const Field &field, TranslatorValue &value) {
        m_text = bytesOf(field);
        value.dataType = 1;
        switch (field.type) {
        case 'C':
            m_text.erase(m_text.find_last_not_of(std::string(" \0", 2)) + 1);
            break;
        case 'M':
            m_text = memo();
            break;
        case 'D':
            date(value);
            break;
        case 'I':
            m_text = std::to_string(int32_t(numberAt(m_text, 0, 4)));
            value.dataType = 2;
            break;
        case 'N':
        case 'F':
            m_text = trimmed(m_text);
            if (m_text.starts_with('*')) m_text.clear(); // it found no room there
            value.dataType = 2;
            break;
        case 'L':
            m_text = trimmed(m_text) == "?" ? "" : trimmed(m_text);
            break;
        default:
            m_text.clear(); // binary contents of other programs
        }
        if (value.dataType == 1) m_text = toUtf8(m_text, m_page);
        value.text = m_text.c_str();
        value.length = int32_t(m_text.size());
    }

private:
    // Some programs have longer texts and put the rest of their length where numbers have decimals.
    void widenTexts(size_t end) {
        if (end == m_size) return;
        const std::string fields = m_file.read(32, m_start - 32);
        size_t place = 1;
        for (size_t i = 0; i < m_fields.size(); ++i) {
            Field &field = m_fields[i];
            if (field.type == 'C') field.length += numberAt(fields, 32 * i + 17, 1) << 8;
            field.start = place;
            place += field.length;
        }
    }

    void date(TranslatorValue &value) {
        const int all = m_text.size() == 8 ? std::atoi(m_text.c_str()) : 0;
        const int year = all / 10000, month = all / 100 % 100, day = all % 100;
        const bool valid = year >= 1 && month >= 1 && month <= 12 && day >= 1 && day <= 31;
        m_text = valid ? m_text.substr(0, 4) + '-' + m_text.substr(4, 2) + '-' + m_text.substr(6) : "";
        value.dataType = 3;
        value.parts[0] = int16_t(month);
        value.parts[1] = int16_t(day);
        value.parts[2] = int16_t(year);
    }

    // An empty file is none: it is what a copy that failed leaves behind.
    std::string beside(std::initializer_list<const char *> endings) const {
        for (const char *ending : endings) {
            const std::string path = std::filesystem::path(m_path).replace_extension(ending);
            if (!File(path).read(0, 1).empty()) return path;
        }
        return {};
    }

    // Those of another kind cannot be read, nor those of a file that was cut short: the lost ones would pass
    // for empty. Without any file nothing is lost only if no record has a memo.
    int16_t findMemos() {
        if (std::ranges::count(m_fields, 'M', &Field::type) == 0) return 0;
        const std::string memos = beside({".dbt", ".DBT"});
        m_memos = std::make_unique<File>(memos);
        const bool otherKind = memos.empty() && !beside({".fpt", ".FPT"}).empty();
        if (!otherKind && hasAllMemos()) return 0;
        if (!otherKind && memos.empty()) {
            m_missing = std::filesystem::path(m_path).replace_extension(".dbt");
            return NotFound;
        }
        for (Field &field : m_fields)
            if (field.type == 'M') field.readable = false;
        return 0;
    }

    bool hasAllMemos() {
        uint64_t last = 0;
        for (uint32_t number = 0; number < m_records; ++number) {
            if (!read(number)) continue;
            for (const Field &field : m_fields)
                if (field.type == 'M') last = std::max(last, memoNumber(bytesOf(field)));
        }
        return last == 0 || !m_memos->read(placeOfMemo(last), 1).empty();
    }

    std::string bytesOf(const Field &field) const { // in the record read
        return field.start < m_record.size() ? m_record.substr(field.start, field.length) : "";
    }

    static uint64_t memoNumber(const std::string &value) {
        return value.size() == 4 ? numberAt(value, 0, 4) : std::strtoull(value.c_str(), nullptr, 10);
    }

    bool countsMemos() const { return m_version == 0x8B; } // they begin with their length

    // A number of blocks, in a file beside the table.
    uint64_t placeOfMemo(uint64_t number) {
        constexpr uint32_t Block = 512;
        return number * (countsMemos() ? std::max(Block, numberAt(m_memos->read(20, 2), 0, 2)) : Block);
    }

    std::string memo() {
        constexpr size_t Longest = 64000;
        const uint64_t number = memoNumber(m_text);
        if (number == 0) return {};
        std::string text = m_memos->read(placeOfMemo(number), Longest);
        if (countsMemos() && text.starts_with("\xFF\xFF\x08"))
            return text.substr(8, std::max<uint32_t>(8, numberAt(text, 4, 4)) - 8);
        return text.substr(0, text.find('\x1A'));
    }

    std::string m_path, m_record, m_text, m_missing;
    File m_file;
    std::unique_ptr<File> m_memos;
    uint32_t m_version = 0, m_records = 0, m_start = 0, m_size = 0;
    const char *m_page = nullptr;
    std::vector<Field> m_fields;
};

// ---- The conversation

std::unique_ptr<Table> table;
size_t nextField = 0;
uint32_t nextRecord = 0;

int16_t nameField(TranslatorBlock &block) {
    if (nextField == table->fields().size()) return TranslatorNoMoreFields;
    const Field &field = table->fields()[nextField++];
    const bool number = field.type == 'N' || field.type == 'F' || field.type == 'I';
    block.field = {uint8_t(number ? 2 : field.type == 'D' ? 3 : 1), field.readable, field.name.c_str()};
    return TranslatorHasField;
}

int16_t nextValue(TranslatorValue &value) {
    if (value.record == 0 || size_t(value.field) == table->fields().size()) {
        while (nextRecord < table->records() && !table->read(nextRecord))
            ++nextRecord;
        if (nextRecord == table->records()) return Failed;
        ++nextRecord;
        ++value.record;
        value.field = 0;
    }
    ++value.field;
    value.repetition = 1;
    table->fill(table->fields()[size_t(value.field) - 1], value);
    return 0;
}

int16_t answer(TranslatorBlock &block) {
    if (block.code == TranslatorOpen) {
        table = std::make_unique<Table>(block.path);
        nextField = nextRecord = 0;
        const int16_t problem = table->open();
        if (problem == 0) return 0;
        static std::string missing;
        missing = table->missingFile();
        if (!missing.empty()) block.path = missing.c_str();
        table.reset();
        (problem == Damaged ? block.message : block.fileError) = problem;
        return Failed;
    }
    if (!table) return Failed;
    switch (block.code) {
    case TranslatorNextField:
        return nameField(block);
    case TranslatorNextValue:
        return nextValue(block.value);
    case TranslatorMeasure:
        block.source = {int32_t(table->fields().size()), int32_t(table->records())};
        return 0;
    case TranslatorRewind:
        nextRecord = 0;
        return 0;
    case TranslatorClose:
        table.reset();
        return 0;
    default:
        return Failed;
    }
}

} // namespace

extern "C" {
extern const char TranslatorDescription[];
const char TranslatorDescription[] = "DBF;DBF ,dbf";
void TranslatorEntry(TranslatorBlock *block);
void TranslatorEntry(TranslatorBlock *block) {
    block->code = answer(*block);
}
}
