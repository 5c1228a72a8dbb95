// Check boxes, radio buttons and pop-up menus of the field that is being edited.
#include "runtime/fields/edit.h"

#include "platform/keys/keys.h"
#include "platform/toolbox/fonts.h"
#include "platform/toolbox/menus.h"
#include "runtime/documents/samevalue.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMenu>
#include <QRegularExpression>
#include <algorithm>
#include <cctype>

namespace fields {
namespace {

constexpr int ValueMenu = 254, OtherDialog = 5042, ListDialog = 5019;
constexpr int ListTexts = 11, EmptyList = 18;

FoundLine findChoice(const Text &choice, Text &value, bool remove = false) {
    const Edit &e = edit();
    const DataType type = e.host->findMode() ? TextType : DataType(e.definition.dataType);
    return findValue(type, e.host->cursor().document()->formats(), choice, value, remove);
}

bool isHeld(Text value, const Text &choice) {
    return findChoice(choice, value).number > 0;
}

// As if nothing were turned.
std::vector<ChoicePlace> uprightPlaces() {
    Edit &e = edit();
    Rect16 points = repetitionRect(e.host->layout(), e.place.object, e.place.repetition);
    points = RotateRectQuarter(points, (e.object().rotation % 3600 + 3600) % 3600);
    return choicePlaces(e.choices, points, e.host->placeOf(e.place).topLeft(), e.format(),
                        e.host->cursor().document(), e.zoom());
}

std::vector<ChoicePlace> places() {
    std::vector<ChoicePlace> all = uprightPlaces();
    const Rect16 field = edit().host->placeOf(edit().place);
    for (ChoicePlace &one : all)
        for (Rect16 *rect : {&one.mark, &one.text})
            *rect = TurnRect(*rect, edit().object().rotation, field);
    return all;
}

void setValue(const Text &value) {
    edit().undo.clicked = true; // each choice is a step of its own
    changeSelection(Undo::Typing, [&] { edit().text->QTEInsert(value, false); });
}

// `replace`: the value is this one alone; with Shift, and for check boxes, it is one line among others.
void apply(const Text &value, bool replace, bool add) {
    Text now = edit().text->QTEGetText();
    if (replace && !(currentModifiers() & ShiftKey))
        now = value;
    else if (add)
        now += now.empty() || now.back() == '\r' ? value : '\r' + value;
    else if (findChoice(value, now, true).start == now.size() && !now.empty())
        now.pop_back(); // the last line leaves no empty one behind
    setValue(now);
}

// Typing replaces what lies between `from` and `to`.
std::optional<Text> askLines(int number, const Text &lines, size_t from, size_t to, const Text &name = {}) {
    constexpr int Lines = 3;
    dialogs::Dialog dialog(number, {name});
    dialog.setText(Lines, lines);
    dialog.show();
    dialog.selectText(Lines, int(from), int(to));
    return dialogs::confirmed(dialog) ? std::optional(dialog.text(Lines)) : std::nullopt;
}

void choose(int index) {
    Edit &e = edit();
    if (index < 0 || index >= int(e.choices.size())) return;
    const Choice choice = e.choices[size_t(index)];
    e.letters.clear();
    if (choice.kind == Choice::Edit) return editChoices();
    if (!e.writable) return questions().report({Fail::FieldNotWritable, {}, {}});
    const bool several = e.object().displayStyle == CheckBoxes;
    if (choice.kind == Choice::Other) {
        const FieldHost *host = e.host;
        Text held = e.text->QTEGetText();
        if (several && !held.empty() && held.back() != '\r') held += '\r'; // the ticked ones stay
        std::optional<Text> other = askLines(OtherDialog, held, several ? held.size() : 0, held.size());
        if (!other || !e.text || e.host != host) return;
        other->erase(other->find_last_not_of('\r') + 1); // Return doesn't end the dialog
        const std::optional<FieldValue> number = e.signedNumber(*other);
        const Text value = number ? asTyped(*number).text : *other;
        several ? setValue(value) : apply(value, true, true); // with several, the dialog has shown them all
    } else {
        apply(choice.value, !several, !isHeld(e.text->QTEGetText(), choice.value));
    }
}

bool canBeChosen(int index) {
    const Choice &choice = edit().choices[size_t(index)];
    return !choice.shown.empty() && choice.kind != Choice::Line;
}

// Through columns and rows as they are shown, round at their ends.
void moveTo(int key) {
    Edit &e = edit();
    constexpr int Round[] = {Qt::Key_Up, Qt::Key_Right, Qt::Key_Down, Qt::Key_Left};
    const int turns = (e.object().rotation / 900 % 4 + 4) % 4;
    key = Round[(std::ranges::find(Round, key) - Round + 4 - turns) % 4];
    const std::vector<ChoicePlace> all = uprightPlaces();
    if (all.empty()) return;
    const int count = all.back().choice + 1;
    int rows = 1; // in the first column
    while (rows < count && std::ranges::none_of(
                               all,
                               [&](const ChoicePlace &one) {
                                   return one.choice == rows && one.mark.left != all[0].mark.left;
                               }))
        ++rows;
    const int columns = (count + rows - 1) / rows;
    int column = e.current / rows, row = e.current % rows;
    for (int tried = 0; tried < rows * columns; ++tried) {
        if (key == Qt::Key_Left || key == Qt::Key_Right)
            column = (column + (key == Qt::Key_Right ? 1 : -1) + columns) % columns;
        else
            row = (row + (key == Qt::Key_Down ? 1 : -1) + rows) % rows;
        const int next = column * rows + row;
        if (next >= count || !canBeChosen(next)) continue;
        e.current = next;
        return;
    }
}

// The next choice behind `from` whose value begins so, round at the end, else whose name does; -1: none.
int nextWith(const Text &typed, int from) {
    const Edit &e = edit();
    const int count = int(e.choices.size());
    int best = -1, quality = 0;
    for (int i = 1; i <= count; ++i) {
        const int at = (from + i) % count, fit = std::min(fitOf(e.choices[size_t(at)], typed), 2);
        if (fit <= quality || !canBeChosen(at)) continue;
        best = at;
        quality = fit;
    }
    return best;
}

// The choice whose whole value was typed, else the first that begins so; -1: none. A space behind is ignored.
int meantBy(const Text &word) {
    const Edit &e = edit();
    const Text whole = word.substr(0, word.find_last_not_of(' ') + 1);
    for (int i = 0; i < int(e.choices.size()); ++i) // -1 means -1,00, and not the -1,75 before it
        if (canBeChosen(i) && isHeld(whole, e.choices[size_t(i)].value)) return i;
    return nextWith(word, -1);
}

// Among buttons letters typed quickly belong together.
void typeAhead(char character) {
    Edit &e = edit();
    const uint32_t now = TickCount(), quick = uint32_t(QApplication::doubleClickInterval()) * 60 / 1000;
    if (e.letters.size() >= 19 || now - e.lettersAt > quick) e.letters.clear();
    e.letters += character;
    e.lettersAt = now;
    const int found = nextWith(e.letters, std::max(0, e.current));
    if (found >= 0) e.current = found;
}

// Tab stores what was found in a menu, also for those who don't look: all letters count, however slowly they
// are typed. Where no value begins so, the same one again goes on to the next value (not a digit: "11" is a
// number).
void typeInMenu(char character) {
    Edit &e = edit();
    const bool repeats = e.letters == Text(1, character) && !isdigit(uint8_t(character));
    const int found = meantBy(e.letters + character);
    if (found >= 0 || !repeats) e.letters += character;
    e.current = found < 0 && repeats ? nextWith(e.letters, e.current) : found;
}

bool isArrow(int key) {
    return key == Qt::Key_Left || key == Qt::Key_Right || key == Qt::Key_Up || key == Qt::Key_Down;
}

bool isCommand(const KeyPress &key) {
    return key.modifiers & (CommandKey | OptionKey);
}

// An open menu is left as any other field is: by Tab for the next one, by a click for what was clicked, by
// the key of a command. Who has typed a value means it; what arrows have marked only keys take along.
class MenuInput : public QObject {
public:
    int direction = 0; // that Tab goes on in
    int found = -1;    // the choice that is taken along

protected:
    bool eventFilter(QObject *menu, QEvent *event) override {
        auto &shown = static_cast<QMenu &>(*menu);
        if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonRelease)
            return clicksBeside(shown, static_cast<QMouseEvent &>(*event));
        if (event->type() != QEvent::KeyPress) return false;
        const auto &pressed = static_cast<QKeyEvent &>(*event);
        const int key = pressed.key();
        std::function<void()> command;
        if (pressed.modifiers() & (Qt::ControlModifier | Qt::MetaModifier))
            command = Menus::commandOf(pressed.keyCombination());
        if (key == Qt::Key_Tab || key == Qt::Key_Backtab || command) {
            if (!command) direction = key == Qt::Key_Tab ? 1 : -1;
            found = edit().current; // the mouse may have marked others on its way
            shown.close();
            if (command) command(); // waits as all input does from now on: it may close the field's window
            return true;
        }
        Edit &e = edit();
        if (e.kind != Edit::Menu || e.choices.empty()) return false;
        if (isArrow(key)) {
            e.letters.clear();
            const QAction *const before = shown.activeAction();
            menu->event(event);
            if (shown.activeAction() != before)
                e.current = int(shown.actions().indexOf(shown.activeAction()));
            return true;
        }
        const Text typed = toText(pressed.text());
        const bool isWritten = !typed.empty() && pressed.text()[0].isPrint();
        if (key == Qt::Key_Backspace) {
            if (!e.letters.empty() && !m_ledOn) e.letters.pop_back();
            m_ledOn = false;
            e.current = e.letters.empty() ? -1 : meantBy(e.letters);
        } else if (isWritten && (typed[0] != ' ' || !e.letters.empty())) {
            const size_t before = e.letters.size();
            for (const char character : typed) // "1/2" may be one key
                typeInMenu(character);
            m_ledOn = e.letters.size() == before;
        } else { // what was typed fits none: Return would mark the first one, and then choose it
            const bool chooses = key == Qt::Key_Return || key == Qt::Key_Enter;
            return chooses && !e.letters.empty() && !shown.activeAction();
        }
        shown.setActiveAction(shown.actions().value(e.current)); // one for each choice
        return true;
    }

private:
    bool m_ledOn = false; // the last letter only led on to the next value, and is not among the others
    std::optional<QPointF> m_pressed; // beside the menu, on the screen

