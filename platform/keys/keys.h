// Keys that are held down. Qt takes many of their repeats for new presses, the more the busier the machine
// is.
#pragma once

class QKeyEvent;

namespace keys {

// From now on actions, shortcuts and access keys whose autoRepeat is off do once what they do, however long
// their key is held down. Called again, it sees keys before any filter installed meanwhile.
void watch();

// Whether the press comes from a key that is held down. Needs watch().
bool isRepeat(const QKeyEvent &press);

} // namespace keys
