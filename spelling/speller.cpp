#include "spelling/speller.h"

#include "platform/profile/profile.h"
#include "spelling/messages.h"
#include "spelling/settings.h"
#include "spelling/spelling.h"

#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <cstring>
#include <utility>

namespace {

std::unique_ptr<Speller> open;

constexpr int longestTypedWord = 64;
constexpr int blockSize = 4096;

// Numbers of their texts.
enum Error {
    CannotWrite = 5204,
    InvalidUserDictionary = 5212,
    ReadOnly = 5214,
    TooLong = 5224,
    IllegalCharacter = 5225,
    TooShort = 5228,
    NoMain = 5401,
    NoUser = 5402,
    InUse = 5407,
    AlreadyKnown = 5411,
    NotFound = 5414
};

// The full stop is no break: it may belong to an abbreviation.
bool breaksWord(char c) {
    return c && strchr(" ;,\n\r\t\xA0", c);
}

int checkNewWord(const QString &word) {
    if (word.size() < 2) return TooShort;
    if (word.size() > 63) return TooLong;
    for (qsizetype i = 0; i < word.size(); ++i) {
        bool inside = i > 0 && i + 1 < word.size();
        bool legal = word[i].isLetterOrNumber() || (word[i] == u'.' && i > 0) ||
                     ((word[i] == u'-' || word[i] == u'\'') && inside);
        if (!legal) return IllegalCharacter;
    }
    return 0;
}

QString wordFrom(const char *word) {
    return plainApostrophes(fromWindowsText(word));
}

// Opens the user dictionary of the open speller: 0 or an error code.
int openUserDictionary(const QString &path) {
    QStringList words;
    WordFile result = readWords(path, words);
    if (result != WordFile::Good) return result == WordFile::Damaged ? InvalidUserDictionary : NoUser;
    open->userOpen = true;
    open->userPath = path;
    open->userReadOnly = !QFileInfo(path).isWritable();
    open->setUserWords(words);
    return 0;
}

} // namespace

Speller *speller() {
    return open.get();
}

QStringList Speller::wordsInFile() const {
    QStringList words = userWords;
    readWords(userPath, words);
    return words;
}

int Speller::add(const QString &word) {
    if (int error = checkNewWord(word)) return error;
    if (proofing->knows(word) && !proofing->ignored.contains(word)) return AlreadyKnown;
    if (!userOpen) return NoUser;
    if (userReadOnly) return ReadOnly;
    if (saveAtOnce) {
        QStringList words = wordsInFile();
        if (!words.contains(word)) words += word;
        if (!writeWords(userPath, words)) return CannotWrite;
        userWords = words;
    } else {
        userWords += word;
    }
    proofing->learn(word);
    proofing->ignored.remove(word); // else it could be added twice
    return 0;
}

int Speller::remove(const QString &word) {
    if (int error = checkNewWord(word)) return error;
    if (userReadOnly) return ReadOnly;
    QStringList rest = saveAtOnce ? wordsInFile() : userWords;
    if (!rest.removeOne(word)) return NotFound;
    if (saveAtOnce && !writeWords(userPath, rest)) return CannotWrite;
    setUserWords(rest);
    return 0;
}

bool Speller::save(const QStringList &before) {
    QSet<QString> known(before.begin(), before.end());
    known.unite({userWords.begin(), userWords.end()});
    for (const QString &word : wordsInFile())
        if (!known.contains(word)) userWords += word;
    return writeWords(userPath, userWords);
}

void Speller::setUserWords(const QStringList &words) {
    userWords = words;
    proofing->learnOnly(addOnWords + userWords);
}

int32_t SPInitSpeller() {
    return 1;
}
int32_t SPInitSpellerWithBrush(void *) {
    return SPInitSpeller();
}
int32_t FreeSpeller() {
    return 0;
}
void SP_UpdateBallCursor(int32_t, int32_t) {}
int32_t CHP_DLLSpellCheck() {
    return 1;
}

