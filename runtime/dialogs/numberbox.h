// Boxes with a number that stand beside a file's contents.
#pragma once

class QAbstractSpinBox;

namespace dialogs {

// The first click into the box marks its whole number, so that typing replaces it, also where a key has
// brought the insertion point there. The next one, or one behind something typed, places the insertion point.
void markWhenEntered(QAbstractSpinBox &box);

} // namespace dialogs
