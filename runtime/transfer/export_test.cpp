#include "runtime/dialogs/user_test.h"
#include "runtime/exchange/export.h"
#include "runtime/records/sorting.h"
#include "runtime/scripts/test_solution.h"
#include "runtime/transfer/transfer.h"

#include <QComboBox>
#include <QFile>
#include <QTableView>

namespace transfer {
namespace {

using dialogs::click;
using dialogs::front;
using dialogs::item;
using dialogs::User;

constexpr char Sales[] = R"(
field Zona text
field Importo number
field Foto container
field Totale summary total Importo
layout Scheda
  body 100
    field Zona 10 10 200 18
    field Importo 10 40 200 18 decimals 2
table Zona | Importo
  sud | 1
  nord | 2,5
  nord | 4
script Esporta
  go to record first
script Tutto
  export tutto.csv without dialog
script Altrove
  export Uscita/tutto.csv without dialog
  save copy Copie/Altro.TB3
  export Altro type csv without dialog
script Gruppi
  sort by Zona
  go to record last
  new record
  set Zona = "nord"
  export gruppi.csv fields Zona Totale per Zona without dialog
)";

Step stepOf(Step::Code code, uint32_t options, const Text &name = {}, const Bytes &file = {}) {
    return {code, options, name, {}, file};
}

class Exporting : public scripts::Solution {
public:
    Exporting() : Solution(Sales) {
        addExportCommands();
        addCopyCommands();
        window().recordsChanged();
    }
    std::string path(const char *name) const { return m_files.filePath(name).toStdString(); }
    std::string content(const char *name) const {
        QFile file(m_files.filePath(name));
        return file.open(QFile::ReadOnly) ? file.readAll().replace("\r\n", "\n").toStdString() : "no file";
    }
    int exportTo(const char *name) {
        answers.files = {path(name)};
        CommandCall call = frontCall();
        return perform(Do::ExportRecords, call).code;
    }
    CatalogKey field(const char *name) { return *findFieldByName(document(), name); }
    void sortByArea() {
        SortField byArea;
        byArea.field = field("Zona");
        EXPECT_FALSE(sortRecords(document(), {byArea}));
        window().recordsChanged();
    }
    void store(const exchange::ExportPlan &plan, const exchange::ExportSettings &settings = {}) {
        Action action;
        EXPECT_FALSE(writeExportOrder(document(), plan));
        EXPECT_FALSE(writeExportSettings(document(), settings));
        EXPECT_FALSE(action.commit());
    }
    // A step of its own in the script "Esporta".
    int runStep(const Step &step) {
        Action action;
        Script script = *loadScript(document(), scriptByName(document(), "Esporta"));
        script.steps = {step};
        EXPECT_FALSE(saveScript(document(), script));
        EXPECT_FALSE(action.commit());
        run("Esporta");
        return answers.reports.empty() ? 0 : answers.reports.back().code;
    }
    Bytes fileNamed(const char *name) {
        Action action;
        const Bytes key = *addFileReference(document(), path(name));
        EXPECT_FALSE(action.commit());
        return key;
    }

private:
    QTemporaryDir m_files;
};

void choose(int list, int row) {
    auto *table = qobject_cast<QTableView *>(item(list));
    if (!table) table = item(list)->findChild<QTableView *>();
    const QRect cell = table->visualRect(table->model()->index(row, 0)); // its mark, where there is one
    QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, cell.center());
}

void shoot(const char *name) {
    if (const QByteArray folder = qgetenv("SHOTS"); !folder.isEmpty())
        front()->grab().save(folder + "/" + name + ".png");
}

TEST(Export, ABackupBehindACopyWithoutRecordsHasThem) {
    Exporting solution;
    const Step clone = stepOf(Step::SaveCopy, Step::HasFile, Text(1, '\2'), solution.fileNamed("Vuoto.TB3"));
    EXPECT_EQ(solution.runStep(clone), 0);
    solution.answers.files = {solution.path("Copia.TB3")};
    CommandCall call = frontCall();
    EXPECT_EQ(perform(Do::SaveCopy, call).code, 0);
    for (const auto &[name, records] : {std::pair("Vuoto.TB3", 0), std::pair("Copia.TB3", 3)})
        EXPECT_EQ((*openDocument(solution.path(name)))->recordCount(), records) << name;
}

