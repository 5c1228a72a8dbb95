#include "platform/printers/printers.h"

#include <cups/cups.h>

#include <QFile>
#include <memory>

namespace printers {

bool send(const QString &printer, const QString &title, const QString &pdf, const QPageSize &paper,
          const Options &options) {
    const QByteArray name = printer.section('/', 0, 0).toUtf8(), instance = printer.section('/', 1).toUtf8();
    const std::unique_ptr<cups_dest_t, void (*)(cups_dest_t *)> queue(
        cupsGetNamedDest(CUPS_HTTP_DEFAULT, name.isEmpty() ? nullptr : name.constData(),
                         instance.isEmpty() ? nullptr : instance.constData()),
        [](cups_dest_t *dest) { cupsFreeDests(1, dest); });
    if (!queue) return false;

    cups_option_t *all = nullptr;
    int count = 0;
    for (int i = 0; i < queue->num_options; ++i)
        count = cupsAddOption(queue->options[i].name, queue->options[i].value, count, &all);
    count = cupsAddOption("media", paper.key().toLatin1(), count, &all);
    for (const auto &[option, value] : options)
        count = cupsAddOption(option, value, count, &all);
    const int job =
        cupsPrintFile2(CUPS_HTTP_DEFAULT, queue->name, QFile::encodeName(pdf), title.toUtf8(), count, all);
    cupsFreeOptions(count, all);
    return job != 0;
}

} // namespace printers
