#include "catalogue/analysis/chart.h"
#include "catalogue/main/program_test.h"

#include "platform/reports/reports.h"

#include <QDir>
#include <QLabel>
#include <QListWidget>
#include <QPrinter>
#include <QRegularExpression>

using namespace catalogue;

namespace {

// Prints into a file.
struct FilePrinter : forms::Answers {
    QString file;
    bool choosePrinter(QWidget *, QPrinter &printer) override {
        printer.setOutputFileName(file);
        return true;
    }
};

class Analysis : public ProgramTest {
protected:
    void SetUp() override {
        ProgramTest::SetUp();
        QDir(reports()).removeRecursively();
        QDir().mkpath(reports());
        const QDir shipped(PROGRAMS "/report");
        for (const QString &file : shipped.entryList(QDir::Files))
            ASSERT_TRUE(QFile::copy(shipped.filePath(file), reports() + file));
    }
    static QString reports() { return programFolder() + "/report/"; }

    // Books whose codes go up while their titles go down, each with one of so many genres.
    void fill(int items, int genres) {
        auto &db = *session().dbArchivio;
        db.transaction([&] {
            db.execute("DELETE FROM MAIN");
            db.execute("DELETE FROM LIB");
            db.execute("DELETE FROM TAB WHERE TipoTab = 'GENERE' AND TipoRac = 0");
            db.execute(
                "WITH n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?) INSERT INTO TAB "
                "(ID, TipoTab, TipoRac, \"Desc\") SELECT 50000 + i, 'GENERE', 0, 'Genere ' || i FROM n",
                {genres});
            db.execute("WITH n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?) INSERT INTO MAIN "
                       "(TipoRac, RacID, Cod, Titolo, TABGenereID, Valore) SELECT 0, 90000 + i, "
                       "printf('C%05d', i), printf('Titolo %05d', 99999 - i), 50001 + (i % 7) * i % ?, i % "
                       "50 FROM n",
                       {items, genres});
            db.execute("INSERT INTO LIB (ID) SELECT RacID FROM MAIN");
        });
        window->DBRefresh();
    }
    // As another person does who has the archive open.
    void storeElsewhere(const QString &query) {
        EXPECT_EQ(sql("DROP VIEW " + query + "; CREATE VIEW " + query + " AS SELECT 1 AS ID"), "");
    }
    QString pdfText(const QString &file) {
        QProcess reader;
        reader.start("pdftotext", {"-layout", "-enc", "UTF-8", file, "-"});
        reader.waitForFinished();
        return QString::fromUtf8(reader.readAllStandardOutput());
    }
    static QStringList all(const QString &text, const char *pattern) {
        QStringList found;
        for (auto match = QRegularExpression(pattern).globalMatch(text); match.hasNext();)
            found.append(match.next().captured(1));
        return found;
    }
    static QString table(QWidget *dialog) {
        const auto *grid = control<forms::Grid>(dialog, "grd");
        QStringList rows;
        for (int row = 0; row < grid->rowCount(); ++row) {
            QStringList cells;
            for (int column = 0; column < grid->columnCount(); ++column)
                cells.append(grid->cell(row, column));
            rows.append(cells.join('|'));
        }
        return rows.join('\n');
    }
};

} // namespace

TEST_F(Analysis, ReportsPrintTheListAsItIsFilteredAndSorted) {
    fill(20000, 12);
    session().clauses[0] = {" WHERE (MAIN.Valore >= 25)", " ORDER BY [Titolo]"};
    window->DBRefresh();
    FilePrinter printing;
    printing.file = folder.filePath("elenco.pdf");
    inDialog([&](QWidget *dialog) {
        const auto *files = control<QListWidget>(dialog, "lstFile");
        ASSERT_EQ(files->count(), 2);
        EXPECT_EQ(files->item(0)->text() + ", " + files->item(1)->text(), "Elenco, Schede complete");
        picture(dialog, "frmReport");
        storeElsewhere("Q_REP_0");
        press(dialog, "cmdStampa");
        press(dialog, "cmdEsci");
        EXPECT_FALSE(dialog->isVisible());
    });
    menu("mnuStampe");
    EXPECT_TRUE(printing.messages.isEmpty());
    const QString text = pdfText(printing.file);
    EXPECT_EQ(all(text, "(C\\d{5})"),
              sql("SELECT Cod FROM MAIN WHERE Valore >= 25 ORDER BY Titolo").split('\n'));
    const QString total = forms::formatValue(sql("SELECT Sum(Valore) FROM MAIN WHERE Valore >= 25"), "#,##0");
    EXPECT_EQ(all(text, "Totale - Elementi: 10000 +([\\d.]+)"), QStringList{total});
}

