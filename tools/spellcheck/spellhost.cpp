#include "tools/spellcheck/spellhost.h"

#include "platform/profile/profile.h"
#include "spelling/spelling.h"

#include <QCoreApplication>
#include <QFile>

namespace {

constexpr qsizetype contextBefore = 26;

// The library's callbacks have no argument for their host; one check runs at a time.
struct Check {
    QString *text;
    decltype(&SP_FindBadWord) find;
    qsizetype position = 0, wordLength = 0;
} current;

int16_t nextWord(char *word, char *context, int32_t *contextOffset, int32_t *repetitions,
                 SPDialogRecord *record) {
    QByteArray rest = toWindowsText(current.text->mid(current.position));
    int32_t passed = 0, start = 0, length = 0;
    bool found = current.find(rest.constData(), int32_t(rest.size()), &passed, &start, &length, record);
    record->wordCount += passed + found;
    if (!found) return 0;
    qsizetype begin = current.position + start, contextBegin = std::max<qsizetype>(0, begin - contextBefore);
    qstrncpy(word, rest.mid(start, length).constData(), 256);
    qstrncpy(context, toWindowsText(current.text->mid(contextBegin, 255)).constData(), 256);
    *contextOffset = int32_t(begin - contextBegin);
    *repetitions = -1;
    current.position = begin + length;
    current.wordLength = length;
    return 1;
}

void replaceWord(const char *newWord) {
    QString word = fromWindowsText(newWord);
    qsizetype begin = current.position - current.wordLength;
    current.text->replace(begin, current.wordLength, word);
    current.position = begin + word.size();
    current.wordLength = word.size();
}

} // namespace

SpellHost::SpellHost(const QString &library)
    : library_(library.isEmpty() ? QCoreApplication::applicationDirPath() + "/vrlngita" : library) {
    library_.load();
}

bool SpellHost::check(QString &text, const QString &mainDictionary, const QString &userDictionary) {
    auto initialise = function<decltype(SPInitSpeller)>("SPInitSpeller");
    auto load = function<decltype(SP_LoadSpell)>("SP_LoadSpell");
    auto unload = function<decltype(SP_UnloadSpell)>("SP_UnloadSpell");
    auto open = function<decltype(SP_OpenSpellDialog)>("SP_OpenSpellDialog");
    auto run = function<decltype(SP_DoSpellDialog)>("SP_DoSpellDialog");
    auto close = function<decltype(SP_CloseSpellDialog)>("SP_CloseSpellDialog");
    current = {&text, function<decltype(SP_FindBadWord)>("SP_FindBadWord")};
    if (!initialise || !load || !unload || !open || !run || !close || !current.find || !initialise())
        return false;

    uint8_t mainOpen = 1, userOpen = 1, contextShown = 1;
    if (load(QFile::encodeName(mainDictionary), QFile::encodeName(userDictionary), 0, 0, &mainOpen, &userOpen,
             nullptr))
        return false;
    SPRect rectangle{-1, -1, -1, -1};
    SPDialogRecord *record = nullptr;
    if (open(&record, 1, 1, contextShown, &rectangle)) {
        record->nextWord = nextWord;
        record->replaceWord = replaceWord;
        run(record, "parole nel testo", "", 0, 0, 0, 1, nullptr);
        close(record, &contextShown, &rectangle);
    }
    unload(&mainOpen, &userOpen);
    return true;
}
