#include "catalogue/archives/files.h"

#include "catalogue/archives/archives.h"
#include "catalogue/core/ini.h"
#include "catalogue/core/tables.h"
#include "catalogue/core/util.h"

#include <QCryptographicHash>
#include <QDir>
#include <QFile>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <QTemporaryFile>

#include <fcntl.h>
#include <unistd.h>

namespace catalogue {

using archive::Error;

namespace {

[[noreturn]] void fail(Error::Kind kind, const QString &description) {
    throw Error(kind, 3000 + kind, description);
}

QString setting(const QString &key, const QString &fallback) {
    QString value;
    return bLeggiStr(scfIni("ManArc"), key, &value) ? value : fallback;
}

QString asFolder(const QString &path) {
    const QString whole = sPercorsoApp(path);
    return whole.endsWith('/') ? whole : whole + '/';
}

archive::DatabasePtr openAnywhere(const QString &path) {
    try {
        return archive::Database::open(path);
    } catch (const Error &error) {
        if (error.kind != Error::ReadOnly) throw;
        return archive::Database::open(path, true); // a copy on a disc
    }
}

const QString copiesRow = "COPIE"; // the row of CFG with the digests of the copies
const QString losses = "perdite";  // before them: a repair has lost data, and the older ones count no more

QStringList copieNote(archive::Database &db) {
    QString digests;
    bConfRead(db, copiesRow, &digests);
    return digests.split(' ', Qt::SkipEmptyParts);
}

QString digestOf(const QString &path) {
    QFile file(path);
    QCryptographicHash digest(QCryptographicHash::Md5);
    const bool read = file.open(QIODevice::ReadOnly) && digest.addData(&file);
    return read ? QString::fromLatin1(digest.result().toHex()) : QString();
}

// A change that was cut off is undone under the file's old name: its journal would not be found by a new one.
void settle(const QString &path) {
    if (QFile::exists(path + "-journal")) archive::Database::open(path)->close();
}

// The rows that an archive cannot do without. Where one half of an item is lost, an empty one takes its
// place, so that the other half is seen again; and no number in use may be given once more.
void complete(archive::Database &db) {
    db.execute("ATTACH ? AS modello", {ArchivioModello()});
    db.execute("PRAGMA modello.synchronous = OFF"); // it is only read, and some folders cannot be synced
    db.transaction([&] {
        for (const QString table : {"CFG", "GRDCONFIG"})
            db.execute("INSERT OR IGNORE INTO main." + table + " SELECT * FROM modello." + table);
        for (int i = 0; i < aRaccolte.size(); ++i) {
            const tRaccolta &raccolta = aRaccolte[i];
            if (raccolta.detailTable.isEmpty()) continue;
            const QString detail = "INSERT OR IGNORE INTO main." + raccolta.detailTable + " (ID) ";
            if (raccolta.sub >= 0) {
                const tRaccolta &sub = aRaccolte[raccolta.sub];
                db.execute(detail + "SELECT DISTINCT " + sub.subLink + " FROM main." + sub.table + " WHERE " +
                           sub.subLink + " > 0");
            }
            db.execute("INSERT OR IGNORE INTO main.MAIN (TipoRac, RacID) SELECT ?, ID FROM main." +
                           raccolta.detailTable,
                       {i});
            db.execute(detail + "SELECT RacID FROM main.MAIN WHERE RacID > 0 AND TipoRac = ?", {i});
        }
        // A new voice would take a lost one's number, and so its place in the items.
        for (int i = 0; i < aRaccolte.size(); ++i)
            for (const tCampo &campo : aCampi[i])
                if (campo.kind == "CBO")
                    db.execute(QString("INSERT OR IGNORE INTO main.TAB "
                                       "SELECT DISTINCT %1, ?, ?, 'Voce persa ' || %1, 0 FROM main.%2 "
                                       "WHERE typeof(%1) = 'integer' AND %1 > 0")
                                   .arg(campo.column, aRaccolte[i].query),
                               {campo.list, campo.owner});
        const QVariant last = db.value("SELECT max(coalesce((SELECT max(ID) FROM main.CONT), 0), "
                                       "coalesce((SELECT max(RacID) FROM main.MAIN), 0))");
        db.execute("DELETE FROM main.CONT");
        db.execute("INSERT INTO main.CONT VALUES (?)", {last});
    });
}

// A second name for the damaged file, which stays when the repaired one takes the first, and comes behind it
// in lists.
QString keepDamaged(const QString &path) {
    const QString suffix = QFileInfo(path).suffix(), stem = path + " danneggiato";
    const QString extension = suffix.isEmpty() ? QString() : '.' + suffix;
    QString kept = stem + extension;
    for (int i = 2; QFile::exists(kept); ++i)
        kept = stem + ' ' + QString::number(i) + extension;
    if (::linkat(AT_FDCWD, QFile::encodeName(path), AT_FDCWD, QFile::encodeName(kept), AT_SYMLINK_FOLLOW) !=
            0 &&
        !QFile::copy(path, kept)) {
        QFile::remove(kept);
        fail(Error::Full, "Impossibile conservare il file danneggiato in " + kept);
    }
    return kept;
}

QString nameOf(const QString &table) {
    if (table == "MAIN") return "Dati comuni a tutte le raccolte";
    if (table == "TAB") return "Voci degli elenchi";
    for (const tRaccolta &raccolta : aRaccolte)
        if (table == raccolta.detailTable || table == raccolta.table) return raccolta.caption;
    return "Impostazioni dell'archivio (" + table + ")";
}

QString reportOf(const archive::Recovery &recovery, const QString &kept) {
    QString text = "Tutti i dati dell'archivio sono stati recuperati.";
    if (!recovery.complete) {
        text = "Una parte dei dati non era piu' leggibile ed e' andata persa:";
        for (const auto &[table, rows] : recovery.lost)
            text += "\n - " + nameOf(table) + ": " +
                    (rows < 0    ? "un numero imprecisato di righe"
                     : rows == 1 ? "1 riga"
                                 : forms::formatValue(rows, "#,##0") + " righe");
    }
    // Without its row the archive opens for everyone; its owner is to know.
    if (std::any_of(recovery.lost.begin(), recovery.lost.end(),
                    [](const auto &table) { return table.first == "CFG"; }))
        text += "\n\nL'eventuale codice d'accesso puo' essere andato perso: va controllato e, se serve, "
                "impostato di nuovo.";
    return text + "\n\nIl file danneggiato e' conservato in " + kept;
}

} // namespace

QString CartellaArchivi() {
    return asFolder(setting("db_DirArc", "."));
}
QString CartellaCopie() {
    return asFolder(setting("db_DirCopie", "copie"));
}
QString EstensioneArchivi() {
    return setting("db_Ext", ".mdb");
}
QString ArchivioModello() {
    return sPercorsoApp(setting("db_Source", "modello.mdb"));
}
QString sNomeArchivio(const QString &path) {
    const QString name = sNomeFile(path);
    return path == CartellaArchivi() + name ? name : path;
}

QStringList ElencoArchivi(const QString &folder) {
    QStringList names =
        QDir(folder).entryList({'*' + EstensioneArchivi()}, QDir::Files, QDir::Name | QDir::IgnoreCase);
    const QString model = ArchivioModello();
    names.removeIf([&](const QString &name) { return bStessoFile(folder + name, model); });
    return names;
}

void RinominaArchivio(const QString &from, const QString &to) {
    const archive::SoleUse alone(from);
    settle(from);
    // A journal left by a former file of that name would be undone in this one.
    if (!QFile::exists(to)) QFile::remove(to + "-journal");
    if (!alone.change([&] { return QFile::rename(from, to); }))
        fail(Error::ReadOnly, "Impossibile rinominare " + from + " in " + to);
}

void EliminaArchivio(const QString &path) {
    const archive::SoleUse alone(path);
    if (!alone.change([&] { return QFile::remove(path); }))
        fail(Error::ReadOnly, "Impossibile eliminare " + path);
    QFile::remove(path + "-journal");
}

void CopiaArchivio(const QString &source, const QString &target) {
    const forms::Hourglass waiting;
    forms::letEventsThrough();
    if (!QFileInfo(target).dir().exists())
        fail(Error::Missing, "Cartella non trovata: " + QFileInfo(target).path());
    const auto db = openAnywhere(source);
    if (!db->hasObject("MAIN") || !db->hasObject("CFG"))
        fail(Error::NotAnArchive, "Il file non e' un archivio di questo programma: " + source);
    if (!bIntegro(*db))
        fail(Error::Damaged,
             "L'archivio " + source + " e' danneggiato: prima di copiarlo usare 'Comprimi e ripara'");
    db->close();
    archive::copy(source, target);
}

void AnnotaCopia(const QString &path, const QString &copy) {
    const forms::Hourglass waiting;
    try {
        const auto db = archive::Database::open(path);
        ConfWrite(*db, copiesRow, (copieNote(*db) << digestOf(copy)).join(' '), 0);
    } catch (const Error &) {
        // Without the note the next copy asks before it takes the place of this one.
    }
}

bool bCopiaNota(const QString &path, const QString &copy) {
    const forms::Hourglass waiting;
    try {
        return copieNote(*openAnywhere(path)).contains(digestOf(copy));
    } catch (const Error &) {
        return false;
    }
}

bool bHaPersoDati(const QString &path) {
    try {
        return copieNote(*openAnywhere(path)).contains(losses);
    } catch (const Error &) {
        return false;
    }
}

QString ComprimiERipara(const QString &path) {
    const archive::SoleUse alone(path);
    try {
        const auto db = archive::Database::open(path);
        const bool sound = bIntegro(*db);
        db->close();
        if (sound) {
            archive::compact(path, path);
            return {};
        }
    } catch (const Error &error) {
        // Only what is wrong inside the file can be repaired.
        if (error.kind != Error::Damaged && error.kind != Error::NotAnArchive &&
            error.kind != Error::Constraint)
            throw;
    }
    return RiparaArchivio(path);
}

QString RiparaArchivio(const QString &path) {
    const archive::SoleUse alone(path);
    QString made; // named as the archive layer's own, which clears such files
    {
        QTemporaryFile work(path + ".nuovo-XXXXXX");
        work.setAutoRemove(false);
        if (!work.open()) fail(Error::ReadOnly, "Impossibile scrivere nella cartella di " + path);
        made = work.fileName();
    }
    const auto clearing = qScopeGuard([&] { QFile::remove(made); });
    const archive::Recovery recovery = archive::recover(path, ArchivioModello(), made);
    const auto db = archive::Database::open(made);
    complete(*db);
    if (!recovery.complete) ConfWrite(*db, copiesRow, losses, 0);
    db->close();
    const QString kept = keepDamaged(path);
    try {
        archive::compact(made, path);
    } catch (...) {
        // Windows shares show a removed file until nobody reads it, but do not open it.
        if (QFile(path).open(QIODevice::ReadOnly)) QFile::remove(kept);
        throw;
    }
    return reportOf(recovery, kept);
}

bool bIntegro(archive::Database &db) {
    try {
        return db.value("PRAGMA quick_check(1)") == "ok";
    } catch (const Error &error) {
        if (error.kind != Error::Damaged) throw;
        return false;
    }
}

bool bRecuperabile(const QString &path) {
    const QTemporaryDir work;
    try {
        archive::recover(path, ArchivioModello(), work.filePath("prova"));
    } catch (const Error &error) {
        return error.kind != Error::NotAnArchive;
    }
    return true;
}

} // namespace catalogue
