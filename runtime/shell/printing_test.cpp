// Paper as people and scripts get it. Which part stands on which page is tested in runtime/pages.
#include "platform/engine/engine.h"
#include "platform/printers/queue_test.h"
#include "platform/toolbox/clipboard.h"
#include "runtime/pages/output.h"
#include "runtime/pages/setup.h"
#include "runtime/printing/printing.h"
#include "runtime/scripts/scripts.h"
#include "runtime/shell/program_test.h"

#include <QComboBox>
#include <QFile>

using namespace shell;
using dialogs::User;

namespace {

constexpr const char *People = R"(
paper A4 margins 36 36 36 36
field Nome text
layout Scheda
  body 400
    field Nome 10 10 200 18
layout Elenco list
  body 200
    field Nome 10 10 200 18
table Nome
  Anna
  Bruno
  Carla
  Dino
  Elsa
script Stampa
  print A5 landscape current record without dialog
)";

int pagesIn(const QString &pdf) {
    QFile file(pdf);
    return file.open(QIODevice::ReadOnly) ? int(file.readAll().count("/Type /Page\n")) : -1;
}

void run(Program &program, const char *script) {
    ASSERT_FALSE(scripts::startScript(program.document(), scriptByName(program.document(), script)));
    scripts::runToEnd();
}

TEST(Printing, OnlyThePrintDialogReplacesAPersonsFile) {
    std::optional<printers::TestQueue> queue(std::in_place);
    Program program((std::string(People) + R"(
script Spedisce
  printer current record to file without dialog
  print without dialog
script Esce
  print without dialog
script Chiede
  printer A4 landscape without dialog
  print
  print without dialog
script Aspetta
  go to layout Tasti
  printer to file without dialog
  pause
layout Tasti
  body 100
    button "Al suo posto" 10 10 100 20
      perform Esce replacing paused
)")
                        .c_str());
    QTemporaryDir folder;
    const QString path = folder.filePath("carta.pdf"),
                  own = QFileInfo(program.path().c_str()).path() + "/Prova.pdf";
    struct : Answers {
        QString proposed;
        bool file(FileRequest &request) override {
            proposed = request.path;
            return Answers::file(request);
        }
    } answers;
    answers.files = {path.toStdString(), path.toStdString()};
    const auto choosePdf = [] {
        EXPECT_TRUE(dialogs::item(6)->property("checked").toBool()) << "all pages";
        auto *printers = qobject_cast<QComboBox *>(dialogs::item(3));
        printers->setCurrentIndex(printers->count() - 1);
        dialogs::click(1);
    };
    {
        User user({choosePdf});
        program.choose(2, 4);
    }
    EXPECT_EQ(pagesIn(path), 5);
    EXPECT_NE(answers.proposed, own) << "scripts would replace it";
    QFile::remove(path);
    program.choose(2, 10);
    run(program, "Esce");
    EXPECT_EQ(queue->jobs(), 2) << "without a dialog it goes to the printer";

    run(program, "Spedisce");
    EXPECT_EQ(pagesIn(own), 1) << "a script finds its file beside the solution";
    QFile::remove(own);
    run(program, "Esce");
    EXPECT_EQ(queue->jobs(), 3) << "the script before has said so for itself alone";
    run(program, "Aspetta");
    program.clickAt({50, 20});
    scripts::runToEnd();
    EXPECT_EQ(queue->jobs(), 4) << "so has one that was given up";
    {
        User user({choosePdf});
        run(program, "Chiede");
    }
    EXPECT_TRUE(QFile::remove(path));
    EXPECT_EQ(queue->jobs(), 5) << "a person's choice is for what was asked about";
    queue.reset();
    cupsSetServer(qPrintable(folder.filePath("nessuno")));
    EXPECT_TRUE(answers.reports.empty());
    program.choose(2, 10);
    cupsSetServer(nullptr);
    ASSERT_EQ(answers.reports.size(), 1u);
    EXPECT_EQ(answers.reports[0].code, Fail::PrinterMissing);
    EXPECT_FALSE(QFile::exists(path));
    EXPECT_FALSE(QFile::exists(own));
}

