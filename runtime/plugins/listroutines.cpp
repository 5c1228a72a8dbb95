// Numbers and dates, lists of names and values, the order of records, and the table of all routines.
#include "runtime/plugins/filesettings.h"
#include "runtime/plugins/host.h"

#include <cstring>

namespace plugins {
namespace {

struct Names {
    std::vector<Text> texts;
    size_t next = 0;
};
std::map<TBList, Names> lists;

TBList keep(std::vector<Text> texts) {
    static TBList last = 0; // never given twice
    lists[++last] = {std::move(texts)};
    return last;
}

template <class All> TBList keepNames(const All &all) {
    std::vector<Text> names;
    for (const auto &each : all)
        names.push_back(each.name);
    return keep(std::move(names));
}

int32_t nextOf(TBList list, char *text, int32_t size) {
    const auto found = lists.find(list);
    giveUtf8({}, text, size);
    if (found == lists.end() || found->second.next >= found->second.texts.size()) return -1;
    return give(found->second.texts[found->second.next++], text, size);
}

void closeList(TBList list) {
    lists.erase(list);
}

Answer<std::vector<Choice>> valuesOf(TBDocument number, const char *name, size_t most = SIZE_MAX) {
    Document *document = documentById(number);
    const Answer<ValueList> list = document ? valueListByName(*document, take(name)) : Answer<ValueList>();
    return list ? choicesOf(*document, list->key, 0, most) : Answer<std::vector<Choice>>();
}

void addNames(TBRoutines &all) {
    all.ValueListOpen = [](TBDocument document, const char *name) {
        const Answer<std::vector<Choice>> values = valuesOf(document, name);
        if (!values) return 0;
        std::vector<Text> texts;
        for (const Choice &choice : *values)
            texts.push_back(choice.value);
        return keep(std::move(texts));
    };
    all.ValueListClose = all.EndValueListNames = all.ScriptListClose = closeList;
    all.ValueListGetItem = all.NextValueListName = all.ScriptListNext = nextOf;
    all.ValueListRewind = [](TBList list) {
        if (const auto found = lists.find(list); found != lists.end()) found->second.next = 0;
    };
    all.ValueListToText = [](TBDocument document, const char *name, char *lines, int32_t size) {
        const Answer<std::vector<Choice>> values = valuesOf(document, name, MostListed);
        Text text;
        for (const Choice &choice : values.valueOr({}))
            text += (text.empty() ? "" : "\r") + choice.value;
        const int32_t length = give(text, lines, size);
        return values ? length : -1;
    };
    all.BeginValueListNames = [](TBDocument number) {
        Document *document = documentById(number);
        return document ? keepNames(valueLists(*document)) : 0;
    };
    all.ScriptListOpen = [](TBDocument number) {
        Document *document = documentById(number);
        return document ? keepNames(scriptNames(*document)) : 0;
    };
    all.FindValueListByName = [](TBDocument number, const char *name) {
        Document *document = documentById(number);
        return uint8_t(document && valueListByName(*document, take(name)));
    };
    all.RelatedDocumentByName = [](TBDocument number, const char *name) {
        Document *document = documentById(number);
        const Answer<Relationship> through =
            document ? relationshipByName(*document, take(name)) : Answer<Relationship>();
        const Answer<Document *> related =
            through ? relatedDocument(*document, through->key, !ReadingOnly::isOn()) : Answer<Document *>();
        return related ? (*related)->id() : 0;
    };
}

void addConventions(TBRoutines &all) {
    all.Intl_NumStrToNRec = [](const char *text, char *plain, int32_t size) {
        const NumberRec number = Intl_NumStrToNRec(take(text), SystemFormats());
        const int32_t length = giveUtf8(number.text, plain, size);
        return number.status <= NumberRec::Mixed ? length : -1;
    };
    all.Intl_NRecToNumStr = [](const char *plain, char *text, int32_t size) {
        return give(Intl_NRecToNumStr({take(plain), NumberRec::Good}, SystemFormats()), text, size);
    };
    all.Intl_DateStrToDRec = [](const char *text, TBDate *date) {
        const DateRec read = Intl_DateStrToDRec(take(text), SystemFormats());
        *date = {read.year, read.month, read.day, read.status};
    };
    all.Intl_DRecToDateStr = [](const TBDate *date, char *text, int32_t size) {
        return give(Intl_DRecToDateStr({date->month, date->day, date->year, date->status}, SystemFormats()),
                    text, size);
    };
    all.Intl_DaysToDRec = [](int32_t days, TBDate *date) {
        const DateRec made = Intl_DaysToDRec(days);
        *date = {made.year, made.month, made.day, made.status};
    };
    all.Intl_DRecToDays = [](const TBDate *date) {
        return Intl_DRecToDays({date->month, date->day, date->year, date->status});
    };
    all.Intl_TimeStrToTRec = [](const char *text, TBTime *time) {
        const TimeRec read = Intl_TimeStrToTRec(take(text), SystemFormats());
        *time = {read.hours, read.minutes, read.seconds, read.status};
    };
    all.Intl_TRecToTimeStr = [](const TBTime *time, char *text, int32_t size) {
        return give(Intl_TRecToTimeStr({time->hours, time->minutes, time->seconds, false, time->status},
                                       SystemFormats()),
                    text, size);
    };
    all.Intl_SecondsToTRec = [](int32_t seconds, TBTime *time) {
        const TimeRec made = Intl_SecondsToTRec(seconds);
        *time = {made.hours, made.minutes, made.seconds, made.status};
    };
    all.Intl_TRecToSeconds = [](const TBTime *time) {
        return Intl_TRecToSeconds({time->hours, time->minutes, time->seconds, false, time->status});
    };
    all.TextToNumber = [](const char *text, double *number) {
        return uint8_t(TextToNumber(take(text), *number, SystemFormats()));
    };
    all.NumberToText = [](const double *number, char *text, int32_t size) {
        return give(NumberToText(SystemFormats(), *number), text, size);
    };
}

int16_t changeOrder(TBDocument number, const std::function<Failure(Document &, SortOrder &)> &make) {
    Document *document = documentById(number);
    if (!document || ReadingOnly::isOn()) return TBNotOffered;
    SortOrder order = sortOrder(*document);
    if (const Failure failure = make(*document, order)) return failure.code;
    Action action;
    if (const Failure failure = setSortOrder(*document, order)) return failure.code;
    return action.commit().code;
}

void addSorting(TBRoutines &all) {
    all.SortDocument = [](TBDocument number, uint8_t unsort, uint8_t report) {
        Document *document = documentById(number);
        if (!document || ReadingOnly::isOn() || !ActiveEdit::leave()) return int16_t(TBNotOffered);
        SortOrder order = sortOrder(*document);
        Failure failure = unsort ? Failure() : checkSortOrder(*document, order);
        if (!failure) failure = unsort ? unsortRecords(*document) : sortRecords(*document, order);
        if (failure && report) questions().report(failure);
        if (DocumentWindow *window = windowOf(*document); window && !failure) {
            window->recordsChanged();
            window->goToRecord(1);
        }
        return failure.code;
    };
    all.CheckSortOrder = [](TBDocument number) {
        Document *document = documentById(number);
        if (!document) return int16_t(TBNotOffered);
        SortOrder order = sortOrder(*document);
        return checkSortOrder(*document, order).code;
    };
    all.HasSortFields = [](TBDocument number) {
        Document *document = documentById(number);
        return uint8_t(document && !sortOrder(*document).empty());
    };
    all.ClearSortOrder = [](TBDocument number) {
        return changeOrder(number, [](Document &, SortOrder &order) {
            order.clear();
            return Failure();
        });
    };
    all.GetSortField = [](TBDocument number, int16_t place, char *field, int32_t size) {
        Document *document = documentById(number);
        const SortOrder order = document ? sortOrder(*document) : SortOrder();
        giveUtf8({}, field, size);
        if (place < 1 || size_t(place) > order.size()) return -1;
        return give(fieldName(*document, order[size_t(place) - 1].field), field, size);
    };
    all.PutSortField = [](TBDocument number, const char *field, uint8_t down) {
        return changeOrder(number, [&](Document &document, SortOrder &order) {
            const Answer<CatalogKey> key = findFieldByName(document, take(field));
            if (!key) return Failure(Fail::NoField);
            std::erase_if(order, [&](const SortField &each) {
                return each.field.field == key->field && each.field.relationship == key->relationship;
            });
            if (const Failure failure = checkSortField(document, order, *key)) return failure;
            SortField by;
            by.field = *key;
            by.order = down ? SortField::Down : SortField::Up;
            order.push_back(by);
            return Failure();
        });
    };
    all.ReadStoredSettings = [](TBDocument number, uint8_t *record, int32_t size) {
        Document *document = documentById(number);
        const Bytes stored = document ? toStored(fileSettings(*document)) : Bytes();
        if (record && size > 0) memcpy(record, stored.data(), std::min(stored.size(), size_t(size)));
        return document ? int32_t(stored.size()) : -1;
    };
    all.CopyStoredSettings = [](TBDocument number) {
        return changeOrder(number, [](Document &document, SortOrder &order) {
            order = fileSortOrder(document);
            return Failure();
        });
    };
}

int16_t missing(...) {
    return TBNotOffered;
}

TBRoutines make() {
    TBRoutines all;
    // Whatever is not filled in below answers that it is not offered.
    const auto nothing = missing;
    for (size_t at = 0; at < sizeof all; at += sizeof nothing)
        memcpy(reinterpret_cast<char *>(&all) + at, &nothing, sizeof nothing);
    addMemoryRoutines(all);
    addDocumentRoutines(all);
    addRecordRoutines(all);
    addNames(all);
    addConventions(all);
    addSorting(all);
    return all;
}

} // namespace

const TBRoutines &routines() {
    static const TBRoutines all = make();
    return all;
}

} // namespace plugins
