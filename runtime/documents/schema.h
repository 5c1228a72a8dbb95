// What lies where in a solution file: the one description of it. Whoever reads or writes a place names it
// from here, and whoever goes through a file as a whole (recovering, converting, copying or listing one)
// walks the table.
//
//     DBGet(file, at::Fields + field + at::field::Name, name);
//     if (const StoredPlace *place = placeOf(key)) std::puts(place->name); // of a key from the file's root
#pragma once

#include "runtime/documents/keys.h"

#include <string_view>
#include <vector>

namespace documents {

// What was made right in files of older versions, see at::Level. None: not even the first.
enum DataLevel : uint16_t {
    ContentsCounted = 1,      // every use of a picture is among its references
    CalculationsComplete = 2, // also of records in which nothing was entered that they read
};

namespace at {

inline const Bytes LastKey = Key({SerialCounter}), // in any tree: the serial key given out last
    EndKey = Key({LastCode}); // behind every other key: stepping back from it gives the last one

// The file itself
inline const Bytes Information = Key({FileInformation}), LastLayout = Key({FileInformation, 1}),
                   PageSetup = Key({FileInformation, 2}), RecordCount = Key({FileInformation, 4}),
                   CreatorVersion = Key({FileInformation, 5}), WindowState = Key({FileInformation, 6}),
                   Version = Key({FileInformation, 8}), Dictionaries = Key({FileInformation, 11}),
                   Formats = Key({FileInformation, 13}), ImportSettings = Key({FileInformation, 14}),
                   ExportSettings = Key({FileInformation, 15}), Names = Key({FileInformation, 16}),
                   Preferences = Key({FileInformation, 24}), PluginSettings = Key({FileInformation, 25}),
                   PluginPages = Key({FileInformation, 25, 1}), PluginOptions = Key({FileInformation, 25, 5}),
                   PluginOrder = Key({FileInformation, 25, 10}), LastRecord = Key({FileInformation, 25, 20}),
                   ConvertedFrom = Key({FileInformation, 78}), Level = Key({FileInformation, 248}),
                   ViewLeftBy = Key({FileInformation, 250}), Use = Key({FileInformation, 252}),
                   Today = Key({FileInformation, 253});

// Fields, by their keys
inline const Bytes FieldTree = Key({FieldCatalogue}), FieldsByName = Key({FieldCatalogue, 1}),
                   FieldsByType = Key({FieldCatalogue, 2}), FieldOrder = Key({FieldCatalogue, 3}),
                   FieldCount = Key({FieldCatalogue, 4}), Fields = Key({FieldCatalogue, 5}),
                   GlobalValues = Key({FieldCatalogue, 8}), ContainerFields = Key({FieldCatalogue, 15});
namespace field {
inline const Bytes Name = Key({1}), Definition = Key({2}), Formula = Key({5}), Code = Key({6}),
                   AutoEnter = Key({7}), Lookup = Key({8}), Range = Key({10}), LookupText = Key({11}),
                   NextSerial = Key({12}), Data = Key({13}), Access = Key({14}), Message = Key({24}),
                   Rule = Key({25}), RuleCode = Key({26}), Changes = Key({252});
}
inline const Bytes Dependencies = Key({FieldDependencies}), ReadByOthers = Key({FieldDependencies, 251}),
                   SingleResults = Key({FieldDependencies, 254}),
                   WholeDependencies =
                       Key({FieldDependencies}) + StyleRunsKey, // there once they are complete
    CheckedAtCommit = Key({ValidationDependencies});

// Layouts, by their keys; in the menu by their positions
inline const Bytes LayoutTree = Key({LayoutKeys}), LayoutNames = Key({LayoutKeys, 1}),
                   LayoutOrder = Key({LayoutKeys, 3}), Layouts = Key({LayoutKeys, 5});
namespace layout {
inline const Bytes Name = Key({1}), Header = Key({2}), Formats = Key({3}), Objects = Key({4}),
                   Values = Key({5}), Parts = Key({10}), Access = Key({14}), FieldIndex = Key({15}),
                   TabOrder = Key({21});
inline const Bytes NameChanges = Key({0}), NotInMenu = Key({2});  // beside its name
inline const Bytes PartHeader = Key({2}), PartObjects = Key({4}); // of a part
} // namespace layout
inline const Bytes NewObjects = Key({DefaultFormats});

// Records, with the values of their fields; lists of them
inline const Bytes Records = Key({RecordData}), AllRecords = Key({RecordLists}), Found = Key({FoundSet}),
                   Sorted = Key({SortedList}), SortFields = Key({SortSpecification}),
                   RequestTree = Key({FindRequests}), Requests = Key({FindRequests, 5}),
                   Indexes = Key({IndexKeys}), RelatedRecords = Key({RelatedLists}),
                   RelatedOfMany = Key({19, 11});
namespace record {
inline const Bytes Omits = Key({0}); // of a request: there when it takes records away
inline const Bytes Changes = Key({252});
} // namespace record

// How records are exchanged. Also below a script, as sort fields, requests and page setup are.
inline const Bytes ImportFields = Key({ImportOrder}), ExportTree = Key({ExportOrder}),
                   ExportFields = Key({ExportOrder, 1}), ExportGroups = Key({ExportOrder, 2});
namespace imported {
inline const Bytes Letters = Key({1}), // of the column's name; written by former versions
    Heading = Key({2}),                // whether the last list had the column, and what it is known by
    Origin = Key({3});                 // a list or a solution; former versions know none
}

inline const Bytes ScriptTree = Key({ScriptKeys}), ScriptMenu = Key({ScriptKeys, 1}),
                   ScriptOrder = Key({ScriptKeys, 3}), Scripts = Key({ScriptKeys, 5});
namespace script {
inline const Bytes Name = Key({1}), Changes = Key({2, 5}), Steps = Key({5}), Parameters = Key({7}),
                   Flags = Key({17});
}

inline const Bytes Rights = Key({AccessPrivileges}), PasswordTree = Key({AccessPrivileges, 5}),
                   PasswordCheck = Key({AccessPrivileges, 5, 2}),
                   DefaultPassword = Key({AccessPrivileges, 5, 3}), Passwords = Key({AccessPrivileges, 5, 5}),
                   GroupTree = Key({AccessPrivileges, 14}), Groups = Key({AccessPrivileges, 14, 5}),
                   PasswordsAgain = Key({SecondPasswords}); // should the others be damaged
namespace password {
inline const Bytes Entry = Key({1}), Hash = Key({2}), Groups = Key({14});
}

inline const Bytes Fonts = Key({FontTable});

// Stores of items, all with the same elements below
inline const Bytes Graphics = Key({GraphicItems}), FileReferences = Key({FileReferenceItems}),
                   ValueLists = Key({ValueListItems}), Relationships = Key({RelationshipItems});
namespace store {
inline const Bytes ByChecksum = Key({1}), Order = Key({3}), Items = Key({5}), Names = Key({31});
}
namespace item {
inline const Bytes Header = Key({1});
}

} // namespace at

struct StoredPlace {
    enum Kind : uint8_t {
        Design,   // what people made, or chose: every copy has it
        OfDesign, // follows from the design: worked out again when it is missing
        Data,     // records, and what belongs to them: a clone has none
        OfData,   // follows from the data: worked out again when it is missing
        Passing   // of windows that were open: a file does without
    };
    Bytes key; // with `Each` in place of keys that differ
    const char *name;
    Kind kind = Design;
    bool (*isSound)(std::string_view datum) = nullptr; // null: whatever it is

    bool isKept() const { return kind == Design || kind == Data; }
    bool isOne() const; // not one of several
};
inline const Bytes Each("\0", 1);
const std::vector<StoredPlace> &storedPlaces();
// Null for keys that the table does not name. What a script keeps for itself has the names that it has in the
// file.
const StoredPlace *placeOf(std::string_view key);

} // namespace documents