TEST_F(Analysis, AnOpenPreviewHoldsTheReportsWindow) {
    inDialog([&](QWidget *dialog) {
        QTimer::singleShot(50, dialog, [&, dialog] {
            auto *preview = dialog->findChild<QWidget *>("frmAnteprima");
            ASSERT_TRUE(preview);
            picture(preview, "frmAnteprima");
            press(dialog, "cmdAnteprima");
            press(dialog, "cmdStampa");
            press(dialog, "cmdEsci");
            dialog->close();
            EXPECT_TRUE(dialog->isVisible());
            preview->close();
        });
        QTest::keyClick(dialog, Qt::Key_Return);
        EXPECT_FALSE(dialog->findChild<QWidget *>("frmAnteprima"));
        press(dialog, "cmdEsci");
        EXPECT_FALSE(dialog->isVisible());
    });
    menu("mnuStampe");
    EXPECT_EQ(user.messages,
              (QStringList{"Esiste gia' una finestra di anteprima aperta!",
                           "Prima di eseguire la stampa, chiudere la finestra di anteprima!",
                           "Finestra di anteprima ancora attiva!", "Finestra di anteprima ancora attiva!"}));
}

// As on a full disk.
TEST_F(Analysis, AQueryThatCannotBeWrittenIsToldOf) {
    session().dbArchivio->execute("PRAGMA query_only = ON");
    menu("mnuStampe");
    EXPECT_EQ(user.messages.size(), 1);
    inDialog([](QWidget *dialog) { press(dialog, "cmdEsci"); });
    menu("mnuRaggruppamenti");
    EXPECT_EQ(user.messages.size(), 2);
    session().dbArchivio->execute("PRAGMA query_only = OFF");
}

TEST_F(Analysis, WhatCannotBePrintedHasItsMessage) {
    const auto messages = [&] {
        user.messages.clear();
        inDialog([&](QWidget *dialog) {
            press(dialog, "cmdAnteprima");
            EXPECT_FALSE(dialog->findChild<QWidget *>("frmAnteprima"));
            press(dialog, "cmdEsci");
        });
        menu("mnuStampe");
        return user.messages.join('\n');
    };
    const auto write = [&](const char *text) {
        QFile file(reports() + "lib_elenco.rpt");
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text);
    };
    session().clauses[0].filter = " WHERE (MAIN.Valore < 0)";
    window->DBRefresh();
    EXPECT_EQ(messages(), "Errore report: 5 - Nessun dato da stampare");
    write("titolo = A\ndati = Q_REP_0\n[colonne]\nColore|Colore|9\n");
    EXPECT_TRUE(messages().startsWith("Errore report: 4 - Q_REP_0 non ha il campo Colore. "));
    write("MZ\x01");
    EXPECT_EQ(messages(), "Impossibile aprire motore di stampa");

    for (int i = 0; i < 50; ++i)
        ASSERT_TRUE(QFile::copy(reports() + "lib_scheda.rpt", reports() + QString("lib_%1.rpt").arg(i)));
    EXPECT_TRUE(messages().contains("Procedura: frmReport!RicaricaFiles_ERR"));
    QDir(reports()).removeRecursively();
    EXPECT_EQ(messages(), ""); // an empty list: nothing happens

    inDialog([&](QWidget *dialog) {
        press(dialog, "cmdAnteprima");
        press(dialog, "cmdEsci");
    });
    menu("mnuRaggruppamenti");
    EXPECT_EQ(user.messages, QStringList{"Impossibile aprire motore di stampa"});
}

