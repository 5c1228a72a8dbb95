// A file that was rebuilt from what its pages still gave: single records of it may be missing, and others may
// have come back that were deleted. What names them has to agree again.
#include "runtime/documents/mending.h"
#include "runtime/documents/document_data.h"
#include "runtime/documents/fields.h"
#include "runtime/documents/items.h"
#include "runtime/documents/passwords.h"
#include "runtime/documents/schema.h"
#include "runtime/documents/storedrecords.h"

#include "platform/resources/resources.h"

#include <algorithm>
#include <set>

namespace documents {
namespace {

constexpr int Texts = 517; // notes, and names for what has lost its own
enum {
    FieldMade = 1,
    FieldNamed,
    PasswordsChanged,
    ItemsLost,
    NewFieldName,
    NewItemName,
    DefinitionMade,
    PasswordsLost = 27
};
constexpr uint32_t SingleUser = 1;
constexpr size_t MostNotes = 200, ObjectSize = 50;

class Mending {
public:
    Mending(FileSlot &file, Mended &mended) : m_file(file), m_mended(mended) {}

    bool run() {
        dropUnsound();
        mendUse();
        mendRights(); // before an empty list takes the place of a lost one
        const std::vector<Bytes> listed = DBKeysBelow(m_file, at::AllRecords);
        for (const StoredPlace &place : storedPlaces())
            if (!place.isKept() && place.isOne()) remove(place.key);
        check(writeStructure(m_file, SystemFormats(), SystemNames()));
        mendFields();
        mendRecords({listed.begin(), listed.end()});
        countGraphics();
        mendStores();
        return m_good;
    }

private:
    void check(bool good) { m_good = m_good && good; }
    void remove(const Bytes &key) { check(!DBDelete(m_file, key).failed()); }
    void note(int text, const Text &about) {
        if (m_mended.notes.size() >= MostNotes) return;
        m_mended.notes.push_back(resources::GetIndString(Texts, text, {about}));
    }

    // All but the records, whose values may be anything.
    void dropUnsound() {
        std::vector<Bytes> unsound;
        for (const Bytes &category : DBKeysBelow(m_file, {})) {
            FileSlot tree;
            if (category == at::Records || !DBFindPtr(m_file, category, tree)) continue;
            DBWalk(tree, {}, [&](std::string_view key, std::string_view datum) {
                const StoredPlace *place = datum.empty() ? nullptr : placeOf(category + Bytes(key));
                if (place && place->isSound && !place->isSound(datum))
                    unsound.push_back(category + Bytes(key));
                return true;
            });
        }
        for (const Bytes &key : unsound)
            remove(key);
        m_mended.entries += int(unsound.size());
    }

    // What the file counts of its own life, and a window that can be opened.
    void mendUse() {
        constexpr size_t NotClosed = 8, Recovered = 9;
        constexpr int Smallest = 20;
        const Bytes use = at::Use, place = at::WindowState;
        FileInfoRecord info;
        DBGetRecord(m_file, use, info);
        info.values[NotClosed] += !DBKeyExists(m_file, at::RecordCount);
        ++info.values[Recovered];
        WindowStateRecord before, now;
        DBGetRecord(m_file, place, before);
        now.fieldOrder = before.fieldOrder;
        if (before.window.width() > Smallest && before.window.height() > Smallest) now.window = before.window;
        now.flags = (now.flags & ~SingleUser) | (before.flags & SingleUser);
        check(DBPutRecord(m_file, use, info) && DBPutRecord(m_file, place, now));
    }

    // New keys come behind all that there are.
    void raiseCounter(const Bytes &tree, const Bytes &last) {
        const Bytes counter = tree + at::LastKey;
        Text now;
        DBGet(m_file, counter, now);
        const auto value = [](std::string_view key) { return key.substr(std::min<size_t>(1, key.size())); };
        if (!last.empty() && value(now) < value(last)) check(DBPut(m_file, counter, last));
    }

    void mendFields() {
        const std::vector<Bytes> fields = DBKeysBelow(m_file, at::Fields);
        for (const Bytes &field : fields)
            IsValidKey(field) ? mendField(field) : remove(at::Fields + field);
        if (!m_fields.empty()) raiseCounter(at::FieldTree, m_fields.rbegin()->first);
    }

    void mendField(const Bytes &field) {
        const Bytes entry = at::Fields + field;
        FieldDefinition definition;
        const bool isMade = !DBGetRecord(m_file, entry + at::field::Definition, definition);
        if (isMade) check(DBPutRecord(m_file, entry + at::field::Definition, definition = {}));
        m_fields[field] = definition;
        Text name;
        const bool named = DBGet(m_file, entry + at::field::Name, name) && !name.empty();
        if (!named) name = resources::GetIndString(Texts, NewFieldName);
        const Text wanted = name.substr(0, LongestFieldName);
        name = wanted;
        for (int number = 2; m_names.contains(NormalizeNameKey(name)); ++number) {
            const Text end = ' ' + std::to_string(number);
            name = wanted.substr(0, LongestFieldName - end.size()) + end;
        }
        m_names.insert(NormalizeNameKey(name));
        if (!named || name != wanted)
            note(isMade ? FieldMade : FieldNamed, name);
        else if (isMade)
            note(DefinitionMade, name);
        check(DBPut(m_file, entry + at::field::Name, name) &&
              DBPut(m_file, at::FieldsByName + engine::element(NormalizeNameKey(name)), field));
    }

