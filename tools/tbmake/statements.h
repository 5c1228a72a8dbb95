// What a source can say. Each statement is told in one or more steps, since fields may name fields further
// below.
#pragma once

#include "runtime/records/records.h"
#include "tools/tbmake/source.h"

#include <map>

namespace maker {
using namespace records;

constexpr std::string_view MenuLine = "-"; // the name of scripts and layouts that are lines in their menus

struct Place { // where the statement's result goes
    Document &document;
    std::string folder;                                    // of the source
    const std::map<std::string, std::vector<Text>> &words; // lists of words, for records made by rule
    const std::map<std::string, std::string> &looks;       // of objects, by name
    FileSlot replaced = {};                                // the file that was there before, if any
};

// Fails with the line that is to blame.
void demand(const Failure &failure, const Line &line);
template <class T> T demand(Answer<T> answer, const Line &line, const std::string &missing) {
    if (answer.failed()) demand(answer.failure(), line);
    if (!answer) throw Mistake(line, missing);
    return std::move(*answer);
}
CatalogKey fieldNamed(Place &place, const Line &line, const std::string &name); // also "Cliente::Nome"
std::string besideFile(const Place &place, const std::string &name);            // a path
// What the next words name: the keys.
Bytes valueListNamed(Place &place, Words &words);
Bytes relationshipNamed(Place &place, Words &words);
formulas::Formula compiled(Place &place, Words &words); // the rest of the line

// Writes what the statements below read.
void describeField(Document &document, const Bytes &field, std::string &out);
void describeValueList(Document &document, const ValueList &list, std::string &out);
void describeRelationship(Document &document, const Relationship &relationship, std::string &out);
void describeRecords(Document &document, std::string &out);

void makeField(Place &place, const Line &line);     // its name and type
void completeField(Place &place, const Line &line); // what may name other fields

void makeValueList(Place &place, const Line &line);
void completeValueList(Place &place, const Line &line);
void makeRelationship(Place &place, const Line &line);

void makeScript(Place &place, const Line &line);
void completeScript(Place &place, const Line &line);
void makeStart(Place &place, const Line &line); // what a file shows when it opens
void makeEnd(Place &place, const Line &line);   // and does before it closes
void makeGroup(Place &place, const Line &line);
void completeGroup(Place &place, const Line &line); // when all groups are there
void makePassword(Place &place, const Line &line);
void makeLayout(Place &place, const Line &line);
void completeLayout(Place &place, const Line &line);
Rect16 readMargins(Words &words);
void makePaper(Place &place, const Line &line); // how the file is printed
// A picture file beside the source. Drawings (SVG) become pictures of dots, fine enough for paper.
Bytes readPicture(Place &place, const Line &line, const std::string &name);

void makeGlobals(Place &place, const Line &line); // values of global fields
void makeRecord(Place &place, const Line &line);
void makeRecords(Place &place, const Line &line); // by rule
void makeTable(Place &place, const Line &line);

} // namespace maker
