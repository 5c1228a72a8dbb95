#include "runtime/documents/keylists.h"

#include "runtime/documents/keys.h"

namespace documents {

namespace {

constexpr int DeepestLevel = 1000; // far beyond any sort; a damaged tree may lead in circles

const Bytes ParentEntry = Key({LastCode});

// A record that the tree must have is missing.
bool damaged(const KeyList &list) {
    const auto &report = databaseServices().reportFileFailure;
    if (report) report(DBGetFilePtr(list.pages), engine::kDamaged);
    return false;
}

// Steps to the neighbouring entry of the current page; `datum` names the page below it.
bool stepEntry(KeyList &list, bool forward, Bytes &datum) {
    Bytes key;
    FileSlot entries = list.entries;
    if (!(forward ? DBNext(entries, key, datum) : DBPrev(entries, key, datum)) || key == ParentEntry)
        return false;
    list.entries = entries;
    list.entry = key;
    return true;
}

// Stands on the first or the last entry of a page.
bool enterPage(KeyList &list, std::string_view page, bool forward, Bytes &datum) {
    if (!DBFindPtr(list.pages, page, list.entries)) return damaged(list);
    list.page = page;
    if (!forward) DBKeyExists(list.entries, ParentEntry);
    return stepEntry(list, forward, datum) || damaged(list);
}

// From the current entry down to its first or last item.
bool descend(KeyList &list, bool forward, Bytes datum, Bytes &item) {
    while (!datum.empty()) {
        if (++list.level > DeepestLevel) return damaged(list);
        const Bytes page = datum;
        if (!enterPage(list, page, forward, datum)) return false;
    }
    if (!DBSetPtr(list.entries, list.items)) return false;
    if (!forward) DBKeyExists(list.items, ParentEntry);
    return forward ? DBNextKey(list.items, item) : DBPrevKey(list.items, item);
}

// From a page to the entry that leads to it. False at the top page.
bool climb(KeyList &list) {
    Text parent;
    FileSlot entries = list.entries;
    if (!DBGet(entries, ParentEntry, parent) || parent.empty()) return false;
    const std::string_view page = engine::firstElement(parent);
    if (!DBFindPtr(list.pages, page, entries)) return damaged(list);
    const Bytes entry = parent.substr(page.size());
    if (!DBKeyExists(entries, entry)) return damaged(list);
    list.page = page;
    list.entry = entry;
    list.entries = entries;
    --list.level;
    return true;
}

bool open(FileSlot &slot, std::string_view root, KeyList &list, bool forward, Bytes &item) {
    KeyList opened;
    Bytes top, datum;
    if (!DBFindPtr(slot, root, opened.pages) || !DBNextKey(opened.pages, top)) return false;
    opened.level = 1;
    if (!enterPage(opened, top, forward, datum) || !descend(opened, forward, datum, item)) return false;
    list = opened;
    return true;
}

bool step(KeyList &list, bool forward, int top, int &breakLevel, Bytes &item) {
    if (forward ? DBNextKey(list.items, item) : DBPrevKey(list.items, item)) {
        breakLevel = list.level + 1;
        return true;
    }
    KeyList moved = list;
    Bytes datum;
    while (moved.level > top) {
        if (stepEntry(moved, forward, datum)) {
            breakLevel = moved.level;
            if (!descend(moved, forward, datum, item)) return false;
            list = moved;
            return true;
        }
        if (moved.level == top + 1 || !climb(moved)) break;
    }
    return false;
}

// Takes away the current entry's page by page what has become empty.
bool removeEmpty(KeyList list) {
    Bytes key;
    for (int levels = 0; levels < DeepestLevel; ++levels) {
        DBDelete(list.entries, list.entry);
        FileSlot rest;
        if (DBFindPtr(list.pages, list.page, rest) && DBNextKey(rest, key) && key != ParentEntry) return true;
        const Bytes emptied = list.page;
        const bool hasParent = climb(list);
        DBDelete(list.pages, emptied);
        if (!hasParent) return true;
    }
    return damaged(list);
}

bool removeItem(const KeyList &list, std::string_view item) {
    DBTransaction transaction(list.pages);
    KeyList place = list;
    if (!DBDelete(place.items, item)) return false;
    Bytes first;
    FileSlot rest;
    const bool emptied = !DBFindPtr(place.entries, place.entry, rest) || !DBNextKey(rest, first);
    return (!emptied || removeEmpty(place)) && transaction.commit();
}

} // namespace

bool KeyListOpenFirst(FileSlot &slot, std::string_view root, KeyList &list, Bytes &item) {
    return open(slot, root, list, true, item);
}

bool KeyListOpenLast(FileSlot &slot, std::string_view root, KeyList &list, Bytes &item) {
    return open(slot, root, list, false, item);
}

bool KeyListNext(KeyList &list, int top, int &breakLevel, Bytes &item) {
    return step(list, true, top, breakLevel, item);
}

bool KeyListPrevious(KeyList &list, int top, int &breakLevel, Bytes &item) {
    return step(list, false, top, breakLevel, item);
}

bool KeyListMoveTo(const KeyList &source, KeyList &target, int level, Bytes &position, Bytes &item) {
    KeyList moved = source;
    if (level >= moved.level) {
        position = moved.page + moved.entry;
        target = moved;
        return descend(target, true, {}, item);
    }
    while (moved.level > level + 1) {
        if (!climb(moved)) return damaged(moved);
    }
    position = moved.page + Key({254});
    Bytes datum;
    const Bytes page = moved.page;
    if (!enterPage(moved, page, true, datum) || !descend(moved, true, datum, item)) return false;
    target = moved;
    return true;
}

bool KeyListScanEqual(KeyList &list, Bytes &item, std::string_view stop) {
    int breakLevel = 0;
    while (item != stop) {
        if (!KeyListNext(list, 0, breakLevel, item)) return false;
    }
    return true;
}

bool KeyListDeleteCurrent(KeyList &list, Bytes &item, int32_t &count) {
    const Bytes removed = item;
    int breakLevel = 0;
    KeyList neighbour = list;
    const bool next = KeyListNext(neighbour, 0, breakLevel, item);
    const bool found = next || KeyListPrevious(neighbour, 0, breakLevel, item);
    if (!removeItem(list, removed)) {
        item = removed;
        return false;
    }
    list = neighbour;
    if (!next && count > 0) --count;
    if (!found) item = Key({SerialCounter});
    return found;
}

bool KeyListRemoveItem(FileSlot &slot, std::string_view root, std::string_view item) {
    KeyList list;
    Bytes current;
    if (!KeyListOpenFirst(slot, root, list, current)) return false;
    if (KeyListScanEqual(list, current, item)) removeItem(list, item);
    return true;
}

bool KeyListAppend(KeyList &list, std::string_view item, int32_t &count) {
    Bytes passed;
    while (DBNextKey(list.items, passed))
        ++count;
    ++count;
    return DBPutKey(list.items, item);
}

KeyListState GetKeyListState(const KeyList &list) {
    return {list.level, list.page, list.entry};
}

bool KeyListRestore(FileSlot &slot, std::string_view root, KeyList &list, const KeyListState &state,
                    std::string_view item) {
    KeyList restored;
    restored.level = state.level;
    restored.page = state.page;
    restored.entry = state.entry;
    if (!DBFindOrPutPtr(slot, root, restored.pages)) return false;
    // An entry made here would stay without items, and end every walk that comes to it.
    DBKeyExists(restored.pages, state.page);
    if (!DBSetPtr(restored.pages, restored.entries)) return false;
    DBKeyExists(restored.entries, state.entry);
    if (!DBSetPtr(restored.entries, restored.items)) return false;
    DBKeyExists(restored.items, item);
    list = restored;
    return true;
}

bool KeyListPutItem(FileSlot &slot, std::string_view root, const KeyListState &state, std::string_view item) {
    return DBPutKey(slot, Bytes(root) + state.page + state.entry + Bytes(item));
}

} // namespace documents
