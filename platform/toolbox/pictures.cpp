#include "platform/toolbox/pictures.h"

#include "platform/scaling/scaling.h"

#include <QBuffer>
#include <QImageReader>
#include <QPainter>

#include <cmath>

namespace toolbox {
namespace {

constexpr int MostMegabytes = 800;          // of a picture's dots; a photograph of 40 megapixels takes 160
constexpr double MostDrawnDots = 8'000'000; // of a drawing; two of them stay ready while pages are printed

struct DrawnKind {
    QSize (*size)(std::string_view);
    bool (*draw)(std::string_view, QPainter &);
};
constexpr DrawnKind Drawings[] = {{MetafileSize, DrawMetafile}, {PictSize, DrawPict}};

// A reader over bytes that stay where they are.
struct Reading {
    explicit Reading(std::string_view picture)
        : bytes(QByteArray::fromRawData(picture.data(), qsizetype(picture.size()))) {
        buffer.setBuffer(&bytes);
        buffer.open(QIODevice::ReadOnly);
        reader.setDevice(&buffer);
        reader.setAutoTransform(true);
        QImageReader::setAllocationLimit(MostMegabytes);
    }
    bool isTurned() const { return reader.transformation() & QImageIOHandler::TransformationRotate90; }

    QByteArray bytes;
    QBuffer buffer;
    QImageReader reader;
};

// A drawing has as many dots as one asks for, up to what memory bears.
QSize bounded(QSize dots) {
    const double part = std::sqrt(MostDrawnDots / (double(dots.width()) * dots.height()));
    return part < 1 ? (QSizeF(dots) * part).toSize().expandedTo({1, 1}) : dots;
}

QImage drawn(const DrawnKind &kind, std::string_view picture, QSize dots) {
    const QSize size = kind.size(picture);
    if (size.isEmpty()) return {};
    dots = bounded(dots.isEmpty() ? size : dots);
    QImage image(dots, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.scale(double(dots.width()) / size.width(), double(dots.height()) / size.height());
    return kind.draw(picture, painter) ? image : QImage();
}

} // namespace

QSize PictureSize(std::string_view picture) {
    Reading reading(picture);
    if (reading.reader.canRead()) {
        QSize size = reading.reader.size();
        // Some forms tell their size only when they are read.
        if (!size.isValid())
            size = reading.reader.read().size();
        else if (reading.isTurned())
            size.transpose();
        if (!size.isEmpty()) return size;
    }
    for (const DrawnKind &kind : Drawings)
        if (const QSize size = kind.size(picture); !size.isEmpty()) return size;
    return {};
}

QImage DecodePicture(std::string_view picture, QSize dots) {
    Reading reading(picture);
    if (!reading.reader.canRead()) {
        for (const DrawnKind &kind : Drawings)
            if (QImage image = drawn(kind, picture, dots); !image.isNull()) return image;
        return {};
    }
    const QSize whole = reading.reader.size(), wanted = reading.isTurned() ? dots.transposed() : dots;
    if (reading.reader.format().startsWith("svg"))
        return scaling::read(reading.reader, bounded(dots.isEmpty() ? whole : dots));
    const bool isSmaller = !dots.isEmpty() && whole.isValid() &&
                           (wanted.width() < whole.width() || wanted.height() < whole.height());
    return scaling::read(reading.reader, isSmaller ? wanted : QSize());
}

} // namespace toolbox
