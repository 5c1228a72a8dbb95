// Catalogue databases: one SQLite file with tables, stored queries and shared cursors over them.
//
// Everything that fails throws archive::Error; nothing is half done then. One thread only.
//
// Values are QVariants: invalid = Null, qlonglong, double, QString. Dates are day numbers (day 0 is
// 30 December 1899), truth values -1 and 0. Column names are matched without regard to case.
//
// An archive may come from anybody: recursive queries that are stored in it, which need never end, are
// refused.
//
// Statements are written in the dialect of the stored clauses and translated here:
//   SELECT * FROM Q_LIB WHERE MAIN.Titolo LIKE '*rosa*' ORDER BY LIB.SottoTitolo
// "table.column" over a stored query names its output column; LIKE takes a text in which * and ? are
// wildcards; [Desc] quotes a name. LIKE, = and the order of rows take texts asTyped() and ignore case, that
// of accented letters included.
#pragma once

#include <QDate>
#include <QObject>
#include <QStringList>
#include <QVariant>

#include <functional>
#include <memory>
#include <stdexcept>

namespace archive {

class Error : public std::runtime_error {
public:
    enum Kind {
        General,
        Missing,
        NotAnArchive,
        Damaged,
        InUse,
        ReadOnly,
        Full,
        Constraint,
        Closed,
        Invalid,
        Stopped
    };
    Error(Kind kind, int number, const QString &description);
    Kind kind;
    int number; // shown to the user as "Codice errore"
    QString description;
};

int daysFromDate(QDate date);
QDate dateFromDays(int days);
// A text literal with its apostrophes doubled; a name in square brackets.
QString quoted(const QString &text);
QString bracketed(const QString &name);
// What people type who look for a text that came from elsewhere: with plain apostrophes and blanks, without
// marks that nobody sees, and with accents on their letters.
QString asTyped(const QString &text);

class Database;
using DatabasePtr = std::shared_ptr<Database>;

// A cursor. A dynaset holds the keys of its rows and fetches rows as they are read, so that its memory does
// not grow with their text; a snapshot is a dynaset that cannot be changed and stays as it was.
class Recordset : public QObject {
    Q_OBJECT
public:
    virtual ~Recordset() = default;

    virtual int count() const = 0;
    virtual bool bof() const = 0;
    virtual bool eof() const = 0;
    bool hasCurrent() const { return !bof() && !eof(); }

    // Moving saves nothing by itself: aboutToMove() lets the bound controls write their changes first, and
    // an Error thrown there keeps the cursor where it is. So does a row of a dynaset that another program has
    // deleted: it leaves the set then, as it does when its update() fails for that reason.
    virtual void moveLast() = 0;
    virtual void moveNext() = 0;
    virtual int row() const = 0; // 0-based place of the current row; -1 without one
    virtual void moveTo(int row) = 0;

    // A row's lasting mark: good until the row is deleted. setBookmark() of a row that is not here throws.
    virtual QVariant bookmark() const = 0;
    virtual QVariant bookmarkAt(int row) const = 0; // without reading the row
    virtual void setBookmark(const QVariant &mark) = 0;
    virtual QVariant lastModified() const = 0;

    // The search starts beside the current row (Next, Previous) or at an end (First, Last). False: no row
    // matches, and the cursor stands where it stood.
    enum Find { First, Last, Next, Previous };
    virtual bool find(Find from, const QString &criterion) = 0;

    virtual QStringList columns() const = 0;
    // The declared type of a column: "INTEGER", "TEXT", "DATE", "TIME", "BOOL", "REAL"...
    virtual QString columnType(const QString &column) const = 0;
    virtual QVariant field(const QString &column) const = 0;
    // A value of any row, without moving: for lists that show rows as they scroll by.
    virtual QVariant fieldAt(int row, const QString &column) const = 0;

    // The first row with such a value, from that row on and then from the beginning; -1: none. One query for
    // all that are not near.
    virtual int rowWith(int from, const QString &column,
                        const std::function<bool(const QVariant &)> &isWanted) const = 0;

    // edit() or addNew(), setField()..., then update() or cancel(). A row of a query over two tables is
    // written to both in one transaction. After addNew() and update() the new row belongs to the set and can
    // be reached by lastModified(); the current row stays the same.
    virtual void edit() = 0;
    virtual void addNew() = 0;
    virtual bool editing() const = 0;
    virtual bool adding() const = 0;
    virtual void setField(const QString &column, const QVariant &value) = 0;
    virtual void update() = 0;
    virtual void cancel() = 0;
    // Deletes the current row, in every table of a query; the next one (or else the end) becomes current.
    virtual void remove() = 0;

