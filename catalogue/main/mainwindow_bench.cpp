// How long the main window takes with 100,000 books, painting included, beside what SQLite alone needs for
// the keys of the same statement.
#include "catalogue/main/mainwindow.h"

#include "platform/forms/answers.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <QTest>

#include <cstdio>
#include <sqlite3.h>

using namespace catalogue;

namespace {

const char *books = R"(
BEGIN;
CREATE TEMP TABLE voice AS SELECT row_number() OVER () AS n, ID, TipoTab FROM TAB WHERE TipoRac = 0;
INSERT INTO MAIN (TipoRac, RacID, Cod, Titolo, TABAutoreID, TABGenereID, TABEditoreID, Anno, Valore, Note)
  WITH RECURSIVE n(i) AS (SELECT 1001 UNION ALL SELECT i + 1 FROM n WHERE i < 101000)
  SELECT 0, i, 'L' || i, 'Libro ' || (i * 7919 % 100000),
    (SELECT ID FROM voice WHERE n = 1 + i % 90), (SELECT ID FROM voice WHERE n = 1 + i % 70),
    (SELECT ID FROM voice WHERE n = 1 + i % 50), 1900 + i % 100, i % 90 * 1000, hex(zeroblob(300)) FROM n;
INSERT INTO LIB (ID, SottoTitolo) SELECT RacID, 'Volume ' || RacID FROM MAIN WHERE RacID > 1000;
UPDATE CONT SET ID = 101000;
COMMIT;
)";

// The best of five.
double milliseconds(const std::function<void()> &work, const std::function<void()> &before = [] {}) {
    double best = 1e9;
    for (int i = 0; i < 5; ++i) {
        before();
        QElapsedTimer timer;
        timer.start();
        work();
        best = std::min(best, timer.nsecsElapsed() / 1e6);
    }
    return best;
}

void plain(sqlite3 *file, const QString &sql) {
    const auto row = [](void *, int, char **, char **) { return 0; };
    char *message = nullptr;
    if (sqlite3_exec(file, sql.toUtf8(), row, nullptr, &message) != SQLITE_OK)
        qFatal("%s: %s", qPrintable(sql), message);
}

void print(const QString &name, double ours, double theirs) {
    std::printf("%-28s %10.1f %10.1f %6.2f\n", qPrintable(name), ours, theirs, ours / theirs);
}

} // namespace

int main(int argc, char **argv) {
    QApplication application(argc, argv);
    QApplication::setQuitOnLastWindowClosed(false);
    forms::prepareApplication();
    forms::Answers user;
    QTemporaryDir folder;
    const QString path = folder.filePath("libri.mdb");
    archive::copy(PROGRAMS "/esempi.db", path);
    sqlite3 *file = nullptr;
    sqlite3_open(path.toUtf8(), &file);
    plain(file, books);

    frmMain window;
    if (!window.bApriDB(Apertura::Percorso, path, false)) return 1;
    window.Avvia();
    const auto repaint = [] { QApplication::processEvents(); };
    std::printf("%-28s %10s %10s %6s\n", "100,000 books", "window ms", "SQLite ms", "ratio");
    const QString keys = "SELECT \"MAIN.ID\" FROM Q_LIB";
    const double theirs = milliseconds([&] { plain(file, keys); });
    const auto open = [&] {
        window.SelezionaRaccolta(0);
        repaint();
    };
    print("change to the collection", milliseconds(open, [&] { window.SelezionaRaccolta(5); }), theirs);

    forms::Grid *grid = window.grid();
    const auto last = [&] {
        QTest::keyClick(grid, Qt::Key_End, Qt::ControlModifier);
        repaint();
    };
    print("jump to the last row", milliseconds(last, [&] { window.list()->moveTo(0); }), theirs);
    // No text begins with it: all are looked at.
    for (int column = 0; column < grid->columnCount(); ++column) {
        const QString text =
            QString("SELECT \"MAIN.ID\" FROM Q_LIB WHERE %1 LIKE '~%'").arg(grid->dataField(column));
        const auto type = [&] {
            grid->setCurrentIndex(grid->model()->index(5, column));
            grid->keyboardSearch({});
            QTest::keyClick(grid, '~');
            repaint();
        };
        print("type in " + grid->title(column), milliseconds(type), milliseconds([&] { plain(file, text); }));
    }
    for (int column = 0; column < grid->columnCount(); ++column) {
        const QString order = keys + " ORDER BY " + grid->dataField(column);
        const auto click = [&] {
            emit grid->headClick(column);
            repaint();
        };
        print("order by " + grid->title(column), milliseconds(click),
              milliseconds([&] { plain(file, order); }));
    }
    sqlite3_close(file);
    window.close();
}
