#include "runtime/exchange/import.h"

#include "runtime/exchange/newsolution.h"

#include <QRegularExpression>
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
    return fieldsBy(document,
                    [&](const Bytes &field) { return CollationKey(fieldName(document, {{}, field})); });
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

// Rows that have a field keep it; without `byNames` the others stay free. Fields without a column follow
// behind the last one.
ImportOrder completed(Document &document, const std::vector<Column> &columns, bool fromSolution,
                      ImportOrder order, bool byNames = true) {
    order.resize(columns.size());
    std::vector<Bytes> left = fieldsByName(document);
    for (ImportRow &row : order) {
        if (std::erase(left, row.field) == 0) row = {}; // it is gone, or another column has it
        row.imports &= isImportable(document, row.field, fromSolution);
    }
    for (const std::vector<Text> &names : namesFor(columns))
        for (size_t row = 0; byNames && row < columns.size(); ++row) {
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

// ---- What columns were paired with when they last came

Text keyOf(const Text &name) {
    Text key = NormalizeNameKey(name).substr(0, 200);
    std::erase(key, ' ');
    return key;
}

std::set<Text> fieldKeys(Document &document) {
    std::set<Text> keys;
    for (const Bytes &field : fieldsInOrder(document))
        keys.insert(keyOf(fieldName(document, {{}, field})));
    return keys;
}

// What they are known by: capitals and blanks don't count, nor does a year, but where a field is called so. A
// column without a name belongs to the one before it; where none has one, their places and their number tell
// them apart.
std::vector<Text> headingsFor(Document &document, const std::vector<Column> &columns) {
    static const QRegularExpression year("(?<!\\d)(19|20)\\d\\d(?!\\d)");
    const std::set<Text> fields = fieldKeys(document);
    std::set<Text> taken;
    const bool isNamed = haveNames(columns);
    std::vector<Text> headings;
    for (size_t i = 0; i < columns.size(); ++i) {
        Text heading = keyOf(columns[i].name);
        if (!fields.contains(heading)) heading = keyOf(toText(toQString(columns[i].name).remove(year)));
        if (!isNamed) heading = ' ' + std::to_string(i) + '/' + std::to_string(columns.size());
        if (heading.empty()) heading = i > 0 ? headings[i - 1] : " ";
        while (!taken.insert(heading).second)
            heading += ' ';
        headings.push_back(std::move(heading));
    }
    return headings;
}

Text lettersOf(const Text &name) {
    Text letters = NormalizeNameKey(name).substr(0, 255);
    std::erase_if(letters, [](char c) { return uint8_t(c) < 0x80 && !std::isalpha(uint8_t(c)); });
    return letters;
}

// Other solutions call their fields as this one does, lists as their writer likes. Former versions kept the
// two together: theirs hold for both.
enum Origin : uint8_t { Either, OfList, OfSolution };
Origin originOf(const std::vector<Column> &columns) {
    return !columns.empty() && columns[0].isField ? OfSolution : OfList;
}
Origin otherThan(Origin origin) {
    return origin == OfList ? OfSolution : OfList;
}

struct KnownColumn : ImportRow {
    Text heading;
    bool isLast = false; // the last list had it
    Origin origin = Either;
    bool isFormer = false; // of a former version: the letters of its name, or of a first record's value
};

// A whole date counts only where nothing else tells columns apart, or a field is called so: else those of
// other dates take that of the present list. A button asks about them all the same.
void renewDates(Document &document, std::vector<KnownColumn> &known, const std::vector<Text> &headings,
                Origin origin) {
    static const QRegularExpression date( // its year may be gone
        "(?<!\\d)(\\d\\d?([-./])\\d\\d?\\2(\\d\\d)?|-\\d\\d-\\d\\d)(?!\\d)");
    const std::set<Text> names = fieldKeys(document);
    const auto restOf = [&](const Text &heading) { // empty: its date counts
        const Text rest = toText(toQString(heading).remove(date));
        return rest != heading && names.contains(heading) ? Text() : rest;
    };
    std::multimap<Text, Text> now;
    for (const Text &heading : headings)
        now.emplace(restOf(heading), heading);
    std::map<Text, std::set<Bytes>> fields; // that they went to
    for (const KnownColumn &column : known)
        if (column.origin != otherThan(origin)) fields[restOf(column.heading)].insert(column.field);
    for (KnownColumn &column : known) {
        const Text rest = restOf(column.heading);
        if (column.origin == otherThan(origin) || rest.empty() || fields[rest].size() > 1 ||
            now.count(rest) != 1)
            continue;
        const Text &present = now.find(rest)->second;
        column.isLast &= column.heading == present;
        column.heading = present;
    }
}

// Those of the last list first; of a script, if it has an order of its own. `now`: the present list's.
std::vector<KnownColumn> storedColumns(Document &document, const std::vector<Column> &now,
                                       const Bytes &script = {}) {
    std::vector<KnownColumn> known;
    // A file that cannot be written has its own lists, which begin empty.
    FileSlot own = document.lists(), file = document.read(), list;
    if (!(hasImportOrder(document, script) && DBFindPtr(file, script + at::ImportFields, list)) &&
        !DBFindPtr(own, at::ImportFields, list) && !DBFindPtr(file, at::ImportFields, list))
        return known;
    const std::vector<Text> headings = headingsFor(document, now);
    FileSlot below = list;
    Text entry, stored;
    for (Bytes key; DBNext(list, key, entry);) {
        if (entry.empty()) continue;
        KnownColumn column{{entry.substr(1), entry[0] != 0}, {}};
        if (DBGet(below, key + at::imported::Heading, stored)) {
            column.heading = stored.substr(1);
            column.isLast = stored[0];
            if (DBGet(below, key + at::imported::Origin, stored)) column.origin = Origin(stored[0]);
        } else {
            column.isFormer = true;
            column.isLast = DBGet(below, key + at::imported::Letters, stored) && stored != "-"; // no column
            if (column.isLast) column.heading = stored;
            const size_t place = known.size();
            if (place < now.size() && lettersOf(now[place].name) == column.heading) {
                const Bytes called = fieldKeyByName(document, now[place].name); // another year's, perhaps
                if (called.empty() || called == column.field) column.heading = headings[place];
            }
        }
        known.push_back(std::move(column));
    }
    renewDates(document, known, headings, originOf(now));
    return known;
}

// Where columns of their kind went.
std::vector<KnownColumn> knownColumns(Document &document, const std::vector<Column> &now) {
    std::vector<KnownColumn> known = storedColumns(document, now);
    std::erase_if(known, [other = otherThan(originOf(now))](const KnownColumn &column) {
        return column.origin == other;
    });
    return known;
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
    std::vector<KnownColumn> last = knownColumns(document, columns);
    std::erase_if(last, [](const KnownColumn &column) { return !column.isLast; });
    return std::ranges::equal(last, headingsFor(document, columns), {}, &KnownColumn::heading);
}

ImportOrder lastOrder(Document &document, const std::vector<Column> &columns, const Bytes &script) {
    if (hasImportOrder(document, script)) {
        const std::vector<KnownColumn> own = storedColumns(document, columns, script);
        return {own.begin(), own.end()};
    }
    const std::vector<KnownColumn> known = knownColumns(document, columns);
    const bool isLikeLast = size_t(std::ranges::count(known, true, &KnownColumn::isLast)) == columns.size();
    ImportOrder order;
    for (const Text &heading : headingsFor(document, columns)) {
        auto column = std::ranges::find(known, heading, &KnownColumn::heading);
        const size_t place = order.size();
        // One without a name, in a list that is new, goes where the last list's column went if that had as
        // many, else where the last one without a name went that stood in its place.
        const auto isInPlace = [&](const KnownColumn &each) {
            return each.heading.starts_with(heading.substr(0, heading.find('/') + 1));
        };
        if (column == known.end() && !haveNames(columns))
            column = isLikeLast ? known.begin() + int64_t(place) : std::ranges::find_if(known, isInPlace);
        order.push_back(column == known.end() ? ImportRow() : ImportRow(*column));
    }
    return order;
}

Failure writeImportOrder(Document &document, const ImportOrder &order, const std::vector<Column> &columns,
                         bool isTaken) {
    const std::vector<Text> headings = headingsFor(document, columns);
    const ImportOrder before = lastOrder(document, columns);
    const Origin origin = originOf(columns);
    std::vector<KnownColumn> known;
    for (size_t i = 0; i < columns.size(); ++i) {
        ImportRow row = i < order.size() ? order[i] : ImportRow();
        // Others may write what this password may not.
        if (!isImportable(document, row.field, true) &&
            (before[i].field.empty() || before[i].field == row.field))
            row = before[i];
        known.push_back({std::move(row), headings[i], isTaken, origin});
    }
    for (KnownColumn &former : storedColumns(document, columns)) {
        // What may be a record's value would be taken for a name later.
        if (former.isFormer) continue;
        if (std::ranges::count(headings, former.heading) > 0) {
            if (former.origin == origin) continue;
            former.origin = otherThan(origin);
        }
        former.isLast = false;
        known.push_back(std::move(former));
    }
    FileSlot slot = document.lists(), list;
    if (!DBPutPtr(slot, at::ImportFields, list)) return engineFailure();
    Bytes key;
    for (const KnownColumn &column : known) {
        DBIncSerialNumber(key);
        if (!DBPut(list, key, char(column.imports) + column.field) ||
            !DBPut(list, key + at::imported::Heading, char(column.isLast) + column.heading) ||
            !DBPut(list, key + at::imported::Origin, Text(1, char(column.origin))))
            return engineFailure();
    }
    return {};
}

bool haveNames(const std::vector<Column> &columns) {
    return !std::ranges::all_of(columns, &Text::empty, &Column::name);
}

Answer<std::vector<Column>> headingsOf(RowReader &rows) {
    std::vector<Column> headings = rows.columns();
    if (haveNames(headings)) return headings;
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
    const auto names = namesFor(headings);
    std::vector<KnownColumn> known = knownColumns(document, headings);
    // Only who replaced records was asked whether such a line had names.
    if (!importSettings(document).replaces || !mayBeNames(headings))
        std::erase_if(known, &KnownColumn::isFormer);
    const std::vector<Text> now = headingsFor(document, headings);
    for (size_t i = 0; i < headings.size(); ++i) {
        if (headings[i].name.empty()) continue;
        const auto isField = [&](const auto &each) { return !fieldKeyByName(document, each[i]).empty(); };
        if (std::ranges::any_of(names, isField)) return true;
        if (!lettersOf(headings[i].name).empty() &&
            std::ranges::count(known, now[i], &KnownColumn::heading) > 0)
            return true;
    }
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
        return completed(document, columns, fromSolution, {});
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
    ImportOrder last = lastOrder(document, columns, script);
    // The first list without names
    if (std::ranges::all_of(last, &Bytes::empty, &ImportRow::field) && !haveNames(columns))
        last = everyField(document, fieldsByName(document), fromSolution);
    return completed(document, columns, fromSolution, last, !hasImportOrder(document, script));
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
