#include "platform/printers/queue_test.h"
#include "platform/reports/reports.h"

#include "platform/forms/answers.h"
#include "platform/forms/forms.h"

#include <QApplication>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QDir>
#include <QFile>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPainter>
#include <QPrinter>
#include <QProcess>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QToolButton>
#include <csignal>
#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/resource.h>

namespace {

const char *const listHead = "titolo = Elenco\ndati = Elenco\nelementi = Cose\n";
const char *const listColumns = "[colonne]\nCod|Codice|10\nTitolo|Titolo|50\nGenere|Genere|20\n"
                                "Valore|Valore|20|#,##0|somma\n";

QWidget *previewWindow() {
    for (QWidget *window : QApplication::topLevelWidgets())
        if (window->objectName() == "frmAnteprima") return window;
    return nullptr;
}

struct Reports : testing::Test {
    QTemporaryDir folder;
    forms::Answers user;
    QString archive = folder.filePath("prova.mdb");

    Reports() {
        sql("CREATE TABLE COSE (ID INTEGER PRIMARY KEY, Cod TEXT, Titolo TEXT, Genere TEXT, Valore REAL, "
            "Note TEXT);"
            "CREATE VIEW Elenco AS SELECT * FROM COSE ORDER BY Genere, Cod DESC");
    }
    void sql(const QString &statements) {
        sqlite3 *db = nullptr;
        ASSERT_EQ(sqlite3_open(archive.toUtf8(), &db), SQLITE_OK);
        char *fault = nullptr;
        ASSERT_EQ(sqlite3_exec(db, statements.toUtf8(), nullptr, nullptr, &fault), SQLITE_OK) << fault;
        sqlite3_close(db);
    }
    void addRows(int count) {
        sql(QString("WITH n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %1) "
                    "INSERT INTO COSE SELECT i, printf('C%05d', i), CASE i % 7 WHEN 0 THEN 'Un titolo tanto "
                    "lungo che in "
                    "una riga sola della sua colonna non potrebbe proprio stare' ELSE 'Titolo ' || i END, "
                    "CASE i % 4 WHEN 1 THEN 'Libri' WHEN 2 THEN 'Quadri' WHEN 3 THEN 'Vini' END, i, NULL "
                    "FROM n")
                .arg(count));
    }
    QString report(const QString &text) {
        const QString path = folder.filePath("prova.rpt");
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text.toUtf8());
        return path;
    }
    // The PDF's text, a page each.
    QStringList pdfPages(const QString &reportText, const QString &meanwhile = {}) {
        reports::Document document(report(reportText), archive);
        sql(meanwhile);
        const QString file = folder.filePath("prova.pdf");
        EXPECT_TRUE(reports::writePdf(document, file));
        QProcess reader;
        reader.start("pdftotext", {"-layout", "-enc", "UTF-8", file, "-"});
        EXPECT_TRUE(reader.waitForFinished());
        QStringList pages = QString::fromUtf8(reader.readAllStandardOutput()).split('\f', Qt::SkipEmptyParts);
        EXPECT_EQ(pages.size(), document.pages());
        return pages;
    }
    QStringList all(const QString &text, const char *pattern) {
        QStringList found;
        for (auto match = QRegularExpression(pattern).globalMatch(text); match.hasNext();)
            found.append(match.next().captured(1));
        return found;
    }
    QStringList codesInOrder() {
        const auto database = archive::Database::open(archive);
        const auto rows = database->snapshot("SELECT * FROM Elenco");
        QStringList codes;
        for (int row = 0; row < rows->count(); ++row)
            codes.append(rows->fieldAt(row, "Cod").toString());
        return codes;
    }
};

TEST_F(Reports, PdfHoldsAllRowsInOrderWithHeadingsAndTotals) {
    addRows(500);
    const QStringList pages = pdfPages(QString(listHead) + listColumns);
    ASSERT_GT(pages.size(), 5);
    for (int page = 0; page < pages.size(); ++page) {
        EXPECT_TRUE(pages[page].contains(QRegularExpression("Codice +Titolo +Genere +Valore"))) << page;
        EXPECT_TRUE(pages[page].contains(QString("Pagina %1").arg(page + 1)));
    }
    const QString text = pages.join('\n');
    EXPECT_EQ(all(text, "(C\\d{5})"), codesInOrder());
    EXPECT_EQ(all(text, "Totale - Cose: 500 +([\\d.]+)"), QStringList{"125.250"});
    EXPECT_EQ(text.count("potrebbe"), 500 / 7);
}

