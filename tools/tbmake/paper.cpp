#include "runtime/pages/setup.h"
#include "tools/tbmake/steps.h"

#include <QPageSize>

namespace maker {

Rect16 readMargins(Words &words) {
    const int left = words.number("the left margin in points"), top = words.number("the top margin"),
              right = words.number("the right margin"), bottom = words.number("the bottom margin");
    return {int16_t(left), int16_t(top), int16_t(right), int16_t(bottom)};
}

bool readPaper(Words &words, pages::Setup &setup) {
    constexpr std::pair<const char *, QPageSize::PageSizeId> Sizes[] = {{"A3", QPageSize::A3},
                                                                        {"A4", QPageSize::A4},
                                                                        {"A5", QPageSize::A5},
                                                                        {"letter", QPageSize::Letter},
                                                                        {"legal", QPageSize::Legal}};
    constexpr std::pair<const char *, pages::Kind> Kinds[] = {{"found records", pages::FoundRecords},
                                                              {"current record", pages::CurrentRecord},
                                                              {"empty form", pages::EmptyForm}};
    for (const auto &[name, size] : Sizes) {
        if (!words.take(name)) continue;
        const QSize points = QPageSize::sizePoints(size);
        setup.width = points.width();
        setup.height = points.height();
        setup.hasPaper = true;
        return true;
    }
    PrintSettings &print = setup.print;
    for (const auto &[name, kind] : Kinds) {
        if (!words.take(name)) continue;
        print.printKind = kind;
        return true;
    }
    if (words.take("landscape")) {
        print.portrait = false;
        setup.hasPaper = true;
    } else if (words.take("on"))
        setup.printer = words.text("the printer's name");
    else if (words.take("to file"))
        print.toFile = true;
    else if (words.take("collated"))
        print.collate = true;
    else if (words.take("not collated"))
        print.collate = false;
    else if (words.take("update links"))
        setup.updatesLinks = true;
    else if (words.take("scale")) {
        print.scale = int16_t(words.number("the scale in percent"));
        setup.hasPaper = true;
    } else if (words.take("margins")) {
        setup.margins = readMargins(words);
        setup.hasPaper = true;
    } else if (words.take("first number"))
        print.firstPageNumber = words.number("the first page's number") - 1;
    else if (words.take("copies"))
        print.copies = int16_t(words.number("how many copies"));
    else if (words.take("pages")) {
        print.allPages = false;
        print.firstPage = int16_t(words.number("the first page to print"));
        print.lastPage = int16_t(words.number("the last page to print"));
    } else
        return false;
    return true;
}

void makePaper(Place &place, const Line &line) {
    pages::Setup setup;
    Words words(line);
    words.take("paper");
    while (readPaper(words, setup)) {
    }
    if (!words.atEnd())
        words.mistake(
            "\"" + words.rest() +
            "\" says nothing of paper. There are: A3, A4, A5, letter, legal, landscape, "
            "scale, margins, first number, copies, pages, found records, current record, empty form, "
            "on PRINTER, to file, collated, not collated, update links.");
    demand(pages::writeSetup(place.document.lists(), at::PageSetup, setup), line);
}

} // namespace maker
