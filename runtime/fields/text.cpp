// The text that is being edited: how it comes from the field, keys, undoing, drawing.
#include "runtime/fields/edit.h"
#include "runtime/fields/rows.h"

#include "platform/toolbox/colours.h"

#include <QTimer>
#include <QWidget>
#include <algorithm>
#include <map>

namespace fields {
namespace {

constexpr Colour FrameColour = 0xB06A2C, DarkGround = 0x484848;
constexpr int AllStyles = StyleFont | StyleFace | StyleSize | StyleColour;

std::function<void(Typing)> typingFollower;

bool covers(const Rect16 &outer, const Rect16 &inner) {
    return outer.left <= inner.left && outer.top <= inner.top && outer.right >= inner.right &&
           outer.bottom >= inner.bottom;
}

bool isNearlyWhite(Colour colour) {
    return !IsDarkColour(DarkenColour(colour, 0x60));
}

// What is seen behind a field without a fill of its own: a shape that it lies on, the portal's row or the
// part. Light letters on a light ground stand on a picture, and would be lost without it.
EditInfo background() {
    Edit &e = edit();
    const Layout &layout = e.host->layout();
    const LayoutObject &object = e.object();
    EditInfo info;
    // The whole box is the field's, its lines left out.
    const Rect16 view = repetitionRect(layout, e.place.object, e.place.repetition);
    const Rect16 whole = insetRect(repetitionRect(layout, e.place.object, e.place.repetition, true), 1, 1);
    const auto margin = [&](int points) { return int16_t(toUnits(std::max(0, points), e.zoom())); };
    info.topLeft = {margin(view.left - whole.left), margin(view.top - whole.top)};
    info.bottomRight = {margin(whole.right - view.right), margin(whole.bottom - view.bottom)};
    info.scrolling = hasScrollBar();
    const auto fill = [&](int pattern, Colour colour) {
        if (pattern <= 1) return false;
        const Ink ink = inkOf(pattern, colour);
        info.colour = ink.colour;
        info.pattern = ink.pattern;
        return true;
    };
    if (fill(e.format().box.fillPattern, e.format().box.fillColour)) return info;
    if (const int part = partAt(layout, object.rect.top); part >= 0)
        fill(layout.parts[size_t(part)].fillPattern, layout.parts[size_t(part)].fillColour);
    for (int i = 0; i < e.place.object; ++i) {
        const LayoutObject &below = layout.objects[size_t(i)];
        if (i == object.portal) {
            const PortalFormat &rows = layout.objects[size_t(i)].data.portal;
            const bool other = below.portalFlags & Alternates && e.place.row % 2 == 0;
            fill(other ? rows.alternatePattern : rows.rows.fillPattern,
                 other ? rows.alternateColour : rows.rows.fillColour);
        } else if ((below.kind == LayoutObject::Rectangle || below.kind == LayoutObject::RoundedRectangle) &&
                   below.portal == object.portal && covers(below.rect, object.rect)) {
            fill(below.attributes.fillPattern, below.attributes.fillColour);
        }
    }
    constexpr int Solid = 2;
    if (isNearlyWhite(info.colour) && isNearlyWhite(e.format().text.colour)) fill(Solid, DarkGround);
    return info;
}

// A growing text ends with its portal, or with what is seen of the records.
int lowest() {
    Edit &e = edit();
    const int portal = e.object().portal, area = e.host->area().bottom;
    if (portal < 0 || e.host->findMode()) return area;
    return std::min<int>(area,
                         toUnits(e.host->layout().objects[size_t(portal)].rect, e.host->drawing()).bottom);
}

Expand expansion() {
    const LayoutObject &object = edit().object();
    const bool grows =
        edit().kind == Edit::Typed && object.displayStyle != ScrollingBox && object.rotation % 3600 == 0;
    return grows ? Expand::Down : Expand::None;
}

// While the mouse selects beyond the view, the window and the text go on below it.
bool scrollSelecting() {
    constexpr int Far = 16, Slow = 2, Fast = 10;
    Edit &e = edit();
    if (!e.text) return false;
    const Point16 mouse = e.host->window().mouse();
    const Rect16 view = e.text->QTEGetViewRect();
    const auto within = [](int at, int start, int end) {
        return int16_t(std::clamp(at, start, std::max(start, end - 1)));
    };
    const Point16 nearest{within(mouse.h, view.left, view.right), within(mouse.v, view.top, view.bottom)};
    e.host->scrollTo({nearest.h, nearest.v, int16_t(nearest.h + 1), int16_t(nearest.v + 1)});
    follow();
    const int beyond = mouse.v - nearest.v;
    if (beyond == 0) return true;
    const int step = std::abs(beyond) < Far ? Slow : Fast;
    {
        const Clipped clipped;
        e.text->QTEPinScroll(beyond < 0 ? step : -step);
    }
    Delay(1); // else a long text has passed before anybody can stop
    return true;
}

void setCallbacks() {
    Edit &e = edit();
    e.text->callbacks.click = scrollSelecting;
    e.text->callbacks.stillDown = [](Point16 &at) {
        const bool down = StillDown();
        if (edit().host) at = edit().host->window().mouse();
        return down;
    };
    e.text->callbacks.bottomLimit = [](int &bottom) {
        const int limit = std::max<int>(lowest(), edit().host->placeOf(edit().place).bottom);
        if (bottom <= limit) return false;
        bottom = limit;
        return true;
    };
    if (hasScrollBar()) {
        e.text->callbacks.control = [](int operation, int maximum, int value, Point16 point, bool) {
            controlScrollBar(operation, maximum, value, point);
        };
    }
    e.text->callbacks.updateRuler = [] {
        if (edit().host) edit().host->selectionChanged();
    };
    e.text->callbacks.error = [](EditError error) {
        if (error == EditError::TextTooLong) questions().report(Fail::TextTooLong);
    };
    e.text->callbacks.scroll = [](const Rect16 &caret) {
        if (!caret.isEmpty()) edit().host->scrollTo(caret);
    };
}

void selectOnEntry(bool clicked) {
    Edit &e = edit();
    const Text &text = e.text->QTEGetText();
    if (clicked) {
        if (e.object().fieldOptions & SelectOnEntry && !e.text->QTEIsSelected())
            e.text->QTESetSelect(0, EndOfText);
        return;
    }
    // Notes are read and continued, a short text is typed anew, and so is a criterion. What a list offers
    // replaces the only line of a high box.
    const bool isHigh = e.hasLines() && !e.hasList();
    const bool lines = e.isText() && !e.host->findMode() &&
                       (e.object().displayStyle == ScrollingBox || text.find('\r') != Text::npos || isHigh);
    e.text->QTESetSelect(lines && !(e.object().fieldOptions & SelectOnEntry) ? EndOfText : 0, EndOfText);
}

} // namespace

Clipped::Clipped() : m_saver(edit().host->window().port()) {
    edit().host->window().port().addClip(isRowSeen() ? toQRect(edit().host->area()) : QRect());
}

ParaStyle Edit::paragraph() const {
    if (data().paragraph) return *data().paragraph;
    constexpr int TwoLines = 0x10;
    ParaStyle usual;
    usual.alignment = int16_t(alignmentOf(format().text));
    if (format().text.flags & TwoLines) usual.spacing[LineSpacing] = toFixed(2);
    return usual;
}

void openSoon() {
    const Edit &e = edit();
    if (!e.hasList() && !(e.kind == Edit::Menu && e.writable)) return;
    edit().pending = true;
    QTimer::singleShot(0, edit().host->window().widget(), openPending);
}

void startEditing(const MousePress *press) {
    Edit &e = edit();
    e.usedAt = press ? TickCount() : 0;
    if (e.kind == Edit::Container) return;
    const Rect16 box = e.host->placeOf(e.place);
    e.text = std::make_unique<EditRecord>(box);
    load();
    if (e.writable) setLiveField(&e);
    if (e.kind == Edit::Typed) {
        e.text->QTEActivate();
        if (press) e.text->QTEClick(press->at, press->modifiers & ShiftKey);
        if (!e.text) return; // while the mouse was followed
        selectOnEntry(press);
        tellTyping(Typing::Moved);
        if (press) openSoon();
    } else {
        loadChoices();
        if (press)
            ActiveEdit::click(*press);
        else if (e.kind == Edit::Buttons)
            e.current = firstHeld();
    }
}

void load() {
    Edit &e = edit();
    Answer<FieldValue> stored = getValue(e.record(), e.field);
    FieldValue value = stored ? std::move(*stored) : FieldValue();
    value.type = DataType(e.definition.dataType);
    Document *document = e.host->cursor().document();
    const bool typed = e.kind == Edit::Typed;

    const Rect16 view = e.host->placeOf(e.place);
    e.corner = view.topLeft();
    e.area = e.host->area();
    StyledText text = toEdit(value, e.format(), document);
    if (e.host->findMode()) text.text = showCriterion(value, e.format(), document, 1).text.text;
    e.before = text.text;
    EditSetup setup = editSetup(e.host->layout(), e.place.object, view, std::move(text), document, e.zoom());
    setup.rotation = (e.object().rotation % 3600 + 3600) % 3600; // in its place, as it is shown
    setup.active = typed && e.text->isActive();
    setup.expand = expansion();
    e.text->QTESetEditDraw(false);
    e.text->setPort(typed ? &e.host->window().port() : nullptr);
    EditRecord::QTESmartQuotes(!e.host->findMode() &&
                               usesTypographicQuotes(*document)); // criteria have signs of their own
    if (typed) setCallbacks();                                    // which say how far the text may grow
    e.text->QTESetRecord(std::move(setup));
    if (typed) e.text->QTESetInfo(background());
    e.text->QTESetEditDraw(typed);
}

void tellTyping(Typing what) {
    if (typingFollower && edit().kind == Edit::Typed) typingFollower(what);
}

void ActiveEdit::onTyping(std::function<void(Typing)> follow) {
    typingFollower = std::move(follow);
}

// ---- Undoing

void noteUndo(Undo kind) {
    Edit &e = edit();
    const auto isTyping = [](Undo one) {
        return one == Undo::Typing || one == Undo::Deleting || one == Undo::Clearing;
    };
    const bool goesOn = isTyping(kind) && isTyping(e.undo.last) && !e.undo.clicked &&
                        !(e.undo.last == Undo::Typing && kind == Undo::Clearing);
    if (!goesOn) {
        e.undo.text = e.text->QTECopyData();
        e.undo.selection = e.text->QTEGetSelRange();
        e.text->QTEContinuousStyle(AllStyles, e.undo.typing);
        e.undo.clicked = false;
    }
    e.undo.last = kind;
    e.undo.done = false;
}

bool ActiveEdit::canUndo() {
    return (edit().text || edit().kind == Edit::Container) && edit().writable &&
           edit().undo.last != Undo::Nothing;
}

static bool isAsStored() {
    const FieldValue typed = edit().value();
    const Unhooked unhooked;
    return getValue(edit().record(), edit().field).valueOr({}).text == typed.text;
}

void ActiveEdit::undo() {
    Edit &e = edit();
    if (!canUndo()) return;
    if (e.kind == Edit::Container) return undoContents();
    StyledText now = e.text->QTECopyData();
    const std::pair<int, int> selection = e.text->QTEGetSelRange();
    CharStyle typing, left;
    e.text->QTEContinuousStyle(AllStyles, typing);
    changeText([&] {
        e.text->QTESetSelect(0, EndOfText);
        e.text->QTEInsert(e.undo.text, false);
        e.text->QTESetSelect(e.undo.selection.first, e.undo.selection.second);
        e.text->QTEContinuousStyle(AllStyles, left);
        if (left == e.undo.typing || e.text->QTEIsSelected()) return;
        e.text->QTESetStyle(StyleFace, {}, false); // faces add up
        e.text->QTESetStyle(AllStyles, e.undo.typing, false);
    });
    e.undo.text = std::move(now);
    e.undo.selection = selection;
    e.undo.typing = typing;
    e.undo.clicked = true;
    const bool again = !e.undo.done;
    e.undo.isGoingBack = true;
    changed();
    e.undo.isGoingBack = false;
    if (e.kind == Edit::Typed) e.modified = !isAsStored();
    followTyping();
    e.host->redraw(e.host->window().port().bounds()); // the field may stand there several times
    e.undo.done = again;
}

void ActiveEdit::undoForGood() {
    undo();
    edit().undo.last = Undo::Nothing;
}

int ActiveEdit::undoKind() {
    return canUndo() ? int(edit().undo.last) : 0;
}

bool ActiveEdit::isUndone() {
    return edit().undo.done;
}

// ---- Changes

void changeText(const std::function<void()> &change) {
    Edit &e = edit();
    showField();
    if (e.kind != Edit::Typed) return change();
    follow();
    const Clipped clipped;
    const Rect16 before = e.text->QTEGetBounds();
    change();
    if (e.text->QTEGetBounds() != before)
        e.host->redraw(e.host->area()); // a text that grows covers its neighbours
}

void changed() {
    Edit &e = edit();
    e.modified = true;
    e.found.clear();
    e.isByScript |= dialogs::isStepRunning();
    if (e.kind == Edit::Typed) {
        const Clipped clipped;
        if (!e.text->QTEIsSelected() && !isScriptRunning()) e.text->QTESelView(false);
        drawText();
        tellTyping(Typing::Moved);
    } else {
        storeTyped(false);
        e.host->redraw(e.host->area());
    }
}

void changeSelection(Undo kind, const std::function<void()> &change) {
    Edit &e = edit();
    noteUndo(kind);
    if (e.kind != Edit::Typed) e.text->QTESetSelect(0, EndOfText);
    changeText(change);
    changed();
    followTyping();
}

StyledText asTyped(FieldValue value) {
    const Edit &e = edit();
    if (value.type == TextType && value.home && !e.isText()) value.type = DataType(e.definition.dataType);
    return toEdit(value, e.format(), e.host->cursor().document());
}

int16_t ActiveEdit::insert(const FieldValue &value) {
    Edit &e = edit();
    if (!e.text || !e.writable) return Fail::FieldNotWritable;
    const StyledText text = asTyped(value);
    changeSelection(Undo::Paste, [&] { e.text->QTEInsert(text, false); });
    return 0;
}

int16_t ActiveEdit::clearSelection() {
    Edit &e = edit();
    if (!isWritable()) return Fail::FieldNotWritable;
    if (e.kind == Edit::Container) return setContents({});
    changeSelection(Undo::Clearing, [&] { e.text->QTEDelete(false); });
    return 0;
}

void ActiveEdit::selectAll() {
    if (!text()) return;
    const Clipped clipped;
    text()->QTESetSelect(0, EndOfText);
    edit().undo.clicked = true;
    edit().isByStep = false;
    tellTyping(Typing::Moved);
}

// ---- Keys and mouse

std::optional<TextKey> textKey(const KeyPress &key) {
    static const std::map<int, uint8_t> codes{
        {Qt::Key_Left, 0x1C},   {Qt::Key_Right, 0x1D},  {Qt::Key_Up, 0x1E},   {Qt::Key_Down, 0x1F},
        {Qt::Key_Delete, 0x7F}, {Qt::Key_Backspace, 8}, {Qt::Key_Home, 0x1C}, {Qt::Key_End, 0x1D}};
    constexpr uint8_t FixedSpace = 0xCA; // no line ends there
    const int modifiers = key.modifiers;
    if (key.key == Qt::Key_Space && (modifiers & (CommandKey | OptionKey)) == CommandKey)
        return TextKey{FixedSpace, 0};
    if (key.key == Qt::Key_Home || key.key == Qt::Key_End) {
        // To the ends of the line; with Ctrl of the text.
        const bool whole = modifiers & CommandKey;
        const uint8_t arrow = whole ? (key.key == Qt::Key_Home ? 0x1E : 0x1F) : codes.at(key.key);
        return TextKey{arrow, modifiers | CommandKey};
    }
    const auto code = codes.find(key.key);
    const uint8_t character = code == codes.end() ? uint8_t(key.character) : code->second;
    const int held = modifiers & (CommandKey | OptionKey); // both: a character of the key's third level
    const bool commands =
        code == codes.end() && key.key != Qt::Key_Tab && (held == CommandKey || held == OptionKey);
    if (commands || (code == codes.end() && character < ' ' && character != '\r' && character != '\t'))
        return {};
    // Ctrl goes by words and paragraphs here.
    const bool arrow = character >= 0x1C && character <= 0x1F;
    return TextKey{character,
                   arrow && modifiers & CommandKey ? (modifiers & ~CommandKey) | OptionKey : modifiers};
}

// What is typed in place of a value looks for a row, unless it may become a text of several lines; so do
// letters that correct a name in a number.
static bool searchesList(uint8_t character) {
    const Edit &e = edit();
    if (!e.hasList() || isListOpen() || character <= ' ' || character == 0x7F) return false;
    return e.isSelected() ? e.isValue() : e.modified && e.isName(Text(1, char(character)));
}

bool ActiveEdit::key(const KeyPress &key) {
    Edit &e = edit();
    const uint32_t now = TickCount();
    if (!key.repeats) e.quickKeys = now - e.usedAt <= 1 ? e.quickKeys + 1 : 0;
    e.usedAt = now;
    e.isByStep = false;
    const int held = key.modifiers & (CommandKey | OptionKey | ShiftKey);
    const bool isReturn = key.key == Qt::Key_Return || key.key == Qt::Key_Enter;
    const bool opens =
        isReturn ? held == OptionKey : key.character == ' ' && !(held & (CommandKey | OptionKey));
    if (e.kind == Edit::Container && opens) {
        openContents();
        return true;
    }
    if (e.kind != Edit::Typed) return choiceKey(key);
    openPending(); // what is typed fast is the list's too
    if (listKey(key)) return true;
    if (key.key == Qt::Key_Escape) {
        if (e.hasList()) openList(false);
        return e.hasList();
    }
    const std::optional<TextKey> typed = textKey(key);
    if (!typed) return false;
    const uint8_t character = typed->character;
    const int modifiers = typed->modifiers;
    const bool goesToRows = !held && (key.key == Qt::Key_Up || key.key == Qt::Key_Down);
    if (goesToRows && e.hasList() && e.isValue() && e.isSelected()) {
        openList(true);
        if (isListOpen()) return true;
    }
    if (character >= 0x1C && character <= 0x1F) {
        changeText([&] { e.text->QTEKey(character, modifiers); });
        tellTyping(Typing::Moved);
        followCaret();
        return true;
    }
    if (!e.writable) {
        questions().report({Fail::FieldNotWritable, {}, {}});
        return true;
    }
    // Who chooses from lists by Return goes on with it, too, once a click has closed one.
    if (character == '\r' && e.hasList() && e.isValue()) return ActiveEdit::enterNext(*e.host, true), true;
    if ((character == '\r' || character == '\t') && !e.isText()) {
        SysBeep();
        return true;
    }
    // Said before something is typed in vain.
    if (const Failure failure = e.modified ? Failure() : mayBegin(e.record())) {
        questions().report(failure);
        return true;
    }
    if (searchesList(character)) openList(true);
    // Who goes through the fields with Tab and then presses Return means no empty line in place of the text.
    if (character == '\r' && e.isSelected()) e.text->QTESetSelect(EndOfText, EndOfText);
    noteUndo(character == 8 || character == 0x7F ? Undo::Deleting : Undo::Typing);
    changeText([&] { e.text->QTEKey(character, modifiers); });
    e.modified = true;
    tellTyping(character == 8 || character == 0x7F ? Typing::Moved : Typing::Typed);
    followTyping();
    return true;
}

bool ActiveEdit::contains(Point16 point) {
    Edit &e = edit();
    if (e.kind == Edit::Nothing || e.kind == Edit::Row || !e.host->area().contains(point) || !isRowSeen())
        return false;
    if (text()) follow();
    return (text() ? e.text->QTEGetBounds() : e.host->placeOf(e.place)).contains(point);
}

// A double click beside a number, or on its sign, means all of it; so it does beside a value from a list.
static void selectBesideWords() {
    EditRecord &text = *edit().text;
    const auto [from, to] = text.QTEGetSelRange();
    const Text selected = text.QTEGetText().substr(size_t(from), size_t(to - from));
    const Clipped clipped;
    if (VIUFindWordEx(selected, 0).first == selected.size()) text.QTESetSelect(0, EndOfText);
}

void ActiveEdit::click(const MousePress &press) {
    Edit &e = edit();
    e.usedAt = TickCount();
    e.isByStep = false;
    const bool opens = e.hasList() && !isListOpen() && e.isSelected();
    closeList();
    if (e.kind == Edit::Buttons) return clickChoice(press);
    if (e.kind == Edit::Menu) return openMenu();
    if (e.kind == Edit::Container && press.clicks == 2) return openContents();
    if (dragFrom(press) || !e.text || e.kind != Edit::Typed) return;
    e.text->QTEClick(press.at, press.modifiers & ShiftKey, press.clicks == 2);
    if (press.clicks == 2 && text() && e.isValue()) selectBesideWords();
    e.undo.clicked = true;
    tellTyping(Typing::Moved);
    if (opens) openSoon();
}

// ---- Drawing

void follow() {
    Edit &e = edit();
    const Point16 corner = e.host->placeOf(e.place).topLeft(), moved = corner - e.corner;
    const Rect16 area = e.host->area();
    if (moved == Point16() && area == e.area) return;
    e.corner = corner;
    e.text->QTEOffsetView(moved.h, moved.v);
    if (area != e.area) e.text->QTESetExpandOpt(expansion());
    e.area = area;
    placeList();
}

bool isRowSeen() {
    const Edit &e = edit();
    const int portal = e.kind == Edit::Nothing || e.kind == Edit::Row ? -1 : e.object().portal;
    const DrawSettings &drawing = e.host->drawing();
    if (portal < 0 || e.host->findMode() || !drawing.firstRow) return true;
    const int behind = e.place.row - drawing.firstRow(portal);
    return behind >= 0 && behind < portalRows(e.host->layout(), portal).count;
}

static bool isOutOfSight() {
    return sectRect(edit().host->placeOf(edit().place), edit().host->area()).isEmpty();
}

void showField() {
    const Edit &e = edit();
    if (!isRowSeen()) e.host->showRow(e.object().portal, e.place.row);
    if (!isScriptRunning() && isOutOfSight()) scrollToField();
}

void scrollToField() {
    const Edit &e = edit();
    if (!isRowSeen()) e.host->showRow(e.object().portal, e.place.row);
    if (isOutOfSight()) e.host->showRecord(); // places end long before long lists do
    e.host->scrollTo(e.host->placeOf(e.place));
    if (!ActiveEdit::text() || e.isSelected()) return;
    follow();
    const Clipped clipped;
    e.text->QTESelView(false); // its lines may be elsewhere
}

void drawText() {
    follow();
    edit().text->QTEUpdate();
}

void drawRow() {
    Edit &e = edit();
    const DrawSettings &drawing = e.host->drawing();
    const PortalRows rows = portalRows(e.host->layout(), e.place.object);
    const int first = drawing.firstRow ? drawing.firstRow(e.place.object) : 1;
    Canvas &canvas = e.host->window().port();
    canvas.foreColor(FrameColour);
    canvas.setPen({{}, {2, 2}, Mode::Copy, Patterns::Black, false});
    canvas.frameRect(toUnits(offsetRect(rows.first, 0, (e.place.row - first) * rows.step), drawing));
    canvas.penNormal();
    canvas.foreColor(Black);
}

void ActiveEdit::draw() {
    Edit &e = edit();
    if (e.kind == Edit::Nothing) return;
    const Clipped clipped;
    Canvas &canvas = e.host->window().port();
    if (e.kind == Edit::Row) return drawRow();
    if (e.kind == Edit::Typed) drawText();
    const Rect16 box = e.kind == Edit::Typed ? e.text->QTEGetBounds() : e.host->placeOf(e.place);
    canvas.foreColor(FrameColour);
    canvas.penNormal();
    canvas.frameRect(insetRect(box, -1, -1));
    if (e.kind == Edit::Container) {
        for (const ContainerTools &tools : containerTools())
            if (tools.drawn) tools.drawn();
    }
    if (e.kind == Edit::Buttons) drawChoice();
    canvas.foreColor(Black);
}

void ActiveEdit::idle() {
    openPending(); // it had to wait
    if (!text()) return;
    if (isListOpen() && !edit().host->window().widget()->hasFocus()) closeList();
    const Clipped clipped;
    edit().text->QTEIdle();
}

} // namespace fields
