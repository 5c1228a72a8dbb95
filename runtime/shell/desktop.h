// Solutions open with this program when a file manager's user clicks them.
#pragma once

#include <QString>

namespace shell {

// Tells the desktop of this user what a solution file is and that this program opens it, unless it knows
// already. Another program that the user has chosen for solutions stays chosen. Without a desktop, or where
// the user's data cannot be written, nothing happens.
void tellDesktop();

// The same for a program and a folder of data (usually ~/.local/share). True: something was new or out of
// date.
bool writeDesktopEntries(const QString &program, const QString &folder);

} // namespace shell
