// Files that come into being where they are dropped. File managers take data of programs so, by the desktop's
// protocol XDS: they tell the place, and the source of the drag writes there. Private to the clipboard.
#pragma once

#include "platform/toolbox/bytes.h"

class QString;

namespace toolbox {

inline constexpr char DirectSave[] = "XdndDirectSave0"; // a type of the drag's data

// Once the drag has begun.
void offerFileName(const QString &name);
// When the type above is asked for: writes the file, beside one that is there already. The answer is the
// data.
Bytes saveWhereDropped(const Bytes &file);

} // namespace toolbox
