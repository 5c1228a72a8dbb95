#include "runtime/pages/labels.h"

#include <algorithm>
#include <cmath>

namespace pages {

bool hasStickers(const Layout &layout) {
    // Points. Who has a printer that is a little off moves the page.
    constexpr double Rounded = 1.5, Moved = 6;
    const LayoutHeader &header = layout.header;
    const auto isNear = [](int points, int tenths, double most) {
        return std::abs(points - tenths / 100.0 * PointsPerCentimetre) < most;
    };
    return hasLabels(layout) && header.flags & FixedMargins &&
           std::ranges::any_of(LabelSheets, [&](const LabelSheet &sheet) {
               return header.columns == sheet.across &&
                      isNear(layout.parts[0].height, sheet.height, Rounded) &&
                      isNear(header.margins.left, sheet.left, Moved) &&
                      isNear(header.margins.top, sheet.top, Moved);
           });
}

} // namespace pages
