// What formulas can ask about open files that the files themselves can tell.
#include "runtime/formulas/files.h"

#include "platform/resources/resources.h"

#include <QSysInfo>
#include <filesystem>

namespace formulas {
namespace {

SharedFiles::Use useOf(const Document &document) {
    return sharedFiles() ? sharedFiles()->use(document) : SharedFiles::Use();
}

template <DataType type> Answer<FieldValue> now(const Call &call) {
    FieldValue value = textResult(call, CurrentDateTimeText(type, call.document.formats()));
    value.type = type;
    return value;
}

Answer<FieldValue> fileSize(const Call &call) {
    if (isOnHost(call.document)) return numberResult(call, useOf(call.document).size);
    std::error_code error;
    const uintmax_t size = std::filesystem::file_size(call.document.path(), error);
    return numberResult(call, error ? 0 : double(size));
}

Answer<FieldValue> users(const Call &call) {
    return numberResult(call, useOf(call.document).users);
}

Answer<FieldValue> hostUser(const Call &call) {
    const Text host = useOf(call.document).host;
    return textResult(call, host.empty() ? call.document.userName() : host);
}

// Alone, shared by this program, of another one.
Answer<FieldValue> sharing(const Call &call) {
    return numberResult(call, isOnHost(call.document) ? 2 : useOf(call.document).isShared ? 1 : 0);
}

template <int number> Answer<FieldValue> always(const Call &call) {
    return numberResult(call, number);
}

Answer<FieldValue> languageName(const Call &call) {
    constexpr int languages = 10046;
    const Text items =
        resources::GetIndString(languages, 1); // one for each language, behind that for all others
    const size_t place = size_t(SystemFormats().language) + 1;
    return textResult(call, resources::GetIndString(languages, place < items.size() ? items[place] : 0));
}

Answer<FieldValue> systemVersion(const Call &call) {
    const QStringList parts = QSysInfo::kernelVersion().split('.');
    return textResult(call, toText(parts.value(0)) + call.document.formats().decimalSeparator +
                                toText(parts.value(1)));
}

Answer<FieldValue> programVersion(const Call &call) {
    constexpr int programTexts = 18, version = 9;
    return textResult(call, resources::GetIndString(programTexts, version));
}

Answer<FieldValue> fileNames(const Call &call) {
    return linesResult(call, openDocuments(), [](const Document *document) { return document->title(); });
}

// Of the whole file: layouts are known to a higher folder.
Answer<FieldValue> fieldNames(const Call &call) {
    Document *file = fileOf(call);
    if (!file || !call.arguments[1].isEmpty()) return textResult(call, {});
    return linesResult(call, fieldsInOrder(*file),
                       [&](const Bytes &field) { return fieldName(*file, {{}, field}); });
}

Answer<FieldValue> valueListNames(const Call &call) {
    Document *file = fileOf(call);
    return file ? linesResult(call, valueLists(*file), [](const ValueList &list) { return list.name; })
                : textResult(call, {});
}

// Of a list typed by its author; the values of a field are known to a higher folder.
Answer<FieldValue> valueListItems(const Call &call) {
    Document *file = fileOf(call);
    return textResult(call, file ? valueListByName(*file, lineOf(call, 1)).valueOr({}).values : Text());
}

Answer<FieldValue> relationshipNames(const Call &call) {
    Document *file = fileOf(call);
    return file ? linesResult(call, relationships(*file), [](const Relationship &r) { return r.name; })
                : textResult(call, {});
}

Answer<FieldValue> relationshipInfo(const Call &call) {
    Document *file = fileOf(call);
    const Answer<Relationship> found =
        file ? relationshipByName(*file, lineOf(call, 1)) : Answer<Relationship>();
    if (!found) return textResult(call, {});
    Document *related = relatedDocument(*file, found->key, false).valueOr(nullptr);
    Text options;
    constexpr std::pair<int, const char *> names[] = {{Relationship::DeletesRelated, "Delete"},
                                                      {Relationship::CreatesRelated, "Create"},
                                                      {Relationship::Sorted, "Sorted"}};
    for (const auto &[option, name] : names)
        if (found->options & option) options += (options.empty() ? "" : " ") + Text(name);
    return textResult(
        call,
        relatedTitle(*file, found->key) + '\r' + fieldName(*file, {{}, found->masterField}) + '\r' +
            (related ? fieldName(*related, {{}, found->relatedField}) : resources::GetIndString(4, 15)) +
            '\r' + options);
}

Answer<FieldValue> fieldInfo(const Call &call) {
    static const char *const kinds[] = {"",         "Standard ",     "StoredCalc ",
                                        "Summary ", "UnstoredCalc ", "Global "};
    static const char *const types[] = {"", "Text ", "Number ", "Date ", "Time ", "Container "};
    Document *file = fileOf(call);
    const Answer<CatalogKey> key = file ? findFieldByName(*file, lineOf(call, 1)) : Answer<CatalogKey>();
    const Answer<FieldRef> field = key ? resolveField(*file, *key) : Answer<FieldRef>();
    if (!field || field->definition.storageKind >= std::size(kinds) ||
        field->definition.dataType >= std::size(types))
        return textResult(call, {});
    const FieldDefinition &is = field->definition;
    return textResult(call, Text(kinds[is.storageKind]) + types[is.dataType] +
                                (is.indexFlags & 1 ? "Indexed " : "Unindexed ") +
                                std::to_string(is.options & Repeating ? is.repetitions : 1));
}

} // namespace

FieldValue textResult(const Call &call, const Text &text) {
    return {TextType, {text, {}, {}}, 0, &call.document};
}

FieldValue numberResult(const Call &call, double number) {
    return {NumberType, {NumberToText(call.document.formats(), number), {}, {}}, 0, &call.document};
}

Text lineOf(const Call &call, size_t argument) {
    size_t position = 0;
    Text line;
    GetTextLine(call.arguments[argument].text.text, 1, position, line);
    return line;
}

Document *fileOf(const Call &call) {
    const Text title = lineOf(call, 0);
    const auto folder = [](const Document &document) {
        return std::filesystem::path(document.path()).parent_path();
    };
    Document *found = nullptr;
    int nearest = 0;
    for (Document *document : openDocuments()) {
        if (!EqualString(document->title(), title)) continue;
        const int near = document == &call.document ? 3 : folder(*document) == folder(call.document) ? 2 : 1;
        if (near > nearest) found = document, nearest = near;
    }
    return found;
}

std::map<int, Function> fileFunctions() {
    const auto userName = [](const Call &call) { return textResult(call, call.document.userName()); };
    return {
        {keyOf(Tells::ProgramVersion), programVersion},
        {keyOf(Tells::Today), now<DateType>},
        {keyOf(Tells::FileName), [](const Call &call) { return textResult(call, call.document.title()); }},
        {keyOf(Tells::FileSize), fileSize},
        {keyOf(Tells::HostName), hostUser},
        {keyOf(Tells::Language), languageName},
        {keyOf(Tells::Sharing), sharing},
        {keyOf(Tells::Platform), always<2>},
        {keyOf(Tells::SystemVersion), systemVersion},
        {keyOf(Tells::Time), now<TimeType>},
        {keyOf(Tells::UserCount), users},
        {keyOf(Tells::UserName), userName},
        {keyOf(Tells::Groups), [](const Call &call) { return textResult(call, groupNames(call.document)); }},
        {keyOf(Asks::FileNames), fileNames},
        {keyOf(Asks::FieldNames), fieldNames},
        {keyOf(Asks::ValueListNames), valueListNames},
        {keyOf(Asks::ValueListItems), valueListItems},
        {keyOf(Asks::RelationshipNames), relationshipNames},
        {keyOf(Asks::RelationshipInfo), relationshipInfo},
        {keyOf(Asks::FieldInfo), fieldInfo},
    };
}

} // namespace formulas
