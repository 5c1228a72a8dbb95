#include "platform/scaling/scaling.h"

#include <QImageReader>

namespace scaling {

QImage read(QImageReader &reader, QSize size) {
    const QImage::Format format = reader.imageFormat();
    const bool hasPalette = format != QImage::Format_Invalid && format <= QImage::Format_Indexed8;
    if (!hasPalette) {
        reader.setScaledSize(size);
        return reader.read();
    }
    // Scaled as they are, such pictures become a pattern of other colours' dots.
    if (reader.autoTransform() && reader.transformation() & QImageIOHandler::TransformationRotate90)
        size.transpose();
    const QImage image = reader.read();
    return image.isNull() ? image
                          : image.convertToFormat(QImage::Format_ARGB32_Premultiplied)
                                .scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

} // namespace scaling
