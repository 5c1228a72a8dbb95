// Which record commands work on: the window's, or a row's of a portal.
#include "runtime/fields/edit.h"
#include "runtime/fields/rows.h"

#include "runtime/records/portalrows.h"

namespace fields {
namespace {

struct Row { // of a portal
    Bytes layout;
    int portal = -1; // -1: it is none
    RecordCursor record;
    bool isWhole = true;
    int field = -1, begun = 0; // of the empty one: where its record begins, and edit().begun before that

    explicit operator bool() const { return portal >= 0; }
    const RecordCursor &master() const { return *record.master(); }

    // Whether the window shows it. Its record may have begun since, or its file been closed.
    bool isIn(FieldHost &host) {
        if (!*this || layout != host.layout().key || master().record() != host.cursor().record() ||
            master().document() != host.cursor().document())
            return false;
        if (isNewRow(record) && edit().begun != begun && edit().lastBegun.back().list() == record.list())
            record = edit().lastBegun.back();
        if (record.document()) return true;
        const Bytes key = record.record();
        if (Answer<RecordCursor> again = RecordCursor::inPortal(master(), record.relationship(), 0)) {
            record = *again;
            record.place(key);
        }
        return bool(record.document());
    }
    // A person has chosen the other one meanwhile.
    bool givesWayTo(const Row &other) const {
        if (!*this || !other) return bool(other);
        return other.master().document() == master().document() &&
               (other.portal == portal || other.master().record() != master().record());
    }
};

struct {
    Row button;  // whose button does its work: a script is there whenever it is in no other row
    Row entered; // by a script, until it leaves the record
} rows;

Answer<RecordCursor> rowOf(FieldHost &host, const RecordCursor &master, int portal, int row) {
    return RecordCursor::inPortal(master, host.layout().objects[size_t(portal)].relationship, row);
}

int enteredPortal() {
    const Edit &e = edit();
    return ActiveEdit::row() == 0 ? -1 : ActiveEdit::isRow() ? e.place.object : e.object().portal;
}

Row enteredRow() {
    Edit &e = edit();
    if (enteredPortal() < 0 || e.records.size() < 2) return {};
    return {e.host->layout().key, enteredPortal(), e.record(), ActiveEdit::isRow(), e.place.object, e.begun};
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
    rows.button = {host.layout().key, portal, *found};
    return true;
}

void forgetRow() {
    rows = {};
}

std::function<void()> keepRow() {
    return [kept = rows] {
        const Row now = enteredRow();
        rows = kept;
        if (isScriptRunning() && !rows.button && rows.entered.givesWayTo(now)) rows.entered = now;
    };
}

void rowEntered() {
    ++edit().entries;
    const Row now = dialogs::isStepRunning() ? enteredRow() : Row();
    if (now) rows.entered = now;
}

void leaveRow(const RecordCursor &gone) {
    rows.entered = {};
    if (rows.button && rows.button.record.record() == gone.record()) rows.button = {};
}

InUse inUse(FieldHost &host) {
    Edit &e = edit();
    InUse used{host.cursor()};
    if (host.findMode()) return used;
    const Row *row = rows.entered.isIn(host)  ? &rows.entered
                     : rows.button.isIn(host) ? &rows.button
                                              : nullptr;
    if (row) {
        used.row = row->record;
        used.portal = row->portal;
        used.number = numberOfRow(row->record);
        used.isWhole = row->isWhole;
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
    // A related record that there is not yet begins in its field, with its first value.
    const bool isRow = !isGlobal && used.isRowOf(field.relationship),
               isEmptyRow = isRow && isNewRow(*used.row);
    const bool isThere = e.host == &host && e.records.size() > 1 && isNewRow(e.record()) &&
                         e.record().relationship() == field.relationship;
    if (isEmptyRow && !isThere) // a script has left it for a field of the master
        return ActiveEdit::enterFor(host, {rows.entered.field, 1, 1}, *used.row)
                   ? setInUse(host, field, value)
                   : Failure(Fail::Stopped);
    const bool begins = !isGlobal && isThere && (isEmptyRow || !isRow);
    // A text that nobody has typed in follows its record: it may be the value itself, or looked up by it.
    std::optional<Unhooked> unhooked;
    const bool follows = e.text && !e.modified;
    if (follows) unhooked.emplace();
    const auto stored = [&e] { return getValue(e.record(), e.field).valueOr({}).text; };
    const StyledText before = follows ? stored() : StyledText();
    const bool isShown = ActiveEdit::isInField(&host) && ActiveEdit::shownField() == field &&
                         (!isRow || used.row->record() == e.record().record());
    RecordCursor record;
    const Failure failure = inAction([&] {
        record = begins ? e.record() : used.record;
        if (begins) return storeInEdit(record, {{}, field.field, field.repetition}, value);
        const Failure refused = setValue(record, field, value);
        return refused || !isRow ? refused : saveMatch(*used.row);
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
