#include "runtime/exchange/import.h"

#include "runtime/exchange/newsolution.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <map>
#include <set>

namespace exchange {
namespace {

enum Option : uint8_t { Splits = 1, EntersValues = 2, PairsNames = 4 };

ImportOrder everyField(Document &document, std::vector<Bytes> fields, bool fromSolution) {
    ImportOrder order;
    for (Bytes &field : fields) {
        const bool imports = isImportable(document, field, fromSolution);
        order.push_back({std::move(field), imports});
    }
    return order;
}

template <class Value> std::vector<Bytes> fieldsBy(Document &document, Value value) {
    std::vector<Bytes> fields = fieldsInOrder(document);
    std::ranges::stable_sort(fields, {}, value);
    return fields;
}

std::vector<Bytes> fieldsByName(Document &document) {
    return fieldsBy(document, [&](const Bytes &field) {
        return CollationKey(fieldName(document, {{}, field}));
    });
}

DataType typeOf(Document &document, const Bytes &field) {
    FieldDefinition definition;
    GetFieldDefinition(document, field, definition);
    return DataType(definition.dataType);
}

bool isCompatible(const Column &column, DataType target) {
    if (column.summary) return false;
    if (column.type == target) return true;
    return (target == TextType && column.type != ContainerType) ||
           (column.type == TextType && target != ContainerType);
}

// What the columns' fields may be called, the likeliest first: as they are, with the blanks that other
// programs do not have in their names, or as a new solution calls them.
std::array<std::vector<Text>, 3> namesFor(const std::vector<Column> &columns) {
    std::vector<Text> own, spaced;
    for (const Column &column : columns) {
        own.push_back(column.name);
        std::ranges::replace(spaced.emplace_back(column.name), '_', ' ');
    }
    return {own, spaced, fieldNames(columns)};
}

// Rows that are `kept` have their field. Fields without a column of their name follow in the free rows.
ImportOrder byNames(Document &document, const std::vector<Column> &columns, bool fromSolution,
                    std::vector<Bytes> left, const ImportOrder &kept = {}) {
    ImportOrder order = kept;
    order.resize(columns.size());
    for (const std::vector<Text> &names : namesFor(columns))
        for (size_t row = 0; row < columns.size(); ++row) {
            if (!order[row].field.empty() || columns[row].isHidden()) continue;
            const Bytes field = fieldKeyByName(document, names[row]);
            if (std::erase(left, field) > 0)
                order[row] = {field, isImportable(document, field, fromSolution) &&
                                         isCompatible(columns[row], typeOf(document, field))};
        }
    for (const Bytes &field : left)
        order.push_back({field, false});
    return order;
}

// A file that cannot be written has its own lists, which begin empty.
bool findOrder(Document &document, const Bytes &script, FileSlot &list) {
    FileSlot own = document.lists(), file = document.read();
    return (hasImportOrder(document, script) && DBFindPtr(file, script + at::ImportFields, list)) ||
           DBFindPtr(own, at::ImportFields, list) || DBFindPtr(file, at::ImportFields, list);
}

// Without the year that some lists have there: "Prezzo 2026". Values of a first row that are no words are no
// names.
Text headingOf(const Column &column) {
    Text heading = NormalizeNameKey(column.name).substr(0, 255);
    std::erase_if(heading, [](char c) { return uint8_t(c) < 0x80 && !std::isalpha(uint8_t(c)); });
    return heading;
}

const Text NoColumn = "-"; // the heading of fields that stood behind the last one

struct FormerRow : ImportRow {
    // Absent for fields that were made since, and for what was left out in a former version.
    std::optional<Text> heading;
};

std::vector<FormerRow> formerRows(Document &document, const Bytes &script = {}) {
    std::vector<FormerRow> rows;
    FileSlot list;
    if (!findOrder(document, script, list)) return rows;
    FileSlot below = list;
    Text entry, heading;
    for (Bytes key; DBNext(list, key, entry);) {
        if (entry.empty()) continue;
        FormerRow &row = rows.emplace_back(FormerRow{{entry.substr(1), entry[0] != 0}, {}});
        if (DBGet(below, key + at::imported::Heading, heading))
            row.heading = heading == NoColumn ? heading : headingOf({.name = heading});
    }
    if (std::ranges::all_of(rows, &Bytes::empty, &ImportRow::field)) rows.clear();
    return rows;
}

bool areAsThen(Document &document, const std::vector<Column> &headings) {
    const std::vector<FormerRow> rows = formerRows(document);
    bool isKnown = false;
    for (size_t at = 0; at < rows.size(); ++at) {
        if (!rows[at].imports || !rows[at].heading) continue;
        if (rows[at].heading != (at < headings.size() ? headingOf(headings[at]) : Text())) return false;
        isKnown = true;
    }
    return isKnown;
}

// Takes a new column only from somebody who wants that: one value for all records, or their numbers.
bool isOwn(Document &document, const Bytes &field) {
    FieldDefinition definition;
    return GetFieldDefinition(document, field, definition) &&
           (definition.storageKind == FieldDefinition::Global || definition.options & EntersSerial);
}

// For a list that may have grown: a column that the last one did not have, or that had no field then, is
// paired by name, as the first time. What somebody has paired or left out stays so.
ImportOrder lastOrder(Document &document, const std::vector<Column> &columns, bool fromSolution) {
    std::vector<FormerRow> rows = formerRows(document);
    rows.resize(std::max(rows.size(), columns.size()));
    ImportOrder kept(columns.size());
    std::vector<Bytes> left;
    std::set<Text> leftOut;
    for (size_t at = 0; at < rows.size(); ++at) {
        const FormerRow &row = rows[at];
        if (row.field.empty()) continue;
        if (!row.imports && row.heading) leftOut.insert(*row.heading);
        const Text now = at < columns.size() ? headingOf(columns[at]) : NoColumn;
        if (now != NoColumn && (row.heading == now || (row.imports && now.empty())))
            kept[at] = row;
        else
            left.push_back(row.field);
    }
    ImportOrder order = byNames(document, columns, fromSolution, left, kept);
    for (size_t at = 0; at < columns.size(); ++at) {
        const bool mayBeLeftOut = !rows[at].heading && rows[at] == ImportRow{order[at].field, false};
        if (kept[at].field.empty() &&
            (mayBeLeftOut || leftOut.contains(headingOf(columns[at])) || isOwn(document, order[at].field)))
            order[at].imports = false;
    }
    return order;
}

bool isSeen(const FormerRow &row) {
    return row.imports && row.heading;
}

// For records that are replaced: a field that was made since, or stood behind the last column, would be
// filled with whatever has come there, over what it holds.
ImportOrder seenOrder(Document &document) {
    std::vector<FormerRow> rows = formerRows(document);
    if (!tellsColumns(document)) return importOrder(document);
    for (FormerRow &row : rows)
        row.imports = isSeen(row);
    return {rows.begin(), rows.end()};
}

} // namespace

ImportSettings importSettings(Document &document, const Bytes &script) {
    FileSlot own = document.lists(), file = document.read();
    Text stored;
    const bool isScripts = !script.empty() && DBGet(file, script + at::ImportSettings, stored);
    if (!isScripts && !DBGet(own, at::ImportSettings, stored) && !DBGet(file, at::ImportSettings, stored))
        return {};
    ByteReader in(stored);
    ImportSettings settings;
    settings.replaces = in.u8() == 1;
    settings.type = in.raw(4);
    const uint8_t options = in.u8(), characterSet = in.u8();
    settings.splits = options & Splits;
    settings.automatic = options & EntersValues;
    settings.characterSet = CharacterSet(characterSet);
    settings.byNames = options & PairsNames;
    return in.ok() && characterSet <= Utf8Set ? settings : ImportSettings();
}

Failure writeImportSettings(Document &document, const ImportSettings &settings) {
    const int options = (settings.splits ? Splits : 0) | (settings.automatic ? EntersValues : 0) |
                        (settings.byNames ? PairsNames : 0);
    ByteWriter out;
    out.u8(settings.replaces).raw(settings.type).u8(unsigned(options)).u8(settings.characterSet);
    FileSlot slot = document.lists();
    return failureUnless(DBPut(slot, at::ImportSettings, out.bytes()));
}

bool hasImportOrder(Document &document) {
    return !formerRows(document).empty();
}

// Those of former versions lack the headings of what was left out, and of columns without a name.
bool tellsColumns(Document &document) {
    const std::vector<FormerRow> rows = formerRows(document);
    return std::ranges::any_of(rows, isSeen) && std::ranges::none_of(rows, [](const FormerRow &row) {
               return !row.imports && !row.field.empty() && !row.heading;
           });
}

bool hasImportOrder(Document &document, const Bytes &script) {
    FileSlot file = document.read();
    return !script.empty() && !DBKeysBelow(file, script + at::ImportFields).empty();
}

ImportOrder importOrder(Document &document, const Bytes &script) {
    const std::vector<FormerRow> rows = formerRows(document, script);
    return rows.empty() ? everyField(document, fieldsByName(document), false)
                        : ImportOrder(rows.begin(), rows.end());
}

// Columns that this list lacks, and that were left out, stay so when they are there again.
Failure writeImportOrder(Document &document, const ImportOrder &order, const std::vector<Column> &columns) {
    std::map<Bytes, Text> leftOut;
    for (const FormerRow &row : formerRows(document))
        if (!row.imports && row.heading) leftOut.emplace(row.field, *row.heading);
    FileSlot slot = document.lists(), list;
    if (!DBPutPtr(slot, at::ImportFields, list)) return engineFailure();
    Bytes key;
    for (size_t row = 0; row < order.size(); ++row) {
        DBIncSerialNumber(key);
        if (!DBPut(list, key, char(order[row].imports) + order[row].field)) return engineFailure();
        if (columns.empty() || (order[row].imports && row >= columns.size())) continue;
        const auto former = leftOut.find(order[row].field);
        const Text heading = row < columns.size()      ? headingOf(columns[row])
                             : former == leftOut.end() ? NoColumn
                                                       : former->second;
        if (!DBPut(list, key + at::imported::Heading, heading)) return engineFailure();
    }
    return {};
}

Answer<std::vector<Column>> headingsOf(RowReader &rows) {
    std::vector<Column> headings = rows.columns();
    if (!std::ranges::all_of(headings, &Text::empty, &Column::name)) return headings;
    const Answer<Row> first = rows.next();
    if (Failure failure = first.failed() ? first.failure() : rows.rewind()) return failure;
    for (size_t i = 0; first && i < std::min(first->size(), headings.size()); ++i)
        headings[i].name = (*first)[i].empty() ? Text() : (*first)[i][0].shown;
    return headings;
}

bool mayBeNames(const std::vector<Column> &headings) {
    const auto isNamed = [](const Column &column) { return !column.name.empty(); };
    const auto end = std::find_if(headings.rbegin(), headings.rend(), isNamed).base(); // lines may end early
    std::set<Text> names;
    return end != headings.begin() && std::all_of(headings.begin(), end, [&](const Column &column) {
               return isNamed(column) && toQString(column.name).at(0).isLetter() &&
                      names.insert(column.name).second;
           });
}

bool nameFields(Document &document, const std::vector<Column> &headings) {
    for (const std::vector<Text> &names : namesFor(headings))
        for (size_t i = 0; i < headings.size(); ++i)
            if (!headings[i].name.empty() && !fieldKeyByName(document, names[i]).empty()) return true;
    return false;
}

bool areNames(Document &document, const std::vector<Column> &headings) {
    if (nameFields(document, headings)) return true;
    std::set<Text> former, now;
    for (const FormerRow &row : formerRows(document))
        if (row.imports && row.heading && !row.heading->empty()) former.insert(*row.heading);
    std::ranges::transform(headings, std::inserter(now, now.end()), headingOf);
    // Who replaced records was asked about such a line.
    return !former.empty() && (std::ranges::includes(now, former) ||
                               (importSettings(document).replaces && mayBeNames(headings)));
}

Arrangement usualArrangement(Document &document, const ImportSettings &settings,
                             const std::vector<Column> &headings, bool named, const Bytes &script) {
    if (settings.byNames) return named ? Arrangement::MatchingNames : Arrangement::Names;
    const bool holds = !named || hasImportOrder(document, script) || areAsThen(document, headings);
    return holds ? Arrangement::LastOrder : Arrangement::MatchingNames;
}

bool isImportable(Document &document, const Bytes &field, bool fromSolution) {
    FieldDefinition definition;
    if (!GetFieldDefinition(document, field, definition) || definition.state != FullAccess) return false;
    const bool holds =
        definition.storageKind == FieldDefinition::Data || definition.storageKind == FieldDefinition::Global;
    return holds && (fromSolution || definition.dataType != ContainerType);
}

ImportOrder arranged(Document &document, const std::vector<Column> &columns, Arrangement arrangement,
                     bool fromSolution, const Bytes &script, bool overwrites) {
    switch (arrangement) {
    case Arrangement::MatchingNames:
        return byNames(document, columns, fromSolution, fieldsByName(document));
    case Arrangement::Creation:
        return everyField(document, fieldsInOrder(document), fromSolution);
    case Arrangement::Names:
        return everyField(document, fieldsByName(document), fromSolution);
    case Arrangement::Types: {
        std::vector<Bytes> fields = fieldsByName(document);
        std::ranges::stable_sort(fields, {}, [&](const Bytes &field) { return typeOf(document, field); });
        return everyField(document, std::move(fields), fromSolution);
    }
    default:
        break;
    }
    // A first record that is the same each time names no column.
    const bool isNamed = mayBeNames(columns) || nameFields(document, columns);
    const bool mayGrow = isNamed && !hasImportOrder(document, script) && areAsThen(document, columns);
    ImportOrder order = overwrites ? seenOrder(document)
                        : mayGrow  ? lastOrder(document, columns, fromSolution)
                                   : importOrder(document, script);
    for (size_t row = 0; row < order.size(); ++row) {
        FieldDefinition definition;
        if (!GetFieldDefinition(document, order[row].field, definition)) order[row] = {};
        order[row].imports &= row < columns.size() && isImportable(document, order[row].field, fromSolution);
    }
    return order;
}

std::vector<Target> targetsOf(Document &document, const ImportOrder &order,
                              const std::vector<Column> &columns, bool fromSolution) {
    std::vector<Target> targets(columns.size());
    for (size_t row = 0; row < std::min(order.size(), columns.size()); ++row) {
        if (order[row].imports && isImportable(document, order[row].field, fromSolution))
            targets[row].field.field = order[row].field;
    }
    return targets;
}

} // namespace exchange