TEST_F(Reports, GroupsHaveHeadingsAndTotals) {
    addRows(400);
    const QStringList pages = pdfPages(QString(listHead) + "[gruppi]\nGenere|Genere\n" + listColumns);
    const QString text = pages.join('\n');
    EXPECT_EQ(all(text, "(?m)^ *Genere: (\\S+)$"), (QStringList{"-", "Libri", "Quadri", "Vini"}));
    EXPECT_EQ(all(text, "Totale Libri - Cose: 100 +([\\d.]+)"), QStringList{"19.900"});
    EXPECT_EQ(all(text, "(Totale senza genere) - Cose: 100 "), QStringList{"Totale senza genere"});
    EXPECT_EQ(all(text, "Totale Vini - Cose: 100 +([\\d.]+)"), QStringList{"20.100"});
    EXPECT_EQ(all(text, "Totale - Cose: 400 +([\\d.]+)"), QStringList{"80.200"});
    EXPECT_TRUE(pages[1].contains("(segue)"));
}

TEST_F(Reports, TotalsStandBelowARowOfTheirs) {
    for (int rows = 40; rows < 70; ++rows) {
        sql("DELETE FROM COSE");
        addRows(rows);
        for (const QString &page : pdfPages(QString(listHead) + "[gruppi]\nGenere|Genere\n" + listColumns)) {
            const qsizetype row = page.indexOf(QRegularExpression("C\\d{5}"));
            EXPECT_TRUE(0 < row && row < page.indexOf("Totale")) << rows;
        }
    }
}

TEST_F(Reports, ACardLongerThanAPageGoesOnWithoutLosingALine) {
    addRows(3);
    QString words;
    for (int i = 0; i < 3000; ++i)
        words += QString("parola%1 ").arg(i);
    sql("UPDATE COSE SET Note = '" + words + "' WHERE ID = 2");
    const QStringList pages = pdfPages(
        QString(listHead) + "[scheda]\nTitolo|Titolo|80\nCod|Codice|20\nValore|Valore|50|0\nNote|Note|100\n");
    for (const QString &page : pages)
        EXPECT_TRUE(page.contains(QRegularExpression("Titolo \\d( \\(segue\\))?\n| C0000\\d")))
            << page.toStdString();
    const QString text = pages.join('\n');
    const QStringList found = all(text, "parola(\\d+)");
    ASSERT_EQ(found.size(), 3000);
    for (int i = 0; i < 3000; ++i)
        ASSERT_EQ(found[i].toInt(), i);
    EXPECT_EQ(all(text, "(C\\d{5})"), codesInOrder());
}

TEST_F(Reports, ACardThatFillsItsPageDoesNotGoOn) {
    addRows(1);
    for (int lines = 40; lines < 70; ++lines) {
        sql(QString("UPDATE COSE SET Note = '%1.'").arg(QString("riga\n").repeated(lines)));
        for (const QString &page :
             pdfPages("titolo = A\ndati = Elenco\n[scheda]\nTitolo|Titolo|100\nNote|Note|100\n"))
            EXPECT_TRUE(page.contains("riga") || page.contains(QRegularExpression("(?m)^ *\\.$"))) << lines;
    }
}

TEST_F(Reports, NumbersStayWholeInNarrowColumns) {
    addRows(2);
    sql("UPDATE COSE SET Valore = 1234567890");
    const QString text = pdfPages("titolo = A\ndati = Elenco\n[colonne]\nTitolo|Titolo|91\n"
                                  "Valore|Valore|9|#,##0|somma\n")
                             .join('\n');
    EXPECT_EQ(all(text, "([\\d.]{5,})"), (QStringList{"1.234.567.890", "1.234.567.890", "2.469.135.780"}));
}

TEST_F(Reports, SharesAddUpAndAnEmptyTotalHasNone) {
    addRows(4);
    const QString file = "titolo = Quote\ndati = Elenco\n[colonne]\nCod|Codice|50\nValore|%|50|quota|somma\n";
    EXPECT_EQ(all(pdfPages(file, "DROP VIEW Elenco; CREATE VIEW Elenco AS SELECT * FROM COSE WHERE ID = 1")
                      .join('\n'),
                  "([\\d,]+%)"),
              (QStringList{"40,0%", "10,0%", "20,0%", "30,0%", "100,0%"}));
    sql("UPDATE COSE SET Valore = 0");
    EXPECT_TRUE(all(pdfPages(file).join('\n'), "([\\d,]+%)").isEmpty());
}