TEST(Printing, TheUsualPrinterIsTheOneThatAPersonChose) {
    const printers::TestQueue queue;
    Program program((std::string(People) +
                     "script Etichette\n  printer on Etichette without dialog\n  print without dialog\n")
                        .c_str());
    pages::setUsualPrinter(queue.Name);
    run(program, "Etichette");
    EXPECT_EQ(queue.last("job-printer-uri").substr(queue.last("job-printer-uri").rfind('/') + 1),
              queue.Other);
    EXPECT_EQ(pages::usualPrinter(), queue.Name);
    const struct {
        int command, item; // of the File menu; the dialog's printers
        const char *next;  // the usual one after another one was chosen
    } Dialogs[] = {{4, 3, queue.Name}, {3, 11, queue.Other}};
    for (const auto &[command, item, next] : Dialogs) {
        const auto confirm = [&](const char *offered, const char *chosen) {
            User user({[&, item = item] {
                auto *printers = qobject_cast<QComboBox *>(dialogs::item(item));
                EXPECT_EQ(printers->currentText(), offered);
                printers->setCurrentText(chosen);
                dialogs::click(1);
            }});
            program.choose(2, command);
        };
        confirm(queue.Other, queue.Other);
        EXPECT_EQ(pages::usualPrinter(), queue.Name) << "it was the file's";
        EXPECT_EQ(pages::setupOf(program.document()).printer, queue.Other);
        confirm(queue.Other, queue.Name);
        pages::setSetup(program.document(), {});
        confirm(queue.Name, queue.Other);
        EXPECT_EQ(pages::usualPrinter(), next) << "a job's printer is for that job";
        EXPECT_EQ(pages::setupOf(program.document()).printer, "");
        run(program, "Etichette");
    }
}

TEST(Printing, InPreviewTheCurrentRecordIsTheOneOnThePage) {
    const printers::TestQueue queue;
    Program program(
        (std::string(People) + "script Esce\n  print without dialog\nscript Chiede\n  print\n").c_str());
    pages::setUsualPrinter(queue.Name);
    pages::Setup setup = pages::setupOf(program.document());
    setup.print.printKind = pages::CurrentRecord;
    setup.updatesLinks = true;
    ASSERT_FALSE(pages::setSetup(program.document(), setup));
    int printed = 0;
    printing::beforePrinting([&](DocumentWindow &window, const Bytes &record) {
        RecordCursor cursor = window.cursor();
        printed = cursor.goTo(record) ? cursor.number() : 0;
    });
    program.window().goToRecord(2);
    ASSERT_TRUE(program.window().setMode(windows::Preview));
    const auto expectPrinted = [&](int record, const char *why) {
        printed = 0;
        program.choose(2, 10);
        EXPECT_EQ(printed, record) << why;
        EXPECT_EQ(program.window().cursor().number(), 2) << why;
    };
    expectPrinted(2, "nobody has turned a page");
    ASSERT_TRUE(program.window().goToPage(4));
    expectPrinted(4, "its page");
    run(program, "Esce");
    EXPECT_EQ(printed, 2) << "a script prints the record that it works on";
    {
        User user({[] { dialogs::click(1); }});
        run(program, "Chiede");
    }
    EXPECT_EQ(printed, 4) << "unless the person is asked";
    const std::vector<LayoutName> names = layoutNames(program.document());
    ASSERT_TRUE(program.window().goToLayout(names[1].key));
    expectPrinted(2, "a page of several");
    ASSERT_TRUE(program.window().setMode(windows::Browse));
    expectPrinted(2, "no page");
}

