#include "platform/archive/archive.h"

#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>
#include <sqlite3.h>

using namespace archive;

namespace {

// A small archive of the catalogue's shape: items in two tables, joined by a stored query.
const char *schema = R"(
CREATE TABLE MAIN (ID INTEGER PRIMARY KEY AUTOINCREMENT, RacID INTEGER, Titolo TEXT(100) COLLATE NOCASE,
                   Autore INTEGER, Valore REAL, DtaAcq DATE);
CREATE UNIQUE INDEX MAIN_2 ON MAIN (RacID);
CREATE TABLE LIB (ID INTEGER PRIMARY KEY, SottoTitolo TEXT COLLATE NOCASE);
CREATE TABLE TAB (ID INTEGER PRIMARY KEY, TipoTab TEXT COLLATE NOCASE, TipoRac INTEGER, "Desc" TEXT COLLATE NOCASE,
                  "Default" BOOL);
CREATE INDEX TAB_2 ON TAB (TipoTab, TipoRac, "Desc");
CREATE VIEW Q_LIB AS SELECT MAIN.ID AS "MAIN.ID", RacID, Titolo, Autore, Valore, DtaAcq, LIB.ID AS "LIB.ID", SottoTitolo,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.Autore) AS NomeAutore FROM MAIN JOIN LIB ON LIB.ID = MAIN.RacID;
INSERT INTO MAIN VALUES (1, 11, 'La rosa', 1, 10, 100), (2, 12, 'È notte', 2, 20, 200), (3, 13, '100% vero', 0, 30, NULL),
                        (4, 14, 'rosa_rossa', 2, 40, 300), (5, 15, 'Fiore', NULL, 50, 400);
INSERT INTO LIB VALUES (11, 'uno'), (12, NULL), (13, ''), (14, 'due'), (15, 'tre');
INSERT INTO TAB VALUES (1, 'AUTORE', 0, 'Bo', 0), (2, 'AUTORE', 0, 'Àvila', -1), (3, 'AUTORE', 2, 'Altro', 0),
                       (4, 'GENERE', 0, 'Giallo', 0), (5, 'AUTORE', 0, NULL, 0);
)";

class ArchiveTest : public testing::Test {
protected:
    void SetUp() override {
        path = folder.filePath("prova.mdb");
        plain(schema);
        db = Database::open(path);
    }

    void plain(const char *sql) {
        sqlite3 *file = nullptr;
        ASSERT_EQ(sqlite3_open(path.toUtf8(), &file), SQLITE_OK);
        char *message = nullptr;
        EXPECT_EQ(sqlite3_exec(file, sql, nullptr, nullptr, &message), SQLITE_OK) << message;
        sqlite3_close(file);
    }

    QString titles(const QString &sql) { return titles(db->dynaset(sql)); }
    QString titles(const RecordsetPtr &set) {
        QStringList found;
        for (int i = 0; i < set->count(); ++i)
            found << set->fieldAt(i, "titolo").toString();
        return found.join('|');
    }

    QTemporaryDir folder;
    QString path;
    DatabasePtr db;
};

Error::Kind errorOf(const std::function<void()> &work) {
    try {
        work();
    } catch (const Error &error) {
        return error.kind;
    }
    ADD_FAILURE() << "nothing failed";
    return Error::General;
}

