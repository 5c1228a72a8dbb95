#include "runtime/documents/test_document.h"
#include "runtime/layouts/newfields.h"
#include "runtime/layouts/painter.h"
#include "runtime/layouts/sample_record.h"
#include "runtime/layouts/shown.h"
#include "runtime/records/sorting.h"
#include "tools/tbmake/maker.h"

#include "platform/toolbox/fonts.h"

#include <QBuffer>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace layouts {
namespace {

Text t(const char *utf8) {
    return toText(QString::fromUtf8(utf8));
}

CatalogKey makeField(Document &document, const char *name, DataType type, int repetitions = 1) {
    FieldEntry entry;
    entry.name = t(name);
    entry.definition.dataType = uint8_t(type);
    entry.definition.repetitions = uint16_t(repetitions);
    if (repetitions > 1) entry.definition.options |= Repeating;
    return {{}, addField(document, entry).valueOr({}), 1};
}

// Every record below a place, to compare files with.
Text dump(FileSlot slot, const Text &indent = {}) {
    Text all;
    Bytes key;
    Datum datum;
    for (DBSeekFirst(slot); DBNextAt(slot, key, datum);) {
        Bytes data = datum.bytes;
        if (datum.large) DBBigGet(slot, key, data);
        all += indent + QByteArray::fromStdString(key).toHex().toStdString() + " = " +
               QByteArray::fromStdString(data).toHex().toStdString() + "\n";
        FileSlot below;
        if (!datum.large && DBFindPtr(slot, key, below)) all += dump(below, indent + "  ");
    }
    return all;
}

Text dumpLayouts(Document &document) {
    FileSlot root = document.read(), layouts;
    return DBFindPtr(root, Key({4}), layouts) ? dump(layouts) : Text();
}

Bytes png() {
    QImage image(40, 30, QImage::Format_RGB32);
    image.fill(QColor(200, 30, 30));
    QByteArray bytes;
    QBuffer buffer(&bytes);
    image.save(&buffer, "PNG");
    return bytes.toStdString();
}

// One object of every kind.
Layout everything(Document &document, const CatalogKey &name, const CatalogKey &sizes,
                  const CatalogKey &picture) {
    const Bytes orders("\1\3", 2);
    Layout layout;
    layout.name = "Tutto";
    layout.header.flags = NotInMenu;
    addPart(layout, Footer, 20);
    addPart(layout, Body, 400);
    addPart(layout, Header, 40, 0xF4E9DC);
    addText(document, layout, t("Signor <<Nome>>, record @@"), {10, 10, 300, 30},
            textFormat(document, {1, 14, Face::Bold}));
    addField(document, layout, name, {20, 60, 220, 80});
    const int many = addField(document, layout, sizes, {20, 90, 220, 150});
    layout.objects[size_t(many)].repetitions = 3;
    layout.objects[size_t(many)].data.tabOrder = {2, 65535, 0};
    layout.objects[size_t(many)].data.paragraph = ParaStyle{.leftIndent = toFixed(12), .tabs = {}};
    addField(document, layout, picture, {230, 60, 290, 150});
    addPortal(layout, orders, {20, 160, 290, 260}, 4);
    addField(document, layout, {orders, name.field, 1}, {25, 164, 150, 180});
    addPicture(layout, {20, 270, 60, 300}, png());
    addButton(document, layout, t("Più"), {70, 270, 130, 292}, 5, 1, "parametri");
    for (const int kind : {3, 4, 5, 6, 7, 10})
        addShape(layout, LayoutObject::Kind(kind),
                 {int16_t(20 + 40 * kind), 310, int16_t(50 + 40 * kind), 340},
                 {2, 2, 0x804020, 7, 1, 0xE0C8A0});
    layout.objects.back().unused[3] = 77;
    return layout;
}

struct FullLayout : testing::Test {
    TestDocument file;
    Document &document = *file;
    CatalogKey name, sizes, picture;
    Layout layout;

    FullLayout() {
        Action action;
        name = makeField(document, "Nome", TextType);
        sizes = makeField(document, "Taglie", TextType, 3);
        picture = makeField(document, "Foto", ContainerType);
        layout = everything(document, name, sizes, picture);
        EXPECT_FALSE(saveLayout(document, layout));
        EXPECT_FALSE(action.commit());
    }
    SampleRecord record() {
        SampleRecord sample;
        sample.home = &document;
        sample.set(name, TextType, {"Bianchi"});
        sample.set(sizes, TextType, {"S", "M", "L"});
        sample.set(picture, ContainerType, {""});
        sample.set({"\1\3", name.field, 1}, TextType, {""});
        SampleRecord row;
        row.home = &document;
        row.set(name, TextType, {"Vite"});
        sample.related["\1\3"] = std::vector<SampleRecord>(9, row);
        return sample;
    }
};

TEST_F(FullLayout, ComesBackAsItWasStored) {
    const Text before = dumpLayouts(document);
    const Bytes key = layout.key;
    Document &again = file.reopen();
    Answer<Layout> read = loadLayout(again, key);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->name, "Tutto");
    EXPECT_FALSE(read->inMenu());
    ASSERT_EQ(read->objects.size(), layout.objects.size());
    EXPECT_EQ(toStored(LayoutObjects(read->objects.begin(), read->objects.end())),
              toStored(LayoutObjects(layout.objects.begin(), layout.objects.end())));
    EXPECT_EQ(read->objects[2].data.paragraph, layout.objects[2].data.paragraph);
    EXPECT_EQ(read->objects[0].data.text.text, layout.objects[0].data.text.text);
    ASSERT_EQ(read->parts.size(), 3u);
    EXPECT_EQ(read->parts[2].kind, Footer);
    EXPECT_EQ(read->height(), 460);

