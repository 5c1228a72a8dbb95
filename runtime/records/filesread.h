// What is worked out and kept for a while may follow from other files, or from what all records of a file
// share. Private to this folder.
//
//     FilesRead files;           // notes what is read while it lives
//     kept = {workOut(), files.read()};
//     if (isAsRead(kept.files)) ...
#pragma once

#include "runtime/records/state.h"

namespace records {

class FilesRead {
public:
    FilesRead();
    ~FilesRead(); // what was read for a part was read for the whole
    FilesRead(const FilesRead &) = delete;
    FilesRead &operator=(const FilesRead &) = delete;

    const std::vector<FileRead> &read() const { return m_read; }
    // `count`: of the changes that matter.
    static void note(Document &document, int64_t State::*count = &State::changesHere);
    static void note(const std::vector<FileRead> &read);
    static void noteMissing() {
        note({FileRead()});
    } // it may come at any time: nothing is kept that lacks it

private:
    FilesRead *m_outer;
    std::vector<FileRead> m_read;
};

bool isAsRead(const std::vector<FileRead> &files);

} // namespace records
