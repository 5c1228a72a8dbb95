// What a file shows where it is embedded: itself when it is a picture, the thumbnail that documents carry,
// the first lines of a text; else its icon and name.
#pragma once

#include "embedding/server.h"

namespace embedding {

QImage lookOf(const FileContent &file); // with its resolution; never empty
QImage iconOf(const QString &fileName, int size);
// Icon above title, as an object is shown that is an icon.
QImage iconWithTitle(const QImage &icon, const QString &title);
QSize extentOf(const QImage &picture); // hundredths of a millimetre

// Whether the desktop's program for it shows such a file without running what is in it.
bool opensSafely(const FileContent &file);

} // namespace embedding
