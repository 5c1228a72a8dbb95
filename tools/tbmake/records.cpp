#include "tools/tbmake/rule.h"
#include "tools/tbmake/statements.h"

namespace maker {
namespace {

struct Entry { // one value of a record
    FieldRef field;
    std::string value;
    const Line *line;
};

std::string_view trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(" \t");
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(" \t") + 1 - first);
}

FieldRef fieldOf(Place &place, const Line &line, std::string_view name) {
    const CatalogKey key = fieldNamed(place, line, std::string(trimmed(name)));
    return demand(resolveField(place.document, key), line, "this field cannot be reached.");
}

// "Nome: Rossi"
Entry readEntry(Place &place, const Line &line) {
    size_t colon = line.text.find(':');
    while (colon != line.text.npos && line.text.substr(colon).starts_with("::")) colon = line.text.find(':', colon + 2);
    if (colon == line.text.npos) throw Mistake(line, "write: FIELD: VALUE");
    return {fieldOf(place, line, line.text.substr(0, colon)), std::string(trimmed(line.text.substr(colon + 1))), &line};
}

void add(Place &place, const Line &line, const std::vector<Entry> &entries) {
    FileSlot slot = place.document.write();
    Bytes record;
    const auto stored = [&](bool written) {
        if (!written) throw Mistake(line, "the file did not take the record (error " + std::to_string(EngineError()) + ").");
    };
    stored(DBNewSerialKey(slot, record));
    const Bytes data = Key({RecordData}) + record;
    stored(DBPutKey(slot, data + Bytes(1, '\0')) && DBPutKey(slot, Key({RecordLists}) + record));
    for (const Entry &entry : entries) {
        FieldValue value{DataType(entry.field.definition.dataType), {toText(entry.value), {}, {}}, 0, &place.document};
        Bytes key = entry.field.key.field;
        EncodeKeyNumber(key, entry.field.key.repetition);
        demand(writeValue(slot, data + key, value), *entry.line);
    }
}

} // namespace

void makeRecord(Place &place, const Line &line) {
    std::vector<Entry> entries;
    for (const Line &below : line.below) entries.push_back(readEntry(place, below));
    add(place, line, entries);
}

void makeRecords(Place &place, const Line &line) {
    Words words(line);
    words.take("records");
    const int count = words.number("how many records there are");
    words.end();
    std::vector<Entry> entries;
    std::vector<Rule> rules;
    for (const Line &below : line.below) {
        entries.push_back(readEntry(place, below));
        rules.emplace_back(entries.back().value, below, place.words);
    }
    Chance chance;
    for (int number = 1; number <= count; ++number) {
        for (size_t i = 0; i < entries.size(); ++i) entries[i].value = rules[i].value(number, chance);
        add(place, line, entries);
    }
}

void makeTable(Place &place, const Line &line) {
    std::vector<Entry> entries;
    for (const std::string_view name : columns(std::string_view(line.text).substr(5)))
        entries.push_back({fieldOf(place, line, name), {}, nullptr});
    for (const Line &row : line.below) {
        const std::vector<std::string_view> cells = columns(row.text);
        if (cells.size() != entries.size())
            throw Mistake(row, "this row has " + std::to_string(cells.size()) + " values, its table " +
                                   std::to_string(entries.size()) + " fields.");
        for (size_t i = 0; i < cells.size(); ++i) {
            entries[i].value = cells[i];
            entries[i].line = &row;
        }
        add(place, row, entries);
    }
}

} // namespace maker
