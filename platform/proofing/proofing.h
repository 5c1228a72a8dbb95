// Finds misspelled words in a text and suggests others, by Hunspell.
//
// A main dictionary is a small settings file (".mpr") that names an affix and a word file:
//
//     [Dizionario]
//     Affissi=it_IT.aff
//     Parole=it_IT.dic
//
// Names without a folder are looked for beside it, then among the system's Hunspell dictionaries.
#pragma once

#include <QSet>
#include <QString>
#include <QStringList>
#include <memory>
#include <optional>

class Hunspell;

class Proofing {
public:
    struct Finding {
        qsizetype start = 0, length = 0; // length 0: no misspelled word
        long passed = 0;                 // known words before it
    };

    // Nothing when the main dictionary, or a file that it names, cannot be read.
    static std::unique_ptr<Proofing> open(const QString &mainDictionary);
    ~Proofing();

    // The first unknown word. Letters make a word, with apostrophes and hyphens between them: of "dell'acqau"
    // only "acqau" is found, while "perche'" and "dov'e'", whose last apostrophe stands for an accent, are
    // found whole. Web and mail addresses, and letters that stand at a digit as in "A4" and in codes, are
    // passed over.
    Finding find(const QString &text) const;

    // Whether find() would pass over the whole text.
    bool knows(const QString &word) const { return find(word).length == 0; }

    // Likely words first; never the word itself.
    QStringList suggestions(const QString &word) const;

    // Words beside those of the main dictionary, also for suggestions. What was learnt before is forgotten.
    void learnOnly(const QStringList &words);
    void learn(const QString &word);

    // Exactly these words, with plain apostrophes, are passed over too, but never suggested.
    QSet<QString> ignored;

private:
    Proofing() = default;
    bool load();
    bool accepts(const QString &word) const;
    bool isElision(const QString &part) const;
    bool lacksAccent(const QString &word) const;
    QStringList accented(const QString &word) const; // the known words that it is with an accent at its end
    Finding findInWord(const QString &word, bool accented) const;

    std::string affixFile_, wordFile_;
    std::unique_ptr<Hunspell> hunspell_;
    QSet<QString> elisions_; // "l'", "dell'": what may stand before a word
    bool hasLearnt_ = false;
};

// Curly apostrophes made straight, as all dictionaries have them.
QString plainApostrophes(QString text);

// Personal dictionaries (".upr") hold one word a line, in UTF-8.
enum class WordFile { Good, Unreadable, Damaged };
WordFile readWords(const QString &path, QStringList &words);
bool writeWords(const QString &path, const QStringList &words); // on failure the file is as it was
