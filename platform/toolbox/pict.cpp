// Drawings of the form 'PICT': a frame, then codes with what belongs to them, one after the other. What is
// not known is skipped by its size, so that the rest still shows.
#include "platform/toolbox/bytes.h"
#include "platform/toolbox/pictures.h"
#include "platform/toolbox/texts.h"

#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <bit>
#include <vector>

namespace toolbox {
namespace {

constexpr size_t FileHead = 512; // before the drawing, in files of their own
constexpr int MostDots = 64'000'000;
constexpr int Bold = 1, Italic = 2, Underline = 4;

std::string_view drawingIn(std::string_view pict) {
    const auto begins = [&](size_t at) {
        if (pict.size() < at + 12) return false;
        const std::string_view version = pict.substr(at + 10, 4);
        return version.starts_with("\x11\x01") || version == std::string_view("\0\x11\x02\xFF", 4);
    };
    return begins(0) ? pict : begins(FileHead) ? pict.substr(FileHead) : std::string_view();
}

struct Frame {
    int top = 0, left = 0, bottom = 0, right = 0;
    int width() const { return right - left; }
    int height() const { return bottom - top; }
    bool isEmpty() const { return width() <= 0 || height() <= 0; }
    QRectF rect() const { return QRectF(left, top, width(), height()); }
};

// Dots as they are stored: rows, mostly packed.
struct Dots {
    int rowBytes = 0, depth = 1, packType = 0, components = 3;
    bool isMap = false;
    Frame bounds;
    std::vector<QRgb> colours;
};

class Reader {
public:
    Reader(std::string_view pict, QPainter &painter) : m_in(pict), m_painter(painter) {
        m_in.skip(2);
        m_frame = frame();
        m_isNew = m_in.u8() == 0;
        if (m_isNew) m_in.skip(1);
        m_in.skip(m_isNew ? 2 : 1);
        painter.translate(-m_frame.left, -m_frame.top);
        painter.setClipRect(m_frame.rect());
    }

    bool draw() {
        bool any = false;
        while (m_in.ok() && !m_in.atEnd()) {
            if (m_isNew && m_in.position() % 2) m_in.skip(1);
            const int code = m_isNew ? m_in.u16() : m_in.u8();
            if (!m_in.ok() || code == 0xFF) break;
            any |= one(code);
        }
        return any;
    }

private:
    enum Verb { Outline, Paint, Erase, Invert, Fill };

    Frame frame() {
        Frame f;
        f.top = m_in.i16();
        f.left = m_in.i16();
        f.bottom = m_in.i16();
        f.right = m_in.i16();
        return f;
    }
    QPointF point() {
        const int v = m_in.i16(), h = m_in.i16();
        return QPointF(h, v);
    }
    QColor colour() {
        const int red = m_in.u16(), green = m_in.u16(), blue = m_in.u16();
        return QColor(red >> 8, green >> 8, blue >> 8);
    }
    // Of the eight colours that there were at first.
    QColor oldColour() {
        switch (m_in.u32()) {
        case 30:
            return Qt::white;
        case 69:
            return QColor(0xFF, 0xF2, 0x02);
        case 137:
            return QColor(0xF2, 0x08, 0x84);
        case 205:
            return QColor(0xDD, 0x08, 0x06);
        case 273:
            return QColor(0x02, 0xAB, 0xEA);
        case 341:
            return QColor(0x00, 0x80, 0x11);
        case 409:
            return QColor(0x00, 0x00, 0xD4);
        default:
            return Qt::black;
        }
    }
    // Patterns become tints: their dots are too small to be seen today.
    double tint() {
        int set = 0;
        for (const char row : m_in.raw(8))
            set += std::popcount(uint8_t(row));
        return set / 64.0;
    }
    QColor mixed(double ink) const {
        const auto part = [&](int fore, int back) { return int(fore * ink + back * (1 - ink)); };
        return QColor(part(m_fore.red(), m_back.red()), part(m_fore.green(), m_back.green()),
                      part(m_fore.blue(), m_back.blue()));
    }
    void pixelPattern(double &into) {
        const int kind = m_in.u16();
        into = tint();
        if (kind == 2)
            m_in.skip(6); // a colour
        else if (kind == 1) {
            Dots dots = head(m_in.u16());
            colourTable(dots);
            image(dots, false);
        }
    }