// "Bonifico" stands there once. Nothing moves where the order does not show, or under a script that goes from
// record to record.
TEST(Printing, BringsRecordsThatCameSinceTheSortToTheirGroups) {
    const printers::TestQueue queue;
    Program program(R"(
field Modo text
field Importo number
field Totale summary total Importo
layout Modi list
  body 20
    field Modo 10 1 100 18
  trailing summary by Modo 20
    field Totale 10 1 100 18
layout Elenco list
  body 20
    field Modo 10 1 100 18
table Modo | Importo
  Bonifico | 1
  Contanti | 2
script Prepara
  sort by Modo
  go to record last
  new record
  set Modo = "Bonifico"
  set Importo = 4
  go to field
script Anteprima
  preview
script Uno
  print current record without dialog
script Tutti
  print found records without dialog
script Elenco
  go to layout Elenco
  preview
script Ognuno
  loop
    preview
    exit loop if 1 = 1
)");
    pages::setUsualPrinter(queue.Name);
    const struct {
        const char *script;
        int place; // of the new record, which stays the current one
    } cases[] = {{"Uno", 3}, {"Elenco", 3}, {"Ognuno", 3}, {"Anteprima", 2}, {"Tutti", 2}};
    for (const auto &[script, place] : cases) {
        SCOPED_TRACE(script);
        ASSERT_TRUE(program.window().goToLayout(layoutNames(program.document())[0].key));
        run(program, "Prepara");
        run(program, script);
        EXPECT_EQ(program.window().cursor().number(), place);
        EXPECT_EQ(program.value("Importo"), "4");
        EXPECT_EQ(sortState(program.document()), place == 2 ? SortState::Sorted : SortState::Changed);
        ASSERT_TRUE(program.window().setMode(windows::Browse));
        Action action;
        ASSERT_FALSE(deleteRecord(program.window().cursor()));
        ASSERT_FALSE(action.commit());
    }
    run(program, "Prepara");
    run(program, "Elenco");
    EXPECT_EQ(sortState(program.document()), SortState::Changed);
    program.shell().frame().findChild<QComboBox *>("item0")->activated(0);
    EXPECT_EQ(sortState(program.document()), SortState::Sorted) << "a layout with groups, chosen in preview";
    ASSERT_TRUE(program.window().setMode(windows::Browse));
    {
        Action action;
        ASSERT_FALSE(deleteRecord(program.window().cursor()));
        ASSERT_FALSE(action.commit());
    }
    ASSERT_TRUE(program.window().goToLayout(layoutNames(program.document())[0].key));
    run(program, "Prepara");
    Answers answers;
    answers.stopAt = 0;
    program.choose(Do::PreviewMode.menu, Do::PreviewMode.item);
    EXPECT_EQ(program.window().mode(), Preview);
    EXPECT_EQ(sortState(program.document()), SortState::Changed) << "nobody waited for the order";
}

TEST(Printing, FromOutsideClosesOnlyWhatWasNotOpen) {
    const printers::TestQueue queue;
    Program program(People);
    pages::setUsualPrinter(queue.Name);
    const QString path = QString::fromStdString(program.path()), link = path + " collegata.TB3",
                  other = path + " altra.TB3";
    ASSERT_TRUE(QFile::link(path, link));
    ASSERT_EQ(
        maker::make("field Numero number\nrelationship Righe\n  file Righe.TB3\n  match Numero = Fattura\n"
                    "layout Fattura\n  body 40\n    field Righe::Fattura 1 1 90 14\n"
                    "record\n  Numero: 1\nfile Righe.TB3\nfield Fattura number\nrecord\n  Fattura: 1\n",
                    other.toStdString()),
        "");
    const std::vector<Document *> open = openDocuments();
    User user({[] { dialogs::click(1); }, [] { dialogs::click(1); }});
    program.shell().open({"/p", link, other});
    EXPECT_EQ(queue.jobs(), 2);
    EXPECT_EQ(openDocuments(), open);
}

