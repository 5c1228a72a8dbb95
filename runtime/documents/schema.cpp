#include "runtime/documents/schema.h"

#include "platform/engine/engine.h"
#include "runtime/documents/storedrecords.h"

#include <algorithm>

namespace documents {
namespace {

template <class Record> bool sound(std::string_view datum) {
    Record record;
    return fromStored(datum, record);
}
bool someText(std::string_view datum) {
    return !datum.empty() && datum.size() <= 255;
}

// `Each` stands for any element but the one of the last key.
bool matches(std::string_view place, std::string_view key) {
    while (!place.empty() && !key.empty()) {
        const std::string_view wanted = engine::firstElement(place), one = engine::firstElement(key);
        if (one.empty() || (wanted == Each ? one == at::LastKey : one != wanted)) return false;
        place.remove_prefix(wanted.size());
        key.remove_prefix(one.size());
    }
    return place.empty() && key.empty();
}

using enum StoredPlace::Kind;
using Places = std::vector<StoredPlace>;

Places placesOfFile() {
    return {
        {at::Information, "the file"},
        {at::LastLayout, "last layout"},
        {at::PageSetup, "page setup"},
        {at::RecordCount, "record count", OfData},
        {at::CreatorVersion, "version that made the file", Design, someText},
        {at::WindowState, "window", Design, sound<WindowStateRecord>},
        {at::Version, "version", Design, someText},
        {at::Dictionaries, "dictionaries", Design, sound<StoredDictionarySettings>},
        {at::Formats, "formats", Data, sound<IntlFormats>},
        {at::ImportSettings, "import settings"},
        {at::ExportSettings, "export settings"},
        {at::Names, "names of months and days", Data, sound<IntlNames>},
        {at::Preferences, "preferences", Design, sound<DocumentPrefs>},
        {at::PluginSettings, "settings of plug-ins"},
        {at::PluginPages, "layouts for plug-ins"},
        {at::PluginOptions, "options of plug-ins"},
        {at::PluginOrder, "sort fields for plug-ins"},
        {at::LastRecord, "last record"},
        {at::ConvertedFrom, "name of the former file"},
        {at::Level, "how far its data follows this version", OfData},
        {at::ViewLeftBy, "password that left the found set", Passing},
        {at::Use, "use of the file", Design, sound<FileInfoRecord>},
        {at::Today, "today"},
        {at::Rights, "passwords and groups"},
        {at::PasswordTree, "passwords"},
        {at::PasswordCheck, "check of the passwords"},
        {at::DefaultPassword, "default password"},
        {at::Passwords + Each, "password"},
        {at::PasswordsAgain, "passwords, a second time"},
        {at::GroupTree, "groups"},
        {at::Groups + Each, "group"},
        {at::Fonts, "fonts"},
        {at::Fonts + Each, "font"},
        {Key({26}), "further settings"}, // of other versions
        {Key({DocumentLock}), "lock", Passing},
    };
}

Places placesOfDesign() {
    return {
        {at::FieldTree, "fields"},
        {at::FieldsByName, "fields by name", OfDesign},
        {at::FieldsByType, "fields by type", OfDesign},
        {at::FieldOrder, "order of fields"},
        {at::FieldCount, "count of fields", OfDesign},
        {at::FieldOrder + Each, "place in the order"},
        {at::Fields, "definitions"},
        {at::Fields + Each, "field"},
        {at::Fields + Each + at::field::Name, "field name", Design, someText},
        {at::Fields + Each + at::field::Definition, "field definition", Design, sound<FieldDefinition>},
        {at::Fields + Each + at::field::Formula, "formula"},
        {at::Fields + Each + at::field::Code, "code of the formula"},
        {at::Fields + Each + at::field::AutoEnter, "field options", Design, sound<FieldOptionRecord>},
        {at::Fields + Each + at::field::Lookup, "look-up"},
        {at::Fields + Each + at::field::Range, "range"},
        {at::Fields + Each + at::field::LookupText, "text without a look-up"},
        {at::Fields + Each + at::field::NextSerial, "next serial number"},
        {at::Fields + Each + at::field::Data, "value of new records"},
        {at::Fields + Each + at::field::Access, "rights of groups"},
        {at::Fields + Each + at::field::Message, "message"},
        {at::Fields + Each + at::field::Rule, "rule"},
        {at::Fields + Each + at::field::RuleCode, "code of the rule"},
        {at::Fields + Each + at::field::Changes, "changes of the definition"},
        {at::GlobalValues, "global values", Data},
        {at::ContainerFields, "container fields", OfDesign},
        {at::Dependencies, "dependencies", OfDesign},
        {at::CheckedAtCommit, "rules checked at the end", OfDesign},
        {at::LayoutTree, "layouts"},
        {at::LayoutNames, "layout names"},
        {at::LayoutNames + Each + at::layout::Name, "layout name"},
        {at::LayoutNames + Each + at::layout::NameChanges, "changes of the layout"},
        {at::LayoutNames + Each + at::layout::NotInMenu, "not in the menu"},
        {at::LayoutOrder, "order of layouts"},
        {at::LayoutOrder + Each, "place in the order"},
        {at::Layouts, "drawn layouts"},
        {at::Layouts + Each, "layout"},
        {at::Layouts + Each + at::layout::Name, "layout name", Design, someText},
        {at::Layouts + Each + at::layout::Header, "layout header", Design, sound<LayoutHeader>},
        {at::Layouts + Each + at::layout::Formats, "formats of objects"},
        {at::Layouts + Each + at::layout::Objects, "objects"},
        {at::Layouts + Each + at::layout::Values, "texts and buttons of objects"},
        {at::Layouts + Each + at::layout::Parts + Each + at::layout::PartHeader, "layout part", Design,
         sound<LayoutPart>},
        {at::Layouts + Each + at::layout::Parts + Each + at::layout::PartObjects, "objects of a part"},
        {at::Layouts + Each + at::layout::Access, "rights of groups"},
        {at::Layouts + Each + at::layout::FieldIndex, "fields of a layout", OfDesign},
        {at::Layouts + Each + at::layout::TabOrder, "tab order"},
        {at::NewObjects, "formats of new objects", Data, sound<DefaultTextFormat>},
        {at::ScriptMenu, "scripts menu"},
        {at::ScriptOrder, "order of scripts"},
        {at::Scripts, "steps of scripts"},
        {at::Scripts + Each, "script"},
        {at::Scripts + Each + at::script::Name, "script name", Design, someText},
        {at::Scripts + Each + at::script::Changes, "changes of the script"},
        {at::Scripts + Each + at::script::Steps, "steps"},
        {at::Scripts + Each + at::script::Parameters, "parameters of steps"},
        {at::Scripts + Each + at::script::Flags, "flags of the script"},
    };
}

Places placesOfData() {
    return {
        {at::Indexes, "value indexes", OfData},
        {at::Records, "records", Data},
        {at::Records + Each, "record", Data},
        {at::Records + Each + Each, "value", Data},
        {at::RequestTree, "find requests"},
        {at::Requests, "all requests"},
        {at::Requests + Each, "find request"},
        {at::Requests + Each + Each, "criterion"},
        {at::Found, "found set", Passing},
        {at::Sorted, "sorted order", Passing},
        {Key({CachedValues}), "kept values", Passing},
        {at::SortFields, "sort fields", Data},
        {at::ImportFields, "import order"},
        {at::ExportTree, "export order"},
        {at::ExportFields, "exported fields"},
        {at::ExportGroups, "groups of the export"},
        {at::AllRecords, "all records", OfData},
        {at::RelatedRecords, "related records", Passing},
        {at::RelatedOfMany, "related records of many", Passing},
        {Key({FindResults}), "find results", Passing},
        {Key({PreviewPages}), "pages", Passing},
        {Key({CachedValueKeys}), "keys of kept values", Passing},
    };
}

Places placesOfItems() {
    struct Store {
        const Bytes &key;
        const char *name, *one;
        StoredPlace::Kind kind;
    };
    Places places;
    for (const Store &store : {Store{at::Graphics, "pictures", "picture", Data},
                               Store{at::FileReferences, "file references", "file reference", Design},
                               Store{at::ValueLists, "value lists", "value list", Design},
                               Store{at::Relationships, "relationships", "relationship", Design}}) {
        places.push_back({store.key, store.name, store.kind});
        places.push_back({store.key + at::store::Items + Each + at::item::Header, store.one, store.kind,
                          sound<ItemHeader>});
        places.push_back({store.key + at::store::Order + Each, "place in the order", store.kind});
        places.push_back({store.key + at::store::Names + Each, "name", store.kind});
    }
    return places;
}

} // namespace

bool StoredPlace::isOne() const {
    for (std::string_view rest = key; !rest.empty(); rest.remove_prefix(engine::firstElement(rest).size()))
        if (engine::firstElement(rest) == Each) return false;
    return true;
}

const Places &storedPlaces() {
    static const Places places = [] {
        Places all;
        for (const Places &some : {placesOfFile(), placesOfDesign(), placesOfData(), placesOfItems()})
            all.insert(all.end(), some.begin(), some.end());
        return all;
    }();
    return places;
}

const StoredPlace *placeOf(std::string_view key) {
    static const StoredPlace lastKey{at::LastKey, "last key given out"};
    for (const StoredPlace &place : storedPlaces())
        if (matches(place.key, key)) return &place;
    if (key.ends_with(at::LastKey)) return &lastKey;
    if (!key.starts_with(at::Scripts)) return nullptr;
    const std::string_view own = key.substr(at::Scripts.size());
    const size_t script = engine::firstElement(own).size();
    return own.size() > script ? placeOf(own.substr(script)) : nullptr;
}

} // namespace documents