    // ---- Records

    // Whether a value may stay. `key`: its field with the repetition.
    bool isValue(const Bytes &key, std::string_view datum) {
        if (key == at::record::Changes) return true;
        Bytes field = key;
        ShortenKey(field);
        if (!IsValidKey(field) || key.size() > field.size() + 2) return false;
        const auto known = m_fields.find(field);
        if (known == m_fields.end())
            m_unknown.insert(field);
        else if (known->second.dataType == ContainerType && !datum.empty()) {
            const bool isThere = m_contents.contains(Bytes(datum));
            m_uses.values[Bytes(datum)] += isThere;
            return isThere;
        }
        return true;
    }

    void checkValue(const Bytes &place, std::string_view key, std::string_view datum) {
        const Bytes value(engine::firstElement(key));
        if (value.size() < key.size() || isValue(value, datum)) return; // what is below a value is its style
        m_wrong.push_back(place + Bytes(key));
        ++m_mended.values;
    }

    void readRecords() {
        const Bytes place = at::Records;
        FileSlot tree;
        if (!DBFindPtr(m_file, place, tree)) return;
        DBWalk(tree, {}, [&](std::string_view key, std::string_view datum) {
            const Bytes record(engine::firstElement(key));
            if (record.size() == 1 || record == at::LastKey) return true; // 1: the mark of the tree itself
            if (record.size() < key.size()) {
                checkValue(place + record, key.substr(record.size()), datum);
                return true;
            }
            IsValidKey(record) ? m_records.push_back(record) : m_wrong.push_back(place + record);
            m_mended.records += !IsValidKey(record);
            return true;
        });
    }

    void readGlobals() {
        FileSlot tree;
        if (!DBFindPtr(m_file, at::GlobalValues, tree)) return;
        DBWalk(tree, {}, [&](std::string_view key, std::string_view datum) {
            if (key.size() > 1) checkValue(at::GlobalValues, key, datum);
            return true;
        });
    }

    // `listed`: the records that the file knew of.
    void mendRecords(const std::set<Bytes> &listed) {
        const std::vector<Bytes> contents = DBKeysBelow(m_file, at::Graphics + at::store::Items);
        m_contents = {contents.begin(), contents.end()};
        readRecords();
        readGlobals();
        for (const Bytes &key : m_wrong)
            remove(key);
        for (const Bytes &field : m_unknown)
            mendField(field);
        if (!m_unknown.empty()) raiseCounter(at::FieldTree, m_fields.rbegin()->first);
        FileSlot list;
        check(DBPutPtr(m_file, at::AllRecords, list));
        int known = 0;
        for (const Bytes &record : m_records) {
            check(DBPutKey(m_file, at::AllRecords + record));
            known += listed.contains(record);
        }
        m_mended.lost = int(listed.size()) - known;
        m_mended.doubtful = listed.empty() ? 0 : int(m_records.size()) - known;
        if (!m_records.empty()) raiseCounter({}, m_records.back());
        check(DBPutLongValue(m_file, at::RecordCount, uint32_t(m_records.size())));
    }

    // ---- What records and layouts name

    void countGraphics() {
        for (const Bytes &layout : DBKeysBelow(m_file, at::Layouts)) {
            Bytes objects;
            DBBigGet(m_file, at::Layouts + layout + at::layout::Objects, objects);
            for (size_t at = 0; at + ObjectSize <= objects.size(); at += ObjectSize) {
                LayoutObjects one;
                if (!fromStored(std::string_view(objects).substr(at, ObjectSize), one) || one.empty())
                    continue;
                if (one[0].kind == LayoutObject::Graphic) ++m_uses.graphics[one[0].dataKey];
            }
        }
    }

    void mendStores() {
        int lost = 0;
        for (const ItemStore store : {ItemStore::ContainerValues, ItemStore::FileReferences,
                                      ItemStore::Relationships, ItemStore::ValueLists}) {
            const ItemUses *uses = store == ItemStore::ContainerValues ? &m_uses : nullptr;
            check(mendItems(m_file, store, uses, resources::GetIndString(Texts, NewItemName), lost));
        }
        if (lost) note(ItemsLost, std::to_string(lost));
    }

    void mendRights() {
        const PasswordsFound found = mendPasswords(m_file);
        check(found != PasswordsFound::Failed);
        if (found == PasswordsFound::Some) note(PasswordsChanged, {});
        if (found == PasswordsFound::None) note(PasswordsLost, {});
    }

    FileSlot &m_file;
    Mended &m_mended;
    bool m_good = true;
    std::map<Bytes, FieldDefinition> m_fields;
    std::set<Text> m_names;
    std::set<Bytes> m_contents; // of containers
    std::set<Bytes> m_unknown;  // fields of values, without a definition
    std::vector<Bytes> m_records, m_wrong;
    ItemUses m_uses;
};

} // namespace

Failure mendFile(const std::string &path, Mended &mended) {
    FileSlot file;
    if (!DBOpenFile(file, path, false)) return engineFailure(titleOf(path));
    if (!Mending(file, mended).run()) return engineFailure(titleOf(path));
    return failureUnless(engine::flush(file.cursor) == engine::kOk);
}

} // namespace documents