TEST_F(Reports, EveryFailureHasItsMessageAndPrintsNothing) {
    addRows(3);
    user.printer = true;
    const QString good = QString(listHead) + listColumns;
    const auto message = [&](const QString &path, const QString &data) {
        user.messages.clear();
        EXPECT_FALSE(reports::bEseguiReport(reports::Output::Preview, path, data));
        EXPECT_EQ(previewWindow(), nullptr);
        return user.messages.join('\n');
    };
    EXPECT_EQ(message(folder.filePath("manca.rpt"), archive), "Impossibile aprire motore di stampa");
    EXPECT_EQ(message(report("PK\x03\x04"), archive), "Impossibile aprire motore di stampa");
    EXPECT_EQ(message(report("titolo = A\ndati = Elenco\n[colonne]\nCod|Codice|tanto\n"), archive),
              "Errore report: 2 - prova.rpt, riga 4: larghezza non valida: Cod|Codice|tanto");
    EXPECT_EQ(message(report("titlo = A\ndati = Elenco\n"), archive),
              "Errore report: 2 - prova.rpt, riga 1: riga sconosciuta: titlo = A");
    EXPECT_EQ(message(report("dati = Elenco\n"), archive),
              "Errore report: 2 - prova.rpt: manca la sezione [colonne] o [scheda]");
    EXPECT_EQ(message(report("dati = Altro\n[colonne]\nCod|Codice|9\n"), archive),
              "Errore report: 4 - L'archivio non ha la tabella o query Altro");
    EXPECT_TRUE(message(report(good), folder.filePath("manca.mdb")).startsWith("Errore report: 3 - "));
    EXPECT_EQ(
        message(report("dati = Elenco\n[colonne]\nAltro|Altro|9\n"), archive),
        "Errore report: 4 - Elenco non ha il campo Altro. Ha questi: ID, Cod, Titolo, Genere, Valore, Note");
    sql("DELETE FROM COSE");
    EXPECT_EQ(message(report(good), archive), "Errore report: 5 - Nessun dato da stampare");

    addRows(3);
    user.messages.clear();
    user.printer = false;
    EXPECT_FALSE(reports::bEseguiReport(reports::Output::Printer, report(good), archive));
    EXPECT_TRUE(user.messages.isEmpty()); // cancelled by the user
}

TEST_F(Reports, AStoppedPdfLeavesTheFormerFile) {
    addRows(300);
    const QString file = folder.filePath("prova.pdf");
    QFile former(file);
    ASSERT_TRUE(former.open(QIODevice::WriteOnly));
    former.write("prima");
    former.close();
    reports::Document document(report(QString(listHead) + listColumns), archive);
    int last = 0;
    EXPECT_FALSE(reports::writePdf(document, file, [&](int percent) { return (last = percent) < 50; }));
    EXPECT_LT(last, 80);
    ASSERT_TRUE(former.open(QIODevice::ReadOnly));
    EXPECT_EQ(former.readAll(), "prima");
}

// Chooses a printer that writes a file, across.
struct FilePrinter : forms::Answers {
    QString file;
    bool choosePrinter(QWidget *, QPrinter &printer) override {
        printer.setOutputFileName(file);
        printer.setPageOrientation(QPageLayout::Landscape);
        return true;
    }
};

TEST_F(Reports, AQueueGetsOnlyWholeReportsOnTheirPaper) {
    addRows(300);
    const printers::TestQueue queue;
    reports::Document document(report(QString(listHead) + "foglio = orizzontale\n" + listColumns), archive);
    QPrinter printer(QPrinter::HighResolution);
    printer.setPrinterName(queue.Name);
    printer.setPageOrientation(QPageLayout::Landscape);
    EXPECT_FALSE(reports::print(document, printer, [&](int) { return document.pages() < 3; }));
    EXPECT_EQ(queue.jobs(), 0);
    EXPECT_TRUE(reports::print(document, printer));
    EXPECT_EQ(queue.jobs(), 1);
    EXPECT_TRUE(queue.last().contains("/MediaBox [0 0 842.0"));
    EXPECT_EQ(queue.last("outputorder"), "");
}