    Action action;
    EXPECT_FALSE(saveLayout(again, *read));
    action.commit();
    EXPECT_EQ(dumpLayouts(again), before);

    // Without some of its objects nothing of theirs stays.
    Action second;
    Layout fewer = *read;
    fewer.objects.resize(2);
    EXPECT_FALSE(saveLayout(again, fewer));
    EXPECT_TRUE(itemKeys(again, ItemStore::LayoutGraphics).empty());
    FileSlot root = again.read(), formats;
    ASSERT_TRUE(DBFindPtr(root, Key({4, 5}) + key + Key({3}), formats));
    int left = 0;
    Bytes each;
    for (DBSeekFirst(formats); DBNextKey(formats, each);)
        ++left;
    EXPECT_EQ(left, 2);
}

// An editor may take back what was saved meanwhile, and set one picture several times.
TEST_F(FullLayout, PicturesComeBackWithTheirObjects) {
    Action action;
    const auto save = [&](Layout &saved) { EXPECT_FALSE(saveLayout(document, saved)); };
    const auto stored = [&] { return itemKeys(document, ItemStore::LayoutGraphics).size(); };
    Layout whole = *loadLayout(document, layout.key);
    for (LaidObject &object : whole.objects)
        EXPECT_FALSE(holdPicture(document, object));
    Layout without = whole;
    std::erase_if(without.objects, [](const LayoutObject &o) { return o.kind == LayoutObject::Graphic; });
    save(without);
    EXPECT_EQ(stored(), 0u);
    save(whole);
    EXPECT_EQ(stored(), 1u);

    const auto picture = std::ranges::find(whole.objects, LayoutObject::Graphic, &LayoutObject::kind);
    ASSERT_NE(picture, whole.objects.end());
    Layout twice = whole;
    twice.objects.emplace_back(LayoutObject(*picture));
    save(twice);
    save(whole);
    EXPECT_EQ(stored(), 1u) << "the other object still shows it";
    EXPECT_EQ(readItem(document, ItemStore::LayoutGraphics, picture->dataKey)->size(), 1u);
    save(without);
    EXPECT_EQ(stored(), 0u);
}

TEST_F(FullLayout, APictureInAFileOfItsOwnChangesWithThatFile) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("foto.png");
    const auto write = [&](QColor colour, int width) {
        QImage image(width, 30, QImage::Format_RGB32);
        image.fill(colour);
        EXPECT_TRUE(image.save(path));
    };
    write(Qt::red, 40);
    Action action;
    const Contents contents = Contents::reference({"PTFR", {}}, path.toStdString());
    const Bytes item = addItem(document, ItemStore::LayoutGraphics, contents.parts()).valueOr({});
    const auto colour = [&] {
        return pictureOf(document, ItemStore::LayoutGraphics, item, {20, 20}).pixelColor(10, 10);
    };
    EXPECT_EQ(colour(), QColor(Qt::red));
    write(Qt::blue, 400); // also in the same moment
    EXPECT_EQ(colour(), QColor(Qt::blue));
}

TEST_F(FullLayout, TwoLargeDrawingsStayReadyForTheNextPage) {
    Action action;
    const auto drawing = [&](const char *width) {
        const Bytes svg =
            Bytes("<svg xmlns='http://www.w3.org/2000/svg' height='10' width='") + width + "'/>";
        return addItem(document, ItemStore::LayoutGraphics, {{"PICT", svg}}).valueOr({});
    };
    const Bytes letterhead = drawing("20"), plan = drawing("21");
    const auto drawn = [&](const Bytes &item) { // anew it is another image
        return pictureOf(document, ItemStore::LayoutGraphics, item, {5600, 2800}).cacheKey();
    };
    const qint64 first = drawn(letterhead), second = drawn(plan);
    EXPECT_EQ(drawn(letterhead), first);
    EXPECT_EQ(drawn(plan), second);
}

TEST_F(FullLayout, NamesFollowTheMenu) {
    Action action;
    Layout second, third;
    second.name = "Secondo";
    third.name = "Terzo";
    EXPECT_FALSE(saveLayout(document, second));
    EXPECT_FALSE(saveLayout(document, third));
    EXPECT_FALSE(deleteLayout(document, second.key));
    const std::vector<LayoutName> names = layoutNames(document);
    ASSERT_EQ(names.size(), 2u);
    EXPECT_EQ(names[0].name, "Tutto");
    EXPECT_FALSE(names[0].inMenu);
    EXPECT_EQ(names[1].key, third.key);
    EXPECT_TRUE(names[1].inMenu);
    EXPECT_FALSE(loadLayout(document, second.key));
}

// What is derived, against a plain look at the objects.
TEST_F(FullLayout, NeverLosesWhatDoesNotFit) {
    Action action;
    Layout many = layout;
    many.objects.assign(32768, LaidObject());
    EXPECT_EQ(saveLayout(document, many).code, 3409);
}

TEST_F(FullLayout, KnowsWhoShowsWhat) {
    EXPECT_EQ(objectsShowing(layout, name), (std::vector<int>{0, 1}));
    EXPECT_EQ(objectsShowing(layout, {"\1\3", name.field, 1}), std::vector<int>{5});
    EXPECT_EQ(objectsShowing(layout, {"\1\3", {}, 1}), (std::vector<int>{4, 5}));
    EXPECT_EQ(layout.derived.ofPortal[4], std::vector<int>{5});
    EXPECT_EQ(layout.objects[5].portal, 4);
    EXPECT_EQ(layout.derived.ofPart[0], std::vector<int>{0});
    EXPECT_EQ(layout.derived.ofPart[1].size(), layout.objects.size() - 2);
    // The first repetition is numbered, the third left out.
    const std::vector<TabPlace> tabs{{2, 1}, {1, 1}, {3, 1}, {2, 2}, {5, 1}};
    EXPECT_EQ(layout.derived.tabOrder, tabs);
}

