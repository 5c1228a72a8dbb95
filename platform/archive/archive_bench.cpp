// How long 100,000 books take, beside what SQLite alone needs for the keys of the same statement.
//   archive_bench [TEMPLATE]    default: modello.mdb beside this program
#include "platform/archive/archive.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QFile>
#include <QTemporaryDir>

#include <cstdio>
#include <sqlite3.h>

using namespace archive;

namespace {

double milliseconds(const std::function<void()> &work) {
    double best = 1e9;
    for (int i = 0; i < 5; ++i) {
        QElapsedTimer timer;
        timer.start();
        work();
        best = std::min(best, timer.nsecsElapsed() / 1e6);
    }
    return best;
}

void plain(sqlite3 *file, const char *sql) {
    const auto row = [](void *, int, char **, char **) { return 0; };
    char *message = nullptr;
    if (sqlite3_exec(file, sql, row, nullptr, &message) != SQLITE_OK) qFatal("%s: %s", sql, message);
}

long residentKilobytes() {
    QFile status("/proc/self/statm");
    return status.open(QIODevice::ReadOnly) ? status.readAll().split(' ')[1].toLong() * 4 : 0;
}

const char *books = R"(
BEGIN;
INSERT INTO MAIN (TipoRac, RacID, Cod, Titolo, TABAutoreID, TABGenereID, Anno, Valore, Note)
  WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 100000)
  SELECT 0, i, 'L' || i, substr('Perché la rosa è così bella e strana', 1 + i * 7 % 20) || ' ' || (i * 7919 % 100000),
    1 + i % 300, 1 + i % 700, 1900 + i % 100, i % 90, hex(zeroblob(500)) FROM n;
INSERT INTO LIB (ID, SottoTitolo) SELECT RacID, 'Volume ' || RacID FROM MAIN;
COMMIT;
)";

} // namespace

int main(int argc, char **argv) {
    QCoreApplication application(argc, argv);
    const QString model = argc > 1 ? argv[1] : QCoreApplication::applicationDirPath() + "/modello.mdb";
    QTemporaryDir folder;
    const QString path = folder.filePath("libri.mdb");
    copy(model, path);
    sqlite3 *file = nullptr;
    sqlite3_open(path.toUtf8(), &file);
    plain(file, books);
    const DatabasePtr db = Database::open(path);

    const struct {
        const char *name, *clause;
    } cases[] = {
        {"open", ""},
        {"order by title", " ORDER BY Titolo"},
        {"order by author", " ORDER BY Autore DESC "},
        {"order by year", " ORDER BY Anno"},
        {"filter", " WHERE (MAIN.Titolo Like '*ROSA*')"},
    };
    std::printf("%-18s %10s %10s %6s\n", "100,000 books", "here ms", "SQLite ms", "ratio");
    for (const auto &[name, clause] : cases) {
        const QByteArray keys =
            QByteArray("SELECT \"MAIN.ID\" FROM Q_LIB") +
            QByteArray(clause).replace("MAIN.Titolo Like '*ROSA*'", "Titolo LIKE '%ROSA%'");
        const double theirs = milliseconds([&] { plain(file, keys); });
        const double ours = milliseconds([&] {
            const RecordsetPtr set = db->dynaset(QString("SELECT * FROM Q_LIB") + clause);
            set->moveLast();
            set->field("Titolo");
        });
        std::printf("%-18s %10.1f %10.1f %6.2f\n", name, ours, theirs, ours / theirs);
    }

    const RecordsetPtr set = db->dynaset("SELECT * FROM Q_LIB");
    const double last = milliseconds([&] {
        set->moveFirst();
        set->moveLast();
        set->field("Titolo");
    });
    const double find = milliseconds([&] {
        set->moveFirst();
        set->find(Recordset::Next, "MAIN.Titolo Like '*nulla*'");
    });
    const double theirs =
        milliseconds([&] { plain(file, "SELECT \"MAIN.ID\" FROM Q_LIB WHERE Titolo LIKE '%nulla%'"); });
    std::printf("%-18s %10.3f\n", "jump to last row", last);
    std::printf("%-18s %10.1f %10.1f %6.2f\n", "find nothing", find, theirs, find / theirs);

    const long before = residentKilobytes();
    for (int row = 0; row < set->count(); ++row)
        set->fieldAt(row, "Note");
    std::printf("reading 100 MB of notes added %ld KB of memory\n", residentKilobytes() - before);
    sqlite3_close(file);
}
