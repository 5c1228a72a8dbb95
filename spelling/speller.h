// The open dictionaries, and the rules for words of the user dictionary.
#pragma once

#include "platform/proofing/proofing.h"

struct Speller {
    std::unique_ptr<Proofing> proofing;
    QStringList addOnWords;
    bool userOpen = false;
    bool userReadOnly = false;
    QString userPath;
    QStringList userWords;
    bool saveAtOnce = true; // else save() writes userWords

    // 0 or an error code.
    int add(const QString &word);
    int remove(const QString &word);

    void setUserWords(const QStringList &words);
    // With those that another program has added to the file since they were `before`.
    bool save(const QStringList &before);

private:
    QStringList wordsInFile() const; // another program may have added some since
};

// Null while no dictionary is open.
Speller *speller();
