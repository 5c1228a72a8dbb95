// The catalogue's settings: "scf.ini" in the program folder, and the "report.ini" of a report folder.
//
//     const IniSezione settings = scfIni("Application");
//     int extent = 0;
//     bLeggiInt(settings, "ElencoExt", &extent);
//
// Truth values are written "-1" and "0". Every call reads or writes the file.
#pragma once

#include <QString>

namespace catalogue {

struct IniSezione {
    QString file, section;
};
IniSezione scfIni(const QString &section);

// False when the key is missing; the value is empty or 0 then. "non trovato" and -32768 stand for a missing
// key.
bool bLeggiStr(const IniSezione &ini, const QString &key, QString *value);
bool bLeggiInt(const IniSezione &ini, const QString &key, int *value);
// False when it could not be written.
bool bScriviStr(const IniSezione &ini, const QString &key, const QString &value);

} // namespace catalogue
