// A file made beside its place and moved there when it is whole. Inside this folder only.
//
// One whose writer was cut off is removed by a later one for the same folder.
#pragma once

#include "platform/archive/archive.h"

namespace archive {

class NewFile {
public:
    // Throws Error::InUse when another program has the target open, Error::ReadOnly when it is somebody
    // else's and may only be read.
    explicit NewFile(const QString &target);
    ~NewFile(); // removes the file unless it was committed
    NewFile(const NewFile &) = delete;
    NewFile &operator=(const NewFile &) = delete;

    QString path() const { return path_; }
    // Takes the target's place. On Windows shares that may have to wait for another program that reads the
    // old file, which is gone by then; after ten seconds the new one stays under a name that the Error tells.
    void commit();

private:
    void replaceTarget();

    QString target_, path_;
    SoleUse alone_;
};

} // namespace archive
