#include "runtime/commands/fieldrows.h"

#include <algorithm>

namespace commands {
namespace {

enum FieldOrder { Creation, ByName, ByType }; // else as their author arranged them

// Their keys count up.
std::vector<Bytes> asCreated(Document &document) {
    std::vector<Bytes> fields;
    FileSlot slot = document.read(), entries;
    if (!DBFindPtr(slot, at::Fields, entries)) return fields;
    for (Bytes field; DBNextKey(entries, field);)
        fields.push_back(field);
    return fields;
}

} // namespace

std::vector<Row> fieldRows(Document &document,
                           const std::function<bool(const FieldDefinition &)> &isOffered) {
    const int order = windowState(document).fieldOrder;
    const std::vector<Bytes> fields = order == Creation ? asCreated(document) : fieldsInOrder(document);

    std::vector<std::pair<int, Row>> typed;
    for (const Bytes &field : fields) {
        FieldDefinition definition;
        if (!GetFieldDefinition(document, field, definition) || definition.state == 0) continue;
        Row row{{fieldName(document, {{}, field})}, field};
        row.disabled = !isOffered(definition);
        typed.emplace_back(definition.dataType, std::move(row));
    }
    if (order == ByName)
        std::ranges::stable_sort(typed, [](const auto &a, const auto &b) {
            return IUMagString(a.second.cells[0].text, b.second.cells[0].text) < 0;
        });
    if (order == ByType) std::ranges::stable_sort(typed, {}, &std::pair<int, Row>::first);
    std::vector<Row> rows;
    for (auto &[type, row] : typed)
        rows.push_back(std::move(row));
    return rows;
}

Failure arrangeFields(Document &document, const std::vector<Bytes> &fields) {
    FileSlot slot = document.write(), order;
    bool done = DBPutPtr(slot, at::FieldOrder, order);
    uint16_t place = 0;
    for (const Bytes &field : fields) {
        ++place;
        done = done && DBPut(order, IdKey(place), field);
    }
    return failureUnless(done);
}

FileChoices::FileChoices(Document &document) : m_document(document), m_related(relationships(document)) {}

std::vector<Dialog::Choice> FileChoices::names() const {
    std::vector<Dialog::Choice> names{m_document.title()};
    for (const Relationship &relationship : m_related)
        names.emplace_back(relationship.name);
    return names;
}

Bytes FileChoices::relationship(int choice) const {
    return choice > 1 ? m_related[size_t(choice - 2)].key : Bytes();
}

int FileChoices::choiceOf(const Bytes &relationship) const {
    if (relationship.empty()) return 1;
    const auto found = std::ranges::find(m_related, relationship, &Relationship::key);
    return found == m_related.end() ? 0 : int(found - m_related.begin()) + 2;
}

Document *FileChoices::document(int choice) const {
    if (choice <= 1) return choice == 1 ? &m_document : nullptr;
    const Answer<Document *> other = relatedDocument(m_document, relationship(choice));
    if (!other)
        questions().report(other.failed() ? other.failure()
                                          : Failure(Fail::NoFile, {}, m_related[size_t(choice - 2)].name));
    return other.valueOr(nullptr);
}

} // namespace commands
