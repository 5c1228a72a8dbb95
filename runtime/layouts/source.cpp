// Records as layouts show them.
#include "runtime/layouts/layouts.h"

namespace layouts {
std::unique_ptr<Source> recordSource(const RecordCursor &) { return nullptr; }
} // namespace layouts
