// Where texts stand in boxes that are higher than they are: the last items of the menu Allineamento.
#include "runtime/design/selectedobjects.h"
#include "runtime/design/sharedcommand.h"

namespace design {
namespace {

constexpr int First = 6;                         // above, in the middle, below
constexpr unsigned Shift = 7, Mask = 3 << Shift; // in a text format's flags

bool hasText(const LaidObject &object) {
    return object.kind == LayoutObject::TextObject ||
           (object.kind == LayoutObject::Field && object.dataType != ContainerType);
}

bool mayPlace(const CommandCall &call) {
    return draws(call) && formatsOf(editorOf(call.window->document()), call.window->document(), hasText);
}

template <int place> Failure setPlace(CommandCall &call) {
    changeFormats(editorOf(call.window->document()), call.window->document(), hasText,
                  [](LaidObject &object) {
                      uint16_t &flags = object.data.field.text.flags;
                      flags = uint16_t((flags & ~Mask) | place << Shift);
                  });
    return {};
}

template <int place> bool isPlace(const CommandCall &call) {
    if (!draws(call)) return false;
    bool same = true;
    eachFormat(editorOf(call.window->document()), call.window->document(), hasText,
               [&](const LaidObject &object) {
                   same = same && (object.data.field.text.flags & Mask) >> Shift == place;
               });
    return same && mayPlace(call);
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
