// Whether a value is one of those that a list offers, however each of them is written.
#pragma once

#include "platform/toolbox/locale.h"
#include "platform/toolbox/texts.h"

namespace documents {

// The line of `values` that is `choice`, as FindLine() does it for texts: of dates, times and numbers
// "1/2/2024" is the same as "01/02/2024".
toolbox::FoundLine findValue(toolbox::DataType type, const toolbox::IntlFormats &formats,
                             const toolbox::Text &choice, toolbox::Text &values, bool remove = false);

} // namespace documents
