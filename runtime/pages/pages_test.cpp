#include "platform/printers/queue_test.h"
#include "runtime/pages/output.h"
#include "runtime/pages/setup.h"
#include "runtime/pages/words_test.h"
#include "tools/tbmake/maker.h"

#include <QPdfWriter>
#include <QTemporaryDir>
#include <csignal>
#include <gtest/gtest.h>
#include <sys/resource.h>

namespace pages {
namespace {

class Solution {
public:
    explicit Solution(const std::string &source) {
        const std::string path = folder.filePath("Prova.TB3").toStdString();
        EXPECT_EQ(maker::make(source, path), "");
        const Answer<Document *> opened = openDocument(path);
        EXPECT_TRUE(opened);
        document = *opened;
    }
    ~Solution() { closeDocument(*document); }

    Solution &sortBy(const std::vector<const char *> &fields) {
        SortOrder order;
        for (const char *name : fields) {
            SortField by;
            by.field = *findFieldByName(*document, name);
            by.isSummary =
                resolveField(*document, by.field)->definition.storageKind == FieldDefinition::Summary;
            order.push_back(by);
        }
        EXPECT_FALSE(sortRecords(*document, order));
        return *this;
    }
    Layout layout(size_t index = 0) { return *loadLayout(*document, layoutNames(*document)[index].key); }
    Pages pages(Options options = {}) {
        options.sheet = sheet;
        return Pages(*document, layout(), options);
    }
    // What stands on each page.
    std::vector<std::string> texts(const Options &options = {}) {
        Pages all = pages(options);
        std::vector<std::string> texts;
        while (all.next())
            texts.push_back(textOf(all, all.count()));
        return texts;
    }
    static void draw(const Pages &pages, int page, Words &words) {
        Canvas canvas(words); // the drawing is complete when it is gone
        pages.draw(canvas, page);
    }
    static std::string textOf(const Pages &pages, int page) {
        Words words;
        draw(pages, page, words);
        return words.text();
    }