    // The menu goes with the release: coming later, that would end the click which is passed on.
    bool clicksBeside(QMenu &menu, const QMouseEvent &event) {
        if (event.type() == QEvent::MouseButtonPress) {
            m_pressed.reset();
            if (!menu.rect().contains(event.position().toPoint())) m_pressed = event.globalPosition();
            return m_pressed.has_value();
        }
        if (!m_pressed) return false; // it has opened the menu, or chooses there
        menu.close();                 // input waits from now on, until what opened the menu is done with it
        if (!ActiveEdit::isActive()) return true;
        const QPoint inWindow = edit().host->window().widget()->mapFromGlobal(m_pressed->toPoint());
        const bool isField = ActiveEdit::contains({int16_t(inWindow.x()), int16_t(inWindow.y())});
        if (isField) return true;
        if (!edit().letters.empty()) found = edit().current;
        keys::passClick(*m_pressed, event);
        return true;
    }
};

} // namespace

int fitOf(const Choice &choice, const Text &typed) {
    const auto &[value, shown, kind] = choice;
    if (IUMagIDString(visible(value), visible(typed)) == 0) return 3;
    if (dialogs::beginsWith(value, typed)) return 2;
    const Text line = shown + ' '; // a blank typed behind it does no harm
    const bool hasName = kind == Choice::Value && shown.starts_with(value + "  ");
    return dialogs::beginsWith(line, typed) ||
           (hasName && dialogs::beginsWith(std::string_view(line).substr(value.size() + 2), typed));
}

