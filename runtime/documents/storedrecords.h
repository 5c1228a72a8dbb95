// The stored records of a solution file, field by field.
//
// A record is a plain struct; toStored() gives the bytes kept in the file and fromStored() reads them back. A
// damaged record answers false and changes nothing. Numbers are stored most significant byte first,
// rectangles as top, left, bottom, right. Bytes without a meaning to this program come back as they were
// read.
//
//   LayoutHeader header;
//   if (DBGetRecord(slot, key, header)) ...
#pragma once

#include "platform/toolbox/geometry.h"
#include "platform/toolbox/locale.h"
#include "platform/toolbox/paint.h"
#include "platform/toolbox/textstyles.h"
#include "runtime/documents/slots.h"

#include <array>
#include <vector>

namespace documents {
using namespace toolbox;

// Layouts --------------------------------------------------------------------------------------------------

struct GraphicAttributes {  // 12 bytes
    uint8_t penPattern = 1; // 1 none, 2 and above a pattern
    int8_t penWidth = 1;    // below 0 a hairline
    Colour penColour = Black;
    uint8_t fillPattern = 1; // 0 and 1 none
    uint8_t style = 0;       // text: a button; filled shapes: a shaded edge
    Colour fillColour = White;

    bool operator==(const GraphicAttributes &) const = default;
};

struct TextFormat { // 18 bytes
    int16_t font = 0, size = 0;
    uint16_t face = 0;
    std::array<uint8_t, 2> unused{};
    uint16_t flags = 0;
    Colour colour = Black;
    int16_t ascent = 0, lineHeight = 0;
};

struct NumberFormat { // 36 bytes
    enum Flag : uint16_t {
        AsEntered = 0x0001,
        Thousands = 0x0002,
        HasSymbol = 0x0004,
        FixedDecimals = 0x0008,
        Percent = 0x0010, // with HasSymbol
        AsBoolean = 0x0020,
        OtherNotation = 0x00C0, // either bit
        SignBeforeSymbol = 0x0400,
        SymbolFirst = 0x0800,
        ColourNegative = 0x1000,
        HideZero = 0x2000
    };
    uint16_t flags = 0;
    uint8_t unused = 0, negativeForm = 0;
    Text currency; // at most 5 characters
    uint16_t thousandsSeparator = 0, decimalSeparator = 0;
    Colour negativeColour = Black;
    int16_t decimals = 0;
    Text nonZeroText, zeroText; // at most 7
};

struct DateFormat { // 50 bytes
    uint8_t form = 0, unused = 0, monthPadding = 0, dayPadding = 0;
    uint16_t separator = 0;
    std::array<uint8_t, 4> elements{};
    std::array<Text, 5> texts; // at most 7 characters each
};

struct TimeFormat { // 34 bytes
    enum Flag : uint16_t {
        Hours = 1,
        Minutes = 2,
        Seconds = 4,
        AsEntered = 8,
        Clock24 = 16,
        Suffix24First = 32,
        HalfDayFirst = 64
    };
    uint16_t flags = 0;
    uint8_t unused = 0, hourPadding = 0, minutePadding = 0, unused5 = 0;
    uint16_t separator = 0;
    Text morning, afternoon; // at most 7 characters
    Text suffix24;           // at most 9
};

// The format of a field object, 166 bytes. A text that merges field values stores the first 138 of them.
struct FieldFormat {
    static constexpr size_t MergeTextSize = 138;

