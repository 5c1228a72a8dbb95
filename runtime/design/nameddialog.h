// A dialog over the relationships, or the value lists, of a file: make, change, copy and delete them.
#pragma once

#include "runtime/commands/commands.h"

namespace design {
using namespace commands;

struct NamedThings {
    int dialog = 0;
    ItemStore store = ItemStore::ValueLists;
    std::vector<dialogs::List::Column> columns = {};
    std::function<std::vector<dialogs::Row>()> rows = {};
    // Asks for a new one with an empty key, else changes that one. False: given up.
    std::function<bool(const Bytes &key)> edit = {};
    std::function<Failure(const Bytes &key)> duplicate = {}; // in an Action
};
void defineNamed(Document &document, const NamedThings &things);

// For a dialog that offers them. Without any the person is told where they are defined.
std::vector<Relationship> relationshipsToOffer(Document &document);

// A use more of the file that a definition names, for a copy of it; in an Action.
Answer<Bytes> sameFile(Document &document, const Bytes &reference);

// What else follows from a changed definition, in the same action.
Failure settle(Document &document);

// Files that a definition can name: this one, those known by its relationships, and any other.
class HomeFiles {
public:
    HomeFiles(Document &document, const Bytes &reference); // of the file chosen first; empty: this one
    Document *first() const;                               // that file; null: it is missing, or not open
    std::vector<dialogs::Dialog::Choice> names() const;
    int choice() const { return m_choice; }
    bool choose(int choice); // asks for another file, for the last one. False: as before
    Document *document() const;
    Answer<Bytes> reference() const; // with one use of it counted; in an Action

private:
    Document &m_document;
    std::vector<std::string> m_paths; // the first one is this file's
    std::vector<Bytes> m_references;  // of those that definitions name already, in the same order
    int m_choice = 1, m_first = 1;    // 0: it is missing, and this one is chosen
};

} // namespace design
