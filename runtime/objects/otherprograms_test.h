// Stands for the desktop's programs while it lives: whatever is opened runs a line of shell.
#pragma once

#include "runtime/objects/live.h"
#include "runtime/scripts/otherprograms_test.h"

#include <QDir>

namespace objects {

struct OtherPrograms : scripts::OtherPrograms {
    OtherPrograms() { QDir(QString::fromStdString(folderForFiles())).removeRecursively(); }
    void run(const QByteArray &shell) const { make("xdg-open", shell); }
    QString openedFile() const { return given("xdg-open").remove('[').remove(']'); }
};

} // namespace objects
