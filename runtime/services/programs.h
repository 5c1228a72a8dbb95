// Other programs on this computer. What they are given may lie anywhere: paths are absolute.
#pragma once

#include "runtime/scripts/steps.h"

#include <QStringList>

namespace services {
using namespace scripts;

// Waits for it, showing a progress dialog with this number after a moment, and gives its exit code; Stopped
// when the person does not want to wait. Absent: there is no such program, or it crashed.
Answer<int> runProgram(const QString &program, const QStringList &arguments, const QByteArray &input,
                       int progress);

// One that shows something to the person: it goes on by itself, and has worked when it is still there after
// two seconds. Some desktops answer only when it is closed. Without `toFront` it is asked to leave the
// keyboard where it is.
Answer<int> showProgram(const QString &program, const QStringList &arguments, bool toFront = true);
// With the program that the desktop has for it, an address too. Fail::NotAvailable: there is none.
Failure openWithDesktop(const QString &pathOrAddress, bool toFront = true);
// Starts a program, in its own folder; it goes on when this one ends.
Failure startProgram(const QString &path, const QStringList &arguments, bool toFront = true);
Failure printFile(const QString &path);

// Addresses need no scheme ("www.esempio.it", "anna@esempio.it").
bool hasKnownScheme(const QString &address); // one that browsers, mail and telephone programs take
Failure openAddress(const QString &address, bool fromRecord, bool toFront = true);

} // namespace services