    TextFormat text;
    NumberFormat number;
    DateFormat date;
    TimeFormat time;
    uint16_t pictureFormat = 0;
    GraphicAttributes box;
    uint8_t baselinePattern = 1;
    int8_t baselineWidth = 1; // below 0 a hairline
    Colour baselineColour = Black;
    uint8_t borders = 0, unused = 0;
    Bytes valueList; // key
};

struct PortalFormat { // 18 bytes
    GraphicAttributes rows;
    uint8_t alternatePattern = 1, unused = 0;
    Colour alternateColour = White;
};

// The formats that new objects get, 460 bytes.
struct DefaultTextFormat {
    TextFormat text;
    ParaStyle paragraph;
    NumberFormat number;
    DateFormat date;
    TimeFormat time;
    uint16_t pictureFormat = 5;
    GraphicAttributes objects;
    uint8_t borderPattern = 7;
    int8_t borderWidth = 1;
    Colour borderColour = Black;
    uint8_t rowsPattern = 1, rowsUnused = 0;
    Colour rowsColour = White;
    uint16_t portalFlags = 0, portalRows = 0;
    Bytes portalRelationship; // key
    uint16_t fieldOptions = 0;
    uint8_t displayStyle = 0, unused = 0;
    int16_t repetitions = 1;
    uint8_t borders = 0, unused453 = 0;
    Bytes valueList; // key
};

// An object of a layout, 50 bytes. Which of the later fields are kept depends on the kind.
struct LayoutObject {
    enum Kind : uint8_t {
        Field = 0,
        TextObject = 1,
        Graphic = 2,
        RisingLine = 3,
        FallingLine = 4,
        Rectangle = 5,
        RoundedRectangle = 6,
        Oval = 7,
        GroupEnd = 8,
        GroupBegin = 9,
        Inert = 10,
        Portal = 11
    };
    Rect16 rect, secondRect;
    uint8_t kind = Inert, flags = 0;
    uint16_t options = 0;
    int16_t portal = -1;  // index of the portal that the object stands in
    int16_t rotation = 0; // tenths of a degree
    Bytes dataKey;        // of its format record, step parameters or picture

    GraphicAttributes attributes; // text, graphic, lines and shapes

    int16_t repetitions = 1; // field: shown; below 0 side by side
    uint16_t fieldOptions = 0;
    uint8_t displayStyle = 0, storageKind = 0, dataType = 0;
    Bytes field;
    Bytes relationship; // field and portal

    uint16_t textFlags = 0;      // text
    uint16_t pictureFormat = 27; // graphic
    Colour pictureColour = Black;

    uint32_t stepOptions = 0; // group: of the button's step
    uint16_t memberCount = 0, stepCode = 0;

    uint16_t portalFlags = 0, portalRows = 0; // portal

    std::array<uint8_t, 20> unused{};
};
using LayoutObjects = std::vector<LayoutObject>; // from back to front

struct LayoutHeader { // 15 bytes
    uint8_t unused = 0;
    uint16_t flags = 0;
    int16_t columnWidth = 0, columns = 2;
    Rect16 margins{36, 36, 36, 36};
};

struct LayoutPart { // 31 bytes
    uint8_t kind = 0;
    uint16_t flags = 0;
    int16_t everyCount = 1, top = 0, height = 0;
    Bytes breakField; // catalogue key
    uint8_t fillPattern = 1, unused = 0;
    Colour fillColour = White;
};

using WordArray = std::vector<uint16_t>;

// Fields ---------------------------------------------------------------------------------------------------

struct FieldDefinition { // 12 bytes
    enum StorageKind : uint8_t { Data = 1, StoredCalculation = 2, Summary = 3, Calculation = 4, Global = 5 };
    uint8_t storageKind = Data, dataType = TextType;
    uint8_t indexFlags = 0, indexLanguage = 0, codeSet = 0;
    uint8_t state = 1; // access of the current password: 0 none, 1 full, 2 read only
    uint16_t options = 0, validation = 0, repetitions = 1;

    bool isCalculation() const { return storageKind == StoredCalculation || storageKind == Calculation; }
    bool operator==(const FieldDefinition &) const = default;
};

struct FieldOptionRecord { // 18 bytes: values entered by the program, and a part of their validation
    uint8_t valueKind = 0, dataType = 2;
    int16_t increment = 1;
    Bytes valueList; // key
    std::array<uint8_t, 8> unused{};
};

// Document items -------------------------------------------------------------------------------------------

struct ItemHeader { // 17 bytes and 8 for each part
    static constexpr size_t MaxParts = 12;
    struct Part {
        std::array<char, 4> type{};
        uint32_t size = 0;
    };
    uint8_t reserved = 0;
    uint32_t checksum = 0;
    int32_t references = 1, layoutReferences = 0;
    uint16_t changes = 0;
    std::vector<Part> parts; // at least one
};

// The file -------------------------------------------------------------------------------------------------

struct WindowStateRecord { // 33 bytes
    uint8_t sortState = 0, fieldOrder = 0, unused = 0;
    Rect16 window, window2;
    static constexpr uint32_t ObjectFrames = 1 << 24; // embedded objects are framed
    uint32_t flags = 0x02010283;
    uint8_t units = 1, secondSetting = 2;
    int16_t gridSpacing = 6;
    Point16 guides{40, 50};
    std::array<uint8_t, 2> alignment{};
};

struct DocumentPrefs { // 53 bytes
    uint8_t unused = 0;
    uint16_t flags = 3;
    Bytes openScript, firstLayout, closeScript; // keys, at most 5 bytes
    Text defaultPassword;                       // at most 31 characters
};

struct PasswordEntry { // 36 bytes and the password's length
    uint8_t filler = 0;
    uint16_t privileges = 0;
    std::array<uint8_t, 32> typed{}; // scrambled, its length byte plain
    uint8_t keyFiller = 0;
    Bytes upperCase; // scrambled
};

struct FileInfoRecord { // 236 bytes
    std::array<int32_t, 59> values{};
};

struct PrintSettings {           // 24 bytes
    int32_t firstPageNumber = 0; // less 1
    uint8_t printKind = 1, blankStyle = 1;
    Bytes script{"\1\0", 2};
    int16_t firstPage = 1, lastPage = 9999, copies = 1, scale = 100;
    bool portrait = true, allPages = true, toFile = false, collate = true;

