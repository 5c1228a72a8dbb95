// What is done to archive files while no archive is open. Everything that fails throws archive::Error and
// leaves the files as they were.
#pragma once

#include "platform/archive/archive.h"

namespace catalogue {

// From the settings; folders end with "/".
QString CartellaArchivi();
QString CartellaCopie();
QString EstensioneArchivi();
QString ArchivioModello(); // the template that new archives are copied from
// As questions name an archive: with its folder when that is another one than CartellaArchivi().
QString sNomeArchivio(const QString &path);

// File names, in the order of the alphabet. The template is not among them: nobody is to write in it.
QStringList ElencoArchivi(const QString &folder);

void RinominaArchivio(const QString &from, const QString &to);
void EliminaArchivio(const QString &path);

// Copies an archive of this program, replacing the target: not a damaged one, as the target may be its last
// sound copy.
void CopiaArchivio(const QString &source, const QString &target);

// An archive keeps digests of the safety copies made of it, so that it knows them again: what lies there
// under its name may be another one's, or a later state of it. One that cannot be written notes nothing.
void AnnotaCopia(const QString &path, const QString &copy);
bool bCopiaNota(const QString &path, const QString &copy);
// Whether a repair has lost data of an archive. Copies made before may have them: they are not known any
// more.
bool bHaPersoDati(const QString &path);

// Rewrites an archive without unused space, or repairs it. The answer is empty for an archive that was
// sound, else that of RiparaArchivio().
QString ComprimiERipara(const QString &path);

// Puts all that can be read of a damaged archive into a new one, which takes its name; the damaged file is
// kept beside it. Tells the user what was lost and where the damaged file is.
QString RiparaArchivio(const QString &path);

// Whether an open archive can be read throughout.
bool bIntegro(archive::Database &db);
// Whether a file that does not open holds anything of an archive.
bool bRecuperabile(const QString &path);

} // namespace catalogue
