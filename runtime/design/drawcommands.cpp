// The commands of layout mode: the menu Disponi, and what the Edit menu does there.
#include "runtime/design/layoutmode.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/design/partdialogs.h"
#include "runtime/design/sharedcommand.h"

#include <cmath>

namespace design {
namespace {

enum Arrange {
    Duplicate = 1,
    Group,
    Ungroup,
    Lock,
    Unlock,
    ToFront,
    Forward,
    Backward,
    ToBack,
    AlignObjects,
    SnapGrid,
    ShowGuides,
    Parts,
    ChangePart,
    TabOrder,
    Grid,
    ShowRulers,
    TurnRight,
    TurnLeft,
    TurnOver,
    Button,
    ShowPaper,
    ToTools
};
constexpr int ArrangeMenu = 23, AskUngroup = 3416;
constexpr int FirstSign = 21, LastSign = 25, InsertField = 26; // of the menu Inserisci

Editor &editorOf(const CommandCall &call) {
    return design::editorOf(call.window->document());
}
bool isSelected(const CommandCall &call) {
    return draws(call) && !editorOf(call).selection().empty();
}

// Whether one of the selected objects is so, and how many there are.
template <bool (*fits)(const Layout &, const Block &), int least = 1>
bool hasSelected(const CommandCall &call) {
    if (!draws(call) || int(editorOf(call).selection().size()) < least) return false;
    const Layout &layout = editorOf(call).layout();
    return std::ranges::any_of(selectedBlocks(layout, editorOf(call).selection()),
                               [&](const Block &block) { return fits(layout, block); });
}
bool isUnlocked(const Layout &layout, const Block &block) {
    return !isLocked(layout, block);
}
bool isGroup(const Layout &, const Block &block) {
    return block.first != block.last;
}

Failure change(CommandCall &call, const std::function<void(Layout &, Selection &)> &apply) {
    editorOf(call).change(apply);
    return {};
}

// Locked ones stay as they are, which is told.
Failure changeUnlocked(CommandCall &call, const std::function<void(Layout &, Selection &)> &apply) {
    const bool locked = hasSelected<isLocked>(call);
    change(call, apply);
    return locked ? Fail::ObjectsLocked : Failure();
}

Failure duplicateObjects(CommandCall &call) {
    duplicateSelected(editorOf(call), call.window->document(), {});
    return {};
}

Failure groupObjects(CommandCall &call) {
    return change(call, [](Layout &layout, Selection &selection) { selection = group(layout, selection); });
}

Failure ungroupObjects(CommandCall &call) {
    const Layout &layout = editorOf(call).layout();
    const bool anyButton =
        std::ranges::any_of(selectedBlocks(layout, editorOf(call).selection()), [&](const Block &block) {
            return layout.objects[size_t(block.last)].stepCode != 0 && !isLocked(layout, block);
        });
    const bool buttons = anyButton && questions().confirm(AskUngroup);
    return changeUnlocked(call, [buttons](Layout &layout, Selection &selection) {
        selection = ungroup(layout, selection, buttons);
    });
}

template <bool locked> Failure lockObjects(CommandCall &call) {
    return change(call, [](Layout &layout, Selection &selection) { setLocked(layout, selection, locked); });
}

template <bool forward, bool oneStep> Failure restackObjects(CommandCall &call) {
    return change(call,
                  [](Layout &layout, Selection &selection) { restack(layout, selection, forward, oneStep); });
}

// Three boxes, aligned as chosen.
void drawAligned(Canvas &canvas, const Rect16 &box, Align across, Align down) {
    Layout layout;
    addPart(layout, Body, 1000);
    constexpr Rect16 Boxes[] = {{4, 30, 30, 44}, {26, 4, 40, 24}, {66, 48, 96, 58}};
    for (const Rect16 &each : Boxes)
        addShape(layout, LayoutObject::Rectangle, each, {});
    arrange(layout);
    align(layout, {1, 2, 3}, across, down);
    canvas.backColor(White);
    canvas.eraseRect(box);
    canvas.foreColor(0xD8B090);
    for (const LaidObject &object : layout.objects)
        canvas.paintRect(offsetRect(object.rect, box.left + 4, box.top + 4));
    canvas.foreColor(Black);
}

Failure alignObjects(CommandCall &call) {
    enum Item { Ok = 1, Cancel = 2, Down = 3, Across = 8, Sample = 15 };
    WindowStateRecord state = windowState(call.window->document());
    dialogs::Dialog dialog(5012);
    dialog.setChecked(Across + std::min<int>(state.alignment[0], 4)); // as the last time
    dialog.setChecked(Down + std::min<int>(state.alignment[1], 4));
    Align across{}, down{};
    const auto read = [&](int) {
        down = Align(dialog.radio(Down, Down + 4) - Down),
        across = Align(dialog.radio(Across, Across + 4) - Across);
        dialog.redraw(Sample);
    };
    dialog.setDraw(Sample,
                   [&](Canvas &canvas, const Rect16 &box, bool) { drawAligned(canvas, box, across, down); });
    if (!confirmed(dialog, read)) return Fail::Stopped;
    read(0);
    state.alignment = {uint8_t(across), uint8_t(down)};
    if (const Failure failure = keepWindowState(call.window->document(), state)) return failure;
    return change(call,
                  [&](Layout &layout, Selection &selection) { align(layout, selection, across, down); });
}

Failure buttonCommand(CommandCall &call) {
    makeButton(editorOf(call), call.window->document());
    return {};
}

template <int tenths> Failure turnObjects(CommandCall &call) {
    return changeUnlocked(call,
                          [](Layout &layout, Selection &selection) { turn(layout, selection, tenths); });
}

template <uint32_t flag> Failure toggleView(CommandCall &call) {
    WindowStateRecord state = windowState(call.window->document());
    state.flags ^= flag;
    const Failure failure = keepWindowState(call.window->document(), state);
    call.window->contentChanged();
    return failure;
}
template <uint32_t flag> bool isShown(const CommandCall &call) {
    return windowState(call.window->document()).flags & flag;
}

Failure parts(CommandCall &call) {
    setUpParts(editorOf(call), call.window->document());
    return {};
}
Failure changePartCommand(CommandCall &call) {
    changeSelectedPart(editorOf(call), call.window->document());
    return {};
}
Failure tabOrder(CommandCall &call) {
    orderTabs(*call.window);
    return {};
}
Failure toTools(CommandCall &call) {
    focusTools(*call.window);
    return {};
}
// The spacing is shown in the unit chosen beside it.
Failure setGrid(CommandCall &call) {
    enum Item { Ok = 1, Cancel = 2, Rulers = 3, Spacing = 6, SpacingUnit = 7 };
    constexpr double Points[] = {72, 72 / 2.54, 1}; // of inches, centimetres and pixels, as files have them
    constexpr int Widest = 216, UnitNames = 19;
    WindowStateRecord state = windowState(call.window->document());
    std::vector<dialogs::Dialog::Choice> units;
    for (int unit = 0; unit < 3; ++unit)
        units.emplace_back(GetIndString(UnitNames, 3 + unit));
    dialogs::Dialog dialog(5016);
    const int unit = int(call.window->rulerUnit());
    dialog.setChoices(Rulers, units, unit + 1);
    dialog.setChoices(SpacingUnit, units, unit + 1);
    double points = state.gridSpacing;
    const auto show = [&] {
        const double each = Points[dialog.choice(SpacingUnit) - 1];
        dialog.setRealRange(Spacing, 1 / each, Widest / each, each == 1 ? 0 : 3);
        dialog.setReal(Spacing, points / each);
    };
    show();
    dialog.selectText(Spacing);
    const bool done = confirmed(dialog, [&](int item) {
        if (item == SpacingUnit) return show();
        points = dialog.real(Spacing) * Points[dialog.choice(SpacingUnit) - 1];
    });
    if (!done) return Fail::Stopped;
    state.gridSpacing = int16_t(std::clamp<long>(
        std::lround(dialog.real(Spacing) * Points[dialog.choice(SpacingUnit) - 1]), 1, Widest));
    call.window->setRulerUnit(RulerUnit(dialog.choice(Rulers) - 1));
    const Failure failure = keepWindowState(call.window->document(), state);
    editorOf(call).select(editorOf(call).selection()); // its place in the new unit
    return failure;
}
bool isPartSelected(const CommandCall &call) {
    return draws(call) && editorOf(call).part() >= 0;
}

bool mayUndo(const CommandCall &call) {
    return editorOf(call).canUndo() || hasTyped(*call.window);
}
Failure undoCommand(CommandCall &call) {
    endTextEdit(*call.window);
    editorOf(call).undo();
    return {};
}
Failure clearCommand(CommandCall &call) {
    if (editedText(*call.window)) {
        if (EditRecord *text = textToReplace(*call.window)) text->QTEDelete();
        call.window->refresh();
        return {};
    }
    removeSelected(editorOf(call), false);
    return {};
}
Failure copyCommand(CommandCall &call) {
    return copySelected(*call.window);
}
Failure cutCommand(CommandCall &call) {
    if (Failure failure = copySelected(*call.window)) return failure;
    return clearCommand(call);
}
Failure pasteCommand(CommandCall &call) {
    return pasteIntoLayout(*call.window);
}
bool mayCopy(const CommandCall &call) {
    return isSelected(call) || editedText(*call.window);
}
bool mayClear(const CommandCall &call) {
    return mayCopy(call) || isPartSelected(call);
}

// ---- Into the text that is being typed: what stands there from now on, or signs for what changes
bool types(const CommandCall &call) {
    return draws(call) && editedText(*call.window);
}
Failure insert(CommandCall &call, const Text &text) {
    if (EditRecord *typed = textToReplace(*call.window)) typed->QTEInsert(text);
    call.window->refresh();
    return {};
}
template <DataType type> Failure insertNow(CommandCall &call) {
    return insert(call, CurrentDateTimeText(type, call.window->document().formats()));
}
Failure insertUser(CommandCall &call) {
    return insert(call, call.window->document().userName());
}
Failure insertSign(CommandCall &call) {
    constexpr const char *Signs[] = {"//", "::", "||", "##", "@@"};
    return insert(call, Signs[call.item - FirstSign]);
}
Failure insertField(CommandCall &call) {
    CatalogKey field;
    if (!askField(call.window->document(), field)) return Fail::Stopped;
    return insert(call, "<<" + fieldName(call.window->document(), field) + ">>");
}

Failure textRuler(CommandCall &call) {
    call.window->showTextRuler(!call.window->textRulerShown());
    return {};
}
Failure selectAllCommand(CommandCall &call) {
    if (EditRecord *text = editedText(*call.window)) {
        text->QTESetSelect(0, EndOfText);
        call.window->refresh();
        return {};
    }
    Selection all;
    for (const Block &block : blocksOf(editorOf(call).layout()))
        all.insert(idOf(editorOf(call).layout(), block));
    editorOf(call).select(all);
    return {};
}

template <int item> Failure leaveAndGoOn(CommandCall &call) {
    return leaveDrawing(*call.window) ? Shared<Do::FileMenu, item>::before.run(call) : Failure(Fail::Stopped);
}
// Paper gets the layout that the window has, which does not follow each step of its editor.
template <int item> Failure printDrawn(CommandCall &call) {
    const bool isTaken =
        leaveDrawing(*call.window) && call.window->goToLayout(Bytes(editorOf(call).layout().key));
    return isTaken ? Shared<Do::FileMenu, item>::before.run(call) : Failure(Fail::Stopped);
}

Failure drawMode(CommandCall &call) {
    return call.window->setMode(LayoutMode) ? Failure() : Failure(Fail::Stopped);
}
bool mayDraw(const CommandCall &call) {
    return call.window->document().may(PrivilegeDesignLayouts);
}

} // namespace

// What can be done with the selected objects now, with the texts of the menu bar; palettes open as they do
// there.
void showObjectMenu(Editor &editor, DocumentWindow &window, Point16 at) {
    constexpr int PopupMenu = 127;
    const Command line;
    const Command always[] = {Do::Cut,
                              Do::Copy,
                              Do::Paste,
                              Do::Clear,
                              line,
                              Do::TextFormat,
                              {Do::ValuesMenu, 1},
                              {Do::ValuesMenu, 2},
                              {Do::ValuesMenu, 3},
                              {Do::ValuesMenu, 4},
                              Do::FieldDisplay,
                              Do::ObjectPrinting,
                              line,
                              Do::LineWidth,
                              Do::LineColour,
                              Do::LinePattern,
                              Do::FillColour,
                              Do::FillPattern,
                              Do::ObjectBox,
                              line,
                              {ArrangeMenu, Duplicate},
                              {ArrangeMenu, Group},
                              {ArrangeMenu, Ungroup},
                              {ArrangeMenu, Lock},
                              {ArrangeMenu, Unlock},
                              line,
                              {ArrangeMenu, ToFront},
                              {ArrangeMenu, ToBack},
                              {ArrangeMenu, AlignObjects},
                              {ArrangeMenu, ChangePart}};
    adjustMenus();
    std::vector<Command> offered = objectVerbs(); // the first one is what a double click does
    offered.insert(offered.end(), std::begin(always), std::end(always));
    Menu menu(PopupMenu, {});
    const bool any = !editor.selection().empty() || editor.part() >= 0 || editedText(window);
    bool lineBefore = true;
    for (int i = 0; i < int(offered.size()); ++i) {
        const Command each = offered[size_t(i)];
        const Menu *source = Menus::GetMHandle(each.menu);
        if (!each.menu) {
            if (!std::exchange(lineBefore, true)) menu.appendSeparator();
            if (!any) break; // formats of new objects are the menu bar's
        } else if (source && source->itemEnabled(each.item)) {
            menu.append(source->itemText(each.item), i + 1);
            menu.setSubmenu(i + 1, source->submenu(each.item));
            lineBefore = false;
        }
    }
    const Command chosen =
        PopUpMenuSelect(menu, window.window().toScreen({int16_t(at.h + 2), int16_t(at.v + 2)}));
    if (chosen.item) choose(chosen.menu == PopupMenu ? offered[size_t(chosen.item - 1)] : chosen);
}

void addDrawCommands() {
    static const CommandRow rows[] = {
        {Do::DrawMode, Needs::Window | Needs::Writable, Leave::Record, mayDraw, drawMode, draws},
        {{ArrangeMenu, Duplicate}, Needs::Window, {}, isSelected, duplicateObjects},
        {{ArrangeMenu, Group}, Needs::Window, {}, hasSelected<isUnlocked, 2>, groupObjects},
        {{ArrangeMenu, Ungroup}, Needs::Window, {}, hasSelected<isGroup>, ungroupObjects},
        {{ArrangeMenu, Lock}, Needs::Window, {}, hasSelected<isUnlocked>, lockObjects<true>},
        {{ArrangeMenu, Unlock}, Needs::Window, {}, hasSelected<isLocked>, lockObjects<false>},
        {{ArrangeMenu, ToFront}, Needs::Window, {}, isSelected, restackObjects<true, false>},
        {{ArrangeMenu, Forward}, Needs::Window, {}, isSelected, restackObjects<true, true>},
        {{ArrangeMenu, Backward}, Needs::Window, {}, isSelected, restackObjects<false, true>},
        {{ArrangeMenu, ToBack}, Needs::Window, {}, isSelected, restackObjects<false, false>},
        {{ArrangeMenu, AlignObjects}, Needs::Window, {}, hasSelected<isUnlocked, 2>, alignObjects},
        {{ArrangeMenu, Button}, Needs::Window, {}, isSelected, buttonCommand},
        {{ArrangeMenu, TurnRight}, Needs::Window, {}, isSelected, turnObjects<900>},
        {{ArrangeMenu, TurnLeft}, Needs::Window, {}, isSelected, turnObjects<2700>},
        {{ArrangeMenu, TurnOver}, Needs::Window, {}, isSelected, turnObjects<1800>},
        {{ArrangeMenu, SnapGrid}, Needs::Window, {}, draws, toggleView<0x2>, isShown<0x2>},
        {{ArrangeMenu, ShowGuides}, Needs::Window, {}, draws, toggleView<0x8>, isShown<0x8>},
        {{ArrangeMenu, ShowRulers}, Needs::Window, {}, draws, toggleView<0x10>, isShown<0x10>},
        {{ArrangeMenu, ShowPaper}, Needs::Window, {}, draws, toggleView<0x20>, isShown<0x20>},
        {{ArrangeMenu, Parts}, Needs::Window, {}, draws, parts},
        {{ArrangeMenu, TabOrder}, Needs::Window, {}, draws, tabOrder},
        {{ArrangeMenu, ToTools}, Needs::Window, {}, draws, toTools},
        {{ArrangeMenu, Grid}, Needs::Window, {}, draws, setGrid},
        {{ArrangeMenu, ChangePart}, Needs::Window, {}, isPartSelected, changePartCommand},
    };
    addCommands(rows);
    const CommandRow shared[] = {
        Shared<3, 1>::row(undoCommand, mayUndo),
        Shared<3, 3>::row(cutCommand, mayCopy),
        Shared<3, 4>::row(copyCommand, mayCopy),
        Shared<3, 5>::row(pasteCommand, draws),
        Shared<3, 7>::row(clearCommand, mayClear),
        Shared<3, 9>::row(selectAllCommand, draws),
        Shared<6, 10>::row(textRuler, draws),
        Shared<10, 4>::row(insertNow<DateType>, types),
        Shared<10, 5>::row(insertNow<TimeType>, types),
        Shared<10, 6>::row(insertUser, types),
        Shared<Do::FileMenu, Do::Close.item>::row(leaveAndGoOn<Do::Close.item>, nullptr),
        Shared<Do::FileMenu, Do::Print.item>::row(printDrawn<Do::Print.item>, nullptr),
        Shared<Do::FileMenu, Do::PrintAtOnce.item>::row(printDrawn<Do::PrintAtOnce.item>, nullptr),
        Shared<Do::FileMenu, Do::PrintOnce.item>::row(printDrawn<Do::PrintOnce.item>, nullptr),
    };
    addCommands(shared);
    for (int item = FirstSign; item <= InsertField; ++item) {
        const CommandRow row{{Do::InsertMenu, item},
                             Needs::Window,
                             {},
                             types,
                             item <= LastSign ? insertSign : insertField,
                             nullptr};
        addCommands({&row, 1});
    }
}

} // namespace design
