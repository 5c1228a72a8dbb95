#include "runtime/dialogs/user_test.h"
#include "runtime/exchange/import.h"
#include "runtime/scripts/test_solution.h"
#include "runtime/transfer/transfer.h"
#include "runtime/upkeep/definitions.h"

#include <QComboBox>
#include <QFile>
#include <QRadioButton>
#include <QTableView>

namespace transfer {
namespace {

using dialogs::click;
using dialogs::front;
using dialogs::item;
using dialogs::User;

const char *People = R"(
field Nome text
field Anni number
field Nascita date
layout Scheda
  body 100
    field Nome 10 10 200 18
    field Anni 10 40 200 18
table Nome | Anni
  Rossi | 30
  Bianchi | 20
)";

class Importing : public scripts::Solution {
public:
    explicit Importing(const std::string &source = People) : Solution(source) { addImportCommands(); }

    std::string put(const char *name, const char *bytes) {
        QFile file(m_files.filePath(name));
        if (file.open(QFile::WriteOnly)) file.write(bytes);
        return file.fileName().toStdString();
    }
    void import(const std::string &path) {
        answers.files = {path};
        CommandCall call = frontCall();
        failure = perform(Do::ImportRecords, call);
    }
    // By a script that names its file, while it captures errors.
    int importAtNight(const std::string &path) {
        CommandCall call = frontCall();
        call.ask = false;
        call.step = Step::ImportRecords;
        call.options = Step::HasFile;
        call.file = path;
        dialogs::ScriptErrors script;
        script.running = script.captured = true;
        return perform(Do::ImportRecords, call).code;
    }
    std::string shown() {
        std::string all;
        const CatalogKey name = *findFieldByName(document(), "Nome"),
                         age = *findFieldByName(document(), "Anni");
        RecordCursor cursor(document(), shownList(document()));
        for (bool more = cursor.goTo(1); more; more = cursor.step(1))
            all += toQString(getValue(cursor, name)->text.text + " " + getValue(cursor, age)->text.text + "/")
                       .toStdString();
        return all;
    }
    Failure failure;

private:
    QTemporaryDir m_files;
};

QTableView *table(int number) {
    auto *inner = item(number)->findChild<QTableView *>();
    return inner ? inner : qobject_cast<QTableView *>(item(number));
}
std::function<void()> press(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) { // in the list of fields
    return [=] { QTest::keyClick(table(4), key, modifiers); };
}

std::string rows(int number) {
    const QAbstractItemModel *model = table(number)->model();
    QString all;
    for (int row = 0; row < model->rowCount(); ++row)
        for (int column = 0; column < model->columnCount(); ++column)
            if (const QVariant text = model->data(model->index(row, column)); text.canConvert<QString>())
                all += text.toString() + "/";
    return all.toStdString();
}

TEST(Import, ACopyOfTheSolutionReadsWhatLiesBesideTheOriginal) {
    Importing solution(std::string(People) + "script Legge\n  import Dati/a.csv without dialog\n");
    const QFileInfo original(QString::fromStdString(solution.document().path()));
    ASSERT_TRUE(original.dir().mkdir("Dati"));
    QFile rows(original.dir().filePath("Dati/a.csv"));
    ASSERT_TRUE(rows.open(QFile::WriteOnly) && rows.write("Neri,7\n") && rows.flush());
    const QTemporaryDir other;
    const QString path = other.filePath(original.fileName());
    ASSERT_TRUE(QFile::copy(original.filePath(), path));
    Document &copy = **openDocument(path.toStdString());
    const int before = copy.recordCount();
    ASSERT_FALSE(scripts::startScript(copy, scriptByName(copy, "Legge")));
    scripts::runToEnd();
    EXPECT_EQ(copy.recordCount(), before + 1);
}

TEST(Import, PairsColumnsByNameAndRemembersIt) {
    Importing solution;
    const std::string path =
        solution.put("Elenco dei soci e dei sostenitori del circolo aggiornato al 31 dicembre.mer",
                     "ANNI,Nome,Altro\n41,Verdi,x\n42,Neri,y\n");
    {
        std::string names, first, second, fields;
        User user({[&] {
                       names = rows(3);
                       fields = rows(4); // there is no last order yet
                       const auto top = [](int list) { return table(list)->mapTo(front(), QPoint()).y(); };
                       EXPECT_EQ(top(3), top(4)) << "values stand beside their fields";
                       click(11);
                   },
                   [&] {
                       first = rows(3);
                       click(11);
                   },
                   [&] {
                       second = rows(3);
                       EXPECT_FALSE(item(11)->isEnabled());
                       EXPECT_EQ(front()->focusWidget(), item(10)) << "another Enter would import";
                       if (qEnvironmentVariableIsSet("SHOTS")) front()->grab().save("/tmp/imp/import.png");
                       click(1);
                   }});
        solution.import(path);
        EXPECT_EQ(names, "ANNI/Nome/Altro//");
        EXPECT_EQ(first, "41/Verdi/x//");
        EXPECT_EQ(second, "42/Neri/y//");
        EXPECT_EQ(fields, "Anni/Nome//Nascita/");
    }
    EXPECT_EQ(solution.failure.code, 0);
    EXPECT_EQ(solution.shown(), "Verdi 41/Neri 42/");
    EXPECT_EQ(solution.document().recordCount(), 4);
    EXPECT_EQ(solution.answers.asked, std::vector<int>()) << "all came in";
    const exchange::ImportOrder order =
        exchange::lastOrder(solution.document(), {{"Altro"}, {"Nome"}, {"anni 2027"}});
    ASSERT_EQ(order.size(), 3u);
    EXPECT_TRUE(order[0].field.empty());
    EXPECT_TRUE(order[2].imports);
}

exchange::ImportOrder orderOf(Document &document, const std::vector<const char *> &fields) {
    exchange::ImportOrder order;
    for (const char *field : fields)
        order.push_back({fieldKeyByName(document, field), *field != 0});
    return order;
}

TEST(Import, ColumnsGoWhereThoseOfTheirNamesWent) {
    const struct {
        std::vector<const char *> last, called;
        const char *names, *step, *fields;
    } cases[] = {
        // Another program's list, as every month.
        {{"Nome", "Anni"}, {"Cliente", "Eta"}, "Cliente,Eta,Via\n", "import", "Nome/Anni//Nascita/"},
        {{"Nome", "Anni"}, {"Cliente", "Eta"}, "Via,ETA 2027,Cliente\n", "import", "/Anni/Nome/Nascita/"},
        {{"Nome", "Anni"}, {"Cliente", "Eta"}, "Anni,Cliente\n", "import", "Anni/Nome/Nascita/"},
        {{"Nome", "Anni"}, {"Tel 1", "Tel 2"}, "Tel 2,Tel 3\n", "import", "Anni//Nascita/Nome/"},
        {{"Nome", "Anni"}, {"Tel", "Tel"}, "Via,Tel,Tel\n", "import", "/Nome/Anni/Nascita/"},
        {{"Nome", "Anni"},
         {"Quota 2026", "Quota 2025"},
         "Quota 2027,Quota 2026\n",
         "import",
         "Nome/Anni/Nascita/"},
        {{"Nome", "Anni"}, {}, "Anni,Nome,Nascita\n", "import", "Anni/Nome/Nascita/"},
        {{"Nome", "Anni"}, {}, "Anni,Nome,Nascita\n", "import fields Nome Anni", "Nome/Anni//Nascita/"},
        // A field between them was deleted, here or in both files.
        {{"Nome", "", "Anni"}, {"Nome", "Via", "Anni"}, "Nome,Via,Anni\n", "import", "Nome//Anni/Nascita/"},
        {{"Nome", "", "Anni"}, {"Nome", "Via", "Anni"}, "Nome,Anni\n", "import", "Nome/Anni/Nascita/"},
        {{"Nome", "Anni"}, {"Cliente", "Eta"}, "", "import", "Nome/Anni/Nascita/"}, // without headings
    };
    for (const auto &[last, called, names, step, fields] : cases) {
        Importing solution(std::string(People) + "script Importa\n  " + step + "\n");
        std::vector<exchange::Column> columns;
        for (const char *name : called)
            columns.push_back({.name = name});
        Action action;
        ASSERT_FALSE(
            exchange::writeImportOrder(solution.document(), orderOf(solution.document(), last), columns));
        ASSERT_FALSE(action.commit());
        std::string begins;
        User user({[&] {
            begins = rows(4);
            click(2);
        }});
        solution.answers.files = {
            solution.put(*names ? "a.mer" : "a.csv", (std::string(names) + "41,Verdi\n").c_str())};
        solution.run("Importa");
        EXPECT_EQ(begins, fields) << names << step;
    }
}

TEST(Import, AListThatWasPairedByHandStaysSoWhereACopyIsTakenByNames) {
    Importing solution(std::string(People) + R"(
script Subito
  import without dialog
file Copia.TB3
field Nome text
field Anni number
table Nome | Anni
  Bruni | 50
)");
    const std::string list = solution.put("a.mer", "Nome,Eta\nVerdi,41\n"),
                      copy = solution.document().path().substr(0, solution.document().path().rfind('/')) +
                             "/Copia.TB3";
    const auto import = [&](const std::string &path, std::vector<std::function<void()>> acts = {}) {
        acts.push_back([] { click(1); });
        User user(acts);
        solution.import(path);
        return solution.shown();
    };
    EXPECT_EQ(import(list, {press(Qt::Key_Home), press(Qt::Key_Down), press(Qt::Key_Down),
                            press(Qt::Key_Up, Qt::ControlModifier), press(Qt::Key_Space)}),
              "Verdi 41/");
    for (int month = 0; month < 2; ++month) {
        EXPECT_EQ(import(copy), "Bruni 50/");
        EXPECT_EQ(import(list), "Verdi 41/");
    }
    EXPECT_EQ(import(solution.put("b.mer", "Nome\nNeri\n")), "Neri /");
    solution.answers.files = {list};
    User user({[] { click(1); }});
    solution.run("Subito");
    EXPECT_EQ(solution.shown(), "Verdi 41/");
}

// A price would come into the name.
TEST(Import, AScriptThatAsksNothingAsksAboutOtherColumns) {
    const struct {
        const char *name, *bytes;
        bool asks;
    } cases[] = {
        {"a.mer", "Eta 2026,Nato,Cliente\n42,,Neri\n", false},
        {"a.mer", "Eta,Nato,Cliente 2027\n42,,Neri\n", false},
        {"a.mer", "Eta 2026,Nato,Cliente,Via\n42,,Neri,x\n", true},
        {"a.mer", "Eta 1,Nato,Cliente\n42,,Neri\n", true},
        {"a.csv", "42,,Neri\n", true},
        {"a.mer", "Anni,Nascita,Nome\n42,,Neri\n", true},
        {"a.mer", "Cliente,Nato,Eta 2026\nNeri,,42\n", true},
        {"a.mer", "Eta 2026,Via,Nato,Cliente\n42,x,,Neri\n", true},
        {"a.mer", "Codice,Sconto,Listino\nNeri,,42\n", true},
    };
    for (const auto &[name, bytes, asks] : cases) {
        SCOPED_TRACE(bytes);
        Importing solution(std::string(People) + "script Subito\n  import without dialog\n");
        {
            const auto down = [] { QTest::keyClick(item(16), Qt::Key_Down); };
            User user({down, down, [] { click(1); }}); // by the fields' names: Anni, Nascita, Nome
            solution.import(solution.put("a.mer", "Eta 2026,Nato,Cliente\n41,,Verdi\n"));
        }
        ASSERT_EQ(solution.shown(), "Verdi 41/");
        const std::string path = solution.put(name, bytes);
        solution.answers.files = {path};
        {
            std::vector<std::function<void()>> acts;
            if (asks) acts.push_back([] { click(2); });
            User user(acts);
            solution.run("Subito");
        }
        EXPECT_EQ(solution.document().recordCount(), asks ? 3 : 4);
        EXPECT_EQ(solution.shown(), asks ? "Verdi 41/" : "Neri 42/");
        EXPECT_EQ(solution.importAtNight(path), asks ? int(Fail::NothingToImport) : 0);
    }
}

// Their first row tells what moved.
TEST(Import, AScriptAsksAboutOtherColumnsOfASheetToo) {
    const struct {
        const char *first, *second;
        bool asks;
    } cases[] = {
        {"Eta 2026,Nato,Cliente\n41,,Verdi\n", "Eta 2027,Nato,Cliente\n42,,Neri\n", false},
        {"Eta 2026,Nato,Cliente\n41,,Verdi\n", "Cliente,Nato,Eta 2026\nNeri,,42\n", true},
        {"Anni,Nascita,Nome\n41,,Verdi\n", "Nome,Nascita,Anni\nNeri,,42\n", true},
        {"Eta 2026,Nato,Cliente\n41,,Verdi\n", "42,,Neri\n", true},
        {",,Verdi\n,,Bruni\n", ",,Neri\n,,Russo\n", false},
    };
    for (const auto &[first, second, asks] : cases) {
        SCOPED_TRACE(std::string(first) + second);
        Importing solution(std::string(People) + "script Subito\n  import without dialog\n");
        {
            User user({[] { click(1); }});
            solution.import(solution.put("a.csv", first));
        }
        const int before = solution.document().recordCount();
        solution.answers.files = {solution.put("a.csv", second)};
        std::vector<std::function<void()>> acts;
        if (asks) acts.push_back([] { click(2); });
        User user(acts);
        solution.run("Subito");
        EXPECT_EQ(solution.document().recordCount() == before, asks);
    }
}

TEST(Import, WhatAScriptNamesIsForItsStepsAlone) {
    const struct {
        const char *steps;
        int answer; // to the step's dialog; 0: there is none
        const char *offered, *shown;
    } cases[] = {
        {"import a.csv fields Anni - Nome without dialog", 0, "", "Neri 7/"},
        {"import a.csv fields Anni - Nome without dialog\n  import without dialog", 0, "", "Neri 7/"},
        {"import a.csv fields Anni - Nome", 1, "Anni//Nome/Nascita/", "Neri 7/"},
        {"import a.csv fields Anni - Nome", 2, "Anni//Nome/Nascita/", "Rossi 30/Bianchi 20/"},
        {"import a.csv fields Anni - Nome without dialog\n  import", 1, "Nome/Anni//Nascita/", "7 /"},
        {"capture errors on\n  import manca.csv replace fields Anni without dialog", 0, "",
         "Rossi 30/Bianchi 20/"},
    };
    for (const auto &[steps, answer, offered, shown] : cases) {
        SCOPED_TRACE(steps);
        Importing solution(std::string(People) + "script Importa\n  " + steps + "\n");
        Document &document = solution.document();
        const exchange::ImportSettings settings{.type = "COMS", .automatic = true};
        const exchange::ImportOrder order = orderOf(document, {"Nome", "Anni"});
        Action action;
        ASSERT_FALSE(exchange::writeImportSettings(document, settings));
        ASSERT_FALSE(exchange::writeImportOrder(document, order, {{}, {}}));
        ASSERT_FALSE(action.commit());
        const std::string path = document.path().substr(0, document.path().rfind('/')) + "/a.csv";
        QFile file(QString::fromStdString(path));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write("7,x,Neri\n");
        file.close();
        solution.answers.files = {path};
        std::string begins;
        {
            std::vector<std::function<void()>> acts;
            if (answer)
                acts.push_back([&] {
                    begins = rows(4);
                    click(answer);
                });
            User user(acts);
            solution.run("Importa");
        }
        EXPECT_EQ(begins, offered);
        EXPECT_EQ(solution.shown(), shown);
        EXPECT_EQ(exchange::lastOrder(document, {{}, {}}), order);
        EXPECT_EQ(exchange::importSettings(document), settings);
    }
}

TEST(Import, WhatAPersonPairsInAScriptsDialogStays) {
    Importing solution(std::string(People) + R"(
script Importa
  import a.csv fields Anni Nome
  import without dialog
)");
    solution.answers.files = {solution.put("b.csv", "7,Neri\n")};
    QFile file(QString::fromStdString(solution.document().path()).section('/', 0, -2) + "/a.csv");
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("Verdi,41\n");
    file.close();
    User user({press(Qt::Key_Home), press(Qt::Key_Down, Qt::ControlModifier), [] { click(1); }});
    solution.run("Importa");
    EXPECT_EQ(solution.shown(), "7 /");
    EXPECT_EQ(exchange::lastOrder(solution.document(), {{}, {}}),
              orderOf(solution.document(), {"Nome", "Anni"}));
}

// Two lists in turn, one with names and one without.
TEST(Import, ListsWithNamesAndThoseWithoutLeaveEachOtherAlone) {
    Importing solution(std::string(People) + "script Subito\n  import without dialog\n");
    const std::string named = solution.put("a.mer", "Nome,Anni\nVerdi,41\n"),
                      nameless = solution.put("b.csv", "Neri,1/2/1980\n");
    const auto mark = press(Qt::Key_Space), last = press(Qt::Key_End),
               up = press(Qt::Key_Up, Qt::ControlModifier);
    const auto import = [&](const std::string &path, std::vector<std::function<void()>> acts = {}) {
        std::string begins;
        acts.insert(acts.begin(), [&] { begins = rows(4); });
        acts.push_back([] { click(1); });
        User user(acts);
        solution.import(path);
        return begins;
    };
    EXPECT_EQ(import(solution.put("c.csv", "41\n")), "Anni/Nascita/Nome/");
    EXPECT_EQ(import(solution.put("c.mer", "Nome\nVerdi\n")), "Nome/Anni/Nascita/");
    EXPECT_EQ(import(nameless, {last, up, up, up, mark, last, up, up, mark}), "Anni//Nascita/Nome/");
    for (int week = 0; week < 2; ++week) {
        EXPECT_EQ(import(named), "Nome/Anni/Nascita/");
        EXPECT_EQ(solution.shown(), "Verdi 41/");
        EXPECT_EQ(import(nameless), "Nome/Nascita/Anni/");
        EXPECT_EQ(solution.shown(), "Neri /");
    }
    EXPECT_EQ(import(named, {[] { click(8); }}), "Nome/Anni/Nascita/"); // replaces records
    const int before = solution.document().recordCount();
    solution.answers.files = {nameless};
    User user({[] { EXPECT_EQ(rows(4), "Nome/Nascita/Anni/"); }, [] { click(7); }, [] { click(1); }});
    solution.run("Subito");
    EXPECT_EQ(solution.document().recordCount(), before + 1);
}

TEST(Import, ALaterFieldTakesNoColumnThatIsLeftOut) {
    Importing solution;
    const std::string path = solution.put("a.tab", "41\t1/2/1980\tVerdi\tRoma\tIT\n");
    const auto paired = [&] {
        std::string fields;
        User user({[&] {
            fields = rows(4);
            click(1);
        }});
        solution.import(path);
        return fields;
    };
    EXPECT_EQ(paired(), "Anni/Nascita/Nome///");
    upkeep::FieldEntry entry;
    entry.name = "Nota";
    entry.definition.storageKind = FieldDefinition::Data;
    entry.definition.dataType = TextType;
    const Bytes last = fieldKeyByName(solution.document(), "Nome");
    ASSERT_TRUE(upkeep::changeFields(solution.document(), {{{}, entry}, {last, {}}}));
    EXPECT_EQ(paired(), "Anni/Nascita////Nota/");
}

std::vector<exchange::Column> columnsOf(const char *names) {
    std::vector<exchange::Column> columns;
    for (const QString &name : QString(names).split(','))
        columns.push_back({.name = toText(name)});
    return columns;
}
// "-Nome" is not marked.
exchange::ImportOrder rowsOf(Document &document, const char *fields) {
    exchange::ImportOrder rows;
    for (const exchange::Column &field : columnsOf(fields)) {
        const bool isMarked = !field.name.empty() && field.name[0] != '-';
        rows.push_back({fieldKeyByName(document, field.name.substr(!isMarked)), isMarked});
    }
    return rows;
}

TEST(Import, WhatIsNewInTheNextListTakesItsField) {
    const struct {
        const char *last, *paired, *made; // the field that was made since
        const char *now, *fields;
    } cases[] = {
        {"Nome", "Nome", "", "Nome,Anni", "Nome,Anni"},
        {"Nome,Anni", "Nome,-Anni", "", "Nome,Anni,Nascita", "Nome,-Anni,Nascita"},
        {"Nome,Anni", "Nome,-Anni", "", "Nome,Via,Anni", "Nome,-,-Anni"},
        {"Nome,Via", "Nome,-", "Via", "Nome,Via", "Nome,Via"},
        {"Cliente,Eta", "Nome,Anni", "Via", "Cliente,Eta,Via,Nome", "Nome,Anni,Via,-"},
        {"Nome,2026", "Nome,Anni", "", "Nome,2027", "Nome,Anni"},
        {"Nome,Dal 01/03/2026", "Nome,Anni", "", "Nome,Dal 1.4.27", "Nome,Anni"},
        {"Nome,Dal 2026-03-01", "Nome,Anni", "", "Nome,Dal 2026-04-01", "Nome,Anni"},
        {"Nome,Quota 03/2026", "Nome,Anni", "", "Nome,Quota 04/2026", "Nome,-"},
        // Nothing else tells them apart.
        {"Al 1/3/2026,Al 1/4/2026", "Nome,Anni", "", "Al 1/4/2026,Al 1/5/2026", "Anni,-"},
        {"1/3/2026,1/4/2026", "Nome,Anni", "", "1/4/2026,1/5/2026", "Anni,-"},
        {"Nome,Anni", "Nome,Anni", "", ",", "Nome,Anni"}, // the same list, without its names
    };
    for (const auto &[last, paired, made, now, fields] : cases) {
        SCOPED_TRACE(std::string(last) + " then " + now);
        Importing solution;
        Document &document = solution.document();
        Action action;
        ASSERT_FALSE(exchange::writeImportOrder(document, rowsOf(document, paired), columnsOf(last)));
        ASSERT_FALSE(action.commit());
        upkeep::FieldEntry entry;
        entry.name = made;
        entry.definition.storageKind = FieldDefinition::Data;
        entry.definition.dataType = TextType;
        EXPECT_EQ(bool(upkeep::changeFields(document, {{{}, entry}})), *made != 0);

        exchange::ImportOrder order =
            exchange::arranged(document, columnsOf(now), exchange::Arrangement::LastOrder, false);
        order.resize(columnsOf(now).size());
        EXPECT_EQ(order, rowsOf(document, fields));
    }
}

// These kept the letters of headings, or of the first record, and "-" for fields behind the last column.
void pairAsFormerVersion(Document &document, const char *letters, const char *paired) {
    Action action;
    FileSlot slot = document.lists(), list;
    ASSERT_TRUE(DBPutPtr(slot, at::ImportFields, list));
    const std::vector<exchange::Column> stored = columnsOf(letters);
    Bytes key;
    for (const exchange::ImportRow &row : rowsOf(document, paired)) {
        DBIncSerialNumber(key);
        DBPut(list, key, char(row.imports) + row.field);
        DBPut(list, key + at::imported::Letters, NormalizeNameKey(stored[size_t(key.back() - 1)].name));
    }
    ASSERT_FALSE(action.commit());
}

TEST(Import, WhatAFormerVersionHasPairedHolds) {
    const struct {
        const char *letters, *paired, *now, *fields;
        bool isLast;
    } cases[] = {
        {"cliente,tel,-", "Nome,Anni,-Nascita", "Cliente,Tel. 1", "Nome,Anni", true},
        {"verdi,,-", "Nome,-Anni,-Nascita", ",", "Nome,-Anni", false}, // a list without names
        {"cliente,tel,-", "Nome,Anni,-Nascita", "Cliente,Via", "Nome,-", false},
        {"cliente,tel,-", "Nome,Anni,-Nascita", "Tel,Via,Cliente", "Anni,-,Nome", false},
        {"cliente,tel,-", "Nome,Anni,-Nascita", "Cliente", "Nome", false},
    };
    for (const auto &[letters, paired, now, fields, isLast] : cases) {
        SCOPED_TRACE(std::string(letters) + " then " + now);
        Importing solution;
        Document &document = solution.document();
        pairAsFormerVersion(document, letters, paired);
        for (const char *other : {"", "Codice,Sconto"}) { // a list that comes between
            const std::vector<exchange::Column> columns = columnsOf(now);
            EXPECT_EQ(exchange::lastOrder(document, columns), rowsOf(document, fields)) << other;
            EXPECT_EQ(exchange::isLastList(document, columns), isLast && !*other);
            Action action;
            if (!*other) exchange::writeImportOrder(document, rowsOf(document, fields), columns);
            exchange::writeImportOrder(document, {{}, {}}, columnsOf("Codice,Sconto"));
            ASSERT_FALSE(action.commit());
        }
    }
}

void forgetOrigins(Document &document) { // the version before kept none
    FileSlot slot = document.lists(), entries;
    Action action;
    ASSERT_TRUE(DBFindPtr(slot, at::ImportFields, entries));
    for (const Bytes &key : DBKeysBelow(slot, at::ImportFields))
        ASSERT_TRUE(DBDelete(entries, key + at::imported::Origin));
    ASSERT_FALSE(action.commit());
}

TEST(Import, AMonthlyListStaysPairedBehindAnUpdate) {
    Importing solution;
    Document &document = solution.document();
    const auto pair = [&](const char *list) {
        Action action;
        EXPECT_FALSE(exchange::writeImportOrder(document, rowsOf(document, "Nome,Anni"), columnsOf(list)));
        EXPECT_FALSE(action.commit());
    };
    pair("Codice,Dal 1/3/2026");
    forgetOrigins(document);
    for (const char *list : {"Codice,Dal 1/3/2026", "Codice,Dal 1/4/2026", "Codice,Dal 1/5/2026",
                             "Codice,Dal", "Codice,Dal 1/6/2026"}) {
        EXPECT_EQ(exchange::lastOrder(document, columnsOf(list)), rowsOf(document, "Nome,Anni")) << list;
        EXPECT_EQ(exchange::isLastList(document, columnsOf(list)), Text(list) == "Codice,Dal 1/3/2026")
            << "a button asks about " << list;
        pair(list);
    }
}

TEST(Import, OtherSolutionsAndListsArePairedApart) {
    Importing solution;
    Document &document = solution.document();
    const std::vector<exchange::Column> list = columnsOf("Nome,Eta");
    std::vector<exchange::Column> fields = list;
    for (exchange::Column &field : fields)
        field.isField = true;
    const auto pair = [&](const std::vector<exchange::Column> &columns, const char *paired) {
        Action action;
        EXPECT_FALSE(exchange::writeImportOrder(document, rowsOf(document, paired), columns));
        EXPECT_FALSE(action.commit());
    };
    const auto paired = [&](const std::vector<exchange::Column> &columns, const char *fields) {
        return exchange::lastOrder(document, columns) == rowsOf(document, fields);
    };
    pair(list, "Nome,Anni");
    EXPECT_TRUE(paired(fields, "-,-"));
    pair(fields, "-Nome,Nascita");
    EXPECT_TRUE(paired(list, "Nome,Anni") && paired(fields, "-Nome,Nascita"));
    EXPECT_FALSE(exchange::isLastList(document, list)) << "what is stored of the last import is the other's";

    // What was paired before they were told apart holds for both, until either is paired anew.
    pair(list, "Nome,Anni");
    forgetOrigins(document);
    EXPECT_TRUE(paired(list, "Nome,Anni") && paired(fields, "Nome,Anni"));
    pair(list, "Nascita,Nome");
    EXPECT_TRUE(paired(list, "Nascita,Nome") && paired(fields, "Nome,Anni"));
}

TEST(Import, WhatAPasswordMayNotWriteStaysPairedForOthers) {
    Importing solution(std::string(People) + R"(
group Banco
  field Anni read only
  field Nascita read only
password capo full access
password banco edit create group Banco default
)");
    pairAsFormerVersion(solution.document(), "cliente,eta", "Nome,Anni");
    User user({[] { click(1); }});
    solution.import(solution.put("a.mer", "Cliente,Eta,Nascita\nVerdi,41,\n"));
    EXPECT_EQ(solution.shown(), "Verdi /");
    EXPECT_EQ(exchange::lastOrder(solution.document(), columnsOf("Cliente,Eta,Nascita")),
              rowsOf(solution.document(), "Nome,Anni,-"));
}

TEST(Import, AFirstRecordThatComesAgainIsNoNamesForAScript) {
    for (const bool replaces : {false, true}) {
        Importing solution(std::string(People) + "script Subito\n  import without dialog\n");
        Action action;
        ASSERT_FALSE(exchange::writeImportSettings(solution.document(), {.replaces = replaces}));
        ASSERT_FALSE(action.commit());
        pairAsFormerVersion(solution.document(), "rossi,,-", "Nome,Anni,-Nascita");
        const std::string list = solution.put("a.csv", "Rossi,31\nBianchi,21\n");
        const auto take = [&] {
            solution.answers.files = {list};
            solution.run("Subito");
            return solution.shown();
        };
        {
            User user({[replaces] { click(replaces ? 8 : 7); }, [] { click(1); }});
            EXPECT_EQ(take(), "Rossi 31/Bianchi 21/");
        }
        EXPECT_EQ(take(), "Rossi 31/Bianchi 21/") << "it was asked once";
    }
    // Words alone may be names: that is asked about once.
    Importing solution(std::string(People) + "script Subito\n  import without dialog\n");
    const std::string list = solution.put("a.csv", "n;m;Rossi\nn;m;Bianchi\n");
    const auto take = [&](bool asks, int answer) {
        solution.answers.files = {list};
        solution.answers.choices = {answer, 1}; // what it has lost is told
        std::vector<std::function<void()>> acts;
        if (asks) acts.push_back([] { click(1); });
        User user(acts);
        solution.run("Subito");
        return solution.shown();
    };
    constexpr int IsRecord = 2, Cancel = 3;
    EXPECT_EQ(take(true, Cancel), "Rossi 30/Bianchi 20/");
    for (const bool asks : {true, false, false})
        EXPECT_EQ(take(asks, IsRecord), "Rossi /Bianchi /");
}

TEST(Import, AYearCountsWhereAFieldIsCalledSo) {
    const char *years = "field Nome text\nfield Anni number\nfield Quota2026 number\nfield Quota2027 number\n"
                        "layout Scheda\n  body 100\n";
    const char *year = "field Nome text\nfield Quota2026 number\nlayout Scheda\n  body 100\n";
    const struct {
        const char *solution, *last, *paired, *now, *fields;
        bool isLast;
    } cases[] = {
        {years, "Nome,Quota2026", "Nome,Quota2026", "Nome,Quota2027", "Nome,Quota2027", false},
        {years, "Nome,Quota2026", "Nome,Quota2026", "NOME,Quota 2026", "Nome,Quota2026", true},
        {years, "Nome,Quota2028", "Nome,Anni", "Nome,Quota2029", "Nome,Anni", true},
        {year, "Nome,Quota2026", "Nome,Quota2026", "Nome,Quota2027", "Nome,-", false},
        {People, "Nome,Quota2026", "Nome,Anni", "Nome,Quota2027", "Nome,Anni", true},
    };
    for (const auto &[source, last, paired, now, fields, isLast] : cases) {
        SCOPED_TRACE(std::string(last) + " then " + now);
        Importing solution(source);
        Document &document = solution.document();
        Action action;
        ASSERT_FALSE(exchange::writeImportOrder(document, rowsOf(document, paired), columnsOf(last)));
        ASSERT_FALSE(action.commit());
        exchange::ImportOrder order =
            exchange::arranged(document, columnsOf(now), exchange::Arrangement::LastOrder, false);
        order.resize(2);
        EXPECT_EQ(order, rowsOf(document, fields));
        EXPECT_EQ(exchange::isLastList(document, columnsOf(now)), isLast);
    }
    Importing solution(years);
    pairAsFormerVersion(solution.document(), "nome,quota,-,-", "Nome,Quota2026,-Anni,-Quota2027");
    EXPECT_TRUE(exchange::isLastList(solution.document(), columnsOf("Nome,Quota2026")));
    EXPECT_FALSE(exchange::isLastList(solution.document(), columnsOf("Nome,Quota2027")));
}

// The first record may be the same each time, and is no names.
TEST(Import, ColumnsWithoutNamesKeepTheirPlacesWhenThereAreMore) {
    Importing solution;
    for (const auto &[list, fields] : {std::pair("41\t1/2/1980\n", "Anni/Nascita/Nome/"),
                                       std::pair("41\t1/2/1980\tVerdi\n", "Anni/Nascita//Nome/")}) {
        User user({[fields] {
            EXPECT_EQ(rows(4), fields);
            click(1);
        }});
        solution.import(solution.put("a.tab", list));
    }
}

TEST(Import, AShorterListBringsNothingBackThatWasLeftOut) {
    const struct {
        int radio; // adds or replaces
        const char *whole, *shorter;
    } cases[] = {{7, "Verdi /", "Neri /"}, {8, "Verdi 30/Bianchi 20/", "Neri 30/Bianchi 20/"}};
    for (const auto &[radio, shown, shownOfShorter] : cases) {
        Importing solution;
        const std::string whole = solution.put("a.mer", "Nome,Anni\nVerdi,41\n"),
                          shorter = solution.put("b.mer", "Nome\nNeri\n");
        const auto take = [&](const std::string &path, std::vector<std::function<void()>> acts = {}) {
            acts.push_back([radio = radio] { click(radio); });
            acts.push_back([] { click(1); });
            User user(acts);
            solution.import(path);
            return solution.shown();
        };
        EXPECT_EQ(take(whole, {press(Qt::Key_Home), press(Qt::Key_Down), press(Qt::Key_Space)}), shown);
        EXPECT_EQ(take(shorter), shownOfShorter);
        EXPECT_EQ(take(whole), shown);
    }
}

// A year alone is no name.
TEST(Import, AShorterListTakesNoColumnFromTheNextOne) {
    Importing solution(std::string(People) + "script Subito\n  import without dialog\n");
    const auto replace = [&](const char *list, std::vector<std::function<void()>> acts) {
        acts.push_back([] { click(8); });
        acts.push_back([] { click(1); });
        User user(acts);
        solution.import(solution.put("a.mer", list));
    };
    replace("Nome,2026\nVerdi,41\nNeri,42\n", {press(Qt::Key_Home), press(Qt::Key_Down), press(Qt::Key_Down),
                                               press(Qt::Key_Space), press(Qt::Key_Up, Qt::ControlModifier)});
    EXPECT_EQ(solution.shown(), "Verdi 41/Neri 42/");
    replace("Nome\nBruni\nRusso\n", {});
    solution.answers.files = {solution.put("a.mer", "Nome,2027\nVerdi,51\nNeri,52\n")};
    User user({[] { click(8); }, [] { click(1); }});
    solution.run("Subito");
    EXPECT_EQ(solution.shown(), "Verdi 51/Neri 52/");
}

int chosen() { // to add or to replace; 0: neither
    for (const int radio : {7, 8})
        if (qobject_cast<QRadioButton *>(item(radio))->isChecked()) return radio;
    return 0;
}

TEST(Import, ReplacesWhatIsFoundAndTellsWhatItCouldNot) {
    Importing solution(std::string(People) + "script Cambia\n  import a.csv replace\n");
    const std::string path = solution.put("a.csv", "trenta,Neri\n41,Verdi\n42,Bruni\n");
    solution.answers.choices = {2, 1}; // no names in the first line
    {
        // The fields come by name: Anni, Nascita, Nome, which has no value beside it and so no mark.
        User user({[] { click(8); }, press(Qt::Key_End), press(Qt::Key_Up, Qt::ControlModifier),
                   press(Qt::Key_Space), [] { click(1); }});
        solution.import(path);
    }
    EXPECT_EQ(solution.shown(), "Neri 30/Verdi 41/"); // the first age is no number
    EXPECT_TRUE(exchange::importSettings(solution.document()).replaces);

    // Weeks later Return neither does it again nor adds them; a script that replaces goes on so.
    {
        User user({[] {
                       EXPECT_EQ(chosen(), 0);
                       QTest::keyClick(front(), Qt::Key_Return);
                   },
                   [] { QTest::keyClick(item(7), Qt::Key_Space); },
                   [] {
                       EXPECT_TRUE(item(1)->isEnabled());
                       click(2);
                   }});
        solution.import(path);
        EXPECT_EQ(solution.shown(), "Neri 30/Verdi 41/");
    }
    User user({[] {
        EXPECT_EQ(chosen(), 8);
        click(2);
    }});
    solution.answers.files = {path};
    solution.run("Cambia");
}

TEST(Import, AsksBeforeAListInAnotherOrderMixesRecords) {
    Importing solution(
        "field Anni number\n  unique\nfield Nome text\nfield Padre text\nlayout Scheda\n  body 100\n"
        "    field Nome 10 10 200 18\ntable Nome | Anni | Padre\n  Rossi | 1 | Ugo\n  Bianchi | 2 | Ivo\n"
        "  Neri | |\n  Verdi | |\n");
    std::vector<std::function<void()>> byHand{press(Qt::Key_Home), press(Qt::Key_Space), // not "Anni"
                                              [] { click(8); }, [] { click(1); }};
    const auto import = [&](const std::string &lines, int answer) {
        solution.answers.asked = {};
        solution.answers.choices = {1, answer}; // the first line holds names
        User user(byHand);
        byHand = {[] { click(8); }, [] { click(1); }}; // the fields stay so
        solution.import(solution.put("a.csv", ("Anni,Nome\n" + lines + ",Neri\n,Verdi\n").c_str()));
        return solution.shown();
    };
    EXPECT_EQ(import("1,Rosso\n2,Bianchi\n", 2), "Rosso 1/Bianchi 2/Neri /Verdi /");
    EXPECT_EQ(solution.answers.asked, std::vector<int>({1525}));
    EXPECT_EQ(import("2,Bianco\n1,Rosso\n", 2), "Rosso 1/Bianchi 2/Neri /Verdi /");
    EXPECT_EQ(solution.answers.asked, std::vector<int>({1525, 3353}));
    EXPECT_EQ(import("2,Bianco\n1,Rosso\n", 1), "Bianco 1/Rosso 2/Neri /Verdi /");
}

TEST(Import, AsksWhetherNamesInTheFirstLineAreARecord) {
    constexpr int Names = 1525, Words = 1526, Add = 7, Replace = 8;
    const struct {
        int how;
        const char *name, *bytes;
        int answer; // 0: it is not asked
        const char *shown;
    } cases[] = {
        {Replace, "a.csv", "Anni,Nascita,Nome,Via\n30,,Neri,x\n41,,Verdi,y\n", 1, "Neri 30/Verdi 41/"},
        {Replace, "a.csv", "Nome,Anni\nNeri,30\nVerdi,41\n", 1, "Neri 30/Verdi 41/"},
        {Replace, "a.csv", "Anni,Nascita,Nome\n30,,Neri\n41,,Verdi\n", 2, "Nome 30/Neri 30/"},
        {Replace, "a.csv", "Anni,Nascita,Nome\n30,,Neri\n41,,Verdi\n", 3, "Rossi 30/Bianchi 20/"},
        {Replace, "a.csv", "Anni,Nascita,Nome\n", 1, "Rossi 30/Bianchi 20/"},
        {Replace, "a.csv", "Anni,% sconto,Nome\n30,,Neri\n", 1, "Neri 30/Bianchi 20/"},
        {Replace, "a.tab", "Anni\tNato il\tCliente\n31\t\tNeri\n", 1, "Rossi 31/Bianchi 20/"},
        {Replace, "a.csv", "Eta 2026;Nato il;Cliente;\n30;;Neri;\n", 1, "Neri 30/Bianchi 20/"},
        {Replace, "a.slk",
         "ID;P\nC;Y1;X1;K\"Età\"\nC;Y1;X2;K\"Nato\"\nC;Y1;X3;K\"Cliente\"\nC;Y2;X1;K30\nC;Y2;X3;"
         "K\"Neri\"\nE\n",
         1, "Neri 30/Bianchi 20/"},
        {Replace, "a.csv", ",,Verdi\n41,,Neri\n", 0, "Verdi /Neri 41/"},
        {Replace, "a.csv", "L. 30,,Verdi\nL. 41,,Neri\n", 0, "Verdi L. 30/Neri L. 41/"},
        {Replace, "a.csv", "ignota,,Verdi,A7\n41,,Neri,A8\n", 0, "Verdi 30/Neri 41/"},
        {Replace, "a.mer", "Anni,Nome\n,Anni\n41,Verdi\n", 0, "Anni /Verdi 41/"},
        {Add, "a.csv", "Nome;Eta\nNeri;30\n", 1, "Neri /"},
        {Add, "a.csv", "Nome;Anni\nNeri;30\n", 2, "Nome /Neri 30/"},
        {Add, "a.csv", "Nome;Anni\nNeri;30\n", 3, "Rossi 30/Bianchi 20/"},
        {Add, "a.csv", "trenta;ieri;Neri\n", 2, "Neri /"},
        {Add, "a.mer", "Nome,Anni\nNome,30\n", 0, "Nome 30/"},
    };
    for (const auto &[how, name, bytes, answer, shown] : cases) {
        SCOPED_TRACE(bytes);
        Importing solution;
        solution.answers.choices = {answer ? answer : 1};
        // Without names Anni, Nascita and Nome are offered in this order.
        User user({[how] { click(how); }, [] { click(1); }});
        solution.import(solution.put(name, bytes));
        const auto isAsked = [](int alert) { return alert == Names || alert == Words; };
        EXPECT_EQ(std::ranges::count_if(solution.answers.asked, isAsked), answer != 0);
        EXPECT_EQ(solution.shown(), shown);
    }
}

// Each month the same list with other prices, once by hand and then by a button.
TEST(Import, AScriptThatAsksNothingAddsOrReplacesAsItWasDoneLast) {
    const struct {
        const char *first;
        int answer; // whether it has names in its first line
        const char *second, *shown;
        bool asks = false, adds = false;
    } cases[] = {
        {"Eta 2026;Nato;Cliente\n31;;Rossi\n21;;Bianchi\n", 1,
         "Eta 2027;Nato;Cliente\n32;;Rossi\n22;;Bianchi\n", "Rossi 32/Bianchi 22/"},
        {"Eta;Nato;Cliente\n31;;Rossi\n21;;Bianchi\n", 1, "Eta;Nato;Socio\n32;;Rossi\n22;;Bianchi\n",
         "Rossi 31/Bianchi 21/", true},
        {"Nome;Anni\nRossi;31\nBianchi;21\n", 1, "Nome;Anni\nRossi;32\nBianchi;22\n", "Rossi 32/Bianchi 22/"},
        {"n;m;Rossi\nn;m;Bianchi\n", 2, "n;m;Rossi\nn;m;Verdi\n", "Rossi 30/Verdi 20/"}, // asked again
        {"Nome;Anni\nVerdi;41\n", 1, "Nome;Anni\nNeri;42\n", "Neri 42/", false, true},
        {"Nome;Via\nVerdi;x\nNeri;y\n", 1, "Nome;Via;Anni\nVerdi;x;42\nNeri;y;43\n", "Verdi 30/Neri 20/",
         true},
        // Not what is shown, but another supplier's.
        {"Nome;Anni\nVerdi;31\nNeri;21\n", 1, "Nome;Anni\nBruni;42\n", "Verdi 31/Neri 21/", true},
        {"n;m;Verdi\nn;m;Neri\n", 2, "n;m;Bruni\nn;m;Russo\nn;m;Costa\n", "Verdi 30/Neri 20/", true},
    };
    for (const auto &[first, answer, second, shown, asks, adds] : cases) {
        SCOPED_TRACE(second);
        Importing solution(std::string(People) + "script Subito\n  import without dialog\n");
        solution.answers.choices = {answer, answer, answer};
        {
            User user({[adds] { click(adds ? 7 : 8); }, [] { click(1); }});
            solution.import(solution.put("a.csv", first));
        }
        const std::string path = solution.put("a.csv", second);
        solution.answers.files = {path};
        std::vector<std::function<void()>> acts;
        if (asks) acts.push_back([] { click(2); });
        User user(acts);
        solution.run("Subito");
        EXPECT_EQ(solution.shown(), shown);
        EXPECT_EQ(solution.document().recordCount(), adds ? 4 : 2);
        EXPECT_TRUE(!asks || solution.importAtNight(path) == Fail::NothingToImport);
    }
}

// Nobody would see what it overwrites.
TEST(Import, AScriptFillsNoFieldThatWasMadeSince) {
    Importing solution(std::string(People) + "script Subito\n  import without dialog\n");
    Document &document = solution.document();
    const std::string list = solution.put("a.csv", "Nome;Nota\nVerdi;x\nNeri;y\n");
    {
        User user({[] { click(8); }, [] { click(1); }});
        solution.import(list);
    }
    upkeep::FieldEntry entry;
    entry.name = "Nota";
    entry.definition.storageKind = FieldDefinition::Data;
    entry.definition.dataType = TextType;
    ASSERT_TRUE(upkeep::changeFields(document, {{{}, entry}}));
    for (const char *note : {"", "x"}) { // once a person has looked on
        solution.answers.files = {list};
        solution.run("Subito");
        EXPECT_EQ(solution.shown(), "Verdi 30/Neri 20/");
        EXPECT_EQ(solution.value("Nota"), note);
        User user({[] { click(8); }, [] { click(1); }});
        solution.import(list);
    }
}

// Return alone would overwrite what is found, or double it.
TEST(Import, AScriptThatHasToAskBehindAReplaceChoosesOnlyWhatIsLeft) {
    for (const bool mayAdd : {true, false}) {
        Importing solution(std::string(People) + "script Subito\n  import without dialog\n" +
                           "password capo full access\npassword banco edit " + (mayAdd ? "create " : "") +
                           "default\n");
        Action action;
        ASSERT_FALSE(exchange::writeImportSettings(solution.document(), {.replaces = true}));
        ASSERT_FALSE(exchange::writeImportOrder(
            solution.document(), orderOf(solution.document(), {"Nome", "Anni"}), {{"Cliente"}, {"Eta"}}));
        ASSERT_FALSE(action.commit());
        solution.answers.files = {solution.put("a.mer", "Nome,Via\nVerdi,x\n")};
        User user({[mayAdd] {
            EXPECT_EQ(chosen(), mayAdd ? 0 : 8);
            EXPECT_EQ(item(1)->isEnabled(), !mayAdd);
            click(2);
        }});
        solution.run("Subito");
    }
}

// The first time there were none of one's own, and they came along.
TEST(Import, GlobalFieldsStayWhereACopyIsTakenAgain) {
    const struct {
        const char *name, *step, *left;
    } cases[] = {{"Copia.TB3", "import", "Rossi"},
                 {"a.mer", "import", "Bianchi"},
                 {"", "import Copia.TB3 fields Nome Anni Studio", "Bianchi"}};
    const std::string fields = "field Nome text\nfield Anni number\nfield Studio global text\n",
                      people = "table Nome | Anni\n  Verdi | 41\n";
    for (const auto &[name, step, left] : cases) {
        SCOPED_TRACE(std::string(name) + step);
        Importing solution(fields + "layout Scheda\n  body 100\nscript Importa\n  " + step +
                           "\nglobal values\n  Studio: Rossi\n" + people + "file Copia.TB3\n" + fields +
                           "global values\n  Studio: Bianchi\n" + people);
        Action action;
        ASSERT_FALSE(exchange::writeImportOrder(solution.document(),
                                                orderOf(solution.document(), {"Nome", "Anni", "Studio"}),
                                                {{"Nome"}, {"Anni"}, {"Studio"}}));
        ASSERT_FALSE(action.commit());
        const std::string list = solution.put("a.mer", "Nome,Anni,Studio\nVerdi,41,Bianchi\n");
        const QFileInfo beside(QString::fromStdString(solution.document().path()));
        solution.answers.files = {*name == 'a' ? list : beside.path().toStdString() + "/Copia.TB3"};
        User user({[] { click(1); }});
        solution.run("Importa");
        EXPECT_EQ(solution.document().recordCount(), 2);
        EXPECT_EQ(solution.value("Studio"), left);
    }
}

TEST(Import, OnlyCharactersThatWereChosenAreKept) {
    Importing solution;
    const char *sheet = "TABLE\n0,1\n\"\"\nVECTORS\n0,1\n\"\"\nTUPLES\n0,1\n\"\"\nDATA\n0,0\n\"\"\n-1,"
                        "0\nBOT\n1,0\n\"Citt\xE0\"\n-1,0\nEOD\n";
    const struct {
        const char *name, *content;
        bool chooses;
        int kept;
    } cases[] = {{"a.csv", "Citt\xE0,1\n", false, exchange::Utf8Set},
                 {"a.dif", sheet, true, exchange::Utf8Set},
                 {"b.csv", "Citt\x85,1\n", true, exchange::DosSet},
                 {"b.dif", sheet, false, exchange::DosSet}};
    for (const auto &each : cases) {
        int shown = -1;
        User user({[&] {
            auto *menu = qobject_cast<QComboBox *>(item(14));
            shown = menu->currentIndex();
            if (each.chooses) QTest::keyClick(menu, Qt::Key_Down);
            click(1);
        }});
        solution.import(solution.put(each.name, each.content));
        EXPECT_EQ(solution.failure.code, 0) << each.name;
        EXPECT_EQ(shown, exchange::WindowsSet) << each.name;
        EXPECT_EQ(exchange::importSettings(solution.document()).characterSet, each.kept) << each.name;
    }
}

TEST(Import, CancelledChangesNothing) {
    Importing solution;
    const std::string path = solution.put("a.csv", "x,1\n");
    {
        User user({[] { click(2); }});
        solution.import(path);
    }
    EXPECT_EQ(solution.failure.code, 1);
    EXPECT_EQ(solution.document().recordCount(), 2);
    EXPECT_FALSE(exchange::isLastList(solution.document(), {{}, {}}));
    solution.import(""); // no file chosen
    EXPECT_EQ(solution.failure.code, 1);
    solution.import(solution.document().path()); // itself
    EXPECT_EQ(solution.failure.code, 300);
}

// Somebody has seen in the dialog what is wrong.
TEST(Import, AListThatIsCorrectedMeanwhileComesInAsItIsThen) {
    const struct {
        const char *name, *list, *corrected, *shown;
        const char *again = ""; // the values that are shown, and have to be agreed to
        const char *fields = "";
    } cases[] = {
        {"a.mer", "Nome,Anni\nVerdi,41\n", "Nome,Anni\nVerdi,42\nNeri,43\n", "Verdi 42/Neri 43/"},
        {"a.mer", "Nome,Anni\nVerdi,41\n", "Anni,Nome\n42,Verdi\n", "Verdi 42/", "Anni/Nome//",
         "Anni/Nome/Nascita/"},
        {"a.mer", "Cliente\nVerdi\n", "Nome\nVerdi\n", "Verdi /", "Nome///", "Nome/Anni/Nascita/"},
        {"a.csv", "41,,Verdi\n43,,Neri\n", "41,,Verdi\n44,,Neri\n", "Verdi 41/Neri 44/"},
        {"a.csv", "41,,Verdi\n", "Verdi,,42\n", "42 /", "Verdi//42/", "Anni/Nascita/Nome/"},
    };
    for (const auto &[name, list, corrected, shown, again, fields] : cases) {
        SCOPED_TRACE(corrected);
        Importing solution;
        const std::string path = solution.put(name, list);
        std::vector<std::function<void()>> acts{[&, name = name, corrected = corrected] {
            solution.put(name, corrected);
            click(1);
        }};
        if (*again)
            acts.push_back([again = again, fields = fields] {
                EXPECT_EQ(rows(3), again);
                EXPECT_EQ(rows(4), fields);
                click(1);
            });
        User user(acts);
        solution.import(path);
        EXPECT_EQ(solution.shown(), shown);
    }
}

TEST(Import, EndsWhereItsFileCannotBeReadAnyMore) {
    Importing solution;
    const std::string path = solution.put("a.csv", "Citt\xE0,1\n");
    User user({[&] {
        QFile::remove(QString::fromStdString(path));
        QTest::keyClick(item(14), Qt::Key_Down); // other characters
    }});
    solution.import(path);
    EXPECT_EQ(solution.failure.code, 1);
    EXPECT_EQ(solution.answers.reports.size(), 1u);
    EXPECT_EQ(solution.document().recordCount(), 2);
}

TEST(Import, NeedsOneField) {
    Importing solution;
    {
        User user({press(Qt::Key_Home), press(Qt::Key_Space), press(Qt::Key_Down), press(Qt::Key_Space),
                   [] { click(1); }, press(Qt::Key_Down), press(Qt::Key_Space), // beside no column
                   [] { click(1); }, [] { click(2); }});
        solution.import(solution.put("a.csv", "x,1\n"));
    }
    ASSERT_EQ(solution.answers.reports.size(), 2u);
    EXPECT_EQ(solution.answers.reports[0].code, 409);
}

TEST(Import, ScriptsTakeTheirFileWithoutQuestions) {
    Importing solution(std::string(People) + R"(
script Importa
  import dati.tab without dialog
script Manca
  capture errors on
  import manca.tab without dialog
script Ricomincia
  perform find Anni >0
  loop
    exit loop if Stato (ConteggioRecord) = 0
    delete record without dialog
  import dati.tab without dialog
)");
    const std::string beside = solution.document().path().substr(0, solution.document().path().rfind('/'));
    QFile file(QString::fromStdString(beside + "/dati.tab"));
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("50\t1/1/2000\tGialli\n");
    file.close();
    solution.run("Importa");
    EXPECT_EQ(solution.shown(), "Gialli 50/");
    EXPECT_EQ(solution.answers.asked, std::vector<int>());
    solution.answers.stopAt = 0;
    solution.run("Importa");
    EXPECT_EQ(solution.answers.asked, std::vector<int>{1523}) << "who stops it is told how far it came";
    solution.answers.files = {beside + "/dati.tab"};
    solution.run("Manca"); // nothing is asked while errors are captured
    EXPECT_EQ(solution.answers.files.size(), 1u);
    EXPECT_EQ(solution.document().recordCount(), 3);
    solution.answers.stopAt = -1;
    solution.run("Ricomincia");
    EXPECT_EQ(solution.shown(), "Gialli 50/") << "the found set is empty by then";
}

// Whatever a person has chosen before.
TEST(Import, ScriptsAddByTheNamesOfColumns) {
    Importing solution(std::string(People) + R"(
script Importa
  import dati.mer without dialog
script Scelti
  import dati.csv fields Anni - Nome without dialog
)");
    const QString beside = QString::fromStdString(solution.document().path()).section('/', 0, -2);
    for (const auto &[name, bytes] :
         {std::pair("/dati.mer", "ANNI,Nome\n41,Verdi\n"), std::pair("/dati.csv", "7,x,Neri\n")}) {
        QFile file(beside + name);
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(bytes);
    }
    {
        using namespace exchange;
        Action action;
        ASSERT_FALSE(writeImportSettings(solution.document(), {.replaces = true}));
        ASSERT_FALSE(writeImportOrder(solution.document(),
                                      {{}, {findFieldByName(solution.document(), "Nome")->field, true}},
                                      {{}, {}}));
        ASSERT_FALSE(action.commit());
    }
    solution.run("Importa");
    EXPECT_EQ(solution.shown(), "Verdi 41/");
    solution.run("Scelti");
    EXPECT_EQ(solution.shown(), "Neri 7/");
    EXPECT_EQ(solution.document().recordCount(), 4);

    QFile strange(beside + "/dati.mer");
    ASSERT_TRUE(strange.open(QFile::WriteOnly));
    strange.write("Age,Name\n41,Verdi\n");
    strange.close();
    solution.run("Importa");
    EXPECT_EQ(solution.document().recordCount(), 4) << "no name is known here";
}

TEST(Import, AScriptNamesTheCharactersOfAnyType) {
    const std::pair<const char *, const char *> cases[] = {
        {"windows", "Citt\xE0"}, {"dos", "Citt\x85"}, {"dos", "Citt\xC3\xA0"}};
    for (const auto &[set, bytes] : cases) {
        Importing solution(std::string(People) + "script Prova\n  import dati.dif fields Nome characters " +
                           set + " without dialog\n");
        QFile file(QFileInfo(QString::fromStdString(solution.document().path())).path() + "/dati.dif");
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(QByteArray("TABLE\n0,1\n\"\"\nVECTORS\n0,1\n\"\"\nTUPLES\n0,1\n\"\"\nDATA\n0,0\n\"\"\n"
                              "-1,0\nBOT\n1,0\n\"") +
                   bytes + "\"\n-1,0\nEOD\n");
        file.close();
        solution.run("Prova");
        EXPECT_EQ(solution.shown(), "Citt\u00e0 /") << set << " " << bytes;
    }
}

// Two people have gone on in copies of one solution: both have made number 2, and one has renamed a field.
TEST(Import, TellsWhatACopyOfTheSolutionDoesNotFitIn) {
    class Listening : public Answers {
    public:
        Text told;
        int choose(int alert, const std::vector<Text> &texts) override {
            if (!texts.empty()) told += texts[0];
            return Answers::choose(alert, texts);
        }
    };
    const struct {
        const char *field, *records;
        bool replaces, tellsColumn, tellsNumber;
    } cases[] = {{"Quota", "2 | Neri | 80", false, true, true},
                 {"Importo", "3 | Neri | 80", false, false, false},
                 {"Importo", "3 | Neri | 80\n  3 | Bruni | 80", false, false, true},
                 {"Importo", "2 | Neri | 80", true, false, true},
                 {"Importo", "1 | Neri | 80", true, false, false}};
    for (const auto &[field, records, replaces, tellsColumn, tellsNumber] : cases) {
        SCOPED_TRACE(std::string(field) + " " + records + (replaces ? " replaces" : ""));
        Importing solution(
            std::string("field Numero number\n  unique\nfield Nome text\nfield Importo number\n") +
            "layout Scheda\n  body 100\n    field Nome 10 10 200 18\n" +
            "table Numero | Nome\n  1 | Rossi\n  2 | Bianchi\nfile Altri.TB3\n" +
            "field Numero number\nfield Nome text\nfield " + field + " number\ntable Numero | Nome | " +
            field + "\n  " + records + "\n");
        Listening answers;
        answers.files = {QFileInfo(QString::fromStdString(solution.document().path())).path().toStdString() +
                         "/Altri.TB3"};
        User user({[&] {
            if (replaces) click(8);
            click(1);
        }});
        CommandCall call = frontCall();
        EXPECT_FALSE(perform(Do::ImportRecords, call));
        const std::string told = toQString(answers.told).toStdString();
        EXPECT_EQ(told.find("Quota") != told.npos, tellsColumn) << told;
        EXPECT_EQ(told.find("Numero: ") != told.npos, tellsNumber) << told;
    }
}

TEST(Import, TellsOfRecordsThatTheOtherSolutionDidNotShow) {
    Importing solution(std::string(People) +
                       "file Altri.TB3\nfield Nome text\ntable Nome\n  Verdi\n  Neri\n");
    const QFileInfo beside(QString::fromStdString(solution.document().path()));
    const std::string others = beside.path().toStdString() + "/Altri.TB3";
    const auto take = [&](Failure (*choose)(Document &)) {
        const Answer<Document *> other = openDocument(others);
        Action action;
        ASSERT_FALSE(choose(**other));
        ASSERT_FALSE(action.commit());
        ASSERT_FALSE(closeDocument(**other));
        User user({[] { click(1); }});
        solution.import(others);
    };
    take([](Document &other) { return showFoundSet(other, {recordsOf(other, AllRecords)[0]}); });
    EXPECT_EQ(solution.shown(), "Verdi /");
    EXPECT_EQ(solution.answers.asked, std::vector<int>{1523});
    take(showOmitted);
    EXPECT_EQ(solution.shown(), "Neri /") << "as the report says";
    take(showAllRecords);
    EXPECT_EQ(solution.answers.asked.size(), 2u) << "all came in";
}

// Nobody asks whether the script is to go on, and what follows is meant for the records that came in.
TEST(Import, CancelledInAScriptThatGoesOnLeavesNothingToChange) {
    for (const std::string before : {"allow stop on", "allow stop off", "capture errors on"})
        for (const bool replacedLast : {false, true}) {
            SCOPED_TRACE(before + (replacedLast ? " behind a replace" : ""));
            Importing solution(std::string(People) + "script Prova\n  " + before + "\n  import\n");
            Action action;
            ASSERT_FALSE(exchange::writeImportSettings(solution.document(), {.replaces = replacedLast}));
            ASSERT_FALSE(action.commit());
            solution.run("Prova");
            const bool isAsked = before == "allow stop on";
            EXPECT_EQ(solution.answers.asked.size(), size_t(isAsked));
            EXPECT_EQ(solution.shown(), isAsked ? "Rossi 30/Bianchi 20/" : "");
        }
}

// As an import by hand does, or by the number alone while errors are captured.
TEST(Import, ScriptsHearWhatWasLeftOut) {
    constexpr int Told = 1523, OtherTypes = 3351, Cancelled = 1514;
    constexpr char Names[] = "import a.csv replace fields Nome", Pictures[] = "import a.csv fields Foto Nome";
    const std::string found = std::string("perform find Nome Bianchi\n  ") + Names,
                      unstoppable = std::string("allow stop off\n  ") + Pictures;
    const struct {
        std::string steps;
        const char *rows, *left; // records
        int error = 0;
        std::vector<int> asked = {}, choices = {};
        const char *captured = left;
    } cases[] = {
        {Names, "Verdi\nNeri\n", "Verdi 30/Neri 20/"},
        {Names, "Verdi\n", "Verdi 30/Bianchi 20/", 3903, {Told}},
        {Names, "Verdi\nNeri\nBruni\n", "Verdi 30/Neri 20/", 3902, {Told}},
        {found, "Verdi\nNeri\n", "Verdi 20/", 3902, {Told}},
        {"import a.csv fields Nome Anni", "Verdi,x\n", "Verdi /", 502, {Told}},
        {Pictures, "x,Verdi\n", "Verdi /", OtherTypes, {OtherTypes}},
        {"import Altri.TB3 fields Foto Nome", "", "Verdi /", OtherTypes, {OtherTypes}},
        // Who cancels is asked about the script; where he is not, it finds no records to change.
        {Pictures, "x,Verdi\n", "Rossi 30/Bianchi 20/", 1, {OtherTypes, Cancelled}, {2, 1}, "Verdi /"},
        {unstoppable, "x,Verdi\n", "", 1, {OtherTypes}, {2}, "Verdi /"},
    };
    for (const auto &each : cases) {
        for (const bool captured : {false, true}) {
            SCOPED_TRACE((captured ? "captured: " : "") + each.steps + "\n" + each.rows);
            Importing solution(std::string(People) + "field Foto container\nfield Errore global text\n" +
                               "script Prova\n  capture errors " + (captured ? "on\n  " : "off\n  ") +
                               each.steps + " without dialog\n  set Errore = Stato (UltimoErrore)\n" +
                               "file Altri.TB3\nfield A text\nfield B text\ntable A | B\n  x | Verdi\n");
            QFile file(QFileInfo(QString::fromStdString(solution.document().path())).path() + "/a.csv");
            ASSERT_TRUE(file.open(QFile::WriteOnly));
            file.write(each.rows);
            file.close();
            solution.answers.choices = each.choices;
            solution.run("Prova");
            EXPECT_EQ(solution.answers.asked, captured ? std::vector<int>() : each.asked);
            EXPECT_EQ(solution.shown(), captured ? each.captured : each.left);
            const int error = captured && each.error == 1 ? OtherTypes : each.error;
            EXPECT_EQ(solution.value("Errore"), std::to_string(error));
        }
    }
}

} // namespace
} // namespace transfer
