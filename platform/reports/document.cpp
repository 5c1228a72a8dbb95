#include "platform/reports/layout.h"
#include "platform/reports/reports.h"

#include <QPainter>
#include <QPdfWriter>
#include <QPrinter>
#include <QSaveFile>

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

// Draws the pages from one to another, both counted from 1; newPage() is called between two. False: stopped.
template <typename NewPage>
static bool drawPages(Document &document, int from, int to, QPainter &painter, const NewPage &newPage,
                      const Progress &progress) {
    for (int page = 0; page < to; ++page) {
        if (page >= document.pages() - 1) document.layOutPage();
        if (page >= document.pages()) break;
        if (page + 1 >= from) {
            if (page + 1 > from && !newPage())
                throw Error(Error::CannotWrite, "Stampa interrotta dal dispositivo");
            document.draw(page, painter);
        }
        const int percent =
            document.records() ? int(100LL * document.recordsLaidOut() / document.records()) : 100;
        if (progress && !progress(percent)) return false;
    }
    return true;
}

bool print(Document &document, QPrinter &printer, const Progress &progress) {
    printer.setFullPage(true);
    printer.setDocName(document.title());
    QPainter painter;
    if (!painter.begin(&printer)) throw Error(Error::NoPrinter, "Nessuna stampante disponibile");
    // A user's other choice of paper shrinks or widens the page.
    const QSizeF page = document.pageLayout().fullRect(QPageLayout::Point).size();
    const QSizeF paper = printer.pageLayout().fullRectPixels(printer.resolution()).size();
    const double scale = qMin(paper.width() / page.width(), paper.height() / page.height());
    painter.scale(scale, scale);
    const int from = qMax(1, printer.fromPage()), to = printer.toPage() > 0 ? printer.toPage() : INT_MAX;
    if (drawPages(
            document, from, to, painter, [&] { return printer.newPage(); }, progress))
        return true;
    printer.abort();
    return false;
}

bool writePdf(Document &document, const QString &path, const Progress &progress) {
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly)) throw Error(Error::CannotWrite, file.errorString());
    {
        QPdfWriter writer(&file);
        writer.setPageLayout(document.pageLayout());
        writer.setTitle(document.title());
        QPainter painter(&writer);
        painter.scale(writer.resolution() / 72.0, writer.resolution() / 72.0);
        if (!drawPages(
                document, 1, INT_MAX, painter, [&] { return writer.newPage(); }, progress)) {
            painter.end();
            file.cancelWriting();
            return false;
        }
    }
    if (!file.flush() || !file.commit()) throw Error(Error::CannotWrite, file.errorString());
    return true;
}

} // namespace reports