    Answers answers;
    QTemporaryDir folder;
    Document *document = nullptr;
    Sheet sheet{200, 100, {0, 0, 0, 0}};
};

using Texts = std::vector<std::string>;

// ---- Which parts stand where

struct Case {
    const char *what, *layout;
    std::vector<const char *> sort;
    Texts pages;
};

constexpr const char *Sales = R"(
field Mese text
field Nome text
field Euro number
field Somma summary total Euro
table Mese | Nome | Euro
  gen | a | 1
  gen | b | 2
  feb | c | 4
  mar | d | 8
)";

TEST(Pages, PartsFollowTheRecordsAndTheirGroups) {
    const Case cases[] = {
        {"a header and a footer on each page, other ones on the first",
         R"(
layout L
  title header 20
    text "Titolo" 0 0 90 14
  header 20
    text "Segue" 0 0 90 14
  body 20
    field Nome 0 0 40 14
  footer 20
    text "Pag. ##" 0 0 90 14
)",
         {},
         {"Titolo\na\nb\nc\nPag. 1", "Segue\nd\nPag. 2"}},
        {"sub-totals where a sorted field changes, a total at the end",
         R"(
layout L
  leading summary by Mese 12
    field Mese 0 0 60 12
  body 12
    field Nome 0 0 60 12
  trailing summary by Mese 12
    field Somma 0 0 60 12 left
  trailing grand summary 14
    field Somma 0 0 60 12 left
)",
         {"Mese"},
         {"feb\nc\n4\ngen\na\nb\n3", "mar\nd\n8\n15"}},
        {"groups in the order of their sums",
         R"(
layout L
  body 12
    field Nome 0 0 60 12
  trailing summary by Mese 12
    field Somma 0 0 60 12 left
)",
         {"Mese", "Somma"},
         {"a\nb\n3\nc\n4\nd\n8"}},
        {"without that order there are no groups",
         R"(
layout L
  leading summary by Mese 20
    field Mese 0 0 60 14
  body 20
    field Nome 0 0 60 14
)",
         {"Nome"},
         {"a\nb\nc\nd"}},
        {"each group on pages of its own, with their own numbers",
         R"(
layout L
  body 20
    field Nome 0 0 60 14
  trailing summary by Mese 10 new page after 1 restart page numbers
  footer 40
    text "## @@" 0 0 60 14
)",
         {"Mese"},
         {"c\n1 1", "a\nb\n1 3", "d\n1 4"}},
        {"a new page before each group but the first",
         R"(
layout L
  leading summary by Mese 20 new page before
    field Mese 0 0 60 14
  body 20
    field Nome 0 0 60 14
)",
         {"Mese"},
         {"feb\nc", "gen\na\nb", "mar\nd"}},
        {"the head of a group does not stay behind alone",
         R"(
layout L
  leading summary by Mese 20
    field Mese 0 0 60 14
  body 35
    field Nome 0 0 60 14
)",
         {"Mese"},
         {"feb\nc", "gen\na\nb", "mar\nd"}},
        {"groups that begin their own pages, each numbered from 1",
         R"(
layout L
  leading summary by Mese 10 new page before restart page numbers
  body 20
    field Nome 0 0 60 14
  footer 60
    text "##" 0 0 60 14
)",
         {"Mese"},
         {"c\n1", "a\n1", "b\n2", "d\n1"}},
        {"a column whose field would lie beyond the paper is left out",
         R"(
layout L columns 4 column width 60
  body 50
    text "x" 0 0 12 14
    field Nome 30 0 20 14
)",
         {},
         {"x|a|x|b|x|c\nx|d"}},
        {"one that shows a part of each object stays",
         R"(
layout L columns 4 column width 60
  body 50
    field Nome 10 0 40 14
)",
         {},
         {"a|b|c|d"}},
        {"columns, row by row",
         R"(
layout L columns 2
  body 50
    field Nome 0 0 60 14
)",
         {},
         {"a|b\nc|d"}},
        {"columns, one after the other",
         R"(
layout L columns 2 down
  body 50
    field Nome 0 0 60 14
)",
         {},
         {"a|c\nb|d"}},
        {"groups that begin the next column, and the next page behind the last one",
         R"(
layout L columns 2 down
  leading summary by Mese 10 new page before restart page numbers
  body 20
    field Nome 0 0 60 14
  footer 20
    text "##" 0 0 60 14
)",
         {"Mese"},
         {"c|a\nb\n1", "d\n1"}},
        {"a column for each two records",
         R"(
layout L columns 2 down
  body 10 new page after 2
    field Nome 0 0 60 10
)",
         {},
         {"a|c\nb|d"}},
    };
    for (const Case &each : cases) {
        SCOPED_TRACE(each.what);
        Solution solution(std::string(Sales) + each.layout);
        if (!each.sort.empty()) solution.sortBy(each.sort);
        EXPECT_EQ(solution.texts(), each.pages);
    }
}

// ---- What has changed since, what does not fit, what is missing

struct Change {
    const char *what, *layout;
    std::function<void(Solution &)> change;
    Texts pages;
    Kind kind = FoundRecords;
};

// Made on a record, or behind one: a sorted list puts it there.
void set(Solution &solution, int number, const char *month, const char *name = nullptr) {
    Document &document = *solution.document;
    RecordCursor cursor(document, shownList(document));
    cursor.goTo(number);
    Action action;
    const auto put = [&](const char *field, const char *text) {
        EXPECT_FALSE(
            setValue(cursor, *findFieldByName(document, field), {TextType, {text, {}, {}}, 0, &document}));
    };
    EXPECT_FALSE(name ? addRecord(cursor) : beginEdit(cursor));
    put("Mese", month);
    if (name) put("Nome", name), put("Euro", "16");
    EXPECT_FALSE(endEdit(cursor));
    EXPECT_FALSE(action.commit());
}

constexpr const char *ByMonth = R"(
layout L
  body 10
    field Nome 0 0 60 10
  trailing summary by Mese 10
    text "<<Mese>> <<Somma>> <<Parte>>" 0 0 90 10
)";
constexpr const char *Letter = R"(
relationship Altrove
  file Manca.TB3
  match Nome = Nome