TEST(Arrange, Overlaps) {
    struct Case {
        const char *what;
        Rect16 other;
        LayoutObject::Kind kind;
        uint8_t fieldFill, otherFill;
        bool inFront;
        uint16_t options;
    };
    const Rect16 far{200, 0, 250, 50}, inside{15, 15, 25, 25}, around{0, 0, 100, 60}, across{0, 0, 50, 60},
        same{10, 10, 60, 30};
    const Case cases[] = {
        {"alone", far, LayoutObject::Rectangle, 1, 2, true, NotOverlapped | OnWhite},
        {"filled, alone", far, LayoutObject::Rectangle, 2, 2, true, NotOverlapped | Opaque},
        {"transparent over a filled shape", around, LayoutObject::Rectangle, 1, 2, false, DependsOnFormat},
        {"filled over a shape", around, LayoutObject::Rectangle, 2, 2, false, NotOverlapped | Opaque},
        {"within a frame", around, LayoutObject::Rectangle, 1, 1, true, NotOverlapped | OnWhite},
        {"across a frame", across, LayoutObject::Rectangle, 1, 1, true, DependsOnFormat},
        {"covered", same, LayoutObject::Rectangle, 1, 2, true, Opaque | DependsOnFormat},
        {"an oval on it", inside, LayoutObject::Oval, 2, 1, true, Opaque},
    };
    for (const Case &c : cases) {
        Layout layout;
        addPart(layout, Body, 100);
        LayoutObject field;
        field.kind = LayoutObject::Field;
        field.dataType = TextType;
        field.rect = same;
        const GraphicAttributes look{2, 1, Black, c.otherFill, 0, 0x808080};
        if (!c.inFront) addShape(layout, c.kind, c.other, look);
        layout.objects.emplace_back(field);
        layout.objects.back().data.field.box.fillPattern = c.fieldFill;
        layout.objects.back().data.field.box.fillColour = 0xC0C0C0;
        if (c.inFront) addShape(layout, c.kind, c.other, look);
        arrange(layout);
        EXPECT_EQ(layout.objects[c.inFront ? 0 : 1].options, c.options) << c.what;
    }
}

TEST_F(FullLayout, HitsAtEveryZoom) {
    SampleRecord sample = record();
    struct Case {
        Point16 at; // in points
        Hit::Kind kind;
        int object, row, repetition;
    };
    const Case cases[] = {
        {{100, 70}, Hit::Field, 1, 1, 1},   {{100, 95}, Hit::Field, 2, 1, 1},
        {{100, 145}, Hit::Field, 2, 1, 3},  {{5, 5}, Hit::Nothing, -1, 1, 1},
        {{100, 170}, Hit::Field, 5, 3, 1},  {{100, 245}, Hit::Field, 5, 6, 1},
        {{200, 170}, Hit::Row, 4, 3, 1},    {{285, 200}, Hit::ScrollBar, 4, 0, 1},
        {{100, 280}, Hit::Button, 9, 1, 1}, {{30, 280}, Hit::Nothing, -1, 1, 1},
    };
    for (const double zoom : {0.25, 0.75, 1.0, 1.3333, 4.0}) {
        DrawSettings settings;
        settings.zoom = zoom;
        settings.at = {-7, 13};
        settings.firstRow = [](int) { return 3; };
        for (const Case &c : cases) {
            const Point16 point{int16_t(settings.at.h + toUnits(c.at.h, zoom)),
                                int16_t(settings.at.v + toUnits(c.at.v, zoom))};
            const Hit found = hit(layout, sample, point, settings);
            EXPECT_EQ(found.kind, c.kind) << zoom << ": " << c.at.h << ", " << c.at.v;
            EXPECT_EQ(found.object, c.object) << zoom << ": " << c.at.h << ", " << c.at.v;
            if (c.kind == Hit::Nothing) continue;
            EXPECT_EQ(found.row, c.row) << zoom;
            EXPECT_EQ(found.repetition, c.repetition) << zoom;
            const Rect16 rect =
                fieldRect(layout, c.kind == Hit::Field ? c.object : 1, c.row, c.repetition, settings);
            EXPECT_EQ(found.rect == rect, c.kind == Hit::Field);
        }
    }
}

