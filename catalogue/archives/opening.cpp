#include "catalogue/archives/archives.h"

#include "catalogue/archives/code.h"
#include "catalogue/archives/dialogs.h"
#include "catalogue/archives/files.h"
#include "catalogue/core/ini.h"
#include "catalogue/core/util.h"

#include <QElapsedTimer>
#include <QFileInfo>

#include <cmath>

namespace catalogue {

namespace {

QString startPath(const IniSezione &ini) {
    QString path;
    const auto take = [&](const QString &flag, const QString &name) {
        int wanted = 0;
        if (bLeggiInt(ini, flag, &wanted) && wanted != 0) bLeggiStr(ini, name, &path);
    };
    take("db_LastOpen", "db_LastNameOpen");
    take("db_DefaultOpen", "db_DefaultNameOpen");
    return path.isEmpty() ? path : sPercorsoApp(path);
}

// Whether the archive belongs to this program and is not newer than it; tells the user when not.
bool isCompatible(archive::Database &db, const IniSezione &ini, int *version) {
    using archive::Error;
    if (!db.hasObject("CFG"))
        throw Error(Error::NotAnArchive, 3000 + Error::NotAnArchive,
                    "Il file non e' un archivio di questo programma: " + db.path());
    QString application, text;
    double number = 0;
    if (bConfRead(db, "DB_VERSION", &text, &number)) *version = int(std::nearbyint(number));
    bConfRead(db, "DB_APPLICATION", &application);
    // Without its settings the program takes the archives that it ships with.
    int accepted = 0;
    QString wanted;
    if (!bLeggiInt(ini, "db_version", &accepted)) accepted = 1;
    if (!bLeggiStr(ini, "db_application", &wanted)) wanted = "SCF98";
    if (*version <= accepted && application == wanted) return true;
    forms::questions().message(
        "Zelvani Scaffaro 98",
        QStringLiteral(
            "Archivio %1 non compatibile con la versione richiesta.\rViene richiesto un database V.%2/%3 "
            "mentre il database aperto e': V.%4/%5")
            .arg(db.path(), QString::number(accepted), wanted, QString::number(*version), application),
        forms::Icon::None, false);
    return false;
}

} // namespace

ConEsc::ConEsc(const archive::DatabasePtr &db) : db_(db) {
    constexpr int Patience = 1000; // milliseconds: most archives need less, and nothing comes in between
    QElapsedTimer since;
    since.start();
    db_->setStop([since] { return since.elapsed() > Patience && forms::escapePressed(); });
}
ConEsc::~ConEsc() {
    if (db_->isOpen()) db_->setStop({});
}

void RicordaArchivio(const QString &path) {
    const QString folder = QFileInfo(path).path() + '/';
    if (folder == CartellaCopie() && folder != CartellaArchivi()) return;
    bScriviStr(scfIni("ManArc"), "db_LastNameOpen", sPercorsoIni(path));
}

ArchivioAperto bManArc(Apertura mode, QString path, bool askCode) {
    const IniSezione ini = scfIni("ManArc");
    if (mode == Apertura::DaImpostazioni) path = startPath(ini);
    if (mode == Apertura::DaGestione) path.clear();

    for (;; path.clear()) {
        // A path on the command line may start at the current folder or at the program's.
        if (!path.isEmpty() && !QFileInfo(path).isFile()) path = sPercorsoApp(path);
        if (path.isEmpty() || !QFileInfo(path).isFile()) {
            // The manager offers the archive at home, often of the same name as the one on a stick.
            if (!path.isEmpty()) iMessaggio("Archivio non trovato: " + path, 0);
            path = ScegliArchivio();
            if (path.isEmpty()) return {};
            askCode = true;
        }
        path = QFileInfo(path).absoluteFilePath();
        forms::letEventsThrough();

        ArchivioAperto opened{nullptr, path, 0};
        try {
            opened.db = archive::Database::open(path);
        } catch (const archive::Error &error) {
            if (MostraRecupero(error, path)) continue;
            return {};
        }
        bool accepted = false;
        try {
            const ConEsc stoppable(opened.db);
            accepted =
                isCompatible(*opened.db, ini, &opened.version) && (!askCode || bRichiediPWD(*opened.db));
            // Damage that shows later would meet the user in the midst of the work.
            const forms::Hourglass waiting;
            if (accepted && !bIntegro(*opened.db))
                throw archive::Error(archive::Error::Damaged, 11, "L'archivio e' danneggiato");
        } catch (const archive::Error &error) {
            ChiudiDB(opened.db);
            if (error.kind == archive::Error::Damaged) {
                if (MostraRecupero(error, path)) continue;
                return {};
            }
            MostraErrore(error, "modManArc!bManArc");
            if (mode != Apertura::DaImpostazioni) return {};
            // The settings must not lead to the same file at every start, and may not be writable.
            ChiediAlProssimoAvvio();
            continue;
        }
        if (accepted) return opened;
        ChiudiDB(opened.db);
    }
}

} // namespace catalogue