TEST_F(ArchiveTest, ClausesMeanWhatTheySay) {
    const struct {
        const char *clause, *found;
    } cases[] = {
        {"WHERE MAIN.Titolo LIKE '*ROSA*'", "La rosa|rosa_rossa"},
        {"WHERE Main.titolo Like 'è*'", "È notte"},
        {"WHERE MAIN.Titolo = 'è NOTTE'", "È notte"},
        {"WHERE MAIN.Titolo = 'la ROSA'", "La rosa"},
        {"WHERE MAIN.Titolo <> 'è notte' AND MAIN.Valore < 40", "La rosa|100% vero"},
        {"WHERE MAIN.Titolo Like '*%*'", "100% vero"},
        {"WHERE MAIN.Titolo Like '????_rossa'", "rosa_rossa"},
        {"WHERE MAIN.Titolo Like '*[a]*'", ""},
        {"WHERE ((LIB.SottoTitolo = '' or LIB.SottoTitolo Is Null) )", "È notte|100% vero"},
        {"WHERE (MAIN.Autore <> 0)", "La rosa|È notte|rosa_rossa"},
        {"WHERE MAIN.DtaAcq >= 200 ORDER BY MAIN.DtaAcq DESC ", "Fiore|rosa_rossa|È notte"},
        {"ORDER BY Titolo", "100% vero|È notte|Fiore|La rosa|rosa_rossa"},
        {"ORDER BY NomeAutore DESC , MAIN.ID DESC ", "La rosa|rosa_rossa|È notte|Fiore|100% vero"},
        {"WHERE LIB.ID = 14;", "rosa_rossa"},
    };
    for (const auto &[clause, found] : cases)
        EXPECT_EQ(titles(QString("SELECT * FROM Q_LIB  ") + clause), found) << clause;
}

// Pasted from web pages and other systems, texts have marks and blanks that no key writes.
TEST_F(ArchiveTest, TextsFromElsewhereAreFoundByWhatPeopleType) {
    db->execute("UPDATE MAIN SET Titolo = CASE ID WHEN 1 THEN ? WHEN 2 THEN ? WHEN 3 THEN ? WHEN 4 THEN ? "
                "ELSE 'L''amica zeta' END",
                {"L’amica\u00a0beta", "Perche\u0301 no", "cioc\u00adcolato\u200b", "Perché sì"});
    const struct {
        const char *clause, *found;
    } cases[] = {
        {"Titolo LIKE '*l''amica b*'", "1"}, {"Titolo = 'L''AMICA BETA'", "1"},
        {"Titolo LIKE 'l’amica*'", "1|5"},   {"Titolo LIKE 'PERCHÉ*'", "2|4"},
        {"Titolo = 'Cioccolato'", "3"},      {"Titolo <> 'cioccolato' AND Titolo <> 'perché no'", "1|5|4"},
    };
    for (const auto &[clause, found] : cases) {
        const RecordsetPtr set =
            db->dynaset(QString("SELECT * FROM Q_LIB WHERE ") + clause + " ORDER BY Titolo");
        QStringList ids;
        for (int row = 0; row < set->count(); ++row)
            ids << set->fieldAt(row, "MAIN.ID").toString();
        EXPECT_EQ(ids.join('|'), found) << clause;
        EXPECT_TRUE(db->snapshot("SELECT * FROM Q_LIB")->find(Recordset::First, clause));
    }
    EXPECT_EQ(db->value("SELECT Titolo FROM MAIN WHERE ID = 1"), "L’amica\u00a0beta") << "as it was stored";
}

// Else a report would begin the group of each of them again and again.
TEST_F(ArchiveTest, TextsThatDifferInAccentsOrCaseStayTogether) {
    db->execute(
        "UPDATE LIB SET SottoTitolo = CASE ID WHEN 13 THEN 'Perugia' WHEN 12 THEN 'Peru' WHEN 14 THEN 'Peru' "
        "ELSE 'Perù' END");
    const RecordsetPtr set = db->dynaset("SELECT * FROM Q_LIB ORDER BY SottoTitolo, Titolo");
    QStringList found;
    for (int row = 0; row < set->count(); ++row)
        found << set->fieldAt(row, "SottoTitolo").toString();
    EXPECT_EQ(found.join('|'), "Peru|Peru|Perù|Perù|Perugia");
}

TEST_F(ArchiveTest, TextsThatAreNoUtf8AreBorne) {
    db->close();
    plain("UPDATE MAIN SET Titolo = CAST(x'F7BFBFBFF4908080C3' AS TEXT) WHERE ID < 3");
    db = Database::open(path);
    EXPECT_EQ(db->dynaset("SELECT * FROM Q_LIB WHERE Titolo LIKE '*è*' ORDER BY Titolo")->count(), 0);
    EXPECT_EQ(db->dynaset("SELECT * FROM Q_LIB ORDER BY Titolo")->count(), 5);
}

