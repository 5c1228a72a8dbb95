#include "runtime/commands/recordtext.h"

#include "runtime/layouts/taborder.h"

#include <algorithm>

namespace commands {
namespace {

constexpr char BetweenRecords = '\r', BetweenFields = '\t', ReturnInField = '\v', BetweenRepetitions = '\x1D';
constexpr int CopyTitle = 4216;

// Of the tab order; fields that cannot be entered follow.
std::vector<int> columnsOf(const Layout &layout) {
    std::vector<int> columns;
    const auto add = [&](int object) {
        if (layout.objects[size_t(object)].kind == LayoutObject::Field &&
            std::ranges::find(columns, object) == columns.end())
            columns.push_back(object);
    };
    for (const TabPlace &place : wholeTabOrder(layout))
        add(place.object);
    for (size_t i = 0; i < layout.objects.size(); ++i)
        add(int(i));
    return columns;
}

Answer<Text> cell(const RecordCursor &record, const LaidObject &object, CatalogKey field, Document &shownIn) {
    Text all;
    if (object.dataType == ContainerType) return all;
    for (int repetition = 1; repetition <= std::max<int>(1, std::abs(object.repetitions)); ++repetition) {
        field.repetition = repetition;
        const Answer<FieldValue> value = getValue(record, field);
        if (value.failed() && value.failure().code != Fail::NoRecord &&
            value.failure().code != Fail::FieldHidden)
            return value.failure();
        Text text = value ? show(*value, object.data.field, &shownIn, 1).text.text : Text();
        std::ranges::replace(text, BetweenRecords, ReturnInField);
        std::ranges::replace(text, BetweenFields, ' ');
        if (repetition > 1) all += BetweenRepetitions;
        all += text;
    }
    return all;
}

// One line, and more where a portal shows several records.
Failure addRecord(Text &all, const Layout &layout, const std::vector<int> &columns,
                  const RecordCursor &record) {
    Document &document = *record.document();
    const auto isRow = [&](const LaidObject &object) { return object.portal >= 0 && !record.isRequest(); };
    int lines = 1;
    for (const int column : columns) {
        const LaidObject &object = layout.objects[size_t(column)];
        if (!isRow(object)) continue;
        if (const Answer<RecordCursor> related = RecordCursor::related(record, object.relationship))
            lines = std::max(lines, related->count());
    }
    for (int line = 1; line <= lines; ++line) {
        if (line > 1) all += BetweenRecords;
        for (size_t i = 0; i < columns.size(); ++i) {
            if (i > 0) all += BetweenFields;
            const LaidObject &object = layout.objects[size_t(columns[i])];
            Answer<Text> text;
            if (isRow(object)) {
                const Answer<RecordCursor> related = RecordCursor::related(record, object.relationship, line);
                if (related.failed()) return related.failure();
                if (related) text = cell(*related, object, {{}, object.field, 1}, document);
            } else if (line == 1) {
                text = cell(record, object, {object.relationship, object.field, 1}, document);
            }
            if (text.failed()) return text.failure();
            all += text.valueOr({});
        }
    }
    return {};
}

} // namespace

Answer<Text> recordsAsText(DocumentWindow &window, bool all) {
    if (!window.document().may(PrivilegeExport) || window.access() == NoAccess) return Fail::NoAccess;
    const Layout &layout = window.layout();
    const std::vector<int> columns = columnsOf(layout);
    RecordCursor record = window.cursor();
    Text text;
    if (!all) {
        if (const Failure failure = addRecord(text, layout, columns, record)) return failure;
        return text;
    }
    const auto progress = questions().progress(CopyTitle, record.count(), true);
    const ReadingMany reading;
    int done = 0;
    for (bool more = record.goTo(1); more; more = record.step(1)) {
        if (done > 0) text += BetweenRecords;
        if (const Failure failure = addRecord(text, layout, columns, record)) return failure;
        if (!progress->step(++done)) return Fail::Stopped;
    }
    return text;
}

} // namespace commands
