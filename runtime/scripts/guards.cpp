#include "runtime/scripts/guards.h"

#include "runtime/fields/rows.h"
#include "runtime/records/portalrows.h"
#include "runtime/scripts/ownsteps.h"

namespace scripts {
namespace {

bool isInPreview(const StepCall &call) {
    return call.window && call.window->mode() == Preview;
}

// By the field that it names, else the one in edit.
bool changesRecord(const StepCall &call) {
    if (!stepCommand(call.step.code).inField || onlyLooks(call.step.code)) return false;
    if (!call.has(Step::InField)) return ActiveEdit::isInField(call.window) && !ActiveEdit::isGlobal();
    const Answer<FieldRef> field = resolveField(call.document, SplitCatalogKey(call.step.name));
    return field && field->definition.storageKind != FieldDefinition::Global;
}

bool isInStrayRow(const StepCall &call) { // of a portal; it is another record's by now
    if (!call.window) return false;
    const InUse used = inUse(*call.window);
    return used.portal >= 0 && used.row->document() && !used.row->record().empty() && !isMasters(*used.row);
}

bool isDeleted(const RecordCursor &row) {
    return !RecordCursor(*row.document(), AllRecords).goTo(row.record());
}

} // namespace

void followChoice(StepCall &call, const Failure &failure) {
    const int code = call.step.code;
    const bool findsRelated = code == Step::GoToRelated && call.has(Step::Refreshes);
    const bool chooses = findsRelated || code == Step::PerformFind || code == Step::FindAll ||
                         code == Step::FindOmitted || code == Step::ImportRecords;
    if (!chooses || (failure && failure.code != Fail::NoRecord)) return;
    const Answer<Document *> file =
        findsRelated ? relatedDocument(call.document, call.step.name) : Answer<Document *>(&call.document);
    if (!file) return;
    std::set<int> &unasked = call.engine.unasked();
    if (call.engine.errors.last == Fail::NoCriteria && shownList(**file) == AllRecords)
        unasked.insert((*file)->id());
    else
        unasked.erase((*file)->id());
}

Failure Guards::refusal(StepCall &call) const {
    const int file = call.document.id();
    const bool changesAll = call.step.code == Step::DeleteAllRecords || call.step.code == Step::Replace;
    if (changesAll && unasked.contains(file))
        return Failure(Fail::NoCriteria).told(NotNow, stepName(call.step.code));
    if (deletesRecord(call.step.code)) {
        if (m_withoutRow == file) return Fail::NoRecord;
        if (isInStrayRow(call)) {
            const auto row = m_rows.find(file);
            const bool wasKept =
                row != m_rows.end() && row->second.isKept && isDeleted(*inUse(*call.window).row);
            forgetRow();
            if (wasKept) return {}; // the script has deleted it where it went, and the record comes next
            return beginRowsAnew(*call.window) ? Fail::NoRecord : Fail::Stopped;
        }
    }
    if (!m_paged.contains(file) || !isInPreview(call) || !changesRecord(call)) return {};
    return Failure(Fail::NotAvailable).told(NotNow, stepName(call.step.code));
}

// The person may have entered another one meanwhile.
void Guards::followRow(StepCall &call) {
    const auto at = m_rows.find(call.document.id());
    if (at == m_rows.end() || !call.window) return;
    Row &row = at->second;
    const InUse used = inUse(*call.window);
    const Bytes record = used.portal < 0 ? Bytes() : used.row->record();
    if (row.record.empty()) row.record = record; // it has begun
    const bool isIn = used.portal >= 0 && row.master == call.window->cursor().record();
    if (!isIn || row.record != record) leaveRow(call);
}

bool Guards::keepsRow(int file) {
    const auto row = m_rows.find(file);
    if (row == m_rows.end()) return false;
    row->second.isKept = true;
    return true;
}

void Guards::leaveRow(StepCall &call) {
    const auto row = m_rows.find(call.document.id());
    if (row == m_rows.end()) return;
    if (row->second.isKept) leaveKeptRow(*call.window);
    m_rows.erase(row);
}

Failure Guards::perform(StepCall &call) {
    const int file = call.document.id(), code = call.step.code; // the step may close the file
    if (code == Step::PreviewMode) {
        m_previewed.insert(file);
        m_paged.erase(file);
    }
    if (code == Step::GoToRecord && isInPreview(call) && !m_previewed.contains(file)) m_paged.insert(file);
    followRow(call);
    Failure failure = refusal(call);
    if (!failure) failure = performStep(call);
    // Who leaves a loop at the end of the rows knows that none is left.
    const bool missedRow = code == Step::GoToRow && failure && !call.has(Step::ExitsLoop);
    if (!onlyStructures(code)) m_withoutRow = missedRow ? file : 0;
    const bool foundNone = code == Step::GoToRow && failure.code == Fail::NoRecord;
    if (foundNone || code == Step::GoToLayout) leaveRow(call); // also one that is shown already
    if (code == Step::GoToRow && !failure) m_rows[file] = {call.window->cursor().record(), {}};
    return failure;
}

} // namespace scripts
