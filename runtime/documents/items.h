// Things that a file keeps once and names by a key: pictures and other contents of fields, graphics of
// layouts, references to files, relationships, value lists.
//
// An item is a few typed parts. Records and layouts hold its key only. Storing the same bytes again gives the
// same key and one reference more; with its last reference an item is gone. All that writes belongs into an
// Action.
//
// Relationships and value lists have names too, and an order in which people see them.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

enum class ItemStore {
    LayoutGraphics = 1,
    ContainerValues = 2,
    FileReferences = 3,
    Relationships = 4,
    ValueLists = 5
};

struct ItemPart {
    Text type; // four characters: "PICT", "VDEF"
    Bytes data;

    bool operator==(const ItemPart &) const = default;
};
using Item = std::vector<ItemPart>; // 1 to 12 parts

Answer<Item> readItem(Document &document, ItemStore store, const Bytes &key);
Answer<Bytes> readItemPart(Document &document, ItemStore store, const Bytes &key, std::string_view type);
Found hasItem(Document &document, ItemStore store, const Bytes &key);
std::vector<Bytes> itemKeys(Document &document, ItemStore store); // in the order of their creation

// Its key, with one reference. Embedded objects are never shared: each is edited on its own; nor are the
// definitions, which have names.
Answer<Bytes> addItem(Document &document, ItemStore store, const Item &item);
Failure replaceItem(Document &document, ItemStore store, const Bytes &key,
                    const Item &item); // references stay
// One reference more: the same key, or that of a copy where items are not shared. A missing one keeps its
// key.
Answer<Bytes> shareItem(Document &document, ItemStore store, const Bytes &key);
Failure releaseItem(Document &document, ItemStore store, const Bytes &key); // a missing one is no failure

// Where an item keeps a part, below its own place.
Bytes itemPartKey(std::string_view type);

// A whole store, from file to file, for a copy without records: contents of fields stay behind, and graphics
// are counted as often as layouts show them.
bool copyItems(FileSlot &from, FileSlot &to, ItemStore store);

// 0 equal, 1 the first one is larger, -1 they differ otherwise, -2 one is missing. As formulas compare
// containers.
int compareItems(Document &first, const Bytes &key, Document &second, const Bytes &otherKey);

// Names and order, of relationships and value lists. Names are found as people type them.
Text itemName(Document &document, ItemStore store, const Bytes &key); // empty when there is none
Bytes itemByName(Document &document, ItemStore store, std::string_view name);
std::vector<Bytes> itemsInOrder(Document &document, ItemStore store);
Failure nameItem(Document &document, ItemStore store, const Bytes &key,
                 const Text &name); // a new one comes last
Failure deleteNamedItem(Document &document, ItemStore store, const Bytes &key);

} // namespace documents
