// What both kinds of metafiles are made of. Private to their readers.
#pragma once

#include <QBrush>
#include <QFont>
#include <QImage>
#include <QPen>
#include <QSize>
#include <cstdint>
#include <string_view>

class QPainter;

namespace toolbox {

// Numbers, least significant byte first; 0 behind the end.
inline uint16_t lowWord(std::string_view bytes, size_t at) {
    return at + 2 <= bytes.size() ? uint16_t(uint8_t(bytes[at]) | uint8_t(bytes[at + 1]) << 8) : uint16_t(0);
}
inline uint32_t lowNumber(std::string_view bytes, size_t at) {
    return lowWord(bytes, at) | uint32_t(lowWord(bytes, at + 2)) << 16;
}

struct DrawingObject {
    enum Kind { None, Pen, Brush, Font, Other } kind = None;
    QPen pen = {};
    QBrush brush = {};
    QFont font = {};
};
QColor metafileColour(std::string_view bytes, size_t at);
QPen metafilePen(uint32_t style, double width, QColor colour);
QBrush metafileBrush(uint32_t style, QColor colour, uint32_t hatch);
QFont metafileFont(const QString &family, int height, int weight, bool italic, bool underlined);

// A file of the kind BMP without its first head: another one, the colours, and the dots.
QImage metafileDots(std::string_view head, std::string_view dots);
size_t metafileDotsHead(std::string_view dots); // how long the head with its colours is; 0: damaged

// Text beside `at`, by the alignment that is in force.
void drawMetafileText(QPainter &painter, const QString &text, QPointF at, int alignment, const QFont &font,
                      QColor colour);

// ---- The kind EMF, of today; the readers in pictures.h know both
QSize EnhancedSize(std::string_view metafile);
bool DrawEnhanced(std::string_view metafile, QPainter &painter);

} // namespace toolbox