group Banco
  field Euro hidden
password capo full access
password banco print group Banco default
layout L
  body 33
    field Altrove::Nome 0 0 120 14 slides up shrinks part
    field Euro 0 14 60 5 slides up shrinks part
    text "Gentile" 0 19 60 14 slides up shrinks part
file Manca.TB3
field Nome text
)";

TEST(Pages, ShowWhatStandsInTheRecords) {
    const auto sort = [](Solution &solution) { solution.sortBy({"Mese"}); };
    const Change cases[] = {
        {"sums by month", ByMonth, sort, {"c\nfeb 4 4\na\nb\ngen 3 3\nd\nmar 8 8"}},
        {"a new record counts in its own month",
         ByMonth,
         [&](Solution &solution) {
             sort(solution);
             set(solution, 2, "mar", "e");
         },
         {"c\nfeb 4 4\na\nb\ngen 3 3\ne\nd\nmar 24 24"}},
        {"a month stands twice until the records are sorted again",
         ByMonth,
         [&](Solution &solution) {
             sort(solution);
             set(solution, 1, "mar");
         },
         {"c\nmar 4 4\na\nb\ngen 3 3\nd\nmar 8 8"}},
        {"a record too high for the rest of its row begins below it",
         R"(
layout L columns 2
  body 90 may split
    field Mese 0 0 60 90 slides up shrinks part
)",
         [](Solution &solution) { set(solution, 4, "1\r2\r3\r4\r5\r6"); },
         {"gen|gen\nfeb\n1\n2\n3\n4", "5\n6"}},
        {"an address that cannot be had keeps its place",
         Letter,
         [](Solution &solution) { QFile::remove(solution.folder.filePath("Manca.TB3")); },
         {"<File mancante>\nGentile\n<File mancante>\nGentile\n<File mancante>\nGentile",
          "<File mancante>\nGentile"}},
        {"there is nothing to print",
         ByMonth,
         [](Solution &solution) {
             Action action;
             RecordCursor cursor(*solution.document, AllRecords);
             while (cursor.goTo(1))
                 EXPECT_FALSE(deleteRecord(cursor));
             EXPECT_FALSE(action.commit());
         },
         {}},
    };
    for (const Change &each : cases) {
        SCOPED_TRACE(each.what);
        Solution solution(std::string(Sales) + "field Parte number = Riepilogo (Somma; Mese)\n" +
                          each.layout);
        if (each.change) each.change(solution);
        EXPECT_EQ(solution.texts({.kind = possibleKind(*solution.document, each.kind)}), each.pages);
    }
}

TEST(Pages, APartThatMaySplitKeepsItsLinesWhole) {
    std::string lines;
    for (int i = 1; i <= 30; ++i)
        lines += (i > 1 ? "\\n" : "") + std::to_string(i);
    Solution solution("field Testo text\nlayout L\n  body 500 may split\n    field Testo 0 3 100 480\n"
                      "    text \"Etichetta\" 110 96 80 14\n    text \"Fine\" 110 492 80 14\n"
                      "record\n  Testo: " +
                      lines + "\n");
    std::string all;
    for (const std::string &page : solution.texts())
        all += page + '\n';
    for (int i = 1; i <= 30; ++i) {
        const std::string line = '\n' + std::to_string(i) + '\n';
        const size_t at = ('\n' + all).find(line);
        EXPECT_NE(at, all.npos) << i;
        EXPECT_EQ(('\n' + all).find(line, at + 1), all.npos) << i << " is printed twice";
    }
    for (const char *label : {"Etichetta", "Fine"}) { // the last one hangs below the part
        EXPECT_NE(all.find(label), all.npos) << label;
        EXPECT_EQ(all.find(label), all.rfind(label)) << label;
    }
}

TEST(Pages, WhatSlidesClosesUp) {
    Solution solution(R"(
field Nome text
field Via text
field Note text
layout L
  body 56
    field Nome 0 0 90 16 slides up shrinks part
    field Via 0 20 90 16 slides up shrinks part
    field Note 0 40 90 16 slides up shrinks part
    text "Solo sullo schermo" 100 18 90 22 not printed
table Nome | Via | Note
  a | Via Roma | sì
  b | | no
  c | | no
)");
    // The second record needs a line less, so that a part of the third fits too.
    EXPECT_EQ(solution.texts(), (Texts{"a\nVia Roma\nsì\nb\nno", "c\nno"}));
}

