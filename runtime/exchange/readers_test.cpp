#include "runtime/exchange/infile.h"
#include "runtime/exchange/readers.h"
#include "runtime/exchange/translators.h"

#include <QFile>
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <random>

namespace exchange {
namespace {

std::string put(const QTemporaryDir &folder, const char *name, std::string_view bytes) {
    QFile file(folder.filePath(name));
    if (file.open(QFile::WriteOnly)) file.write(bytes.data(), qsizetype(bytes.size()));
    return file.fileName().toStdString();
}

// "§" for a column without a value; numbers and dates behind their type: n1,5 d15/03/2024.
std::string shown(const std::vector<Cell> &repetitions) {
    std::string text = repetitions.empty() ? "§" : "";
    for (const Cell &cell : repetitions) {
        if (&cell != &repetitions[0]) text += "¦";
        if (cell.value.type != TextType) text += "?ndtc"[cell.value.type - TextType];
        text += toQString(cell.value.text.text).toStdString();
        const bool other = cell.value.type != TextType && cell.shown != cell.value.text.text;
        if (other) text += "(" + toQString(cell.shown).toStdString() + ")";
    }
    return text;
}

std::string read(std::string_view type, const std::string &path, CharacterSet characters = Utf8Set) {
    ReaderOptions options;
    options.path = path;
    options.characters = characters;
    const auto reader = openRows(type, options);
    if (!reader) return "failure " + std::to_string(reader.failure().code);
    std::string first;
    for (int pass = 0; pass < 2; ++pass) {
        std::string all;
        Answer<Row> row = (*reader)->next();
        for (; row; row = (*reader)->next()) {
            for (const std::vector<Cell> &column : *row)
                all += (&column == &(*row)[0] ? "" : "|") + shown(column);
            all += "/";
        }
        if (row.failed()) return "failure " + std::to_string(row.failure().code);
        if ((*reader)->rewind()) return "no second time";
        if (pass == 1 && all != first) return "other rows the second time: " + all;
        first = all;
    }
    return first;
}

struct Case {
    const char *type;
    std::string_view bytes;
    const char *expected;
};
template <size_t N> constexpr std::string_view bytes(const char (&text)[N]) {
    return {text, N - 1};
}

void check(const Case &each) {
    const QTemporaryDir folder;
    EXPECT_EQ(read(each.type, put(folder, "file", each.bytes)), each.expected) << each.bytes;
}

TEST(Readers, TextsInLines) {
    const Case cases[] = {
        {"TABS",
         "a\t\tb\nc\x1D"
         "d\t\"x\"\n",
         "a||b/c¦d|\"x\"/"},
        {"TABS", "uno\r\ndue\x0Bo tre\x0Ancora\rquattro", "uno/due\no tre\nncora/quattro/"},
        {"TABS",
         "\xEF\xBB\xBF"
         "città\n\x1A\x1A",
         "città/"},
        {"TABS",
         "a\x1A"
         "b\n",
         "a\x1A"
         "b/"},
        {"TABS", "", ""},
        {"COMS", "a, \"b, \"\"c\"\"\" d,e \"f\"\n", "a|b, \"c\" d|e \"f\"/"},
        {"COMS", "\"uno\ndue\r\ntre\",x\n", "uno\ndue\ntre|x/"},
        {"COMS", "1.234,1E20,1.5E-3,-.50,1.2.3,12,\"1,5\",00.5\n",
         "n1,234(1.234)|n100000000000000000000(1E20)|n0,0015(1.5E-3)|n-0,5(-.50)|1.2.3|12|1,5|n0,5(00.5)/"},
        {"COMS", "Nome;Prezzo\nTazza, blu;12,50\n\"Olio; vino\";1.000\n",
         "Nome|Prezzo/Tazza, blu|12,50/Olio; vino|1.000/"},
        {"COMS", "1,5;2,5\n", "1,5|2,5/"},
        {"COMS", "a;b,c\nd;e,f\n", "a|b,c/d|e,f/"},
        {"BASC", "\"a\x1D b\",\"c\"\x1D\"d\"\n", "a¦ b|c¦d/"},
        {"COMS", "\"never closed\nb,c", "never closed\nb,c/"},
        {"MRGE", "Nome,\"Anni, mesi\"\nx\"  y\",1.5\n", "xy|1.5/"},
        {"MRGE", "Nome;Prezzo\nRossi;1,5\n", "Rossi|1,5/"},
    };
    for (const Case &each : cases)
        check(each);
}

TEST(Readers, AColumnMayFirstBeFilledInTheLastRow) {
    const QTemporaryDir folder;
    std::string rows;
    for (int i = 0; i < 1000; ++i)
        rows += "Rossi;\"Via Po; 2\"\n";
    const auto reader = openRows("COMS", {.path = put(folder, "a.csv", rows + "\nNeri;;ha pagato\n")});
    ASSERT_TRUE(reader);
    EXPECT_EQ((*reader)->columns().size(), 3u);
    EXPECT_EQ((*reader)->count(), 1001);
}

// Files as banks, shops and spreadsheets write them: odd lines change nothing about the others.
TEST(Readers, OddLinesLeaveTheOthersAsTheyAre) {
    const std::string bank = "Data;Causale;Importo\n1/2/2024;Bonifico;1.200,50\n2/2/2024;Rossi, Anna;-3,50\n";
    const std::string rows = "Data|Causale|Importo/1/2/2024|Bonifico|1.200,50/2/2/2024|Rossi, Anna|-3,50/";
    const std::tuple<std::string, std::string> cases[] = {
        {bank + "\n", rows},
        {bank + "3/2/2024;Spese\n", rows + "3/2/2024|Spese/"},
        {bank + "Totale;1.197,00\n", rows + "Totale|1.197,00/"},
        {"Periodo: 1,5 mesi\n\n" + bank, "Periodo: 1,5 mesi/" + rows},
        {"Banca, Torino\nAnna Neri, Via Po, 2\n" + bank, "Banca, Torino/Anna Neri, Via Po, 2/" + rows},
        {"sep=;\r\n" + bank, rows},
        {"sep=,\na;b,c\n", "a;b|c/"},
        {"sep=;\nNome,Anni\n", "Nome,Anni/"},
        {"sep=x\n", "sep=x/"},
        {"a,b\nc,\"d\ne\"\r\nf,g\rh,i\n", "a|b/c|d\ne/f|g/h|i/"},
        {"uno\n\ndue\n", "uno//due/"}, // in a single column it is an empty value
        {"Note\nbuono; secco\nrosso\nbianco\n", "Note/buono; secco/rosso/bianco/"},
        {"Nome,Anno,Voto,Lingue\nUno,1980,12,it;en\nDue,,5,it;fr\nTre,1990,,de;it\n4,,,it;de\n",
         "Nome|Anno|Voto|Lingue/Uno|1980|12|it;en/Due||5|it;fr/Tre|1990||de;it/4|||it;de/"},
        {"Nome;Indirizzo;Note\nRossi;Via Roma, 1;x\nNeri;Via Po, 2\n",
         "Nome|Indirizzo|Note/Rossi|Via Roma, 1|x/Neri|Via Po, 2/"},
        {"Nome;Indirizzo;Note\nNeri;Via Po, 2\n", "Nome|Indirizzo|Note/Neri|Via Po, 2/"},
        {"Nome,Lingue,Note\nUno,it;en,x\nDue,it;fr\n", "Nome|Lingue|Note/Uno|it;en|x/Due|it;fr/"},
        {"Monitor 24\";199,90\nCavo;5,50\n", "Monitor 24\"|199,90/Cavo|5,50/"},
        {"Tipo A\";1,5\n\"Tubo 2\"\", a, b\";2\n", "Tipo A\"|1,5/Tubo 2\", a, b|2/"},
        // Rows that end at their last value.
        {"Nome;Via;Note;Tel\nRossi;Via Po, 1\nNeri;Via Roma, 2;x\nVerdi\nBianchi;Via Dora, 3, int. 4;;12\n",
         "Nome|Via|Note|Tel/Rossi|Via Po, 1/Neri|Via Roma, 2|x/Verdi/Bianchi|Via Dora, 3, int. 4||12/"},
        {"Nome;Via;Note\nRossi;Via Po, 1\nNeri;Via Roma, 2;x\nVerdi;Via Dora, 3\n",
         "Nome|Via|Note/Rossi|Via Po, 1/Neri|Via Roma, 2|x/Verdi|Via Dora, 3/"},
        {"Nome;Via;Note\nRossi;Via Po\nNeri\nVerdi;Via Dora;x\nBianchi;Via Dora\n",
         "Nome|Via|Note/Rossi|Via Po/Neri/Verdi|Via Dora|x/Bianchi|Via Dora/"},
        {"Lingue\nit;en\nit\nfr;de;it\n", "Lingue/it;en/it/fr;de;it/"},
        {"25.-,3.5-\n", "25.-|n-3,5(3.5-)/"},
        {"\"1,234.56\",(1,234.50),12.50-,\"1,234\",\"1,23.4\",\"-123,456.5\"\n",
         "n1234,56(1,234.56)|(1|234.50)|n-12,5(12.50-)|1,234|1,23.4|n-123456,5(-123,456.5)/"},
    };
    for (const auto &[bytes, expected] : cases)
        check({"COMS", bytes, expected.c_str()});
}

TEST(Readers, FilesOfOtherProgramsAreNoTexts) {
    const QTemporaryDir folder;
    for (const std::string_view start :
         {bytes("PK\3\4\x14\0\6\0\10\0"), bytes("\x89PNG\r\n\x1A\n\0\0\0\rIHDR"), bytes("%PDF-1.4\n")})
        for (const char *name : {"a.xlsx", "a", "a.csv"}) {
            const std::string path = put(folder, name, start);
            EXPECT_EQ(read(recognizedType(path), path), "failure 711") << name << start;
        }
    EXPECT_EQ(read("TABS", put(folder, "a.txt",
                               bytes("\xFF\xFE"
                                     "a\0\t\0b\0"))),
              "failure 720")
        << "UTF-16";
    EXPECT_EQ(read("TABS", put(folder, "a.txt", bytes("a\tb\n\x1A\0\0\0"))).substr(0, 4), "a|b/")
        << "filled up by an old program";
}

TEST(Readers, MergeFilesNameTheirColumns) {
    const QTemporaryDir folder;
    ReaderOptions options;
    options.path = put(folder, "a.mer", "Nome,\"Anni, mesi\",\n1,2,3,4\n5\n");
    const auto reader = openRows("MRGE", options);
    ASSERT_TRUE(reader);
    ASSERT_EQ((*reader)->columns().size(), 3u);
    EXPECT_EQ((*reader)->columns()[1].name, "Anni, mesi");
    EXPECT_EQ((*reader)->count(), 2);
}

TEST(Readers, TablesMayBeginWithNames) {
    const QTemporaryDir folder;
    for (const char *bytes : {"Nome,Prezzo\n\"Tazza, blu\",12.5\n", "Nome;Prezzo\nTazza, blu;12,5\n"}) {
        ReaderOptions options;
        options.path = put(folder, "a.csv", bytes);
        const auto reader = openRows("MRGE", options);
        ASSERT_TRUE(reader);
        ASSERT_EQ((*reader)->columns().size(), 2u);
        EXPECT_EQ((*reader)->columns()[1].name, "Prezzo");
        const Answer<Row> row = (*reader)->next();
        ASSERT_TRUE(row);
        EXPECT_EQ((*row)[0][0].shown, "Tazza, blu");
        EXPECT_EQ((*row)[1][0].value.text.text, "12,5");
    }
    EXPECT_EQ(read("MRGE", put(folder, "a.csv", "Nome;Prezzo\nMonitor 24\";199,90\n\"Cavo; 2\"\"\";5,50\n")),
              "Monitor 24\"|199,90/Cavo; 2\"|5,50/")
        << "inches take no rows with them";
}

#define DIF_START "TABLE\n0,1\n\"x\"\nVECTORS\n0,2\n\"\"\nTUPLES\n0,2\n\"\"\n"
#define DIF_DATA "DATA\n0,0\n\"\"\n"

TEST(Readers, Dif) {
    const Case cases[] = {
        {"DIF ",
         DIF_START DIF_DATA "-1,0\nBOT\n1,0\n\"a \"\"b\"\"\"\n0,1.5\nV\n-1,0\nBOT\n1,0\n\"c "
                            "\"d\"\"\n0,2024-03-15\nV\n-1,0\nEOD\n",
         "a \"b\"|n1,5(1.5)/c \"d\"|2024-03-15/"},
        {"DIF ",
         DIF_START DIF_DATA "-1,0\nBOT\n1,0\n\"a\x1D"
                            "b\"\n0,1\x1D"
                            "2\nV\n",
         "a¦b|n1¦n2/"},
        {"DIF ", DIF_START DIF_DATA "-1,0\nBOT\n0,12,345\nV\n", "n12,345/"},
        {"DIF ", DIF_START DIF_DATA "-1,0\nBOT\n1,0\n\"due\nrighe\"\n1,0\nsenza\n-1,0\nEOD\n",
         "due\nrighe|senza/"},
        {"DIF ",
         DIF_START DIF_DATA "-1,0\nBOT\n1,0\n\"al \"\"bar\"\"\r\n3 \"\"te\"\"\r\n\"\n0,1\nV\n"
                            "-1,0\nBOT\n1,0\n\"c \"d\"\"\n-1,0\nBOT\n1,0\n\"c \"d\"\"",
         "al \"bar\"\n3 \"te\"\n|n1/c \"d\"/c \"d\"/"},
        {"DIF ", "TABLE\n0,2\n\"x\"\nVECTORS\n0,2\n\"\"\nTUPLES\n0,2\n\"\"\n" DIF_DATA, "failure 700"},
        {"DIF ", "TABLE\n0,1\n\"x\"\nTUPLES\n0,2\n\"\"\n" DIF_DATA, "failure 700"},
        {"DIF ", "TABLE\n0,1\n", "failure 700"},
    };
    for (const Case &each : cases)
        check(each);
    const QTemporaryDir folder;
    ReaderOptions options;
    options.path =
        put(folder, "a.dif",
            DIF_START "LABEL\n2,0\n\"Anni "
                      "\"oggi\"\"\nLABEL\n1,0\n\"Nome\"\nSIZE\n1,0\n\"\"\nLABEL\n3,0\n\"No\"\n" DIF_DATA);
    const auto reader = openRows("DIF ", options);
    ASSERT_TRUE(reader);
    ASSERT_EQ((*reader)->columns().size(), 2u);
    EXPECT_EQ((*reader)->columns()[0].name, "Nome");
    EXPECT_EQ((*reader)->columns()[1].name, "Anni \"oggi\"");
}

TEST(Readers, Sylk) {
    const Case cases[] = {
        {"SYLK",
         "ID;P\nP;PGeneral\nP;Pm/d/"
         "yy\nP;Ph:mm\nC;Y2;X1;K\"a;;b\"\nC;X3;K1.50\nF;P1;X4\nC;K35000\nC;Y5;X1;P2;K0.5\nE\n",
         "a;b|§|n1,5(1,50)|d28/10/1995(10/28/95)/t12:00:00(12:00)/"},
        {"SYLK", "ID;P\nC;Y1;X1;K\"perch\x1BNBe \x1BN{ \x1B :x\";EA1\nC;Y1;X2\n", "perché ß \nx/"},
        {"SYLK", "ID;P\nP;Pdd/mm/yyyy\nO;V4\nC;Y1;X1;P0;K0;EDATE(1995,10,28)\nC;X2;P0;K1\n",
         "d28/10/1995|d02/01/1904/"},
        {"SYLK", "ID;P\nC;Y1;X1;K\"a\"\nC;Y2;X1;K\"b\"\nC;Y1;X2;K1\nC;Y2;X2;K2\n",
         "a|n1/b|n2/"}, // by columns
        {"SYLK", "ID;P\nC;Y1;X1;K\"say \"hi\"\";G\nC;X2;K\"due\nrighe\"\nC;X999999999;K1\n",
         "say \"hi\"|due\nrighe/"},
        {"SYLK", "ID;P\nC;Y1;X1;K39988.879999999999999\nC;X2;K1234567890123456.78\n",
         "n39988,88|n1234567890123456,78/"},
        {"SYLK", "ID;P\nP;Ph:mm:ss AM/PM\nP;Ph:mm a/p\nC;Y1;X1;P0;K0.4999884\nC;X2;P1;K0.75\n",
         "t11:59:59(11:59:59 AM)|t18:00:00(6:00 PM)/"},
        {"SYLK",
         "ID;P\nP;P[$-C0A]h:mm\nP;P[Black]h:mm\nP;P[$-410]d/m/"
         "yyyy\nP;P[hh]:mm\nC;Y1;X1;P0;K0.5\nC;X2;P1;K0.75\nC;X3;P2;K35000\nC;X4;P3;K0.25\n",
         "t12:00:00(12:00)|t18:00:00(18:00)|d28/10/1995|t06:00:00(06:00)/"},
        {"SYLK", "IX;P\nC;Y1;X1;K1", "failure 700"},
    };
    for (const Case &each : cases)
        check(each);
}

// ---- Worksheets

std::string littleEndian(uint64_t value, int width) {
    std::string result;
    for (; width > 0; --width, value >>= 8)
        result += char(value);
    return result;
}
std::string record(int opcode, const std::string &data) {
    return littleEndian(uint64_t(opcode), 2) + littleEndian(data.size(), 2) + data;
}
std::string place(int format, int column, int row) {
    return char(format) + littleEndian(uint64_t(column), 2) + littleEndian(uint64_t(row), 2);
}
std::string real(double value) {
    return littleEndian(std::bit_cast<uint64_t>(value), 8);
}
std::string constants(int a, int b, int c, int function) {
    const auto part = [](int value) { return "\5" + littleEndian(uint64_t(value), 2); };
    return littleEndian(11, 2) + part(a) + part(b) + part(c) + char(function) + "\3";
}
std::string sheet(const std::string &records) {
    return record(0, littleEndian(1030, 2)) +
           record(6, littleEndian(0x0003'0002, 4) + littleEndian(0x000A'0004, 4)) + records + record(1, "");
}

TEST(Readers, Worksheets) {
    const QTemporaryDir folder;
    const auto shownAs = [&](int format, double value) {
        const std::string file = sheet(record(14, place(format, 2, 3) + real(value)));
        return read("WKS ", put(folder, "a.wk1", file), WorksheetSet);
    };
    const std::tuple<int, double, const char *> formats[] = {
        {0x02, 1234.5, "n1234,5(1234,50)/"}, {0x42, 1234.5, "n1234,5(1.234,50)/"},
        {0x41, -123.5, "n-123,5/"},          {0x01, 9.96, "n9,96(10,0)/"},
        {0x30, 0.125, "n0,125(0,13)/"},      {0x71, 1e20, "n100000000000000000000/"},
        {0xF2, 35000, "d28/10/1995/"},       {0xF2, 61, "d01/03/1900/"},
        {0xF2, 59, "d28/02/1900/"},          {0x77, 0.75, "t18:00:00/"},
        {0xF2, 36586, "d01/03/2000/"},
    };
    for (const auto &[format, value, expected] : formats)
        EXPECT_EQ(shownAs(format, value), expected) << format << " " << value;

    const std::string file =
        sheet(record(15, place(0xFF, 3, 3) + std::string("'Citt\x85\0", 7)) +
              record(13, place(0xFF, 4, 3) + littleEndian(0xFFFE, 2)) +
              record(16, place(0xF2, 2, 5) + real(0) + constants(96, 3, 15, 0x36)) +
              record(16, place(0xF7, 3, 5) + real(0) + constants(9, 5, 0, 0x40)) +
              record(16, place(0xFF, 4, 5) + real(2.5) + constants(9, 5, 0, 0x41)) +
              record(14, place(0xFF, 0, 9) + real(7)) +
              record(14, place(0xFF, 3, 9) + real(-std::numeric_limits<double>::infinity())));
    EXPECT_EQ(read("WKS ", put(folder, "a.wk1", file), WorksheetSet),
              "§|§|§|Città|n-2/§|§|d15/03/1996|t09:05:00|n2,5/n7|§|§|NA/");
    EXPECT_EQ(read("WKS ", put(folder, "a.wk1", record(0, littleEndian(1031, 2)) + record(1, ""))),
              "failure 700");
}

// ---- Which type a file is

TEST(Readers, RecogniseTypes) {
    const std::tuple<const char *, std::string_view, const char *> cases[] = {
        {"a.TAB", "ID;", "TABS"},
        {"a.slk", "", "SYLK"},
        {"a.WK1", "", "WKS "},
        {"a.html", "", "HTML"},
        {"a.mer", "", "MRGE"},
        {"a.xls", "", "XLS "},
        {"dati", "", "TABS"},
        {"dati", "1,2\n3,4\n", "COMS"},
        {"a.txt", "Nome;Anni\nRossi;30\n", "COMS"},
        {"a.txt", "Note\nbuono; secco\nrosso\na; b; c\nbianco\nforte, scuro\n", "TABS"}, // a single column
        {"a.txt", "a\tb,c\td\n", "TABS"},
        {"dati", "\"a\",\"b\"\n\"c\",\"d\"\n", "BASC"},
        {"dati", "Nome,Anni\n\"a\",\"b\"\n\"c\",\"d\"\n", "MRGE"},
        {"dati", "ID;P", "SYLK"},
        {"dati", "TABLE\n", "DIF "},
        {"dati", bytes("\0\0\2\0\6\4"), "WKS "},
        {"dati", "SQLite format 3", "TBPR"},
        {"dati", bytes("\3\x1A\x0C\x19\0\0\0\0\x41\0"), "DBF "},
        {"manca", {}, "TBPR"},
    };
    const QTemporaryDir folder;
    for (const auto &[name, content, type] : cases) {
        const std::string path =
            content.data() ? put(folder, name, content) : folder.filePath(name).toStdString();
        EXPECT_EQ(recognizedType(path), type) << name << " " << content;
    }
    EXPECT_EQ(read("TABS", folder.filePath("manca").toStdString()), "failure 100");
    EXPECT_EQ(read("TABS", folder.path().toStdString()), "failure 300");
    EXPECT_EQ(read("XYZ ", put(folder, "a", "b")), "failure 711");
}

TEST(Readers, RecogniseCharacters) {
    const std::tuple<std::string_view, CharacterSet, CharacterSet> cases[] = {
        {"abc", DosSet, DosSet},
        {"abc", Utf8Set, Utf8Set},
        {"città", WindowsSet, Utf8Set},
        {"citt\xE0 x", Utf8Set, WindowsSet},
        {"citt\x85 x", DosSet, DosSet},
        {"\xEF\xBB\xBF"
         "abc",
         DosSet, Utf8Set},
    };
    const QTemporaryDir folder;
    for (const auto &[content, usual, expected] : cases)
        EXPECT_EQ(recognizedCharacters(put(folder, "a", content), usual), expected) << content;
}

TEST(Readers, TranslatorsDescribeThemselves) {
    const auto sheets = describedTranslator("Sheets; SHTS, abc,DE ");
    ASSERT_TRUE(sheets);
    EXPECT_EQ(sheets->name + "|" + sheets->code, "Sheets|SHTS");
    EXPECT_EQ(sheets->endings, (std::vector<std::string>{"abc", "de"}));
    EXPECT_TRUE(describedTranslator("Sheets;SHTS"));
    EXPECT_FALSE(describedTranslator("Sheets"));
    EXPECT_FALSE(describedTranslator("Sheets;SH"));
}

TEST(Readers, ATranslatorReadsTables) {
    const std::string path = SOURCE_DIR "/fixtures/libreoffice.dbf";
    EXPECT_EQ(recognizedType(path), "DBF ");
    EXPECT_EQ(read("DBF ", path), "Città, perché?|d15/03/2024(2024-03-15)|n1,234(1.234)|/"
                                  "Rossi \"il Grande\"|d29/02/2000(2000-02-29)|n-12,5(-12.500)|/"
                                  "Ünïcødé|d31/12/1899(1899-12-31)|n1234567,891(1234567.891)|/");
}

std::string dbf(int version, std::initializer_list<std::pair<const char *, int>> fields,
                const std::string &record) {
    std::string head = char(version) + std::string("\x7C\1\1") + littleEndian(1, 4) +
                       littleEndian(33 + 32 * fields.size(), 2) + littleEndian(record.size() + 1, 2) +
                       std::string(20, '\0');
    for (const auto &[name, width] : fields) { // the type stands before the name
        std::string field = name + 1;
        field.resize(11);
        head += field + name[0] + std::string(4, '\0') + char(width) + std::string(15, '\0');
    }
    return head + "\r " + record + '\x1A';
}

TEST(Readers, TablesTellWhatOfThemCannotBeRead) {
    const QTemporaryDir folder;
    const std::string path =
        put(folder, "a.dbf", dbf(0x83, {{"CNome", 4}, {"MNote", 10}, {"TOra", 8}}, "Anna         112345678"));
    const auto openFailure = [&] {
        const auto reader = openRows("DBF ", {.path = path});
        return reader ? Failure() : reader.failure();
    };
    EXPECT_EQ(openFailure().code, Fail::NoFile);
    EXPECT_EQ(openFailure().about, "a.dbt");
    put(folder, "a.dbt", "");
    put(folder, "a.fpt", "");
    EXPECT_EQ(openFailure().code, Fail::NoFile) << "empty files hold no memos";

    const auto unread = [&] {
        const auto reader = openRows("DBF ", {.path = path});
        std::string names;
        if (reader)
            for (const Column &column : (*reader)->columns())
                if (!column.readable) names += column.name + " ";
        return names;
    };
    put(folder, "a.fpt", std::string(1024, 'x'));
    EXPECT_EQ(unread(), "Note Ora ") << "its memos are of a kind that is not known";
    put(folder, "a.dbt", std::string(512, '\0'));
    EXPECT_EQ(unread(), "Note Ora ") << "the file ends before the memo";
    put(folder, "a.dbt", std::string(512, '\0') + "Una nota\x1A");
    EXPECT_EQ(unread(), "Ora ");
    EXPECT_EQ(read("DBF ", path), "Anna|Una nota|/");
    put(folder, "b.dbf", dbf(0x83, {{"CNome", 4}, {"MNote", 10}}, "Anna          "));
    EXPECT_EQ(read("DBF ", folder.filePath("b.dbf").toStdString()), "Anna|/") << "no memo is missing";
}

// Whatever a file holds, reading it comes to an end, with rows or with a failure.
TEST(Readers, StandForeignAndDamagedFiles) {
    const QTemporaryDir folder;
    std::vector<std::string> files;
    for (const char *name :
         {"libreoffice.csv", "libreoffice.dif", "libreoffice.slk", "gnumeric.slk", "libreoffice.dbf"}) {
        QFile file(QString(SOURCE_DIR "/fixtures/") + name);
        ASSERT_TRUE(file.open(QFile::ReadOnly));
        files.push_back(file.readAll().toStdString());
    }
    files.push_back(sheet(record(14, place(0x02, 2, 3) + real(1)) + record(15, place(2, 3, 3) + "'abc")));
    std::minstd_rand random(1);
    for (int round = 0; round < 300; ++round) {
        std::string bytes = files[size_t(round) % files.size()];
        for (int change = round / int(files.size()); change > 0; --change)
            bytes[random() % bytes.size()] =
                char(random() % 4 ? random() : "\";,\n\0\x1B\x1D\xFF"[random() % 8]);
        const std::string path = put(folder, "damaged", bytes);
        recognizedType(path);
        for (const char *type : {"TABS", "COMS", "MRGE", "SYLK", "DIF ", "WKS ", "DBF "})
            read(type, path, CharacterSet(round % 5));
    }
}

} // namespace
} // namespace exchange
