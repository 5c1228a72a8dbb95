#include "runtime/pages/labels.h"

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
    for (const LabelSheet &sheet : LabelSheets) {
        const double scale = sheet.step / 100.0 * PointsPerCentimetre / header.columnWidth;
        if (header.columns == sheet.across && isNear(layout.parts[0].height * scale, sheet.height, Rounded) &&
            isNear(header.margins.left, sheet.left, Moved) && isNear(header.margins.top, sheet.top, Moved))
            return std::abs(scale * 100 - usual) < 1.5 ? usual : int(std::lround(scale * 100));
    }
    return 0;
}

} // namespace pages