// What stands beside keeps its room: only an object that looks straight up may close it.
TEST(Pages, WhatSlidesMayLookOnlyStraightUp) {
    for (const bool byAbove : {false, true}) {
        Solution solution(std::string(R"(
field Nome text
field Via text
field Note text
layout L
  body 60
    field Nome 0 0 90 16 slides up
    field Via 100 0 90 26
    field Note 0 40 90 16 slides up)") +
                          (byAbove ? " by above" : "") + R"(
record
  Via: x
  Note: sotto
)");
        Pages pages = solution.pages();
        ASSERT_TRUE(pages.next());
        Words words;
        Solution::draw(pages, 1, words);
        ASSERT_EQ(words.all.size(), 2u);
        EXPECT_EQ(words.all[1].y - words.all[0].y < 35, byAbove);
    }
}

// Under headings they would be another month's.
TEST(Pages, RepetitionsSideBySideStayInTheirColumnsAsTheySlideUp) {
    Solution solution(R"(
field Ore number
  repeats 4
layout L
  body 20
    field Ore 0 0 160 16 repetitions 4 side by side slides up
table Ore | Ore-2
  11 | 22
)");
    Pages pages = solution.pages();
    ASSERT_TRUE(pages.next());
    Words words;
    Solution::draw(pages, 1, words);
    ASSERT_EQ(words.all.size(), 2u);
    EXPECT_NEAR(words.all[1].x - words.all[0].x, 40, 2);
}

TEST(Pages, ARecordByItselfAndAnEmptyForm) {
    Solution solution(std::string(Sales) +
                      "layout L\n  body 20\n    text \"Nome\" 0 0 40 14\n    field Nome 50 0 60 14\n");
    RecordCursor current(*solution.document, AllRecords);
    current.goTo(3);
    EXPECT_EQ(solution.texts({.kind = CurrentRecord, .current = current}), Texts{"Nome|c"});
    EXPECT_EQ(solution.texts({.kind = EmptyForm}), Texts{"Nome"});
}

TEST(Pages, AnEmptyFormKeepsItsFieldsAndRowsToWriteOn) {
    Solution solution(R"(
field Nome text
relationship Altri
  match Nome = Nome
layout L
  body 80
    field Nome 0 0 60 14 slides up
    text "sotto" 0 30 60 14 slides up
    portal Altri 0 45 90 35 rows 2
      text "riga" 2 2 60 10
record
  Nome: x
)");
    for (const EmptyFields style : {AsShown, Boxed, WithBaselines}) {
        Pages pages = solution.pages({.kind = EmptyForm, .emptyFields = style});
        ASSERT_TRUE(pages.next());
        Words words;
        Solution::draw(pages, 1, words);
        EXPECT_EQ(words.text(), style == AsShown ? "sotto" : "sotto\nriga\nriga");
        EXPECT_GT(words.all[0].y, 30) << "an empty field has gone";
        Canvas paper(QSize(90, 30)); // the first field's place
        paper.eraseRect({0, 0, 90, 30});
        pages.draw(paper, 1);
        int inked = 0;
        for (int i = 0; i < 90 * 30; ++i)
            inked += paper.image().pixelColor(i % 90, i / 90).lightness() < 128;
        EXPECT_EQ(inked > 0, style != AsShown);
        EXPECT_LT(inked, 200) << "lines, not blocks";
    }
}

TEST(Pages, ANumberLosesDecimalsBeforeItIsHidden) {
    Solution solution(R"(
field Terzo number
layout L
  body 100
    field Terzo 0 0 60 14
    field Terzo 0 20 60 14 decimals 2
    field Terzo 0 40 27 14
    field Terzo 0 60 14 14
    field Terzo 0 80 30 14 decimals 2
record
  Terzo: 333,3333333333333
)");
    const std::string text = solution.texts()[0];
    EXPECT_TRUE(text.starts_with("333,33333")) << text;
    EXPECT_TRUE(text.ends_with("\n333,33\n333\n?\n?")) << text << ": the format asks for two decimals";
}