TEST_F(Analysis, GroupsAreCountedAndSummed) {
    fill(300, 3);
    auto &db = *session().dbArchivio;
    db.execute("UPDATE MAIN SET TABGenereID = 0 WHERE Cod = 'C00001'");
    db.execute("UPDATE MAIN SET TABGenereID = NULL, Valore = NULL WHERE Cod = 'C00002'");
    const QString byHand = "SELECT coalesce((SELECT \"Desc\" FROM TAB WHERE ID = TABGenereID), '') AS d, "
                           "Count(*), CAST(total(Valore) AS INTEGER) FROM MAIN ";
    const auto numbers = [](QString text) { // without shares and thousands' points
        return text.remove('.').remove(QRegularExpression("\\|[\\d,]*%"));
    };
    inDialog([&](QWidget *dialog) {
        choose(dialog, "cboCampo", "Genere");
        press(dialog, "cmdElabora");
        const QString total = sql("SELECT Count(*), CAST(Sum(Valore) AS INTEGER) FROM MAIN");
        EXPECT_EQ(numbers(table(dialog)),
                  sql(byHand + "GROUP BY d ORDER BY d") + "\n||||\nT O T A L E|" + total);
        EXPECT_TRUE(table(dialog).startsWith("|2|0,7%|1|0,0%\n"));

        picture(dialog, "frmGruppi");
        FilePrinter printing;
        printing.file = folder.filePath("gruppi.pdf");
        storeElsewhere("Q_GRUPPI_STEP1");
        press(dialog, "cmdStampa");
        const QString text = pdfText(printing.file);
        EXPECT_TRUE(text.contains("Libri per Genere"));
        EXPECT_EQ(all(text, "Totale +300 +100,0% +([\\d.]+) +100,0%"),
                  QStringList{forms::formatValue(total.section('|', 1), "#,##0")});

        session().clauses[0].filter = " WHERE (MAIN.Valore >= 25)";
        control<QAbstractButton>(dialog, "optSeleRecord")->click();
        press(dialog, "cmdElabora");
        EXPECT_EQ(numbers(table(dialog)).section("\n||||", 0, 0),
                  sql(byHand + "WHERE Valore >= 25 GROUP BY d ORDER BY d"));

        session().clauses[0].filter = " WHERE (MAIN.Valore < 0)";
        press(dialog, "cmdElabora");
        EXPECT_EQ(table(dialog), "");
        for (const char *button : {"cmdStampa", "cmdAnteprima", "cmdGrafico"})
            EXPECT_FALSE(control<QWidget>(dialog, button)->isEnabled()) << button;
        press(dialog, "cmdEsci");
    });
    menu("mnuRaggruppamenti");
    EXPECT_TRUE(user.messages.isEmpty());
}

TEST_F(Analysis, EveryCollectionGroupsByAllItsFields) {
    for (const char *collection : {"mnuPersone", "mnuLibri", "mnuRiviste", "mnuAudio", "mnuVideo",
                                   "mnuSoftware", "mnuMedicinali", "mnuOggetti"}) {
        menu(collection);
        const QString items =
            sql(QString("SELECT Count(*) FROM MAIN WHERE TipoRac = %1").arg(session().iRacCorrente));
        inDialog([&](QWidget *dialog) {
            auto *fields = control<QComboBox>(dialog, "cboCampo");
            for (int i = 0; i < fields->count(); ++i) {
                fields->setCurrentIndex(i);
                press(dialog, "cmdElabora");
                EXPECT_TRUE(table(dialog).contains("\nT O T A L E|" + items + "|100%|"))
                    << collection << " " << fields->currentText().toStdString();
            }
            press(dialog, "cmdEsci");
        });
        menu("mnuRaggruppamenti");
    }
    EXPECT_TRUE(user.messages.isEmpty());
}