TEST(Printing, AClickOnTheFirstPageLeadsIntoItsField) {
    const printers::TestQueue queue;
    Program program(People);
    User user({[] { dialogs::click(7); },
               [] {
                   QTest::keyClicks(QApplication::focusWidget(), "2");
                   QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
                   QTest::keyClicks(QApplication::focusWidget(), "4");
                   dialogs::click(1);
               }});
    program.choose(2, 4);
    EXPECT_EQ(queue.last().count("/Type /Page\n"), 3);
}

std::string offered() { // by the print dialog
    const auto chosen = [](int item) {
        return qobject_cast<QComboBox *>(dialogs::item(item))->currentText().toStdString();
    };
    return chosen(3) + ", " + chosen(4) + ", " + dialogs::item(10)->property("text").toString().toStdString();
}

TEST(Printing, WhatAStepNamesOrAPersonChoosesInAPauseIsForThatJob) {
    const printers::TestQueue queue;
    Program program(R"(
field Nome text
layout Scheda
  body 700
    field Nome 10 10 200 18
table Nome
  Anna
  Bruno
script Etichetta
  print on Etichette current record copies 3 without dialog
  print without dialog
script Spedisce
  print current record to file without dialog
  print without dialog
script Chiede
  print on Etichette current record copies 3
script Tutti
  print found records
script Altrove
  print on Ufficio found records
script Aspetta
  pause
  print without dialog
paper A4 scale 73 margins 20 20 20 20
)");
    Answers answers;
    pages::setUsualPrinter(queue.Name);
    const auto expectUsual = [&](int jobs, const char *when) {
        const std::string printer = queue.last("job-printer-uri");
        EXPECT_EQ(queue.jobs(), jobs) << when;
        EXPECT_TRUE(printer.ends_with(queue.Name)) << when << ": " << printer;
        EXPECT_EQ(queue.last().count("/Type /Page\n"), 2) << when;
        EXPECT_EQ(queue.last("copies"), "1") << when;
        EXPECT_EQ(pages::setupOf(program.document()).print.scale, 73) << when;
        User user({[&] {
            EXPECT_EQ(offered(), "Prova, I record trovati, 1") << when;
            dialogs::click(2);
        }});
        program.choose(2, 4);
    };
    run(program, "Etichetta");
    expectUsual(2, "a step without a dialog");
    run(program, "Spedisce");
    expectUsual(3, "a step that makes a file");
    for (const int answer : {2, 1}) {
        User user({[&] {
            EXPECT_EQ(offered(), "Etichette, Il record corrente, 3");
            dialogs::click(answer);
        }});
        run(program, "Chiede");
    }
    EXPECT_EQ(queue.jobs(), 4);
    program.choose(2, 10);
    expectUsual(5, "a step with its dialog");
    run(program, "Aspetta");
    {
        User user({[&] {
            qobject_cast<QComboBox *>(dialogs::item(3))->setCurrentText(queue.Other);
            qobject_cast<QComboBox *>(dialogs::item(4))->setCurrentIndex(1);
            dialogs::click(1);
        }});
        program.choose(2, 4);
    }
    scripts::resume();
    scripts::runToEnd();
    expectUsual(7, "a person, during a pause");

    for (const char *script : {"Tutti", "Altrove"}) {
        pages::setUsualPrinter("Manca");
        User user({[&] {
            qobject_cast<QComboBox *>(dialogs::item(3))->setCurrentText(queue.Other);
            dialogs::click(1);
        }});
        run(program, script);
        EXPECT_EQ(pages::usualPrinter(), queue.Other) << script;
    }
}

