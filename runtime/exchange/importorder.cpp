#include "runtime/exchange/import.h"

#include "runtime/exchange/newsolution.h"

#include <algorithm>
#include <array>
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

// Rows that are `kept` have their field. Those without a column follow behind the last one.
ImportOrder byNames(Document &document, const std::vector<Column> &columns, bool fromSolution,
                    const ImportOrder &kept = {}) {
    ImportOrder order = kept;
    order.resize(columns.size());
    std::vector<Bytes> left = fieldsByName(document);
    for (ImportRow &row : order)
        if (std::erase(left, row.field) == 0) row = {}; // two columns may have one name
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

Text headingOf(const Column &column) {
    return column.name.substr(0, 255);
}

// Among columns that are called so; -1: there is none.
size_t placeOf(const Column &column, const std::vector<Text> &headings) {
    const auto at = std::ranges::find(headings, headingOf(column));
    return column.name.empty() || at == headings.end() ? size_t(-1) : size_t(at - headings.begin());
}

struct StoredOrder {
    ImportOrder rows;
    std::vector<Text> headings; // of the list that it was made for
};

// A file that cannot be written has its own lists, which begin empty.
StoredOrder storedOrder(Document &document, const Bytes &script = {}) {
    StoredOrder stored;
    FileSlot own = document.lists(), file = document.read(), list;
    if (!(hasImportOrder(document, script) && DBFindPtr(file, script + at::ImportFields, list)) &&
        !DBFindPtr(own, at::ImportFields, list) && !DBFindPtr(file, at::ImportFields, list))
        return stored;
    FileSlot below = list;
    Text entry, heading;
    for (Bytes key; DBNext(list, key, entry);) {
        if (entry.empty()) continue;
        stored.rows.push_back({entry.substr(1), entry[0] != 0});
        if (DBGet(below, key + at::imported::Heading, heading)) stored.headings.push_back(heading);
    }
    return std::ranges::all_of(stored.rows, &Bytes::empty, &ImportRow::field) ? StoredOrder() : stored;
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

bool hasImportOrder(Document &document, const Bytes &script) {
    FileSlot file = document.read();
    return !script.empty() && !DBKeysBelow(file, script + at::ImportFields).empty();
}

bool isLastList(Document &document, const std::vector<Column> &columns) {
    const std::vector<Text> last = storedOrder(document).headings;
    std::vector<Text> now;
    std::ranges::transform(columns, std::back_inserter(now), headingOf);
    now.resize(std::max(now.size(), last.size())); // lines may end early
    return now == last;
}

ImportOrder importOrder(Document &document, const Bytes &script) {
    const ImportOrder rows = storedOrder(document, script).rows;
    return rows.empty() ? everyField(document, fieldsByName(document), false) : rows;
}

Failure writeImportOrder(Document &document, const ImportOrder &order, const std::vector<Column> &columns) {
    FileSlot slot = document.lists(), list;
    if (!DBPutPtr(slot, at::ImportFields, list)) return engineFailure();
    Bytes key;
    for (size_t row = 0; row < order.size(); ++row) {
        DBIncSerialNumber(key);
        if (!DBPut(list, key, char(order[row].imports) + order[row].field)) return engineFailure();
        if (row < columns.size() && !DBPut(list, key + at::imported::Heading, headingOf(columns[row])))
            return engineFailure();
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

bool areNames(Document &document, const std::vector<Column> &headings) {
    const std::vector<Text> known = storedOrder(document).headings;
    for (const std::vector<Text> &names : namesFor(headings))
        for (size_t i = 0; i < headings.size(); ++i)
            if (!headings[i].name.empty() && (!fieldKeyByName(document, names[i]).empty() ||
                                              std::ranges::count(known, headingOf(headings[i])) > 0))
                return true;
    return false;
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
    const ImportOrder last = importOrder(document, script);
    const std::vector<Text> known = storedOrder(document).headings;
    const bool isByPlace = !script.empty() || std::ranges::all_of(columns, &Text::empty, &Column::name);
    ImportOrder kept;
    for (const Column &column : columns) {
        const size_t place = isByPlace ? kept.size() : placeOf(column, known);
        ImportRow row = place < last.size() ? last[place] : ImportRow();
        FieldDefinition definition;
        if (!GetFieldDefinition(document, row.field, definition)) row = {};
        row.imports &= isImportable(document, row.field, fromSolution);
        kept.push_back(row);
    }
    return byNames(document, columns, fromSolution, kept);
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