namespace {

// Where a red label shows.
QRect labelOn(QWidget *chart) {
    const QImage image = chart->grab().toImage();
    QRect place;
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            if (image.pixel(x, y) == QColor(Qt::red).rgb()) place |= QRect(x, y, 1, 1);
    return place;
}

} // namespace

TEST_F(Analysis, TheChartShowsTheLastCalculation) {
    fill(300, 4);
    session().dbArchivio->execute("UPDATE MAIN SET Valore = 0 WHERE TABGenereID <> 50001");
    inDialog([&](QWidget *dialog) {
        choose(dialog, "cboCampo", "Genere");
        press(dialog, "cmdElabora");
        choose(dialog, "cboCampo", "Lingua"); // not calculated
        FilePrinter printing;
        const auto printed = [&](const char *choice) {
            control<QAbstractButton>(dialog, choice)->click();
            printing.file = folder.filePath("grafico.pdf");
            inDialog([&](QWidget *chart) {
                press(chart, "cmdStampa");
                press(chart, "cmdEsci");
            });
            storeElsewhere("Q_GRUPPI_STEP2");
            press(dialog, "cmdGrafico");
            return pdfText(printing.file);
        };
        const QString quantity = printed("optQta");
        EXPECT_TRUE(quantity.contains("Libri: quantita' per Genere"));
        EXPECT_EQ(all(quantity, "(Genere \\d)").size(), 4);
        EXPECT_TRUE(quantity.contains("Totale 300"));
        const QString value = printed("optVal");
        EXPECT_TRUE(value.contains("Libri: valore per Genere"));
        EXPECT_EQ(all(value, "(Genere \\d)"), QStringList{"Genere 1"}); // the others are worth nothing
        EXPECT_TRUE(printing.messages.isEmpty());

        printing.file = folder.filePath("manca/grafico.pdf");
        inDialog([&](QWidget *chart) {
            press(chart, "cmdStampa");
            press(chart, "cmdEsci");
        });
        press(dialog, "cmdGrafico");
        EXPECT_EQ(printing.messages.size(), 1);

        session().dbArchivio->execute("UPDATE MAIN SET Valore = 0");
        press(dialog, "cmdGrafico");
        EXPECT_EQ(printing.messages.last(), "Nessun dato trovato!");
        press(dialog, "cmdEsci");
    });
    menu("mnuRaggruppamenti");
}

TEST_F(Analysis, AClickOnAPartShowsItsLabel) {
    fill(300, 4);
    inDialog([&](QWidget *dialog) {
        choose(dialog, "cboCampo", "Genere");
        press(dialog, "cmdElabora");
        inDialog([&](QWidget *chart) {
            auto *grf = control<QWidget>(chart, "grf");
            const auto click = [&](QPoint place) {
                QTest::mouseClick(grf, Qt::LeftButton, {}, place);
                return labelOn(grf);
            };
            const int middle = grf->height() / 2;
            EXPECT_TRUE(click({grf->width() / 2, 22}).isNull()); // the title
            const QRect first = click({450, middle}), second = click({250, middle});
            picture(chart, "frmGrafico");
            EXPECT_FALSE(first.isNull());
            EXPECT_LT(second.right(), first.left()); // one label at a time
            press(chart, "cmdBarre");
            EXPECT_TRUE(labelOn(grf).isNull());
            EXPECT_TRUE(click({100, grf->height() - 90}).isNull()); // bars with depth have none
            control<QCheckBox>(chart, "opt3D")->click();
            EXPECT_FALSE(click({100, grf->height() - 90}).isNull());
            press(chart, "cmdTorta");
            EXPECT_TRUE(labelOn(grf).isNull());
            press(chart, "cmdEsci");
        });
        press(dialog, "cmdGrafico");
        press(dialog, "cmdEsci");
    });
    menu("mnuRaggruppamenti");
}

