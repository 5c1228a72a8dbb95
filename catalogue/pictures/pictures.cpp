#include "catalogue/pictures/pictures.h"

#include <QFile>
#include <QPainter>
#include <QSvgRenderer>

// A static library's resources must be asked for by name; the macro works only outside namespaces.
static void useResources() {
    Q_INIT_RESOURCE(pictures);
}

QIcon picture(const QString &name) {
    useResources();
    const QString file = ":/pictures/" + name + ".svg";
    Q_ASSERT_X(QFile::exists(file), "picture", qPrintable(name));
    return QIcon(file);
}

QPixmap splashPicture(qreal scale) {
    useResources();
    QSvgRenderer drawing(QString(":/pictures/splash.svg"));
    QPixmap result(drawing.defaultSize() * scale);
    result.fill(Qt::transparent);
    QPainter painter(&result);
    drawing.render(&painter);
    painter.end();
    result.setDevicePixelRatio(scale);
    return result;
}
