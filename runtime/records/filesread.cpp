#include "runtime/records/filesread.h"

#include <algorithm>

namespace records {

static FilesRead *innermost = nullptr;

FilesRead::FilesRead() : m_outer(std::exchange(innermost, this)) {}

FilesRead::~FilesRead() {
    innermost = m_outer;
    note(m_read);
}

void FilesRead::note(Document &document, int64_t State::*count) {
    if (innermost) note({{document.id(), count, stateOf(document).*count}});
}

void FilesRead::note(const std::vector<FileRead> &read) {
    if (!innermost) return;
    std::vector<FileRead> &known = innermost->m_read;
    for (const FileRead &file : read) {
        const auto isSame = [&](const FileRead &each) {
            return each.document == file.document && each.count == file.count;
        };
        if (std::ranges::none_of(known, isSame)) known.push_back(file); // else it counts as first read
    }
}

bool isAsRead(const std::vector<FileRead> &files) {
    return std::ranges::all_of(files, [](const FileRead &file) {
        Document *document = documentById(file.document);
        return document && stateOf(*document).*file.count == file.changes;
    });
}

} // namespace records
