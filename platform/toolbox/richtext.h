// Texts with styles as other programs know them: HTML.
#pragma once

#include "platform/toolbox/styledtext.h"

namespace toolbox {

QString toHtml(const StyledText &text);
// Without styles when the other text has none of its own. Nothing outside of it is read.
StyledText fromHtml(const QString &html);
constexpr int LongestHtml = 2'000'000; // characters: what stands behind them is lost

} // namespace toolbox
