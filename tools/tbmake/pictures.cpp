#include "tools/tbmake/statements.h"

#include <QBuffer>
#include <QDir>
#include <QFile>
#include <QPainter>
#include <QSvgRenderer>

namespace maker {
namespace {

constexpr int DotsForAPoint = 4;

QByteArray drawn(const QByteArray &drawing) {
    QSvgRenderer renderer(drawing);
    QImage picture(renderer.defaultSize() * DotsForAPoint, QImage::Format_ARGB32_Premultiplied);
    picture.setDotsPerMeterX(DotsForAPoint * 2835); // 72 dots an inch
    picture.setDotsPerMeterY(DotsForAPoint * 2835);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    renderer.render(&painter);
    painter.end();
    QBuffer file;
    picture.save(&file, "PNG");
    return file.data();
}

} // namespace

Bytes readPicture(Place &place, const Line &line, const std::string &name) {
    QFile file(QDir(QString::fromStdString(place.folder)).filePath(QString::fromStdString(name)));
    if (!file.open(QFile::ReadOnly))
        throw Mistake(line,
                      "the picture \"" + name + "\" cannot be read. It is looked for beside the source.");
    const QByteArray data = file.readAll();
    return (name.ends_with(".svg") ? drawn(data) : data).toStdString();
}

} // namespace maker
