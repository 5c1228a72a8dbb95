// A file that takes another one's place only when it is whole.
//
//     ReplacingFile file(path);
//     if (Failure failure = file.begin()) return failure;   // 800: the target is an open solution
//     ... write to file.path(), close it
//     return file.commit();
//
// Until commit() the target is untouched; without it the new file is gone. It is written beside its target,
// so that the exchange is one step of the file system. Only regular files are replaced; of a link, what it
// leads to.
#pragma once

#include "runtime/documents/answer.h"

#include <string>

namespace documents {

class Document;

class ReplacingFile {
public:
    explicit ReplacingFile(std::string target);
    ~ReplacingFile();
    ReplacingFile(const ReplacingFile &) = delete;
    ReplacingFile &operator=(const ReplacingFile &) = delete;

    Failure begin(); // makes the empty new file, with the rights of the target
    const std::string &path() const { return m_path; } // of the new file
    // Its bytes are on the disk then, under the target's name. Fails also when somebody opened the target
    // meanwhile.
    Failure named(Failure failure) const; // of the new file: as one of the target, whose name people know
    Failure commit();

private:
    Failure checkTarget() const;

    std::string m_target, m_path;
};

// Whether two paths lead to the same file, by whatever names.
bool isSameFile(const std::string &a, const std::string &b);
Document *openDocumentOf(const std::string &path); // null when no open solution is that file

} // namespace documents