TEST(Pages, ANumberIsTheSameAtEveryZoom) {
    std::string source = "field Euro number\nrecord\n  Euro: 1999,99\nrecord\n  Euro: 12,3456789123\n"
                         "layout L\n  body 900\n";
    for (int width = 20; width < 80; ++width) // the last ones keep a format that they had
        source += "    field Euro 0 " + std::to_string(14 * (width - 20)) + ' ' + std::to_string(width) +
                  " 14 right" + (width < 50 ? "" : " percent") + '\n';
    Solution solution(source);
    Layout layout = solution.layout();
    for (LaidObject &field : layout.objects)
        field.data.field.number.flags |= NumberFormat::AsEntered;
    const auto shown = [&](int record, double zoom) {
        RecordCursor cursor(*solution.document, AllRecords);
        cursor.goTo(record);
        DrawSettings settings;
        settings.zoom = zoom;
        Words words;
        {
            Canvas canvas(words);
            drawRecord(canvas, layout, cursor, settings);
        }
        for (const Words::Word &word : words.all)
            EXPECT_GE(word.x, 0) << word.text << " has lost its beginning at " << zoom;
        return words.text();
    };
    for (const int record : {1, 2}) {
        const std::string whole = shown(record, 1);
        EXPECT_EQ(whole.find('%'), whole.npos) << whole;
        for (const double zoom : {0.25, 0.5, 0.66, 0.75, 1.25, 1.5, 2.0, 4.0})
            EXPECT_EQ(shown(record, zoom), whole) << zoom;
    }
}

TEST(Pages, MarginsChangeSidesOnFacingPagesAndKeepTheirWidthWhenScaled) {
    Solution solution(std::string(Sales) + R"(
layout L margins 20 10 60 0 facing pages
  body 70 new page after 1
    text "x" 0 0 20 14
)");
    const auto leftOf = [](const Pages &pages, int page) {
        Words words;
        Solution::draw(pages, page, words);
        return std::lround(words.all.at(0).x) - 1; // texts keep a point away from their edge
    };
    Pages pages = solution.pages();
    while (pages.next()) {
    }
    ASSERT_EQ(pages.count(), 4);
    EXPECT_EQ(leftOf(pages, 1), 20);
    EXPECT_EQ(leftOf(pages, 2), 60);
    EXPECT_EQ(leftOf(pages, 3), 20);
    Options half;
    half.scale = 50; // two points of the layout for each of the paper
    Pages smaller = solution.pages(half);
    smaller.next();
    EXPECT_EQ(leftOf(smaller, 1), 40);
    EXPECT_EQ(smaller.size(), QSize(400, 200));
}

// What is left of it would be taken for another number.
TEST(Pages, ANumberWithWordsLosesAUnitBeforeItIsHidden) {
    const std::pair<const char *, const char *> cases[] = {
        {"€ 200,00", "200"},      {"carta AX 5512", "5512"},    {"1.234,5 kg", "1234,5"},
        {"-12,50 euro", "-12,5"}, {"3-4 giorni", "?"},          {"1e5 batteri", "?"},
        {"12 34 56 78", "?"},     {"00184 Roma", "?"},          {"da definire", "?"},
        {"0,50 al pezzo", "0,5"}, {",03333333333333", "0,0333"}};
    for (const auto &[typed, shown] : cases) {
        Solution solution(
            std::string("field N number\nlayout L\n  body 20\n    field N 0 0 40 14\nrecord\n  N: ") + typed +
            "\n");
        EXPECT_EQ(solution.texts()[0], shown) << typed;
    }
}

