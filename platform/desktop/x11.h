// The X server, for wishes that Qt has no words for.
#pragma once

#include <xcb/xcb.h>

namespace desktop {

xcb_connection_t *connection();    // null on other screens
xcb_atom_t atom(const char *name); // only where there is a connection

} // namespace desktop
