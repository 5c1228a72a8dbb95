#include "platform/desktop/desktop.h"
#include "platform/desktop/x11.h"

#include <QWidget>

namespace desktop {

// Qt adds to the wish when people last used this program, and GNOME takes it for an old one. Without a time
// it is new.
void bringToFront(QWidget &window) {
    window.raise();
    window.activateWindow();
    xcb_connection_t *const server = connection();
    if (!server) return;
    xcb_client_message_event_t wish{};
    wish.response_type = XCB_CLIENT_MESSAGE;
    wish.format = 32;
    wish.window = xcb_window_t(window.winId());
    wish.type = atom("_NET_ACTIVE_WINDOW");
    wish.data.data32[0] = 1; // from the program itself
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(server)).data->root;
    xcb_send_event(server, false, root,
                   XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                   reinterpret_cast<const char *>(&wish));
    xcb_flush(server);
}

} // namespace desktop
