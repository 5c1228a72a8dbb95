// Reports over an archive: a readable report file and the rows of a query become pages, and the preview
// window, the printer and PDF files all draw those same pages.
//
// The report file is described in REPORTS.md beside this header.
#pragma once

#include "platform/archive/archive.h"

#include <QPageLayout>

#include <functional>
#include <memory>
#include <stdexcept>

class QPagedPaintDevice;
class QPainter;
class QPrinter;
class QWidget;

namespace reports {

class Error : public std::runtime_error {
public:
    // BadFile: the report file is missing or no report. The others are shown as "Errore report: code - text".
    enum Code { BadFile = 1, BadLine, BadArchive, BadQuery, Empty, NoPrinter, CannotWrite };
    Error(Code code, const QString &text);
    Code code;
    QString text;
};

// A report on its way to paper. Pages are laid out one after the other, and a page's texts are read again
// from the archive whenever it is drawn: memory holds one small mark a page and never the pages themselves.
class Document {
public:
    // Reads the report file and runs its query on the archive file, which is opened for reading only.
    Document(const QString &reportFile, const QString &archiveFile, const QString &subtitle = {});
    ~Document();

    QString title() const;
    QPageLayout pageLayout() const;

    int records() const;
    int pages() const;     // laid out so far; at least 1
    bool complete() const; // pages() is final
    int recordsLaidOut() const;
    void layOutPage(); // the next one

    // Draws a page (from 0, below pages()) into a painter whose unit is a point, 1/72 inch, from the paper's
    // upper left corner.
    void draw(int page, QPainter &painter) const;

private:
    struct Private;
    std::unique_ptr<Private> d_;
};

// Asked after every page, with the share of the records done. False stops.
using Progress = std::function<bool(int percent)>;

// Both lay out what is still missing. They answer false when progress stopped them: a queue gets nothing
// then, and a former file stays.
bool print(Document &document, QPrinter &printer, const Progress &progress = {});
bool writePdf(Document &document, const QString &file, const Progress &progress = {});

// The same for what is no report: draws it on pages as the user has chosen them. False: stop.
using Paint = std::function<bool(QPagedPaintDevice &device)>;
bool print(QPrinter &printer, const QString &title, const Paint &paint);

enum class Output { Preview = 0, Printer = 1 };

// Runs a report file on an archive file. A preview is on the screen when this returns true: an owner that is
// visible stays usable beside it, every other window waits. The printer is one that the user chooses. False:
// nothing was shown or printed, and the user has been told why, unless he cancelled it himself.
// subtitle says what the rows are, where the report file cannot know it.
bool bEseguiReport(Output output, const QString &reportFile, const QString &archiveFile,
                   QWidget *owner = nullptr, const QString &subtitle = {});

// Lets events through until the preview window, if one is open, has been closed.
void waitForPreview();

} // namespace reports