TEST(Chart, SlicesSideBySideDifferInColour) {
    catalogue::Chart chart;
    const auto distance = [](const QColor &a, const QColor &b) {
        return qAbs(a.red() - b.red()) + qAbs(a.green() - b.green()) + qAbs(a.blue() - b.blue());
    };
    for (int parts = 2; parts < 300; ++parts) {
        chart.parts.resize(parts);
        for (int part = 0; part < parts; ++part)
            ASSERT_GT(distance(chart.colour(part), chart.colour((part + 1) % parts)), 40)
                << part << " of " << parts;
    }
}

TEST_F(Analysis, ListsOfSeveralCollections) {
    auto &db = *session().dbArchivio;
    db.execute("UPDATE TAB SET \"Desc\" = 'Cantina d''Ada' WHERE ID = (SELECT Min(TabPosID) FROM MAIN WHERE "
               "TabPosID > 0)");
    db.execute("UPDATE MAIN SET TabPosID = NULL WHERE ID = (SELECT Max(ID) FROM MAIN WHERE TipoRac = 0)");
    const QString items = "SELECT cod FROM Q_ELENCHI_MULTIPLI_STEP1 ";
    inDialog([&](QWidget *dialog) {
        const auto listed = [&] {
            press(dialog, "cmdElabora");
            QStringList codes;
            const auto *grid = control<forms::Grid>(dialog, "grd");
            for (int row = 0; row < grid->rowCount(); ++row)
                if (!grid->cell(row, 2).isEmpty()) codes.append(grid->cell(row, 2));
            codes.sort();
            return codes.join('\n');
        };
        EXPECT_FALSE(control<QWidget>(dialog, "cmdStampa")->isEnabled());
        choose(dialog, "cboCampo", "Posizione");
        EXPECT_EQ(listed(), sql(items + "ORDER BY cod COLLATE BINARY"));
        const QString total =
            forms::formatValue(sql("SELECT Sum(valore) FROM Q_ELENCHI_MULTIPLI_STEP1"), "#,##0");
        EXPECT_TRUE(table(dialog).endsWith("\n||||\n|||T O T A L E|" + total));
        picture(dialog, "frmInfoAcc");

        choose(dialog, "cboCampo", "Proprietario"); // not calculated: the list by place is printed
        FilePrinter printing;
        printing.file = folder.filePath("elenco.pdf");
        ASSERT_TRUE(QFile::rename(reports() + "ELEMLTPo.RPT", reports() + "elemltpo.rpt"));
        storeElsewhere("Q_ELENCHI_MULTIPLI_STEP2");
        press(dialog, "cmdStampa");
        const QString text = pdfText(printing.file);
        EXPECT_TRUE(text.contains("Posizione: Cantina d'Ada"));
        EXPECT_EQ(all(text, "Totale - Elementi: \\d+ +([\\d.]+)"), QStringList{total});

        choose(dialog, "cboCampo", "Posizione");
        control<QAbstractButton>(dialog, "optUno")->click();
        choose(dialog, "cboFiltro", "Cantina d'Ada");
        EXPECT_EQ(listed(), sql(items + "WHERE Posizione = 'Cantina d''Ada' ORDER BY cod COLLATE BINARY"));
        EXPECT_FALSE(listed().isEmpty());
        control<forms::DataCombo>(dialog, "cboFiltro")->setCurrentIndex(0);
        control<QAbstractButton>(dialog, "chkRac(1)")->click();
        EXPECT_EQ(listed(),
                  sql(items + "WHERE Posizione IS NULL AND TipoRac <> 1 ORDER BY cod COLLATE BINARY"));
        for (int i = 0; i < 7; ++i)
            if (i != 1) control<QAbstractButton>(dialog, QString("chkRac(%1)").arg(i))->click();
        EXPECT_EQ(listed(), "");
        EXPECT_FALSE(control<QWidget>(dialog, "cmdStampa")->isEnabled());
        press(dialog, "cmdEsci");
    });
    menu("mnuElencoMulti");
    EXPECT_TRUE(user.messages.isEmpty());
}
