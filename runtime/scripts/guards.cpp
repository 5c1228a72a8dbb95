#include "runtime/scripts/guards.h"

#include "runtime/fields/rows.h"
#include "runtime/records/portalrows.h"
#include "runtime/scripts/ownsteps.h"

namespace scripts {
namespace {

bool isInPreview(const StepCall &call) {
    return call.window->mode() == Preview;
}

// By the field that it names, else the one in edit.
bool changesRecord(const StepCall &call) {
    if (!stepCommand(call.step.code).inField || onlyLooks(call.step.code)) return false;
    if (!call.has(Step::InField)) return ActiveEdit::isInField(call.window) && !ActiveEdit::isGlobal();
    const Answer<FieldRef> field = resolveField(call.document, SplitCatalogKey(call.step.name));
    return field && field->definition.storageKind != FieldDefinition::Global;
}

// Of a portal, that belongs to another master by now.
bool isInStrayRow(const StepCall &call) {
    const InUse used = inUse(*call.window);
    return used.portal >= 0 && !used.row->record().empty() && isGivenAway(*used.row);
}

} // namespace

Failure Guards::refusal(StepCall &call) const {
    const int file = call.document.id(), code = call.step.code;
    const auto unasked = m_unasked.find(file);
    const bool showsUnasked = unasked != m_unasked.end() && unasked->second == choicesOf(call.document);
    if (showsUnasked && (code == Step::DeleteAllRecords || code == Step::Replace)) return Fail::NoCriteria;
    if (m_withoutRow == file && deletesRecord(code)) return Fail::NoRecord;
    if (deletesRecord(code) && isInStrayRow(call)) {
        leaveRow(*inUse(*call.window).row);
        return beginRowsAnew(*call.window) ? Fail::NoRecord : Fail::Stopped;
    }
    const auto preview = m_isOwnPreview.find(file);
    const bool hasTurned = preview != m_isOwnPreview.end() && !preview->second && isInPreview(call);
    return hasTurned && changesRecord(call) ? Failure(Fail::NotAvailable).told(NotNow, stepName(code))
                                            : Failure();
}

Failure Guards::perform(StepCall &call) {
    const int file = call.document.id(), code = call.step.code; // the step may close the file
    if (code == Step::PreviewMode) m_isOwnPreview[file] = true;
    if (code == Step::GoToRecord && isInPreview(call)) m_isOwnPreview.try_emplace(file, false);
    Failure failure = refusal(call);
    if (!failure) failure = performStep(call);
    // Who leaves a loop at the end of the rows knows that none is left.
    const bool missedRow = code == Step::GoToRow && failure && !call.has(Step::ExitsLoop);
    if (!onlyStructures(code)) m_withoutRow = missedRow ? file : 0;
    const bool isUnasked = code == Step::PerformFind && call.engine.errors.last == Fail::NoCriteria;
    if (isUnasked && shownList(call.document) == AllRecords) m_unasked[file] = choicesOf(call.document);
    return failure;
}

} // namespace scripts
