// What formulas can ask about open files that the files themselves can tell.
#include "runtime/formulas/files.h"

#include "platform/resources/resources.h"
#include "runtime/formulas/code.h"

#include <QSysInfo>
#include <filesystem>

namespace formulas {
namespace {

FieldValue text(const Text &text) {
    FieldValue value;
    value.text.text = text;
    return value;
}

FieldValue number(double number, DataType type = NumberType) {
    FieldValue value = text(type == NumberType ? NumberToText(SystemFormats(), number)
                                               : Intl_IntToStr(type, int32_t(number), SystemFormats()));
    value.type = type;
    return value;
}

template <DataType type> Answer<FieldValue> now(const Call &) {
    return number(SecondsToTypedValue(type, GetDateTime()), type);
}

Answer<FieldValue> fileSize(const Call &call) {
    std::error_code error;
    const uintmax_t size = std::filesystem::file_size(call.document.path(), error);
    return number(error ? 0 : double(size));
}

Answer<FieldValue> languageName(const Call &) {
    constexpr int languages = 10046;
    const Text items =
        resources::GetIndString(languages, 1); // one for each language, behind that for all others
    const size_t place = size_t(SystemFormats().language) + 1;
    return text(resources::GetIndString(languages, place < items.size() ? items[place] : 0));
}

Answer<FieldValue> systemVersion(const Call &call) {
    const QStringList parts = QSysInfo::kernelVersion().split('.');
    return text(toText(parts.value(0)) + call.document.formats().decimalSeparator + toText(parts.value(1)));
}

Answer<FieldValue> programVersion(const Call &) {
    constexpr int programTexts = 18, version = 9;
    return text(resources::GetIndString(programTexts, version));
}

// Functions that name a file answer nothing when it is not open.
Document *fileOf(const Call &call) {
    size_t position = 0;
    Text title;
    GetTextLine(call.arguments[0].text.text, 1, position, title);
    for (Document *document : openDocuments())
        if (EqualString(document->title(), title)) return document;
    return nullptr;
}

// One line for each.
template <class List, class Name> FieldValue lines(const List &list, const Name &name) {
    Text all;
    for (const auto &item : list)
        all += (&item == &*list.begin() ? "" : "\r") + name(item);
    return text(all);
}

Answer<FieldValue> fileNames(const Call &) {
    return lines(openDocuments(), [](const Document *document) { return document->title(); });
}

// Of the whole file: layouts are known to a higher folder.
Answer<FieldValue> fieldNames(const Call &call) {
    Document *file = fileOf(call);
    if (!file || !call.arguments[1].isEmpty()) return text({});
    return lines(fieldsInOrder(*file), [&](const Bytes &field) { return fieldName(*file, {{}, field}); });
}

Answer<FieldValue> valueListNames(const Call &call) {
    Document *file = fileOf(call);
    return file ? lines(valueLists(*file), [](const ValueList &list) { return list.name; }) : text({});
}

// Of a list typed by its author; the values of a field are known to a higher folder.
Answer<FieldValue> valueListItems(const Call &call) {
    Document *file = fileOf(call);
    return text(file ? valueListByName(*file, call.arguments[1].text.text).valueOr({}).values : Text());
}

Answer<FieldValue> relationshipNames(const Call &call) {
    Document *file = fileOf(call);
    return file ? lines(relationships(*file), [](const Relationship &r) { return r.name; }) : text({});
}

Answer<FieldValue> relationshipInfo(const Call &call) {
    Document *file = fileOf(call);
    const Answer<Relationship> found =
        file ? relationshipByName(*file, call.arguments[1].text.text) : Answer<Relationship>();
    if (!found) return text({});
    Document *related = relatedDocument(*file, found->key, false).valueOr(nullptr);
    Text options;
    constexpr std::pair<int, const char *> names[] = {{Relationship::DeletesRelated, "Delete"},
                                                      {Relationship::CreatesRelated, "Create"},
                                                      {Relationship::Sorted, "Sorted"}};
    for (const auto &[option, name] : names)
        if (found->options & option) options += (options.empty() ? "" : " ") + Text(name);
    return text(relatedTitle(*file, found->key) + '\r' + fieldName(*file, {{}, found->masterField}) + '\r' +
                (related ? fieldName(*related, {{}, found->relatedField}) : resources::GetIndString(4, 15)) +
                '\r' + options);
}

Answer<FieldValue> fieldInfo(const Call &call) {
    static const char *const kinds[] = {"",         "Standard ",     "StoredCalc ",
                                        "Summary ", "UnstoredCalc ", "Global "};
    static const char *const types[] = {"", "Text ", "Number ", "Date ", "Time ", "Container "};
    Document *file = fileOf(call);
    const Answer<CatalogKey> key =
        file ? findFieldByName(*file, call.arguments[1].text.text) : Answer<CatalogKey>();
    const Answer<FieldRef> field = key ? resolveField(*file, *key) : Answer<FieldRef>();
    if (!field || field->definition.storageKind >= std::size(kinds) ||
        field->definition.dataType >= std::size(types))
        return text({});
    const FieldDefinition &is = field->definition;
    return text(Text(kinds[is.storageKind]) + types[is.dataType] +
                (is.indexFlags ? "Indexed " : "Unindexed ") +
                std::to_string(is.options & Repeating ? is.repetitions : 1));
}

} // namespace

std::map<int, Function> fileFunctions() {
    const auto userName = [](const Call &call) { return text(call.document.userName()); };
    return {
        {-1, programVersion},
        {-2, now<DateType>},
        {-5, [](const Call &call) { return text(call.document.title()); }},
        {-6, fileSize},
        {-8, userName}, // of the machine that has the file
        {-9, languageName},
        {-17, [](const Call &) { return number(2); }},
        {-29, systemVersion},
        {-30, now<TimeType>},
        {-31, [](const Call &) { return number(1); }}, // users of the file
        {-32, userName},
        {FileNames, fileNames},
        {FieldNames, fieldNames},
        {ValueListNames, valueListNames},
        {ValueListItemsOf, valueListItems},
        {RelationshipNames, relationshipNames},
        {RelationshipInfo, relationshipInfo},
        {FieldInfo, fieldInfo},
    };
}

} // namespace formulas
