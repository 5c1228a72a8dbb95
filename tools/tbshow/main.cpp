// tbshow FILE LAYOUT RECORD OUT.png [--zoom 2] [--dots 2] [--outlines]
// Draws a record through a layout, as a window would; a list from that record on. LAYOUT is a name, or a
// number of the layouts menu; "form" and "list" are the layouts that a new file would get.
//
// tbshow FILE LAYOUT RECORD|all|empty OUT.pdf [--sort FIELD,FIELD] [--from 2] [--to 3]
// Prints it to a file, as the file's page setup wants it.
#include "platform/toolbox/canvas.h"
#include "runtime/pages/output.h"
#include "runtime/pages/setup.h"
#include "tools/unread.h"

#include <QGuiApplication>
#include <cstdio>

using namespace layouts;

static Answer<Layout> find(Document &document, const QString &name) {
    if (name == "form" || name == "list") {
        Action action; // taken back
        return defaultLayout(document, {}, name == "form");
    }
    const std::vector<LayoutName> names = layoutNames(document);
    for (size_t i = 0; i < names.size(); ++i) {
        if (toQString(names[i].name) == name || name.toInt() == int(i) + 1)
            return loadLayout(document, names[i].key);
    }
    return {};
}

static void drawList(Canvas &canvas, const Layout &layout, RecordCursor cursor, DrawSettings settings) {
    const ListMetrics list = listMetrics(layout);
    const int header = partOfKind(layout, Header), footer = partOfKind(layout, Footer);
    const int bottom = canvas.bounds().bottom - toUnits(list.footer, settings.zoom);
    settings.at.v = toUnits(list.header, settings.zoom);
    canvas.save();
    canvas.clipRect({0, int16_t(settings.at.v), canvas.bounds().right, int16_t(bottom)});
    for (bool more = list.body >= 0 && cursor.number() > 0; more && settings.at.v < bottom;
         more = cursor.step(1)) {
        drawPart(canvas, layout, list.body, cursor, settings);
        settings.at.v += toUnits(list.rowHeight, settings.zoom);
    }
    canvas.restore();
    settings.at.v = 0;
    if (header >= 0) drawPart(canvas, layout, header, cursor, settings);
    settings.at.v = bottom;
    if (footer >= 0) drawPart(canvas, layout, footer, cursor, settings);
}

static bool printTo(const std::string &path, Document &document, const Layout &layout, const QString &record,
                    const QStringList &sort, const pages::Range &range) {
    SortOrder order;
    for (const QString &name : sort) {
        const Answer<CatalogKey> field = findFieldByName(document, toText(name));
        if (!field) return std::printf("There is no field %s.\n", qPrintable(name)), false;
        SortField by;
        by.field = *field;
        order.push_back(by);
    }
    if (!order.empty())
        if (const Failure failure = sortRecords(document, order))
            return std::printf("%d\n", failure.code), false;
    const pages::Setup setup = pages::setupOf(document);
    pages::Options options = setup.options(layout);
    options.kind = record == "all"     ? pages::FoundRecords
                   : record == "empty" ? pages::EmptyForm
                                       : pages::CurrentRecord;
    options.current = RecordCursor(document, AllRecords);
    options.current.goTo(record.toInt());
    pages::Pages all(document, layout, options);
    const Failure failure = print(all, *pages::toPdf(path), layout.name, options, range);
    if (failure) std::printf("It cannot be printed (%d).\n", failure.code);
    return !failure;
}

int main(int argc, char **argv) {
    if (qEnvironmentVariableIsEmpty("DISPLAY")) qputenv("QT_QPA_PLATFORM", "offscreen");
    QGuiApplication application(argc, argv);
    QStringList arguments = application.arguments();
    const auto option = [&](const char *name, double otherwise) {
        const qsizetype at = arguments.indexOf(name);
        if (at < 0 || at + 1 >= arguments.size()) return otherwise;
        const double value = arguments[at + 1].toDouble();
        arguments.remove(at, 2);
        return value;
    };
    DrawSettings settings;
    settings.zoom = option("--zoom", 1);
    const double dots = option("--dots", 1);
    pages::Range range;
    range.first = int(option("--from", 1));
    range.last = int(option("--to", INT_MAX));
    QStringList sort;
    if (const qsizetype at = arguments.indexOf("--sort"); at > 0 && at + 1 < arguments.size()) {
        sort = arguments[at + 1].split(',');
        arguments.remove(at, 2);
    }
    settings.outlines = arguments.removeAll("--outlines") > 0;
    if (arguments.size() != 5) {
        std::puts("tbshow FILE LAYOUT RECORD OUT.png [--zoom 2] [--dots 2] [--outlines]");
        return 2;
    }
    const Unread unread("tbshow");
    const Answer<Document *> file = openDocument(arguments[1].toStdString());
    if (!file) {
        std::printf("%s cannot be opened (%d).\n", qPrintable(arguments[1]), file.failure().code);
        return 1;
    }
    Document &document = **file;
    int result = 1;
    if (const Answer<Layout> layout = find(document, arguments[2])) {
        RecordCursor cursor(document, AllRecords);
        cursor.goTo(arguments[3].toInt());
        for (const Relationship &each : relationships(document)) // drawing opens no file and makes no index
            RecordCursor::related(cursor, each.key);
        const int height = layout->isList() ? 500 : std::min(layout->height(), 1200);
        Canvas canvas(QSize(toUnits(std::clamp(layout->width() + 20, 300, 1400), settings.zoom),
                            toUnits(height, settings.zoom)),
                      dots);
        if (arguments[4].endsWith(".pdf")) {
            result = !printTo(arguments[4].toStdString(), document, *layout, arguments[3], sort, range);
        } else {
            layout->isList() ? drawList(canvas, *layout, cursor, settings)
                             : drawRecord(canvas, *layout, cursor, settings);
            result = !canvas.image().save(arguments[4]);
        }
    } else {
        std::puts("There is no such layout. The file has:");
        for (const LayoutName &name : layoutNames(document))
            std::printf("  %s\n", qPrintable(toQString(name.name)));
    }
    closeDocument(document);
    return unread.result(result);
}
