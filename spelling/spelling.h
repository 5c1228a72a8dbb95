// vrlngita, the Italian spelling checker and thesaurus: a library of flat functions that a host looks up by
// name,
//
//     void *library = dlopen("libvrlngita.so", RTLD_NOW);
//     auto load = reinterpret_cast<decltype(&SP_LoadSpell)>(dlsym(library, "SP_LoadSpell"));
//
// and calls from its user-interface thread. Dialogs and messages need the host's QApplication.
//
// Texts are Windows text (code page 1252), positions and lengths count its bytes; a text may have any length.
// Paths are file names as the system has them (UTF-8); a path that is given back needs SPPathSize bytes.
// Functions give 0 or an error code, which SP_ErrorBox shows, unless said otherwise.
#pragma once

#include <cstdint>

#define SP_EXPORT extern "C" __attribute__((visibility("default")))

constexpr int SPPathSize = 256;

struct SPRect {
    int32_t left, top, right, bottom;
};

// ---- Dictionaries ----

// 1 when the library can be used. Missing dictionaries are told by SP_LoadSpell; they are no reason to end.
SP_EXPORT int32_t SPInitSpeller();
SP_EXPORT int32_t SPInitSpellerWithBrush(void *brush); // the brush is not needed here
SP_EXPORT int32_t FreeSpeller();

// Opens the main dictionary (".mpr") and, when *userOpen is set and a path is given, the user's (".upr").
// Gives 1 after telling the user when spelling is not available, also when it is in use already. 0 with
// *userOpen cleared means that only the user dictionary is missing.
SP_EXPORT int16_t SP_LoadSpell(const char *mainPath, const char *userPath, int32_t, int32_t,
                               uint8_t *mainOpen, uint8_t *userOpen, void *);
SP_EXPORT int16_t SP_UnloadSpell(uint8_t *mainOpen, uint8_t *userOpen);
SP_EXPORT void SP_UpdateBallCursor(int32_t, int32_t); // does nothing
SP_EXPORT int32_t CHP_DLLSpellCheck();                // 1: a probe

// ---- Misspelled words ----

// 1 when a word was found: its offset from the start of `text` and its length are stored, and the number of
// known words passed before it is added to *wordCount. 0 at the end of the text, with offset and length 0.
SP_EXPORT int16_t SP_FindBadWord(const char *text, int32_t length, int32_t *wordCount, int32_t *wordOffset,
                                 int32_t *wordLength, void *);
// The same; the script mode is for Japanese systems.
SP_EXPORT int16_t SP_FindBadWordEx(const char *text, int32_t length, int32_t *wordCount, int32_t *wordOffset,
                                   int32_t *wordLength, void *, int16_t scriptMode);

// While the user types. SP_FindLastWord gives the start of the last run of word or of break characters.
// SP_SpellLastWord checks the word at *checkPosition once another run has begun, and moves *checkPosition
// there; non-zero means that the word, now in *wordStart and *wordLength, is unknown. Both look at the end of
// the text only.
SP_EXPORT int16_t SP_InitAYT(intptr_t *context);
SP_EXPORT void SP_DestroyAYT(intptr_t context);
SP_EXPORT int32_t SP_FindLastWord(const char *text, int32_t length, intptr_t context);
SP_EXPORT int16_t SP_SpellLastWord(const char *text, int32_t length, int32_t *checkPosition,
                                   int32_t *wordStart, int32_t *wordLength, intptr_t context);

SP_EXPORT int16_t SP_VerifyWord(const char *word); // 0: known
SP_EXPORT int16_t SP_AddUserWord(const char *word);
SP_EXPORT int16_t SP_DeleteUserWord(const char *word);

// ---- Spelling dialog ----

struct SPDialogRecord;

// Fills word and context (256 bytes each) with the next misspelled word; 0 when none is left. `record` is the
// dialog's own copy, in which the host keeps wordCount and noReplace up to date.
using SPNextWordProc = int16_t (*)(char *word, char *context, int32_t *contextOffset, int32_t *repetitions,
                                   SPDialogRecord *record);
using SPMessageProc = void (*)(const char *text, int16_t number);
using SPReplaceWordProc = void (*)(const char *newWord); // replaces the word delivered last

