// What the programs tell the desktop that they run on.
#pragma once

class QWidget;

namespace desktop {

// For a window that is to come up maximized, before it is shown.
void maximize(QWidget &window);

} // namespace desktop