void loadChoices() {
    Edit &e = edit();
    const int offered = e.kind == Edit::Menu      ? OfferOther | OfferEdit
                        : e.kind == Edit::Buttons ? int(OfferOther)
                                                  : int(OfferEdit);
    Document &document = *e.host->cursor().document();
    const size_t most = e.kind == Edit::Buttons ? MostListed : SIZE_MAX;
    const Answer<std::vector<Choice>> choices =
        choicesOf(document, e.format().valueList, e.object().fieldOptions & offered, most,
                  DataType(e.definition.dataType));
    e.choices = choices.valueOr({});
    e.noChoices = whyNoChoices(choices.failure());
    if (e.noChoices.empty()) e.noChoices = GetIndString(ListTexts, EmptyList);
    for (Choice &choice : e.choices)
        if (choice.kind == Choice::Value)
            choice.value = asTyped({TextType, {choice.value, {}, {}}, 0, &document}).text;
}

bool ActiveEdit::replacesValue(const Text &inserted) {
    static const QRegularExpression severalNumbers("\\d\\D+\\d"), wholeNumber("^(?!0+$)\\d.*\\d$"),
        sign("[^\\w\\s]$"), blank("\\s$");
    const Edit &e = edit();
    if (e.isSelected()) return false; // typing replaces it, and reading a long list takes time
    const QString text = toQString(inserted), held = toQString(e.text->QTEGetText());
    if (e.definition.dataType == DateType || e.definition.dataType == TimeType)
        return text.contains(severalNumbers);
    if (e.text->QTEIsSelected()) return false;
    if (!e.isText() && text.trimmed().contains(wholeNumber)) return !held.contains(sign);
    if ((text.size() == 1 && text[0].isDigit()) || visible(inserted).empty() || !e.hasList() ||
        held.contains(blank))
        return false;
    const Answer<std::vector<Choice>> choices =
        choicesOf(*e.host->cursor().document(), e.format().valueList, 0, SIZE_MAX);
    return choices && std::ranges::any_of(*choices, [&](const Choice &choice) {
               return choice.kind == Choice::Value &&
                      IUMagIDString(visible(choice.value), visible(inserted)) == 0;
           });
}

