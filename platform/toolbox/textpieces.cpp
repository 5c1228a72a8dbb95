#include "platform/toolbox/textpieces.h"
#include "platform/toolbox/fonts.h"

#include <QFontMetricsF>
#include <QHash>
#include <QPainter>
#include <QRawFont>
#include <QtEndian>
#include <cmath>

namespace toolbox {

namespace {

// One font with the widths of its characters, measured once.
class Measured {
public:
    Measured(const TextStyle &style, double share) {
        font.setFamily(fontName(drawnFont(style.font)));
        font.setPixelSize(std::max(1, int(std::lround(style.size * share))));
        font.setBold(style.face & Face::Bold);
        font.setItalic(style.face & Face::Italic);
        if (style.face & Face::Condensed) font.setStretch(QFont::SemiCondensed);
        if (style.face & Face::Extended) font.setStretch(QFont::SemiExpanded);
        // Widths that add up and grow evenly with the size need letters that stand alone and unaltered.
        font.setKerning(false);
        font.setHintingPreference(QFont::PreferNoHinting);
        font.setStyleStrategy(QFont::PreferNoShaping);
        metrics = std::make_unique<QFontMetricsF>(font);
        leading = std::max({0.0, metrics->leading(), ownLeading()});
    }

    double width(QChar c) {
        if (c.unicode() >= known.size()) return metrics->horizontalAdvance(c);
        double &w = known[c.unicode()];
        if (w < 0) w = metrics->horizontalAdvance(c);
        return w;
    }

    QFont font;
    std::unique_ptr<QFontMetricsF> metrics;
    double leading;

private:
    // From the font's table of horizontal lines. Since version 6.8 Qt tells of none for most fonts.
    double ownLeading() const {
        constexpr int Place = 8, Size = 2; // there
        const QRawFont raw = QRawFont::fromFont(font);
        const QByteArray table = raw.fontTable("hhea");
        if (table.size() < Place + Size) return 0;
        return qFromBigEndian<qint16>(table.constData() + Place) * raw.pixelSize() / raw.unitsPerEm();
    }

    std::vector<double> known = std::vector<double>(0x180, -1);
};

constexpr double SmallCapital = 0.8, Raised = 0.6;

Measured &measured(const TextStyle &style, double share) {
    static auto &fonts = *new QHash<quint64, std::shared_ptr<Measured>>; // fonts cannot be deleted at the end
    constexpr uint16_t shapes = Face::Bold | Face::Italic | Face::Condensed | Face::Extended;
    const quint64 key = quint64(uint16_t(style.font)) << 48 | quint64(uint16_t(style.size)) << 32 |
                        quint64(style.face & shapes) << 16 | quint64(std::lround(share * 100));
    std::shared_ptr<Measured> &font = fonts[key];
    if (!font) font = std::make_shared<Measured>(style, share);
    return *font;
}

double sizeShare(const TextStyle &style) {
    return style.face & (Face::Superscript | Face::Subscript) ? Raised : 1;
}

double shift(const TextStyle &style) { // of the baseline, downwards
    return style.face & Face::Superscript ? -style.size * 0.35
           : style.face & Face::Subscript ? style.size * 0.15
                                          : 0;
}

// Characters change their case one by one, so that positions in the text stay the same.
QChar inCase(uint16_t face, QChar before, QChar c) {
    switch (face & Face::TitleCase) {
    case Face::UpperCase:
        return c.toUpper();
    case Face::LowerCase:
        return c.toLower();
    case Face::TitleCase:
        return before.isLetterOrNumber() || before == u'\'' || before == QChar(0x2019) ? c.toLower()
                                                                                       : c.toUpper();
    default:
        return c;
    }
}

// Calls piece(font, text, width) for each longest run that one font can draw. Blanks are pieces of their own
// when words are underlined.
template <class Piece> void forEachPiece(const TextStyle &style, QStringView text, Piece piece) {
    Measured &normal = measured(style, sizeShare(style));
    Measured *small =
        style.face & Face::SmallCapitals ? &measured(style, sizeShare(style) * SmallCapital) : nullptr;
    const bool words = style.face & Face::WordUnderline;
    QString run;
    Measured *font = nullptr;
    double width = 0;
    bool blank = false;
    QChar before = u' ';
    for (const QChar original : text) {
        QChar c = inCase(style.face, before, original);
        before = original;
        Measured *next = small && c.isLower() ? small : &normal;
        if (small) c = c.toUpper();
        if (!run.isEmpty() && (next != font || (words && c.isSpace() != blank))) {
            piece(*font, run, width);
            run.clear();
            width = 0;
        }
        font = next;
        blank = c.isSpace();
        run += c;
        width += font->width(c);
    }
    if (!run.isEmpty()) piece(*font, run, width);
}

void drawLines(QPainter &painter, const TextStyle &style, QPointF at, double width, bool blank,
               const QColor &ink) {
    const double thick = std::max(1.0, std::round(style.size / 16.0));
    const auto bar = [&](double down) { painter.fillRect(QRectF(at.x(), at.y() + down, width, thick), ink); };
    const uint16_t face = style.face;
    if ((face & (Face::Underline | Face::DoubleUnderline)) || (face & Face::WordUnderline && !blank))
        bar(thick);
    if (face & Face::DoubleUnderline) bar(3 * thick);
    if (face & Face::StrikeThrough) bar(-std::round(style.size * 0.28));
}

} // namespace

FontInfo fontInfo(const TextStyle &style) {
    const Measured &font = measured(style, 1);
    const QFontMetricsF &m = *font.metrics;
    const auto up = [](double value) { return int16_t(std::ceil(value - 0.01)); };
    return {up(m.ascent()), up(m.descent()), up(m.maxWidth()), int16_t(std::lround(font.leading))};
}

double textWidth(const TextStyle &style, QStringView text) {
    double sum = 0;
    forEachPiece(style, text, [&](Measured &, const QString &, double width) { sum += width; });
    return sum;
}

Text TruncatePStrToWidth(const TextStyle &style, Text text, int width) {
    if (textWidth(style, text) <= width) return text;
    const double room = width - textWidth(style, "...");
    bool lost = false; // blanks at the end are no loss
    while (!text.empty() && (room <= 0 || textWidth(style, text) > room)) {
        lost |= text.back() != ' ';
        text.pop_back();
    }
    return lost ? text + "..." : text;
}

void drawPieces(QPainter &painter, const TextStyle &style, QStringView text, QPointF at, const QColor &ink) {
    painter.setPen(ink);
    forEachPiece(style, text, [&](Measured &font, const QString &run, double width) {
        painter.setFont(font.font);
        painter.drawText(at + QPointF(0, shift(style)), run);
        drawLines(painter, style, at, width, run.at(0).isSpace(), ink);
        at.rx() += width;
    });
}

} // namespace toolbox