struct SPDialogRecord {
    int16_t showContext;
    int16_t countUncertain; // the dialog counts the misspelled words itself
    int32_t wordCount;
    int32_t uncertainCount;
    int32_t repetitions;
    int16_t reserved;
    int16_t canAdd;
    int16_t positionMode; // 9 automatic, 10 savedRectangle
    void *changeAllList;
    void *reservedList;
    char unitText[256];
    char endMessage[256];
    char currentWord[256];
    char context[256];
    int32_t contextOffset;
    int32_t reservedValues[2];
    int32_t noReplace; // the current word cannot be replaced
    SPRect savedRectangle;
    SPNextWordProc nextWord;
    SPMessageProc message; // never called
    SPReplaceWordProc replaceWord;
    int32_t singleWord;
};

// SP_OpenSpellDialog makes the record, the host stores its callbacks in it, SP_DoSpellDialog returns when the
// dialog has ended, and SP_CloseSpellDialog tells how it was left and frees the record. With `changeAll`,
// replaced and skipped words are remembered until then. `owner` is a QWidget or null.
SP_EXPORT SPDialogRecord *SP_OpenSpellDialog(SPDialogRecord **record, uint8_t canAdd,
                                             uint8_t automaticPosition, uint8_t showContext,
                                             const SPRect *rectangle);
SP_EXPORT int16_t SP_DoSpellDialog(SPDialogRecord *record, const char *unitText, const char *endMessage,
                                   int32_t wordCount, int32_t uncertainCount, uint8_t hostCounts,
                                   uint8_t changeAll, void *owner);
SP_EXPORT int16_t SP_DoSpellDialogWithScript(SPDialogRecord *record, const char *unitText,
                                             const char *endMessage, int32_t wordCount,
                                             int32_t uncertainCount, uint8_t hostCounts, uint8_t changeAll,
                                             void *owner, int16_t scriptMode);
SP_EXPORT void SP_CloseSpellDialog(SPDialogRecord *record, uint8_t *contextShown, SPRect *rectangle);

// ---- Choosing and editing dictionaries, options ----

// With `notOpen` the dictionaries are opened for the dialog only; else they are open again afterwards.
SP_EXPORT int16_t SP_EditUserDictionary(const char *mainPath, const char *userPath, int32_t, int32_t,
                                        uint8_t *mainOpen, uint8_t *userOpen, uint8_t notOpen, void *);

// Let the user choose dictionary files and rewrite the paths. The outcome is what the user chose last: 1
// main, 2 user, 3 thesaurus, 4 hyphenation, 6 no user dictionary, 10 edit the user dictionary, 11 edit the
// hyphenation file, 0 nothing. Kind sets add up 1 main, 2 user, 4 thesaurus, 8 hyphenation.
SP_EXPORT int16_t SP_SelectDictionaries(char *mainPath, char *userPath, char *thesaurusPath,
                                        char *hyphenationPath, void *, void *, uint8_t spellerOpen, void *,
                                        int16_t kinds);
SP_EXPORT int16_t SP_InstallDictionaries(char *mainPath, char *userPath, int16_t *, int16_t *,
                                         uint8_t spellerOpen, void *);
SP_EXPORT int16_t SP_InstallDictionariesEx(char *mainPath, char *userPath, char *thesaurusPath,
                                           char *hyphenationPath, int16_t *, int16_t *, uint8_t spellerOpen,
                                           void *);
SP_EXPORT int16_t SP_InstallDictionariesExEx(char *mainPath, char *userPath, char *thesaurusPath,
                                             char *hyphenationPath, int16_t *, int16_t *, uint8_t spellerOpen,
                                             void *, int16_t kinds);
// Main and user dictionary, and the user dictionary's editor. 1 when one of them is now missing.
SP_EXPORT int16_t SP_InstallDictionariesFull(char *mainPath, char *userPath, int16_t *, int16_t *,
                                             uint8_t spellerOpen, void *);
SP_EXPORT void UpdateRegistryForDictionary(); // does nothing: the MIME package names the file types

// 1 when the user changed a code. While typing: 6 beep, 7 visible signal, 8 off. Position: 9 automatic, 10
// custom.
SP_EXPORT int16_t SP_SpellingOptions(int16_t *whileTyping, int16_t *position);

