#include "runtime/exchange/filetypes.h"
#include "runtime/exchange/writers.h"

#include <QFile>
#include <QTemporaryDir>
#include <algorithm>
#include <gtest/gtest.h>

using namespace exchange;

namespace {

Cell cell(const char *text, DataType type = TextType) {
    return {{type, {toText(QString::fromUtf8(text)), {}, {}}, 0, nullptr}, {}};
}

struct Table {
    std::vector<Column> columns;
    std::vector<Row> rows;
};

Table people() {
    return {{{"Nome e città"}, {"Prezzo, netto", NumberType}, {"Tel.", TextType, 3}},
            {{{cell("Niccolò \"Nic\"; e")}, {cell("1.234,50", NumberType)}, {cell("a"), {}, cell("c")}},
             {{cell("due\nrighe\ttab")}, {cell("-7", NumberType)}, {cell("x"), {}, {}}},
             {{}, {}, {}}}};
}

// Names and title as people type them.
std::string written(const std::string &type, Table table, WriterOptions options = {}, int64_t announced = -1,
                    std::vector<Failure> *remarks = nullptr) {
    QTemporaryDir folder;
    QFile file(folder.filePath("out"));
    if (!file.open(QFile::WriteOnly)) return "no file";
    file.close();
    options.path = file.fileName().toStdString();
    options.title = toText(QString::fromStdString(options.title));
    for (Column &column : table.columns)
        column.name = toText(QString::fromStdString(column.name));
    const auto writer = newWriter(type, options);
    if (writer->measures())
        for (const Row &row : table.rows)
            writer->measure(row);
    Failure failure = writer->begin(table.columns, announced < 0 ? int64_t(table.rows.size()) : announced);
    for (const Row &row : table.rows)
        if (!failure) failure = writer->write(row);
    if (!failure) failure = writer->finish();
    if (remarks) *remarks = writer->remarks();
    if (failure) return "failure " + std::to_string(failure.code);
    if (!file.open(QFile::ReadOnly)) return "no file";
    return file.readAll().toStdString();
}

// A line for each; "|" stands for the mark between repetitions, "/" for a line break within a value.
std::string lines(std::string text) {
    std::replace(text.begin(), text.end(), BetweenRepetitions, '|');
    std::replace(text.begin(), text.end(), BreakInValue, '/');
    text.erase(std::remove(text.begin(), text.end(), '\r'), text.end());
    return text;
}

uint32_t number(const std::string &bytes, size_t at, size_t width) {
    uint32_t value = 0;
    while (width-- > 0)
        value = value << 8 | uint8_t(bytes.at(at + width));
    return value;
}

} // namespace

TEST(Writers, TextsKeepWhatTheirMarksAllow) {
    const std::pair<const char *, const char *> expected[] = {
        {"TABS", "Niccolò \"Nic\"; e\t1.234,50\ta||c\n"
                 "due/righe tab\t-7\tx\n"
                 "\t\t\n"},
        {"COMS", "\"Niccolò \"\"Nic\"\"; e\",\"1234.5\",\"a||c\"\n"
                 "\"due/righe\ttab\",\"-7\",\"x\"\n"
                 "\"\",\"\",\"\"\n"},
        {"BASC", "\"Niccolò 'Nic'; e\",1234.5,\"a\"|\"\"|\"c\"\n"
                 "\"due righe\ttab\",-7,\"x\"\n"
                 "\"\",,\"\"\n"},
        {"MRGE", "Nome_e_città,Prezzo__netto,Tel.\n"
                 "\"Niccolò \"\"Nic\"\"; e\",\"1.234,50\",\"a||c\"\n"
                 "\"due/righe\ttab\",\"-7\",\"x\"\n"
                 "\"\",\"\",\"\"\n"},
        {"SYLK", "ID;PTabulo Rud\nB;Y00000003;X3\n"
                 "C;Y1;X1;K\"Niccolò \"Nic\";; e\"\nC;X2;K1234.50\nC;X3;K\"a\"\n"
                 "C;Y2;X1;K\"due righe\ttab\"\nC;X2;K-7\nC;X3;K\"x\"\n"
                 "C;Y3;X1;K\"\"\nC;X2\nC;X3;K\"\"\nE\n"},
        {"DIF ", "TABLE\n0,1\n\"Clienti\"\nVECTORS\n0,3\n\"\"\nTUPLES\n0,00000003\n\"\"\n"
                 "LABEL\n1,0\n\"Nome e città\"\nLABEL\n2,0\n\"Prezzo, "
                 "netto\"\nLABEL\n3,0\n\"Tel.\"\nDATA\n0,0\n\"\"\n"
                 "-1,0\nBOT\n1,0\n\"Niccolò 'Nic'; e\"\n0,1234,5\nV\n1,0\n\"a\"|\"\"|\"c\"\n"
                 "-1,0\nBOT\n1,0\n\"due/righe\ttab\"\n0,-7\nV\n1,0\n\"x\"\n"
                 "-1,0\nBOT\n1,0\n\"\"\n1,0\n\"\"\n1,0\n\"\"\n-1,0\nEOD\n"},
    };
    for (const auto &[type, text] : expected)
        EXPECT_EQ(lines(written(type, people(), {.title = "Clienti"})), text) << type;
}