    bool shape(const QPainterPath &path, int verb) {
        m_painter.setBrush(Qt::NoBrush);
        m_painter.setPen(Qt::NoPen);
        switch (verb) {
        case Outline:
            if (m_pen.isEmpty()) return true;
            m_painter.setPen(QPen(mixed(m_penInk), std::max(m_pen.width(), m_pen.height()), Qt::SolidLine,
                                  Qt::FlatCap, Qt::MiterJoin));
            break;
        case Invert:
            m_painter.setCompositionMode(QPainter::RasterOp_SourceXorDestination);
            [[fallthrough]];
        default:
            m_painter.setBrush(verb == Erase    ? m_back
                               : verb == Invert ? QColor(Qt::white)
                                                : mixed(verb == Fill ? m_fillInk : m_penInk));
        }
        m_painter.drawPath(path);
        m_painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
        return true;
    }
    // The pen hangs below and right of its point.
    QRectF outlined(const Frame &f, int verb) const {
        const double h = m_pen.width() / 2.0, v = m_pen.height() / 2.0;
        return verb == Outline ? f.rect().adjusted(h, v, -h, -v) : f.rect();
    }
    bool line(QPointF to) {
        if (!m_pen.isEmpty()) {
            const QPointF middle(m_pen.width() / 2.0, m_pen.height() / 2.0);
            m_painter.setPen(
                QPen(mixed(m_penInk), std::max(m_pen.width(), m_pen.height()), Qt::SolidLine, Qt::SquareCap));
            m_painter.drawLine(m_at + middle, to + middle);
        }
        m_at = to;
        return true;
    }
    QPointF shortStep() {
        const int h = m_in.i8(), v = m_in.i8();
        return QPointF(h, v);
    }

    bool text(QPointF move) {
        m_textAt += move;
        const std::string_view characters = m_in.raw(m_in.u8());
        QFont font(m_fontName.isEmpty() ? "Liberation Sans" : m_fontName);
        font.setPixelSize(std::clamp(m_size ? m_size : 12, 1, 1000));
        font.setBold(m_face & Bold);
        font.setItalic(m_face & Italic);
        font.setUnderline(m_face & Underline);
        QPainterPath outlines; // characters as dots fail in sizes that damaged files ask for
        outlines.addText(m_textAt, font, toQString(characters));
        m_painter.fillPath(outlines, m_fore);
        return true;
    }

    // A size that counts itself, a frame, then what belongs to it.
    std::string_view sized(Frame &bounds) {
        const int size = m_in.u16();
        if (size < 10) {
            m_in.fail();
            return {};
        }
        bounds = frame();
        return m_in.raw(size_t(size) - 10);
    }
    QPainterPath polygon() {
        Frame bounds;
        ByteReader points(sized(bounds));
        QPolygonF polygon;
        while (points.remaining() >= 4) {
            const int v = points.i16(), h = points.i16();
            polygon << QPointF(h, v);
        }
        QPainterPath path;
        path.addPolygon(polygon);
        return path;
    }
    // Rows at which the sides of the region change; between two of them it is the same.
    QPainterPath region() {
        constexpr int End = 0x7FFF;
        Frame bounds;
        ByteReader rows(sized(bounds));
        QPainterPath path;
        if (rows.atEnd()) {
            if (!bounds.isEmpty()) path.addRect(bounds.rect());
            return path;
        }
        std::vector<int> sides;
        int from = 0;
        while (rows.ok() && !rows.atEnd()) {
            const int row = rows.i16();
            for (size_t i = 0; i + 1 < sides.size(); i += 2)
                path.addRect(sides[i], from, sides[i + 1] - sides[i], row - from);
            if (row == End) break;
            from = row;
            for (int side = rows.i16(); rows.ok() && side != End; side = rows.i16()) {
                const auto place = std::ranges::lower_bound(sides, side);
                if (place != sides.end() && *place == side)
                    sides.erase(place);
                else
                    sides.insert(place, side);
            }
        }
        return path;
    }