TEST_F(FullLayout, FollowsDefinitions) {
    Action action;
    Layout labels;
    addPart(labels, Body, 300);
    const TextFormat format = textFormat(document, {1, 12, Face::Plain}, Black, JustRight);
    addText(document, labels, "Taglie", {100, 10, 140, 26}, format);
    addText(document, labels, "Taglie:", {100, 30, 150, 46}, format);
    addField(document, labels, sizes, {160, 10, 260, 70});
    labels.objects[2].repetitions = -3;
    labels.parts.push_back({});
    labels.parts.back().kind = TrailingSummary;
    labels.parts.back().height = 30;
    labels.parts.back().breakField = MakeCatalogKey(sizes);
    EXPECT_FALSE(saveLayout(document, labels));

    EXPECT_FALSE(updateLayouts(document, {FieldChange::Renamed, sizes.field, "Tutte le misure", "Taglie"}));
    labels = *loadLayout(document, labels.key);
    EXPECT_EQ(labels.objects[0].data.text.text, "Tutte le misure");
    EXPECT_EQ(labels.objects[0].rect.right, 140); // leans on its field
    EXPECT_LT(labels.objects[0].rect.left, 80);
    EXPECT_EQ(labels.objects[1].data.text.text, "Taglie:");

    FieldEntry entry = *readField(document, sizes.field);
    entry.definition.repetitions = 2;
    EXPECT_FALSE(writeField(document, sizes.field, entry));
    EXPECT_FALSE(updateLayouts(document, {FieldChange::RepetitionsChanged, sizes.field, {}, {}}));
    labels = *loadLayout(document, labels.key);
    EXPECT_EQ(labels.objects[2].repetitions, -2);
    EXPECT_NEAR(labels.objects[2].rect.width(), 67, 2);

    EXPECT_FALSE(updateLayouts(document, {FieldChange::Deleted, sizes.field, "Tutte le misure", {}}));
    labels = *loadLayout(document, labels.key);
    ASSERT_EQ(labels.objects.size(), 1u);
    EXPECT_EQ(labels.objects[0].data.text.text, "Taglie:");
    EXPECT_EQ(labels.parts.back().kind, TrailingGrandSummary);
    layout = *loadLayout(document, layout.key);
    EXPECT_EQ(objectsShowing(layout, sizes), std::vector<int>());
    EXPECT_EQ(objectsShowing(layout, name), (std::vector<int>{0, 1}));
}

TEST(Formats, Numbers) {
    struct Case {
        const char *value, *shown;
        int flags, decimals, negative;
    };
    constexpr int Thousands = 2, Symbol = 4, Fixed = 8, Percent = 0x14, Yes = 0x20, First = 0x800,
                  Hide = 0x2000, SignFirst = 0x400;
    const Case cases[] = {
        {"1234567,891", "1.234.567,89", Thousands | Fixed, 2, 0},
        {"-0,004", "-0,00", Fixed, 2, 0},
        {"999,5", "1.000", Thousands | Fixed, 0, 0},
        {"1250", "1300", Fixed, -2, 0},
        {"49", "0", Fixed, -2, 0},
        {"50", "100", Fixed, -2, 0},
        {"0,5", "50%", Percent, 0, 0},
        {"12,345", "1234,5%", Percent, 0, 0},
        {"12", "L.12", Symbol | First, 0, 0},
        {"-12", "-12L.", Symbol, 0, 0},
        {"-12", "L.(12)", Symbol | First | SignFirst, 0, 2},
        {"-12", "12-", 0, 0, 1},
        {"0", "No", Yes, 0, 0},
        {"-3", "S\xEC", Yes, 0, 0},
        {"0", "", Hide, 0, 0},
        {"\t7", "\t7", Fixed, 0, 0},
        {"abc", "", 0, 0, 0},
        {"12,5 kg", "12,5 kg", 1, 0, 0},
        {"1", "1,000000", Fixed, 6, 0},
        {"99,995", "100,00", Fixed, 2, 0},
    };
    for (const Case &c : cases) {
        NumberFormat format;
        format.flags = uint16_t(c.flags);
        format.decimals = int16_t(c.decimals);
        format.negativeForm = uint8_t(c.negative);
        format.currency = "L.";
        format.zeroText = "No";
        format.nonZeroText = "S\xEC";
        Text text = c.value;
        formatNumber(text, format, SystemFormats(), SystemFormats());
        EXPECT_EQ(text, c.shown) << c.value;
    }
}

TEST(Formats, DatesAndTimes) {
    const char *forms[] = {"4/3/2026",
                           "<4/mar/26>",
                           "04-03-2026",
                           "4 mar 2026",
                           "4 marzo 2026",
                           "mer 4 mar 2026",
                           "mercoled\x93 4 marzo 2026"};
    for (int form = 0; form < 7; ++form) {
        DateFormat format;
        format.form = uint8_t(form);
        format.separator = '-';
        format.dayPadding = format.monthPadding = form == 2;
        format.elements = {1, 5, 7, 0};
        format.texts = {"<", "/", "/", ">", ""};
        Text text = "4/3/2026";
        formatDate(text, format, SystemFormats(), SystemFormats(), SystemNames());
        EXPECT_EQ(text, forms[form]) << form;
    }
    struct Case {
        const char *value, *shown;
        int flags;
    };
    const Case times[] = {{"00:30", "12:30 am", 3},
                          {"15:05:09", "3:05:09 pm", 7},
                          {"30:00", "30:00 h", 16 | 3},
                          {"1:30", "90 h", 16 | 2},
                          {"1:00:05", "3605 h", 16 | 4}};
    for (const Case &c : times) {
        TimeFormat format;
        format.flags = uint16_t(c.flags);
        format.minutePadding = 1;
        format.separator = ':';
        format.morning = " am";
        format.afternoon = " pm";
        format.suffix24 = " h";
        Text text = c.value;
        formatTime(text, format, SystemFormats());
        EXPECT_EQ(text, c.shown) << c.value;
    }
}