// The rest of it would be taken for another day, or another hour. Short of a digit's width, it is drawn a
// little smaller.
TEST(Pages, DatesAndTimesThatDoNotFitAreHidden) {
    Solution solution(R"(
field Giorno date
field Ora time
layout L
  body 100
    field Giorno 0 0 66 14 right
    field Giorno 0 20 40 14 right
    field Ora 0 40 60 14
    field Ora 0 60 20 14
    field Giorno 0 80 58 14
record
  Giorno: 25/10/2026
  Ora: 12:34:56
)");
    EXPECT_EQ(solution.texts()[0], "25/10/2026\n?\n12:34:56\n?\n25/10/2026");
}

TEST(Pages, ValuesInATextGoOnBesideItAsFarAsTheNextObject) {
    const struct {
        const char *what, *texts, *shown;
    } cases[] = {
        {"free room", "text \"Totale <<Euro>>\" 0 0 60 14", "Totale 12345,67"},
        {"to the left", "text \"Totale <<Euro>>\" 100 0 60 14 right", "Totale 12345,67"},
        {"another object", "text \"Totale <<Euro>>\" 0 0 60 14\n    text \"x\" 66 0 20 14", "Totale |x"},
        {"at the left", "text \"x\" 74 0 20 14\n    text \"Totale <<Euro>>\" 100 0 60 14 right", "x|Totale "},
        {"one that it reaches into", "text \"Totale <<Euro>>\" 0 0 60 14\n    text \"x\" 58 0 20 14",
         "Totale |x"},
        {"a text that goes on towards it",
         "text \"Totale <<Euro>>\" 0 0 60 14\n    text \"Totale <<Euro>>\" 100 0 60 14 right",
         "Totale |Totale "},
        {"a line below it", "text \"Totale <<Euro>>\" 0 0 60 14\n    line 2 12 140 0", "Totale 12345,67"},
        {"a shape around it", "rectangle 0 0 140 14\n    text \"Totale <<Euro>>\" 0 0 60 14",
         "Totale 12345,67"},
        {"the end of the paper", "text \"Totale <<Euro>>\" 130 0 60 14", "Totale "},
        {"room for a second line", "text \"Totale <<Euro>>\" 0 0 60 30", "Totale \n12345,67"},
        {"room that an empty value leaves", "text \"<<Vuoto>>\\n<<Euro>>\\n1 2 <<Euro>>\" 0 0 60 44",
         "12345,67\n1 2 \n12345,67"},
        {"a letter", "text \"Il totale di <<Euro>> va pagato\\nSaluti\" 0 0 100 40",
         "Il totale di \n12345,67 va \npagato"}};
    for (const auto &[what, texts, shown] : cases) {
        Solution solution(
            std::string(
                "field Euro number\nfield Vuoto text\nrecord\n  Euro: 12345,67\nlayout L\n  body 40\n    ") +
            texts + "\n");
        EXPECT_EQ(solution.texts()[0], shown) << what;
    }
}

TEST(Pages, TheRoomBesideATextIsNotClosedUp) {
    Solution solution(R"(
field Euro number
record
  Euro: 12345,67
layout L
  body 40
    text "<<Euro>> <<Euro>>" 0 0 60 14 slides left
    text "x" 90 0 20 14 slides left
)");
    RecordCursor cursor(*solution.document, AllRecords);
    cursor.goTo(1);
    DrawSettings paper;
    paper.printing = true;
    const PartShape shape = measurePart(solution.layout(), 0, *recordSource(cursor, false), paper);
    ASSERT_EQ(shape.moved.size(), 2u);
    EXPECT_GT(shape.moved[1].rect.left, 75);
}

TEST(Pages, TellsWhyNothingCanBePrinted) {
    Solution solution(std::string(Sales) + "layout L\n  header 85\n  body 20\n");
    EXPECT_EQ(solution.pages().failure().code, 601);
    ASSERT_FALSE(showFoundSet(*solution.document, {}));
    EXPECT_EQ(solution.pages().failure().code, 203);
}

// ---- Paper

TEST(Paper, PagesAreTheSameAloneAndAmongAll) {
    Solution solution(std::string(Sales) + R"(
records 200
  Nome: {n}
layout L
  body 20
    field Nome 0 0 60 14
  footer 20
    text "##" 0 0 60 14
)");
    const Texts all = solution.texts();
    ASSERT_EQ(all.size(), 51u);
    Pages pages = solution.pages();
    while (pages.count() < 30)
        ASSERT_TRUE(pages.next());
    EXPECT_EQ(Solution::textOf(pages, 30), all[29]);
    EXPECT_EQ(Solution::textOf(pages, 3), all[2]) << "and back";
}