TEST(Writers, CountsInHeadersAreThoseOfTheRowsThatCame) {
    const std::string sylk = written("SYLK", people(), {}, 1), dif = written("DIF ", people(), {}, 40);
    EXPECT_EQ(sylk, written("SYLK", people()));
    EXPECT_EQ(dif, written("DIF ", people()));
    EXPECT_EQ(written("WKS ", people(), {}, 70000), written("WKS ", people()));
    EXPECT_EQ(written("DBF ", people(), {}, 0), written("DBF ", people()));
}

TEST(Writers, LongValuesAreCutAndCounted) {
    const struct {
        const char *type;
        size_t signs; // that are left of them
    } limits[] = {{"SYLK", 243}, {"DIF ", 255}, {"WKS ", 240}, {"DBF ", 254}, {"BASC", 255}, {"COMS", 300}};
    for (const auto &[type, signs] : limits) {
        Table table{{{"Note"}}, {{{cell(std::string(300, 'z').c_str())}}}};
        std::vector<Failure> remarks;
        const std::string text = written(type, table, {}, -1, &remarks);
        EXPECT_EQ(std::count(text.begin(), text.end(), 'z'), signs) << type;
        EXPECT_EQ(remarks.size(), signs < 300) << type;
    }
    // No half of a character, and no half of a doubled sign at the end.
    const Table accents{
        {{"Note"}},
        {{{cell(QString(200, u'è').toUtf8())}}, {{cell((std::string(242, 'a') + ";b").c_str())}}}};
    const std::string sylk = written("SYLK", accents);
    EXPECT_NE(sylk.find("è\"\r\n"), sylk.npos);
    EXPECT_NE(sylk.find("a\"\r\n"), sylk.npos);
}

TEST(Writers, HtmlIsPlainAsciiWithACellForEachRepetition) {
    const std::string page = written("HTML", people(), {.title = "Città & \"C\""});
    EXPECT_NE(page.find("<TITLE>Citt&#224; &amp; &quot;C&quot;</TITLE>"), page.npos);
    EXPECT_NE(page.find("<TD>Niccol&#242; &quot;Nic&quot;; e</TD>"), page.npos);
    EXPECT_NE(page.find("<TD>due<BR>righe tab</TD>"), page.npos);
    EXPECT_NE(page.find("<TD><TABLE BORDER=1><TR><TD>a</TD><TD><BR></TD><TD>c</TD></TR></TABLE></TD>"),
              page.npos);
    EXPECT_TRUE(std::all_of(page.begin(), page.end(), [](char c) { return uint8_t(c) < 128; }));
}

