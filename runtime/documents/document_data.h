// The inside of a Document, for the files of this folder that open, close and change it.
#pragma once

#include "runtime/documents/document.h"
#include "runtime/documents/items.h"

#include <map>

namespace documents {

struct DocumentData {
    int id = 0;
    std::string path;
    bool readOnly = false;
    bool onlyReads = false; // as asked for; the files that it needs are only read too
    bool readElsewhere = false;
    bool onHost = false; // `file` is a copy of another machine's, see sharedfiles.h
    FileSlot file, temporary;
    IntlFormats formats;
    IntlNames names;
    bool usesSystemFormats = false;
    int recordCount = 0;
    uint16_t privileges = AllPrivileges;
    Text password;      // as given; it opens related files too
    Bytes passwordHash; // what it gave, with its salt; empty where that is not known
    Bytes passwordKey;  // its entry; none in a file without passwords
    std::vector<std::pair<std::type_index, std::shared_ptr<void>>> states; // in the order of their making
};

struct OpenFiles {
    static DocumentData &data(Document &document) { return *document.d; }
    static Document &add(std::unique_ptr<DocumentData> data); // an id is given to it
    static void remove(Document &document);                   // with its states
};

// The temporary file goes with its last slot.
Failure createTemporary(DocumentData &data);

// The generation of files that this program writes: "Rud", and the digit before the point.
inline constexpr char ProgramVersion[] = "Rud 3.0";

// What every file has from the beginning; what is there already stays.
bool writeStructure(FileSlot &file, const IntlFormats &formats, const IntlNames &names);

// Makes a store of items agree with itself: items without all their parts go, names and order are those of
// the items there are. With `uses`, counted by key, references are set and what nobody uses goes too. `lost`
// counts those that were used.
struct ItemUses {
    std::map<Bytes, int> values, graphics;
};
bool mendItems(FileSlot &file, ItemStore store, const ItemUses *uses, const Text &newName, int &lost);

// Contents of containers, by their keys, with the number of values that name them. Absent: the file is
// damaged.
std::optional<std::map<Bytes, int>> usesOfContents(FileSlot &file);
// They get as many references; what nobody uses goes. Those of layouts stay as they are.
bool setReferences(FileSlot &file, const std::map<Bytes, int> &uses);

// What is known of the field is forgotten; observers hear of it.
void noteDefinitions(Document &document, const Bytes &field);

Text titleOf(const std::string &path); // without folder and extension

} // namespace documents
