// Pictures in encapsulated PostScript, drawn by Ghostscript. It is kept away from files and ended when it
// takes long.
#pragma once

#include <QImage>
#include <string_view>

namespace toolbox {

// Of the drawing, in points; not valid when the file tells none or is damaged.
QRect PostScriptBounds(std::string_view eps);
// With so many dots, on nothing; null when it cannot be drawn.
QImage DrawPostScript(std::string_view eps, QSize dots);

} // namespace toolbox