// A text that is called so opens nowhere.
TEST(Export, ASpreadsheetsNameIsAskedForAgain) {
    Exporting solution;
    EXPECT_EQ(solution.exportTo("clienti.xlsx"), Fail::Stopped);
    ASSERT_EQ(solution.answers.reports.size(), 1u);
    EXPECT_EQ(solution.answers.reports[0].about, "clienti.xlsx");
    EXPECT_EQ(solution.content("clienti.xlsx"), "no file");
}

TEST(Export, TheOrderIsChosenAndRemembered) {
    Exporting solution;
    {
        User user({[] { choose(5, 1); },                // Importo
                   [] { click(7); }, [] { click(10); }, // all others but the picture
                   [] {
                       shoot("export");
                       EXPECT_TRUE(item(4)->isEnabled());
                       click(4); // as on the layout
                   },
                   [] { click(1); }});
        EXPECT_EQ(solution.exportTo("a.txt"), 0);
    }
    EXPECT_EQ(solution.content("a.txt"), "1,00\tsud\t7,5\n2,50\tnord\t7,5\n4,00\tnord\t7,5\n");
    const exchange::ExportPlan order = exchange::exportOrder(solution.document());
    ASSERT_EQ(order.fields.size(), 3u);
    EXPECT_EQ(order.fields[0].field, solution.field("Importo"));
    EXPECT_TRUE(exchange::exportSettings(solution.document()).formatted);

    {
        User user({[] { click(1); }});
        EXPECT_EQ(solution.exportTo("a.csv"), 0);
    }
    EXPECT_EQ(solution.content("a.csv").substr(0, 6), "\"1,00\"") << "its name says commas";

    // Cancelled: neither the file nor the order changes.
    User user({[] { choose(6, 0); }, [] { click(7); }, [] { click(7); }, [] { click(7); },
               [] {
                   EXPECT_EQ(dialogs::front()->focusWidget(), item(5)) << "another Enter would add all";
                   click(10);
               },
               [] { click(12); }, [] { click(2); }});
    EXPECT_EQ(solution.exportTo("a.txt"), 1);
    EXPECT_EQ(exchange::exportOrder(solution.document()), order);
    EXPECT_NE(solution.content("a.txt"), "");
}

TEST(Export, EachTypeHasItsCharacters) {
    Exporting solution;
    solution.store({{{solution.field("Zona")}}, {}}, {.characterSet = exchange::WindowsSet});
    const auto settings = [&] { return exchange::exportSettings(solution.document()); };
    const struct {
        const char *name;
        exchange::CharacterSet characters;
    } cases[] = {{"a.dif", exchange::WindowsSet},   {"a.dbf", exchange::DosSet},
                 {"a.wk1", exchange::WorksheetSet}, {"b.wk1", exchange::WorksheetSet},
                 {"a.csv", exchange::WindowsSet},   {"a.tab", exchange::WindowsSet}};
    for (const auto &[name, characters] : cases) {
        User user({[] { click(1); }});
        EXPECT_EQ(solution.exportTo(name), 0) << name;
        EXPECT_EQ(settings().characterSet, characters) << name;
    }
}

TEST(Export, GroupsComeFromTheSortOrder) {
    Exporting solution;
    solution.sortByArea();
    solution.store({{{solution.field("Zona")}, {solution.field("Totale")}}, {}});
    User user({[] { click(8); },
               [] {
                   shoot("groups");
                   QTest::keyClick(QApplication::focusWidget(), Qt::Key_Space);
                   click(1);
               },
               [] {
                   shoot("grouped");
                   click(1);
               }});
    EXPECT_EQ(solution.exportTo("a.txt"), 0);
    EXPECT_EQ(solution.content("a.txt"), "nord\t7,5\t6,5\nsud\t\t1\n");
}

TEST(Export, ASummaryAddedBehindItsGroupsHasThem) {
    Exporting solution;
    solution.sortByArea();
    solution.store({{{solution.field("Zona")}}, {}});
    User user({[] { click(8); },
               [] {
                   QTest::keyClick(QApplication::focusWidget(), Qt::Key_Space);
                   click(1);
               },
               [] { choose(5, 3); }, [] { click(7); }, [] { click(1); }});
    EXPECT_EQ(solution.exportTo("a.txt"), 0);
    EXPECT_EQ(solution.content("a.txt"), "nord\t7,5\t6,5\nsud\t\t1\n");
}

