// Where texts stand in boxes that are higher than they are: the last items of the menu Allineamento.
#include "runtime/design/objectdialogs.h"
#include "runtime/design/sharedcommand.h"

namespace design {
namespace {

constexpr int First = 6; // above, in the middle, below
constexpr unsigned Shift = 7, Mask = 3 << Shift; // in a text format's flags

bool hasText(const LaidObject &object) {
    return object.kind == LayoutObject::TextObject || (object.kind == LayoutObject::Field && object.dataType != ContainerType);
}

template <class Use> void eachText(Layout &layout, const Selection &selection, Use use) {
    for (const Block &block : selectedBlocks(layout, selection))
        for (int i = block.first; i <= block.last && !isLocked(layout, block); ++i)
            if (hasText(layout.objects[size_t(i)])) use(layout.objects[size_t(i)].data.field.text);
}

int placeNow(const CommandCall &call) { // -1: no text, or they differ
    const Editor &editor = editorOf(call.window->document());
    Layout layout = editor.layout();
    int place = -2;
    eachText(layout, editor.selection(), [&](const documents::TextFormat &format) {
        const int its = int((format.flags & Mask) >> Shift);
        place = place == -2 || place == its ? its : -1;
    });
    return std::max(place, -1);
}

bool mayPlace(const CommandCall &call) {
    if (!draws(call)) return false;
    const Editor &editor = editorOf(call.window->document());
    Layout layout = editor.layout();
    bool any = false;
    eachText(layout, editor.selection(), [&](const documents::TextFormat &) { any = true; });
    return any;
}

template <int place> Failure setPlace(CommandCall &call) {
    editorOf(call.window->document()).change([](Layout &layout, Selection &selection) {
        eachText(layout, selection, [](documents::TextFormat &format) { format.flags = uint16_t((format.flags & ~Mask) | place << Shift); });
    });
    return {};
}
template <int place> bool isPlace(const CommandCall &call) {
    return draws(call) && placeNow(call) == place;
}

} // namespace

void addVerticalCommands() {
    static const CommandRow rows[] = {
        {{Do::AlignmentMenu, First}, Needs::Window, {}, mayPlace, setPlace<0>, isPlace<0>},
        {{Do::AlignmentMenu, First + 1}, Needs::Window, {}, mayPlace, setPlace<1>, isPlace<1>},
        {{Do::AlignmentMenu, First + 2}, Needs::Window, {}, mayPlace, setPlace<2>, isPlace<2>},
    };
    addCommands(rows);
}

} // namespace design
