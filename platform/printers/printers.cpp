#include "platform/printers/printers.h"

#include <cups/cups.h>
#include <cups/pwg.h>

#include <QFile>
#include <algorithm>
#include <memory>

namespace printers {

Papers papersOf(const QString &printer) {
    char uri[HTTP_MAX_URI];
    httpAssembleURIf(HTTP_URI_CODING_ALL, uri, sizeof uri, "ipp", nullptr, "localhost", 0, "/printers/%s",
                     printer.section('/', 0, 0).toUtf8().constData());
    ipp_t *asked = ippNewRequest(IPP_OP_GET_PRINTER_ATTRIBUTES);
    ippAddString(asked, IPP_TAG_OPERATION, IPP_TAG_URI, "printer-uri", nullptr, uri);
    ippAddString(asked, IPP_TAG_OPERATION, IPP_TAG_KEYWORD, "requested-attributes", nullptr,
                 "media-supported");
    const std::unique_ptr<ipp_t, void (*)(ipp_t *)> answer(cupsDoRequest(CUPS_HTTP_DEFAULT, asked, "/"),
                                                           ippDelete);
    ipp_attribute_t *names = ippFindAttribute(answer.get(), "media-supported", IPP_TAG_ZERO);
    Papers papers;
    for (int i = 0; i < ippGetCount(names); ++i) {
        const QByteArray name = ippGetString(names, i, nullptr);
        const pwg_media_t *media = pwgMediaForPWG(name);
        if (!media) continue;
        const QSizeF size = QSizeF(media->width, media->length) * 72 / 2540;
        if (name.startsWith("custom_min_"))
            papers.least = size;
        else if (name.startsWith("custom_max_"))
            papers.most = size;
        else
            papers.known.push_back({name, size});
    }
    return papers;
}

namespace {

// A job for paper that the printer does not have is thrown away without a word. Empty: it has none like it.
QByteArray nameOf(const QPageSize &paper, const Papers &papers) {
    const QByteArray name = paper.key().toLatin1();
    if (papers.known.empty()) return name;
    const auto differs = [wanted = paper.size(QPageSize::Point)](const QSizeF &size) {
        return std::max(std::abs(size.width() - wanted.width()), std::abs(size.height() - wanted.height()));
    };
    constexpr double Same = 5; // points, as the server has it
    const auto nearest = std::ranges::min_element(
        papers.known, {}, [&](const Papers::Paper &each) { return differs(each.size); });
    // Qt has words of its own for some papers, as TabloidExtra: with these the usual paper would be taken.
    const bool isOnlyQts = name.startsWith("Custom.") ||
                           (name == QPageSize::key(paper.id()).toLatin1() && !pwgMediaForPPD(name));
    if (differs(nearest->size) < Same) return isOnlyQts ? nearest->name : name;
    const QSizeF free = paper.size(QPageSize::Point).expandedTo(papers.least).boundedTo(papers.most);
    if (differs(free) >= Same) return {};
    return "Custom." + QByteArray::number(free.width()) + 'x' + QByteArray::number(free.height());
}

} // namespace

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
    const QByteArray media = nameOf(paper, papersOf(QString::fromUtf8(queue->name)));
    if (!media.isEmpty()) count = cupsAddOption("media", media, count, &all);
    for (const auto &[option, value] : options)
        count = cupsAddOption(option, value, count, &all);
    const int job =
        cupsPrintFile2(CUPS_HTTP_DEFAULT, queue->name, QFile::encodeName(pdf), title.toUtf8(), count, all);
    cupsFreeOptions(count, all);
    return job != 0;
}

} // namespace printers
