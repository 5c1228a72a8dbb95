#include "platform/forms/forms.h"
#include "platform/reports/preview.h"

#include <QApplication>
#include <QEventLoop>
#include <QPointer>
#include <QPrinter>
#include <QProgressDialog>

namespace reports {

static QPointer<Preview> preview;

void showError(const Error &error) {
    const QString text = error.code == Error::BadFile
                             ? QString("Impossibile aprire motore di stampa")
                             : QString("Errore report: %1 - %2").arg(error.code).arg(error.text);
    forms::questions().message(QGuiApplication::applicationDisplayName(), text, forms::Icon::None, false);
}

bool withProgress(QWidget *owner, const QString &text, const std::function<bool(const Progress &)> &work) {
    QProgressDialog dialog(text, "Interrompi", 0, 100, owner);
    dialog.setWindowTitle(QGuiApplication::applicationDisplayName());
    dialog.setWindowModality(Qt::ApplicationModal);
    return work([&](int percent) {
        dialog.setValue(qMin(percent, 99)); // 100 would close it before the last page
        return !dialog.wasCanceled();
    });
}

bool printChoosing(Document &document, QWidget *owner) {
    QPrinter printer(QPrinter::HighResolution);
    printer.setPageSize(document.pageLayout().pageSize()); // a whole layout without margins would be refused
    printer.setPageOrientation(document.pageLayout().orientation());
    if (!forms::questions().choosePrinter(owner, printer)) return false;
    forms::letEventsThrough();
    return withProgress(owner, "Stampa in corso...",
                        [&](const Progress &progress) { return print(document, printer, progress); });
}

static void showPreview(std::unique_ptr<Document> document, QWidget *owner) {
    delete preview;
    QWidget *visible = owner; // else the preview could get below the windows that wait for it
    while (visible && !visible->isVisible())
        visible = visible->parentWidget();
    preview = new Preview(std::move(document), visible);
    preview->setAttribute(Qt::WA_DeleteOnClose);
    if (!owner || visible != owner) preview->setWindowModality(Qt::ApplicationModal);
    preview->showMaximized();
}

bool bEseguiReport(Output output, const QString &reportFile, const QString &archiveFile, QWidget *owner,
                   const QString &subtitle) {
    try {
        const forms::Hourglass hourglass;
        auto document = std::make_unique<Document>(reportFile, archiveFile, subtitle);
        if (document->records() == 0) throw Error(Error::Empty, "Nessun dato da stampare");
        if (output == Output::Printer) return printChoosing(*document, owner);
        showPreview(std::move(document), owner);
        return true;
    } catch (const Error &error) {
        showError(error);
        return false;
    }
}

void waitForPreview() {
    if (!preview) return;
    QEventLoop loop;
    QObject::connect(preview, &QObject::destroyed, &loop, &QEventLoop::quit);
    loop.exec();
}

} // namespace reports
