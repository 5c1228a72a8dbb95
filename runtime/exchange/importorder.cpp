#include "runtime/exchange/import.h"

#include <algorithm>
#include <map>

namespace exchange {
namespace {

enum Option : uint8_t { Splits = 1, EntersValues = 2, PairsNames = 4, TookSolutionNames = 8, TookNames = 16 };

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

// Whether a field would take the column of another one, although its own is there.
bool mixesNames(const ImportOrder &order, const ImportOrder &names) {
    for (size_t row = 0; row < std::min(order.size(), names.size()); ++row) {
        const Bytes &field = order[row].field;
        if (!order[row].imports || names[row].field.empty() || names[row].field == field) continue;
        if (std::ranges::count(names, ImportRow{field, true}) > 0) return true;
    }
    return false;
}

// The column of a deleted field may be gone from the source as well: then those behind the last column find
// their own in the rows that are free.
void closeUp(Document &document, const std::vector<Column> &columns, ImportOrder &order) {
    for (size_t row = 0; row < columns.size() && columns.size() < order.size(); ++row) {
        if (!order[row].field.empty()) continue;
        const auto behind = std::find(order.begin() + int64_t(columns.size()), order.end(),
                                      ImportRow{fieldFor(document, columns[row]), true});
        if (behind != order.end()) std::swap(order[row], *behind);
    }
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

// Without the year or the month that some lists have there: "Prezzo 2026".
Text headingOf(const Column &column) {
    Text heading = NormalizeNameKey(column.name).substr(0, 255);
    std::erase_if(heading, [](char c) { return c == ' ' || (c >= '0' && c <= '9'); });
    return heading;
}

// By field, what the column was called that it took then.
std::map<Bytes, Text> formerHeadings(Document &document, const Bytes &script) {
    std::map<Bytes, Text> headings;
    FileSlot list;
    if (!findOrder(document, script, list)) return headings;
    FileSlot below = list;
    Text entry, heading;
    for (Bytes key; DBNext(list, key, entry);)
        if (entry.size() > 1 && DBGet(below, key + at::imported::Heading, heading))
            headings[entry.substr(1)] = heading;
    return headings;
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
    settings.tookNames = options & TookNames;
    settings.tookSolutionNames = options & TookSolutionNames;
    return in.ok() && characterSet <= Utf8Set ? settings : ImportSettings();
}

Failure writeImportSettings(Document &document, const ImportSettings &settings) {
    const int options = (settings.splits ? Splits : 0) | (settings.automatic ? EntersValues : 0) |
                        (settings.byNames ? PairsNames : 0) | (settings.tookNames ? TookNames : 0) |
                        (settings.tookSolutionNames ? TookSolutionNames : 0);
    ByteWriter out;
    out.u8(settings.replaces).raw(settings.type).u8(unsigned(options)).u8(settings.characterSet);
    FileSlot slot = document.lists();
    return failureUnless(DBPut(slot, at::ImportSettings, out.bytes()));
}

bool hasImportOrder(Document &document, const Bytes &script) {
    return !storedOrder(document, script).empty();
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

Arrangement usualArrangement(Document &document, const ImportSettings &settings,
                             const std::vector<Column> &columns, bool fromSolution, const Bytes &script) {
    const bool named =
        std::ranges::any_of(columns, [](const Column &column) { return !column.name.empty(); });
    FileSlot file = document.read();
    if (!settings.byNames && hasScripts(file, script)) return Arrangement::LastOrder;
    if (named && (settings.byNames || !hasImportOrder(document))) return Arrangement::MatchingNames;
    if (settings.byNames) return Arrangement::Names;
    ImportOrder names = byNames(document, columns, fromSolution);
    names.resize(columns.size());
    const bool isKnown = std::ranges::any_of(names, &ImportRow::imports);
    const bool tookNames = fromSolution ? settings.tookSolutionNames : settings.tookNames;
    const bool goesByNames =
        (tookNames && isKnown) ||
        mixesNames(arranged(document, columns, Arrangement::LastOrder, fromSolution), names);
    return goesByNames ? Arrangement::MatchingNames : Arrangement::LastOrder;
}

bool hasOtherColumns(Document &document, const std::vector<Column> &columns, bool fromSolution,
                     const Bytes &script) {
    const std::map<Bytes, Text> former = formerHeadings(document, script);
    std::vector<Text> now;
    std::ranges::transform(columns, std::back_inserter(now), headingOf);
    if (former.empty() || std::ranges::all_of(now, &Text::empty)) return false;
    const ImportOrder order = arranged(document, columns, Arrangement::LastOrder, fromSolution, script);
    bool isKnown = false;
    for (size_t row = 0; row < order.size(); ++row) {
        const auto own = former.find(order[row].field);
        if (own == former.end()) continue;
        if (row < now.size() &&
            (now[row] == own->second || fieldFor(document, columns[row]) == order[row].field))
            isKnown = true;
        else if (std::ranges::count(now, own->second) > 0)
            return true;
    }
    return !isKnown;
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
    closeUp(document, columns, order);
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
