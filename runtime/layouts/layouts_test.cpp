#include "runtime/layouts/sample_record.h"
#include "runtime/documents/test_document.h"

#include <QBuffer>
#include <gtest/gtest.h>

namespace layouts {
namespace {

Bytes makeField(Document &document, const char *name, DataType type, int kind = FieldDefinition::Data, int repetitions = 1) {
    FieldEntry entry;
    entry.name = toText(QString::fromUtf8(name));
    entry.definition.dataType = uint8_t(type);
    entry.definition.storageKind = uint8_t(kind);
    entry.definition.repetitions = uint16_t(repetitions);
    if (repetitions > 1) entry.definition.options |= Repeating;
    return *addField(document, entry);
}

void show(const char *name, const Layout &layout, Source &source, double zoom, double dots, bool outlines = false) {
    Canvas canvas(QSize(int(900 * zoom), int(std::min(layout.height(), 900) * zoom)), dots);
    DrawSettings settings;
    settings.zoom = zoom;
    settings.outlines = outlines;
    if (layout.isList()) {
        const ListMetrics list = listMetrics(layout);
        drawPart(canvas, layout, 0, source, settings);
        for (int i = 0; i < 8; ++i) {
            settings.at.v = toUnits(list.header + i * list.rowHeight, zoom);
            drawPart(canvas, layout, list.body, source, settings);
        }
    } else {
        drawRecord(canvas, layout, source, settings);
    }
    canvas.image().save(QString("/tmp/L/%1.png").arg(name));
}

TEST(Look, Defaults) {
    TestDocument file("Clienti.TB3");
    Document &document = *file;
    Action action;
    SampleRecord record;
    record.home = &document;
    const auto field = [&](const char *name, DataType type, std::vector<Text> values, int kind = FieldDefinition::Data) {
        const Bytes key = makeField(document, name, type, kind, int(values.size()));
        record.set({{}, key}, type, values, kind);
        return key;
    };
    const auto t = [](const char *s) { return toText(QString::fromUtf8(s)); };
    field("Ragione sociale", TextType, {t("Officine Meccaniche Ravennati S.r.l.")});
    field("Indirizzo", TextType, {t("Via Giuseppe Garibaldi, 124")});
    field("Città", TextType, {t("Ravenna")});
    field("Cliente dal", DateType, {"12/05/1998"});
    field("Fatturato", NumberType, {"125430,5"});
    field("Note", TextType, {t("Paga a 60 giorni. Preferisce la consegna al mattino, perché il magazzino chiude alle 12.")});
    field("Telefoni", TextType, {"0544 123456", "0544 123457", "335 1234567"});
    field("Totale", NumberType, {"1250"}, FieldDefinition::Calculation);
    Layout form = defaultLayout(document, "Scheda", true), list = defaultLayout(document, "Elenco", false);
    EXPECT_FALSE(saveLayout(document, form));
    EXPECT_FALSE(saveLayout(document, list));
    action.commit();
    show("form", form, record, 1, 1);
    show("form2", form, record, 1, 2);
    show("list", list, record, 1, 1);
    show("list2", list, record, 1.3333, 1);
}

TEST(Look, Everything) {
    TestDocument file("Ordini.TB3");
    Document &document = *file;
    Action action;
    SampleRecord record;
    record.home = &document;
    const auto t = [](const char *s) { return toText(QString::fromUtf8(s)); };
    const auto field = [&](const char *name, DataType type, std::vector<Text> values, int kind = FieldDefinition::Data) {
        const Bytes key = makeField(document, name, type, kind, int(values.size()));
        record.set({{}, key}, type, values, kind);
        return CatalogKey{{}, key, 1};
    };
    const CatalogKey name = field("Nome", TextType, {t("Società Agricola Valle Verde")});
    const CatalogKey number = field("Importo", NumberType, {"-1234567,891"});
    const CatalogKey date = field("Data", DateType, {"25/12/2026"});
    const CatalogKey time = field("Ora", TimeType, {"15:30"});
    const CatalogKey pay = field("Pagamento", TextType, {t("Carta\rBonifico")});
    const CatalogKey note = field("Note", TextType, {t("Consegna al mattino.\rIl magazzino chiude alle 12, chiamare prima di partire e chiedere del signor Bianchi oppure della signora Verdi.")});
    const CatalogKey many = field("Taglie", TextType, {"S", "M", "L", "XL"});
    const CatalogKey picture = field("Foto", ContainerType, {""});
    const Bytes list = Bytes("\1\7", 2), orders("\1\3", 2);
    record.lists[list] = {"Contanti", "Carta", "Bonifico", "Assegno"};
    for (int i = 1; i <= 7; ++i) {
        SampleRecord row;
        row.home = &document;
        row.position = i;
        row.set({{}, name.field}, TextType, {t("Vite in acciaio inossidabile ") + std::to_string(i)});
        row.set({{}, number.field}, NumberType, {std::to_string(i * 17) + ",5"});
        record.related[orders].push_back(row);
    }
    record.set({orders, name.field}, TextType, {""});
    record.set({orders, number.field}, NumberType, {""});

    Layout layout;
    layout.name = "Tutto";
    addPart(layout, Header, 50, 0xF4E9DC);
    addPart(layout, Body, 560);
    addPart(layout, Footer, 30, 0xF7F3F0);
    addText(document, layout, t("Ordine di <<Nome>> — record @@, pagina ##"), {14, 14, 600, 40}, textFormat(document, {1, 16, Face::Bold}, 0x603010));
    const auto boxed = [&](const CatalogKey &key, Rect16 rect) {
        const int i = addField(document, layout, key, rect);
        layout.data[size_t(i)].field.box = {2, 1, 0xC0B0A0, 2, 0, White};
        layout.data[size_t(i)].field.borders = Box;
        return size_t(i);
    };
    boxed(name, {20, 70, 220, 90});
    size_t i = boxed(number, {20, 100, 160, 120});
    layout.data[i].field.number.flags = 0x0002 | 0x0004 | 0x0008 | 0x1000;
    layout.data[i].field.number.currency = " EUR";
    i = boxed(number, {170, 100, 220, 120});
    i = boxed(date, {20, 130, 220, 150});
    layout.data[i].field.date.form = 6;
    i = boxed(time, {20, 160, 120, 180});
    i = boxed(pay, {20, 190, 220, 222});
    layout.objects[i].displayStyle = CheckBoxes;
    layout.data[i].field.valueList = list;
    i = boxed(pay, {20, 232, 120, 300});
    layout.objects[i].displayStyle = RadioButtons;
    layout.data[i].field.valueList = list;
    i = boxed(name, {130, 232, 220, 252});
    layout.objects[i].displayStyle = PopupMenu;
    i = boxed(note, {20, 310, 220, 376});
    layout.objects[i].displayStyle = ScrollingBox;
    i = boxed(many, {20, 386, 120, 456});
    layout.objects[i].repetitions = 4;
    layout.data[i].field.borders |= BetweenRepetitions;
    i = boxed(name, {130, 260, 150, 300});
    i = boxed(name, {230, 70, 250, 250});
    layout.objects[i].rotation = 2700;
    i = boxed(many, {230, 260, 250, 376});
    layout.objects[i].rotation = 900;
    layout.objects[i].repetitions = -4;
    layout.data[i].field.borders |= BetweenRepetitions;
    addPortal(layout, orders, {270, 70, 640, 190}, 5);
    layout.objects.back().portalFlags |= Alternates;
    layout.data.back().portal.alternatePattern = 2;
    layout.data.back().portal.alternateColour = 0xFAF5F0;
    addField(document, layout, {orders, name.field, 1}, {275, 74, 500, 92});
    addField(document, layout, {orders, number.field, 1}, {510, 74, 600, 92});
    setAlignment(layout.data.back().field.text, JustRight);
    addText(document, layout, "@@", {605, 74, 625, 92}, textFormat(document, {1, 10, 0}, 0x909090));
    GraphicAttributes look{2, 2, 0x804020, 2, 1, 0xE0C8A0};
    addShape(layout, LayoutObject::Rectangle, {270, 210, 350, 260}, look);
    addShape(layout, LayoutObject::RoundedRectangle, {360, 210, 440, 260}, look);
    addShape(layout, LayoutObject::Oval, {450, 210, 530, 260}, look);
    look.fillPattern = 7;
    look.style = 0;
    addShape(layout, LayoutObject::Oval, {540, 210, 620, 260}, look);
    addShape(layout, LayoutObject::RisingLine, {270, 270, 350, 300}, look);
    addShape(layout, LayoutObject::FallingLine, {360, 270, 440, 300}, look);
    look.penPattern = 18;
    look.penWidth = 6;
    look.fillPattern = 22;
    addShape(layout, LayoutObject::Rectangle, {450, 270, 530, 300}, look);
    addButton(document, layout, "Stampa ordine", {270, 320, 380, 344}, 5);
    addText(document, layout, t("Testo su più righe che va a capo da solo quando serve, centrato."), {400, 320, 560, 370}, textFormat(document, {1, 12, Face::Italic}, 0x303030, JustCentre));
    layout.objects.back().textFlags |= Wraps;
    QImage image(400, 300, QImage::Format_RGB32);
    for (int y = 0; y < 300; ++y) for (int x = 0; x < 400; ++x) image.setPixel(x, y, qRgb(x * 255 / 400, 120 + (x / 20 + y / 20) % 2 * 60, y * 255 / 300));
    QByteArray png;
    QBuffer buffer(&png);
    image.save(&buffer, "PNG");
    addPicture(document, layout, {270, 380, 400, 480}, png.toStdString());
    addPicture(document, layout, {410, 380, 470, 480}, png.toStdString());
    layout.objects.back().rotation = 900;
    boxed(picture, {480, 380, 560, 480});
    EXPECT_FALSE(saveLayout(document, layout));
    action.commit();
    show("all", layout, record, 1, 1, true);
    show("all2", layout, record, 1, 2);
    show("all50", layout, record, 0.5, 2);
    show("all300", layout, record, 3, 1);
    {
        Canvas c(QSize(900, 500));
        DrawSettings at;
        at.zoom = 6; at.at = {-270 * 6, -205 * 6};
        drawRecord(c, layout, record, at);
        c.image().save("/tmp/L/crop.png");
    }
    const Answer<Layout> again = loadLayout(document, layout.key);
    show("all2b", *again, record, 1, 2);
}

} // namespace
} // namespace layouts
