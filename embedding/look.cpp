#include "embedding/look.h"

#include "platform/profile/profile.h"
#include "platform/scaling/scaling.h"

#include <QApplication>
#include <QBuffer>
#include <QFontDatabase>
#include <QIcon>
#include <QImageReader>
#include <QMimeDatabase>
#include <QPainter>
#include <QStyle>
#include <QTextLayout>

namespace embedding {
namespace {

constexpr int DotsPerMeter = 3780; // 96 an inch
constexpr int Sharpness = 2;       // pictures drawn here have more dots than a screen
constexpr int LargestSide = 1600;  // of what is shown; the file itself keeps all it has
constexpr qsizetype LargestThumbnail = 8 << 20;
constexpr int LinesShown = 14, LineWidth = 340;

QImage paper(QSize size) {
    QImage image(size * Sharpness, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::white);
    image.setDotsPerMeterX(DotsPerMeter * Sharpness);
    image.setDotsPerMeterY(DotsPerMeter * Sharpness);
    return image;
}

QImage readPicture(QByteArray bytes) {
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::ReadOnly);
    QImageReader reader(&buffer);
    reader.setAutoTransform(true);
    const QSize size = reader.size();
    const bool isLarger = std::max(size.width(), size.height()) > LargestSide;
    QImage image = scaling::read(reader, isLarger ? size.scaled(LargestSide, LargestSide, Qt::KeepAspectRatio)
                                                  : QSize());
    if (image.isNull()) return image;
    // A photograph's own resolution says nothing of the size in which one wants to see it.
    const int dots = std::max(DotsPerMeter, DotsPerMeter * std::max(image.width(), image.height()) / 800);
    image.setDotsPerMeterX(dots);
    image.setDotsPerMeterY(dots);
    return image;
}

// Pages have an edge: they mostly lie on white.
QImage withEdge(QImage page) {
    QPainter painter(&page);
    painter.setPen(QPen(Qt::lightGray, Sharpness));
    painter.drawRect(page.rect().adjusted(0, 0, -1, -1));
    return page;
}

QImage readThumbnail(const QByteArray &bytes) {
    for (const char *name : {"Thumbnails/thumbnail.png", "docProps/thumbnail.jpeg"}) {
        const QImage image = readPicture(zipMember(bytes, name, LargestThumbnail));
        if (!image.isNull()) return withEdge(image.convertToFormat(QImage::Format_ARGB32_Premultiplied));
    }
    return {};
}

QImage drawFirstLines(const QByteArray &bytes) {
    const QString text = fromAnyText(bytes.left(LinesShown * 400)).replace('\t', "    ").remove('\r');
    QFont font = QFontDatabase::systemFont(QFontDatabase::FixedFont);
    font.setPixelSize(12);
    const int line = QFontMetrics(font).lineSpacing(), margin = line / 2;
    QImage image = paper({LineWidth + 2 * margin, LinesShown * line + 2 * margin});
    QPainter painter(&image);
    painter.scale(Sharpness, Sharpness);
    painter.setFont(font);
    painter.setClipRect(margin, margin, LineWidth, LinesShown * line);
    painter.drawText(QRect(margin, margin, LineWidth, LinesShown * line), Qt::TextWrapAnywhere, text);
    painter.end();
    return withEdge(image);
}

const QStringList documentTypes = {"application/pdf",
                                   "application/rtf",
                                   "text/plain",
                                   "text/csv",
                                   "text/rtf",
                                   "text/markdown",
                                   "application/msword",
                                   "application/vnd.ms-excel",
                                   "application/vnd.ms-powerpoint"};
const QStringList documentFamilies = {"image/", "audio/", "video/", "application/vnd.oasis.opendocument.",
                                      "application/vnd.openxmlformats-officedocument."};

// By name: that is how the desktop chooses its program.
QMimeType typeOf(const QString &name) {
    return QMimeDatabase().mimeTypeForFile(name, QMimeDatabase::MatchExtension);
}

} // namespace

QImage lookOf(const FileContent &file) {
    const QMimeType type = QMimeDatabase().mimeTypeForFileNameAndData(file.name, file.bytes);
    QImage look;
    if (type.name().startsWith("image/")) look = readPicture(file.bytes);
    if (look.isNull()) look = readThumbnail(file.bytes);
    if (look.isNull() && type.inherits("text/plain") && !file.bytes.isEmpty())
        look = drawFirstLines(file.bytes);
    return look.isNull() ? iconWithTitle(iconOf(file.name, 48), file.name) : look;
}

QImage iconOf(const QString &fileName, int size) {
    const QMimeType type = typeOf(fileName);
    QIcon icon = QIcon::fromTheme(type.iconName(), QIcon::fromTheme(type.genericIconName()));
    if (icon.isNull()) icon = QApplication::style()->standardIcon(QStyle::SP_FileIcon);
    return icon.pixmap({size, size}, 1).toImage();
}

QImage iconWithTitle(const QImage &icon, const QString &title) {
    QFont font = QApplication::font();
    font.setPixelSize(QFontInfo(font).pixelSize()); // points would be larger on paper this sharp
    const QFontMetrics metrics(font);
    const QString shown = metrics.elidedText(title, Qt::ElideMiddle, 220);
    const QSize size(std::max(icon.width(), metrics.horizontalAdvance(shown)) + 8,
                     icon.height() + metrics.height() + 8);
    QImage image = paper(size);
    QPainter painter(&image);
    painter.scale(Sharpness, Sharpness);
    painter.setFont(font);
    painter.drawImage(QRect((size.width() - icon.width()) / 2, 2, icon.width(), icon.height()), icon);
    painter.drawText(QRect(0, icon.height() + 4, size.width(), metrics.height()), Qt::AlignCenter, shown);
    return image;
}

QSize extentOf(const QImage &picture) {
    const auto length = [](int dots, int perMeter) {
        return int(qint64(dots) * 100000 / (perMeter > 0 ? perMeter : DotsPerMeter));
    };
    return {length(picture.width(), picture.dotsPerMeterX()),
            length(picture.height(), picture.dotsPerMeterY())};
}

bool opensSafely(const FileContent &file) {
    const auto isDocument = [](const QString &type) {
        return documentTypes.contains(type) ||
               std::any_of(documentFamilies.begin(), documentFamilies.end(),
                           [&](const QString &f) { return type.startsWith(f); });
    };
    // Some desktops choose by what is in the file.
    const QString byData = QMimeDatabase().mimeTypeForData(file.bytes).name();
    return isDocument(typeOf(file.name).name()) &&
           (isDocument(byData) || byData == "application/octet-stream" || byData == "application/zip" ||
            byData == "application/x-ole-storage" || byData == "application/x-zerosize");
}

} // namespace embedding