// A queue knows which pages share a sheet.
TEST_F(Reports, OnlyThePrinterTurnsTheOrderOfPagesAround) {
    addRows(300);
    reports::Document document(report(QString(listHead) + listColumns), archive);
    const printers::TestQueue queue;
    const auto pagesOf = [&](const QString &target) {
        QPrinter printer(QPrinter::HighResolution);
        printer.setPrinterName(queue.Name);
        const QString pdf = folder.filePath("prova.pdf");
        if (!target.isEmpty()) printer.setOutputFileName(pdf);
        printer.setPageOrder(QPrinter::LastPageFirst);
        printer.setFromTo(2, 4);
        EXPECT_TRUE(reports::print(document, printer));
        if (target.isEmpty()) {
            QFile file(pdf);
            EXPECT_TRUE(file.open(QIODevice::WriteOnly));
            file.write(queue.last());
        }
        QProcess reader;
        reader.start("pdftotext", {"-layout", pdf, "-"});
        EXPECT_TRUE(reader.waitForFinished());
        return all(QString::fromUtf8(reader.readAllStandardOutput()), "Pagina (\\d+)").join("");
    };
    EXPECT_EQ(pagesOf("file"), "234");
    EXPECT_EQ(pagesOf(""), "234");
    EXPECT_EQ(queue.last("outputorder"), "reverse");
}

TEST_F(Reports, PrintsOnTheChosenPrinterOrSaysWhyNot) {
    addRows(300);
    const QString path = report(QString(listHead) + listColumns);
    FilePrinter printing;
    printing.file = folder.filePath("stampa.pdf");
    EXPECT_TRUE(reports::bEseguiReport(reports::Output::Printer, path, archive));
    EXPECT_TRUE(printing.messages.isEmpty());
    QProcess reader;
    reader.start("pdftotext", {"-layout", printing.file, "-"});
    ASSERT_TRUE(reader.waitForFinished());
    EXPECT_EQ(all(QString::fromUtf8(reader.readAllStandardOutput()), "(C\\d{5})"), codesInOrder());
    QFile printed(printing.file);
    ASSERT_TRUE(printed.open(QIODevice::ReadOnly));
    const QByteArray whole = printed.readAll();
    EXPECT_TRUE(whole.contains("/MediaBox [0 0 595.0")) << "upright, as the list is";

    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit full{rlim_t(whole.size() - 100), before.rlim_max};
    std::signal(SIGXFSZ, SIG_IGN); // then writing fails as on a full disk
    setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_FALSE(reports::bEseguiReport(reports::Output::Printer, path, archive));
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(QFile(printing.file).size(), whole.size());
    printing.file = folder.filePath("manca/stampa.pdf");
    EXPECT_FALSE(reports::bEseguiReport(reports::Output::Printer, path, archive));
    ASSERT_EQ(printing.messages.size(), 2);
    for (const QString &message : printing.messages)
        EXPECT_TRUE(message.startsWith("Errore report: 7 - ") && !message.endsWith("Unknown error"))
            << message.toStdString();
}

TEST_F(Reports, TheChosenPrinterStaysAndFilesLieInTheDocuments) {
    const printers::TestQueue queue;
    const QByteArray home = qgetenv("HOME");
    qputenv("HOME", folder.path().toUtf8());
    QDir(folder.path()).mkdir("Documents");
    QFile former(folder.filePath("Documents/elenco.pdf"));
    ASSERT_TRUE(former.open(QIODevice::WriteOnly));
    forms::setQuestions(nullptr);
    QPrinter printer(QPrinter::HighResolution);
    QString offered, file, asked;
    const auto choose = [&](const QString &wanted) {
        const auto step = [&] {
            QWidget *dialog = QApplication::activeModalWidget();
            auto *printers = dialog->findChild<QComboBox *>("printers");
            offered = printers->currentText();
            printers->setCurrentIndex(wanted == "PDF" ? printers->count() - 1 : printers->findText(wanted));
            auto *path = dialog->findChild<QLineEdit *>("filename");
            file = path->text();
            path->setText("elenco.pdf");
            QTimer::singleShot(0, qApp, [&] {
                auto *question = qobject_cast<QMessageBox *>(QApplication::activeModalWidget());
                if (!question) return;
                asked = question->text();
                question->button(QMessageBox::Yes)->click();
            });
            dialog->findChild<QDialogButtonBox *>()->buttons().first()->click();
        };
        QTimer::singleShot(0, qApp, step);
        EXPECT_TRUE(forms::questions().choosePrinter(nullptr, printer));
    };
    choose(queue.Other);
    EXPECT_EQ(offered, queue.Name);
    EXPECT_EQ(printer.printerName(), queue.Other);
    choose("PDF");
    EXPECT_EQ(offered, queue.Other);
    EXPECT_EQ(file, folder.filePath("Documents/stampa.pdf"));
    EXPECT_TRUE(asked.startsWith(former.fileName())) << asked.toStdString();
    EXPECT_EQ(printer.outputFileName(), former.fileName());
    printer.setOutputFileName({});
    choose(queue.Name);
    EXPECT_EQ(offered, queue.Other) << "a file is no printer";
    forms::setQuestions(&user);
    qputenv("HOME", home);
}

