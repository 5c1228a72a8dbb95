// Which archive is opened, and whether it may be.
#pragma once

#include "platform/archive/archive.h"

namespace catalogue {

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

} // namespace catalogue
