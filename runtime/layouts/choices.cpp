// What value lists offer.
#include "platform/resources/resources.h"
#include "runtime/documents/valuelists.h"
#include "runtime/layouts/shown.h"
#include "runtime/records/indexlist.h"
#include "runtime/records/matches.h"

#include <algorithm>
#include <set>
#include <unordered_map>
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
    if (value.type == TextType) return value.text.text;
    return value.type == ContainerType
               ? Text()
               : Intl_XlatString(value.type, formatsOf(value.home), document.formats(), value.text.text);
}

struct Listed {
    Text value, second; // in the formats of the file that shows them
    DataType secondType = TextType;
    Bytes place; // by the list's order: an entry of the index that this follows
};

// Those of the last long list, until their records change: people enter the same field again and again.
class KnownChoices : Observer {
public:
    struct Origin {
        int document = 0, source = 0; // the file that shows them, and that of their records
        CatalogKey ordered, first, second;
        bool operator==(const Origin &) const = default;
    };

    void begin(const Origin &origin) {
        if (!(origin == m_origin)) forget();
        m_origin = origin;
    }
    const Listed *find(const IndexedText &text) const {
        const auto found = m_all.find(text.entry);
        const bool holds =
            found != m_all.end() && found->second.first == text.record && !m_outdated.contains(text.record);
        return holds ? &found->second.second : nullptr;
    }
    void keep(const IndexedText &text, const Listed &listed) {
        m_all.insert_or_assign(text.entry, std::pair(text.record, listed));
    }
    void end(size_t count) {     // so many are there now
        if (!m_outdated.empty()) // also entries that the index has no more, or not yet
            std::erase_if(m_all, [&](const auto &each) { return m_outdated.contains(each.second.first); });
        m_outdated.clear();
        if (m_all.size() > 2 * count) forget();
    }

private:
    void forget() {
        m_origin = {};
        m_all.clear();
        m_outdated.clear();
    }
    void opened(Document &) override { forget(); }
    void closing(Document &) override { forget(); }
    void changed(const std::vector<Change> &changes) override {
        if (m_all.empty()) return;
        for (const Change &change : changes) {
            if (change.kind == Change::Items || change.kind == Change::TakenBack) return forget();
            if (change.document == m_origin.source) m_outdated.insert(change.key);
        }
    }

    Origin m_origin;
    std::unordered_map<Bytes, std::pair<Bytes, Listed>> m_all; // by the index's entries: record, choice
    std::set<Bytes> m_outdated;                                // records
};

// Whether the record alone says what the field holds.
bool isData(Document &source, const Bytes &field) {
    FieldDefinition definition;
    return field.empty() ||
           (GetFieldDefinition(source, field, definition) && definition.storageKind == FieldDefinition::Data);
}

DataType typeOf(Document &source, const Bytes &field) {
    FieldDefinition definition;
    GetFieldDefinition(source, field, definition);
    return DataType(definition.dataType);
}

// What is offered for values of an index, in their order.
std::vector<Listed> listedFor(Document &document, Document &source, const ValueList &list,
                              const CatalogKey &ordered, const std::vector<IndexedText> &texts,
                              KnownChoices &known) {
    const bool bySecond = ordered == list.second;
    const DataType type = typeOf(source, ordered.field);
    std::vector<Listed> all;
    RecordCursor cursor(source, AllRecords);
    const bool keeps = texts.size() > MostListed && list.second.relationship.empty() &&
                       isData(source, list.field.field) && isData(source, list.second.field);
    if (keeps) known.begin({document.id(), source.id(), ordered, list.field, list.second});
    for (const IndexedText &text : texts) {
        if (const Listed *before = keeps ? known.find(text) : nullptr) {
            all.push_back(*before);
            continue;
        }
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
        if (keeps) known.keep(text, one);
        all.push_back(std::move(one));
    }
    if (keeps) known.end(texts.size());
    return all;
}

// Each different value once, in the order of the index. Absent: there is no index, and painting makes none.
Answer<std::vector<Listed>> storedChoices(Document &document, Document &source, const ValueList &list,
                                          const CatalogKey &ordered, size_t most) {
    const Answer<std::vector<IndexedText>> texts = indexedTexts(source, ordered.field, false, most);
    if (texts.failed() && texts.failure().code != Fail::CannotBeIndexed) return texts.failure();
    if (!texts) return {};
    static KnownChoices known;
    return listedFor(document, source, list, ordered, *texts, known);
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
    static KnownChoices known;
    for (Listed &one : listedFor(document, source, list, list.field, *texts, known))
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
        if (!source) return source.failed() ? source.failure() : failure(Fail::NoFile, list->name);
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
