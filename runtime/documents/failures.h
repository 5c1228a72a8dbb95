// The numbers of failures. platform/resources/alerts.txt has the texts that people read for them; scripts see
// the one that a step ends with, and of those that it got over the ones below 3000.
//
//     return Fail::NoRecord;                          // as a Failure, or an Answer
//     if (failure.code == Fail::Stopped) ...
#pragma once

#include <cstdint>

namespace documents::Fail {

enum Number : int16_t {
    None = 0,
    Stopped = 1, // by the user
    NoMemory = 2,
    NotAvailable = 3, // now: a command, a step
    UnknownStep = 4,
    NoParameter = 5, // of a step, or one that cannot be used

    NoFile = 100,
    NoRecord = 101,
    NoField = 102,
    NoRelationship = 103,
    NoScript = 104,
    NoLayout = 105,

    NoAccess = 200, // by the password's rights
    FieldNotWritable = 201,
    FieldHidden = 202,
    MayNotPrint = 203,
    SortFieldHidden = 204,
    MayNotCreate = 205,
    FileInUse = 300,
    RecordInUse = 301,
    PasswordsInUse = 304,
    DefinitionsInUse = 305,

    NoCriteria = 400,
    NothingFound = 401,
    NoKeyField = 402,
    WrongSortOrder = 404,
    NotSoManyRecords = 405,
    WrongReplacement = 406,
    WrongRelationship = 407,
    WrongType = 408,
    NothingToImport = 409,
    NothingToExport = 410,
    RelatedNotDeleted = 411,
    NotRecoverable = 412, // a file of another version

    // A value against its field's rules
    NoDate = 500,
    NoTime = 501,
    NoNumber = 502,
    OutOfRange = 503,
    NotUnique = 504,
    NotExisting = 505,
    NotInList = 506,
    AgainstFormula = 507,
    WrongCriterion = 508,
    MustNotBeEmpty = 509,
    MasterFieldEmpty = 510,

    PrintFailed = 600,
    NoRoomOnPage = 601, // between header and footer
    ColumnsTooShort = 602,
    NoSuchPage = 604,
    WrongImportData = 700,
    NoTranslator = 711, // for a type of file
    Utf16Text = 720,
    CannotCreateFile = 800,
    NoTemporaryFile = 801,
    CannotOpenFile = 802,
    FileLocked = 803,
    NotReadOnly = 804, // it would have to be written
    FileDamaged = 805,
    UnknownVersion = 806,
    NoSolution = 807,
    RightsDamaged = 808,
    DiskFull = 809,
    WriteProtected = 810,
    TooManyFiles = 814,
    TooManyRelated = 815, // files that need each other
    OnlyOnHost = 903,     // the file is another machine's
    MailWaits = 905,      // in a folder, for nobody took it
    SomeRecordsInUse = 2002,
    NoRecordToWrite = 2005, // in: the window has none
    NoFieldsToImport = 2007,
    PrinterMissing = 2010,
    TextTooLong = 2011,
    NoPrinter = 2013,
    FileOfOthers = 2015,

    NothingThere = 3000, // to copy or to paste: not told
    FindAgain = 3001,    // the user corrects the requests of a running script
    FieldUsedByField = 3050,
    FieldUsedByRelationship = 3052,
    WrongFieldName = 3053,
    FieldNameInUse = 3054,
    ListNameInUse = 3152,
    CannotBeIndexed = 3153,
    NoValueList = 3154,
    NameMisread = 3201, // by formulas; otherwise it does
    WrongPassword = 3306,
    PasswordNotEnough = 3307,
    MayNotDesign = 3400,
    LayoutInUse = 3401,
    ObjectsLocked = 3406,
    LayoutMustGrow = 3415, // asked first
    LayoutUnchangeable = 3418,
    NoFullPassword = 3450,
    NoFieldInUse = 3850, // to write in
    PasswordsDiffer = 3851,
    TabInUse = 3603,
    NoPlaceForPart = 3752,
    TooManyRows = 3907,   // for a type of file: the others are there
    NotChangeable = 4003, // a file
    NoFolder = 4004,      // for it
    SecondSummary = 4050, // in a sort order
    NotSortable = 4051,
    SortedByAlready = 4052,
    OnlySummary = 4053,
    NeedsActiveField = 4100,
    StaysInSession = 20001 // the person cannot log out yet
};

// A value was refused that the user can correct, and mostly insist on.
inline bool isRefusal(int16_t code) {
    return code >= NoDate && code <= MustNotBeEmpty;
}

} // namespace documents::Fail
