#include "platform/toolbox/metafile.h"

#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cstdlib>
#include <string>

namespace toolbox {

QColor metafileColour(std::string_view bytes, size_t at) {
    const uint32_t colour = lowNumber(bytes, at);
    return QColor(int(colour & 0xFF), int(colour >> 8 & 0xFF), int(colour >> 16 & 0xFF));
}

QPen metafilePen(uint32_t style, double width, QColor colour) {
    static constexpr Qt::PenStyle styles[] = {Qt::SolidLine,   Qt::DashLine,       Qt::DotLine,
                                              Qt::DashDotLine, Qt::DashDotDotLine, Qt::NoPen};
    return QPen(colour, std::clamp(width, 0.0, 32767.0),
                (style & 15) < std::size(styles) ? styles[style & 15] : Qt::SolidLine);
}

QBrush metafileBrush(uint32_t style, QColor colour, uint32_t hatch) {
    static constexpr Qt::BrushStyle hatches[] = {Qt::HorPattern,   Qt::VerPattern,   Qt::FDiagPattern,
                                                 Qt::BDiagPattern, Qt::CrossPattern, Qt::DiagCrossPattern};
    if (style == 1) return Qt::NoBrush;
    return QBrush(colour, style == 2 && hatch < std::size(hatches) ? hatches[hatch] : Qt::SolidPattern);
}

QFont metafileFont(const QString &family, int height, int weight, bool italic, bool underlined) {
    QFont font;
    if (!family.isEmpty()) font.setFamily(family);
    font.setPixelSize(std::clamp(std::abs(std::max(height, -10000)), 1, 10000));
    font.setBold(weight >= 600);
    font.setItalic(italic);
    font.setUnderline(underlined);
    return font;
}

size_t metafileDotsHead(std::string_view dots) {
    if (dots.size() < 12) return 0;
    const uint32_t head = lowNumber(dots, 0);
    if (head < 12 || head > 200) return 0;
    const bool old = head == 12;
    const int depth = lowWord(dots, old ? 10 : 14);
    uint32_t colours = old ? 0 : std::min<uint32_t>(lowNumber(dots, 32), 256);
    if (colours == 0 && depth <= 8) colours = 1u << depth;
    if (!old && lowNumber(dots, 16) == 3 && head == 40) colours = 3;
    const size_t length = head + colours * (old ? 3 : 4);
    return length <= dots.size() ? length : 0;
}

QImage metafileDots(std::string_view head, std::string_view dots) {
    std::string file = "BM";
    for (const uint64_t value : {14 + head.size() + dots.size(), size_t(0), 14 + head.size()})
        for (int i = 0; i < 4; ++i)
            file += char(value >> 8 * i);
    file.append(head).append(dots);
    return QImage::fromData(QByteArrayView(file.data(), qsizetype(file.size())), "BMP");
}

void drawMetafileText(QPainter &painter, const QString &text, QPointF at, int alignment, const QFont &font,
                      QColor colour) {
    const QFontMetricsF metrics(font);
    if ((alignment & 6) == 6)
        at.rx() -= metrics.horizontalAdvance(text) / 2;
    else if (alignment & 2)
        at.rx() -= metrics.horizontalAdvance(text);
    if ((alignment & 24) == 0)
        at.ry() += metrics.ascent();
    else if ((alignment & 24) == 8)
        at.ry() -= metrics.descent();
    QPainterPath outlines; // characters as dots fail in sizes that damaged files ask for
    outlines.addText(at, font, text);
    painter.fillPath(outlines, colour);
}

} // namespace toolbox
