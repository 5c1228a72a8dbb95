// The queues of this computer's printers. What is printed is first written whole, as a PDF file: who stops
// on the way leaves nothing in a queue.
#pragma once

#include <QPageSize>
#include <QString>

#include <utility>
#include <vector>

namespace printers {

using Options = std::vector<std::pair<QByteArray, QByteArray>>; // as `lp -o` takes them

// Hands over a PDF file as one job; `printer` is named as QPrinterInfo does, empty: the computer's own
// choice. `paper` is the sheet held upright, whichever way its pages are turned. Settings that the user has
// stored for the printer hold where `options` says nothing else. False: the queue did not take it.
bool send(const QString &printer, const QString &title, const QString &pdf, const QPageSize &paper,
          const Options &options = {});

} // namespace printers
