// The catalogue's small windows: the start picture, tips, information, and the help that F1 opens.
#pragma once

#include <QString>

class QWidget;

namespace catalogue {

// The start picture, frmAbout. It goes when it is clicked, when another window comes to the front, and when
// ChiudiSplash() is called.
void MostraSplash();
void ChiudiSplash();

// The same picture until the user has seen enough of it.
void MostraAbout(QWidget *owner);

// The system and this program, frmSysInfo.
void MostraSysInfo(QWidget *owner);

// The tips of a group, frmSin: "MAIN", "ORDINE", "ELEMULT", "RAGGRUPP" or "GRAFICI". Returns when the user
// closes it. A group without tips shows nothing.
void MostraSuggerimenti(const QString &group, QWidget *owner);

// From now on F1 opens the help at the page of the window it is pressed in. A window whose topic is not that
// of its name sets the property "helpContext" to a number.
void AttivaGuida();

} // namespace catalogue
