// The scripts of a file, as they are stored. What their steps do is told in runtime/scripts.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

struct Step {
    enum Option : uint32_t { // a bit may mean something else to another step
        InField = 0x1,       // `name` is a field: gone to first, or read
        HasFile = 0x8,
        HasName = 0x10,
        PastesLink = 0x10, // to what was copied, where the clipboard offers one
        WithoutDialog = 0x20,
        RestoresSettings = 0x40, // that are stored with the script
        Refreshes = 0x40,        // the window, when it has gone elsewhere
        BringsToFront = 0x40,
        OpensHidden = 0x40, // the file that Step::OpenFile names, or lets choose
        OnlyRelated = 0x40, // the other file shows those records alone
        FirstChoice = 0x80,
        SecondChoice = 0x400,
        PastesPlain = 0x100,
        PerformsOthers = 0x200, // the scripts that the one it performs calls
        SelectsAll = 0x1000,    // of the field
        AsReference = 0x800,    // the file stays where it is: the field keeps its place
        ExitsLoop = 0x2000,     // at the end of the records
        HasParameters = 0x4000,
        ParametersBehindName = 0x10000,
        SaysWhichFormats = 0x20000,
        SwitchedOn = 0x80000,
        LocksControls = 0x01000000, // of the zoom, or the status area's switch
        // What becomes of a script that waits while another one is performed. None: it waits again afterwards
        ReplacesPaused = 0x08000000,
        ResumesPaused = 0x10000000,
        HaltsPaused = 0x18000000
    };
    enum Code : uint8_t { // as stored; their names for people: stepName()
        PerformScript = 1,
        Undo = 4,
        BrowseMode = 5,
        GoToLayout = 6,
        NewRecord = 7,
        DuplicateRecord = 8,
        DeleteRecord = 9,
        DeleteAllRecords = 10,
        RevertRecord = 11,
        PreviewMode = 12,
        PageSetup = 13,
        Print = 14,
        GoToRecord = 16,
        GoToField = 17,
        LookUpAgain = 18,
        ChangePassword = 19,
        Recover = 20,
        Unsort = 21,
        FindMode = 22,
        ModifyLastFind = 23,
        FindAll = 24,
        Omit = 25,
        OmitSeveral = 26,
        FindOmitted = 27,
        PerformFind = 28,
        ShowStatusArea = 29,
        ViewAsList = 30,
        AdjustWindow = 31,
        NeverThere = 32, // whatever a file says
        OpenFile = 33,
        CloseFile = 34,
        ImportRecords = 35,
        ExportRecords = 36,
        SaveCopy = 37,
        Quit = 38,
        Sort = 39,
        ShowTextRuler = 40,
        UseSystemFormats = 41,
        InsertPicture = 42,
        InsertFilm = 43,
        InsertObject = 44,
        PasteSpecial = 45,
        Cut = 46,
        Copy = 47,
        Paste = 48,
        Clear = 49,
        SelectAll = 50,
        InsertFromIndex = 55,
        InsertFromLast = 56,
        SendMessage = 57,
        InsertDate = 59,
        InsertTime = 60,
        InsertText = 61,
        Pause = 62,
        SendMail = 63,
        ExchangeData = 64,
        DialPhone = 65,
        If = 68,
        Else = 69,
        EndIf = 70,
        Loop = 71,
        ExitLoopIf = 72,
        EndLoop = 73,
        GoToRelated = 74,
        GoToFieldToo = 75,
        SetField = 76,
        InsertResult = 77,
        InsertUser = 78,
        FreezeWindow = 79,
        RefreshWindow = 80,
        ScrollWindow = 81,
        OpenFromHost = 82,
        CheckRecord = 83,
        CheckAllRecords = 84,
        AllowStop = 85,
        CaptureErrors = 86,
        ShowMessage = 87,
        Remark = 89,
        HaltScript = 90,
        Replace = 91,
        CorrectWord = 92,
        Beep = 93,
        ChooseDictionaries = 94,
        EditUserDictionary = 95,
        UpdateLink = 96,
        SetZoom = 97,
        CopyAllRecords = 98,
        GoToRow = 99,
        Help = 100,
        CopyRecord = 101,
        WriteToDisk = 102,
        ExitScript = 103,
        DeleteThisRecord = 104,
        CheckSelection = 105,
        ShowMessageToo = 110,
        OpenAddress = 111
    };
    enum Place : uint8_t { First = 1, Last, Previous, Next, ByNumber }; // of a record or row, in `name`
    uint8_t code = 0;                                                   // 1 to 114
    uint32_t options = 0;
    Text name;        // a key or a choice, at most 15 bytes; by step
    Bytes parameters; // of any length: a text, a formula; by step
    Bytes file;       // reference to a file

    bool operator==(const Step &) const = default;
};

struct Script {
    Bytes key; // empty: not stored yet
    Text name;
    bool inMenu = true;
    std::vector<Step> steps;
};

struct ScriptName {
    Bytes key;
    Text name;
    bool inMenu = true;
};
std::vector<ScriptName> scriptNames(Document &document);       // in the order of the menu
Bytes scriptByName(Document &document, std::string_view name); // empty when there is none
Answer<Script> loadScript(Document &document, const Bytes &key);
// In an Action. A new one gets its key and comes last. Settings stored with it stay.
Failure saveScript(Document &document, Script &script);

Text stepName(int code); // as people read it; empty for an unknown one

// Steps name their partners, the end of a loop or of a condition, by this.
Bytes stepKey(size_t index);        // from 0
size_t stepPlace(const Bytes &key); // and back; beyond every script for what is no such key

// The long parameter of steps that work out a formula: the type of its result, the formula as entered and
// compiled.
struct StepFormula {
    uint8_t type = 0;
    Bytes text, code;
};
Bytes toParameters(const StepFormula &formula);
bool fromParameters(std::string_view parameters, StepFormula &formula);

// The parameters of Step::Replace.
struct Replacement {
    enum Kind : uint8_t { Contents = 0, Serials = 1, Formula = 2 };
    uint8_t unused = 0;
    uint8_t kind = Contents;
    bool keepsNext = false; // the field's next new record goes on behind the last number
    bool asField = true;    // numbers go on as the field's own do
    int32_t step = 1;
    Text first = "1";
    StepFormula formula; // without code: none
};
Bytes toStored(const Replacement &replacement);
bool fromStored(std::string_view stored, Replacement &replacement); // false, and unchanged, for a damaged one

} // namespace documents
