// A new solution file in a folder of its own, for one test.
#pragma once

#include "runtime/documents/slots.h"

#include <QTemporaryDir>

namespace documents {

struct SlotTestFile {
    SlotTestFile() { DBCreateFile(slot, path(), "1.0"); }
    std::string path(const char *name = "file.tbp") const { return folder.filePath(name).toStdString(); }

    QTemporaryDir folder;
    FileSlot slot;
};

} // namespace documents
