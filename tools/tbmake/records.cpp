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
    while (colon != line.text.npos && line.text.substr(colon).starts_with("::"))
        colon = line.text.find(':', colon + 2);
    if (colon == line.text.npos) throw Mistake(line, "write: FIELD: VALUE");
    return {fieldOf(place, line, line.text.substr(0, colon)),
            std::string(trimmed(line.text.substr(colon + 1))), &line};
}

// The record layer fills in whatever follows from the values.
void store(Place &place, RecordCursor &cursor, const std::vector<Entry> &entries) {
    for (const Entry &entry : entries) {
        if (entry.value.empty()) continue; // what new records begin with stays
        const auto type = DataType(entry.field.definition.dataType);
        const FieldValue value =
            type == ContainerType
                ? contentsValue(Contents::picture(readPicture(place, *entry.line, entry.value)))
                : FieldValue{type, {toText(entry.value), {}, {}}, 0, &place.document};
        demand(setValue(cursor, entry.field.key, value), *entry.line);
    }
}

// Records come into the file some at a time: a mistake discards the file anyway.
class Batch {
public:
    void next() {
        constexpr int AtOnce = 500;
        if (++m_count % AtOnce) return;
        commit();
        m_action.emplace();
    }
    void commit() {
        demand(m_action->commit(), Line());
        m_action.reset();
    }

private:
    int m_count = 0;
    std::optional<Action> m_action{std::in_place};
};

void add(Place &place, const Line &line, const std::vector<Entry> &entries) {
    RecordCursor cursor(place.document, AllRecords);
    demand(addRecord(cursor), line);
    store(place, cursor, entries);
    demand(endEdit(cursor), line);
}

} // namespace

void makeRecord(Place &place, const Line &line) {
    std::vector<Entry> entries;
    for (const Line &below : line.below)
        entries.push_back(readEntry(place, below));
    Batch batch;
    add(place, line, entries);
    batch.commit();
}

void makeGlobals(Place &place, const Line &line) {
    Batch batch;
    RecordCursor cursor(place.document, AllRecords);
    for (const Line &below : line.below)
        store(place, cursor, {readEntry(place, below)});
    batch.commit();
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
    Batch batch;
    for (int number = 1; number <= count; ++number) {
        for (size_t i = 0; i < entries.size(); ++i)
            entries[i].value = rules[i].value(number, chance);
        add(place, line, entries);
        batch.next();
    }
    batch.commit();
}

void makeTable(Place &place, const Line &line) {
    std::vector<Entry> entries;
    std::vector<bool> given; // not for what follows from the others, "(Totale)"
    for (const std::string_view name : columns(std::string_view(line.text).substr(5))) {
        given.push_back(!name.starts_with('('));
        const std::string_view field =
            given.back() || name.size() < 2 ? name : name.substr(1, name.size() - 2);
        entries.push_back({fieldOf(place, line, field), {}, nullptr});
    }
    Batch batch;
    for (const Line &row : line.below) {
        const std::vector<std::string_view> cells = columns(row.text);
        if (cells.size() != entries.size())
            throw Mistake(row, "this row has " + std::to_string(cells.size()) + " values, its table " +
                                   std::to_string(entries.size()) + " fields.");
        for (size_t i = 0; i < cells.size(); ++i) {
            entries[i].value = given[i] ? cells[i] : "";
            entries[i].line = &row;
        }
        add(place, row, entries);
        batch.next();
    }
    batch.commit();
}

// Reading them again ---------------------------------------------------------------------------------------

namespace {

struct Column {
    CatalogKey field;
    bool given, global;
};

std::vector<Column> allColumns(Document &document) {
    std::vector<Column> all;
    for (const Bytes &field : fieldsInOrder(document)) {
        FieldDefinition definition;
        GetFieldDefinition(document, field, definition);
        if (definition.storageKind == FieldDefinition::Summary) continue;
        const int repetitions = definition.options & Repeating ? definition.repetitions : 1;
        for (int repetition = 1; repetition <= repetitions; ++repetition) {
            all.push_back(
                {{{}, field, repetition},
                 definition.storageKind == FieldDefinition::Data && definition.dataType != ContainerType,
                 definition.storageKind == FieldDefinition::Global});
        }
    }
    return all;
}

std::string shown(const RecordCursor &cursor, const CatalogKey &field, char end) {
    const Answer<FieldValue> value = getValue(cursor, field);
    if (value.failed()) return "<error " + std::to_string(value.failure().code) + '>';
    if (!value || value->isEmpty()) return {};
    if (value->type != ContainerType) return fromText(value->text.text, end);
    const Answer<Contents> contents = contentsOf(*value);
    if (!contents) return "<missing>";
    std::string parts;
    for (const ItemPart &part : contents->parts()) {
        parts += (parts.empty() ? "<" : ", ") + part.type + ' ' + std::to_string(part.data.size()) + " bytes";
    }
    return parts + '>';
}

} // namespace

void describeRecords(Document &document, std::string &out) {
    RecordCursor cursor(document, AllRecords);
    std::vector<Column> columns = allColumns(document);
    std::string globals, names;
    for (const Column &column : columns) {
        const std::string name = fromText(fieldName(document, column.field), '|');
        if (column.global) {
            if (const std::string value = shown(cursor, column.field, '\\'); !value.empty())
                globals += "  " + name + ": " + value + '\n';
        } else {
            names += (names.empty() ? " " : " | ") + (column.given ? name : '(' + name + ')');
        }
    }
    std::erase_if(columns, &Column::global);
    if (!globals.empty()) out += "global values\n" + globals;
    if (!cursor.goTo(1)) return;
    out += "table" + names + '\n';
    do {
        std::string row;
        for (const Column &column : columns)
            row += (&column == &columns[0] ? "  " : " | ") + shown(cursor, column.field, '|');
        out += row + '\n';
    } while (cursor.step(1));
}

} // namespace maker
