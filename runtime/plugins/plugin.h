// For those who write plug-ins: all that one needs to know of the program. README.md begins with an example.
//
// A plug-in is a shared library "*.TBX" in the folder SYSTEM beside the program, with these two functions:
//
//     extern "C" const char *TBExternText(int32_t number);    its texts, see TBText; null or empty: none
//     extern "C" void TBExternCallProc(TBCallBlock *call);    does what call->code asks
//
// All is called on the program's user-interface thread. Texts are UTF-8 and end with a zero byte; lines end
// with "\n". Routines that give a text write as much as `size` bytes hold, and answer how long the whole text
// is, or -1.
#pragma once

#include <cstdint>

enum TBText : int32_t {
    TBName = 128,
    TBDescription = 129,
    // "Util1NYNNNN": four letters or digits that no other plug-in has; its kind, 1 to 9 (1, 2: without
    // settings, 4: its settings are its own, others: those of the file that the program asks for); then Y or
    // N for each of: can be configured, has functions, wants TBInitialise and TBShutDown, wants TBIdle, wants
    // TBEvent; N.
    TBOptions = 131,
    TBFirstFunction = 144 // names of functions for formulas, from here on without a gap
};

enum TBCallCode : uint8_t {
    TBInitialise = 0, // set result to 4 or more, up to 255; else the plug-in is switched off
    TBIdle = 1,
    TBEvent = 2,
    TBFunction = 3, // parameter1: which one, from 0; parameter2: the TBHandle of its argument; result: that
                    // of the answer
    TBShutDown = 4,
    TBConfigure = 5,  // parameter1: the document in front, or 0
    TBMenuCommand = 6 // the same
};

enum TBEventCode : uint8_t { // parameter1: the document; parameter2: the record
    TBRecordAdded = 0,
    TBRecordChanged = 1,
    TBRecordDeleted = 2,
    TBLayoutDeleted = 3,
    TBFileOpened = 4,
    TBFileCloses = 5 // it can still be read
};

// What stands for things of the program. They are numbers, not addresses; 0 is none, and an old one does no
// harm.
using TBHandle = int64_t;
using TBDocument = int32_t;
using TBCursor = int32_t;
using TBList = int32_t;
using TBRecord = int64_t;

enum TBResult : int16_t { // others are those that scripts see
    TBDone = 0,
    TBNotOffered = 3 // not by this program, or not now: functions for formulas may only read
};

struct TBDate {
    int16_t year, month, day;
    uint8_t status; // 0 and 1: a date
};
struct TBTime {
    int16_t hours, minutes, seconds;
    uint8_t status; // up to 2: a time
};
struct TBDocumentInfo {
    uint32_t flags; // privileges; 0x10000 can only be read, 0x20000 has a window, 0x200000 has settings for
                    // this plug-in
    char name[256], path[1024];
};

using TBMissing = int16_t(...); // answers TBNotOffered

// In an order that stays; the first one has number 8, the last one 208.
struct TBRoutines {
    // 8: memory. A handle's bytes stay where they are from MacHLock to MacHUnlock.
    TBHandle (*MacNewHandle)(int32_t size);
    int16_t (*MacSetHandleSize)(TBHandle handle, int32_t size);
    int32_t (*MacGetHandleSize)(TBHandle handle);
    void (*MacDisposeHandle)(TBHandle handle);
    void (*MacMoveHHi)(TBHandle handle); // needs nothing here
    char *(*MacHLock)(TBHandle handle);
    void (*MacHUnlock)(TBHandle handle);
    void *(*MacNewPtr)(int32_t size);
    void (*MacDisposePtr)(void *memory);
    int16_t (*MacMemError)();

    // 18: open documents
    int16_t (*CountDocumentWindows)();
    TBDocument (*GetDocumentWindowByIndex)(int16_t number, char *title,
                                           int32_t size); // from 1, the front one first
    int32_t (*GetDocumentPath)(TBDocument document, char *path, int32_t size);
    TBDocument (*OpenDocumentByPath)(const char *path);
    int16_t (*CloseDocumentWindow)(TBDocument document);
    TBMissing *OpenNamedCatalogEntry, *NextCatalogEntryByName, *CloseCatalogSlot;
    int32_t (*GetDocumentWindowTitle)(TBDocument document, char *title, int32_t size);
    int32_t (*GetDocumentPassword)(TBDocument document, char *password, int32_t size); // always empty
    int32_t (*GetCurrentUserName)(char *name, int32_t size);
    int16_t (*CommitActiveEdit)();
    TBMissing *GetWindowRecord;
    int32_t (*GetFoundCount)(TBDocument document);

    // 32: layouts, by numbers from 1
    int16_t (*GetCurrentLayoutKey)(TBDocument document);
    int32_t (*LayoutNumberToName)(TBDocument document, int16_t number, char *name, int32_t size);
    TBMissing *IsLayoutMenuItemWithoutRecord, *ResolveLayoutNumber;
    int16_t (*LayoutNameToNumber)(TBDocument document, const char *name);
    TBMissing *BeginLayoutScan, *NextLayoutRecord, *EndLayoutScan, *GetLayoutStoredValue;