    virtual void requery() = 0;
    // Takes up what other programs have written since; false: nothing. Cursors stay on their rows, which only
    // requery() measures by the conditions again. Where one was deleted another takes its place.
    virtual bool follow() { return false; }
    // A second cursor over the same rows, with a place of its own. No statement is run again.
    virtual std::shared_ptr<Recordset> clone() const = 0;
    virtual void close() = 0;

signals:
    void aboutToMove();
    void moved();             // another row, or none, is current
    void rowChanged(int row); // its values changed
    void rowsReset();         // requery, insertion, deletion
    void closed();
};
using RecordsetPtr = std::shared_ptr<Recordset>;

class Database : public std::enable_shared_from_this<Database> {
public:
    virtual ~Database() = default;

    // Opens an existing archive for reading and writing, never creates one. Error kinds tell a missing file,
    // a file that is no archive, a damaged one and one that is in use.
    static DatabasePtr open(const QString &path, bool readOnly = false);

    virtual QString path() const = 0;
    // Closes every recordset too; using one afterwards throws Closed.
    virtual void close() = 0;
    virtual bool isOpen() const = 0;

    virtual RecordsetPtr dynaset(const QString &sql) = 0;
    virtual RecordsetPtr snapshot(const QString &sql) = 0;

    // Runs a statement that changes data; ? takes the values in turn. Returns the number of rows changed.
    virtual int execute(const QString &sql, const QVariantList &values = {}) = 0;
    // The first column of the first row, or an invalid value.
    virtual QVariant value(const QString &sql, const QVariantList &values = {}) = 0;
    virtual qlonglong lastInsertId() const = 0;

    virtual bool hasObject(const QString &name) const = 0;
    // Replaces a stored query. A wrong statement throws, and the old query stays. One that says the same
    // already is left alone: nobody waits for another program's writing then.
    virtual void setQuery(const QString &name, const QString &sql) = 0;
    // Runs a stored action query: a view of the changes to make, with a trigger INSTEAD OF INSERT that makes
    // them.
    virtual void runQuery(const QString &name) = 0;

    // Asked now and then while a statement runs, true ends it with Error::Stopped; nobody may use the archive
    // meanwhile. Empty: not asked.
    virtual void setStop(const std::function<bool()> &isWanted) = 0;

    // Runs work as one transaction; nested calls join the outer one. What work throws undoes all of it.
    virtual void transaction(const std::function<void()> &work) = 0;
};

// While it lives no other program can open the archive. Throws Error::InUse when one has it open. Whatever
// replaces, renames or removes an archive needs it; copy() and compact() take it for their target themselves.
class FileUse;
class SoleUse {
public:
    explicit SoleUse(const QString &path); // a missing file is nobody's
    ~SoleUse();
    SoleUse(const SoleUse &) = delete;
    SoleUse &operator=(const SoleUse &) = delete;
    // Renames or removes the file by `work`, which answers false when it was refused. VirtualBox refuses it
    // in its folders while the file is open: then it is closed, and `work` done once more without the lock.
    bool change(const std::function<bool()> &work) const;

private:
    std::shared_ptr<FileUse> use_;
};

// Copies an archive, also one that is open elsewhere or was left in the midst of a change. The target is
// written beside its place, as "NAME.nuovo-XXXXXX", with its rights, and renamed over it when whole; what a
// cut-off copy left there goes when the next one is made in that folder. progress(0..100) may return false to
// stop: the target is untouched then, and the answer is false.
using Progress = std::function<bool(int percent)>;
bool copy(const QString &source, const QString &target, const Progress &progress = {});
// The same, rewritten without unused space.
void compact(const QString &source, const QString &target);

struct Recovery {
    bool complete = false;                    // nothing is missing
    QList<std::pair<QString, int>> lost;      // table and number of rows known to be lost (-1: unknown)
    QList<std::pair<QString, int>> recovered; // table and number of rows saved
};
// Reads every readable row of a damaged archive into a new one made after the template. The damaged file
// stays as it is. Rows of the template stand in for lost ones; so compare a counter with the numbers in use.
Recovery recover(const QString &damaged, const QString &templateFile, const QString &target);

} // namespace archive
