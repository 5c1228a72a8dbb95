// How the words of a step become what it stores. Private to the files that read steps.
#pragma once

#include "tools/tbmake/steps.h"

namespace maker {

struct Reader;
using Read = void (*)(Reader &);

struct Further { // words that may stand behind what a step needs, in any order
    const char *words;
    uint32_t option = 0;
    Read read = nullptr;
};

struct Reader {
    Place &place;
    Words &words;
    Step &step;
    KeptSettings &kept; // of this step alone
    const std::vector<Further> &further;

    bool atEnd() const; // of a list: nothing follows, or one of the further words
    void readFurther();

    void setName(const Bytes &name); // a key or a choice
    Bytes fieldKey(const char *what);
    void takeField(); // the one that the step works in, or reads
    void takeFile();
};

// Puts what a step keeps with what its script keeps. A mistake when the script keeps another one of the kind.
void share(KeptSettings &all, const KeptSettings &own, const Line &line);

// ---- What steps need. `Read` functions, so that the table can name them.

// Records, fields and their contents
void readRecord(Reader &), readField(Reader &), readOmitted(Reader &), readOrder(Reader &),
    readRequests(Reader &), readValue(Reader &), readReplacement(Reader &), readText(Reader &),
    readContents(Reader &), readObject(Reader &);
// Files and paper
void readFile(Reader &), readImport(Reader &), readExport(Reader &), readStepPaper(Reader &);
void completeExport(Reader &); // all has been said: with all fields, where none are named
extern const std::vector<Further> ImportWords, ExportWords, CopyWords;
// Other programs
void readAddress(Reader &), readNumber(Reader &), readMessage(Reader &), readMail(Reader &),
    readCommand(Reader &);

} // namespace maker
