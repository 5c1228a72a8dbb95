#include "catalogue/exchange/exchange.h"

#include "catalogue/core/tables.h"
#include "catalogue/main/program_test.h"

#include <QBuffer>
#include <QJsonArray>
#include <QJsonDocument>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

using namespace catalogue;

namespace {

class Exchange : public ProgramTest {
protected:
    QByteArray written(const QString &name) {
        QFile file(folder.filePath(name));
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }
    void write(const QString &name, const QByteArray &bytes) {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
    }
    // The rows that Python's csv module reads.
    QJsonArray csv(const QString &name, const QString &separator = ";") {
        QProcess python;
        python.start("python3", {"-c",
                                 "import csv, json, sys\n"
                                 "with open(sys.argv[1], encoding='utf-8', newline='') as f:\n"
                                 "  print(json.dumps(list(csv.reader(f, delimiter=sys.argv[2]))))",
                                 folder.filePath(name), separator});
        python.waitForFinished();
        EXPECT_EQ(python.readAllStandardError(), "");
        return QJsonDocument::fromJson(python.readAllStandardOutput()).array();
    }
    void exportTo(const QString &file, const std::function<void(QWidget *)> &options = {}) {
        user.files = {file};
        inDialog([=, this](QWidget *dialog) {
            if (options) options(dialog);
            picture(dialog, "esporta");
            press(dialog, "cmdEsporta");
            if (dialog->isVisible()) press(dialog, "cmdEsci");
        });
        menu("mnuEsporta");
    }
    int books = 0;
    // The address book of an organiser.
    QString addressBook(const QString &version, const QString &entries) {
        const QString file = folder.filePath(QString("rubrica%1.arc").arg(++books));
        QProcess::execute(
            "sqlite3",
            {file,
             "CREATE TABLE CFG (dsc TEXT, nVal REAL, sVal TEXT); CREATE UNIQUE INDEX CFG_00i ON CFG (dsc);"
             "INSERT INTO CFG VALUES ('ALTRO', 9, ''), ('VERSIONEDB', " +
                 version +
                 ", '');"
                 "CREATE TABLE RUB (den TEXT, ind TEXT, Cap TEXT, Cit TEXT, Prv TEXT, Tel1 TEXT, Tel2 TEXT, "
                 "Fax TEXT, Rif TEXT, Dsc1 TEXT, Dsc2 TEXT, nte TEXT, Lib TEXT);" +
                 entries});
        return file;
    }
};

const char *success = "Esportazione terminata con successo!";

} // namespace

TEST_F(Exchange, AnotherReaderGetsTheArchivesValuesInEveryCollection) {
    const QString hard = " \"A;B\" è, 'c' \n d € Ω ";
    for (int collection = 0; collection < 8; ++collection) {
        window->SelezionaRaccolta(collection);
        window->list()->edit();
        window->list()->setField("Note", hard);
        window->list()->update();
        session().clauses[size_t(collection)].filter = " WHERE (MAIN.Cod = 'nessuno')"; // has no say here
        exportTo(folder.filePath("r.txt"));

        const auto &fields = aCampi[collection];
        const auto rows = session().dbArchivio->dynaset("SELECT * FROM " + aRaccolte[collection].query);
        const QJsonArray lines = csv("r.txt");
        ASSERT_EQ(lines.size(), rows->count() + 1);
        for (int field = 0; field < fields.size(); ++field) {
            EXPECT_EQ(lines[0][field].toString(), fields[field].caption);
            for (int row = 0; row < rows->count(); ++row) {
                const QVariant value = rows->fieldAt(row, fields[field].column);
                QString expected = value.toString();
                if (fields[field].kind == "TXTSTR")
                    expected =
                        expected == hard ? "\"A;B\" è, 'c'   d € Ω" : expected.replace('\n', ' ').trimmed();
                else if (fields[field].kind == "CBO")
                    expected = session()
                                   .dbArchivio->value("SELECT [Desc] FROM TAB WHERE ID = ?", {value})
                                   .toString();
                else if (fields[field].kind == "TXTNUM")
                    expected = value.isNull() ? "0" : expected.replace('.', ',');
                else if (fields[field].kind == "TXTDTA")
                    expected =
                        value.isNull() ? "" : archive::dateFromDays(value.toInt()).toString("dd-MM-yyyy");
                else if (fields[field].kind == "CHK")
                    expected = value.toInt() ? "Si" : "No";
                else
                    expected = QTime(0, 0).addSecs(value.toInt()).toString("HH:mm:ss");
                EXPECT_EQ(lines[row + 1][field].toString().trimmed(), expected)
                    << fields[field].caption.toStdString();
            }
        }
    }
    EXPECT_EQ(user.messages.count(success), 8);
    EXPECT_EQ(user.messages.size(), 8);
}

