#include "catalogue/core/ini.h"

#include "platform/profile/profile.h"

namespace catalogue {

IniSezione scfIni(const QString &section) {
    return {programFolder() + "/scf.ini", section};
}

bool bLeggiStr(const IniSezione &ini, const QString &key, QString *value) {
    const QString missing = "non trovato";
    const QString found = Profile(ini.file).text(ini.section, key, missing);
    *value = found == missing ? QString() : found;
    return found != missing;
}

bool bLeggiInt(const IniSezione &ini, const QString &key, int *value) {
    constexpr int missing = -32768;
    const int found = Profile(ini.file).number(ini.section, key, missing);
    *value = found == missing ? 0 : found;
    return found != missing;
}

bool bScriviStr(const IniSezione &ini, const QString &key, const QString &value) {
    return Profile(ini.file).write(ini.section, key, value);
}

} // namespace catalogue
