// Which record commands work on: the window's, or a row's of a portal.
#include "runtime/fields/edit.h"
#include "runtime/fields/rows.h"

#include "runtime/records/portalrows.h"

namespace fields {
namespace {

struct Pressed { // the row whose button does its work, or that a script goes on in
    FieldHost *host = nullptr;
    Bytes layout;
    int portal = -1;
    RecordCursor row;
    bool isWhole = true;
    bool wasEntered = false; // no button has brought it
    int field = -1;          // that was entered

    bool isStillIn(FieldHost &other) const {
        return host == &other && row.document() && row.master()->record() == other.cursor().record() &&
               layout == other.layout().key;
    }
    void followBegun() { // where it was the empty one
        const RecordCursor &last = edit().lastBegun;
        if (isNewRow(row) && last.document() == row.document() && last.list() == row.list()) row = last;
    }
    void reachAgain() { // where its file was closed
        if (row.document()) return;
        Answer<RecordCursor> again = RecordCursor::inPortal(*row.master(), row.relationship(), 0);
        if (!again) return;
        again->place(row.record());
        row = *again;
    }
} pressed;

Answer<RecordCursor> rowOf(FieldHost &host, const RecordCursor &master, int portal, int row) {
    return RecordCursor::inPortal(master, host.layout().objects[size_t(portal)].relationship, row);
}

int enteredPortal() {
    const Edit &e = edit();
    return ActiveEdit::row() == 0 ? -1 : ActiveEdit::isRow() ? e.place.object : e.object().portal;
}

Pressed enteredRow() {
    Edit &e = edit();
    if (enteredPortal() < 0 || e.records.size() < 2) return {};
    return {e.host, e.host->layout().key, enteredPortal(), e.record(), ActiveEdit::isRow(),
            true,   e.place.object};
}

} // namespace

Bytes recordInRow(FieldHost &host, const RecordCursor &master, int portal, int row) {
    return portal < 0 || host.findMode() ? Bytes() : rowOf(host, master, portal, row).valueOr({}).record();
}

bool storeBeforeRow(FieldHost &host, const RecordCursor &master, int portal, int &row) {
    if (portal < 0 || host.findMode() || !ActiveEdit::isActive()) return true;
    const bool isShown = master.record() == host.cursor().record();
    if (isShown && inUse(host).portal == portal) return true;
    const Bytes seen = recordInRow(host, master, portal, row);
    const bool isEmptyRow = isShown && seen.empty() && row == portalRowCount(host, portal);
    if (!ActiveEdit::leave(isShown ? Leave::Stay : Leave::Record)) return false;
    if (isEmptyRow) row = std::min(row, portalRowCount(host, portal));
    if (recordInRow(host, master, portal, row) == seen) return true;
    ActiveEdit::leave(Leave::Field); // else the next letters would go there
    return false;
}

bool useRow(FieldHost &host, int portal, int row) {
    forgetRow();
    const InUse used = inUse(host);
    if (used.portal == portal && used.number == row && !beginTypedRow()) return false;
    const Answer<RecordCursor> found = rowOf(host, host.cursor(), portal, row);
    if (!found || found->record().empty()) return false;
    pressed = {&host, host.layout().key, portal, *found};
    return true;
}

void forgetRow() {
    pressed = {};
}

std::function<void()> keepRow() {
    return [row = pressed.host ? pressed : enteredRow(), begun = edit().begun]() mutable {
        if (!row.host) return;
        if (edit().begun != begun) row.followBegun();
        row.reachAgain();
        const bool isInPortal = edit().host == row.host && enteredPortal() == row.portal;
        if (!(row.wasEntered && isInPortal)) pressed = row;
    };
}

std::function<void()> putRowAside() {
    auto toRow = keepRow();
    forgetRow();
    return toRow;
}

void leaveKeptRow() {
    if (pressed.wasEntered) forgetRow();
}

InUse inUse(FieldHost &host) {
    Edit &e = edit();
    InUse used{host.cursor()};
    if (host.findMode()) return used;
    if (pressed.isStillIn(host)) {
        used.row = pressed.row;
        used.portal = pressed.portal;
        used.number = numberOfRow(pressed.row);
        used.isWhole = pressed.isWhole;
    } else if (e.host == &host && e.records.size() > 1) {
        used.row = e.record();
        used.isWhole = e.kind == Edit::Row;
        used.portal = enteredPortal();
        if (used.portal >= 0) used.number = e.place.row;
    }
    if (used.row) used.record.choose(*used.row);
    return used;
}

bool beginTypedRow() {
    const bool begins = ActiveEdit::isModified() && isNewRow(edit().record());
    return !begins || ActiveEdit::leave(Leave::Stay);
}

bool storeSoFar() {
    closeList();
    return storeTyped(false);
}

Failure inAction(const std::function<Failure()> &change) {
    Failure failure;
    do {
        Action action;
        failure = change();
        if (!failure) failure = action.commit();
    } while (failure && askForMissing());
    return failure;
}

Failure setInUse(FieldHost &host, const CatalogKey &field, const FieldValue &value) {
    if (!beginTypedRow()) return Failure(Fail::Stopped);
    Edit &e = edit();
    const InUse used = inUse(host);
    const Answer<FieldRef> known = resolveField(*host.cursor().document(), field);
    const bool isGlobal = known && known->definition.storageKind == FieldDefinition::Global;
    const bool begins = !isGlobal && used.isRowOf(field.relationship) && isNewRow(*used.row);
    if (begins && pressed.isStillIn(host)) // it has been left: its record begins in its field
        return ActiveEdit::enterFor(host, {pressed.field, 1, 1}, pressed.row) ? setInUse(host, field, value)
                                                                              : Failure(Fail::Stopped);
    // A text that nobody has typed in follows its record: it may be the value itself, or looked up by it.
    std::optional<Unhooked> unhooked;
    const bool follows = e.text && !e.modified;
    if (follows) unhooked.emplace();
    const auto stored = [&e] { return getValue(e.record(), e.field).valueOr({}).text; };
    const StyledText before = follows ? stored() : StyledText();
    const bool isShown = ActiveEdit::isInField(&host) && ActiveEdit::shownField() == field &&
                         (!used.row || used.row->record() == e.record().record());
    const bool isRow = !isGlobal && used.isRowOf(field.relationship) && isScriptRunning();
    RecordCursor record, row = used.target();
    const Failure failure = inAction([&] {
        record = begins ? *used.row : used.record;
        if (begins) return storeInEdit(record, {{}, field.field, field.repetition}, value);
        const Failure refused = setValue(record, field, value);
        return refused || !isRow ? refused : saveMatch(row);
    });
    if (failure) return failure;
    if (begins)
        keepBegun(record);
    else if (!isGlobal)
        saveNew(host);
    // Another matching value moves the empty row, and the next step does not wait until that is drawn.
    if (ActiveEdit::row() > 0 && isNewRow(e.record())) ActiveEdit::followRow();
    if (follows && e.text && (isShown || stored() != before)) e.stored();
    if (begins) e.host->redraw(e.host->area());
    return {};
}

} // namespace fields
