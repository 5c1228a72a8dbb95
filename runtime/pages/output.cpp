#include "runtime/pages/output.h"

#include <QFile>
#include <QPageLayout>
#include <QPdfWriter>
#include <QPrinter>
#include <QPrinterInfo>

namespace pages {
namespace {

QPageLayout layoutOf(const Sheet &sheet) {
    const bool upright = sheet.width <= sheet.height;
    const QSizeF size(std::min(sheet.width, sheet.height), std::max(sheet.width, sheet.height));
    const QPageSize known(size, QPageSize::Point, {}, QPageSize::FuzzyMatch);
    return {known, upright ? QPageLayout::Portrait : QPageLayout::Landscape, {}, QPageLayout::Point};
}

// What both are to Qt.
class Paged : public Output {
public:
    Canvas *page() override {
        if (m_failure) return nullptr;
        bool done = true;
        if (m_canvas) {
            done = m_canvas->newPage();
        } else {
            m_canvas = std::make_unique<Canvas>(device(), m_scale);
            m_canvas->painter(); // opens the device
        }
        check();
        if (!done && !m_failure) m_failure = Fail::PrintFailed;
        return m_failure ? nullptr : m_canvas.get();
    }
    Failure failure() const override { return m_failure; }

protected:
    virtual QPaintDevice &device() = 0;
    virtual void check() = 0;

    std::unique_ptr<Canvas> m_canvas;
    double m_scale = 1;
    Failure m_failure;
};

class Pdf : public Paged {
public:
    explicit Pdf(const std::string &path) : m_target(path) {}
    ~Pdf() override { m_canvas.reset(); } // before what it paints on

    Failure begin(const Text &title, const Sheet &sheet, int scale) override {
        if (m_failure = m_target.begin(); m_failure) return m_failure;
        m_file.setFileName(QString::fromStdString(m_target.path()));
        if (!m_file.open(QIODevice::WriteOnly)) return m_failure = Fail::CannotCreateFile;
        m_writer.emplace(&m_file);
        m_writer->setTitle(toQString(title));
        m_writer->setPageLayout(layoutOf(sheet));
        m_scale = scale / 100.0;
        return {};
    }
    Failure end() override {
        m_canvas.reset();
        m_writer.reset();
        m_file.flush();
        check();
        m_file.close();
        return m_failure ? m_failure : m_target.commit();
    }

private:
    QPaintDevice &device() override { return *m_writer; }
    void check() override {
        if (m_file.error() != QFileDevice::NoError && !m_failure) m_failure = Fail::DiskFull;
    }

    ReplacingFile m_target;
    QFile m_file;
    std::optional<QPdfWriter> m_writer;
};

class Printer : public Paged {
public:
    explicit Printer(const Text &name) : m_name(name) {}
    ~Printer() override {
        if (!m_canvas) return;
        m_printer->abort();
        m_canvas.reset();
    }

    Failure begin(const Text &title, const Sheet &sheet, int scale) override {
        if (!hasPrinter(m_name)) return m_failure = Fail::PrinterMissing;
        m_printer.emplace(QPrinter::HighResolution);
        if (!m_name.empty()) m_printer->setPrinterName(toQString(m_name));
        m_printer->setPageLayout(layoutOf(sheet));
        m_printer->setFullPage(true);
        m_printer->setDocName(toQString(title));
        m_scale = scale / 100.0;
        return {};
    }
    Failure end() override {
        m_canvas.reset();
        check();
        return m_failure;
    }

private:
    QPaintDevice &device() override { return *m_printer; }
    void check() override {
        if (m_printer->printerState() == QPrinter::Error && !m_failure) m_failure = Fail::PrintFailed;
    }

    Text m_name;
    std::optional<QPrinter> m_printer;
};

} // namespace

std::unique_ptr<Output> toPdf(const std::string &path) {
    return std::make_unique<Pdf>(path);
}

std::unique_ptr<Output> toPrinter(const Text &name) {
    return std::make_unique<Printer>(name);
}

bool hasPrinter(const Text &name) {
    return name.empty() ? !QPrinterInfo::defaultPrinter().isNull()
                        : QPrinterInfo::availablePrinterNames().contains(toQString(name));
}

Failure print(Pages &pages, Output &output, const Text &title, const Options &options, const Range &range,
              Progress *progress) {
    if (pages.failure()) return pages.failure();
    if (range.first > range.last) return Fail::NoSuchPage;
    while (pages.count() < range.first && pages.next())
        if (progress && !progress->step(pages.count())) return Fail::Stopped;
    if (pages.count() < range.first) return {Fail::NoSuchPage, {}, std::to_string(pages.count())};
    if (const Failure failure = output.begin(title, options.sheet, options.scale)) return failure;

    const auto put = [&](int page) -> Failure {
        if (progress && !progress->step(page)) return Fail::Stopped;
        Canvas *canvas = output.page();
        if (!canvas) return output.failure();
        pages.draw(*canvas, page);
        return {};
    };
    const int passes = range.collated ? range.copies : 1, together = range.collated ? 1 : range.copies;
    for (int pass = 0; pass < passes; ++pass)
        for (int page = range.first; page <= range.last && (page <= pages.count() || pages.next()); ++page)
            for (int copy = 0; copy < together; ++copy)
                if (const Failure failure = put(page)) return failure;
    return output.end();
}

} // namespace pages