QFont listFont() {
    const Edit &e = edit();
    const TextStyle style = charStyle(e.format().text, e.host->cursor().document(), e.zoom()).text;
    QFont font(fontName(drawnFont(style.font)));
    font.setPixelSize(style.size);
    font.setBold(style.face & Face::Bold);
    font.setItalic(style.face & Face::Italic);
    return font;
}

int firstHeld() {
    const Edit &e = edit();
    const Text value = e.text->QTEGetText();
    const auto held = std::ranges::find_if(e.choices, [&](const Choice &choice) {
        return choice.kind == Choice::Value && isHeld(value, choice.value);
    });
    return held == e.choices.end() ? 0 : int(held - e.choices.begin());
}

void openPending() {
    Edit &e = edit();
    if (!e.pending || isScriptRunning() || dialogs::isDialogUp() || Action::current() || isOccupied()) return;
    e.pending = false;
    if (QApplication::activePopupWidget()) return; // whoever has a menu open wants that one
    e.kind == Edit::Menu ? openMenu() : openList(true);
}

void ActiveEdit::keepListClosed() {
    edit().pending = false;
    closeList();
}

void openMenu() {
    Edit &e = edit();
    e.pending = false;
    showField();
    const Text value = e.text->QTEGetText();
    Menu menu(ValueMenu, "");
    int current = 0;
    for (size_t i = 0; i < e.choices.size(); ++i) {
        const Choice &choice = e.choices[i];
        const int item = int(i) + 1;
        if (choice.kind == Choice::Line) {
            menu.appendSeparator();
            continue;
        }
        menu.append(choice.shown.empty() ? " " : doubleAmpersands(toQString(choice.shown)), item);
        const bool held = choice.kind == Choice::Value && isHeld(value, choice.value);
        if (held && current == 0) current = item;
        menu.checkItem(item, held || (choice.kind == Choice::Other && !value.empty() && current == 0));
    }
    if (e.choices.empty()) {
        menu.append(toQString(e.noChoices), 1);
        menu.enableItem(1, false);
    }
    if (e.letters.empty())
        e.current = -1;
    else
        current = e.current + 1; // typed before it opened
    const Rect16 box = e.host->placeOf(e.place);
    menu.widget()->setFont(listFont());
    menu.widget()->setMinimumWidth(box.width());
    MenuInput input;
    menu.widget()->installEventFilter(&input);
    FieldHost *const host = e.host;
    const FieldPlace place = e.place;
    const QPoint at = host->window().toScreen({int16_t(box.left + 1), int16_t(box.top + 1)});
    const Command chosen = PopUpMenuSelect(menu, at, current);
    if (e.host != host || e.place != place || e.kind != Edit::Menu) return; // gone meanwhile
    e.letters.clear();
    if (chosen.item > 0) return choose(chosen.item - 1);
    if (input.found >= 0 && e.choices[size_t(input.found)].kind == Choice::Value) {
        if (!e.writable) return questions().report({Fail::FieldNotWritable, {}, {}});
        setValue(e.choices[size_t(input.found)].value); // alone, though Shift is held to go back
        if (e.modified || e.host != host) return;       // it was refused
    }
    if (input.direction != 0) ActiveEdit::enterNext(*host, input.direction > 0);
}

