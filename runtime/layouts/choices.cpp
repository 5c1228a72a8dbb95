// What value lists offer.
#include "platform/resources/resources.h"
#include "runtime/documents/missing.h"
#include "runtime/documents/valuelists.h"
#include "runtime/layouts/shown.h"
#include "runtime/records/indexlist.h"
#include "runtime/records/matches.h"

#include <algorithm>
#include <unordered_set>

namespace layouts {
using namespace resources;
namespace {

constexpr int ListTexts = 11, OtherText = 12, EditText = 26;

Failure failure(int code, const Text &about) {
    return {int16_t(code), {}, about};
}

// People may have chosen the computer's formats for what they see.
Text seen(const Document &document, DataType type, const Text &text) {
    const IntlFormats &stored = document.formats(), &chosen = document.formatsInUse();
    return &stored == &chosen ? text : Intl_XlatString(type, stored, chosen, text);
}

std::vector<Choice> typedChoices(const Document &document, const Text &values, size_t most, DataType type) {
    std::vector<Choice> choices;
    Text line;
    for (size_t at = 0; choices.size() < most && GetTextLine(values, 1, at, line);)
        choices.push_back({line, seen(document, type, line), line == "-" ? Choice::Line : Choice::Value});
    return choices;
}

Text inFormatsOf(Document &document, const FieldValue &value) {
    if (value.type == TextType) return Text(visible(value.text.text));
    return value.type == ContainerType
               ? Text()
               : Intl_XlatString(value.type, formatsOf(value.home), document.formats(), value.text.text);
}

struct Listed {
    Text value, second; // in the formats of the file that shows them
    DataType secondType = TextType;
    Bytes place; // by the list's order: an entry of the index that this follows
};

DataType typeOf(Document &source, const Bytes &field) {
    FieldDefinition definition;
    GetFieldDefinition(source, field, definition);
    return DataType(definition.dataType);
}

// What is offered for values of an index, in their order.
std::vector<Listed> listedFor(Document &document, Document &source, const ValueList &list,
                              const CatalogKey &ordered, const std::vector<IndexedText> &texts) {
    const bool bySecond = ordered == list.second;
    const DataType type = typeOf(source, ordered.field);
    std::vector<Listed> all;
    RecordCursor cursor(source, AllRecords);
    for (const IndexedText &text : texts) {
        cursor.place(text.record);
        int repetition = 1;
        const FieldValue value{type, {textOf(source, ordered.field, text, &repetition), {}, {}}, 0, &source};
        if (value.isEmpty()) continue;
        Listed one{inFormatsOf(document, value), {}, type, text.entry};
        if (!list.second.field.empty()) {
            CatalogKey beside = bySecond ? list.field : list.second;
            beside.repetition = repetition;
            const Answer<FieldValue> other = getValue(cursor, beside);
            one.second = other ? inFormatsOf(document, *other) : Text();
            if (bySecond) {
                std::swap(one.value, one.second);
            } else {
                one.secondType = other ? other->type : TextType;
                one.place = other ? indexEntry(*other, other->type) : Bytes();
            }
        }
        all.push_back(std::move(one));
    }
    return all;
}

// Each different value once, in the order of the index. Absent: there is no index, and painting makes none.
Answer<std::vector<Listed>> storedChoices(Document &document, Document &source, const ValueList &list,
                                          const CatalogKey &ordered, size_t most) {
    const Answer<std::vector<IndexedText>> texts = indexedTexts(source, ordered.field, false, most);
    if (texts.failed() && texts.failure().code != Fail::CannotBeIndexed) return texts.failure();
    if (!texts) return {};
    return listedFor(document, source, list, ordered, *texts);
}

// In the order of second values stands one record for each of these: other values join it that have the same
// second one, or none.
Answer<std::vector<Listed>> withOthers(Document &document, Document &source, const ValueList &list,
                                       std::vector<Listed> all, size_t most) {
    Answer<std::vector<IndexedText>> texts = indexedTexts(source, list.field.field, false, most);
    if (texts.failed() && texts.failure().code == Fail::CannotBeIndexed) return all;
    if (texts.failed()) return texts.failure();
    if (!texts) return {};
    const DataType type = typeOf(source, list.field.field);
    std::unordered_set<Bytes> present;
    for (const Listed &one : all) {
        size_t at = 0;
        for (FieldValue line{type, {}, 0, &document}; GetTextLine(one.value, 1, at, line.text.text);)
            present.insert(indexEntry(line, type));
    }
    std::erase_if(*texts, [&](const IndexedText &text) { return present.contains(text.entry); });
    texts->resize(std::min(texts->size(), most - std::min(most, all.size())));
    for (Listed &one : listedFor(document, source, list, list.field, *texts))
        all.push_back(std::move(one));
    std::ranges::stable_sort(all, {}, [](const Listed &one) {
        return std::string_view(one.place).substr(std::min<size_t>(1, one.place.size()));
    });
    return all;
}

} // namespace

Text whyNoChoices(const Failure &failure) {
    constexpr int MissingTexts = 4;
    for (const auto &[code, text] : {std::pair(100, 15), {102, 16}, {3154, 20}, {3153, 21}})
        if (failure.code == code) return GetIndString(MissingTexts, text);
    return {};
}

Answer<std::vector<Choice>> choicesOf(Document &document, const Bytes &key, uint16_t options, size_t most,
                                      DataType type) {
    const Answer<ValueList> list = valueList(document, key);
    if (!list) return list.failed() ? list.failure() : failure(Fail::NoValueList, {});
    std::vector<Choice> choices;
    if (!list->isFromField()) {
        choices = typedChoices(document, list->values, most, type);
    } else {
        const Answer<Document *> source = sourceOf(document, *list);
        const bool mayCome = Quiet::isOn() && !isMissing(document, list->file); // painting opens none
        if (!source)
            return source.failed() ? source.failure()
                                   : failure(mayCome ? Fail::CannotBeIndexed : Fail::NoFile, list->name);
        FieldDefinition definition;
        if (!GetFieldDefinition(**source, list->field.field, definition))
            return failure(Fail::NoField, list->name);
        if (definition.state == NoAccess) return Failure(Fail::FieldHidden, list->field);
        Answer<std::vector<Listed>> stored;
        if (!list->second.field.empty())
            stored = storedChoices(document, **source, *list, list->second, most);
        if (stored)
            stored = withOthers(document, **source, *list, std::move(*stored), most);
        else
            stored = storedChoices(document, **source, *list, list->field, most);
        if (!stored) return stored.failed() ? stored.failure() : failure(Fail::CannotBeIndexed, list->name);
        for (const Listed &one : *stored) {
            Text shown = seen(document, type, one.value);
            if (!list->second.field.empty()) shown += "  " + seen(document, one.secondType, one.second);
            choices.push_back({one.value, std::move(shown)});
        }
    }
    const Text other = GetIndString(ListTexts, OtherText), edit = GetIndString(ListTexts, EditText);
    if (options & OfferOther) choices.push_back({other, other, Choice::Other});
    if (options & OfferEdit && !list->isFromField()) choices.push_back({edit, edit, Choice::Edit});
    return choices;
}

} // namespace layouts