TEST_F(ArchiveTest, WrongStatementsAreErrors) {
    for (const char *sql :
         {"SELECT * FROM NESSUNA", "SELECT * FROM Q_LIB WHERE Titolo = 'aperto",
          "SELECT * FROM Q_LIB; DROP TABLE MAIN", "SELECT * FROM Q_LIB WHERE Titolo LIKE Autore",
          "SELECT * FROM Q_LIB ORDER BY", ""})
        EXPECT_EQ(errorOf([&] { db->dynaset(sql); }), Error::General) << sql;
    EXPECT_EQ(db->value("SELECT count(*) FROM MAIN"), 5);
}

TEST_F(ArchiveTest, AQueryOverTwoTablesIsWrittenToBoth) {
    const RecordsetPtr set = db->dynaset("SELECT * FROM Q_LIB WHERE MAIN.Valore < 25");
    set->addNew();
    set->setField("RacID", 20);
    set->setField("LIB.ID", 20);
    set->setField("Titolo", "Nuovo");
    set->setField("SottoTitolo", "sotto");
    EXPECT_EQ(errorOf([&] { set->setField("NomeAutore", "x"); }), Error::General);
    set->update();
    EXPECT_EQ(set->field("Titolo"), "La rosa");
    set->setBookmark(set->lastModified());
    EXPECT_EQ(set->field("Titolo"), "Nuovo");
    EXPECT_EQ(set->row(), 2);

    set->edit();
    set->setField("sottotitolo", QVariant());
    set->setField("Valore", 7.5);
    set->update();
    EXPECT_EQ(db->value("SELECT Valore FROM MAIN WHERE RacID = 20"), 7.5);
    EXPECT_FALSE(db->value("SELECT SottoTitolo FROM LIB WHERE ID = 20").isValid());

    set->remove();
    EXPECT_TRUE(set->eof());
    EXPECT_EQ(db->value("SELECT count(*) FROM LIB"), 5);

    // The second table refuses its row: the first one keeps none either, and the edit goes on.
    set->addNew();
    set->setField("RacID", 99);
    set->setField("LIB.ID", 11);
    EXPECT_EQ(errorOf([&] { set->update(); }), Error::Constraint);
    EXPECT_TRUE(set->adding());
    EXPECT_EQ(db->value("SELECT count(*) FROM MAIN"), 5);
    EXPECT_EQ(set->count(), 2);
}

TEST_F(ArchiveTest, FindMovesOnlyToAMatch) {
    const RecordsetPtr sets[] = {db->dynaset("SELECT * FROM Q_LIB ORDER BY Titolo"),
                                 db->snapshot("SELECT * FROM Q_LIB ORDER BY Titolo")};
    for (const RecordsetPtr &set : sets) {
        EXPECT_TRUE(set->find(Recordset::First, "MAIN.Titolo Like '*ros*'"));
        const QVariant first = set->field("Titolo");
        EXPECT_TRUE(set->find(Recordset::Next, "MAIN.Titolo Like '*ros*'"));
        EXPECT_NE(set->field("Titolo"), first);
        EXPECT_FALSE(set->find(Recordset::Next, "MAIN.Titolo Like '*ros*'"));
        EXPECT_NE(set->field("Titolo"), first);
        EXPECT_TRUE(set->find(Recordset::Previous, "Titolo = 'la ROSA'"));
        EXPECT_TRUE(set->find(Recordset::Last, "MAIN.ID = 2"));
        EXPECT_EQ(set->field("Titolo"), "È notte");
    }
    EXPECT_EQ(errorOf([&] {
                  sets[1]->edit();
                  sets[1]->setField("Titolo", "x");
              }),
              Error::General);
}

