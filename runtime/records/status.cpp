// What formulas can ask about a file and its records. The folders above add what they know.
#include "platform/resources/resources.h"
#include "runtime/documents/valuelists.h"
#include "runtime/records/state.h"

#include <filesystem>

namespace records {
namespace {

using formulas::Call;
using Result = Answer<FieldValue>;

Result text(const Call &call, const Text &text) {
    FieldValue value{TextType, {}, 0, &call.document};
    value.text.text = text;
    return value;
}
Result number(const Call &call, double number) {
    FieldValue value{NumberType, {}, 0, &call.document};
    value.text.text = NumberToText(call.document.formats(), number);
    return value;
}
Result now(const Call &call, DataType type) {
    FieldValue value{type, {}, 0, &call.document};
    value.text.text = CurrentDateTimeText(type, call.document.formats());
    return value;
}

double fileSize(Document &document) {
    std::error_code error;
    const auto size = std::filesystem::file_size(document.path(), error);
    return error ? 0 : double(size);
}

double countOf(Document &document, const Bytes &list) {
    return RecordCursor(document, list).count();
}

double recordNumber(const Call &call) {
    const RecordCursor *cursor = cursorOf(call.values);
    return cursor ? cursor->number() : 0;
}

double recordId(const Call &call) {
    const RecordCursor *cursor = cursorOf(call.values);
    return cursor && !cursor->record().empty() ? NumberKeyToReal(cursor->record()) : 0;
}

void addStatus() {
    formulas::setStatus(1, [](const Call &call) { return text(call, resources::GetIndString(18, 9)); });
    formulas::setStatus(2, [](const Call &call) { return now(call, DateType); });
    formulas::setStatus(5, [](const Call &call) { return text(call, call.document.title()); });
    formulas::setStatus(6, [](const Call &call) { return number(call, fileSize(call.document)); });
    formulas::setStatus(
        7, [](const Call &call) { return number(call, countOf(call.document, shownList(call.document))); });
    formulas::setStatus(8, [](const Call &call) { return text(call, call.document.userName()); });
    formulas::setStatus(15, [](const Call &call) { return number(call, 0); }); // of this machine, not shared
    formulas::setStatus(17, [](const Call &call) { return number(call, 2); });
    formulas::setStatus(20,
                        [](const Call &call) { return number(call, countOf(call.document, AllRecords)); });
    formulas::setStatus(21, [](const Call &call) { return number(call, recordNumber(call)); });
    formulas::setStatus(23, [](const Call &call) {
        return number(call, hasCriteria(call.document) ? countOf(call.document, RequestList) : 0);
    });
    formulas::setStatus(28, [](const Call &call) { return number(call, double(sortState(call.document))); });
    formulas::setStatus(30, [](const Call &call) { return now(call, TimeType); });
    formulas::setStatus(31, [](const Call &call) { return number(call, 1); });
    formulas::setStatus(32, [](const Call &call) { return text(call, call.document.userName()); });
    formulas::setStatus(36, [](const Call &call) { return number(call, recordId(call)); });
}

// ---- What open files consist of

Text firstLine(const FieldValue &argument) {
    size_t at = 0;
    Text line;
    GetTextLine(argument.text.text, 1, at, line);
    return line;
}

Text joined(const std::vector<Text> &lines) {
    Text all;
    for (const Text &line : lines)
        all += (all.empty() ? "" : "\r") + line;
    return all;
}

// Describes the open file that the first argument names; nothing for one that is not open.
template <class Describe> formulas::Function ofFile(Describe describe) {
    return [describe](const Call &call) -> Result {
        const Text title = firstLine(call.arguments[0]);
        for (Document *document : openDocuments()) {
            if (!EqualString(document->title(), title)) continue;
            return text(
                call, describe(*document, call.arguments.size() > 1 ? firstLine(call.arguments[1]) : Text()));
        }
        return text(call, {});
    };
}

Text valueListNames(Document &document, const Text &) {
    std::vector<Text> names;
    for (const ValueList &list : valueLists(document))
        names.push_back(list.name);
    return joined(names);
}

Text relationshipNames(Document &document, const Text &) {
    std::vector<Text> names;
    for (const Relationship &relationship : relationships(document))
        names.push_back(relationship.name);
    return joined(names);
}

Text describeRelationship(Document &document, const Text &name) {
    const Answer<Relationship> found = relationshipByName(document, name);
    if (!found) return {};
    const Answer<Document *> related = relatedDocument(document, found->key, false);
    Text options;
    const std::pair<int, const char *> names[] = {{Relationship::DeletesRelated, "Delete"},
                                                  {Relationship::CreatesRelated, "Create"},
                                                  {Relationship::Sorted, "Sorted"}};
    for (const auto &[option, word] : names) {
        if (found->options & option) options += (options.empty() ? "" : " ") + Text(word);
    }
    return relatedTitle(document, found->key) + "\r" + fieldName(document, {{}, found->masterField}) + "\r" +
           (related ? fieldName(**related, {{}, found->relatedField}) : resources::GetIndString(4, 15)) +
           "\r" + options;
}

Text describeField(Document &document, const Text &name) {
    const char *const storage[] = {"", "Standard ", "StoredCalc ", "Summary ", "UnstoredCalc ", "Global "};
    const char *const types[] = {"", "Text ", "Number ", "Date ", "Time ", "Container "};
    const Answer<CatalogKey> key = findFieldByName(document, name);
    const Answer<FieldRef> field = key ? resolveField(document, *key) : Answer<FieldRef>();
    if (!field) return {};
    const FieldDefinition &definition = field->definition;
    if (definition.storageKind >= std::size(storage) || definition.dataType >= std::size(types)) return {};
    return Text(storage[definition.storageKind]) + types[definition.dataType] +
           (definition.indexFlags & 1 ? "Indexed " : "Unindexed ") +
           std::to_string(definition.options & Repeating ? definition.repetitions : 1);
}

void addDescriptions() {
    formulas::setFunction(125, [](const Call &call) {
        std::vector<Text> titles;
        for (Document *document : openDocuments())
            titles.push_back(document->title());
        return text(call, joined(titles));
    });
    formulas::setFunction(128, ofFile(valueListNames));
    formulas::setFunction(131, ofFile(relationshipNames));
    formulas::setFunction(132, ofFile(describeRelationship));
    formulas::setFunction(133, ofFile(describeField));
}

} // namespace

void addFormulaFunctions() {
    addStatus();
    addDescriptions();
}

} // namespace records
