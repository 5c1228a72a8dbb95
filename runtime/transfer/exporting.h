// Asks which fields are exported, in which order and how their values look.
#pragma once

#include "runtime/exchange/export.h"

namespace transfer {

// False when the user gave it up; then both are as before. The type stays.
bool askExportOrder(documents::Document &document, exchange::ExportPlan &plan,
                    exchange::ExportSettings &settings);

} // namespace transfer