// They lie in files from anybody.
TEST_F(ArchiveTest, QueriesWithoutAnEndAreRefusedOrCanBeStopped) {
    db->close();
    plain("CREATE VIEW Q_MAI AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT i "
          "FROM n;"
          "CREATE VIEW Q_POI AS SELECT * FROM Q_MAI;"
          "CREATE VIEW Q_A AS SELECT a.ID FROM MAIN a, MAIN b, MAIN c, MAIN d, MAIN e, MAIN f;"
          "CREATE VIEW Q_B AS SELECT a.ID FROM Q_A a, Q_A b, Q_A c, Q_A d WHERE a.ID + b.ID + c.ID + d.ID < "
          "0;");
    db = Database::open(path);
    for (const char *view : {"Q_MAI", "Q_POI"})
        EXPECT_EQ(errorOf([&] { db->snapshot(QString("SELECT * FROM ") + view); }), Error::Invalid);
    int asked = 0;
    db->setStop([&] {
        EXPECT_EQ(errorOf([&] { db->value("SELECT 1"); }), Error::InUse) << "not meanwhile";
        return ++asked == 3;
    });
    EXPECT_EQ(errorOf([&] { db->snapshot("SELECT * FROM Q_B"); }), Error::Stopped);
    db->setStop({});
    EXPECT_EQ(db->value("SELECT count(*) FROM MAIN"), 5);
}

TEST_F(ArchiveTest, FindCrossesALongList) {
    db->execute("WITH RECURSIVE n(i) AS (SELECT 1000 UNION ALL SELECT i + 1 FROM n WHERE i < 3000) "
                "INSERT INTO MAIN (RacID, Titolo) SELECT i, 'Titolo ' || i FROM n");
    const RecordsetPtr set = db->dynaset("SELECT * FROM MAIN");
    EXPECT_TRUE(set->find(Recordset::First, "Titolo = 'Titolo 2500'"));
    EXPECT_TRUE(set->find(Recordset::Previous, "Titolo = 'Titolo 1100'"));
    EXPECT_EQ(set->field("RacID"), 1100);
    EXPECT_FALSE(set->find(Recordset::Previous, "Titolo = 'Titolo 2500'"));

    for (const RecordsetPtr &rows : {set, db->snapshot("SELECT * FROM MAIN")}) {
        const auto rowWith = [&](int from, const QString &title) {
            const int row = rows->rowWith(
                from, "Titolo", [&](const QVariant &value) { return value.toString().startsWith(title); });
            return row < 0 ? QString() : rows->fieldAt(row, "Titolo").toString();
        };
        EXPECT_EQ(rowWith(0, "Titolo 10"), "Titolo 1000") << "near";
        EXPECT_EQ(rowWith(0, "Titolo 25"), "Titolo 2500");
        EXPECT_EQ(rowWith(1800, "Titolo 25"), "Titolo 2500") << "from the beginning again";
        EXPECT_EQ(rowWith(1800, "nessuno"), "");
        EXPECT_EQ(rowWith(-1, "T"), "");
    }
}

TEST_F(ArchiveTest, ATablesRowsAreFoundAddedAndRemoved) {
    const RecordsetPtr tab = db->dynaset("SELECT * FROM TAB");
    EXPECT_TRUE(tab->find(Recordset::First, "[Desc] = 'Altro'"));
    EXPECT_EQ(tab->field("Desc"), "Altro");
    tab->addNew();
    tab->setField("TipoTab", "ZONA");
    tab->setField("Default", true);
    tab->update();
    tab->setBookmark(tab->lastModified());
    EXPECT_EQ(tab->field("TipoTab"), "ZONA");
    EXPECT_EQ(tab->field("Default"), -1);
    EXPECT_EQ(tab->row(), 5);
    tab->remove();
    EXPECT_EQ(tab->count(), 5);
}

TEST_F(ArchiveTest, ClonesShareRowsAndNotTheirPlace) {
    const RecordsetPtr set = db->dynaset("SELECT * FROM Q_LIB");
    set->moveLast();
    const RecordsetPtr clone = set->clone();
    EXPECT_EQ(clone->row(), 4);
    clone->moveTo(0);
    clone->remove();
    EXPECT_EQ(set->row(), 3);
    EXPECT_EQ(set->field("Titolo"), "Fiore");
    EXPECT_EQ(clone->field("Titolo"), "È notte");
    set->moveNext();
    EXPECT_TRUE(set->eof());
    set->moveNext();
    set->moveLast();
    EXPECT_EQ(set->field("Titolo"), "Fiore");
    set->moveTo(-1);
    EXPECT_TRUE(set->bof());
    EXPECT_EQ(errorOf([&] { set->field("Titolo"); }), Error::General);
}

