#include "runtime/documents/schema.h"

#include "runtime/documents/dependencies.h"
#include "runtime/documents/fields.h"
#include "runtime/documents/records.h"
#include "runtime/documents/relationships.h"
#include "runtime/documents/scripts.h"
#include "runtime/documents/valuelists.h"

#include <algorithm>
#include <charconv>
#include <cstring>

namespace documents {
namespace {

template <class Record> bool sound(std::string_view datum) {
    Record record;
    return fromStored(datum, record);
}
bool someText(std::string_view datum) {
    return !datum.empty() && datum.size() <= 255;
}

struct Element {
    enum Kind { Code, Serial, Any } kind = Any;
    uint8_t code = 0;
};

std::vector<Element> elementsOf(std::string_view path) {
    std::vector<Element> elements;
    while (!path.empty()) {
        const std::string_view one = path.substr(0, path.find('/'));
        path.remove_prefix(std::min(path.size(), one.size() + 1));
        Element element{one == "*" ? Element::Any : one == "k" ? Element::Serial : Element::Code};
        if (element.kind == Element::Code) std::from_chars(one.data(), one.data() + one.size(), element.code);
        elements.push_back(element);
    }
    return elements;
}

bool matches(const std::vector<Element> &elements, std::string_view key) {
    for (const Element &element : elements) {
        const std::string_view one = engine::firstElement(key);
        if (one.empty()) return false;
        const bool fits =
            element.kind == Element::Any ||
            (element.kind == Element::Serial ? IsValidKey(one)
                                             : one.size() == 2 && uint8_t(one[1]) == element.code);
        if (!fits) return false;
        key.remove_prefix(one.size());
    }
    return key.empty();
}

} // namespace

const std::vector<StoredPlace> &storedPlaces() {
    using enum StoredPlace::Kind;
    static const std::vector<StoredPlace> places = {
        {"1", "value indexes", Derived},
        {"2/1", "last layout"},
        {"2/2", "page setup"},
        {"2/4", "record count", Derived},
        {"2/5", "version that made the file", Kept, someText},
        {"2/6", "window", Kept, sound<WindowStateRecord>},
        {"2/8", "version", Kept, someText},
        {"2/11", "dictionaries", Kept, sound<StoredDictionarySettings>},
        {"2/13", "formats", Kept, sound<IntlFormats>},
        {"2/14", "import settings"},
        {"2/15", "export settings"},
        {"2/16", "names of months and days", Kept, sound<IntlNames>},
        {"2/24", "preferences", Kept, sound<DocumentPrefs>},
        {"2/25", "settings of the document"},
        {"2/252", "use of the file", Kept, sound<FileInfoRecord>},
        {"2/253", "today"},
        {"3/1", "fields by name", Derived},
        {"3/2", "fields by type", Derived},
        {"3/3", "order of fields"},
        {"3/4", "count of fields", Derived},
        {"3/5/k/1", "field name", Kept, someText},
        {"3/5/k/2", "field definition", Kept, sound<FieldDefinition>},
        {"3/5/k/7", "field options", Kept, sound<FieldOptionRecord>},
        {"3/8", "global values"},
        {"3/15", "container fields", Derived},
        {"4/1", "layout names"},
        {"4/3", "order of layouts"},
        {"4/5/k/1", "layout name", Kept, someText},
        {"4/5/k/2", "layout header", Kept, sound<LayoutHeader>},
        {"4/5/k/10/*/2", "layout part", Kept, sound<LayoutPart>},
        {"4/5/k/15", "fields of a layout", Derived},
        {"5", "records"},
        {"6", "find requests"},
        {"7", "found set", Passing},
        {"8", "sorted order", Passing},
        {"9", "kept values", Passing},
        {"10", "sort fields"},
        {"11", "import order"},
        {"12", "export order"},
        {"13", "all records", Derived},
        {"14", "dependencies", Derived},
        {"15", "related records", Passing},
        {"17/1", "scripts menu"},
        {"17/3", "order of scripts"},
        {"17/5/k/1", "script name", Kept, someText},
        {"18", "find results", Passing},
        {"22", "rules checked at the end", Derived},
        {"23", "passwords and groups"},
        {"24", "formats of new objects", Kept, sound<DefaultTextFormat>},
        {"25", "fonts"},
        {"27", "pages", Passing},
        {"29", "keys of kept values", Passing},
        {"31/5/k/1", "picture", Kept, sound<ItemHeader>},
        {"32/5/k/1", "file reference", Kept, sound<ItemHeader>},
        {"33/5/k/1", "value list", Kept, sound<ItemHeader>},
        {"61", "lock", Passing},
        {"250", "passwords, a second time"},
        {"251/5/k/1", "relationship", Kept, sound<ItemHeader>},
    };
    return places;
}

Bytes keyOf(const StoredPlace &place) {
    Bytes key;
    for (const Element &element : elementsOf(place.path)) {
        if (element.kind != Element::Code) return {};
        key += Key({element.code});
    }
    return key;
}

const StoredPlace *placeOf(std::string_view key) {
    static const std::vector<std::vector<Element>> paths = [] {
        std::vector<std::vector<Element>> all;
        for (const StoredPlace &place : storedPlaces())
            all.push_back(elementsOf(place.path));
        return all;
    }();
    for (size_t i = 0; i < paths.size(); ++i)
        if (matches(paths[i], key)) return &storedPlaces()[i];
    return nullptr;
}

namespace {

bool reads(const Step &step, const Bytes &field) {
    StepFormula formula;
    if (step.options & Step::InField && !step.name.empty()) {
        const CatalogKey named = SplitCatalogKey(step.name);
        if (named.relationship.empty() && named.field == field) return true;
    }
    if (!fromParameters(step.parameters, formula)) return false;
    Reads read = readsOf(formula.code);
    std::ranges::move(read.aggregates, std::back_inserter(read.values));
    return std::ranges::any_of(
        read.values, [&](const CatalogKey &key) { return key.relationship.empty() && key.field == field; });
}

} // namespace

std::vector<FieldUse> fieldUses(Document &document, const Bytes &field) {
    std::vector<FieldUse> uses;
    for (const DependencyEntry &entry : dependencies(document, field))
        if (entry.kind != DependencyEntry::MatchField)
            uses.push_back({FieldUse::Field, fieldName(document, {{}, entry.dependent})});
    for (const Relationship &each : relationships(document))
        if (each.masterField == field) uses.push_back({FieldUse::Relationship, each.name});
    for (const ValueList &list : valueLists(document))
        if (list.file.empty() && list.isFromField() &&
            (list.field.field == field || list.second.field == field))
            uses.push_back({FieldUse::ValueList, list.name});
    for (const ScriptName &name : scriptNames(document)) {
        const Answer<Script> script = loadScript(document, name.key);
        if (script &&
            std::ranges::any_of(script->steps, [&](const Step &step) { return reads(step, field); }))
            uses.push_back({FieldUse::Script, name.name});
    }
    return uses;
}

} // namespace documents
