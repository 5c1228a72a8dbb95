#include "runtime/exchange/import.h"
#include "runtime/exchange/newsolution.h"
#include "runtime/records/matches.h"
#include "runtime/records/test_solution.h"
#include "tools/tbmake/maker.h"

#include <QFile>
#include <csignal>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>

namespace exchange {
namespace {

struct People : Solution {
    std::vector<CatalogKey> fields = {data("Nome"),
                                      data("Data", DateType),
                                      data("Ora", TimeType),
                                      data("Numero", NumberType),
                                      data("Grande", NumberType),
                                      data("Vuoto", NumberType),
                                      data("Note")};

    std::vector<Target> targets() const {
        std::vector<Target> all;
        for (const CatalogKey &field : fields)
            all.push_back({field});
        return all;
    }
    std::string put(const char *name, std::string_view bytes) const {
        QFile file(folder.filePath(name));
        if (file.open(QFile::WriteOnly)) file.write(bytes.data(), qsizetype(bytes.size()));
        return file.fileName().toStdString();
    }
    std::unique_ptr<RowReader> open(const std::string &path) const {
        return must(openRows(recognizedType(path), {.path = path, .target = document}));
    }
    Filled fill(const std::string &path, const FillOptions &options = {}) {
        Filled filled;
        must(addRecords(*document, *open(path), targets(), options, filled));
        return filled;
    }
    // A line for each record.
    std::string all() const {
        std::string text;
        RecordCursor cursor(*document, AllRecords);
        for (bool more = cursor.goTo(1); more; more = cursor.step(1)) {
            for (const CatalogKey &field : fields)
                text += (field == fields[0] ? "" : "|") +
                        toQString(get(cursor, field)).replace('\n', '/').toStdString();
            text += "\n";
        }
        return text;
    }
};

TEST(Filling, TakesWhatOfficeProgramsWrite) {
    const char *lines = "Nome||||||Note\n"
                        "Città, perché?|15/03/2024|14:30:05|1,234|100000000000000000000||riga uno/riga due\n"
                        "Rossi \"il Grande\"|29/02/2000|09:05:00|-12,5|0,001||punto; virgola\n";
    for (const char *name : {"libreoffice.csv", "libreoffice.dif", "libreoffice.slk", "gnumeric.dif"}) {
        People people;
        const Filled filled = people.fill(std::string(SOURCE_DIR "/fixtures/") + name);
        EXPECT_EQ(people.all().substr(0, std::string(lines).size()), lines) << name;
        EXPECT_EQ(filled.added, 4);
        EXPECT_EQ(filled.refusedValues, 5) << name; // the names of the columns
        EXPECT_EQ(filled.samples[0].second, "Data");
    }
}

TEST(Filling, TakesDatesFromFormatsToldBeforehand) {
    People people;
    people.fill(SOURCE_DIR "/fixtures/gnumeric.slk");
    EXPECT_NE(people.all().find("Rossi \"il Grande\"|29/02/2000|"), std::string::npos) << people.all();
}

TEST(Filling, ConvertsEachValueToItsField) {
    People people;
    const std::string path = people.put("a.csv", "1.50,2024-03-15,9:05,\"1.234,5\",1.234,0,x\n"
                                                 "a,31/02/2024,25:99,abc,1.2.3,,\n"
                                                 ",,,,,,\n");
    const Filled filled = people.fill(path);
    EXPECT_EQ(people.all(), "1.50|15/03/2024|9:05|1.234,5|1,234|0|x\na||||1.2.3||\n||||||\n");
    EXPECT_EQ(filled.added, 3);
    EXPECT_EQ(filled.refusedValues, 3);
}

TEST(Filling, AutomaticValuesAreAChoiceCalculationsAreNot) {
    People people;
    FieldEntry entered = Solution::entry("Serie", FieldDefinition::Data, NumberType, EntersSerial);
    const CatalogKey serial = people.Solution::add(entered),
                     twice = people.calculation("Doppio", "Numero * 2");
    const std::string path = people.put("a.tab", "a\t\t\t4\n");
    people.fill(path);
    people.fill(path, {.automatic = false});
    RecordCursor cursor(*people.document, AllRecords);
    cursor.goTo(1);
    EXPECT_EQ(people.get(cursor, serial) + " " + people.get(cursor, twice), "1 8");
    cursor.step(1);
    EXPECT_EQ(people.get(cursor, serial) + " " + people.get(cursor, twice), " 8");
}

TEST(Filling, NumbersWithTheirSignsAndExponentsStayWhatTheyAre) {
    People people;
    people.fill(people.put("a.tab",
                           "a\t\t\t(30,50)\nb\t\t\t1.020,00-\nc\t\t\t1,5E+03\nd\t\t\t-7,50\ne\t\t\t€ 5,00\n"
                           "f\t\t\t(2 pezzi)\ng\t\t\t1.5E3\nh\t\t\t25,-\ni\t\t\t25-\n"));
    EXPECT_EQ(people.all(), "a|||-30,5|||\nb|||-1020|||\nc|||1500|||\nd|||-7,50|||\ne|||€ 5,00|||\n"
                            "f|||(2 pezzi)|||\ng|||1500|||\nh|||25,-|||\ni|||-25|||\n");
}

TEST(Filling, AmountsTellByThemselvesWhatPartsTheirThousands) {
    const std::pair<const char *, const char *> cases[] = {
        {"$1,234.50", "1234,5"},   {"(€ 12,50)", "-12,5"},         {"€ 1.234", "€ 1.234"},
        {"$1,234", "1234"},        {"12,50 €", "12,50 €"},         {"$0.125", "0,125"},
        {"£1,234,567", "1234567"}, {"€ 1.234,567", "€ 1.234,567"}, {"-$5.00", "-5"},
        {"€ 5 $ 6", "€ 5 $ 6"},    {"€ 1,859", "1,859"},
    };
    for (const char *separator : {"\t", ",", ";"})
        for (const auto &[amount, number] : cases) {
            People people;
            const std::string line = std::string("a@@@\"") + amount + "\"@\nb@@@1@\n";
            std::string bytes, plain = amount;
            for (const char c : line)
                if (c == '@')
                    bytes += separator;
                else if (c != '"' || *separator != '\t')
                    bytes += c;
            people.fill(people.put(*separator == '\t' ? "a.tab" : "a.csv", bytes));
            const std::string all = people.all(), kept = all.substr(0, all.find('\n'));
            double got = 0, wanted = 0;
            TextToNumber(toText(QString::fromStdString(kept.substr(4, kept.size() - 7))), got,
                         SystemFormats());
            TextToNumber(toText(QString::fromUtf8(number)), wanted, SystemFormats());
            EXPECT_EQ(got, wanted) << bytes << kept;
        }
}

TEST(Filling, AMomentIsADateAndATime) {
    const std::tuple<const char *, const char *, const char *> cases[] = {
        {"2024-12-31 12:33:11", "31/12/2024", "12:33:11"},
        {"31/12/2024 9:05", "31/12/2024", "9:05"},
        {"2024-12-31T12:33:11", "31/12/2024", "12:33:11"},
        {"2024-12-31 12:33:11 +0100", "31/12/2024", "12:33:11"},
        {"2024-12-31T12:33:11+01:00", "31/12/2024", "12:33:11"},
        {"31/12/2024 12:30-13:45", "", ""},
        {"12 : 30", "", "12:30:00"},
        {"31/12/2024 - 15:00", "31/12/2024", "15:00"},
        {"31/12/2024 -", "31/12/2024", ""},
        {"12:30 - 13:45", "", ""},
        {"31/12/2024 domani", "", ""},
    };
    for (const auto &[typed, date, time] : cases) {
        People people;
        people.fill(people.put("a.tab", std::string("a\t") + typed + "\t" + typed + "\n"));
        EXPECT_EQ(people.all(), std::string("a|") + date + "|" + time + "||||\n") << typed;
    }
}

TEST(Filling, ReplacesRowByRow) {
    People people;
    people.fill(people.put("a.tab", "a\t\t\t1\nb\t\t\t2\nc\t\t\t3\n"));
    Filled filled;
    const auto replace = [&](const char *lines) {
        filled = {};
        const std::string path = people.put("b.tab", lines);
        must(replaceRecords(*people.document, AllRecords, *people.open(path), people.targets(), {}, filled));
    };
    replace("x\ny\t1/2/2024\t\t\n");
    EXPECT_EQ(people.all(),
              "x|||1|||\ny|1/2/2024|||||\nc|||3|||\n"); // an empty value is one, a missing one is none
    EXPECT_EQ(filled.changed, 2);
    EXPECT_FALSE(filled.moreRows);
    replace("1\n2\n3\n4\n");
    EXPECT_EQ(filled.changed, 3);
    EXPECT_TRUE(filled.moreRows);
}

TEST(Filling, TextsThatComeBackAsTheyWereKeepTheirStyles) {
    People people;
    people.fill(people.put("a.tab", "a\t\t\t\t\t\tuno due\nb\t\t\t\t\t\tuno due\n"));
    StyledText bold{"uno due", {}, {}};
    bold.styles.push_back({});
    bold.styles[0].style.text.face = Face::Bold;
    RecordCursor cursor(*people.document, AllRecords);
    for (int number : {1, 2}) {
        cursor.goTo(number);
        must(setValue(cursor, people.fields[6], {TextType, bold, StyleFace, people.document}));
    }
    Filled filled;
    const std::string path = people.put("b.tab", "a\t\t\t\t\t\tuno due\nb\t\t\t\t\t\tuno tre\n");
    must(replaceRecords(*people.document, AllRecords, *people.open(path), people.targets(), {}, filled));
    cursor.goTo(1);
    EXPECT_EQ(must(getValue(cursor, people.fields[6])).text.styles.size(), 1u);
    cursor.goTo(2);
    EXPECT_EQ(must(getValue(cursor, people.fields[6])).text.text, "uno tre");
    EXPECT_TRUE(must(getValue(cursor, people.fields[6])).text.styles.empty());
}

// Once their number is known the indexes that would hold them up go, but not those that each record needs.
TEST(Filling, ManyRowsFindEachOtherAsFewDo) {
    People people;
    FieldEntry code = Solution::entry("Codice", FieldDefinition::Data, NumberType);
    code.definition.validation = ValidUnique;
    people.fields = {people.fields[0], people.Solution::add(code)};
    FieldEntry first = Solution::entry("Primo", FieldDefinition::Data, NumberType, LooksUp);
    first.lookup.relationship = people.relate("Stesso nome", people.fields[0], people.fields[0]);
    first.lookup.field = people.fields[1].field;
    people.fields.push_back(people.Solution::add(first));
    for (const CatalogKey &field : people.fields)
        must(makeIndex(*people.document, field.field));
    std::string lines, expected;
    for (int at = 0; at < 400; ++at) {
        lines += "N" + std::to_string(at % 7) + "\t" + std::to_string(at) + "\n";
        expected += "N" + std::to_string(at % 7) + "|" + std::to_string(at) + "|" +
                    (at < 7 ? "" : std::to_string(at % 7)) + "\n";
    }
    manyRecords = 200;
    const std::string path = people.put("a.tab", lines);
    people.fill(path);
    EXPECT_EQ(people.all(), expected);
    Filled filled;
    const Failure failure =
        addRecords(*people.document, *people.open(path), people.targets(), {.strict = true}, filled);
    EXPECT_EQ(failure.code, 504);
    EXPECT_EQ(people.all(), expected);
    manyRecords = 20'000;
}

// Those that came in lie ahead of the count, and the new ones may be more than there is room for before them.
TEST(Filling, NumbersNewRecordsBehindAllThatThereAre) {
    People people;
    const CatalogKey code = people.data("Codice", NumberType);
    for (const char *number : {"3", "7"})
        people.record({{code, number}});
    FieldEntry entry = Solution::entry("Codice", FieldDefinition::Data, NumberType, EntersSerial);
    entry.definition.validation = ValidUnique;
    people.change(code, entry);
    const std::string path = people.put("a.tab", "Anna\nBice\n");
    for (const bool automatic : {false, true, true})
        people.fill(path, {.automatic = automatic});
    std::string numbers;
    RecordCursor cursor(*people.document, AllRecords);
    for (bool more = cursor.goTo(1); more; more = cursor.step(1))
        numbers += people.get(cursor, code) + ",";
    EXPECT_EQ(numbers, "3,7,,,8,9,10,11,");
}

// There is a record 20, and 5 is the next number. A second one is never brought.
TEST(Filling, NumbersThatComeAreNeitherLostNorGivenTwice) {
    const struct {
        const char *rows, *numbers, *next;
    } cases[] = {
        {"a\t3\nb\t4\n", "3 F3 1,4 F4 2,", "5"},
        {"a\t4\nb\t5\n", "4 F4 1,5 F5 2,", "21"},
        {"a\nb\t21\nc\tx\n", "22 F22 1,21 F21 2,23 F23 3,", "24"},
    };
    for (const auto &[rows, expected, next] : cases) {
        People people;
        FieldEntry entry = Solution::entry("Codice", FieldDefinition::Data, NumberType, EntersSerial);
        entry.definition.validation = ValidUnique;
        const CatalogKey code = people.add(entry);
        people.record({{code, "20"}});
        entry.autoEnter.nextSerial = "5";
        people.change(code, entry);
        entry.name = "Protocollo";
        entry.autoEnter.nextSerial = "1";
        const CatalogKey second = people.add(entry);
        FieldEntry label = Solution::entry("Sigla", FieldDefinition::Data, TextType, EntersFormula);
        label.formula = people.compiled("\"F\" & Codice");
        const CatalogKey shown = people.add(label);
        people.fields = {people.fields[0], code};
        const Filled filled = people.fill(people.put("a.tab", rows), {.looksAhead = true});
        std::string numbers;
        RecordCursor cursor(*people.document, AllRecords);
        for (const Bytes &record : filled.records) {
            cursor.place(record);
            numbers += people.get(cursor, code) + " " + people.get(cursor, shown) + " " +
                       people.get(cursor, second) + ",";
        }
        EXPECT_EQ(numbers, expected);
        EXPECT_EQ(autoEnterOf(*people.document, code.field).nextSerial, next) << rows;
        EXPECT_EQ(people.get(people.record(), code), next) << rows;
    }
}

struct Stopping : Progress {
    explicit Stopping(int64_t at) : at(at) {}
    bool step(int64_t) override { return --at >= 0; }
    int64_t at;
};

TEST(Filling, StopsBetweenRecords) {
    People people;
    std::string lines;
    for (int i = 0; i < 3000; ++i)
        lines += std::to_string(i) + "\t\t\tx\n";
    Stopping progress(1500);
    const Filled filled = people.fill(people.put("a.tab", lines), {.progress = &progress});
    EXPECT_TRUE(filled.stopped);
    EXPECT_EQ(filled.added, 1500);
    EXPECT_EQ(filled.refusedValues, 1500);
    EXPECT_EQ(filled.records.size(), 1500u);
    EXPECT_EQ(people.document->recordCount(), 1500);
}

struct Killing : Progress {
    explicit Killing(int at) : at(at) {}
    bool step(int64_t) override {
        if (--at == 0) raise(SIGKILL);
        return true;
    }
    int at;
};

// What a child process has done to the file when it is killed, or when the disk takes no more.
TEST(Filling, LeavesWholeRecordsWhateverHappens) {
    std::string lines;
    for (int i = 0; i < 20000; ++i)
        lines += "Nome " + std::to_string(i) + "\t\t\t" + std::to_string(i) + "\n";
    for (const bool diskFull : {false, true}) {
        People people;
        const std::string path = people.put("a.tab", lines), file = people.document->path();
        must(closeDocument(*people.document));
        const pid_t child = fork();
        if (child == 0) {
            const rlimit most = {1 << 20, 1 << 20};
            signal(SIGXFSZ, SIG_IGN);
            if (diskFull) setrlimit(RLIMIT_FSIZE, &most);
            Document &document = *must(openDocument(file));
            Filled filled;
            Killing progress(diskFull ? 0 : 2500);
            const FillOptions options{.progress = &progress};
            const bool failed = bool(addRecords(document, *must(openRows("TABS", {.path = path})),
                                                people.targets(), options, filled));
            _exit(failed ? 3 : 0);
        }
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_TRUE(diskFull ? WIFEXITED(status) && WEXITSTATUS(status) == 3 : WIFSIGNALED(status));
        people.document = must(openDocument(file));
        people.id = people.document->id();
        const int count = people.document->recordCount();
        EXPECT_LT(count, 20000);
        RecordCursor cursor(*people.document, AllRecords);
        if (count == 0) continue;
        ASSERT_TRUE(cursor.goTo(count));
        EXPECT_EQ(people.get(cursor, people.fields[0]), "Nome " + std::to_string(count - 1));
        EXPECT_EQ(people.get(cursor, people.fields[3]), std::to_string(count - 1));
    }
}

TEST(Filling, OtherSolutionsGiveStylesRepetitionsAndWholeNumbers) {
    People source, target;
    source.fields[0] = source.data("Ripetuto", TextType, 0, 3);
    target.fields[0] = target.data("Ripetuto", TextType, 0, 2);
    RecordCursor cursor = source.record({{source.fields[3], "1,5"}, {source.fields[6], "nota"}});
    for (int repetition = 1; repetition <= 3; ++repetition)
        source.set(cursor, {{}, source.fields[0].field, repetition}, "r" + std::to_string(repetition));
    const std::string path = source.document->path();
    std::vector<Target> targets;
    for (int i : {-1, 1, 2, 3, 4, 5, 6, 0})
        targets.push_back({i < 0 ? CatalogKey() : target.fields[size_t(i)]});

    const auto rows = must(openRows("TBPR", {.path = path, .target = target.document}));
    Filled filled;
    must(addRecords(*target.document, *rows, targets, {}, filled));
    EXPECT_EQ(target.all(), "r1|||1,5|||nota\n");
    cursor = RecordCursor(*target.document, AllRecords);
    cursor.goTo(1);
    EXPECT_EQ(target.get(cursor, {{}, target.fields[0].field, 2}), "r2");

    must(rows->rewind());
    must(addRecords(*target.document, *splitRepetitions(*rows), targets, {}, filled));
    EXPECT_EQ(target.all(), "r1|||1,5|||nota\nr1|||1,5|||nota\nr2|||1,5|||nota\nr3|||1,5|||nota\n");
    EXPECT_EQ(openRows("TBPR", {.path = path, .target = source.document}).failure().code, 300);
}

TEST(Filling, ClosesTheFilesThatOnlyTheOtherSolutionNeeds) {
    People people;
    const std::string path = people.folder.filePath("Clienti.TB3").toStdString();
    ASSERT_EQ(maker::make(R"(
field Nome text = Righe::Nome
  unstored
field Codice text
relationship Righe
  file Righe.TB3
  match Codice = Codice
record
  Codice: a
file Righe.TB3
field Codice text
field Nome text
record
  Codice: a
  Nome: Anna
)",
                          path),
              "");
    people.fill(path);
    EXPECT_TRUE(people.all().starts_with("Anna|")) << people.all();
    EXPECT_EQ(openDocuments(), std::vector<Document *>{people.document});
}

TEST(Filling, MakesANewSolution) {
    const TestDocument folder;
    const std::string path = folder.path("Nuova.TB3"), source = folder.path("a.mer");
    QFile file(QString::fromStdString(source));
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("Nome,Prezzo (netto),,Nome\na,1.5,x\x1Dy,b,oltre\n");
    file.close();
    Filled filled;
    must(makeSolution(*must(openRows("MRGE", {.path = source})), path, {}, filled));
    EXPECT_EQ(filled.added, 1);
    Document &document = *must(openDocument(path));
    std::string all;
    RecordCursor cursor(document, AllRecords);
    cursor.goTo(1);
    for (const Bytes &field : fieldsInOrder(document))
        all += fieldName(document, {{}, field}) + "=" + must(getValue(cursor, {{}, field})).text.text + " ";
    EXPECT_EQ(all, "Nome=a Prezzo _netto_=1.5 Campo 3=x Nom1=b Campo 5=oltre ");
    EXPECT_EQ(must(getValue(cursor, {{}, fieldsInOrder(document)[2], 2})).text.text, "y");
    EXPECT_EQ(makeSolution(*must(openRows("MRGE", {.path = source})), path, {}, filled).code,
              800); // it is open
    must(closeDocument(document));
}

TEST(Filling, TheNextListFindsTheFieldsOfANewSolution) {
    const TestDocument folder;
    const std::string path = folder.path("Nuova.TB3"), source = folder.path("a.mer"),
                      asked = "Quanto siete contenti del nostro servizio a domicilio?";
    QFile file(QString::fromStdString(source));
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write(("E-mail,E-mail,Cliente::Nome,," + asked + " [Puntuali]," + asked + " [Cortesi]," + asked +
                " Ieri: [Cortesi]\n")
                   .c_str());
    file.close();
    Filled filled;
    const auto rows = must(openRows("MRGE", {.path = source}));
    must(makeSolution(*rows, path, {}, filled));
    Document &document = *must(openDocument(path));
    const ImportOrder order = arranged(document, rows->columns(), Arrangement::MatchingNames, false);
    const char *expected[] = {"E_mail",
                              "E_mai1",
                              "Cliente:Nome",
                              "Campo 4",
                              "Quanto siete contenti del nos…rvizio a domicilio? [Puntuali]",
                              "Quanto siete contenti del nos…ervizio a domicilio? [Cortesi]",
                              "Quanto siete contenti del nos…o a domicilio? Ieri: [Cortesi]"};
    ASSERT_EQ(order.size(), std::size(expected));
    for (size_t i = 0; i < order.size(); ++i) {
        EXPECT_EQ(toQString(fieldName(document, {{}, order[i].field})).toStdString(), expected[i]);
        EXPECT_TRUE(order[i].imports);
    }
    must(closeDocument(document));
}

} // namespace
} // namespace exchange
