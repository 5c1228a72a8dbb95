#include "platform/printers/printers.h"
#include "platform/reports/layout.h"
#include "platform/reports/reports.h"

#include <QPainter>
#include <QPdfWriter>
#include <QPrintEngine>
#include <QPrinter>
#include <QSaveFile>
#include <QTemporaryDir>

namespace reports {

Error::Error(Code code, const QString &text)
    : std::runtime_error(text.toStdString()), code(code), text(text) {}

// Runs work on the archive; its errors become this folder's.
template <typename Work> static auto reading(const Work &work, Error::Code code = Error::BadQuery) {
    try {
        return work();
    } catch (const archive::Error &error) {
        throw Error(code, error.description);
    }
}

struct Document::Private {
    ReportFile report;
    QPageLayout paper;
    std::unique_ptr<Layout> layout;
    QList<Mark> pages; // where each begins
    bool complete = false;
};

Document::Document(const QString &reportFile, const QString &archiveFile, const QString &subtitle)
    : d_(std::make_unique<Private>()) {
    d_->report = readReportFile(reportFile);
    d_->paper = QPageLayout(QPageSize(QPageSize::A4),
                            d_->report.landscape ? QPageLayout::Landscape : QPageLayout::Portrait, {});
    const auto database =
        reading([&] { return archive::Database::open(archiveFile, true); }, Error::BadArchive);
    const QSizeF paper = d_->paper.fullRect(QPageLayout::Point).size() * 10;
    if (!database->hasObject(d_->report.query))
        throw Error(Error::BadQuery, "L'archivio non ha la tabella o query " + d_->report.query);
    reading([&] { d_->layout = std::make_unique<Layout>(d_->report, database, subtitle, paper); });
    d_->pages.append(d_->layout->first());
}

Document::~Document() = default;

QString Document::title() const {
    return d_->report.title;
}
QPageLayout Document::pageLayout() const {
    return d_->paper;
}
int Document::records() const {
    return d_->layout->records();
}
int Document::pages() const {
    return int(d_->pages.size());
}
bool Document::complete() const {
    return d_->complete;
}
int Document::recordsLaidOut() const {
    return d_->complete ? records() : d_->pages.last().record;
}

void Document::layOutPage() {
    if (d_->complete) return;
    const Mark next = reading([&] { return d_->layout->page(d_->pages.last(), pages() - 1, nullptr); });
    d_->complete = d_->layout->finished(next);
    if (!d_->complete) d_->pages.append(next);
}

void Document::draw(int page, QPainter &painter) const {
    painter.save();
    painter.scale(0.1, 0.1);
    reading([&] { d_->layout->page(d_->pages.at(page), page, &painter); });
    painter.restore();
}

// Draws the pages from one to another, both counted from 1, as high and wide as the device's paper: a user's
// other choice of paper shrinks or widens them. False: stopped.
static bool drawPages(Document &document, int from, int to, QPagedPaintDevice &device,
                      const Progress &progress) {
    const int layout = document.complete() ? 0 : 50; // percent of the work
    const auto goesOn = [&](int percent) { return !progress || progress(percent); };
    while (!document.complete() && document.pages() < to) {
        document.layOutPage();
        if (!goesOn(int(1LL * layout * document.recordsLaidOut() / qMax(1, document.records()))))
            return false;
    }
    const QSizeF page = document.pageLayout().fullRect(QPageLayout::Point).size();
    const QSizeF paper = device.pageLayout().fullRectPixels(device.logicalDpiX()).size();
    const double scale = qMin(paper.width() / page.width(), paper.height() / page.height());
    QPainter painter(&device);
    painter.scale(scale, scale);
    const int last = qMin(to, document.pages()), count = last - from + 1;
    for (int drawn = 0; drawn < count; ++drawn) {
        if (drawn > 0) device.newPage();
        document.draw(from + drawn - 1, painter);
        if (!goesOn(layout + (100 - layout) * (drawn + 1) / count)) return false;
    }
    return true;
}

// What the user has chosen in the dialog, as the queue knows it.
static printers::Options optionsOf(const QPrinter &printer) {
    constexpr auto QueueOptions = QPrintEngine::PrintEnginePropertyKey(0xfe00); // names and values by turns
    printers::Options options;
    const QStringList chosen = printer.printEngine()->property(QueueOptions).toStringList();
    for (qsizetype i = 0; i + 1 < chosen.size(); i += 2)
        options.emplace_back(chosen[i].toUtf8(), chosen[i + 1].toUtf8());
    options.emplace_back("copies", QByteArray::number(printer.copyCount()));
    options.emplace_back("Collate", printer.collateCopies() ? "True" : "False");
    if (printer.pageOrder() == QPrinter::LastPageFirst)
        options.emplace_back("outputorder", "reverse"); // it knows what shares a sheet
    const bool across = printer.pageLayout().orientation() == QPageLayout::Landscape;
    const bool shortSide =
        printer.duplex() == QPrinter::DuplexShortSide || (printer.duplex() == QPrinter::DuplexAuto && across);
    options.emplace_back("sides", printer.duplex() == QPrinter::DuplexNone ? "one-sided"
                                  : shortSide                              ? "two-sided-short-edge"
                                                                           : "two-sided-long-edge");
    if (printer.colorMode() == QPrinter::GrayScale) options.emplace_back("print-color-mode", "monochrome");
    return options;
}

// All printing ends in a PDF file. It takes the place of a former one when it is whole. False: stopped.
static bool writePdf(const QString &path, const QPageLayout &paper, const QString &title,
                     const Paint &paint) {
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly)) throw Error(Error::CannotWrite, file.errorString());
    {
        QPdfWriter writer(&file);
        writer.setPageLayout(paper);
        writer.setTitle(title);
        if (!paint(writer)) return false;
    }
    // Where only a part of the last bytes has found room, the second try tells why; commit() does not notice.
    if (!(file.flush() || file.flush()) || !file.commit())
        throw Error(Error::CannotWrite, file.errorString());
    return true;
}

bool print(QPrinter &printer, const QString &title, const Paint &paint) {
    const QPageLayout paper = printer.pageLayout();
    if (printer.outputFormat() == QPrinter::PdfFormat)
        return writePdf(printer.outputFileName(), paper, title, paint);
    if (!printer.isValid()) throw Error(Error::NoPrinter, "Nessuna stampante disponibile");
    const QTemporaryDir folder;
    const QString file = folder.filePath("stampa.pdf");
    if (!writePdf(file, paper, title, paint)) return false;
    if (!printers::send(printer.printerName(), title, file, paper.pageSize(), optionsOf(printer)))
        throw Error(Error::CannotWrite, "Stampa interrotta dal dispositivo");
    return true;
}

bool print(Document &document, QPrinter &printer, const Progress &progress) {
    printer.setFullPage(true);
    printer.setPageOrientation(document.pageLayout().orientation()); // across, a list would only get smaller
    const int from = qMax(1, printer.fromPage()), to = printer.toPage() > 0 ? printer.toPage() : INT_MAX;
    return print(printer, document.title(),
                 [&](QPagedPaintDevice &device) { return drawPages(document, from, to, device, progress); });
}

bool writePdf(Document &document, const QString &path, const Progress &progress) {
    return writePdf(path, document.pageLayout(), document.title(), [&](QPagedPaintDevice &device) {
        return drawPages(document, 1, INT_MAX, device, progress);
    });
}

} // namespace reports
