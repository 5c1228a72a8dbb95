// Telephone numbers, from what people write to what is dialled.
#pragma once

#include "runtime/services/dialsettings.h"

namespace services {

// "(02) PIZZA-1" -> "0274921": letters as on the keys; only what dials is left, of several numbers the first
// one, without the words around it. A "+" is no key; only the desktop's program takes it.
QString dialled(const QString &number, bool takesPlus);

// Replaces the number's beginning by the longest one that matches; of equal ones the last counts. An empty
// beginning matches every number, when something is dialled for it.
QString withPrefixes(const QString &number, const std::vector<DialPrefix> &prefixes, bool takesPlus);

Failure dialWithModem(const QString &number);

} // namespace services
