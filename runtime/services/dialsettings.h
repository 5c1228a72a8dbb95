// How this computer dials, as the preferences keep it.
#pragma once

#include "runtime/commands/commands.h"

namespace services {
using namespace commands;

namespace DialSetting {
enum Number { // of the settings' names
    UsesModem = 10016,
    Setup, // what the modem is told before the number, in two parts, and at the end of the call
    Command,
    HangUp,
    Port, // COM1 to COM4, or a device: /dev/ttyUSB0
    Speed,
    Locations,       // three for each: beginnings of numbers, what is dialled in their place, a note
    Location = 10034 // the name of the one that the person calls from
};
}
constexpr int DialLocations = 4, LocationParts = 3, LocationPrefixes = 4;

QString dialSetting(int number); // what is not stored is as it was at first
QString initialDialSetting(int number);
bool storeDialSetting(int number, const QString &value);

struct DialPrefix {
    QString beginning, replacement;
};
std::vector<DialPrefix> dialPrefixes(); // of the location in use; none when there is none

} // namespace services
