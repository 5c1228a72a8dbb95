#include "runtime/pages/output.h"

#include "platform/printers/printers.h"
#include "platform/profile/profile.h"
#include "platform/resources/resources.h"
#include "platform/toolbox/canvas.h"

#include <QPageLayout>
#include <QPdfWriter>
#include <QPrinterInfo>
#include <QTemporaryFile>

namespace pages {
namespace {

QPageLayout layoutOf(const Sheet &sheet) {
    const QSizeF size(sheet.width, sheet.height);
    const QPageSize known(sheet.turned ? size.transposed() : size, QPageSize::Point, {},
                          QPageSize::FuzzyMatch);
    return {known, sheet.turned ? QPageLayout::Landscape : QPageLayout::Portrait, {}, QPageLayout::Point};
}

// A printer too gets a PDF file, when it is whole: it keeps to the paper, and who stops prints nothing.
class Paged : public Output {
public:
    ~Paged() override { m_canvas.reset(); } // before what it paints on

    Failure begin(const Text &title, const Sheet &sheet, int scale) override {
        if (m_failure = open(); m_failure) return m_failure;
        m_title = toQString(title);
        m_layout = layoutOf(sheet);
        m_scale = scale / 100.0;
        m_writer.emplace(m_file.get());
        m_writer->setTitle(m_title);
        m_writer->setPageLayout(m_layout);
        return {};
    }
    Canvas *page() override {
        if (m_failure) return nullptr;
        bool done = true;
        if (m_canvas) {
            done = m_canvas->newPage();
        } else {
            m_canvas = std::make_unique<Canvas>(*m_writer, m_scale);
            m_canvas->painter(); // opens the device
        }
        check();
        if (!done && !m_failure) m_failure = Fail::PrintFailed;
        return m_failure ? nullptr : m_canvas.get();
    }
    Failure end() override {
        m_canvas.reset();
        m_writer.reset();
        m_file->flush();
        check();
        m_file->close();
        return m_failure ? m_failure : m_failure = handOver();
    }
    Failure failure() const override { return m_failure; }

protected:
    virtual Failure open() = 0; // m_file
    virtual Failure handOver() = 0;

    std::unique_ptr<QFile> m_file;
    QString m_title;
    QPageLayout m_layout;

private:
    void check() {
        if (m_file->error() != QFileDevice::NoError && !m_failure) m_failure = Fail::DiskFull;
    }

    std::optional<QPdfWriter> m_writer;
    std::unique_ptr<Canvas> m_canvas;
    double m_scale = 1;
    Failure m_failure;
};

class Pdf : public Paged {
public:
    explicit Pdf(const std::string &path) : m_target(path) {}

private:
    Failure open() override {
        if (const Failure failure = m_target.begin()) return failure;
        m_file = std::make_unique<QFile>(QString::fromStdString(m_target.path()));
        return m_file->open(QIODevice::WriteOnly) ? Failure() : Failure(Fail::CannotCreateFile);
    }
    Failure handOver() override { return m_target.commit(); }

    ReplacingFile m_target;
};

class Printer : public Paged {
public:
    explicit Printer(const Text &name) : m_name(name) {}

    // Sheets that are printed on both sides hold pages of one copy.
    bool copies(int count, bool collated) override {
        m_options = {{"copies", QByteArray::number(count)}, {"Collate", collated ? "True" : "False"}};
        return true;
    }

private:
    Failure open() override {
        if (!hasPrinter(m_name)) return Fail::PrinterMissing;
        auto file = std::make_unique<QTemporaryFile>();
        const bool opened = file->open();
        m_file = std::move(file);
        return opened ? Failure() : Failure(Fail::NoTemporaryFile);
    }
    Failure handOver() override {
        return printers::send(toQString(m_name), m_title, m_file->fileName(), m_layout.pageSize(), m_options)
                   ? Failure()
                   : Failure(Fail::PrintFailed);
    }

    Text m_name;
    printers::Options m_options;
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

namespace {

QString settings() {
    return toQString(resources::GetString(2075));
}
constexpr const char *PrinterKey = "Printer";

} // namespace

Text usualPrinter() {
    return toText(Profile::varelo().text(settings(), PrinterKey, QString()));
}

Text usualOrOwn() {
    const Text usual = usualPrinter();
    return hasPrinter(usual) ? usual : Text();
}

void setUsualPrinter(const Text &name) {
    const QString printer = name.empty() ? QPrinterInfo::defaultPrinterName() : toQString(name);
    if (toText(printer) != usualPrinter()) Profile::varelo().write(settings(), PrinterKey, printer);
}

Failure print(Pages &pages, Output &output, const Text &title, const Options &options, const Range &range,
              Progress *progress) {
    if (pages.failure()) return pages.failure();
    if (range.first > range.last) return Fail::NoSuchPage;
    const ReadingMany reading;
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
    const int copies = output.copies(range.copies, range.collated) ? 1 : range.copies;
    const int passes = range.collated ? copies : 1, together = range.collated ? 1 : copies;
    for (int pass = 0; pass < passes; ++pass)
        for (int page = range.first; page <= range.last && (page <= pages.count() || pages.next()); ++page)
            for (int copy = 0; copy < together; ++copy)
                if (const Failure failure = put(page)) return failure;
    return output.end();
}

} // namespace pages
