// Boxes with a number that stand beside a file's contents.
#pragma once

class QAbstractSpinBox;

namespace dialogs {

// The click that leads into the box marks its whole number, so that typing replaces it. The next one places
// the insertion point.
void markWhenEntered(QAbstractSpinBox &box);

} // namespace dialogs