TEST(Export, ScriptsNameFileAndType) {
    Exporting solution;
    solution.store({{{solution.field("Zona")}}, {}});
    const uint32_t silently = Step::HasFile | Step::WithoutDialog;
    const Step exports = stepOf(Step::ExportRecords, silently, "COMS", solution.fileNamed("a.csv"));
    EXPECT_EQ(solution.runStep(exports), 0);
    EXPECT_EQ(solution.content("a.csv"), "\"sud\"\n\"nord\"\n\"nord\"\n");

    EXPECT_EQ(solution.runStep(stepOf(Step::ExportRecords, silently, {}, solution.fileNamed("b.csv"))), 0);
    EXPECT_EQ(solution.content("b.csv"), "\"sud\"\n\"nord\"\n\"nord\"\n") << "its name tells the type";

    const Step copies = stepOf(Step::SaveCopy, silently, Text(1, '\2'), solution.fileNamed("Clone.TB3"));
    EXPECT_EQ(solution.runStep(copies), 0);
    const Answer<Document *> clone = openDocument(solution.path("Clone.TB3"));
    ASSERT_TRUE(clone);
    EXPECT_EQ((*clone)->recordCount(), 0);

    const Bytes nowhere = solution.fileNamed("gone/a.csv");
    for (const Step::Code code : {Step::ExportRecords, Step::SaveCopy})
        EXPECT_EQ(solution.runStep(stepOf(code, silently, "COMS", nowhere)), Fail::NoFile);
    {
        Action action;
        ASSERT_FALSE(showFoundSet(solution.document(), {}));
        ASSERT_FALSE(action.commit());
    }
    solution.window().recordsChanged();
    EXPECT_EQ(solution.runStep(exports), Fail::NothingFound);
    EXPECT_EQ(solution.content("a.csv"), "\"sud\"\n\"nord\"\n\"nord\"\n");
}

TEST(Export, ScriptsWriteWhereTheyName) {
    Exporting solution;
    const QDir beside(QString::fromStdString(solution.document().path()).section('/', 0, -2));
    ASSERT_TRUE(beside.mkdir("Uscita") && beside.mkdir("Copie"));
    ASSERT_TRUE(QFile(beside.filePath("tutto.csv")).open(QFile::WriteOnly));
    ASSERT_TRUE(QFile(beside.filePath("Altro.TB3")).open(QFile::WriteOnly));
    solution.run("Altrove");
    EXPECT_TRUE(beside.exists("Uscita/tutto.csv"));
    EXPECT_TRUE(beside.exists("Copie/Altro.TB3"));
    EXPECT_TRUE(beside.exists("Altro"));
    for (const char *other : {"tutto.csv", "Altro.TB3"})
        EXPECT_EQ(QFileInfo(beside, other).size(), 0) << other << " stays";
}

// In a new solution, after an export by hand, and in a file that cannot be written.
TEST(Export, ScriptsBringTheirOwnOrder) {
    Exporting solution;
    const QString beside = QString::fromStdString(solution.document().path()).section('/', 0, -2);
    const auto content = [&](const char *name) {
        QFile file(beside + '/' + name);
        return file.open(QFile::ReadOnly) ? file.readAll().replace("\r\n", "\n").toStdString() : "no file";
    };
    const std::string all = "\"sud\",\"1\",\"7.5\"\n\"nord\",\"2.5\",\"7.5\"\n\"nord\",\"4\",\"7.5\"\n";
    solution.run("Tutto");
    EXPECT_EQ(content("tutto.csv"), all);
    solution.store({{{solution.field("Zona")}}, {}}, {.formatted = true, .type = "SYLK"});
    solution.run("Tutto");
    EXPECT_EQ(content("tutto.csv"), all);
    solution.run("Gruppi");
    EXPECT_EQ(content("gruppi.csv"), "\"nord\",\"6.5\"\n\"sud\",\"1\"\n") << "the new one is in its group";

    solution.store({{{solution.field("Zona")}}, {}}, {.formatted = true, .type = "SYLK"});
    const std::string path = solution.document().path();
    ASSERT_FALSE(closeDocument(solution.document()));
    Document &document = **openDocument(path, {.readOnly = true});
    scripts::present(document);
    QFile::remove(beside + "/tutto.csv");
    ASSERT_FALSE(scripts::startScript(document, scriptByName(document, "Tutto")));
    scripts::runToEnd();
    EXPECT_EQ(
        content("tutto.csv"),
        "\"nord\",\"2.5\",\"7.5\"\n\"nord\",\"4\",\"7.5\"\n\"nord\",\"\",\"7.5\"\n\"sud\",\"1\",\"7.5\"\n");
}

} // namespace
} // namespace transfer
