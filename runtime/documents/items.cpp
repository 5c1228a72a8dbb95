#include "runtime/documents/items.h"

#include "runtime/documents/contents.h"
#include "runtime/documents/document_data.h"
#include "runtime/documents/storedrecords.h"

#include <algorithm>
#include <array>

namespace documents {
namespace {

Bytes storeKey(ItemStore store) {
    switch (store) {
    case ItemStore::FileReferences:
        return at::FileReferences;
    case ItemStore::Relationships:
        return at::Relationships;
    case ItemStore::ValueLists:
        return at::ValueLists;
    default:
        return at::Graphics; // graphics and contents share one store
    }
}
Bytes itemKey(ItemStore store, const Bytes &key) {
    return storeKey(store) + at::store::Items + key;
}
Bytes checksumKey(ItemStore store, uint32_t checksum) {
    return storeKey(store) + at::store::ByChecksum + MakeLongKey(checksum);
}
bool hasNames(ItemStore store) {
    return store == ItemStore::Relationships || store == ItemStore::ValueLists;
}

} // namespace

// Frequent types have short keys.
Bytes itemPartKey(std::string_view type) {
    static constexpr std::array<std::string_view, 6> shortened = {"PICT", "EPS ", "META",
                                                                  "moov", "snd ", "PATH"};
    const auto found = std::ranges::find(shortened, type);
    return found == shortened.end() ? engine::element(type) : Key({2 + int(found - shortened.begin())});
}

namespace {

std::string_view typeOf(const ItemHeader::Part &part) {
    return {part.type.data(), part.type.size()};
}

ItemHeader headerOf(const Item &item) {
    ItemHeader header;
    for (const ItemPart &part : item) {
        ItemHeader::Part &described = header.parts.emplace_back();
        std::ranges::copy(part.type.substr(0, 4), described.type.begin());
        described.size = uint32_t(part.data.size());
        header.checksum += described.size;
        for (char c : part.data)
            header.checksum += uint8_t(c);
    }
    return header;
}

bool readHeader(FileSlot &slot, ItemStore store, const Bytes &key, ItemHeader &header) {
    return !key.empty() && DBGetRecord(slot, itemKey(store, key) + at::item::Header, header);
}

bool readParts(FileSlot &slot, ItemStore store, const Bytes &key, const ItemHeader &header, Item &item) {
    for (const ItemHeader::Part &part : header.parts) {
        Bytes data;
        if (!DBBigGet(slot, itemKey(store, key) + itemPartKey(typeOf(part)), data)) return false;
        item.push_back({Text(typeOf(part)), std::move(data)});
    }
    return true;
}

bool mayBeShared(ItemStore store, const ItemHeader &header) {
    return !hasNames(store) && std::ranges::none_of(header.parts, [](const ItemHeader::Part &part) {
        const ContentKind *kind = contentKind(typeOf(part));
        return kind && !kind->isShared;
    });
}

// The key of a stored item with the same bytes; empty when there is none.
Bytes findEqual(FileSlot &slot, ItemStore store, const Item &item, const ItemHeader &wanted) {
    FileSlot names;
    if (!DBFindPtr(slot, checksumKey(store, wanted.checksum), names)) return {};
    for (Bytes key; DBNextKey(names, key);) {
        ItemHeader header;
        if (!readHeader(slot, store, key, header) || header.parts.size() != item.size()) continue;
        const bool sameSizes =
            std::ranges::equal(header.parts, wanted.parts, [](const auto &a, const auto &b) {
                return a.type == b.type && a.size == b.size;
            });
        Item stored;
        if (sameSizes && readParts(slot, store, key, header, stored) && stored == item) return key;
    }
    return {};
}

bool writeItem(FileSlot &slot, ItemStore store, const Bytes &key, const Item &item,
               const ItemHeader &header) {
    FileSlot place;
    if (!DBPutPtr(slot, itemKey(store, key), place)) return false;
    for (const ItemPart &part : item) {
        if (!DBBigPut(place, itemPartKey(part.type), part.data)) return false;
    }
    return DBPutRecord(place, at::item::Header, header) &&
           DBPutKey(slot, checksumKey(store, header.checksum) + key);
}

bool forgetChecksum(FileSlot &slot, ItemStore store, const Bytes &key, uint32_t checksum) {
    const Bytes place = checksumKey(store, checksum);
    if (!DBKeyExists(slot, place + key)) return true;
    if (!DBDelete(slot, place + key)) return false;
    FileSlot names;
    Bytes other;
    const bool more = DBFindPtr(slot, place, names) && DBNextKey(names, other);
    return more || !DBKeyExists(slot, place) || DBDelete(slot, place);
}

bool removeItem(FileSlot &slot, ItemStore store, const Bytes &key, const ItemHeader &header) {
    return forgetChecksum(slot, store, key, header.checksum) && DBDelete(slot, itemKey(store, key));
}

Failure changeReferences(Document &document, ItemStore store, const Bytes &key, int by) {
    FileSlot slot = document.write();
    ItemHeader header;
    if (!readHeader(slot, store, key, header)) return {};
    header.references += by;
    if (store == ItemStore::LayoutGraphics)
        header.layoutReferences = std::max(0, header.layoutReferences + by);
    return failureUnless(header.references > 0
                             ? DBPutRecord(slot, itemKey(store, key) + at::item::Header, header)
                             : removeItem(slot, store, key, header));
}

void noteItems(Document &document, ItemStore store, const Bytes &key) {
    if (hasNames(store) && Action::current())
        Action::current()->note({Change::Items, document.id(), key, {}});
}

} // namespace

Answer<Item> readItem(Document &document, ItemStore store, const Bytes &key) {
    FileSlot slot = document.read();
    ItemHeader header;
    Item item;
    if (!readHeader(slot, store, key, header)) return {};
    if (!readParts(slot, store, key, header, item)) return Fail::NoSolution;
    return item;
}

Answer<Bytes> readItemPart(Document &document, ItemStore store, const Bytes &key, std::string_view type) {
    FileSlot slot = document.read();
    Bytes data;
    if (key.empty() || !DBBigGet(slot, itemKey(store, key) + itemPartKey(type), data)) return {};
    return data;
}

Found hasItem(Document &document, ItemStore store, const Bytes &key) {
    FileSlot slot = document.read();
    return DBKeyExists(slot, itemKey(store, key));
}

std::vector<Bytes> itemKeys(Document &document, ItemStore store) {
    std::vector<Bytes> keys;
    FileSlot slot = document.read(), items;
    if (!DBFindPtr(slot, storeKey(store) + at::store::Items, items)) return keys;
    for (Bytes key; DBNextKey(items, key);)
        keys.push_back(key);
    return keys;
}

Answer<Bytes> addItem(Document &document, ItemStore store, const Item &item) {
    if (item.empty() || item.size() > ItemHeader::MaxParts) return Fail::CannotOpenFile;
    FileSlot slot = document.write(), place;
    ItemHeader header = headerOf(item);
    if (mayBeShared(store, header)) {
        const Bytes known = findEqual(slot, store, item, header);
        if (!known.empty()) {
            if (Failure failure = changeReferences(document, store, known, 1)) return failure;
            return known;
        }
    }
    if (store == ItemStore::LayoutGraphics) header.layoutReferences = 1;
    Bytes key;
    if (!DBFindOrPutPtr(slot, storeKey(store), place) || !DBNewSerialKey(place, key) ||
        !writeItem(slot, store, key, item, header)) {
        return engineFailure();
    }
    noteItems(document, store, key);
    return key;
}

Failure replaceItem(Document &document, ItemStore store, const Bytes &key, const Item &item) {
    FileSlot slot = document.write();
    ItemHeader header = headerOf(item), old;
    if (readHeader(slot, store, key, old)) {
        header.references = old.references;
        header.layoutReferences = old.layoutReferences;
        header.changes = uint16_t(old.changes + 1);
        if (!forgetChecksum(slot, store, key, old.checksum)) return engineFailure();
    }
    noteItems(document, store, key);
    return failureUnless(writeItem(slot, store, key, item, header));
}

Answer<Bytes> shareItem(Document &document, ItemStore store, const Bytes &key) {
    FileSlot slot = document.write();
    ItemHeader header;
    if (readHeader(slot, store, key, header) && !mayBeShared(store, header)) {
        const Answer<Item> item = readItem(document, store, key);
        return item ? addItem(document, store, *item) : Answer<Bytes>(item.failure());
    }
    if (Failure failure = changeReferences(document, store, key, 1)) return failure;
    return key;
}

Failure releaseItem(Document &document, ItemStore store, const Bytes &key) {
    return changeReferences(document, store, key, -1);
}

static bool copyGraphic(FileSlot &from, FileSlot &to, const Bytes &key) {
    constexpr ItemStore store = ItemStore::LayoutGraphics;
    ItemHeader header;
    if (!readHeader(from, store, key, header)) return false;
    if (header.layoutReferences <= 0) return true;
    header.references = header.layoutReferences;
    const Bytes place = itemKey(store, key);
    return DBMakeCopy(from, place, to, place, true) && DBPutRecord(to, place + at::item::Header, header) &&
           DBPutKey(to, checksumKey(store, header.checksum) + key);
}

bool copyItems(FileSlot &from, FileSlot &to, ItemStore store) {
    const Bytes root = storeKey(store), counter = root + at::LastKey;
    if (root != storeKey(ItemStore::LayoutGraphics)) return DBCopyRange(from, to, root);
    FileSlot items;
    if (!DBFindPtr(from, root + at::store::Items, items)) return true;
    for (Bytes key; DBNextKey(items, key);)
        if (!copyGraphic(from, to, key)) return false;
    return !DBKeyExists(from, counter) ||
           DBMakeCopy(from, counter, to, counter, true); // new ones get new keys
}

int compareItems(Document &first, const Bytes &key, Document &second, const Bytes &otherKey) {
    const Answer<Item> one = readItem(first, ItemStore::ContainerValues, key),
                       other = readItem(second, ItemStore::ContainerValues, otherKey);
    if (!one || !other) return -2;
    if (*one == *other) return 0;
    const auto size = [](const Item &item) {
        size_t sum = 0;
        for (const ItemPart &part : item)
            sum += part.data.size();
        return sum;
    };
    return size(*one) > size(*other) ? 1 : -1;
}

// Names ----------------------------------------------------------------------------------------------------

namespace {

struct Placed {
    Bytes position, key;
};

std::vector<Placed> order(FileSlot slot, ItemStore store) {
    std::vector<Placed> placed;
    FileSlot list;
    if (!DBFindPtr(slot, storeKey(store) + at::store::Order, list)) return placed;
    Text key;
    for (Bytes position; DBNext(list, position, key);)
        placed.push_back({position, key});
    return placed;
}

} // namespace

Text itemName(Document &document, ItemStore store, const Bytes &key) {
    FileSlot slot = document.read();
    Text name;
    if (!key.empty()) DBGet(slot, storeKey(store) + at::store::Names + key, name);
    return name;
}

Bytes itemByName(Document &document, ItemStore store, std::string_view name) {
    const Text wanted = NormalizeNameKey(name);
    FileSlot slot = document.read(), names;
    if (wanted.empty() || !DBFindPtr(slot, storeKey(store) + at::store::Names, names)) return {};
    Text found;
    for (Bytes key; DBNext(names, key, found);) {
        if (NormalizeNameKey(found) == wanted) return key;
    }
    return {};
}

std::vector<Bytes> itemsInOrder(Document &document, ItemStore store) {
    std::vector<Bytes> keys;
    for (Placed &placed : order(document.read(), store))
        keys.push_back(std::move(placed.key));
    return keys.empty() ? itemKeys(document, store) : keys; // older files lack the list
}

Failure nameItem(Document &document, ItemStore store, const Bytes &key, const Text &name) {
    FileSlot slot = document.write();
    const Bytes root = storeKey(store);
    std::vector<Placed> placed = order(slot, store);
    uint32_t next = placed.empty() ? 0 : uint32_t(NumberKeyToReal(placed.back().position)) + 1;
    const auto append = [&](const Bytes &added) {
        return std::ranges::any_of(placed, [&](const Placed &one) { return one.key == added; }) ||
               DBPut(slot, root + at::store::Order + MakeLongKey(next++), added);
    };
    if (placed.empty()) {
        for (const Bytes &known : itemKeys(document, store)) {
            if (known != key && !append(known)) return engineFailure();
        }
    }
    noteItems(document, store, key);
    return failureUnless(append(key) && DBPut(slot, root + at::store::Names + key, name));
}

Failure deleteNamedItem(Document &document, ItemStore store, const Bytes &key) {
    FileSlot slot = document.write();
    const Bytes root = storeKey(store);
    ItemHeader header;
    if (readHeader(slot, store, key, header) && !removeItem(slot, store, key, header)) return engineFailure();
    for (const Placed &placed : order(slot, store)) {
        if (placed.key == key && !DBDelete(slot, root + at::store::Order + placed.position))
            return engineFailure();
    }
    noteItems(document, store, key);
    const Bytes name = root + at::store::Names + key;
    return failureUnless(!DBKeyExists(slot, name) || DBDelete(slot, name));
}

// Mending --------------------------------------------------------------------------------------------------

namespace {

bool isWhole(FileSlot &file, ItemStore store, const Bytes &key, ItemHeader &header) {
    if (!IsValidKey(key) || !readHeader(file, store, key, header)) return false;
    return std::ranges::all_of(header.parts, [&](const ItemHeader::Part &part) {
        return bool(DBKeyExists(file, itemKey(store, key) + itemPartKey(typeOf(part))));
    });
}

int countOf(const std::map<Bytes, int> &uses, const Bytes &key) {
    const auto found = uses.find(key);
    return found == uses.end() ? 0 : found->second;
}

bool mendNames(FileSlot &file, ItemStore store, const std::vector<Bytes> &items, const Text &newName) {
    const Bytes root = storeKey(store);
    bool good = true;
    std::vector<Bytes> listed;
    uint32_t next = 0;
    for (const Placed &placed : order(file, store)) {
        next = std::max(next, uint32_t(NumberKeyToReal(placed.position)) + 1);
        if (std::ranges::count(items, placed.key) && !std::ranges::count(listed, placed.key))
            listed.push_back(placed.key);
        else
            good = good && DBDelete(file, root + at::store::Order + placed.position);
    }
    int unnamed = 0;
    for (const Bytes &item : items) {
        if (!std::ranges::count(listed, item))
            good = good && DBPut(file, root + at::store::Order + MakeLongKey(next++), item);
        Text name;
        if (!DBGet(file, root + at::store::Names + item, name) || name.empty())
            good = good &&
                   DBPut(file, root + at::store::Names + item, newName + ' ' + std::to_string(++unnamed));
    }
    return good;
}

} // namespace

bool setReferences(FileSlot &file, const std::map<Bytes, int> &uses) {
    constexpr ItemStore store = ItemStore::ContainerValues;
    for (const Bytes &key : DBKeysBelow(file, storeKey(store) + at::store::Items)) {
        ItemHeader header;
        if (!readHeader(file, store, key, header)) continue;
        const int count = countOf(uses, key) + header.layoutReferences;
        if (std::exchange(header.references, count) == count) continue;
        if (!(count > 0 ? bool(DBPutRecord(file, itemKey(store, key) + at::item::Header, header))
                        : removeItem(file, store, key, header)))
            return false;
    }
    return true;
}

bool mendItems(FileSlot &file, ItemStore store, const ItemUses *uses, const Text &newName, int &lost) {
    const Bytes root = storeKey(store), checksums = root + at::store::ByChecksum;
    std::vector<Bytes> keys, kept;
    FileSlot items;
    if (DBFindPtr(file, root + at::store::Items, items)) {
        DBSeekFirst(items);
        for (Bytes key; DBNextKey(items, key);)
            keys.push_back(key);
    }
    bool good = !DBDelete(file, checksums).failed();
    for (const Bytes &key : keys) {
        ItemHeader header;
        const bool whole = isWhole(file, store, key, header);
        const int graphics = uses ? countOf(uses->graphics, key) : 0;
        const int count = uses ? countOf(uses->values, key) + graphics : std::max(1, header.references);
        lost += !whole && count;
        if (!whole || !count) {
            good = good && DBDelete(file, itemKey(store, key));
            continue;
        }
        header.references = count;
        header.layoutReferences = graphics;
        good = good && DBPutRecord(file, itemKey(store, key) + at::item::Header, header) &&
               DBPutKey(file, checksumKey(store, header.checksum) + key);
        kept.push_back(key);
    }
    Text last;
    const Bytes counter = root + at::LastKey;
    const bool behind =
        !keys.empty() && (!DBGet(file, counter, last) || last.substr(1) < keys.back().substr(1));
    if (behind) good = good && DBPut(file, counter, keys.back());
    return good && (!hasNames(store) || mendNames(file, store, kept, newName));
}

} // namespace documents