int16_t SP_LoadSpell(const char *mainPath, const char *userPath, int32_t, int32_t, uint8_t *mainOpen,
                     uint8_t *userOpen, void *) {
    if (open) {
        SP_ErrorBox(nullptr, InUse);
        return 1;
    }
    bool withUser = *userOpen && userPath && *userPath;
    *mainOpen = *userOpen = 0;
    QString mainFile = findFile(QFile::decodeName(mainPath));
    std::unique_ptr<Proofing> proofing = mainFile.isEmpty() ? nullptr : Proofing::open(mainFile);
    if (!proofing) {
        // Hosts try again at each command and window: a missing installed dictionary is told once.
        static QString told;
        if (mainFile.isEmpty() || std::exchange(told, mainFile) != mainFile) SP_ErrorBox(nullptr, NoMain);
        return 1;
    }
    *mainOpen = 1;
    open = std::make_unique<Speller>();
    open->proofing = std::move(proofing);
    readWords(sharedFolder() + textOf(5135), open->addOnWords); // need not be there
    open->setUserWords({});
    if (!withUser) return 0;

    if (int error = openUserDictionary(findFile(QFile::decodeName(userPath))))
        SP_ErrorBox(nullptr, int16_t(error));
    *userOpen = open->userOpen;
    return 0;
}

int16_t SP_UnloadSpell(uint8_t *, uint8_t *) {
    open.reset();
    return 0;
}

int16_t SP_FindBadWord(const char *text, int32_t length, int32_t *wordCount, int32_t *wordOffset,
                       int32_t *wordLength, void *) {
    if (!open) return 0;
    *wordOffset = *wordLength = 0;
    // In blocks that end at a break, so that finding a near word costs the same in a long text.
    for (int32_t start = 0, end = 0; start < length; start = end) {
        end = std::min(length - start, blockSize) + start;
        while (end < length && !breaksWord(text[end]))
            ++end;
        Proofing::Finding found =
            open->proofing->find(fromWindowsText(QByteArray::fromRawData(text + start, end - start)));
        *wordCount += int32_t(found.passed);
        if (found.length == 0) continue;
        *wordOffset = start + int32_t(found.start);
        *wordLength = int32_t(found.length);
        return 1;
    }
    return 0;
}

int16_t SP_FindBadWordEx(const char *text, int32_t length, int32_t *wordCount, int32_t *wordOffset,
                         int32_t *wordLength, void *, int16_t) {
    return SP_FindBadWord(text, length, wordCount, wordOffset, wordLength, nullptr);
}

int16_t SP_InitAYT(intptr_t *context) {
    *context = 0;
    return 0;
}

void SP_DestroyAYT(intptr_t) {}

int32_t SP_FindLastWord(const char *text, int32_t length, intptr_t) {
    if (length <= 0) return 0;
    int32_t start = length - 1;
    while (start > 0 && breaksWord(text[start - 1]) == breaksWord(text[length - 1]))
        --start;
    return start;
}

int16_t SP_SpellLastWord(const char *text, int32_t length, int32_t *checkPosition, int32_t *wordStart,
                         int32_t *wordLength, intptr_t context) {
    int32_t start = std::max(*checkPosition, 0), last = SP_FindLastWord(text, length, context);
    if (start >= last) return 0;
    int32_t count = 0;
    while (start + count < last && count <= longestTypedWord && !breaksWord(text[start + count]))
        ++count;
    *checkPosition = last;
    *wordStart = start;
    *wordLength = count;
    if (!open || count > longestTypedWord) return 0;
    // Only the word itself is to be replaced, not a bracket or a comma that stands at it.
    auto found = open->proofing->find(fromWindowsText(QByteArray(text + start, count)));
    if (found.length == 0) return 0;
    *wordStart += int32_t(found.start);
    *wordLength = int32_t(found.length);
    return 1;
}

int16_t SP_VerifyWord(const char *word) {
    return open && strlen(word) <= longestTypedWord && !open->proofing->knows(wordFrom(word));
}

int16_t SP_AddUserWord(const char *word) {
    return open ? int16_t(open->add(wordFrom(word))) : int16_t(NoMain);
}

int16_t SP_DeleteUserWord(const char *word) {
    return open ? int16_t(open->remove(wordFrom(word))) : int16_t(NoMain);
}
