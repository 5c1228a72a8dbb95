#include "platform/scaling/scaling.h"

#include <QColorSpace>
#include <QImageReader>
#include <QTransform>

namespace scaling {
namespace {

QImage readAsStored(QImageReader &reader, QSize size) {
    if (!size.isValid()) return reader.read();
    const QImage::Format format = reader.imageFormat();
    const bool hasPalette = format != QImage::Format_Invalid && format <= QImage::Format_Indexed8;
    if (!hasPalette) {
        reader.setScaledSize(size);
        return reader.read();
    }
    // Scaled as they are, such pictures become a pattern of other colours' dots.
    const QImage image = reader.read();
    return image.isNull() ? image
                          : image.convertToFormat(QImage::Format_ARGB32_Premultiplied)
                                .scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

} // namespace

QImage read(QImageReader &reader, QSize size) {
    const auto turns = reader.autoTransform() ? reader.transformation() : QImageIOHandler::TransformationNone;
    reader.setAutoTransform(false); // which may lose the profile
    QImage image = readAsStored(reader, size);
    // Only profiles have names. PNG files without one tell a gamma too, and mean what screens show.
    if (!image.colorSpace().description().isEmpty()) image.convertToColorSpace(QColorSpace::SRgb);
    return image.transformed(QTransform()
                                 .rotate(turns & QImageIOHandler::TransformationRotate90 ? 90 : 0)
                                 .scale(turns & QImageIOHandler::TransformationMirror ? -1 : 1,
                                        turns & QImageIOHandler::TransformationFlip ? -1 : 1));
}

} // namespace scaling
