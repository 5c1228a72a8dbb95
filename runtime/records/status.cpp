// What formulas can ask about the records of a file.
#include "runtime/formulas/files.h"
#include "runtime/records/state.h"

namespace records {
namespace {

using formulas::Call;

double countOf(const Call &call, const Bytes &list) {
    return RecordCursor(call.document, list).count();
}

double recordNumber(const Call &call) {
    const RecordCursor *cursor = cursorOf(call.values);
    return cursor ? cursor->number() : 0;
}

double recordId(const Call &call) {
    const RecordCursor *cursor = cursorOf(call.values);
    return cursor && !cursor->record().empty() ? NumberKeyToReal(cursor->record()) : 0;
}

struct Status {
    int selector;
    double (*value)(const Call &);
};
const Status Numbers[] = {
    {7, [](const Call &call) { return countOf(call, shownList(call.document)); }},
    {20, [](const Call &call) { return countOf(call, AllRecords); }},
    {21, recordNumber},
    {28, [](const Call &call) { return double(sortState(call.document)); }},
    {36, recordId},
};

} // namespace

void addFormulaFunctions() {
    for (const Status &each : Numbers)
        formulas::setStatus(each.selector, [&each](const Call &call) -> Answer<FieldValue> {
            return formulas::numberResult(call, each.value(call));
        });
}

} // namespace records
