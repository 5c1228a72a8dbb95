// Archives as files: which one is opened and whether it may be, the access code, the archive manager, backup
// copies, repair, and the settings for all that.
#pragma once

#include "platform/archive/archive.h"

#include <optional>

class QWidget;

namespace catalogue {

// ---- Opening

enum class Apertura {
    DaImpostazioni, // the archive used last or the fixed one, else the archive manager asks
    DaGestione,     // the archive manager asks
    Percorso        // the given path
};

struct ArchivioAperto {
    archive::DatabasePtr db; // none: the user gave up, or could not be helped; messages have been shown
    QString path;
    int version = 0;
};

// Opens an archive of this program and asks for its access code: always when the user chose it in the
// archive manager, else if askCode says so.
ArchivioAperto bManArc(Apertura mode, QString path, bool askCode);

// While it lives Escape ends what the archive is asked: it may never end by itself. No window may show its
// records.
class ConEsc {
public:
    explicit ConEsc(const archive::DatabasePtr &db);
    ~ConEsc();
    ConEsc(const ConEsc &) = delete;
    ConEsc &operator=(const ConEsc &) = delete;

private:
    archive::DatabasePtr db_;
};

// Notes the archive as the one used last, but for a safety copy: it was opened to look at it.
void RicordaArchivio(const QString &path);

// ---- The open archive's own settings (table CFG)

void ConfWrite(archive::Database &db, const QString &key, const QString &text, double number);
bool bConfRead(archive::Database &db, const QString &key, QString *text, double *number = nullptr);

// Lets the user set, change or clear the access code.
bool bModificaCodiceAccesso(archive::Database &db);

// The access code as the archive keeps it; nothing when it cannot be read.
std::optional<QString> sLeggiCodiceAccesso(archive::Database &db);
std::optional<QString> sLeggiCodiceAccesso(const QString &path);

// ---- Windows

// Offers the ways to copy an archive that is not open (frmCopieSicurezza).
void MostraCopieSicurezza(const QString &path, QWidget *owner);

// What happens when the program starts (frmConfig); from there also the archive settings.
void MostraConfigurazione(QWidget *owner);

} // namespace catalogue
