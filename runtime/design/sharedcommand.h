// Commands that do one thing with records and another in layout mode.
#pragma once

#include "runtime/commands/commands.h"

namespace design {
using namespace commands;

inline bool draws(const CommandCall &call) {
    return call.window && call.window->mode() == LayoutMode;
}

// A command that records have too: the row that was there serves the other modes.
template <int menu, int item> struct Shared {
    static inline CommandRow before;
    static inline Failure (*inLayout)(CommandCall &) = nullptr;
    static inline bool (*mayInLayout)(const CommandCall &) = nullptr; // null: as elsewhere

    static bool enabled(const CommandCall &call) {
        if (draws(call)) return mayInLayout(call);
        return meets(before.needs, call) && (!before.enabled || before.enabled(call));
    }
    static Failure run(CommandCall &call) {
        if (!draws(call)) return before.run(call);
        return inLayout(call);
    }
    static CommandRow row(Failure (*run)(CommandCall &), bool (*may)(const CommandCall &)) {
        before = *findCommand({menu, item});
        inLayout = run;
        mayInLayout = may;
        if (!may)
            return {{menu, item}, before.needs, before.leave, before.enabled, Shared::run, before.checked};
        return {{menu, item}, Needs::Window, before.leave, enabled, Shared::run, before.checked};
    }
};

} // namespace design
