// Lists of fields for dialogs, of a file and of those related to it.
#pragma once

#include "runtime/dialogs/dialogs.h"
#include "runtime/documents/fields.h"
#include "runtime/documents/relationships.h"
#include "runtime/documents/valuelists.h"
#include "runtime/records/sorting.h"

namespace commands {
using namespace dialogs;

// One for each field, in the order that the file wants for its lists; with its key.
std::vector<Row> fieldRows(Document &document, const std::function<bool(const FieldDefinition &)> &isOffered);

// The author's own order, for files whose lists show that one. In an Action.
Failure arrangeFields(Document &document, const std::vector<Bytes> &fields);

// The dialog in which an order is put together; empty: none is wanted. False: given up.
bool askSortOrder(Document &document, records::SortOrder &order);

// A menu that tells whose fields a list shows: choice 1 is the file itself, the others its relationships.
class FileChoices {
public:
    explicit FileChoices(Document &document);
    std::vector<Dialog::Choice> names() const;
    Bytes relationship(int choice) const;          // empty: the file itself
    int choiceOf(const Bytes &relationship) const; // 0: there is no such one any more
    Document *document(int choice) const; // opened if it must; null: it was not found, and that was told

private:
    Document &m_document;
    std::vector<Relationship> m_related;
};

} // namespace commands
