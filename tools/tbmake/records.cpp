#include "runtime/exchange/rows.h"
#include "runtime/records/serials.h"
#include "tools/tbmake/rule.h"
#include "tools/tbmake/statements.h"

#include <algorithm>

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
    line.isRead = true;
    size_t colon = line.text.find(':');
    while (colon != line.text.npos && line.text.substr(colon).starts_with("::"))
        colon = line.text.find(':', colon + 2);
    if (colon == line.text.npos) throw Mistake(line, "write: FIELD: VALUE");
    return {fieldOf(place, line, line.text.substr(0, colon)),
            std::string(trimmed(line.text.substr(colon + 1))), &line};
}

FieldValue valueOf(Place &place, const Entry &entry) {
    const auto type = DataType(entry.field.definition.dataType);
    if (entry.value.empty()) return {type, {}, 0, &place.document}; // what new records begin with stays
    if (type == ContainerType)
        return contentsValue(Contents::picture(readPicture(place, *entry.line, entry.value)));
    return {type, {toText(entry.value), {}, {}}, 0, &place.document};
}

// The source as rows: one for each time that `fill` puts values into the entries.
class Source : public exchange::RowReader {
public:
    using Fill = std::function<bool(std::vector<Entry> &entries)>;
    Source(Place &place, const Line &line, std::vector<Entry> entries, Fill fill)
        : m_place(place), m_line(line), m_entries(std::move(entries)), m_fill(std::move(fill)) {
        for (const Entry &entry : m_entries) {
            const bool counts = entry.field.definition.options & EntersSerial;
            m_serials.push_back(
                counts ? std::optional<BroughtSerials>(std::in_place, place.document, entry.field.key.field)
                       : std::nullopt);
        }
    }

    const std::vector<exchange::Column> &columns() const override { return m_columns; }
    Failure rewind() override { return Fail::NotAvailable; }
    double done() const override { return 0; }
    Answer<exchange::Row> next() override {
        if (!m_fill(m_entries)) return {};
        exchange::Row row;
        for (size_t i = 0; i < m_entries.size(); ++i) {
            const Text text = toText(m_entries[i].value);
            if (m_serials[i] && !text.empty()) m_serials[i]->add(text);
            row.push_back({{valueOf(m_place, m_entries[i]), text}});
        }
        return row;
    }

    // All of them into the file. A mistake names the line of the value that was refused.
    void add() {
        std::vector<exchange::Target> targets;
        for (const Entry &entry : m_entries)
            targets.push_back({entry.field.key});
        exchange::Filled filled;
        Failure failure = exchange::addRecords(m_place.document, *this, targets, {.strict = true}, filled);
        const auto refused = std::ranges::find_if(m_entries, [&](const Entry &entry) {
            return entry.line && entry.field.key.field == failure.field.field;
        });
        if (failure.code == Fail::MustNotBeEmpty) failure.about = fieldName(m_place.document, failure.field);
        demand(failure, refused == m_entries.end() ? m_line : *refused->line);
        Action action;
        for (const std::optional<BroughtSerials> &serials : m_serials)
            if (serials) demand(serials->pass(), m_line);
        demand(action.commit(), m_line);
    }

private:
    Place &m_place;
    const Line &m_line;
    std::vector<Entry> m_entries;
    Fill m_fill;
    std::vector<std::optional<BroughtSerials>> m_serials; // of the fields that have them
    std::vector<exchange::Column> m_columns;
};

} // namespace

void makeRecord(Place &place, const Line &line) {
    std::vector<Entry> entries;
    for (const Line &below : line.below)
        entries.push_back(readEntry(place, below));
    Source(place, line, entries, [left = 1](auto &) mutable { return left-- > 0; }).add();
}

void makeGlobals(Place &place, const Line &line) {
    Action action;
    RecordCursor cursor(place.document, AllRecords);
    for (const Line &below : line.below) {
        const Entry entry = readEntry(place, below);
        if (entry.field.definition.storageKind != FieldDefinition::Global)
            throw Mistake(
                below,
                "this field has a value for each record: it belongs below \"record\" or into a table.");
        if (!entry.value.empty()) demand(setValue(cursor, entry.field.key, valueOf(place, entry)), below);
    }
    demand(action.commit(), line);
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
    int number = 0;
    Source(place, line, entries, [&](std::vector<Entry> &values) {
        if (++number > count) return false;
        for (size_t i = 0; i < values.size(); ++i)
            values[i].value = rules[i].value(number, chance);
        return true;
    }).add();
}

// Rows whose first value is empty may stand further in, so that the lines below each other are aligned.
static void addRows(const Line &line, std::vector<const Line *> &rows) {
    for (const Line &row : line.below) {
        row.isRead = true;
        rows.push_back(&row);
        addRows(row, rows);
    }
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
    std::vector<const Line *> rows;
    addRows(line, rows);
    size_t next = 0;
    Source(place, line, entries, [&](std::vector<Entry> &values) {
        if (next == rows.size()) return false;
        const Line &row = *rows[next++];
        const std::vector<std::string_view> cells = columns(row.text);
        if (cells.size() != values.size())
            throw Mistake(row, "this row has " + std::to_string(cells.size()) + " values, its table " +
                                   std::to_string(values.size()) + " fields.");
        for (size_t i = 0; i < cells.size(); ++i) {
            values[i].value = given[i] ? cells[i] : "";
            values[i].line = &row;
        }
        return true;
    }).add();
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
    const ReadingMany reading;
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
    std::erase_if(columns, [](const Column &column) { return column.global; });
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
