// The program's commands by name: each is a menu's number and an item's in platform/resources/menus.txt.
#pragma once

#include "platform/toolbox/menus.h"

namespace windows::Do {
using toolbox::Command;

enum MenuNumber {
    FileMenu = 2,
    EditMenu = 3,
    ModeMenu = 4,
    SelectMenu = 5,
    FormatMenu = 6,
    ScriptsMenu = 7,
    WindowMenu = 8,
    ViewMenu = 9, // never shown: its commands have keys and controls
    InsertMenu = 10,
    FontMenu = 11,
    SpellingMenu = 12,
    SizeMenu = 13,
    StyleMenu = 14,
    AlignmentMenu = 15,
    LineWidthMenu = 16,
    FillPatternMenu = 17,
    ColourMenu = 18,
    SpacingMenu = 19,
    ExchangeMenu = 20,
    ObjectMenu = 21,
    DefineMenu = 22,
    LayoutsMenu = 24,
    ValuesMenu = 25,
    RulerUnitsMenu = 27,
    LinePatternMenu = 28,
    PreferencesMenu = 29,
    LineColourMenu = 30,
    FillColourMenu = 31,
    HelpMenu = 36
};

// ---- File
inline constexpr Command ChangePassword{FileMenu, 1}, PageSetup{FileMenu, 3}, Print{FileMenu, 4},
    SaveCopy{FileMenu, 7}, Quit{FileMenu, 9}, PrintAtOnce{FileMenu, 10}, PrintOnce{FileMenu, 11},
    NewSolution{FileMenu, 21}, Open{FileMenu, 22}, Close{FileMenu, 23}, NewSolutionFromFile{FileMenu, 24},
    Recover{FileMenu, 27}, OpenFromHost{FileMenu, 28};
inline constexpr Command DefineFields{DefineMenu, 1}, DefineRelationships{DefineMenu, 2},
    DefineValueLists{DefineMenu, 3}, PrintDefinitions{DefineMenu, 4};
inline constexpr Command NewLayout{LayoutsMenu, 1}, DuplicateLayout{LayoutsMenu, 2},
    SetUpLayout{LayoutsMenu, 3}, OrderLayouts{LayoutsMenu, 4}, DeleteLayout{LayoutsMenu, 5};
inline constexpr Command ImportRecords{ExchangeMenu, 1}, InsertPicture{ExchangeMenu, 2},
    InsertFilm{ExchangeMenu, 3}, ExportRecords{ExchangeMenu, 4};

// ---- Edit
inline constexpr Command Undo{EditMenu, 1}, Cut{EditMenu, 3}, Copy{EditMenu, 4}, Paste{EditMenu, 5},
    PasteSpecial{EditMenu, 6}, Clear{EditMenu, 7}, SelectAll{EditMenu, 9}, SelectWholeText{EditMenu, 16},
    Preferences{EditMenu, 15}, CopyAllRecords{EditMenu, 17}, PastePlain{EditMenu, 18},
    PasteLink{EditMenu, 19};
inline constexpr Command InsertFromIndex{InsertMenu, 1}, InsertFromLast{InsertMenu, 2},
    InsertDate{InsertMenu, 4}, InsertTime{InsertMenu, 5}, InsertUser{InsertMenu, 6},
    InsertFromLastAndGoOn{InsertMenu, 7};
inline constexpr Command CheckSelection{SpellingMenu, 1}, CheckRecord{SpellingMenu, 2},
    CheckAllRecords{SpellingMenu, 3}, CorrectWord{SpellingMenu, 5}, ChooseDictionaries{SpellingMenu, 7},
    EditUserDictionary{SpellingMenu, 8};
inline constexpr Command ObjectLinks{ObjectMenu, 1}, InsertObject{ObjectMenu, 2},
    ShowObjectFrames{ObjectMenu, 3}, ConvertObject{ObjectMenu, 4}; // the active object's own ones follow
inline constexpr Command ProgramPreferences{PreferencesMenu, 1}, DocumentPreferences{PreferencesMenu, 2};

// ---- Mode: what is shown, and changing it
inline constexpr Command BrowseMode{ModeMenu, 1}, FindMode{ModeMenu, 2}, PreviewMode{ModeMenu, 3},
    DrawMode{ModeMenu, 4}, NewRecord{ModeMenu, 5}, DuplicateRecord{ModeMenu, 6}, DeleteRecord{ModeMenu, 7},
    DeleteAllRecords{ModeMenu, 8}, Sort{ModeMenu, 10}, Replace{ModeMenu, 11}, LookUpAgain{ModeMenu, 12},
    RevertRecord{ModeMenu, 14}, DeleteWithoutAsking{ModeMenu, 15}, NewWithoutAsking{ModeMenu, 16};
inline constexpr Command FindAll{SelectMenu, 1}, FindOmitted{SelectMenu, 2}, ModifyLastFind{SelectMenu, 3},
    PerformFind{SelectMenu, 4}, Omit{SelectMenu, 6}, OmitSeveral{SelectMenu, 7}, ViewAsForm{SelectMenu, 9},
    ViewAsList{SelectMenu, 10};

// ---- Format
inline constexpr Command TextFormat{FormatMenu, 8}, ShowTextRuler{FormatMenu, 10},
    UseSystemFormats{FormatMenu, 11}, ObjectBox{FormatMenu, 20}, LineWidth{FormatMenu, 24},
    LineColour{FormatMenu, 25}, LinePattern{FormatMenu, 26}, FillColour{FormatMenu, 27},
    FillPattern{FormatMenu, 28}, FieldDisplay{FormatMenu, 22}, ObjectPrinting{FormatMenu, 23};
inline constexpr Command OtherSize{SizeMenu, 13}, LastSize{SizeMenu, 14}, SingleSpacing{SpacingMenu, 1},
    DoubleSpacing{SpacingMenu, 2}, ParagraphFormat{SpacingMenu, 4},
    FirstTabStop{SpacingMenu, 10}; // and those behind it, to change them

// ---- Windows
inline constexpr Command TileWindows{WindowMenu, 1}, CascadeWindows{WindowMenu, 2},
    OneWindowAtATime{WindowMenu, 4}; // the open files follow
inline constexpr Command EnlargeWindow{ViewMenu, 1}, ShowStatusArea{ViewMenu, 2}, NextPage{ViewMenu, 3},
    NextPageByKey{ViewMenu, 4}, PreviousPage{ViewMenu, 5}, PreviousPageByKey{ViewMenu, 6},
    PreviousPageByShift{ViewMenu, 7}, NextRecord{ViewMenu, 8}, PreviousRecord{ViewMenu, 9},
    TextLarger{ViewMenu, 11}, TextSmaller{ViewMenu, 12}, NextLargerSize{ViewMenu, 13},
    NextSmallerSize{ViewMenu, 14}, CancelPausedScript{ViewMenu, 15}, ToggleOmit{ViewMenu, 16};

inline constexpr Command Help{HelpMenu, 1}, About{HelpMenu, 5};

} // namespace windows::Do