    bool operator==(const PrintSettings &) const = default;
};

struct PageSetup {
    PrintSettings settings;
    Bytes olderRecord; // of the previous file format
    // Printer part
    uint8_t printerFlags = 0;
    Rect16 printable{0, 0, 540, 720};
    uint8_t recordBox = 0;
    std::array<uint8_t, 16> unused{};
    Bytes device; // settings of the printer, as its driver wrote them
};

// Relationships, embedded objects, spelling -----------------------------------------------------------------

struct RelationshipHead {    // the beginning of a relationship item
    uint16_t flags = 0;      // bit 0 deletes related records with their master, bit 2 keeps them sorted
    Bytes matchField;        // key, as the three below
    Bytes relatedMatchField; // in the related file
    Bytes file;              // file reference; empty for the file itself
    Bytes fourthKey;
    Bytes rest{"\0\0", 2}; // whatever follows in the item
};

struct OleRefRecord { // 8 bytes, part "OLER" of a container value
    uint16_t size = 8;
    int32_t aspect = 1; // 1 content, 4 icon
    bool link = false, linkAvailable = false;
};

struct StoredDictionarySettings { // 1570 bytes
    Rect16 dialog{-1, -1, -1, -1};
    int16_t alertMode = 8, placement = 9;
    uint8_t reserved = 0;
    bool expanded = false;
    std::array<uint8_t, 524> unused{};
    struct File {
        Text folder, name; // no name: no dictionary
    } main, user;
};

// Reading and writing --------------------------------------------------------------------------------------

// For every record above but PageSetup; also for IntlFormats, IntlNames, StyleRuns and ParaRuns. A record
// that could not be read again gives no bytes.
template <class Record> Bytes toStored(const Record &record);
template <class Record> bool fromStored(std::string_view stored, Record &record);

template <class Record> Found DBGetRecord(FileSlot &slot, std::string_view key, Record &record) {
    Datum datum;
    Found found = DBGetAt(slot, key, datum);
    if (found && datum.large) found = DBBigGet(slot, key, datum.bytes);
    if (!found) return found;
    return fromStored(datum.bytes, record) ? found : Found::failure(engine::kDamaged);
}

// Records of any length: what is too long for a datum is stored as large data.
template <class Record> Found DBPutRecord(FileSlot &slot, std::string_view key, const Record &record) {
    const Bytes stored = toStored(record);
    Record again;
    if (stored.empty() && !fromStored(stored, again)) return Found::failure(engine::kTooLong);
    return stored.size() > engine::kMaxDatum ? DBBigPut(slot, key, stored) : DBPut(slot, key, stored);
}

// The page setup has three keys below its own. `parts`: 1 the older record, 2 the printer's part.
Found DBGetPageSetup(FileSlot &slot, std::string_view key, PageSetup &setup);
Found DBPutPageSetup(FileSlot &slot, std::string_view key, const PageSetup &setup, int parts = 2);

// Values that are a single number.
Found DBGetLongValue(FileSlot &slot, std::string_view key, uint32_t &value);
Found DBPutLongValue(FileSlot &slot, std::string_view key, uint32_t value);
Found DBGetWordValue(FileSlot &slot, std::string_view key, uint16_t &value);
Found DBPutWordValue(FileSlot &slot, std::string_view key, uint16_t value);

// Steps among keys that are 16-bit numbers. An element of another size ends them.
Found DBNextIdKey(FileSlot &slot, uint16_t &id);
Found DBPrevIdKey(FileSlot &slot, uint16_t &id);

} // namespace documents
