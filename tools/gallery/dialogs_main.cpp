// dialog_gallery FILE.png [errors]   writes a picture of every dialog template, or of every failure's alert,
// with its texts filled in. QT_SCALE_FACTOR=2 shows them as on a fine screen.
#include "platform/toolbox/colours.h"
#include "runtime/dialogs/dialogs.h"

#include <QApplication>
#include <QPainter>
#include <QWidget>
#include <iostream>

using namespace dialogs;

namespace {

constexpr int PageWidth = 1900, Gap = 14;

int pages(const std::vector<DialogItem> &items) {
    for (const DialogItem &item : items)
        if (item.kind == DialogItem::Tabs) return int(item.items.size());
    return 1;
}

// `page` of its tabs, if it has any.
QPixmap photograph(const DialogTemplate *source, int number, int page) {
    Dialog dialog(source, {"Vini bianchi", "Cantina & cucina", "1200", "12/03/2001"});
    for (int item = 1; item < 200; ++item) {
        dialog.setChoices(item, {"Crescente", "Decrescente", "-", "Secondo una lista valori"});
        dialog.setColours(item, PaletteColourAt(30));
        dialog.setProgress(item, 2, 3);
        dialog.setDraw(item, [](Canvas &canvas, const Rect16 &rect, bool) { canvas.frameRect(rect); });
        dialog.setPage(item, page);
        List *list = dialog.list(item);
        if (!list) continue;
        list->setColumns({{"Nome", 0}, {"Tipo", 10}});
        list->setRows({{.cells = {"Vitigno", "Testo"}}, {.cells = {"Annata", "Numero"}, .disabled = true}});
        list->select(0);
    }
    dialog.show();
    QApplication::processEvents();
    const QPixmap inside = dialog.widget()->grab();
    const QSizeF size = inside.deviceIndependentSize();
    QPixmap framed((size + QSizeF(2, 20)).toSize() * inside.devicePixelRatio());
    framed.setDevicePixelRatio(inside.devicePixelRatio());
    framed.fill(Qt::darkGray);
    QPainter painter(&framed);
    painter.setPen(Qt::white);
    painter.drawText(4, 14, QString("%1  %2").arg(number).arg(dialog.widget()->windowTitle()));
    painter.drawPixmap(QPointF(1, 19), inside);
    return framed;
}

} // namespace

int main(int argc, char **argv) {
    if (qEnvironmentVariableIsEmpty("DISPLAY")) qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication app(argc, argv);
    const QStringList arguments = app.arguments();
    if (arguments.size() < 2) {
        std::cerr << "dialog_gallery FILE.png [errors]\n";
        return 2;
    }
    std::vector<std::pair<QPoint, QPixmap>> placed;
    QPoint at(Gap, Gap);
    int high = 0;
    for (int number = 0; number < 32768; ++number) {
        const DialogTemplate *source = arguments.size() > 2 ? GetError(number) : GetDialog(number);
        if (!source) continue;
        for (int page = 0; page < pages(source->items); ++page) {
            const QPixmap picture = photograph(source, number, page);
            const QSize size = picture.deviceIndependentSize().toSize();
            if (at.x() + size.width() > PageWidth) at = {Gap, at.y() + std::exchange(high, 0) + Gap};
            placed.push_back({at, picture});
            high = std::max(high, size.height());
            at.rx() += size.width() + Gap;
        }
    }
    const double scale = app.devicePixelRatio();
    QImage page(QSize(PageWidth + Gap, at.y() + high + Gap) * scale, QImage::Format_RGB32);
    page.setDevicePixelRatio(scale);
    page.fill(Qt::lightGray);
    QPainter painter(&page);
    for (const auto &[place, picture] : placed)
        painter.drawPixmap(place, picture);
    painter.end();
    return page.save(arguments[1]) ? 0 : 1;
}
