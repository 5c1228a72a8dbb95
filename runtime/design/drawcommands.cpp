// The commands of layout mode: the menu Disponi, and what the Edit menu does there.
#include "runtime/design/layoutmode.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/design/sharedcommand.h"

namespace design {
namespace {

enum Arrange { Duplicate = 1, Group, Ungroup, Lock, Unlock, ToFront, Forward, Backward, ToBack, AlignObjects, SnapGrid, ShowGuides, NewPart, ChangePart, TabOrder, Grid };
constexpr int ArrangeMenu = 23, AskUngroup = 3416, CopyStep = 6;

Editor &editorOf(const CommandCall &call) {
    return design::editorOf(call.window->document());
}
bool isSelected(const CommandCall &call) {
    return draws(call) && !editorOf(call).selection().empty();
}

Failure change(CommandCall &call, const std::function<void(Layout &, Selection &)> &apply) {
    editorOf(call).change(apply);
    return {};
}

Failure duplicateObjects(CommandCall &call) {
    return change(call, [&](Layout &layout, Selection &selection) {
        int dh = CopyStep, dv = CopyStep;
        keepInside(layout, boundsOf(layout, selection), dh, dv);
        selection = duplicate(layout, selection, dh, dv);
    });
}

Failure groupObjects(CommandCall &call) {
    return change(call, [](Layout &layout, Selection &selection) { selection = group(layout, selection); });
}

Failure ungroupObjects(CommandCall &call) {
    const Layout &layout = editorOf(call).layout();
    const bool anyButton = std::ranges::any_of(selectedBlocks(layout, editorOf(call).selection()),
                                               [&](const Block &block) { return layout.objects[size_t(block.last)].stepCode != 0; });
    const bool buttons = anyButton && questions().confirm(AskUngroup);
    return change(call, [buttons](Layout &layout, Selection &selection) { selection = ungroup(layout, selection, buttons); });
}

template <bool locked> Failure lockObjects(CommandCall &call) {
    return change(call, [](Layout &layout, Selection &selection) { setLocked(layout, selection, locked); });
}

template <bool forward, bool oneStep> Failure restackObjects(CommandCall &call) {
    return change(call, [](Layout &layout, Selection &selection) { restack(layout, selection, forward, oneStep); });
}

Failure alignObjects(CommandCall &call) {
    enum Item { Ok = 1, Cancel = 2, Down = 3, Across = 8 };
    dialogs::Dialog dialog(5012);
    dialog.setChecked(Down);
    dialog.setChecked(Across);
    if (!confirmed(dialog)) return Fail::Stopped;
    const auto down = Align(dialog.radio(Down, Down + 4) - Down), across = Align(dialog.radio(Across, Across + 4) - Across);
    return change(call, [&](Layout &layout, Selection &selection) { align(layout, selection, across, down); });
}

template <uint32_t flag> Failure toggleView(CommandCall &call) {
    WindowStateRecord state = windowState(call.window->document());
    state.flags ^= flag;
    const Failure failure = keepWindowState(call.window->document(), state);
    call.window->refresh();
    return failure;
}
template <uint32_t flag> bool isShown(const CommandCall &call) {
    return windowState(call.window->document()).flags & flag;
}

Failure newPart(CommandCall &call) {
    addNewPart(editorOf(call), call.window->document());
    return {};
}
Failure changePartCommand(CommandCall &call) {
    askPart(editorOf(call), call.window->document());
    return {};
}
Failure tabOrder(CommandCall &call) {
    orderTabs(*call.window);
    return {};
}
Failure setGrid(CommandCall &call) {
    enum Item { Ok = 1, Cancel = 2, Spacing = 6 };
    WindowStateRecord state = windowState(call.window->document());
    dialogs::Dialog dialog(5016);
    dialog.setRange(Spacing, 1, 216);
    dialog.setNumber(Spacing, state.gridSpacing);
    if (!confirmed(dialog)) return Fail::Stopped;
    state.gridSpacing = int16_t(dialog.number(Spacing));
    return keepWindowState(call.window->document(), state);
}
bool isPartSelected(const CommandCall &call) {
    return draws(call) && editorOf(call).part() >= 0;
}

bool mayUndo(const CommandCall &call) {
    return editorOf(call).canUndo();
}
Failure undoCommand(CommandCall &call) {
    endTextEdit(*call.window);
    editorOf(call).undo();
    return {};
}
Failure clearCommand(CommandCall &call) {
    if (EditRecord *text = editedText(*call.window)) {
        text->QTEDelete();
        call.window->refresh();
        return {};
    }
    removeSelected(editorOf(call));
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
bool mayClear(const CommandCall &call) {
    return isSelected(call) || isPartSelected(call);
}
Failure selectAllCommand(CommandCall &call) {
    if (EditRecord *text = editedText(*call.window)) {
        text->QTESetSelect(0, EndOfText);
        call.window->refresh();
        return {};
    }
    Selection all;
    for (const Block &block : blocksOf(editorOf(call).layout())) all.insert(idOf(editorOf(call).layout(), block));
    editorOf(call).select(all);
    return {};
}

Failure drawMode(CommandCall &call) {
    return call.window->setMode(LayoutMode) ? Failure() : Failure(Fail::Stopped);
}
bool mayDraw(const CommandCall &call) {
    return call.window->document().may(PrivilegeDesignLayouts);
}

} // namespace

// What can be done with the selected objects now, with the texts of the menu bar.
void showObjectMenu(Editor &, DocumentWindow &window, Point16 at) {
    constexpr int PopupMenu = 127;
    const Command line;
    const Command always[] = {Do::Cut, Do::Copy, Do::Paste, Do::Clear, line, Do::ObjectBox, Do::TextFormat, Do::ValueFormat, Do::FieldDisplay,
                               Do::ObjectPrinting, line, {ArrangeMenu, Duplicate}, {ArrangeMenu, Group}, {ArrangeMenu, Ungroup}, {ArrangeMenu, Lock},
                               {ArrangeMenu, Unlock}, line, {ArrangeMenu, ToFront}, {ArrangeMenu, ToBack}, {ArrangeMenu, AlignObjects}};
    std::vector<Command> offered = objectVerbs(); // the first one is what a double click does
    offered.insert(offered.end(), std::begin(always), std::end(always));
    Menu menu(PopupMenu, {});
    const CommandCall call = frontCall();
    bool lineBefore = true;
    for (int i = 0; i < int(offered.size()); ++i) {
        const Command each = offered[size_t(i)];
        const Menu *source = Menus::GetMHandle(each.menu);
        if (!each.menu) {
            if (!std::exchange(lineBefore, true)) menu.appendSeparator();
        } else if (source && isEnabled(each, call)) {
            menu.append(source->itemText(each.item), i + 1);
            lineBefore = false;
        }
    }
    const Command chosen = PopUpMenuSelect(menu, window.window().toScreen(at));
    if (chosen.item) choose(offered[size_t(chosen.item - 1)]);
}

void addDrawCommands() {
    static const CommandRow rows[] = {
        {Do::DrawMode, Needs::Window | Needs::Writable, Leave::Record, mayDraw, drawMode, draws},
        {{ArrangeMenu, Duplicate}, Needs::Window, {}, isSelected, duplicateObjects},
        {{ArrangeMenu, Group}, Needs::Window, {}, isSelected, groupObjects},
        {{ArrangeMenu, Ungroup}, Needs::Window, {}, isSelected, ungroupObjects},
        {{ArrangeMenu, Lock}, Needs::Window, {}, isSelected, lockObjects<true>},
        {{ArrangeMenu, Unlock}, Needs::Window, {}, isSelected, lockObjects<false>},
        {{ArrangeMenu, ToFront}, Needs::Window, {}, isSelected, restackObjects<true, false>},
        {{ArrangeMenu, Forward}, Needs::Window, {}, isSelected, restackObjects<true, true>},
        {{ArrangeMenu, Backward}, Needs::Window, {}, isSelected, restackObjects<false, true>},
        {{ArrangeMenu, ToBack}, Needs::Window, {}, isSelected, restackObjects<false, false>},
        {{ArrangeMenu, AlignObjects}, Needs::Window, {}, isSelected, alignObjects},
        {{ArrangeMenu, SnapGrid}, Needs::Window, {}, draws, toggleView<0x2>, isShown<0x2>},
        {{ArrangeMenu, ShowGuides}, Needs::Window, {}, draws, toggleView<0x8>, isShown<0x8>},
        {{ArrangeMenu, NewPart}, Needs::Window, {}, draws, newPart},
        {{ArrangeMenu, TabOrder}, Needs::Window, {}, draws, tabOrder},
        {{ArrangeMenu, Grid}, Needs::Window, {}, draws, setGrid},
        {{ArrangeMenu, ChangePart}, Needs::Window, {}, isPartSelected, changePartCommand},
    };
    addCommands(rows);
    const CommandRow shared[] = {
        Shared<3, 1>::row(undoCommand, mayUndo),
        Shared<3, 3>::row(cutCommand, isSelected),
        Shared<3, 4>::row(copyCommand, isSelected),
        Shared<3, 5>::row(pasteCommand, draws),
        Shared<3, 7>::row(clearCommand, mayClear),
        Shared<3, 9>::row(selectAllCommand, draws),
    };
    addCommands(shared);
}

} // namespace design
