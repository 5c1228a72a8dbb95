// The access code of an archive.
//
// A code is kept as a salted verifier that takes long to try out; the code itself stands nowhere. It keeps
// people from opening the archive in this program; the file is not enciphered.
#pragma once

#include "catalogue/archives/archives.h"

namespace catalogue {

// Codes are compared without the blanks around them and in upper case.
QString VerificatoreCodice(const QString &code);
bool bCodiceGiusto(const QString &verifier, const QString &code);

// Asks for the code, twice at most. True when the archive has none.
bool bRichiediPWD(archive::Database &db);

} // namespace catalogue
