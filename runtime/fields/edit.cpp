// Going into fields and out of them, and the record that is open meanwhile.
#include "runtime/fields/fields.h"

#include <algorithm>
#include <map>

namespace fields {
namespace {

// The record that is being edited, and the field in it. The record stays open while the user goes from field to
// field.
struct Edit : LiveField {
    FieldHost *host = nullptr;
    std::vector<RecordCursor> records; // open for editing: of the window, then of the portal's row
    FieldPlace place;                  // object -1: between fields
    CatalogKey field;                  // as named from the last record
    FieldDefinition definition;
    std::unique_ptr<EditRecord> text;
    bool writable = false, modified = false, wasEmpty = false;

    RecordCursor &record() { return records.back(); }
    const LayoutObject &object() const { return host->layout().objects[place.object]; }
    const FieldFormat &format() const { return host->layout().data[place.object].field; }
    double zoom() const { return host->drawing().zoom; }

    bool holds(const RecordCursor &cursor, const CatalogKey &key) override {
        return text && place.object >= 0 && key == field && cursor.document() == record().document() &&
               cursor.record() == record().record() && cursor.isRequest() == record().isRequest();
    }
    FieldValue value() override {
        return fromEdit(text->QTECopyData(), DataType(definition.dataType), format(), zoom(), *record().document());
    }
    Failure replace(const FieldValue &value) override {
        text->QTESetSelect(0, EndOfText);
        text->QTEInsert(toEdit(value, format(), record().document(), zoom()));
        modified = true;
        return {};
    }
};

Edit &edit() {
    static Edit one;
    return one;
}

struct Unhooked { // the record layer reads and writes the record itself
    Unhooked() { setLiveField(nullptr); }
    ~Unhooked() {
        if (edit().text) setLiveField(&edit());
    }
};

bool isValidation(int16_t code) {
    return code >= 500 && code <= 509;
}

// Stores a value, and asks where it is refused: 0 done, 1 taken back, else the code.
int16_t storeAsking(const std::function<Failure(const Check &)> &store) {
    Check check;
    for (;;) {
        Failure failure;
        {
            Action action;
            failure = store(check);
            if (!failure) failure = action.commit();
        }
        if (!failure) return 0;
        if (!isValidation(failure.code)) {
            questions().report(failure);
            return failure.code;
        }
        // Back to the field, as it was before, or as it is.
        const int answer = questions().choose(failure.code, {failure.about});
        if (answer == 2) return 1;
        if (answer != 3) return failure.code;
        check.accepted.push_back(failure.code);
    }
}

bool storeText() {
    Edit &e = edit();
    if (!e.text || !e.modified) return true;
    const FieldValue typed = e.value();
    if (typed.isEmpty() && e.wasEmpty) {
        e.modified = false;
        return true;
    }
    const Unhooked unhooked;
    const int16_t code = storeAsking([&](const Check &check) { return setValue(e.record(), e.field, typed, check); });
    if (code > 1) return false;
    e.modified = false;
    e.wasEmpty = typed.isEmpty();
    return true;
}

void closeField() {
    Edit &e = edit();
    setLiveField(nullptr);
    if (e.place.object >= 0 && e.host) e.host->redraw(e.host->placeOf(e.place));
    e.text.reset();
    e.place = {};
    e.modified = false;
}

bool closeRecords(size_t keep = 0) {
    Edit &e = edit();
    while (e.records.size() > keep) {
        RecordCursor &last = e.record();
        const int16_t code = storeAsking([&](const Check &check) { return endEdit(last, check); });
        if (code > 1) return false;
        if (code == 1) {
            Action action;
            revertEdit(last);
            action.commit();
        }
        e.records.pop_back();
    }
    if (keep == 0) e.host = nullptr;
    return true;
}

Failure openRecord(const RecordCursor &cursor) {
    RecordCursor record = cursor;
    Action action;
    if (const Failure failure = beginEdit(record)) return failure;
    if (const Failure failure = action.commit()) return failure;
    edit().records.push_back(record);
    return {};
}

// The record that holds the field shown at a place: the portal's row, or the window's own.
Failure reachRecord(FieldHost &host, const LayoutObject &object, const FieldPlace &place) {
    Edit &e = edit();
    const RecordCursor &own = host.cursor();
    if (e.host != &host || e.records.empty() || e.records.front().record() != own.record()) {
        if (!closeRecords()) return {1, {}, {}};
        e.host = &host;
        if (const Failure failure = openRecord(own)) {
            e.host = nullptr;
            return failure;
        }
    }
    if (object.portal < 0 || host.findMode()) return closeRecords(1) ? Failure() : Failure{1, {}, {}};
    const Bytes &relationship = host.layout().objects[object.portal].relationship;
    Answer<RecordCursor> row = RecordCursor::related(e.records.front(), relationship, place.row);
    if (row.failed()) return row.failure();
    if (!row) row = RecordCursor::related(e.records.front(), relationship, 0); // a new one, once something is typed
    if (!row) return {101, {}, {}};
    if (e.records.size() > 1 && e.record().record() == row->record() && e.record().relationship() == relationship) return {};
    if (!closeRecords(1)) return {1, {}, {}};
    if (row->record().empty()) {
        e.records.push_back(*row);
        return {};
    }
    return openRecord(*row);
}

void setUpText(const FieldValue &value) {
    Edit &e = edit();
    const TextFormat &format = e.format().text;
    Document *document = e.record().document();
    const Rect16 view = e.host->placeOf(e.place);
    e.text = std::make_unique<EditRecord>(view);
    e.text->setPort(&e.host->window().port());
    e.text->callbacks.stillDown = [](Point16 &at) {
        const bool down = StillDown();
        at = edit().host->window().mouse();
        return down;
    };
    EditSetup setup;
    setup.view = view;
    setup.text = toEdit(value, e.format(), document, e.zoom());
    setup.style = charStyle(format, document, e.zoom());
    setup.alignment = alignmentOf(format);
    setup.active = true;
    e.text->QTESetRecord(std::move(setup));
    e.text->QTESetSelect(0, EndOfText);
}

} // namespace

bool ActiveEdit::enter(FieldHost &host, const FieldPlace &place, const MousePress *press) {
    Edit &e = edit();
    if (e.host == &host && e.place == place) return true;
    if (isActive() && !leave(e.host == &host ? Leave::Field : Leave::Record)) return false;
    const Layout &layout = host.layout();
    if (place.object < 0 || place.object >= int(layout.objects.size())) return false;
    const LayoutObject &object = layout.objects[place.object];
    const auto source = recordSource(host.cursor());
    if (!isEnterable(*source, object, host.findMode())) return false;
    if (const Failure failure = reachRecord(host, object, place)) {
        if (failure.code > 1) questions().report(failure);
        return false;
    }
    const bool inRow = object.portal >= 0 && !host.findMode();
    e.place = place;
    e.field = {inRow ? Bytes() : object.relationship, object.field, place.repetition};
    const Answer<FieldRef> field = resolveField(*e.record().document(), e.field);
    if (!field) {
        e.place = {};
        return false;
    }
    e.definition = field->definition;
    const Answer<FieldValue> value = getValue(e.record(), e.field);
    e.wasEmpty = !value || value->isEmpty();
    e.writable = true;
    e.modified = false;
    host.scrollTo(host.placeOf(place));
    if (e.definition.dataType != ContainerType) {
        FieldValue shown = value ? *value : FieldValue();
        shown.type = DataType(e.definition.dataType);
        setUpText(shown);
        setLiveField(&e);
        if (press) click(*press);
    }
    host.redraw(host.placeOf(place));
    return true;
}

bool ActiveEdit::leave(Leave how) {
    if (!isActive()) return true;
    if (!storeText()) return false;
    if (how == Leave::Stay) return true;
    closeField();
    return how == Leave::Field || closeRecords();
}

void ActiveEdit::revert() {
    Edit &e = edit();
    closeField();
    while (!e.records.empty()) {
        Action action;
        if (!revertEdit(e.record())) action.commit();
        e.records.pop_back();
    }
    if (e.host) e.host->redraw(e.host->window().port().bounds());
    e.host = nullptr;
}

bool ActiveEdit::enterNext(FieldHost &host, bool forward) {
    const Layout &layout = host.layout();
    const std::vector<TabPlace> &order = layout.derived.tabOrder;
    if (order.empty()) return false;
    const FieldPlace from = edit().host == &host ? edit().place : FieldPlace();
    const int count = int(order.size());
    const auto found = std::ranges::find(order, TabPlace{from.object, from.repetition});
    int at = found == order.end() ? (forward ? -1 : count) : int(found - order.begin());
    const auto source = recordSource(host.cursor());
    for (int tried = 0; tried < count; ++tried) {
        at = (at + (forward ? 1 : -1) + count) % count;
        const TabPlace &next = order[at];
        if (isEnterable(*source, layout.objects[next.object], host.findMode()))
            return enter(host, {next.object, from.row, next.repetition});
    }
    return false;
}

bool ActiveEdit::isActive() {
    return edit().host != nullptr;
}
FieldHost *ActiveEdit::host() {
    return edit().host;
}
FieldPlace ActiveEdit::place() {
    return edit().place;
}
CatalogKey ActiveEdit::field() {
    return edit().field;
}
EditRecord *ActiveEdit::text() {
    return edit().text.get();
}
bool ActiveEdit::isWritable() {
    return edit().place.object >= 0 && edit().writable;
}

bool ActiveEdit::key(const KeyPress &key) {
    Edit &e = edit();
    if (!e.text) return false;
    static const std::map<int, uint8_t> codes{{Qt::Key_Left, 0x1C}, {Qt::Key_Right, 0x1D},  {Qt::Key_Up, 0x1E},
                                              {Qt::Key_Down, 0x1F}, {Qt::Key_Delete, 0x7F}, {Qt::Key_Backspace, 8}};
    const auto code = codes.find(key.key);
    const uint8_t character = code == codes.end() ? uint8_t(key.character) : code->second;
    if (character == 0 || key.key == Qt::Key_Escape) return false;
    if (character < 0x1C || character > 0x1F) e.modified = true;
    e.text->QTEKey(character, key.modifiers);
    return true;
}

void ActiveEdit::click(const MousePress &press) {
    if (edit().text) edit().text->QTEClick(press.at, press.modifiers & ShiftKey);
}

void ActiveEdit::draw() {
    Edit &e = edit();
    if (e.place.object < 0) return;
    Canvas &canvas = e.host->window().port();
    const Rect16 box = e.host->placeOf(e.place);
    if (e.text) {
        e.text->QTESetViewRect(box);
        e.text->QTEUpdate();
    }
    canvas.foreColor(0xB06A2C);
    canvas.penNormal();
    canvas.frameRect(insetRect(box, -1, -1));
    canvas.foreColor(Black);
}

void ActiveEdit::idle() {
    if (edit().text) edit().text->QTEIdle();
}

int16_t ActiveEdit::insert(const FieldValue &value) {
    Edit &e = edit();
    if (!e.text || !e.writable) return 201;
    e.text->QTEInsert(toEdit(value, e.format(), e.record().document(), e.zoom()));
    e.modified = true;
    return 0;
}

int16_t ActiveEdit::clearSelection() {
    Edit &e = edit();
    if (!e.text || !e.writable) return 201;
    e.text->QTEDelete();
    e.modified = true;
    return 0;
}

} // namespace fields