TEST(Formats, WhoChoseTheComputersReadsWhatHeTypes) {
    TestDocument file;
    {
        Action action;
        IntlFormats american = SystemFormats();
        american.dateOrder = MonthDayYear;
        american.decimalSeparator = '.';
        american.thousandsSeparator = ',';
        FileSlot slot = file->write();
        ASSERT_TRUE(DBPutRecord(slot, at::Formats, american));
        ASSERT_FALSE(action.commit());
    }
    file.reopen();
    FieldFormat format; // as layouts of this file have it
    format.number.flags = 2 | 8;
    format.number.decimals = 2;
    format.number.thousandsSeparator = ',';
    format.number.decimalSeparator = '.';
    format.date.form = 1;
    format.date.elements = {4, 1, 8, 0};
    format.date.texts = {"", "-", "-", "", ""};
    const auto shown = [&](DataType type, const char *text) {
        return show({type, {text, {}, {}}, 0, file.document}, format, file.document, 1).text.text;
    };
    EXPECT_EQ(shown(NumberType, "1234567.891") + " " + shown(DateType, "12/31/2026"),
              "1,234,567.89 12-31-2026");
    file->useSystemFormats(true);
    EXPECT_EQ(shown(NumberType, "1234567.891") + " " + shown(DateType, "12/31/2026"),
              "1.234.567,89 31-12-2026");
    format.number.thousandsSeparator = '\'';
    format.date.elements = {1, 6, 8, 0};
    EXPECT_EQ(shown(NumberType, "1234567.891") + " " + shown(DateType, "12/31/2026"),
              "1'234'567,89 31-dicembre-2026");
}

TEST(Merging, SymbolsAndFields) {
    const CatalogKey field{{}, "\1\5", 1};
    struct Case {
        Text text, shown;
    };
    const Text token = "<<" + BytesToLetterPairs(Bytes("\2\1\5", 3)) + ">>";
    const Case cases[] = {
        {"Nome " + token + "!", "Nome [v]!"},
        {"http://a.it // ore ::", "http://a.it [/] ore [:]"},
        {"a:// b", "a:[/] b"},
        {"pagina ## di @@ ||", "pagina [#] di [@] [|]"},
        {"<<testo>> <<", "<<testo>> <<"},
        {"<\r" + token + "\r>", "<\r[v]\r>"},
    };
    for (const Case &c : cases) {
        const StyledText shown = merged({c.text, {}, {}}, [&](const Symbol &symbol) -> StyledText {
            EXPECT_TRUE(symbol.code != '<' || symbol.field == field);
            return {symbol.code == '<' ? Text("[v]") : Text("[") + symbol.code + "]", {}, {}};
        });
        EXPECT_EQ(shown.text, c.shown);
    }
    // A line of nothing but an empty value goes; styles stay with their texts.
    const auto nothing = [](const Symbol &) { return StyledText(); };
    CharStyle bold;
    bold.text.face = Face::Bold;
    const StyledText text{"a\r" + token + "\rbc", {{0, {}}, {int(token.size()) + 4, bold}}, {}};
    const StyledText shown = merged(text, nothing);
    EXPECT_EQ(shown.text, "a\rbc");
    EXPECT_EQ(shown.styles, (StyleRuns{{0, {}}, {3, bold}}));
}

TEST(Editing, ComesBackAsItWas) {
    TestDocument file;
    Document &document = *file;
    Action action;
    FieldFormat format;
    format.text = textFormat(document, {1, 12, Face::Plain});
    FieldValue value{TextType, {"uno due tre", {}, {}}, 0x0F, &document};
    for (const int size : {9, 13, 14, 11}) {
        CharStyle style = charStyle(format.text, &document, 1);
        style.text.size = int16_t(size);
        style.text.font = document.storedFont(fontNumber("Liberation Serif"));
        const FontInfo info = fontInfo({fontNumber("Liberation Serif"), style.text.size, 0});
        style.ascent = info.ascent;
        style.lineHeight = int16_t(info.ascent + info.descent + info.leading);
        value.text.styles.push_back({int(value.text.styles.size()) * 3, style});
    }
    EXPECT_EQ(inFile(fromEdit(toEdit(value, format, &document), format, &document), document).text,
              value.text);
    const StyledText plain{"abc", {{0, charStyle(format.text, &document, 1)}}, {}};
    EXPECT_TRUE(fromEdit(plain, format, &document).text.styles.empty());
}

TEST_F(FullLayout, Draws) {
    SampleRecord sample = record();
    DrawSettings settings;
    settings.zoom = 2;
    const auto draw = [&](const DrawSettings &with) {
        Canvas canvas(QSize(700, 920));
        drawRecord(canvas, layout, sample, with);
        return canvas.image();
    };
    const QImage image = draw(settings);
    const auto ink = [&](const QImage &in, Rect16 points) { // dots that are not white
        int dots = 0;
        for (int y = points.top * 2; y < points.bottom * 2; ++y)
            for (int x = points.left * 2; x < points.right * 2; ++x)
                dots += in.pixel(x, y) != 0xFFFFFFFF;
        return dots;
    };
    EXPECT_EQ(image.pixel(600, 20), qRgb(0xDC, 0xE9, 0xF4)); // the header's fill
    EXPECT_EQ(image.pixel(80, 570), qRgb(200, 30, 30));      // the picture
    EXPECT_GT(ink(image, {21, 61, 100, 79}), 100);           // a value
    EXPECT_GT(ink(image, {25, 240, 100, 256}), 50);          // in the last row of the portal
    EXPECT_EQ(ink(image, {100, 62, 219, 78}), 0);            // beside the value

    // A box that takes the size of its merged text.
    layout.objects[0].attributes.fillPattern = 2;
    layout.objects[0].attributes.fillColour = Black;
    layout.objects[0].textFlags |= SizedToText;
    const QImage sized = draw(settings);
    EXPECT_EQ(sized.pixel(23, 25), qRgb(0, 0, 0));
    EXPECT_EQ(sized.pixel(590, 25), qRgb(0xDC, 0xE9, 0xF4));

    sample.fields[{{}, name.field}].definition.state = 0; // no access
    EXPECT_EQ(ink(draw(settings), {21, 61, 219, 79}), 198 * 18 * 4);
}