// Notes which pages were printed.
class Noted : public Output {
public:
    Failure begin(const Text &, const Sheet &, int) override { return {}; }
    Canvas *page() override {
        m_words.push_back(std::make_unique<Words>());
        m_canvas = std::make_unique<Canvas>(*m_words.back());
        return m_canvas.get();
    }
    Failure end() override {
        m_canvas.reset();
        for (const auto &words : m_words)
            printed += words->text() + ' ';
        return {};
    }
    Failure failure() const override { return {}; }
    std::string printed;

private:
    std::vector<std::unique_ptr<Words>> m_words;
    std::unique_ptr<Canvas> m_canvas;
};

TEST(Paper, RangesAndCopies) {
    Solution solution(std::string(Sales) + "layout L\n  body 100\n    field Nome 0 0 60 14\n");
    const std::pair<Range, std::string> cases[] = {
        {{}, "a b c d "},
        {{.first = 2, .last = 3}, "b c "},
        {{.first = 3, .last = 99, .copies = 2}, "c d c d "},
        {{.last = 2, .copies = 2, .collated = false}, "a a b b "},
    };
    for (const auto &[range, expected] : cases) {
        Pages pages = solution.pages();
        Noted output;
        EXPECT_FALSE(print(pages, output, "Prova", {}, range));
        EXPECT_EQ(output.printed, expected);
    }
    for (const Range &wrong : {Range{.first = 5}, Range{.first = 3, .last = 2}}) {
        Pages pages = solution.pages();
        Noted output;
        EXPECT_EQ(print(pages, output, "Prova", {}, wrong).code, 604);
    }
}

TEST(Paper, AReadOnlyFileHasItsPageSetupUntilAnotherIsChosen) {
    Solution solution("paper A5 landscape scale 80\nfield Nome text\nlayout L\n  body 20\n");
    const std::string path = solution.document->path();
    ASSERT_FALSE(closeDocument(*solution.document));
    solution.document = *openDocument(path, {.readOnly = true});
    pages::Setup setup = setupOf(*solution.document);
    EXPECT_EQ(setup.sheet().height, 420);
    EXPECT_EQ(setup.print.scale, 80);
    setup.print.scale = 50;
    ASSERT_FALSE(setSetup(*solution.document, setup));
    EXPECT_EQ(setupOf(*solution.document).print.scale, 50);
}

// Their steps tell by single bits what they name.
TEST(Paper, FormerSetupsAreUnderstood) {
    const Solution solution("field Nome text\nlayout L\n  body 20\n");
    const auto sheet = [](int width, int height) {
        ByteWriter out;
        out.u16(uint16_t(width)).u16(uint16_t(height));
        return out.u16(36).u16(36).u16(36).u16(36).bytes();
    };
    const struct {
        int unsaid;
        bool hasPaper;
    } cases[] = {{0, true},
                 {15, false}, // names a printer
                 {31, false},
                 {29, true}}; // names the direction
    for (const auto &[unsaid, hasPaper] : cases) {
        Action action;
        PageSetup stored;
        stored.device = "VPG1" + sheet(595, 842) + ByteWriter().pstr("Ufficio").u8(uint8_t(unsaid)).bytes();
        FileSlot lists = solution.document->lists();
        ASSERT_TRUE(DBPutPageSetup(lists, at::PageSetup, stored));
        const pages::Setup setup = *readSetup(lists, at::PageSetup);
        EXPECT_EQ(std::tuple(setup.hasPaper, setup.width, setup.printer),
                  std::tuple(hasPaper, 595, Text("Ufficio")))
            << unsaid;
    }
}

