#include "runtime/pages/labels.h"

#include "runtime/pages/pages.h"

#include <cmath>

namespace pages {

int scaleOfLabels(const Layout &layout, int usual) {
    // Points. Who has a printer that is a little off moves the page.
    constexpr double Rounded = 1.5, Moved = 6;
    const LayoutHeader &header = layout.header;
    if (!hasLabels(layout) || !(header.flags & FixedMargins) || header.columnWidth <= 0) return 0;
    const auto off = [](double points, int tenths) {
        return std::abs(points - tenths / 100.0 * PointsPerCentimetre);
    };
    const int room = Sheet().width - header.margins.left - header.margins.right;
    for (const LabelSheet &sheet : LabelSheets) {
        const auto height = [&](int scale) {
            return off(layout.parts[0].height * scale / 100.0, sheet.height);
        };
        const auto last = [&](int scale) { // of all labels, which is off most
            return height(scale) * sheet.down +
                   off(header.columnWidth * scale / 100.0, sheet.step) * sheet.across;
        };
        const int scale = last(usual) < last(100) ? usual : 100;
        const double step = sheet.step / 100.0 * PointsPerCentimetre;
        if (header.columns == sheet.across && height(scale) < Rounded &&
            off(header.margins.left, sheet.left) < Moved && off(header.margins.top, sheet.top) < Moved &&
            room > sheet.across * step - 2 * Moved) // else they were made for larger paper
            return scale;
    }
    return 0;
}

} // namespace pages
