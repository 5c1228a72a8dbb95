#include "runtime/exchange/import.h"

#include <algorithm>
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

// Other programs have no blanks in their names.
Bytes fieldFor(Document &document, const Column &column) {
    if (column.name.empty()) return {};
    const Bytes field = fieldKeyByName(document, column.name);
    if (!field.empty()) return field;
    Text name = column.name;
    std::ranges::replace(name, '_', ' ');
    return fieldKeyByName(document, name);
}

// Fields without a column of their name follow in the free rows.
ImportOrder byNames(Document &document, const std::vector<Column> &columns, bool fromSolution) {
    std::vector<Bytes> left = fieldsByName(document);
    ImportOrder order;
    for (const Column &column : columns) {
        const auto found = std::ranges::find(left, fieldFor(document, column));
        if (found == left.end()) {
            order.push_back({});
            continue;
        }
        const bool imports =
            isImportable(document, *found, fromSolution) && isCompatible(column, typeOf(document, *found));
        order.push_back({*found, imports});
        left.erase(found);
    }
    for (const Bytes &field : left)
        order.push_back({field, false});
    return order;
}

bool hasScripts(FileSlot &file, const Bytes &script) {
    return !script.empty() && !DBKeysBelow(file, script + at::ImportFields).empty();
}

// A file that cannot be written has its own lists, which begin empty.
bool findOrder(Document &document, const Bytes &script, FileSlot &list) {
    FileSlot own = document.lists(), file = document.read();
    return (hasScripts(file, script) && DBFindPtr(file, script + at::ImportFields, list)) ||
           DBFindPtr(own, at::ImportFields, list) || DBFindPtr(file, at::ImportFields, list);
}

ImportOrder storedOrder(Document &document, const Bytes &script = {}) {
    ImportOrder order;
    FileSlot list;
    if (!findOrder(document, script, list)) return order;
    Text entry;
    for (Bytes key; DBNext(list, key, entry);)
        if (!entry.empty()) order.push_back({entry.substr(1), entry[0] != 0});
    if (std::ranges::all_of(order, &Bytes::empty, &ImportRow::field)) order.clear();
    return order;
}

// Without the year that some lists have there: "Prezzo 2026". Values of a first row that are no words are no
// names.
Text headingOf(const Column &column) {
    Text heading = NormalizeNameKey(column.name).substr(0, 255);
    std::erase_if(heading, [](char c) { return uint8_t(c) < 0x80 && !std::isalpha(uint8_t(c)); });
    return heading;
}

// What the columns were called that the last order takes, by their places.
std::map<size_t, Text> formerHeadings(Document &document) {
    std::map<size_t, Text> headings;
    FileSlot list;
    if (!findOrder(document, {}, list)) return headings;
    FileSlot below = list;
    Text entry, heading;
    size_t row = 0;
    for (Bytes key; DBNext(list, key, entry); ++row)
        if (entry.size() > 1 && entry[0] != 0)
            headings[row] =
                DBGet(below, key + at::imported::Heading, heading) ? headingOf({.name = heading}) : Text();
    return headings;
}

bool areAsThen(Document &document, const std::vector<Column> &headings) {
    return std::ranges::all_of(formerHeadings(document), [&](const auto &former) {
        const auto &[row, heading] = former;
        return heading == (row < headings.size() ? headingOf(headings[row]) : Text());
    });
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
    return !storedOrder(document).empty();
}

ImportOrder importOrder(Document &document, const Bytes &script) {
    ImportOrder order = storedOrder(document, script);
    return order.empty() ? everyField(document, fieldsByName(document), false) : order;
}

Failure writeImportOrder(Document &document, const ImportOrder &order, const std::vector<Column> &columns) {
    FileSlot slot = document.lists(), list;
    if (!DBPutPtr(slot, at::ImportFields, list)) return engineFailure();
    Bytes key;
    for (size_t row = 0; row < order.size(); ++row) {
        DBIncSerialNumber(key);
        if (!DBPut(list, key, char(order[row].imports) + order[row].field)) return engineFailure();
        const Text heading = order[row].imports && row < columns.size() ? headingOf(columns[row]) : Text();
        if (!heading.empty() && !DBPut(list, key + at::imported::Heading, heading)) return engineFailure();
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
    return std::ranges::any_of(headings,
                               [&](const Column &column) { return !fieldFor(document, column).empty(); });
}

bool areNames(Document &document, const std::vector<Column> &headings) {
    if (nameFields(document, headings)) return true;
    std::set<Text> former, now;
    for (const auto &[row, heading] : formerHeadings(document))
        if (!heading.empty()) former.insert(heading);
    std::ranges::transform(headings, std::inserter(now, now.end()), headingOf);
    // Who replaced records was asked about such a line.
    return !former.empty() && (std::ranges::includes(now, former) ||
                               (importSettings(document).replaces && mayBeNames(headings)));
}

Arrangement usualArrangement(Document &document, const ImportSettings &settings,
                             const std::vector<Column> &headings, bool named, const Bytes &script) {
    FileSlot file = document.read();
    if (settings.byNames) return named ? Arrangement::MatchingNames : Arrangement::Names;
    const bool holds =
        !named || hasScripts(file, script) || (hasImportOrder(document) && areAsThen(document, headings));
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
                     bool fromSolution, const Bytes &script) {
    switch (arrangement) {
    case Arrangement::MatchingNames:
        return byNames(document, columns, fromSolution);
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
    ImportOrder order = importOrder(document, script);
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
