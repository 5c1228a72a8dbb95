#include "runtime/pages/labels.h"

#include "runtime/pages/pages.h"

#include <cmath>

namespace pages {

int scaleOfLabels(const Layout &layout, int usual) {
    // Points. Who has a printer that is a little off moves the page.
    constexpr double Rounded = 1.5, Moved = 6;
    const LayoutHeader &header = layout.header;
    if (!hasLabels(layout) || !(header.flags & FixedMargins) || header.columnWidth <= 0) return 0;
    const auto isNear = [](double points, int tenths, double off) {
        return std::abs(points - tenths / 100.0 * PointsPerCentimetre) < off;
    };
    const int room = Sheet().width - header.margins.left - header.margins.right;
    for (const LabelSheet &sheet : LabelSheets) {
        const double step = sheet.step / 100.0 * PointsPerCentimetre, scale = step / header.columnWidth;
        if (header.columns == sheet.across && isNear(layout.parts[0].height * scale, sheet.height, Rounded) &&
            isNear(header.margins.left, sheet.left, Moved) && isNear(header.margins.top, sheet.top, Moved) &&
            room > sheet.across * step - 2 * Moved) // else they were made for larger paper
            return std::abs(step * 100 / usual - header.columnWidth) < 1 ? usual
                                                                         : int(std::lround(scale * 100));
    }
    return 0;
}

} // namespace pages