TEST(Printing, PrintNamesThePaperOfItsJobAndPrinterThatOfTheFile) {
    const printers::TestQueue queue;
    Program program((std::string(People) + R"(
script Scheda
  print current record without dialog
script Largo
  print landscape current record without dialog
script Etichette
  printer on Etichette without dialog
script Gira
  printer landscape without dialog
)")
                        .c_str());
    pages::setUsualPrinter(queue.Name);
    {
        User user({[] {
            dialogs::item(6)->setProperty("text", 73);
            dialogs::click(1);
        }});
        program.choose(2, 3);
    }
    const struct {
        const char *script, *printed;
        std::tuple<int, int, int, Text> ofFile; // width, height, scale, printer
    } cases[] = {{"Scheda", "595.000000 842", {595, 842, 73, ""}},
                 {"Stampa", "595.000000 420", {595, 842, 73, ""}},
                 {"Largo", "842.000000 595", {595, 842, 73, ""}},
                 {"Scheda", "595.000000 842", {595, 842, 73, ""}},
                 {"Etichette", "595.000000 842", {595, 842, 73, "Etichette"}},
                 {"Gira", "595.000000 842", {842, 595, 100, "Etichette"}},
                 {"Scheda", "842.000000 595", {842, 595, 100, "Etichette"}}};
    for (const auto &[script, printed, ofFile] : cases) {
        SCOPED_TRACE(script);
        run(program, script);
        const pages::Setup setup = pages::setupOf(program.document());
        EXPECT_EQ(std::tuple(setup.sheet().width, setup.sheet().height, setup.print.scale, setup.printer),
                  ofFile);
        EXPECT_TRUE(queue.last().contains(QByteArray("/MediaBox [0 0 ") + printed)) << "printed last";
    }
}

TEST(Printing, APdfIsProposedBesideItsSolutionThenWhereTheLastOneWent) {
    Program program(People);
    const QDir folder = QFileInfo(program.path().c_str()).dir();
    const auto print = [&](const QString &chosen) {
        struct : Answers {
            QString proposed;
            bool file(FileRequest &request) override {
                proposed = request.path;
                return Answers::file(request);
            }
        } answers;
        answers.files = {chosen.toStdString()};
        User user({[] {
            auto *printers = qobject_cast<QComboBox *>(dialogs::item(3));
            printers->setCurrentIndex(printers->count() - 1);
            dialogs::click(1);
        }});
        program.choose(2, 4);
        return folder.relativeFilePath(answers.proposed).toStdString();
    };
    folder.mkpath("Carta");
    EXPECT_EQ(print(folder.filePath("Carta/2025.pdf")), "Prova - Scheda.pdf");
    EXPECT_EQ(print(folder.filePath("Carta/2026.pdf")), "Carta/Prova - Scheda.pdf");
    QDir(folder.filePath("Carta")).removeRecursively();
    EXPECT_EQ(print(folder.filePath("a.pdf")), "Prova - Scheda.pdf");
}

TEST(Printing, PagesTurnByKeysWheelAndBookAndComeAnewAfterAChange) {
    Program program((std::string(People) + "script Ordina\n  sort by Nome down\n").c_str());
    program.choose(4, 3);
    DocumentWindow &window = program.window();
    EXPECT_EQ(window.pages().number, 1);
    for (int i = 0; i < 3; ++i)
        program.key(Qt::Key_PageDown); // through the page, then on
    EXPECT_GT(window.pages().number, 1);
    EXPECT_TRUE(window.goToPage(5));
    EXPECT_FALSE(window.goToPage(9));
    EXPECT_EQ(window.pages().number, 5) << "there is no more";
    program.choose(9, 5);
    EXPECT_EQ(window.pages().number, 4) << "the command for the record before turns a page";
    program.key(Qt::Key_Home);
    EXPECT_EQ(window.pages().number, 1);
    EXPECT_EQ(window.cursor().number(), 1) << "the record stays";

    window.goToPage(3);
    run(program, "Ordina");
    EXPECT_EQ(window.pages().number, 1) << "other records stand on each page";

    program.choose(5, 10); // not in preview
    ASSERT_TRUE(window.goToLayout(layoutNames(program.document())[1].key));
    program.settle();
    window.goToPage(99);
    EXPECT_EQ(window.pages().count, 2) << "three of these stand on a page";
}

