#include "runtime/design/labels.h"

#include "runtime/pages/setup.h"

#include <cmath>

namespace design {
namespace {

constexpr int16_t TooWide = 3404, TooHigh = 3405, LeavesStrip = 3413;

int points(int tenths) {
    return int(std::lround(tenths / 100.0 * PointsPerCentimetre));
}

double centimetres(int points, double unit) { // no more than there is
    return std::floor(points / unit * 100) / 100;
}

// Whole points, but no row is lost to what they are more.
int heightOf(double exact, int room, int down) {
    const int height = int(std::lround(exact));
    return down > 0 ? std::min(height, room / down) : height;
}

// The layout's own margins are the sheet's. Answers a label's width and height.
Rect16 useSheet(Layout &layout, const pages::LabelSheet &sheet) {
    const pages::Sheet paper;
    const int left = points(sheet.left), top = points(sheet.top), across = paper.width - left,
              step = std::min(points(sheet.step), across / sheet.across);
    const int height = heightOf(sheet.height / 100.0 * PointsPerCentimetre, paper.height - top, sheet.down);
    layout.header.flags |= FixedMargins;
    layout.header.margins = {int16_t(left), int16_t(top), int16_t(across - sheet.across * step),
                             int16_t(paper.height - top - sheet.down * height)};
    layout.header.columns = int16_t(sheet.across);
    layout.header.columnWidth = int16_t(step);
    return {0, 0, int16_t(std::min(step, points(sheet.width))), int16_t(height)};
}

} // namespace

double centimetre(Document &document, const Layout &layout) {
    return 100 * PointsPerCentimetre / pages::setupOf(document).options(layout).scale;
}

Rect16 printableArea(Document &document, const Layout &layout) {
    pages::Options options = pages::setupOf(document).options(layout);
    options.kind = pages::EmptyForm; // without a look at the records
    return pages::Pages(document, layout, options).printable(1);
}

bool fitsPaper(Document &document, const Layout &layout, int across, int height) {
    const Rect16 room = printableArea(document, layout);
    if (across > room.width()) return questions().report(TooWide), false;
    if (height <= 0) return true;
    if (height > room.height()) return questions().report(TooHigh), false;
    const int down = room.height() / height;
    const bool fills = room.height() - down * height <= down; // heights are whole points
    return fills || questions().confirm(LeavesStrip);
}

std::optional<Rect16> askLabels(Document &document, Layout &layout) {
    enum Item { Ok = 1, Across = 3, Width, Height, Standard = 10, Own, Sizes };
    constexpr int UsualAcross = 3, UsualDown = 7;
    constexpr double Shown = 0.01; // centimetres: what is typed is no more exact
    const Rect16 room = printableArea(document, layout);
    const double unit = centimetre(document, layout);
    dialogs::Dialog dialog(529);
    std::vector<dialogs::Dialog::Choice> sizes;
    for (const pages::LabelSheet &sheet : pages::LabelSheets)
        sizes.emplace_back(sheet.name);
    dialog.setChoices(Sizes, sizes);
    dialog.setChecked(Standard);
    dialog.setRange(Across, 1, 99);
    dialog.setNumber(Across, UsualAcross);
    dialog.setRealRange(Width, 0.5, 100, 2);
    dialog.setReal(Width, centimetres(room.width() / UsualAcross, unit));
    dialog.setRealRange(Height, 0.5, 100, 2);
    dialog.setReal(Height, centimetres(room.height() / UsualDown, unit));
    const auto update = [&](int) {
        dialog.enable(Sizes, dialog.checked(Standard));
        for (const int item : {int(Across), int(Width), int(Height)})
            dialog.enable(item, dialog.checked(Own));
    };
    while (confirmed(dialog, update)) {
        Rect16 label;
        if (dialog.checked(Standard)) {
            label = useSheet(layout, pages::LabelSheets[dialog.choice(Sizes) - 1]);
        } else {
            const double high = dialog.real(Height);
            const int across = dialog.number(Across),
                      width = int(std::lround(dialog.real(Width) * across * unit)),
                      height = heightOf(high * unit, room.height(),
                                        int(room.height() / ((high - Shown / 2) * unit)));
            if (!fitsPaper(document, layout, width, height)) continue;
            layout.header.columns = int16_t(across);
            layout.header.columnWidth = int16_t(width / across);
            label = Rect16{0, 0, layout.header.columnWidth, int16_t(height)};
        }
        layout.header.flags |= InColumns;
        addPart(layout, Body, label.height());
        return label;
    }
    return {};
}

} // namespace design
