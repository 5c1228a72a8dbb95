// Where the library finds its files.
#pragma once

#include <QString>

// As ML_GetVareloDir: with a slash at its end, or empty.
QString sharedFolder();

// As SP_CFIsFileInPath; empty when the file was not found.
QString findFile(const QString &name);

// Copies a path into a buffer of the given size; false, with the buffer as it was, when it does not fit.
bool copyPath(const QString &path, char *buffer, qsizetype size);
