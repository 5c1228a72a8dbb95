// Older versions left calculations blank in new records, until something was entered that they read. Those
// are worked out once, when the file opens; again at the next opening where that was stopped, or failed.
#include "runtime/records/recalculation.h"

#include <algorithm>
#include <set>

namespace records {
namespace {

// What a record lacks, with the calculations that follow from it; in the order of evaluation.
std::vector<Dependent> missing(const RecordCursor &cursor, const Definitions &definitions) {
    std::vector<Dependent> all;
    std::set<Bytes> follow;
    for (const Dependent &each : definitions.created) {
        const FieldInfo *info = definitions.field(each.field);
        if (!info || !info->is(FieldDefinition::StoredCalculation)) continue;
        const Held held{cursor, {{}, each.field}, info};
        const bool wasLeft = !std::ranges::count(definitions.copied, each.field, &Dependent::field) &&
                             isBlank(held) &&
                             !calculate(cursor, held.field, *info, info->code).valueOr({}).isEmpty();
        if (wasLeft)
            for (const Dependent &dependent : info->dependents)
                follow.insert(dependent.field);
        if (wasLeft || follow.contains(each.field)) all.push_back(each);
    }
    return all;
}

} // namespace

void completeCalculations(Document &document) {
    FileSlot slot = document.read();
    uint16_t level = 0;
    if (document.readOnly() || (DBGetWordValue(slot, at::Level, level) && level >= CalculationsComplete))
        return;
    const std::shared_ptr<const Definitions> definitions = stateOf(document).keptDefinitions();
    if (definitions->created.size() > definitions->copied.size()) {
        const auto progress = questions().progress(522, recordsOf(document, AllRecords).size(), true);
        const Answer<int> done = forEachRecord(document, AllRecords, *progress, [&](RecordCursor &cursor) {
            const std::vector<Dependent> due = missing(cursor, *definitions);
            return due.empty() ? Failure() : workOutAgain(cursor, due);
        });
        if (done.failed()) return;
    }
    Action action;
    slot = document.write();
    if (DBPutWordValue(slot, at::Level, CalculationsComplete)) action.commit();
}

} // namespace records