// ---- Settings and files ----

// The settings that the runtime uses too. `module` is not needed here.
SP_EXPORT int32_t ML_GetVareloProfileString(const char *section, const char *key, const char *fallback,
                                            char *buffer, int32_t size,
                                            void *module); // gives the text's length
SP_EXPORT int16_t ML_GetVareloProfileInt(const char *section, const char *key, int16_t fallback,
                                         void *module);
SP_EXPORT int32_t ML_WriteVareloProfileString(const char *section, const char *key, const char *text,
                                              void *module);

// The folder that the programs share, with a slash at its end: the setting "Varelo Directory" of section
// "Varelo", empty when it names no folder, else the program folder. `buffer` needs SPPathSize bytes.
SP_EXPORT char *ML_GetVareloDir(char *buffer, void *module);
SP_EXPORT int32_t FindVareloFile(void *module); // 1 when the settings file exists

// 1 when the file was found: as named, or a name without folder in "User Directory" and the shared folder.
SP_EXPORT int32_t SP_CFIsFileInPath(char *name, int32_t size, void *module, int32_t, int32_t, int32_t);
SP_EXPORT int32_t CFIsFile(char *name, int32_t size, void *module, int32_t, int32_t, int32_t);
SP_EXPORT int32_t FileExists(const char *path);
SP_EXPORT void MakeTempFileName(char *buffer); // makes the file; `buffer` needs SPPathSize bytes
SP_EXPORT int32_t IsNewShell();
SP_EXPORT int32_t IsWin32s();

// ---- Messages ----

struct VareloMessageBlock {
    void *module;
    int16_t message;
    int16_t captionString;
    const char *arguments[3]; // for %1 to %3, or null
    const char *caption;
    int32_t style; // 16 stop, 64 information, 0 stop; plus 4 for yes and no, 256 for no as the default
};

// Message boxes give the button: 1 OK, 2 cancel, 6 yes, 7 no.
SP_EXPORT int32_t SP_ErrorBox(void *owner, int16_t code);
SP_EXPORT int32_t VareloMessage(const VareloMessageBlock *block); // 0: no such message
SP_EXPORT int32_t VareloError1(void *module, int16_t message, const char *argument);
SP_EXPORT int32_t VareloError2(void *module, int16_t message, const char *argument, const char *second);
SP_EXPORT int32_t VareloMessage1(void *module, int16_t message, const char *argument);
SP_EXPORT int32_t VareloMessage2(void *module, int16_t message, const char *argument, const char *second);
SP_EXPORT int32_t SP_AskReplaceFile(const char *name); // 1: yes
SP_EXPORT void LoadVareloString(void *module, int16_t number, char *buffer, int32_t size);
SP_EXPORT void SPCenterWindow(void *window);

// Values that a host keeps for an owner of its own.
SP_EXPORT int32_t CSetProp(void *owner, int16_t key, intptr_t value);
SP_EXPORT intptr_t CGetProp(void *owner, int16_t key);
SP_EXPORT intptr_t CRemoveProp(void *owner, int16_t key);

// ---- Thesaurus ----

SP_EXPORT int16_t OpenWordFinder(const char *path, int32_t, int32_t); // a ".mth" file
SP_EXPORT int16_t CloseWordFinder();

// Fills `result` with the word's meanings, one after the other: a hexadecimal digit for the part of speech,
// the byte 4, words separated by ", " and a ";". *size is the buffer's size, then the text's length. 4:
// unknown word, with near words instead; 5: no thesaurus.
SP_EXPORT int16_t WordFinderSynonyms(const char *word, int32_t length, char *result, int32_t *size);

// 1 when the user chose a word to replace the given one; `result` needs 51 bytes. Position mode 2: `position`
// points to a left and a top (int32_t); 4: `position` is the height of a line on the screen to keep free;
// else centred.
SP_EXPORT int16_t WordFinderDialog(const char *word, int32_t length, char *result, int32_t *resultLength,
                                   int16_t positionMode, intptr_t position, int32_t, int32_t, int32_t);
SP_EXPORT int16_t InstallThesaurus(char *path); // 1 when the user chose a file