// Takes the proposed file name, in another folder.
struct FileKeeper : forms::Answers {
    QString folder;
    bool hasty = false; // the Enter that took the name comes twice
    forms::Answer message(const QString &title, const QString &text, forms::Icon icon, bool yesNo) override {
        if (!hasty || !yesNo) return Answers::message(title, text, icon, yesNo);
        forms::setQuestions(nullptr);
        QTimer::singleShot(
            0, [] { QTest::keyClick(QApplication::activeModalWidget()->focusWidget(), Qt::Key_Return); });
        const forms::Answer given = forms::questions().message(title, text, icon, yesNo);
        forms::setQuestions(this);
        return given;
    }
    QString saveFile(QWidget *, const QString &, const QString &proposed, const QString &) override {
        return folder + '/' + QFileInfo(proposed).completeBaseName();
    }
};

TEST_F(Reports, PreviewTurnsPagesAndSaves) {
    addRows(300);
    ASSERT_TRUE(reports::bEseguiReport(
        reports::Output::Preview,
        report(QString("titolo = Elenco: stato / luogo\ndati = Elenco\n") + listColumns), archive));
    QWidget *window = previewWindow();
    ASSERT_NE(window, nullptr);
    auto *state = window->findChild<QLabel *>("lblPagina");
    const auto click = [&](const char *name) {
        QTest::mouseClick(window->findChild<QToolButton *>(name), Qt::LeftButton);
        return state->text();
    };
    ASSERT_TRUE(QTest::qWaitFor([&] { return !state->text().endsWith("..."); }));
    const int pages = state->text().section(' ', -1).toInt();
    ASSERT_GT(pages, 3);
    EXPECT_EQ(click("cmdAvanti"), QString("Pagina 2 di %1").arg(pages));
    EXPECT_EQ(click("cmdUltima"), QString("Pagina %1 di %1").arg(pages));
    EXPECT_EQ(click("cmdIndietro"), QString("Pagina %1 di %2").arg(pages - 1).arg(pages));
    QTest::keyClick(window, Qt::Key_Home);
    EXPECT_EQ(state->text(), QString("Pagina 1 di %1").arg(pages));

    const int width = window->findChild<QLabel *>("lblFoglio")->width();
    click("cmdIngrandisci");
    EXPECT_GT(window->findChild<QLabel *>("lblFoglio")->width(), width);

    FileKeeper keeper;
    keeper.folder = folder.path();
    click("cmdSalva");
    QFile saved(folder.filePath("Elenco - stato - luogo.pdf"));
    EXPECT_TRUE(saved.exists());

    // The file dialog knows nothing of a file that the added ending leads to.
    ASSERT_TRUE(saved.open(QIODevice::WriteOnly));
    saved.write("altro");
    saved.close();
    keeper.hasty = true;
    click("cmdSalva");
    EXPECT_EQ(saved.size(), 5);
    EXPECT_EQ(keeper.messages.last(), "Il PDF non e' stato salvato!");
    keeper.hasty = false;
    click("cmdSalva");
    EXPECT_GT(saved.size(), 1000);
    QTimer::singleShot(0, window, [&] { click("cmdChiudi"); });
    reports::waitForPreview();
    EXPECT_EQ(previewWindow(), nullptr);
}

} // namespace