// Entering a field must not move its text.
TEST_F(FullLayout, EditsStandWhereTheTextWasDrawn) {
    SampleRecord sample = record();
    sample.set(name, TextType, {"Officine Bianchi"});
    SampleRecord empty = record();
    empty.set(name, TextType, {""});
    for (const double zoom : {0.75, 1.0, 1.3333, 3.0}) {
        DrawSettings settings;
        settings.zoom = zoom;
        const QSize size(toUnits(300, zoom), toUnits(100, zoom));
        Canvas drawn(size), edited(size);
        drawRecord(drawn, layout, sample, settings);
        drawRecord(edited, layout, empty, settings);
        const Rect16 place = fieldRect(layout, 1, 1, 1, settings);
        const StyledText text = toEdit(*sample.value(name), layout.objects[1].data.field, &document);
        EditRecord record(place);
        record.QTESetRecord(editSetup(layout, 1, place, text, &document, zoom));
        record.QTEDraw(place, true, edited);
        EXPECT_EQ(drawn.image().copy(toQRect(place)), edited.image().copy(toQRect(place))) << zoom;
    }
}

TEST_F(FullLayout, ValuesInATextHaveTheStyleOfTheirPlace) {
    SampleRecord sample = record();
    sample.set(name, NumberType, {"-7"});
    ObjectData &text = layout.objects[0].data; // "Signor <<Nome>>, record @@"
    CharStyle small, large;
    small.text = {1, 8, Face::Plain};
    large.text = {1, 14, Face::Italic};
    text.text.styles = {{0, small}, {7, large}};
    text.field.number.negativeColour = Black;
    const auto drawn = [&](uint16_t flags) {
        text.field.number.flags = flags;
        Canvas canvas(QSize(300, 40));
        drawRecord(canvas, layout, sample, {});
        return canvas.image();
    };
    EXPECT_EQ(drawn(NumberFormat::ColourNegative), drawn(0));
}

// Not its indents, which are for texts of several lines.
TEST(Drawing, ATextOfOneLineHasTheAlignmentOfItsParagraph) {
    const auto drawn = [](int alignment, ParaRuns paragraphs) {
        Canvas canvas(QSize(200, 16));
        TextLook look;
        look.style.text = {1, 12, Face::Plain};
        look.alignment = alignment;
        look.cuts = true;
        drawText(canvas, canvas.bounds(), {"Anna", {}, std::move(paragraphs)}, look);
        return canvas.image();
    };
    ParaStyle right;
    right.alignment = JustRight;
    right.leftIndent = right.rightIndent = toFixed(90);
    EXPECT_EQ(drawn(JustLeft, {{0, right}}), drawn(JustRight, {}));
    EXPECT_NE(drawn(JustLeft, {}), drawn(JustRight, {}));
}

TEST_F(FullLayout, SurvivesDamage) {
    SampleRecord sample = record();
    const Bytes tree = Key({4, 5}) + layout.key;
    unsigned seed = 7;
    const auto random = [&](size_t below) {
        return (seed = seed * 1103515245 + 12345) / 65536 % unsigned(below);
    };
    for (int round = 0; round < 150; ++round) {
        Action action; // taken back
        FileSlot root = document.write();
        for (const Bytes &part : {Key({4}), Key({2}), Key({3}) + layout.objects[random(6)].dataKey}) {
            Datum datum;
            if (!DBGetAt(root, tree + part, datum)) continue;
            if (datum.large) DBBigGet(root, tree + part, datum.bytes);
            for (int i = 0; i < 6 && !datum.bytes.empty(); ++i)
                datum.bytes[random(datum.bytes.size())] = char(random(256));
            if (random(4) == 0) datum.bytes.resize(random(datum.bytes.size() + 1));
            datum.bytes.size() > 900 ? DBBigPut(root, tree + part, datum.bytes)
                                     : DBPut(root, tree + part, datum.bytes);
        }
        Answer<Layout> read = loadLayout(document, layout.key);
        if (!read) continue;
        Canvas canvas(QSize(300, 400));
        drawRecord(canvas, *read, sample, {});
        for (int i = 0; i < 20; ++i)
            hit(*read, sample, {int16_t(random(400)), int16_t(random(500))}, {});
        listMetrics(*read);
    }
}

TEST(Choices, OfAFieldAndTyped) {
    QTemporaryDir folder;
    const std::string path = folder.filePath("Liste.TB3").toStdString();
    ASSERT_EQ(maker::make(R"(
field Codice text
field Nome text
table Codice | Nome
  b2 | Bianchi
  A1 | Rossi
  b2\n | Altri
  c3 | Verdi
  - | Nessuno
value list Stati
  Nuovo
  -
  Pagato
value list Codici from Codice
value list Clienti from Codice with Nome
)",
                          path),
              "");
    Document &document = **openDocument(path);
    const auto offered = [&](const char *name, int options) {
        Text all;
        const Answer<std::vector<Choice>> choices =
            choicesOf(document, itemByName(document, ItemStore::ValueLists, name), uint16_t(options));
        if (!choices) return std::to_string(choices.failure().code);
        for (const Choice &choice : *choices)
            all += choice.value + "=" + choice.shown + (choice.kind == Choice::Value ? "," : "!");
        return all;
    };
    EXPECT_EQ(offered("Stati", OfferOther | OfferEdit),
              "Nuovo=Nuovo,-=-!Pagato=Pagato,Altro...=Altro...!Modifica...=Modifica...!");
    {
        const Quiet painting;
        EXPECT_EQ(offered("Codici", 0), "3153"); // makes no index
    }
    EXPECT_EQ(offered("Codici", 0), "-=-,A1=A1,b2=b2,c3=c3,") << "a value, and no line";
    EXPECT_EQ(offered("Clienti", OfferEdit),
              "b2=b2  Altri,b2=b2  Bianchi,-=-  Nessuno,A1=A1  Rossi,c3=c3  Verdi,");
    EXPECT_EQ(offered("Manca", 0), "3154");
    closeDocument(document);
}

