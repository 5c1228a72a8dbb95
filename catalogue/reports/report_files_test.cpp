// Every report file that ships works on the archive of sample items and shows what it is for.
#include "catalogue/core/tables.h"
#include "platform/reports/reports.h"

#include <QApplication>
#include <QDir>
#include <QLocale>
#include <QProcess>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace {

struct ReportFiles : testing::Test {
    QTemporaryDir folder;
    QDir reportFolder{BIN_DIR "/report"};
    QString archive = folder.filePath("esempi.mdb");

    ReportFiles() {
        EXPECT_TRUE(QFile::copy(BIN_DIR "/esempi.db", archive));
        const auto database = archive::Database::open(archive);
        for (int i = 0; i < 8; ++i)
            database->setQuery(QString("Q_REP_%1").arg(i), "SELECT * FROM " + aRaccolte[i].query + "  ");
        database->setQuery("Q_GRUPPI_STEP1", "SELECT * FROM Q_LIB");
        database->setQuery(
            "Q_GRUPPI_STEP2",
            "SELECT MAIN.TABGenereID AS TabID,  Count(Main.ID) AS TotQuantita,  Sum(Valore) AS TotValore  "
            " FROM Q_GRUPPI_STEP1  GROUP BY MAIN.TABGenereID ORDER BY MAIN.TABGenereID");
        database->setQuery("Q_ELENCHI_MULTIPLI_STEP2",
                           "SELECT * FROM Q_ELENCHI_MULTIPLI_STEP1 ORDER BY Posizione, TipoRac");
        database->close();
    }
    QString textOf(const QString &name) {
        try {
            reports::Document document(reportFolder.filePath(name), archive);
            reports::writePdf(document, folder.filePath("a.pdf"));
        } catch (const reports::Error &error) {
            ADD_FAILURE() << name.toStdString() << ": " << error.what();
        }
        QProcess reader;
        reader.start("pdftotext", {"-layout", "-enc", "UTF-8", folder.filePath("a.pdf"), "-"});
        EXPECT_TRUE(reader.waitForFinished());
        return QString::fromUtf8(reader.readAllStandardOutput());
    }
};

TEST_F(ReportFiles, CardsHaveEveryFieldAndListsEveryItem) {
    static const QStringList names{"lib", "riv", "aud", "vid", "com", "med", "ogg", "per"};
    const auto database = archive::Database::open(archive);
    for (int i = 0; i < 8; ++i) {
        const QString list = textOf(names[i] + "_elenco.rpt"), cards = textOf(names[i] + "_scheda.rpt");
        // The first fields make the card's heading, which has no captions.
        static const QStringList heading{"Cod", "Titolo", "TABTestataID", "Numero"};
        for (const tCampo &field : aCampi[i]) {
            const bool shown = heading.contains(field.column) || cards.contains(field.caption);
            EXPECT_TRUE(shown) << names[i].toStdString() << " " << field.caption.toStdString();
        }
        const auto rows = database->snapshot("SELECT * FROM " + aRaccolte[i].query);
        ASSERT_GT(rows->count(), 0);
        for (int row = 0; row < rows->count(); ++row) {
            const QString code = rows->fieldAt(row, "Cod").toString();
            EXPECT_TRUE(cards.contains(code)) << code.toStdString();
            EXPECT_TRUE(list.contains(i == 7 ? rows->fieldAt(row, "Titolo").toString() : code))
                << code.toStdString();
        }
    }
}

TEST_F(ReportFiles, AnalysesHaveTheirTotals) {
    const auto database = archive::Database::open(archive);
    QString books = QLocale(QLocale::Italian, QLocale::Italy)
                        .toString(database->value("SELECT Sum(Valore) FROM Q_LIB").toLongLong());
    EXPECT_TRUE(textOf("gruppi.rpt")
                    .contains(QRegularExpression(
                        QString("Totale +7 +100,0% +%1 +100,0%").arg(books.replace(".", "\\.")))));
    for (const char *name : {"ELEMLTPr.RPT", "ELEMLTCo.RPT", "ELEMLTLu.RPT", "ELEMLTPo.RPT"})
        EXPECT_TRUE(textOf(name).contains("Totale - Elementi: 30")) << name;
}

} // namespace

int main(int argc, char **argv) {
    QApplication app(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
