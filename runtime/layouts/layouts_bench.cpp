// One screenful of a list: 45 rows with 20 fields each. First the drawing alone, then scrolling through a
// file of 100,000 records.
#include "runtime/layouts/sample_record.h"
#include "tools/tbmake/maker.h"

#include <QGuiApplication>
#include <QTemporaryDir>
#include <benchmark/benchmark.h>

using namespace layouts;

static void drawList(benchmark::State &state) {
    const double dots = state.range(0);
    Layout layout;
    SampleRecord record;
    addPart(layout, Body, 20);
    for (int i = 0; i < 20; ++i) {
        const CatalogKey field{{}, Key({i + 1}), 1};
        const DataType type = i % 3 == 0 ? NumberType : i % 7 == 0 ? DateType : TextType;
        record.set(field, type,
                   {type == NumberType ? "1234,5"
                    : type == DateType ? "12/05/2026"
                                       : "Testo di prova"});
        LayoutObject object;
        object.kind = LayoutObject::Field;
        object.field = field.field;
        object.dataType = uint8_t(type);
        object.rect = {int16_t(10 + i * 90), 1, int16_t(10 + i * 90 + 85), 19};
        ObjectData data;
        data.field.text.font = 1;
        data.field.text.size = 12;
        data.field.text.flags = 0x89;
        data.field.number.flags = 0x0A;
        data.field.number.decimals = 2;
        data.field.date.form = i % 2 ? 2 : 6;
        data.field.borders = i % 2 ? Box : 0;
        layout.objects.emplace_back(object, data);
    }
    arrange(layout);
    Canvas canvas(QSize(1900, 900), dots);
    for (auto _ : state) {
        DrawSettings settings;
        for (int row = 0; row < 45; ++row) {
            settings.at.v = row * 20;
            drawPart(canvas, layout, 0, record, settings);
        }
    }
    canvas.image();
}
BENCHMARK(drawList)->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

static void scrollList(benchmark::State &state) {
    static QTemporaryDir folder;
    static Document *document = nullptr;
    static Layout layout;
    if (!document) {
        std::string source = "words Nomi Rossi Bianchi Verdi\n";
        const char *types[] = {"text", "number", "text", "date"},
                   *rules[] = {"{Nomi} S.r.l.", "{n}", "{Nomi}", "{1/1/2020..31/12/2024}"};
        for (int i = 0; i < 20; ++i)
            source += "field C" + std::to_string(i) + " " + types[i % 4] + "\n";
        source += "records 100000\n";
        for (int i = 0; i < 20; ++i)
            source += "  C" + std::to_string(i) + ": " + rules[i % 4] + "\n";
        const std::string path = folder.filePath("Grande.TB3").toStdString();
        maker::make(source, path);
        document = openDocument(path).valueOr(nullptr);
        Action action;
        layout = defaultLayout(*document, "Elenco", false);
        action.commit();
    }
    const ListMetrics list = listMetrics(layout);
    Canvas canvas(QSize(1900, 45 * list.rowHeight), double(state.range(0)));
    RecordCursor first(*document, AllRecords);
    first.goTo(50000);
    for (auto _ : state) {
        first.step(3);
        RecordCursor cursor = first;
        DrawSettings settings;
        for (int row = 0; row < 45; ++row, cursor.step(1)) {
            settings.at.v = row * list.rowHeight;
            drawPart(canvas, layout, list.body, cursor, settings);
        }
    }
    canvas.image();
}
BENCHMARK(scrollList)->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

int main(int argc, char **argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QGuiApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