// What runs from record to record has run through all of them above and below the records.
TEST(Summaries, GoOverWhatTheirPartStandsFor) {
    QTemporaryDir folder;
    const std::string path = folder.filePath("Somme.TB3").toStdString();
    ASSERT_EQ(maker::make(R"(
field Gruppo text
field N number
field Totale summary total N
field Finora summary total N running
field Conta summary count N running
field Parte summary fraction N
field ParteDelGruppo summary fraction N by Gruppo
field Chiave text
field Peso number
relationship Pesi
  match Gruppo = Chiave
field Media summary average N weighted by Pesi::Peso
table Gruppo | N | Chiave | Peso
  a | 1 | b | 2
  a | 3 | a | 1
  b | 4 | |
layout Elenco list
  header 20
  leading grand summary 20
  leading summary by Gruppo 20
  body 20
  trailing grand summary 20
  footer 20
)",
                          path),
              "");
    Document &document = **openDocument(path);
    ASSERT_FALSE(
        sortRecords(document, {{*findFieldByName(document, "Gruppo"), SortField::Up, {}, false, {}}}));
    const Layout layout = *loadLayout(document, layoutNames(document)[0].key);
    RecordCursor second(document, AllRecords);
    second.goTo(2);
    static const struct {
        const char *field, *everywhere, *inGroup, *inBody;
    } cases[] = {{"Totale", "8", "4", "8"},    {"Finora", "8", "4", "4"},           {"Conta", "3", "2", "2"},
                 {"Parte", "1", ",5", ",375"}, {"ParteDelGruppo", "1", "1", ",75"}, {"Media", "3", "2", "3"}};
    for (const auto &[name, everywhere, inGroup, inBody] : cases)
        for (const LayoutPart &part : layout.parts) {
            const CatalogKey field = *findFieldByName(document, name);
            const Answer<FieldValue> value = getSummary(second, field, breakFieldIn(part, field));
            EXPECT_EQ(value ? value->text.text : "none", part.kind == Body             ? inBody
                                                         : part.kind == LeadingSummary ? inGroup
                                                                                       : everywhere)
                << name << " in a part of kind " << int(part.kind);
        }
    closeDocument(document);
}

// People are told apart by their numbers, not by their names.
TEST(Choices, OfferEachValueThoughTheSecondOnesAreAlikeOrMissing) {
    static const struct {
        const char *records, *offered;
    } cases[] = {
        {"  101 | Rossi Mario\n  102 | Verdi Anna\n  103 | Rossi Mario\n  104 | \n",
         "104  |101  Rossi Mario|103  Rossi Mario|102  Verdi Anna|"},
        {"  7 | \n  5 | \n", "5  |7  |"},
        {"  9 | b\n  9 | a\n  8 | b\n", "9  a|9  b|8  b|"}, // as before, and the one that was missing
    };
    for (const auto &[records, offered] : cases)
        for (const char *type : {"number", "text"}) {
            QTemporaryDir folder;
            const std::string path = folder.filePath("Liste.TB3").toStdString();
            ASSERT_EQ(maker::make("field Codice " + std::string(type) +
                                      "\nfield Nome text\nvalue list Clienti from Codice with Nome\n"
                                      "table Codice | Nome\n" +
                                      records,
                                  path),
                      "");
            Document &document = **openDocument(path);
            const Bytes list = itemByName(document, ItemStore::ValueLists, "Clienti");
            for (const size_t most : {SIZE_MAX, size_t(2)}) {
                Text all;
                const std::vector<Choice> choices = *choicesOf(document, list, 0, most);
                for (const Choice &choice : choices)
                    all += choice.shown + "|";
                EXPECT_LE(choices.size(), most);
                if (most > 2) {
                    EXPECT_EQ(all, offered) << type;
                }
            }
            closeDocument(document);
        }
}

TEST(Choices, OfRepeatingFieldsBelongTogether) {
    QTemporaryDir folder;
    const std::string path = folder.filePath("Liste.TB3").toStdString();
    ASSERT_EQ(maker::make(R"(
field Codice text
  repeats 3
field Nome text
  repeats 3
field Reparto text
value list Clienti from Codice with Nome
value list Reparti from Codice with Reparto
table Codice-1 | Codice-2 | Nome-1 | Nome-2 | Reparto
  7 | 5 | Bruno | Anna | Uno
)",
                          path),
              "");
    Document &document = **openDocument(path);
    for (const auto &[list, offered] :
         {std::pair("Clienti", "5=5  Anna,7=7  Bruno,"), {"Reparti", "7=7  Uno,5=5  Uno,"}}) {
        Text all;
        const auto choices = choicesOf(document, itemByName(document, ItemStore::ValueLists, list));
        for (const Choice &choice : *choices)
            all += choice.value + "=" + choice.shown + ",";
        EXPECT_EQ(all, offered);
    }
    closeDocument(document);
}

TEST(Choices, ThatFitAreTheSameAtEveryZoom) {
    std::vector<Choice> choices;
    for (const char *name : {"Bozza", "Emessa", "Pagata", "Sollecitata", "Annullata"})
        choices.push_back({name, name});
    const auto fitting = [&](const Rect16 &points, double zoom) {
        std::string all;
        for (const ChoicePlace &place : choicePlaces(choices, points, {}, FieldFormat(), nullptr, zoom))
            all += std::to_string(place.choice);
        return all;
    };
    for (int height = 10; height < 90; ++height)
        for (const double zoom : {0.25, 0.5, 0.75, 1.5, 2.0, 4.0}) {
            const Rect16 points{0, 0, 190, int16_t(height)};
            ASSERT_EQ(fitting(points, zoom), fitting(points, 1)) << height << " at " << zoom;
        }
}

