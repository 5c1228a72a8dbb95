// Keys of a solution file and of a document's temporary file.
//
// A key is a run of elements, each a length byte and that many bytes: Key({2, 8}) is "\1\2\1\10", written
// [2][8]. Records, fields, layouts, scripts and items are named by serial keys: one element of 1 to 8 bytes
// whose first byte tells its length, and which sorts in the order of creation.
#pragma once

#include "platform/toolbox/bytes.h"

#include <cstdint>
#include <initializer_list>

namespace documents {
using namespace toolbox;

// Elements of one byte each.
Bytes Key(std::initializer_list<int> codes);

// What lies under the first element of a solution file.
enum KeyCategory {
    SerialCounter = 0, // in any sub-tree: the last serial key given out there
    IndexKeys = 1,
    FileInformation = 2,
    FieldCatalogue = 3,
    LayoutKeys = 4,
    RecordData = 5,
    FindRequests = 6,
    FoundSet = 7,
    SortedList = 8,
    CachedValues = 9,
    SortSpecification = 10,
    ImportOrder = 11,
    ExportOrder = 12,
    RecordLists = 13,
    FieldDependencies = 14,
    RelatedLists = 15,
    ScriptKeys = 17,
    FindResults = 18,
    ValidationDependencies = 22,
    AccessPrivileges = 23,
    DefaultFormats = 24,
    FontTable = 25,
    PreviewPages = 27,
    CachedValueKeys = 29,
    GraphicItems = 31,
    FileReferenceItems = 32,
    ValueListItems = 33,
    LayoutDrawing = 41,
    DocumentLock = 61,
    LayoutExtraData = 64,
    RelatedFiles = 240,
    SecondPasswords = 250,
    RelationshipItems = 251,
    LastCode = 255, // behind every other code: stepping back from it gives the last record
};

// Under a value or a layout object: its style runs and its paragraphs. Above every serial key.
inline const Bytes StyleRunsKey("\2\xFF\0", 3), ParagraphsKey("\2\xFF\1", 3);
// In every solution file.
inline const Bytes RootMarkerKey("\2\xFF\xFE", 3);

// Elements that hold numbers, most significant byte first.
Bytes IdKey(uint16_t id);
Bytes IdPairKey(uint16_t first, uint16_t second);
Bytes IdTripleKey(uint16_t first, uint16_t second, uint16_t third);
Bytes MakeLongKey(uint32_t number);
// The number in an element of 1 to 6 bytes.
double NumberKeyToReal(std::string_view element);

// A number behind a serial key, in the same element: a repetition or an option. 1 is never written.
void EncodeKeyNumber(Bytes &key, int number); // up to 32767
int DecodeKeyNumber(Bytes &key);              // takes it off; 1 when there is none
void ShortenKey(Bytes &key);                  // takes off whatever follows the serial key
bool IsValidKey(std::string_view key);        // one whole serial key and nothing else

// Fields as seen from another file: the relationship's key, the field's key and a repetition in one element.
// A field of the file itself has no relationship key.
struct CatalogKey {
    Bytes relationship, field;
    int repetition = 1;

    bool operator==(const CatalogKey &) const = default;
};
Bytes MakeCatalogKey(const CatalogKey &parts);
CatalogKey SplitCatalogKey(std::string_view key);

// Whether `a` sorts behind `b`, the length of the first element apart.
bool KeyGreaterIgnoringLengthByte(std::string_view a, std::string_view b);

} // namespace documents
