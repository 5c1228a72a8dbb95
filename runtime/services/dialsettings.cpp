#include "runtime/services/dialsettings.h"

#include "platform/profile/profile.h"

namespace services {
namespace {

constexpr int Initial = 707, LocationNames = 708;

QString section() {
    return toQString(GetString(2075));
}

} // namespace

QString initialDialSetting(int number) {
    using namespace DialSetting;
    constexpr std::pair<int, int> items[] = {{Setup, 1}, {Command, 2}, {HangUp, 3}, {Speed, 4}, {Port, 5}};
    for (const auto &[setting, item] : items)
        if (setting == number) return toQString(GetIndString(Initial, item));
    return {};
}

QString dialSetting(int number) {
    return Profile::varelo().text(section(), toQString(GetString(number)), initialDialSetting(number));
}

bool storeDialSetting(int number, const QString &value) {
    return Profile::varelo().write(section(), toQString(GetString(number)), value);
}

std::vector<DialPrefix> dialPrefixes() {
    const QString name = dialSetting(DialSetting::Location);
    int location = 0;
    while (location < DialLocations && toQString(GetIndString(LocationNames, location + 1)) != name)
        ++location;
    if (location == DialLocations) return {};
    const int first = DialSetting::Locations + LocationParts * location;
    const QStringList beginnings = dialSetting(first).split('|'),
                      replacements = dialSetting(first + 1).split('|');
    std::vector<DialPrefix> all;
    for (int i = 0; i < LocationPrefixes; ++i)
        all.push_back({beginnings.value(i), replacements.value(i)});
    return all;
}

} // namespace services