// What painting lacks is there as soon as somebody has fetched it; a related file opens in the midst of a
// question.
TEST(Choices, AreDrawnOnceTheirIndexIsMade) {
    QTemporaryDir folder;
    const std::string path = folder.filePath("Liste.TB3").toStdString();
    ASSERT_EQ(maker::make("field Codice text\ntable Codice\n  a\n  b\nvalue list Codici from Codice\n", path),
              "");
    Document &document = **openDocument(path);
    RecordCursor cursor(document, AllRecords);
    cursor.goTo(1);
    const Bytes list = itemByName(document, ItemStore::ValueLists, "Codici");
    const auto source = recordSource(cursor, true);
    EXPECT_FALSE(source->choices(list, {}));
    EXPECT_TRUE(choicesOf(document, list));
    const auto choices = source->choices(list, {});
    EXPECT_EQ(choices ? choices->size() : 0, 2u);
    closeDocument(document);
}

// An empty row alone would tell people that there are no others.
TEST(Portals, OfferAnEmptyRowOnceTheOthersAreKnown) {
    QTemporaryDir folder;
    const std::string path = folder.filePath("Cose.TB3").toStdString();
    ASSERT_EQ(maker::make(R"(
field Codice text
field Gruppo text
relationship Stesse
  match Codice = Gruppo
  create related
table Codice | Gruppo
  a | a
  b | a
)",
                          path),
              "");
    Document &document = **openDocument(path);
    RecordCursor cursor(document, AllRecords);
    cursor.goTo(1);
    const Bytes same = relationships(document)[0].key;
    const auto painted = recordSource(cursor, true);
    EXPECT_EQ(painted->rows(same), 0) << "without an index";
    EXPECT_FALSE(painted->makesRows(same));
    EXPECT_TRUE(RecordCursor::related(cursor, same));
    const auto again = recordSource(cursor, true);
    EXPECT_EQ(again->rows(same), 2);
    EXPECT_TRUE(again->makesRows(same));
    closeDocument(document);
}

TEST(Defaults, ShowEveryFieldWithinTheLayout) {
    TestDocument file;
    Document &document = *file;
    Action action;
    for (int i = 0; i < 400; ++i)
        makeField(document, ("Campo " + std::to_string(i)).c_str(), i % 9 ? TextType : NumberType,
                  i % 50 ? 1 : 200);
    for (const bool form : {true, false}) {
        const Layout layout = defaultLayout(document, {}, form);
        EXPECT_LE(layout.height(), 8000);
        EXPECT_LE(layout.width(), 8000);
        EXPECT_GT(layout.objects.size(), 80u);
        for (const LayoutObject &object : layout.objects)
            EXPECT_GE(partAt(layout, object.rect.bottom - 1), 0);
        EXPECT_EQ(layout.isList(), !form);
    }
}

TEST(Defaults, LongNamesCanBeRead) {
    TestDocument file;
    Action action;
    makeField(*file, "Nome", TextType);
    makeField(*file, "Data di consegna prevista", TextType);
    makeField(*file, "Cognome e nome di chi ha ricevuto la merce in magazzino", TextType);
    const Layout layout = defaultLayout(*file, {}, true);
    const LaidObject &title = layout.objects[0], &name = layout.objects[3], &longest = layout.objects[5];
    EXPECT_EQ(title.kind, LayoutObject::TextObject);
    EXPECT_GT(name.rect.width(), 130) << "fields make room for the names";
    EXPECT_EQ(alignmentOf(name.data.field.text), JustRight);
    EXPECT_GE(longest.rect.left, 0);
    EXPECT_EQ(alignmentOf(longest.data.field.text), JustLeft) << "the beginning is seen";
}

TEST(Defaults, NewFieldsJoinALayoutBelowTheOthers) {
    TestDocument file;
    Document &document = *file;
    Action action;
    makeField(document, "Nome", TextType, 1);
    Layout layout = defaultLayout(document, {}, true);
    const int height = layout.height(), footer = layout.parts.back().height;
    std::vector<Bytes> added;
    for (int i = 0; i < 400; ++i)
        added.push_back(makeField(document, ("Campo " + std::to_string(i)).c_str(), TextType, 1).field);
    EXPECT_EQ(appendFields(document, layout, {added[0]}), 1);
    EXPECT_EQ(layout.height(), height); // there was room
    const auto hanging = int16_t(layout.height() + 40);
    addShape(layout, LayoutObject::Rectangle, {10, int16_t(height - footer - 5), 100, hanging}, {});
    EXPECT_EQ(appendFields(document, layout, {added[1]}), 1);
    EXPECT_GE(layout.objects.back().rect.top, hanging) << "nothing is covered";
    const int placed = appendFields(document, layout, added);
    EXPECT_GT(placed, 100);
    EXPECT_LT(placed, 400);
    EXPECT_LE(layout.height(), 8000);
    EXPECT_EQ(layout.parts.back().height, footer);
    const LayoutObject &last = layout.objects[layout.objects.size() - 1];
    EXPECT_EQ(partAt(layout, last.rect.top), partOfKind(layout, Body));
    EXPECT_EQ(partAt(layout, last.rect.bottom - 1), partOfKind(layout, Body));
}

} // namespace
} // namespace layouts
