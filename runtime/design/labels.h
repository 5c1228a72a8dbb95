// Labels side by side on paper: the sheets that shops sell, sizes of one's own, and whether they fit.
#pragma once

#include "runtime/dialogs/dialogs.h"
#include "runtime/pages/labels.h"

namespace design {
using namespace layouts;

using pages::PointsPerCentimetre;
// Of paper, in points of the layout: it may be printed to a scale.
double centimetre(Document &document, const Layout &layout);

// Asks for the size; the layout has its columns, margins and a body then, the answer is the room on a label.
// Absent: cancelled.
std::optional<Rect16> askLabels(Document &document, Layout &layout);

// Whether columns `across` wide in all, and parts so high (0: any height will do), fit the layout's pages.
// Else the person is told; where only a strip at the foot stays empty, the person decides. All in points.
bool fitsPaper(Document &document, const Layout &layout, int across, int height);
// Of one page, without its margins.
Rect16 printableArea(Document &document, const Layout &layout);

} // namespace design
