// The queues of this computer's printers. What is printed is first written whole, as a PDF file: who stops
// on the way leaves nothing in a queue.
#pragma once

#include <QPageSize>
#include <QSizeF>
#include <QString>

#include <utility>
#include <vector>

namespace printers {

// What a printer prints on, in points; higher than wide or not, as it lies there.
struct Papers {
    struct Paper {
        QByteArray name;
        QSizeF size;
    };
    std::vector<Paper> known;
    QSizeF least, most; // it takes any size between them
};
// Asks the print server alone, which answers at once. Nothing is known of a printer that has no queue here,
// as those that were found in the network: it may be off, and whoever asks it waits for a minute.
Papers papersOf(const QString &printer);

using Options = std::vector<std::pair<QByteArray, QByteArray>>; // as `lp -o` takes them

// Hands over a PDF file as one job; `printer` is named as QPrinterInfo does, empty: the computer's own
// choice. `paper` is the sheet as it lies in the printer, whichever way its pages are turned; where there is
// none like it they are fitted to another one. Settings that the user has stored for the printer hold where
// `options` says nothing else. False: the queue did not take it.
bool send(const QString &printer, const QString &title, const QString &pdf, const QPageSize &paper,
          const Options &options = {});

} // namespace printers