TEST_F(ArchiveTest, AnEditThatCannotBeWrittenKeepsTheCursor) {
    const RecordsetPtr set = db->dynaset("SELECT * FROM Q_LIB");
    const auto refusal =
        QObject::connect(set.get(), &Recordset::aboutToMove, [] { throw Error(Error::Full, 13, "pieno"); });
    for (const std::function<void()> &move :
         {std::function([&] { set->moveNext(); }), std::function([&] { set->moveLast(); }),
          std::function([&] { set->find(Recordset::Next, "1 = 1"); })})
        EXPECT_EQ(errorOf(move), Error::Full);
    QObject::disconnect(refusal);
    EXPECT_EQ(set->row(), 0);
}

// What is typed into a new row would be lost, or reach the one in its place.
TEST_F(ArchiveTest, ACurrentRowStaysThoughTheConditionsDoNotHoldForIt) {
    const RecordsetPtr set = db->dynaset("SELECT * FROM Q_LIB WHERE MAIN.Valore > 15 ORDER BY MAIN.Valore");
    set->addNew();
    set->setField("RacID", 20);
    set->setField("LIB.ID", 20);
    set->update();
    set->setBookmark(set->lastModified());
    const QVariant row = set->bookmark();

    plain("UPDATE MAIN SET Titolo = 'altrove' WHERE ID = 2");
    EXPECT_TRUE(set->follow());
    EXPECT_FALSE(set->follow());
    EXPECT_EQ(set->bookmark(), row);
    db->execute("CREATE TRIGGER full BEFORE UPDATE ON MAIN BEGIN SELECT RAISE(ABORT, 'disco pieno'); END");
    set->edit();
    set->setField("Titolo", "Nuovo");
    EXPECT_EQ(errorOf([&] { set->update(); }), Error::Constraint);
    EXPECT_TRUE(set->editing());
    EXPECT_EQ(set->bookmark(), row);
    db->execute("DROP TRIGGER full");
    set->update();
    EXPECT_EQ(db->value("SELECT Titolo FROM MAIN WHERE RacID = 20"), "Nuovo");

    set->moveTo(0);
    plain("UPDATE MAIN SET Valore = 0 WHERE ID = 2");
    EXPECT_TRUE(set->follow());
    EXPECT_EQ(titles(set), "altrove|100% vero|rosa_rossa|Fiore") << "it stays while it is current only";
    set->requery();
    EXPECT_EQ(titles(set), "100% vero|rosa_rossa|Fiore");
    plain("DELETE FROM MAIN WHERE ID = 3");
    EXPECT_TRUE(set->follow());
    EXPECT_EQ(titles(set), "rosa_rossa|Fiore");
}

TEST_F(ArchiveTest, TransactionsAreWholeOrNothing) {
    const RecordsetPtr set = db->dynaset("SELECT * FROM Q_LIB");
    set->moveLast();
    EXPECT_THROW(db->transaction([&] {
        set->moveTo(0);
        set->remove();
        throw std::runtime_error("stop");
    }),
                 std::runtime_error);
    EXPECT_EQ(titles(set), "La rosa|È notte|100% vero|rosa_rossa|Fiore");

    db->transaction([&] {
        db->execute("UPDATE MAIN SET Titolo = ? WHERE ID = 1", {"esterno"});
        try {
            db->transaction([&] {
                db->execute("DELETE FROM MAIN");
                throw std::runtime_error("stop");
            });
        } catch (const std::exception &) {
        }
    });
    EXPECT_EQ(titles(set), "esterno|È notte|100% vero|rosa_rossa|Fiore");
}

