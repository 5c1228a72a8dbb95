// The archive's own settings (table CFG) and its access code.
//
// A code is kept as a salted verifier that takes long to try out; the code itself stands nowhere. It keeps
// people from opening the archive in this program; the file is not enciphered.
#pragma once

#include "platform/archive/archive.h"

namespace catalogue {

void ConfWrite(archive::Database &db, const QString &key, const QString &text, double number);
bool bConfRead(archive::Database &db, const QString &key, QString *text, double *number);

// Codes are compared without the blanks around them and in upper case.
QString VerificatoreCodice(const QString &code);
bool bCodiceGiusto(const QString &verifier, const QString &code);

// Asks for the code, twice at most. True when the archive has none.
bool bRichiediPWD(archive::Database &db);

// Lets the user set, change or clear the code of the open archive.
bool bModificaCodiceAccesso(archive::Database &db);

} // namespace catalogue