TEST(Printing, PageSetupShowsAtOnceInPreview) {
    Program program(People);
    program.choose(4, 3);
    program.window().goToPage(99);
    ASSERT_EQ(program.window().pages().count, 5);
    User user({[] { dialogs::click(5); }, [] { dialogs::click(1); }});
    program.choose(2, 3);
    program.window().goToPage(99);
    EXPECT_FALSE(pages::setupOf(program.document()).print.portrait);
    program.restart();
    EXPECT_FALSE(pages::setupOf(program.document()).print.portrait) << "it is kept with the file";
}

TEST(Printing, PageSetupOffersThePrintersOwnPaperWhichMayBeWide) {
    const printers::TestQueue queue;
    Program program(People);
    const auto choose = [](int item, const char *text) {
        auto *menu = qobject_cast<QComboBox *>(dialogs::item(item));
        menu->setCurrentText(text);
        EXPECT_EQ(menu->currentText(), text);
        Q_EMIT menu->activated(menu->currentIndex());
    };
    User user(
        {[&] { choose(11, queue.Other); }, [&] { choose(3, "102 x 51 mm"); }, [] { dialogs::click(1); }});
    program.choose(2, 3);
    const pages::Sheet sheet = pages::setupOf(program.document()).sheet();
    EXPECT_EQ(std::tuple(sheet.width, sheet.height, sheet.turned), std::tuple(288, 144, false));
}

TEST(Printing, FollowsRightsAndModes) {
    Program program(R"(
field Nome text
layout Scheda
  body 400
    field Nome 10 10 200 18
password capo full access
password banco edit default
)");
    CommandCall call = frontCall();
    EXPECT_FALSE(isEnabled({2, 4}, call)) << "the password may not print";
    EXPECT_TRUE(isEnabled({2, 3}, call));
    EXPECT_EQ(printing::printFile(program.document()).code, Fail::MayNotPrint);
}

TEST(Printing, AReadOnlyFileAndOneWithoutRecords) {
    Program program("field Nome text\nlayout Scheda\n  body 400\n    field Nome 10 10 200 18\n");
    program.end();
    engine::Cursor other; // of another program; a file's permissions mean nothing to root
    ASSERT_EQ(engine::open(program.path(), true, other), engine::kOk);
    {
        User user({[] { dialogs::click(1); }}); // the notice that nothing will be kept
        program.start();
    }
    ASSERT_TRUE(program.document().readOnly());
    QTemporaryDir folder;
    Answers answers;
    answers.files = {folder.filePath("carta.pdf").toStdString()};
    User user({[] { dialogs::click(1); },
               [] {
                   qobject_cast<QComboBox *>(dialogs::item(4))->setCurrentIndex(2);
                   dialogs::click(1);
               }});
    program.choose(2, 4);
    EXPECT_EQ(pagesIn(folder.filePath("carta.pdf")), 1) << "an empty form";
    ASSERT_EQ(answers.reports.size(), 1u) << "before it was chosen";
    EXPECT_EQ(answers.reports[0].code, Fail::MayNotPrint);
    program.choose(4, 3);
    program.key(Qt::Key_PageDown);
    EXPECT_EQ(program.window().pages().number, 0);
}

TEST(Printing, ScriptsGoToAPageAsSoonAsThePreviewIsThere) {
    Program program((std::string(People) + "script Vai\n  preview\n  go to record 2\n").c_str());
    ASSERT_FALSE(scripts::startScript(program.document(), scriptByName(program.document(), "Vai")));
    scripts::runToEnd();
    EXPECT_EQ(program.window().pages().number, 2);
}

TEST(Printing, APageCanBeCopied) {
    Program program(People);
    program.choose(4, 3);
    program.choose(3, 4);
    const QImage page = QImage::fromData(QByteArray::fromStdString(GetScrap().get("BIT ").value_or("")));
    EXPECT_EQ(page.size(), QSize(1653, 2339)) << "A4 at 200 dots an inch";
}

} // namespace
