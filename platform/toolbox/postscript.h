// Pictures in encapsulated PostScript, drawn by Ghostscript. It is kept away from files and ended when it
// takes long.
#pragma once

#include <QImage>
#include <functional>
#include <string_view>

namespace toolbox {

// Of the drawing, in points; not valid when the file tells none or is damaged.
QRect PostScriptBounds(std::string_view eps);
// With so many dots, on nothing; null when it cannot be drawn. What once took too long is not tried again. In
// any thread; `isWanted` is asked meanwhile, and false gives up.
QImage DrawPostScript(std::string_view eps, QSize dots, const std::function<bool()> &isWanted = {});

} // namespace toolbox
