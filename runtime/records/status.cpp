// What formulas can ask about the records of a file.
#include "runtime/formulas/files.h"
#include "runtime/records/summaries.h"

namespace records {
namespace {

using formulas::Call;
using formulas::Tells;

double countOf(const Call &call, const Bytes &list) {
    return RecordCursor(call.document, list).count();
}

double foundCount(const Call &call) {
    return countOf(call, OverAll::current() ? AllRecords : shownList(call.document));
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
    Tells what;
    double (*value)(const Call &);
};
const Status Numbers[] = {
    {Tells::FoundCount, foundCount},
    {Tells::RecordCount, [](const Call &call) { return countOf(call, AllRecords); }},
    {Tells::RecordNumber, recordNumber},
    {Tells::SortState, [](const Call &call) { return double(sortState(call.document)); }},
    {Tells::RecordId, recordId},
};

} // namespace

void addFormulaFunctions() {
    for (const Status &each : Numbers)
        formulas::setFunction(each.what, [&each](const Call &call) -> Answer<FieldValue> {
            return formulas::numberResult(call, each.value(call));
        });
}

} // namespace records
