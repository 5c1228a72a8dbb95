// The clipboard as the library sees it.
#pragma once

class QMimeData;

namespace embedding {

const QMimeData *clipboardData(); // null: there is none
void keepClipboard();             // before the library ends: what it promised is made now

} // namespace embedding