TEST_F(ArchiveTest, StoredQueriesStayReadableElsewhere) {
    const QString roses =
        "SELECT * FROM Q_LIB  WHERE (MAIN.Titolo Like '*O''N*' or MAIN.Titolo Like '*rosa*') "
        "ORDER BY MAIN.ID DESC ";
    db->setQuery("Q_REP_0", roses);
    db->setQuery("Q_TOT", "SELECT MAIN.Autore AS TabID,  Count(Main.ID) AS TotQuantita,  Sum(Valore) AS "
                          "TotValore  FROM Q_REP_0  "
                          "GROUP BY MAIN.Autore ORDER BY MAIN.Autore");
    EXPECT_EQ(titles("SELECT * FROM Q_REP_0"), "rosa_rossa|La rosa");
    EXPECT_EQ(db->snapshot("SELECT * FROM Q_TOT")->fieldAt(1, "TotValore"), 40.0);
    db->setQuery("Q_REP_1", "SELECT * FROM Q_LIB ORDER BY MAIN.Titolo DESC");
    for (const RecordsetPtr &set :
         {db->dynaset("SELECT * FROM Q_REP_1"), db->snapshot("SELECT * FROM Q_REP_1"),
          db->snapshot("SELECT Titolo FROM Q_LIB ORDER BY Titolo DESC")})
        EXPECT_EQ(titles(set), "rosa_rossa|La rosa|Fiore|È notte|100% vero");
    EXPECT_EQ(errorOf([&] { db->setQuery("Q_TOT", "SELECT nulla FROM Q_REP_0"); }), Error::General);
    EXPECT_EQ(db->snapshot("SELECT * FROM Q_TOT")->count(), 2);
    const auto other = Database::open(path);
    other->transaction([&] { db->setQuery("Q_REP_0", roses); }); // it stands there
    other->close();
    db->close();
    plain("CREATE TABLE prova AS SELECT * FROM Q_REP_0, Q_TOT");
}

TEST_F(ArchiveTest, AnArchiveThatWasReplacedWhileOpenTellsWhatToDo) {
    const QString old = path + ".old";
    if (std::rename(qPrintable(path), qPrintable(old)) != 0)
        GTEST_SKIP() << "some folders of Windows keep what is open";
    ASSERT_TRUE(QFile::copy(old, path));
    try {
        db->execute("UPDATE MAIN SET Titolo = 'x'");
        ADD_FAILURE() << "written to a file that is gone";
    } catch (const Error &error) {
        EXPECT_EQ(error.kind, Error::ReadOnly);
        EXPECT_TRUE(error.description.contains("riavviare")) << error.what();
    }
}

TEST_F(ArchiveTest, ClosingEndsEveryRecordset) {
    const RecordsetPtr set = db->dynaset("SELECT * FROM Q_LIB"), other = set->clone();
    int told = 0;
    QObject::connect(set.get(), &Recordset::closed, [&] { ++told; });
    db->close();
    EXPECT_EQ(told, 1);
    EXPECT_EQ(errorOf([&] { other->moveNext(); }), Error::Closed);
    EXPECT_EQ(errorOf([&] { other->clone(); }), Error::Closed);
    EXPECT_EQ(errorOf([&] { db->value("SELECT 1"); }), Error::Closed);
}

TEST_F(ArchiveTest, OpensArchivesOnly) {
    const auto write = [&](const char *name, const QByteArray &bytes) {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
        return file.fileName();
    };
    const auto opening = [](const QString &file) { return errorOf([&] { Database::open(file); }); };
    EXPECT_EQ(opening(folder.filePath("manca.mdb")), Error::Missing);
    EXPECT_FALSE(QFile::exists(folder.filePath("manca.mdb")));
    EXPECT_EQ(opening(folder.path()), Error::Missing);
    EXPECT_EQ(opening(write("vuoto.mdb", "")), Error::NotAnArchive);
    EXPECT_EQ(opening(write("altro.mdb", QByteArray(5000, 'x'))), Error::NotAnArchive);
    QFile whole(path);
    ASSERT_TRUE(whole.open(QIODevice::ReadOnly));
    QByteArray bytes = whole.readAll();
    EXPECT_EQ(opening(write("rotto.mdb", bytes.replace(100, 2000, QByteArray(2000, '\x7f')))),
              Error::Damaged);
}

} // namespace
