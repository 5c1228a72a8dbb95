// toolbox_gallery                  shows the gallery in a window, with the runtime's menus and a text to edit
// toolbox_gallery FILE.png [SCALE] writes its picture
// toolbox_gallery FILE.pdf         writes it as a page
#include "tools/gallery/gallery.h"
#include "tools/gallery/window.h"

#include <QApplication>
#include <QPainter>
#include <QPdfWriter>

using namespace gallery;

static bool writePicture(const QString &file, double scale) {
    Canvas canvas(QSize(GalleryWidth, GalleryHeight), std::max(1.0, scale));
    drawGallery(canvas);
    return canvas.image().save(file);
}

static bool writePage(const QString &file) {
    QPdfWriter pdf(file);
    pdf.setPageSize(QPageSize(QPageSize::A4));
    pdf.setPageMargins({12, 12, 12, 12});
    Canvas canvas(pdf);
    if (!canvas.painter().isActive()) return false; // the file cannot be written
    drawGallery(canvas);
    return true;
}

int main(int argc, char **argv) {
    if (argc > 1 && qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication app(argc, argv);
    const QStringList arguments = app.arguments();
    const QString file = arguments.value(1);
    if (file.endsWith(".png")) return writePicture(file, arguments.value(2).toDouble()) ? 0 : 1;
    if (file.endsWith(".pdf")) return writePage(file) ? 0 : 1;
    GalleryFrame frame;
    frame.show();
    return app.exec();
}