TEST(Paper, AFullDiskAndEscapeLeaveTheFormerFile) {
    Solution solution(std::string(Sales) +
                      "records 500\n  Nome: {n}\nlayout L\n  body 100\n    field Nome 0 0 60 14\n");
    const QString path = solution.folder.filePath("carta.pdf");
    const auto write = [&] {
        Pages pages = solution.pages();
        return print(pages, *toPdf(path.toStdString()), "Prova", {}, {});
    };
    ASSERT_FALSE(write());
    const qint64 size = QFile(path).size();
    EXPECT_GT(size, 10000);
    solution.answers.stopAt = 20;
    const std::unique_ptr<Progress> progress = questions().progress(0, 0, true);
    Pages stopped = solution.pages();
    EXPECT_EQ(print(stopped, *toPdf(path.toStdString()), "Prova", {}, {}, progress.get()).code,
              Fail::Stopped);
    EXPECT_EQ(stopped.count(), 20) << "at once";
    EXPECT_EQ(QFile(path).size(), size);
    signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{4096, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const Failure failure = write();
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(failure.code, 809);
    EXPECT_EQ(QFile(path).size(), size);
    EXPECT_EQ(QDir(solution.folder.path()).entryList({"*.pdf*"}, QDir::Files | QDir::Hidden).size(), 1);
}

TEST(Paper, APrinterKeepsToThePaperAndGetsNothingWhenStopped) {
    const printers::TestQueue queue;
    Solution solution(std::string(Sales) + "layout L\n  body 100\n    field Nome 0 0 60 14\n");
    const auto send = [&](Progress *progress, const Range &range = {}) {
        Pages pages = solution.pages();
        return print(pages, *toPrinter(queue.Name), "Prova", {.sheet = solution.sheet}, range, progress);
    };
    solution.answers.stopAt = 2;
    EXPECT_EQ(send(questions().progress(0, 0, true).get()).code, Fail::Stopped);
    EXPECT_EQ(queue.jobs(), 0);
    EXPECT_FALSE(send(nullptr));
    EXPECT_EQ(queue.jobs(), 1);
    const QByteArray paper = queue.last();
    EXPECT_TRUE(paper.contains("/MediaBox [0 0 200.0"))
        << paper.mid(paper.indexOf("MediaBox"), 60).toStdString();
    EXPECT_TRUE(paper.contains("/Count 4"));
    for (const bool collated : {true, false}) {
        EXPECT_FALSE(send(nullptr, {.copies = 3, .collated = collated}));
        EXPECT_TRUE(queue.last().contains("/Count 4")) << "else two copies share a sheet with two sides";
        EXPECT_EQ(queue.last("copies"), "3");
        EXPECT_EQ(queue.last("Collate"), collated ? "true" : "false");
    }
}

TEST(Paper, AJobNamesOnlyPaperThatItsPrinterHas) {
    const printers::TestQueue queue;
    Solution solution(std::string(Sales) + "layout L\n  body 50\n    field Nome 0 0 60 14\n");
    const struct {
        const char *printer;
        Sheet sheet;
        const char *media, *page;
    } cases[] = {{queue.Name, {595, 842}, "A4", "595.000000 842"},
                 {queue.Other, {595, 842}, "", "595.000000 842"},
                 {queue.Other, {288, 144, {}}, "custom_4x2in_4x2in", "288.000000 144"},
                 {queue.Other, {144, 288, {}, true}, "custom_4x2in_4x2in", "144.000000 288"},
                 {queue.Other, {864, 1296}, "na_arch-b_12x18in", "864.000000 1296"},
                 {queue.Other, {200, 361, {}}, "Custom.200x360", "200.000000 361"},
                 {queue.Other, {200, 400, {}}, "", "200.000000 400"}};
    for (const auto &[printer, sheet, media, page] : cases) {
        Pages pages(*solution.document, solution.layout(), {.sheet = sheet});
        EXPECT_FALSE(print(pages, *toPrinter(printer), "Prova", {.sheet = sheet}, {}));
        EXPECT_EQ(queue.last("media"), media) << printer << ' ' << page;
        EXPECT_TRUE(queue.last().contains(QByteArray("/MediaBox [0 0 ") + page)) << printer << ' ' << page;
    }
}

} // namespace
} // namespace pages
