#include "runtime/documents/keylists.h"

#include "runtime/documents/keys.h"
#include "runtime/documents/schema.h"

namespace documents {

namespace {

constexpr int DeepestLevel = 1000; // far beyond any sort; a damaged tree may lead in circles

Found damaged(const KeyList &list, int16_t error = engine::kDamaged) {
    const auto &report = databaseServices().reportFileFailure;
    if (report) report(DBGetFilePtr(list.pages), error);
    return Found::failure(error);
}

// For a record that the tree must have.
Found needed(const KeyList &list, Found found) {
    if (found) return found;
    return found.failed() ? damaged(list, found.error()) : damaged(list);
}

// Steps to the neighbouring entry of the current page; `datum` names the page below it.
Found stepEntry(KeyList &list, bool forward, Bytes &datum) {
    Bytes key;
    FileSlot entries = list.entries;
    const Found found = forward ? DBNext(entries, key, datum) : DBPrev(entries, key, datum);
    if (!found) return found;
    if (key == at::EndKey) return Found(false);
    list.entries = entries;
    list.entry = key;
    return Found(true);
}

// Stands on the first or the last entry of a page.
Found enterPage(KeyList &list, std::string_view page, bool forward, Bytes &datum) {
    const Found found = needed(list, DBFindPtr(list.pages, page, list.entries));
    if (!found) return found;
    list.page = page;
    if (!forward) DBKeyExists(list.entries, at::EndKey);
    return needed(list, stepEntry(list, forward, datum));
}

Found stepItem(KeyList &list, bool forward, Bytes &item) {
    return forward ? DBNextKey(list.items, item) : DBPrevKey(list.items, item);
}

// From the current entry down to its first or last item.
Found descend(KeyList &list, bool forward, Bytes datum, Bytes &item) {
    while (!datum.empty()) {
        if (++list.level > DeepestLevel) return damaged(list);
        const Bytes page = datum;
        if (const Found found = enterPage(list, page, forward, datum); !found) return found;
    }
    if (const Found found = DBSetPtr(list.entries, list.items); !found) return found;
    if (!forward) DBKeyExists(list.items, at::EndKey);
    return stepItem(list, forward, item);
}

// From a page to the entry that leads to it; the top page has none.
Found climb(KeyList &list) {
    Text parent;
    FileSlot entries = list.entries;
    const Found found = DBGet(entries, at::EndKey, parent);
    if (!found || parent.empty()) return found.failed() ? found : Found(false);
    const std::string_view page = engine::firstElement(parent);
    const Bytes entry = parent.substr(page.size());
    Found there = needed(list, DBFindPtr(list.pages, page, entries));
    if (there) there = needed(list, DBKeyExists(entries, entry));
    if (!there) return there;
    list.page = page;
    list.entry = entry;
    list.entries = entries;
    --list.level;
    return Found(true);
}

Found open(FileSlot &slot, std::string_view root, KeyList &list, bool forward, Bytes &item) {
    KeyList opened;
    Bytes top, datum;
    Found found = DBFindPtr(slot, root, opened.pages);
    if (found) found = DBNextKey(opened.pages, top);
    opened.level = 1;
    if (found) found = enterPage(opened, top, forward, datum);
    if (found) found = descend(opened, forward, datum, item);
    if (found) list = opened;
    return found;
}

Found step(KeyList &list, bool forward, int top, int &breakLevel, Bytes &item) {
    if (const Found found = stepItem(list, forward, item); found || found.failed()) {
        if (found) breakLevel = list.level + 1;
        return found;
    }
    KeyList moved = list;
    Bytes datum;
    while (moved.level > top) {
        Found found = stepEntry(moved, forward, datum);
        if (found) {
            const int level = moved.level;
            found = descend(moved, forward, datum, item);
            if (!found) return found;
            breakLevel = level;
            list = moved;
            return Found(true);
        }
        if (found.failed() || moved.level == top + 1) return found;
        if (found = climb(moved); !found) return found;
    }
    return Found(false);
}

// Whether anything but the way up is left on the current page.
Found hasEntries(KeyList &list) {
    FileSlot rest;
    Bytes key;
    Found found = DBFindPtr(list.pages, list.page, rest);
    if (found) found = DBNextKey(rest, key);
    return found && key == at::EndKey ? Found(false) : found;
}

// Takes away the current entry, and page by page what has become empty.
Found removeEmpty(KeyList list) {
    for (int levels = 0; levels < DeepestLevel; ++levels) {
        Found found = DBDelete(list.entries, list.entry);
        if (!found.failed()) found = hasEntries(list);
        if (found || found.failed()) return found;
        const Bytes emptied = list.page;
        const Found parent = climb(list);
        if (parent.failed()) return parent;
        if (found = DBDelete(list.pages, emptied); found.failed()) return found;
        if (!parent) return Found(true);
    }
    return damaged(list);
}

Found removeItem(const KeyList &list, std::string_view item) {
    DBTransaction transaction(list.pages);
    KeyList place = list;
    Found found = DBDelete(place.items, item);
    if (!found) return found;
    Bytes first;
    FileSlot rest;
    found = DBFindPtr(place.entries, place.entry, rest);
    if (found) found = DBNextKey(rest, first);
    if (!found && !found.failed()) found = removeEmpty(place);
    if (!found) return found;
    return transaction.commit() ? Found(true) : Found::failure(EngineError());
}

} // namespace

Found KeyListOpenFirst(FileSlot &slot, std::string_view root, KeyList &list, Bytes &item) {
    return open(slot, root, list, true, item);
}

Found KeyListOpenLast(FileSlot &slot, std::string_view root, KeyList &list, Bytes &item) {
    return open(slot, root, list, false, item);
}

Found KeyListNext(KeyList &list, int top, int &breakLevel, Bytes &item) {
    return step(list, true, top, breakLevel, item);
}

Found KeyListPrevious(KeyList &list, int top, int &breakLevel, Bytes &item) {
    return step(list, false, top, breakLevel, item);
}

Found KeyListMoveTo(const KeyList &source, KeyList &target, int level, Bytes &position, Bytes &item) {
    KeyList moved = source;
    if (level >= moved.level) {
        position = moved.page + moved.entry;
        target = moved;
        return descend(target, true, {}, item);
    }
    while (moved.level > level + 1) {
        if (const Found found = climb(moved); !found) return found.failed() ? found : damaged(moved);
    }
    position = moved.page + Key({254});
    Bytes datum;
    const Bytes page = moved.page;
    Found found = enterPage(moved, page, true, datum);
    if (found) found = descend(moved, true, datum, item);
    if (found) target = moved;
    return found;
}

Found KeyListScanEqual(KeyList &list, Bytes &item, std::string_view stop) {
    int breakLevel = 0;
    while (item != stop) {
        if (const Found found = KeyListNext(list, 0, breakLevel, item); !found) return found;
    }
    return Found(true);
}

Found KeyListDeleteCurrent(KeyList &list, Bytes &item, int32_t &count) {
    const Bytes removed = item;
    int breakLevel = 0;
    KeyList neighbour = list;
    const Found next = KeyListNext(neighbour, 0, breakLevel, item);
    const Found found = next || next.failed() ? next : KeyListPrevious(neighbour, 0, breakLevel, item);
    const Found gone = found.failed() ? found : removeItem(list, removed);
    if (!gone) {
        item = removed;
        return gone;
    }
    list = neighbour;
    if (!next && count > 0) --count;
    if (!found) item = at::LastKey;
    return found;
}

Found KeyListRemoveItems(FileSlot &slot, std::string_view root, const std::unordered_set<Bytes> &items) {
    KeyList list;
    Bytes item;
    Found found = KeyListOpenFirst(slot, root, list, item);
    if (!found) return found;
    for (size_t left = items.size(); found && left > 0;) {
        int breakLevel = 0;
        const KeyList place = list;
        const Bytes current = item;
        found = KeyListNext(list, 0, breakLevel, item);
        if (found.failed() || !items.contains(current)) continue;
        --left;
        if (const Found gone = removeItem(place, current); !gone) return gone;
    }
    return found.failed() ? found : Found(true);
}

Found KeyListAppend(KeyList &list, std::string_view item, int32_t &count) {
    Bytes passed;
    Found found;
    while ((found = DBNextKey(list.items, passed)))
        ++count;
    if (!found.failed()) found = DBPutKey(list.items, item);
    if (found) ++count;
    return found;
}

KeyListState GetKeyListState(const KeyList &list) {
    return {list.level, list.page, list.entry};
}

Found KeyListRestore(FileSlot &slot, std::string_view root, KeyList &list, const KeyListState &state,
                     std::string_view item) {
    KeyList restored;
    restored.level = state.level;
    restored.page = state.page;
    restored.entry = state.entry;
    Found found = DBFindOrPutPtr(slot, root, restored.pages);
    if (!found) return found;
    // An entry made here would stay without items, and end every walk that comes to it.
    DBKeyExists(restored.pages, state.page);
    if (!DBSetPtr(restored.pages, restored.entries)) return Found(false);
    DBKeyExists(restored.entries, state.entry);
    if (!DBSetPtr(restored.entries, restored.items)) return Found(false);
    DBKeyExists(restored.items, item);
    list = restored;
    return Found(true);
}

Found KeyListPutItem(FileSlot &slot, std::string_view root, const KeyListState &state,
                     std::string_view item) {
    return DBPutKey(slot, Bytes(root) + state.page + state.entry + Bytes(item));
}

} // namespace documents