    // ---- Dots
    Dots head(int rowBytes) {
        Dots dots;
        dots.isMap = rowBytes & 0x8000;
        dots.rowBytes = rowBytes & 0x3FFF;
        dots.bounds = frame();
        dots.colours = {m_back.rgb(), m_fore.rgb()};
        if (!dots.isMap) return dots;
        m_in.skip(2);
        dots.packType = m_in.u16();
        m_in.skip(14); // packed size, resolution, kind of dots
        dots.depth = m_in.u16();
        dots.components = m_in.u16();
        m_in.skip(14);
        return dots;
    }
    void colourTable(Dots &dots) {
        m_in.skip(4);
        const bool inOrder = m_in.u16() & 0x8000;
        const int count = m_in.u16() + 1;
        dots.colours.clear();
        for (int i = 0; i < count && m_in.ok(); ++i) {
            const size_t number = inOrder ? size_t(i) : m_in.u16();
            if (inOrder) m_in.skip(2);
            const QRgb rgb = colour().rgb();
            if (number > 255) continue;
            if (dots.colours.size() <= number) dots.colours.resize(number + 1, qRgb(0, 0, 0));
            dots.colours[number] = rgb;
        }
    }
    // Runs: a count, then so many units, or one that is repeated.
    std::string unpacked(std::string_view row, size_t length, size_t unit) const {
        std::string out;
        for (size_t at = 0; at < row.size() && out.size() < length;) {
            const int count = int8_t(row[at++]);
            if (count >= 0) {
                const std::string_view run = row.substr(at, size_t(count + 1) * unit);
                out += run;
                at += run.size();
            } else if (count != -128) {
                const std::string_view one = row.substr(std::min(at, row.size()), unit);
                for (int i = 0; i <= -count; ++i)
                    out += one;
                at += unit;
            }
        }
        out.resize(length);
        return out;
    }
    QImage image(const Dots &dots, bool direct) {
        const int width = dots.bounds.width(), height = dots.bounds.height();
        const bool known = dots.depth == 1 || dots.depth == 2 || dots.depth == 4 || dots.depth == 8 ||
                           (direct && (dots.depth == 16 || dots.depth == 32));
        if (!m_in.ok() || !known || width <= 0 || height <= 0 || size_t(height) > m_in.remaining() ||
            int64_t(width) * height > MostDots || (!direct && width > dots.rowBytes * 8 / dots.depth)) {
            m_in.fail();
            return {};
        }
        const int packing = dots.packType ? dots.packType : dots.depth == 16 ? 3 : dots.depth == 32 ? 4 : 0;
        const bool plain = dots.rowBytes < 8 || (direct && packing <= 2);
        const int components = std::clamp(dots.components, 3, 4);
        const size_t length = packing == 2 && direct   ? size_t(width) * 3
                              : packing == 4 && direct ? size_t(width) * size_t(components)
                                                       : size_t(dots.rowBytes);
        QImage image(width, height, QImage::Format_RGB32);
        if (image.isNull()) {
            m_in.fail();
            return {};
        }
        image.fill(Qt::white);
        for (int y = 0; y < height && m_in.ok(); ++y) {
            std::string row;
            if (plain) {
                row = m_in.raw(dots.rowBytes < 8 ? size_t(dots.rowBytes) : length);
                row.resize(std::max(length, size_t(dots.rowBytes)));
            } else {
                const size_t packed = dots.rowBytes > 250 ? m_in.u16() : m_in.u8();
                row = unpacked(m_in.raw(packed), length, direct && packing == 3 ? 2 : 1);
            }
            setRow(image, y, row, dots, direct, dots.rowBytes < 8 && packing == 4 ? 1 : packing);
        }
        return image;
    }
    static void setRow(QImage &image, int y, const std::string &row, const Dots &dots, bool direct,
                       int packing) {
        auto *line = reinterpret_cast<QRgb *>(image.scanLine(y));
        const size_t width = size_t(image.width());
        const auto at = [&](size_t place) { return place < row.size() ? uint8_t(row[place]) : 0; };
        for (size_t x = 0; x < width; ++x) {
            if (!direct) {
                const size_t bit = x * size_t(dots.depth);
                const size_t index = at(bit / 8) >> (8 - dots.depth - int(bit % 8)) & ((1 << dots.depth) - 1);
                line[x] = index < dots.colours.size() ? dots.colours[index] : qRgb(0, 0, 0);
            } else if (dots.depth == 16) {
                const int value = at(2 * x) << 8 | at(2 * x + 1);
                const auto part = [&](int shift) { return (value >> shift & 31) * 255 / 31; };
                line[x] = qRgb(part(10), part(5), part(0));
            } else if (packing == 4) { // one component after the other, transparency first
                const size_t first = dots.components == 4 ? width : 0;
                line[x] = qRgb(at(first + x), at(first + width + x), at(first + 2 * width + x));
            } else if (packing == 2) {
                line[x] = qRgb(at(3 * x), at(3 * x + 1), at(3 * x + 2));
            } else {
                line[x] = qRgb(at(4 * x + 1), at(4 * x + 2), at(4 * x + 3));
            }
        }
    }
    bool bits(int code) {
        const bool direct = code >= 0x9A, masked = code & 1;
        if (direct) m_in.skip(4);
        Dots dots = head(m_in.u16());
        if (dots.isMap && !direct) colourTable(dots);
        const Frame from = frame(), to = frame();
        m_in.skip(2);
        const QPainterPath mask = masked ? region() : QPainterPath();
        if (code <= 0x91 && dots.rowBytes >= 8) return plainBits(dots, from, to);
        const QImage picture = image(dots, direct);
        if (picture.isNull()) return false;
        m_painter.save();
        if (masked) m_painter.setClipPath(mask, Qt::IntersectClip);
        m_painter.drawImage(to.rect(), picture, from.rect().translated(-dots.bounds.left, -dots.bounds.top));
        m_painter.restore();
        return true;
    }
    bool plainBits(const Dots &dots, const Frame &from, const Frame &to) {
        const int width = dots.bounds.width(), height = dots.bounds.height();
        if (width <= 0 || height <= 0 || dots.depth > 8 ||
            width > dots.rowBytes * 8 / std::max(1, dots.depth) ||
            size_t(height) * size_t(dots.rowBytes) > m_in.remaining()) {
            m_in.fail();
            return false;
        }
        QImage picture(width, height, QImage::Format_RGB32);
        for (int y = 0; y < height; ++y)
            setRow(picture, y, std::string(m_in.raw(size_t(dots.rowBytes))), dots, false, 0);
        m_painter.drawImage(to.rect(), picture, from.rect().translated(-dots.bounds.left, -dots.bounds.top));
        return true;
    }
    // A photograph as it was taken, with a head of its own.
    bool compressed() {
        ByteReader data(m_in.raw(m_in.u32()));
        data.skip(2);
        double matrix[9];
        for (double &value : matrix)
            value = data.i32() / 65536.0;
        const size_t matte = data.u32();
        data.skip(22);
        const size_t mask = data.u32();
        if (matte) data.skip(data.u32() + matte - 4);
        data.skip(mask);
        const size_t description = data.u32();
        if (!data.ok() || description < 86) return false;
        data.skip(description - 4);
        const std::string_view bytes = data.raw(data.remaining());
        const QImage picture = QImage::fromData(QByteArrayView(bytes.data(), qsizetype(bytes.size())));
        if (picture.isNull()) return false;
        const double width = picture.width() * matrix[0], height = picture.height() * matrix[4];
        m_painter.drawImage(QRectF(matrix[6], matrix[7], width, height), picture);
        return true;
    }

