// Value lists and relationships.
#include "runtime/documents/references.h"
#include "tools/tbmake/statements.h"

namespace maker {
namespace {

// A file beside this one, made by the same source or before.
Document &fileNamed(Place &place, const Line &line, const std::string &name) {
    return *demand(openDocument(besideFile(place, name)), line,
                   "there is no file \"" + name + "\" beside this one.");
}

} // namespace

// "value list NAME", with its values below it or "from FIELD with FIELD in FILE"
void makeValueList(Place &place, const Line &line) {
    Words words(line);
    words.take("value list");
    ValueList list;
    list.name = words.text("the value list's name");
    if (words.take("from")) return; // fields may not be there yet
    words.end();
    for (const Line &value : line.below) {
        value.isRead = true;
        list.values += (list.values.empty() ? "" : "\r") + toText(value.text);
    }
    demand(addValueList(place.document, list), line, "");
}

void completeValueList(Place &place, const Line &line) {
    Words words(line);
    words.take("value list");
    ValueList list;
    list.name = words.text("the value list's name");
    if (!words.take("from")) return;
    const std::string first = words.name("the field whose values it offers"),
                      second = words.take("with") ? words.name("the field shown beside it") : "";
    Document *holder = &place.document;
    if (words.take("in")) {
        holder = &fileNamed(place, line, words.name("the file's name"));
        list.file = demand(addFileReference(place.document, holder->path()), line, "");
    }
    words.end();
    Place there{*holder, place.folder, place.words, place.looks};
    list.field = fieldNamed(there, line, first);
    if (!second.empty()) list.second = fieldNamed(there, line, second);
    demand(addValueList(place.document, list), line, "");
}

void makeRelationship(Place &place, const Line &line) {
    Words words(line);
    words.take("relationship");
    Relationship relationship;
    relationship.name = words.text("the relationship's name");
    words.end();
    std::string mine, theirs;
    Document *related = &place.document;
    for (const Line &below : line.below) {
        Words detail(below);
        if (detail.take("match")) {
            mine = detail.name("the field of this file");
            if (!detail.take("=")) detail.mistake("write: match FIELD = RELATED FIELD");
            theirs = detail.name("the field of the related file");
        } else if (detail.take("file")) {
            related = &fileNamed(place, below, detail.name("the file's name"));
        } else if (detail.take("delete related")) {
            relationship.options |= Relationship::DeletesRelated;
        } else if (detail.take("create related")) {
            relationship.options |= Relationship::CreatesRelated;
        } else {
            detail.mistake("a relationship has: match FIELD = RELATED FIELD, file NAME, delete related, "
                           "create related.");
        }
        detail.end();
    }
    if (mine.empty()) throw Mistake(line, "which values match? Write below it: match FIELD = RELATED FIELD");
    Place there{*related, place.folder, place.words, place.looks};
    relationship.masterField = fieldNamed(place, line, mine).field;
    relationship.relatedField = fieldNamed(there, line, theirs).field;
    if (related != &place.document)
        relationship.file = demand(addFileReference(place.document, related->path()), line, "");
    demand(addRelationship(place.document, relationship), line, "");
}

} // namespace maker
