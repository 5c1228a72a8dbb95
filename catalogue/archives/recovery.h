// What a user can do when an archive does not open.
#pragma once

#include "platform/archive/archive.h"

namespace catalogue {

// Shows the error that opening the archive gave, and the ways out.
void MostraRecupero(const archive::Error &error, const QString &path);

} // namespace catalogue