    // 41: fields, by name: "Nome", "Nome-2" for a repetition, "Cliente::Nome" through a relationship
    int32_t (*GetFieldRefName)(TBDocument document, int16_t number, char *name, int32_t size); // from 1
    int16_t (*GetFieldType)(TBDocument document,
                            const char *field); // 1 text 2 number 3 date 4 time 5 container
    int16_t (*GetFieldRepetitions)(TBDocument document, const char *field);
    TBMissing *GetFieldOptions13, *GetFieldSerialNextValue, *GetFieldOptions8, *GetFieldOptions11,
        *ReadFieldSubRecord, *ReadFieldSubRecordText, *GetFieldOptionCounts, *GetFieldOptions7,
        *GetFieldDefinition;
    uint8_t (*FindFieldRefByName)(TBDocument document, const char *field);

    // 54: places in the list of records that a document shows
    TBCursor (*NewRecordCursor)(TBDocument document); // on the first record
    TBCursor (*NewRecordCursorAt)(TBDocument document, TBRecord record);
    TBCursor (*DuplicateRecordCursor)(TBCursor cursor);
    void (*DisposeRecordCursor)(TBCursor cursor);
    uint8_t (*SetCursorRecordKey)(TBCursor cursor, TBRecord record);
    uint8_t (*GoToCursorRecord)(TBCursor cursor, int32_t number);
    uint8_t (*RepositionCursor)(TBCursor cursor, int32_t by);
    TBRecord (*GetCursorRecordKey)(TBCursor cursor);
    int32_t (*GetCursorRecordNumber)(TBCursor cursor);
    int32_t (*CountCursorRecords)(TBCursor cursor);
    TBMissing *GetCursorListName, *SetCursorListName, *OpenCursorIterator, *SeekCursor, *ReleaseCursorKeyList;
    int16_t (*DeleteCursorRecord)(TBCursor cursor);
    uint8_t (*CursorHasRecord)(TBCursor cursor);
    int16_t (*BeginRecordEdit)(TBCursor cursor); // without it each SetFieldValue stores its record
    int16_t (*EndRecordEdit)(TBCursor cursor);
    TBMissing *XlatValueBufBetweenFiles, *XlatTextBetweenFiles, *ValidateRecordFields, *ClearCursorList,
        *CursorRecordModified;
    int16_t (*NewCursorRecord)(TBCursor cursor); // in edit until EndRecordEdit
    TBMissing *GetRecordDataWord, *ResolveFieldRef, *ResolveFieldRefParts, *ResolveFieldRefByIndex,
        *PerformFindCore, *InitValueBuf, *DisposeValueBuf;
    int32_t (*GetFieldValue)(TBCursor cursor, const char *field, char *text, int32_t size);
    int16_t (*SetFieldValue)(TBCursor cursor, const char *field, const char *text);
    TBMissing *FindRequestIsOmit, *SetFindRequestOmit;

    // 90: dialogs; a plug-in brings its own
    TBMissing *DlogNew, *DlogSetDefaultItem, *DlogSetItemPopup, *DlogShow, *DlogModal, *DlogSetItemText,
        *DlogGetItemText, *DlogGetItemValue, *DlogSetItemValue, *DlogGetCheck, *DlogSetCheck, *DlogDispose;

    // 102: commands, as the person has them
    TBMissing *GetRecordList;
    int16_t (*CommitCurrentRecord)(TBDocument document);
    TBMissing *GoToRecordRebuildingList;
    int16_t (*GoToRecordCommand)(TBDocument document, int32_t number);
    TBMissing *ShowRecordInWindow, *UseRecordList, *PrepareFindRequests;
    int16_t (*NewRecordCommand)(TBDocument document);
    int16_t (*DeleteRecordCommand)(TBDocument document);
    int16_t (*DeleteAllRecordsCommand)(TBDocument document);
    int16_t (*PerformFindCommand)(TBDocument document);
    int16_t (*FindAllCommand)(TBDocument document);
    int16_t (*FindOmittedCommand)(TBDocument document);
    int16_t (*OmitMultipleCommand)(TBDocument document);
    TBMissing *ResetFindRequests, *UseFoundSetList;
    int16_t (*ShowAllRecords)(TBDocument document);

    // 119: stored items and indexes
    TBMissing *ClearItemBuffer, *AddItemPart, *InitItemBuffer, *FreeItemBuffer, *ReadItemHeader, *PutItem,
        *CopyDocumentItem, *AddItemReferenceLocked, *ReleaseItemReferenceLocked, *GetDocumentItem,
        *ItemBufferFindPart, *OpenIndexList, *CloseIndexList, *IndexListHasEntries, *RewindIndexList,
        *NextIndexEntry, *PrevIndexEntry;