TEST_F(Exchange, SeparatorsInsideNumbersTimesAndCaptionsDoNotSplitThem) {
    auto &db = *session().dbArchivio;
    db.execute("UPDATE MAIN SET Valore = 1.5, DtaAcq = 40000");
    db.execute("UPDATE AUD SET Durata = 90061");
    window->SelezionaRaccolta(2);
    for (const char *separator : {",", "-", ":", "."}) {
        exportTo(folder.filePath("s.txt"),
                 [=](QWidget *dialog) { control<QLineEdit>(dialog, "txtSep")->setText(separator); });
        const QJsonArray lines = csv("s.txt", separator);
        QHash<QString, QString> values;
        for (int field = 0; field < aCampi[2].size(); ++field) {
            EXPECT_EQ(lines[0][field].toString(), aCampi[2][field].caption);
            values[aCampi[2][field].column] = lines[1][field].toString();
        }
        EXPECT_EQ(values["Valore"], "1,5");
        EXPECT_EQ(values["DtaAcq"], "06-07-2009");
        EXPECT_EQ(values["Durata"], "25:01:01");
    }
}

TEST_F(Exchange, TheOptionsShapeTheText) {
    auto &db = *session().dbArchivio;
    db.execute("DELETE FROM MAIN WHERE TipoRac = 0 AND RacID <> (SELECT min(ID) FROM LIB)");
    db.execute("UPDATE MAIN SET Cod = '\"A\"', Titolo = NULL WHERE TipoRac = 0");
    const auto text = [](const FormatoTesto &format) {
        QBuffer buffer;
        buffer.open(QIODevice::WriteOnly);
        EsportaTesto(0, format, buffer);
        return buffer.data();
    };
    EXPECT_TRUE(text({";", "\"", true, false}).startsWith("\"\"\"A\"\"\";;"));
    EXPECT_TRUE(text({";", "\"", false, false}).startsWith("\"\"A\"\";;"));
    EXPECT_TRUE(text({"|", "", true, false}).startsWith("\"A\"||"));
    EXPECT_TRUE(text({";", "\"", true, true}).startsWith("Codice;Titolo;"));
    EXPECT_EQ(text({}).count("\r\n"), 2);
}

