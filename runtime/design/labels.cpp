#include "runtime/design/labels.h"

#include "runtime/pages/setup.h"

#include <cmath>

namespace design {
namespace {

constexpr int16_t TooWide = 3404, TooHigh = 3405, LeavesStrip = 3413;

// On A4; in tenths of a millimetre. `step`: from one label to the next beside it.
struct Sheet {
    const char *name;
    int across, down, width, height, step, left, top;
};
constexpr Sheet Sheets[] = {{"63,5 x 38,1 mm, 21 per foglio", 3, 7, 635, 381, 660, 72, 151},
                            {"70 x 36 mm, 24 per foglio", 3, 8, 700, 360, 700, 0, 45},
                            {"99,1 x 33,9 mm, 16 per foglio", 2, 8, 991, 339, 1016, 46, 129},
                            {"99,1 x 38,1 mm, 14 per foglio", 2, 7, 991, 381, 1016, 46, 151},
                            {"63,5 x 72 mm, 12 per foglio", 3, 4, 635, 720, 660, 72, 45},
                            {"99,1 x 57 mm, 10 per foglio", 2, 5, 991, 570, 1016, 46, 60},
                            {"99,1 x 67,7 mm, 8 per foglio", 2, 4, 991, 677, 1016, 46, 131},
                            {"38,1 x 21,2 mm, 65 per foglio", 5, 13, 381, 212, 406, 47, 107}};

int points(int tenths) {
    return int(std::lround(tenths / 100.0 * PointsPerCentimetre));
}

int points(double centimetres) {
    return int(std::lround(centimetres * PointsPerCentimetre));
}

double centimetres(int points) { // no more than there is
    return std::floor(points / PointsPerCentimetre * 100) / 100;
}

// The layout's own margins are the sheet's. Answers a label's width and height.
std::optional<Rect16> useSheet(Document &document, Layout &layout, const Sheet &sheet) {
    const pages::Sheet paper = pages::setupOf(document).sheet();
    const int left = points(sheet.left), top = points(sheet.top), height = points(sheet.height);
    const int step = std::min(points(sheet.step), (paper.width - left) / sheet.across);
    const int below = paper.height - top - sheet.down * height;
    if (step < points(sheet.width) - 1) return questions().report(TooWide), std::nullopt;
    if (below < 0) return questions().report(TooHigh), std::nullopt;
    layout.header.flags |= FixedMargins;
    layout.header.margins = {int16_t(left), int16_t(top), int16_t(paper.width - left - sheet.across * step),
                             int16_t(below)};
    layout.header.columns = int16_t(sheet.across);
    layout.header.columnWidth = int16_t(step);
    return Rect16{0, 0, int16_t(std::min(step, points(sheet.width))), int16_t(height)};
}

} // namespace

Rect16 printableArea(Document &document, const Layout &layout) {
    pages::Options options = pages::setupOf(document).options();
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
    const Rect16 room = printableArea(document, layout);
    dialogs::Dialog dialog(529);
    std::vector<dialogs::Dialog::Choice> sizes;
    for (const Sheet &sheet : Sheets)
        sizes.emplace_back(sheet.name);
    dialog.setChoices(Sizes, sizes);
    dialog.setChecked(Standard);
    dialog.setRange(Across, 1, 99);
    dialog.setNumber(Across, UsualAcross);
    dialog.setRealRange(Width, 0.5, 100, 2);
    dialog.setReal(Width, centimetres(room.width() / UsualAcross));
    dialog.setRealRange(Height, 0.5, 100, 2);
    dialog.setReal(Height, centimetres(room.height() / UsualDown));
    const auto update = [&](int) {
        dialog.enable(Sizes, dialog.checked(Standard));
        for (const int item : {int(Across), int(Width), int(Height)})
            dialog.enable(item, dialog.checked(Own));
    };
    while (confirmed(dialog, update)) {
        std::optional<Rect16> label;
        if (dialog.checked(Standard)) {
            label = useSheet(document, layout, Sheets[dialog.choice(Sizes) - 1]);
        } else {
            const int across = dialog.number(Across), width = points(dialog.real(Width) * across),
                      height = points(dialog.real(Height));
            if (!fitsPaper(document, layout, width, height)) continue;
            layout.header.columns = int16_t(across);
            layout.header.columnWidth = int16_t(width / across);
            label = Rect16{0, 0, layout.header.columnWidth, int16_t(height)};
        }
        if (!label) continue;
        layout.header.flags |= InColumns;
        addPart(layout, Body, label->height());
        return label;
    }
    return {};
}

} // namespace design
