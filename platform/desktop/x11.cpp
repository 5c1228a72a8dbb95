#include "platform/desktop/x11.h"

#include <QGuiApplication>

#include <cstdlib>
#include <cstring>
#include <memory>

namespace desktop {

xcb_connection_t *connection() {
    const auto *screen = qApp->nativeInterface<QNativeInterface::QX11Application>();
    return screen ? screen->connection() : nullptr;
}

xcb_atom_t atom(const char *name) {
    const std::unique_ptr<xcb_intern_atom_reply_t, decltype(&free)> reply(
        xcb_intern_atom_reply(connection(),
                              xcb_intern_atom(connection(), false, uint16_t(strlen(name)), name), nullptr),
        &free);
    return reply ? reply->atom : xcb_atom_t(XCB_NONE);
}

} // namespace desktop