    // 136: numbers, dates and times as the program writes them. Days count from 1 January of the year 1.
    int32_t (*Intl_NumStrToNRec)(const char *text, char *plain,
                                 int32_t size); // digits, "-", "."; -1: no number
    int32_t (*Intl_NRecToNumStr)(const char *plain, char *text, int32_t size);
    void (*Intl_DateStrToDRec)(const char *text, TBDate *date);
    int32_t (*Intl_DRecToDateStr)(const TBDate *date, char *text, int32_t size);
    void (*Intl_DaysToDRec)(int32_t days, TBDate *date);
    int32_t (*Intl_DRecToDays)(const TBDate *date);
    void (*Intl_TimeStrToTRec)(const char *text, TBTime *time);
    int32_t (*Intl_TRecToTimeStr)(const TBTime *time, char *text, int32_t size);
    void (*Intl_SecondsToTRec)(int32_t seconds, TBTime *time);
    int32_t (*Intl_TRecToSeconds)(const TBTime *time);
    uint8_t (*TextToNumber)(const char *text, double *number);
    int32_t (*NumberToText)(const double *number, char *text, int32_t size);

    // 148: lists of values, by name
    TBList (*ValueListOpen)(TBDocument document, const char *name);
    void (*ValueListClose)(TBList list);
    int32_t (*ValueListGetItem)(TBList list, char *text, int32_t size); // the next one; -1 behind the last
    void (*ValueListRewind)(TBList list);
    int32_t (*ValueListToText)(TBDocument document, const char *name, char *lines, int32_t size);

    // 153: rights, and the program
    uint8_t (*FieldAccessAllowed)(TBDocument document, const char *field); // 0 no, 1 yes, 2 to read
    TBMissing *GetGroupAccessForItem;
    uint16_t (*GetPrivilegeFlags)(TBDocument document);
    uint8_t (*IsDocumentReadOnly)(TBDocument document);
    TBMissing *IsDocumentClosing, *GetDocumentFormats, *GetDocumentListSlot, *GetRecordMember37,
        *GetRecordMember70, *GetRecordMember106, *GetRecordMember156, *GetRecordMember18, *CopyRecordName212;
    void (*GetPluginInterfaceVersion)(int32_t *version);
    uint8_t (*GetScriptAlertFlags)();           // 2: failures are noted, not shown
    void (*SetScriptAlertFlags)(uint8_t flags); // until the call ends

    // 169: the order in which records are shown; fields from 1
    int16_t (*SortDocument)(TBDocument document, uint8_t unsort, uint8_t report);
    int16_t (*CheckSortOrder)(TBDocument document);
    uint8_t (*HasSortFields)(TBDocument document);
    int16_t (*ClearSortOrder)(TBDocument document);
    int32_t (*GetSortField)(TBDocument document, int16_t number, char *field, int32_t size);
    int16_t (*PutSortField)(TBDocument document, const char *field, uint8_t down);

    // 175: other files, pictures, passwords, scripts
    TBDocument (*RelatedDocumentByName)(TBDocument document, const char *relationship);
    TBMissing *ResolveRelatedFile, *NewPictureBitmap, *DisposePictureBitmap, *GetPictureRectChecked,
        *PasswordEntryMatches, *ApplyPassword;
    uint8_t (*FindScriptKeyByName)(TBDocument document, const char *name); // whether there is one
    int16_t (*PerformScriptNow)(TBDocument document, const char *name);    // soon; not while one runs
    int32_t (*GetApplicationInfo)(char *folder, int32_t size);
    uint8_t (*GetDocumentInfo)(TBDocument document, TBDocumentInfo *info);
    TBDocument (*NextOpenDocument)(TBDocument document); // 0: the first one
    TBDocument (*FindDocumentByName)(const char *fileName);
    TBCursor (*OpenRelatedCursor)(TBCursor master, const char *relationship); // 0: no related record
    TBMissing *StoreFoundSetList;

    // 190: names of a file's value lists and scripts; settings that the program keeps in files for plug-ins
    TBList (*BeginValueListNames)(TBDocument document);
    int32_t (*NextValueListName)(TBList list, char *name, int32_t size);
    void (*EndValueListNames)(TBList list);
    TBMissing *GetValueListNameByKey;
    int32_t (*ReadStoredSettings)(TBDocument document, uint8_t *record, int32_t size); // 22 bytes
    int16_t (*CopyStoredSettings)(TBDocument document); // sorts by the order kept there from now on
    uint8_t (*FindValueListByName)(TBDocument document, const char *name);
    TBList (*ScriptListOpen)(TBDocument document);
    int32_t (*ScriptListNext)(TBList list, char *name, int32_t size);
    void (*ScriptListClose)(TBList list);
    TBMissing *GetScriptName, *FormatFieldValue, *NewTempListKey, *DeleteTempListKey, *GetRelatedValueAndItem,
        *SetFieldValueFromItem, *GetFieldValueAndFile, *ClearFieldValue, *BitmapToJPEG;
};
static_assert(sizeof(TBRoutines) == 201 * sizeof(void *));

struct TBCallBlock { // a new one for each call
    int16_t version = 11;
    TBCallCode code = TBInitialise;
    uint8_t idle = 0;                  // 1: while the program waits for another computer
    TBEventCode event = TBRecordAdded; // of TBEvent
    int64_t parameter1 = 0, parameter2 = 0, result = 0;
    const TBRoutines *routines = nullptr;
};

#define TB_EXPORT extern "C" __attribute__((visibility("default")))
