#include "platform/toolbox/colours.h"

#include <QColor>
#include <algorithm>
#include <cmath>

namespace toolbox {

namespace {

constexpr Colour pack(int red, int green, int blue) {
    return Colour(red | green << 8 | blue << 16);
}
constexpr int red(Colour c) {
    return int(c & 255);
}
constexpr int green(Colour c) {
    return int(c >> 8 & 255);
}
constexpr int blue(Colour c) {
    return int(c >> 16 & 255);
}

// Grays, then each colour of the rainbow from light to dark.
std::array<Colour, PaletteColours> makePalette() {
    std::array<Colour, PaletteColours> palette;
    for (int i = 0; i < PaletteColumns; ++i) {
        const int gray = 255 * i / 10;
        palette[size_t(i)] = pack(gray, gray, gray);
    }
    static constexpr int hues[PaletteColumns] = {0, 30, 60, 90, 120, 155, 180, 210, 240, 275, 300};
    static constexpr double rows[7][2] = {{0.2, 1}, {0.45, 1}, {0.7, 1}, {1, 1},
                                          {1, 0.8}, {1, 0.6},  {1, 0.4}};
    for (int row = 0; row < 7; ++row)
        for (int i = 0; i < PaletteColumns; ++i) {
            const QColor c =
                QColor::fromHsvF(float(hues[i] / 360.0), float(rows[row][0]), float(rows[row][1]));
            palette[size_t((row + 1) * PaletteColumns + i)] = pack(c.red(), c.green(), c.blue());
        }
    return palette;
}

const std::array<Colour, PaletteColours> &palette() {
    static const auto colours = makePalette();
    return colours;
}

// The last ones met, each at its place until others need it.
struct OwnColours {
    static constexpr size_t Most = 4 * PaletteColumns;
    std::vector<Colour> colours;
    size_t next = 0;
};
OwnColours &own() {
    static OwnColours all;
    return all;
}

Colour change(Colour c, int amount) {
    const auto moved = [amount](int part) { return std::clamp(part + amount, 0, 255); };
    return pack(moved(red(c)), moved(green(c)), moved(blue(c)));
}

} // namespace

Colour PaletteColourAt(int position) {
    if (position >= 1 && position <= PaletteColours) return palette()[size_t(position - 1)];
    const std::vector<Colour> &others = own().colours;
    const size_t other = size_t(position - PaletteColours - 1);
    return position > PaletteColours && other < others.size() ? others[other] : 0x333333;
}

int PlaceOfColour(Colour colour) {
    const int known = PaletteIndexOfColour(colour);
    if (PaletteColourAt(known) == colour) return known;
    OwnColours &others = own();
    auto at = std::ranges::find(others.colours, colour);
    if (at == others.colours.end()) {
        if (others.colours.size() < OwnColours::Most) others.colours.emplace_back();
        at = others.colours.begin() + ptrdiff_t(others.next++ % OwnColours::Most);
        *at = colour;
    }
    return PaletteColours + 1 + int(at - others.colours.begin());
}

int PaletteIndexOfColour(Colour colour) {
    for (int position = PaletteColours; position >= 1; --position)
        if (PaletteColourAt(position) == colour) return position;
    return 2;
}

std::vector<QImage> PaletteSwatches(int side, bool withOwn) {
    std::vector<QImage> pictures;
    const int last = PaletteColours + (withOwn ? int(own().colours.size()) : 0);
    for (int position = 1; position <= last; ++position) {
        Canvas swatch(QSize(side, side), 2);
        swatch.foreColor(PaletteColourAt(position));
        swatch.paintRect(swatch.bounds());
        swatch.foreColor(0x808080);
        swatch.frameRect(swatch.bounds());
        pictures.push_back(swatch.image().copy());
    }
    return pictures;
}

Colour LightenColour(Colour colour, int amount) {
    return change(colour, amount);
}
Colour DarkenColour(Colour colour, int amount) {
    return change(colour, -amount);
}

bool IsDarkColour(Colour c) {
    const int r = red(c) * 257, g = green(c) * 257, b = blue(c) * 257;
    return g / 2 + r / 4 + r / 16 + b / 8 <= 30463;
}

bool SetDrawColor(Canvas &canvas, Colour colour, int pattern) {
    canvas.backColor(White);
    if (colour == Black || colour == White) {
        canvas.foreColor(colour);
        return colour == Black || canvas.inks == Inks::All;
    }
    if (canvas.inks == Inks::Eight) {
        const auto full = [](int part) { return part >= 128 ? 255 : 0; };
        canvas.foreColor(pack(full(red(colour)), full(green(colour)), full(blue(colour))));
        return true;
    }
    return SetForeColourWithContrast(canvas, colour, pattern);
}

bool SetForeColourWithContrast(Canvas &canvas, Colour colour, int pattern) {
    const bool dark = IsDarkColour(colour);
    if (canvas.inks != Inks::All) {
        canvas.foreColor(dark ? Black : White);
        return dark;
    }
    canvas.foreColor(colour);
    canvas.backColor(pattern > 2 || dark ? White : Black);
    return true;
}

} // namespace toolbox