    // ---- Codes
    bool one(int code) {
        if (code >= 0x30 && code < 0x90) return figure(code);
        switch (code) {
        case 0x01:
            m_painter.setClipPath(region());
            return false;
        case 0x02:
            m_in.skip(8);
            return false;
        case 0x03:
            m_in.skip(2);
            return false;
        case 0x04:
            m_face = m_in.u8();
            return false;
        case 0x07: {
            const int height = m_in.i16(), width = m_in.i16();
            m_pen = QSize(std::clamp(width, 0, 1000), std::clamp(height, 0, 1000));
            return false;
        }
        case 0x09:
            m_penInk = tint();
            return false;
        case 0x0A:
            m_fillInk = tint();
            return false;
        case 0x0B:
            m_corner = point();
            return false;
        case 0x0C: {
            const int h = m_in.i16(), v = m_in.i16();
            m_painter.translate(-h, -v);
            return false;
        }
        case 0x0D:
            m_size = m_in.u16();
            return false;
        case 0x0E:
            m_fore = oldColour();
            return false;
        case 0x0F:
            m_back = oldColour();
            return false;
        case 0x12: {
            double unused;
            pixelPattern(unused);
            return false;
        }
        case 0x13:
            pixelPattern(m_penInk);
            return false;
        case 0x14:
            pixelPattern(m_fillInk);
            return false;
        case 0x1A:
            m_fore = colour();
            return false;
        case 0x1B:
            m_back = colour();
            return false;
        case 0x20:
            m_at = point();
            return line(point());
        case 0x21:
            return line(point());
        case 0x22:
            m_at = point();
            return line(m_at + shortStep());
        case 0x23:
            return line(m_at + shortStep());
        case 0x28:
            m_textAt = point();
            return text({});
        case 0x29:
            return text(QPointF(m_in.u8(), 0));
        case 0x2A:
            return text(QPointF(0, m_in.u8()));
        case 0x2B: {
            const int h = m_in.u8(), v = m_in.u8();
            return text(QPointF(h, v));
        }
        case 0x2C: {
            ByteReader name(m_in.raw(m_in.u16()));
            name.skip(2);
            m_fontName = toQString(name.pstr());
            return false;
        }
        case 0x90:
        case 0x91:
        case 0x98:
        case 0x99:
        case 0x9A:
        case 0x9B:
            return bits(code);
        case 0x8200:
            return compressed();
        default:
            skip(code);
            return false;
        }
    }
    void skip(int code) {
        static constexpr uint8_t Short[0x30] = {0, 0, 8, 2, 1, 2, 4, 4, 2, 8, 8, 4, 4, 2, 4, 4,
                                                8, 1, 0, 0, 0, 2, 2, 0, 0, 0, 6, 6, 0, 6, 0, 6};
        if (code < 0x24)
            m_in.skip(Short[code]);
        else if (code < 0x30 || (code >= 0x92 && code < 0xA0) || (code > 0xA1 && code < 0xB0))
            m_in.skip(m_in.u16());
        else if (code == 0xA0)
            m_in.skip(2);
        else if (code == 0xA1)
            m_in.skip(2), m_in.skip(m_in.u16());
        else if (code < 0xD0)
            return;
        else if (code < 0x100)
            m_in.skip(m_in.u32());
        else if (code < 0x8000)
            m_in.skip(size_t(code >> 8) * 2);
        else if (code >= 0x8100)
            m_in.skip(m_in.u32());
    }
    // Rectangles, round ones, ovals, arcs, polygons, regions: each in five ways, and once more at the former
    // place.
    bool figure(int code) {
        const int kind = code >> 4, verb = code & 7;
        const bool again = code & 8;
        if (verb > Fill) {
            if (!again) {
                if (kind >= 7)
                    m_in.skip(std::max(2, int(m_in.u16())) - 2);
                else
                    m_in.skip(kind == 6 ? 12 : 8);
            } else if (kind == 6)
                m_in.skip(4);
            return false;
        }
        if (!again && kind < 7) m_last = frame();
        QPainterPath path;
        const QRectF rect = outlined(m_last, verb);
        switch (kind) {
        case 3:
            path.addRect(rect);
            break;
        case 4:
            path.addRoundedRect(rect, m_corner.x() / 2, m_corner.y() / 2);
            break;
        case 5:
            path.addEllipse(rect);
            break;
        case 6: {
            const int start = m_in.i16(), length = m_in.i16();
            if (verb == Outline)
                path.arcMoveTo(rect, 90 - start);
            else
                path.moveTo(rect.center());
            path.arcTo(rect, 90 - start, -length);
            break;
        }
        case 7:
            path = again ? m_polygon : m_polygon = polygon();
            break;
        default:
            path = again ? m_region : m_region = region();
        }
        return m_in.ok() && shape(path, verb);
    }

    ByteReader m_in;
    QPainter &m_painter;
    Frame m_frame, m_last;
    bool m_isNew = false;
    QColor m_fore = Qt::black, m_back = Qt::white;
    double m_penInk = 1, m_fillInk = 1;
    QSize m_pen{1, 1};
    QPointF m_at, m_textAt, m_corner;
    QPainterPath m_polygon, m_region;
    int m_face = 0, m_size = 12;
    QString m_fontName;
};

} // namespace

QSize PictSize(std::string_view pict) {
    ByteReader in(drawingIn(pict));
    in.skip(2);
    const int top = in.i16(), left = in.i16(), bottom = in.i16(), right = in.i16();
    return in.ok() && bottom > top && right > left ? QSize(right - left, bottom - top) : QSize();
}

bool DrawPict(std::string_view pict, QPainter &painter) {
    const std::string_view drawing = drawingIn(pict);
    return !drawing.empty() && Reader(drawing, painter).draw();
}

} // namespace toolbox