TEST_F(Exchange, AFailedExportSaysSoAndLeavesTheEarlierFile) {
    // The disk is full, or the folder takes no files.
    QFile full("/dev/full");
    ASSERT_TRUE(full.open(QIODevice::WriteOnly | QIODevice::Unbuffered));
    EXPECT_THROW(EsportaTesto(0, {}, full), archive::Error);

    write("prima.txt", "prima");
    exportTo(folder.filePath("nessuna/r.txt"));
    exportTo(path); // the open archive itself
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    const rlimit small{500, usual.rlim_max}; // no more than a few words fit
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    exportTo(folder.filePath("prima.txt"));
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_EQ(user.messages.count(success), 0);
    EXPECT_EQ(user.messages.size(), 3);
    EXPECT_EQ(written("prima.txt"), "prima");
    EXPECT_EQ(sql("PRAGMA integrity_check"), "ok");
    if (::geteuid() != 0) {
        QFile::setPermissions(folder.path(), QFile::ReadOwner | QFile::ExeOwner);
        exportTo(folder.filePath("prima.txt"));
        QFile::setPermissions(folder.path(), QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        EXPECT_EQ(user.messages.size(), 4);
    }
    EXPECT_EQ(written("prima.txt"), "prima");
}

TEST_F(Exchange, AFileOfOnesOwnNameGetsItsExtension) {
    write("Libri per Rosanna.txt", "prima");
    user.answers = {forms::Answer::No};
    exportTo(folder.filePath("Libri per Rosanna"));
    EXPECT_EQ(written("Libri per Rosanna.txt"), "prima");
    for (const QString typed : {"Libri per Rosanna", "Libri del dott. Neri", "Libri 3.12", "libri.csv"})
        exportTo(folder.filePath(typed));
    EXPECT_EQ(
        QDir(folder.path()).entryList({"*ibri*"}, QDir::Files),
        (QStringList{"Libri 3.12.txt", "Libri del dott. Neri.txt", "Libri per Rosanna.txt", "libri.csv"}));
    EXPECT_NE(written("Libri per Rosanna.txt"), "prima");
}

TEST_F(Exchange, TheAddressBookBecomesPeople) {
    const int before = sql("SELECT count(*) FROM PER").toInt();
    user.files = {addressBook("4.0",
                              "INSERT INTO RUB (den, ind, Cap, Cit, Prv, Tel1, Fax, Dsc1, nte, Lib) VALUES "
                              "('D''Amico', 'Via Po 1', '00100', 'Roma', 'RM', '06 1', '06 2', 'Barca', "
                              "'nota', 'libero'), ('Neri', NULL, NULL, NULL, 'ROMA', NULL, NULL, 'barca', "
                              "NULL, NULL), ('Bo', '', '', '', '', '', '', '', '', '');")};
    session().clauses[7].filter = " WHERE (MAIN.Titolo = 'Ferri')"; // it would hide them
    menu("mnuImportaRubZCA3");
    EXPECT_EQ(user.messages, QStringList{"Importazione rubrica eseguita con successo!"});
    EXPECT_EQ(session().iRacCorrente, 7);
    EXPECT_EQ(window->list()->count(), before + 3);
    const QString person = "SELECT Titolo, Indirizzo, cap, Citta, Provincia, Tel1, Tel2, Tel3, t.\"Desc\", "
                           "TABTel2ID, Note, DescLibera, MAIN.Cod = '' FROM MAIN JOIN PER ON PER.ID = RacID "
                           "LEFT JOIN TAB t ON t.ID = TABTel1ID WHERE Titolo = '%1'";
    EXPECT_EQ(sql(person.arg("D''Amico")), "D'Amico|Via Po 1|00100|Roma|RM|06 1||06 2|Barca|0|nota|libero|1");
    EXPECT_EQ(sql(person.arg("Neri")), "Neri||||ROMA||||Barca|0|||1") << "longer than its box";
    EXPECT_EQ(sql("SELECT count(*) FROM TAB WHERE TipoTab = 'TIPOTEL1' AND \"Desc\" = 'barca'"), "1");
}

TEST_F(Exchange, AnAddressBookComesWholeOrNotAtAll) {
    const QString before = sql("SELECT count(*), (SELECT ID FROM CONT) FROM MAIN");
    write("testo.arc", "non e' un archivio");
    const QString noBook = addressBook("4", "DROP TABLE RUB;");
    for (const QString &file : {folder.filePath("testo.arc"), noBook, QString(), addressBook("3.5", ""),
                                addressBook("4", "DROP INDEX CFG_00i;"),
                                // a column is missing: the error comes after the first rows
                                addressBook("4", "INSERT INTO RUB (den) VALUES ('Primo'); ALTER TABLE RUB "
                                                 "DROP COLUMN Lib;")}) {
        user.files = {file};
        menu("mnuImportaRubZCA3");
    }
    EXPECT_EQ(sql("SELECT count(*), (SELECT ID FROM CONT) FROM MAIN"), before);
    for (const QString &message : std::as_const(user.messages))
        EXPECT_FALSE(message.contains("successo")) << message.toStdString();
}
