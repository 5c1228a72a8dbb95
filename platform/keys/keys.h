// Keys that are held down. Qt takes many of their repeats for new presses, the more the busier the machine
// is. And clicks, which are lost on X11 beside an open menu or list, and on Wayland go astray. Programs that
// are linked with this folder also answer screen readers where Qt would look for a word for ever.
#pragma once

class QEvent;
class QKeyEvent;
class QMouseEvent;
class QPointF;

namespace keys {

// Called before the QApplication is made. On Wayland Qt knows no window's place and hears of no logout:
// clicks choose what nobody sees, and what is being typed is lost. So the program goes by way of X where
// there is one, unless the person has chosen otherwise. Programs that it starts choose for themselves. When X
// goes before the program does, exit() is called on every desktop, and there is time to write.
void preferX();

// From now on actions, shortcuts and access keys whose autoRepeat is off do once what they do, however long
// their key is held down, and an access key's click is done before the next key. In dialogs Return is for the
// default button, or the push button in use, on every desktop. Lists open on their choice, and closed ones
// are not turned by the wheel. The second of two
// clicks comes as a double click to whatever window the first one has brought, and so does the second of two
// taps in one place. Called again, it sees keys and clicks before any filter installed meanwhile.
void watch();

// Whether the press comes from a key that is held down. Needs watch().
bool isRepeat(const QKeyEvent &press);

// Whether the press is the second of two clicks. Qt tells of it twice: by a press that becomes a double
// click, and by that.
bool isSecondClick(const QEvent &press);

// Gives a click that an open menu or list has taken to the window below it. `pressed`: where, on the screen.
// The menu is to be closed by then: coming later, that would end the click.
void passClick(const QPointF &pressed, const QMouseEvent &release);

} // namespace keys