bool choiceKey(const KeyPress &key) {
    Edit &e = edit();
    if (isCommand(key)) return false;
    const bool deletes = key.key == Qt::Key_Delete || key.key == Qt::Key_Backspace;
    if (e.kind == Edit::Row) return false; // deleting records is a command
    if (deletes) {
        if (const int16_t code = ActiveEdit::clearSelection()) questions().report({code, {}, {}});
        return true;
    }
    const bool opens = key.key == Qt::Key_Space || key.key == Qt::Key_Return;
    if (e.kind == Edit::Menu) {
        e.letters.clear();
        if (uint8_t(key.character) > ' ' && !e.choices.empty()) {
            typeInMenu(key.character);
        } else if (!opens && key.key != Qt::Key_Escape && !isArrow(key.key)) {
            return false;
        }
        openMenu();
        return true;
    }
    if (e.kind != Edit::Buttons) return false;
    loadChoices(); // as for a click
    if (e.choices.empty()) return false;
    if (key.key == Qt::Key_Escape)
        e.current = -1;
    else if (opens && e.current >= 0)
        choose(e.current);
    else if (isArrow(key.key) && e.current >= 0)
        moveTo(key.key);
    else if (isArrow(key.key) || opens)
        e.current = 0;
    else if (uint8_t(key.character) > ' ')
        typeAhead(key.character);
    else
        return false;
    if (!e.host) return true;
    showField();
    e.host->redraw(e.host->placeOf(e.place));
    return true;
}

void clickChoice(const MousePress &press) {
    Edit &e = edit();
    loadChoices(); // a script may have changed what is shown
    for (const ChoicePlace &place : places()) {
        const Rect16 both = unionRect(place.mark, place.text);
        if (!both.contains(press.at)) continue;
        if (!TrackMouseInRect(e.host->window(), both) || e.kind != Edit::Buttons) return;
        e.current = -1;
        choose(place.choice);
        return;
    }
}

void drawChoice() {
    Edit &e = edit();
    for (const ChoicePlace &place : places()) {
        if (place.choice != e.current) continue;
        Canvas &canvas = e.host->window().port();
        canvas.frameRoundRect(insetRect(unionRect(place.mark, place.text), -2, -1), 6, 6);
    }
}

// ---- The dialog for a list's values

void editChoices() {
    Edit &e = edit();
    Document &document = *e.host->cursor().document();
    Answer<ValueList> list = valueList(document, e.format().valueList);
    if (!list || list->isFromField()) return questions().report({Fail::DefinitionsInUse, {}, {}});
    const Answer<KeyLock> lock = lockKey(document, at::ValueLists, Fail::DefinitionsInUse);
    if (!lock) return questions().report(lock.failure());
    FieldHost *const host = e.host;
    const int id = document.id();
    const std::optional<Text> values = askLines(ListDialog, list->values, 0, 0, list->name);
    if (!values || !documentById(id)) return;
    list->values = *values;
    Action action;
    Failure failure = writeValueList(document, *list);
    if (!failure) failure = action.commit();
    if (failure) questions().report(failure);
    if (e.host == host && e.text) loadChoices();
}

} // namespace fields