TEST(Writers, DbfFieldsAreAsWideAsTheirValues) {
    Table table{
        {{"2nd Phone", NumberType}, {"Città"}, {"Città::Nome"}, {"Città::Nomi"}, {"Nato il", DateType}}, {}};
    for (const char *value : {"1,5", "12,25", "7", ""})
        table.rows.push_back(
            {{cell(value, NumberType)}, {cell("è")}, {cell("a\tb")}, {}, {cell("01/03/1998", DateType)}});
    const std::string dbf = written("DBF ", table);
    const size_t header = 32 * 5 + 33, length = 1 + 5 + 1 + 3 + 1 + 8;
    EXPECT_EQ(number(dbf, 4, 4), 4u);
    EXPECT_EQ(number(dbf, 8, 2), header);
    EXPECT_EQ(number(dbf, 10, 2), length);
    EXPECT_EQ(dbf[29], 2); // code page 850
    std::string names;
    for (size_t i = 1; i <= 5; ++i)
        names += std::string(dbf.c_str() + 32 * i) + dbf[32 * i + 11] + ' ';
    EXPECT_EQ(names, "X2ND_PHONEN CITT_C CITT___NOMC CITT___NO1C NATO_ILD ");
    const std::string rows[] = {"  1.50\x8A"
                                "a b 19980301",
                                " 12.25\x8A"
                                "a b 19980301",
                                "  7.00\x8A"
                                "a b 19980301",
                                "      \x8A"
                                "a b 19980301"};
    for (size_t i = 0; i < 4; ++i)
        EXPECT_EQ(dbf.substr(header + i * length, length), rows[i]);
    EXPECT_EQ(dbf.size(), header + 4 * length);

    // Wide numbers stay whole; fields beyond the longest record are left out, and that is told.
    const char *wide = "123456789012345678901234,5";
    EXPECT_NE(written("DBF ", {{{"N", NumberType}}, {{{cell(wide, NumberType)}}}})
                  .find("123456789012345678901234.5"),
              std::string::npos);
    Table broad;
    Row row;
    for (int i = 0; i < 17; ++i) {
        broad.columns.push_back({"Campo"});
        row.push_back({cell(std::string(254, 'x').c_str())});
    }
    broad.rows = {row};
    std::vector<Failure> remarks;
    EXPECT_EQ(number(written("DBF ", broad, {}, -1, &remarks), 10, 2), 1u + 15 * 254);
    ASSERT_EQ(remarks.size(), 1u);
    EXPECT_EQ(remarks[0].code, 3904);
}

TEST(Writers, WorksheetsHaveTypedCells) {
    FieldFormat look;
    look.number.flags = 4 | 8; // two decimals
    look.number.decimals = 2;
    const WriterOptions formatted{.characterSet = WorksheetSet, .formatted = true, .looks = {{look}}};
    const struct {
        const char *text;
        DataType type;
        WriterOptions options;
        std::string record; // opcode, length, format, then the value behind column and row
    } cells[] = {
        {"12", NumberType, formatted, std::string("\x0D\0\7\0\x82\0\0\0\0\x0C\0", 11)},
        {"-12", NumberType, formatted, std::string("\x0D\0\7\0\x82\0\0\0\0\xF4\xFF", 11)},
        {"40.000", NumberType, formatted, std::string("\x0E\0\x0D\0\x82\0\0\0\0\0\0\0\0\0\x88\xE3\x40", 17)},
        {"12,5", NumberType, {}, std::string("\x0F\0\x0B\0\xFF\0\0\0\0'12,5\0", 15)},
        {"è", TextType, formatted, std::string("\x0F\0\x08\0\xFF\0\0\0\0'\x8A\0", 12)},
        // 35855, as these sheets count days, and DATE(98, 3, 1)
        {"01/03/1998",
         DateType,
         {},
         std::string("\x10\0\x1A\0\xF2\0\0\0\0\0\0\0\0\xE0\x81\xE1\x40\x0B\0\5\x62\0\5\3\0\5\1\0\x36\3", 30)},
        {"31/12/1899", DateType, {}, std::string("\x0F\0\x11\0\xFF\0\0\0\0'31/12/1899\0", 21)},
        {"12:00:00",
         TimeType,
         {},
         std::string("\x10\0\x1A\0\xF7\0\0\0\0\0\0\0\0\0\0\xE0\x3F\x0B\0\5\x0C\0\5\0\0\5\0\0\x40\3", 30)},
    };
    for (const auto &[text, type, options, record] : cells) {
        const std::string sheet = written("WKS ", {{{"A", type}}, {{{cell(text, type)}}}}, options);
        EXPECT_EQ(sheet.substr(1378 + 6), record + std::string("\1\0\0\0", 4)) << text;
    }
    const std::string sheet = written("WKS ", people());
    EXPECT_EQ(number(sheet, 14, 2), 2u); // last column and row
    EXPECT_EQ(number(sheet, 16, 2), 2u);
}

TEST(Writers, WorksheetsEndWithTheirLastRow) {
    Table table{{{"A"}}, std::vector<Row>(65537, Row{{}})};
    EXPECT_EQ(written("WKS ", table), "failure 3907");
}
