// Ordered lists of record keys, as sorting makes them.
//
// A list is stored below one key R as a tree of pages:
//   [R][page][entry]         its datum names the page below it; without a datum it is a leaf
//   [R][page][entry][item]   the items of a leaf: the keys that the list is made of
//   [R][page][255]           the entry that leads to this page: its page's key and its own; top page: none
// Pages of all levels lie side by side; the first one is the top page, level 1.
//
// A KeyList walks the items in both directions. Every step tells its break level: how high the walk had to
// climb. That is one more than the level of the leaf pages within an entry, the level of the page within a
// page, and less for every page left behind. Printing and summaries end their groups by it.
//
// A list that ends is no failure; one whose tree lacks a record fails, and reports it.
#pragma once

#include "runtime/documents/slots.h"

#include <unordered_set>

namespace documents {
using namespace toolbox;

struct KeyList {
    FileSlot pages, entries,
        items;         // on the pages, on the current page's entries, on the current entry's items
    int level = 0;     // of the current page
    Bytes page, entry; // keys of the current page and entry
};

Found KeyListOpenFirst(FileSlot &slot, std::string_view root, KeyList &list, Bytes &item);
Found KeyListOpenLast(FileSlot &slot, std::string_view root, KeyList &list, Bytes &item);
// Steps stay below the current entry of level `top`; 0 lets them walk the whole list. At the end, or when
// they fail, the list stays where it is.
Found KeyListNext(KeyList &list, int top, int &breakLevel, Bytes &item);
Found KeyListPrevious(KeyList &list, int top, int &breakLevel, Bytes &item);

// Moves a copy of the list to the first item of the group that holds the current item at a level. `position`
// names the group.
Found KeyListMoveTo(const KeyList &source, KeyList &target, int level, Bytes &position, Bytes &item);
// Steps forward to an item equal to `stop`; false, at the last item, when none follows.
Found KeyListScanEqual(KeyList &list, Bytes &item, std::string_view stop);

// Removes the current item, and entries and pages that become empty. The list moves to the next item, else to
// the one before it with `count` lowered. With none left: false, and `item` is [0].
Found KeyListDeleteCurrent(KeyList &list, Bytes &item, int32_t &count);
// Removes items, wherever they are, in one walk. False only when the list cannot be opened.
Found KeyListRemoveItems(FileSlot &slot, std::string_view root, const std::unordered_set<Bytes> &items);
// Puts an item behind the last of the current entry and adds the items passed, and itself, to `count`.
Found KeyListAppend(KeyList &list, std::string_view item, int32_t &count);

// A place in a list that outlives its cursors.
struct KeyListState {
    int level = 0;
    Bytes page, entry;
};
KeyListState GetKeyListState(const KeyList &list);
// Opens the list at the item, or where it would be. A page or an entry that is gone comes back with the next
// item put there.
Found KeyListRestore(FileSlot &slot, std::string_view root, KeyList &list, const KeyListState &state,
                     std::string_view item);
Found KeyListPutItem(FileSlot &slot, std::string_view root, const KeyListState &state, std::string_view item);

} // namespace documents
