// Transactions, and flushes of several files that count together.
//
// SQLite has a way for that: the journal of each database names a common file. While that file exists, an
// open takes the flush back from the journal; once it is gone the journals count no more. So removing it is
// the one moment at which all files have their new contents. SQLite does so for databases of one connection;
// ours have one each, so the names are put into the journals here. Taking back needs nothing of ours.

#include "platform/engine/file.h"
#include "platform/engine/vfs.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

namespace engine {

namespace {

// For a journal's name: as long as that, so that SQLite takes it wherever it takes the file.
std::string commonName(const std::string &journal) {
    return journal.substr(0, journal.size() - journalName({}).size()) + "-tXXXXXX";
}

std::string contents(const std::string &path, std::streamoff from = 0) {
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error)) return {};
    std::ifstream file(path, std::ios::binary);
    file.seekg(from);
    return {std::istreambuf_iterator<char>(file), {}};
}

// A journal's first byte and its end, with what names the common file: the whole may have gigabytes.
std::string endsOf(const std::string &journal) {
    constexpr std::streamoff End = 16 << 10;
    std::error_code error;
    const auto size = std::filesystem::file_size(journal, error);
    if (error || size <= End) return contents(journal);
    return char(std::ifstream(journal, std::ios::binary).get()) +
           contents(journal, std::streamoff(size) - End);
}

// Makes the common file, on disk with its name. It lists the journals, each closed by a zero byte. Others may
// read it only if they can look at all of these: SQLite removes it when it finds none that names it.
Error makeCommonFile(const std::vector<File *> &files, std::string &name) {
    std::string journals;
    std::set<std::filesystem::path> folders;
    for (const File *file : files) {
        const std::string journal = journalBehindLink(file->path());
        journals.append(journal).append(1, '\0');
        folders.insert(std::filesystem::path(journal).parent_path());
    }
    name = commonName(journals.c_str());
    const int fd = mkostemp(name.data(), O_CLOEXEC);
    if (fd < 0) {
        name.clear();
        return fileError(errno, files[0]->path());
    }
    if (folders.size() == 1) fchmod(fd, 0644);
    const bool written =
        write(fd, journals.data(), journals.size()) == ssize_t(journals.size()) && fsync(fd) == 0;
    const int number = errno;
    close(fd);
    syncFolder(name);
    if (written) return kOk;
    unlink(name.c_str());
    name.clear();
    return fileError(number, files[0]->path());
}

} // namespace

// A journal whose common file is gone has done its work, and one that begins with zeros had none yet. SQLite
// only passes it over, and would later take its end for that of the next one.
Error dropCountedJournal(const std::string &path) {
    const std::string journal = journalBehindLink(path), ends = endsOf(journal), common = commonFileOf(ends);
    const bool isGone = !common.empty() && access(common.c_str(), F_OK) != 0;
    if (isGone && errno != ENOENT) return fileError(errno, common);
    std::error_code error;
    if (ends.starts_with('\0') || isGone) std::filesystem::resize_file(journal, 0, error);
    return kOk;
}

// A program killed before its first journal counted leaves the common file behind. What cannot be read, being
// another person's, may still need it.
void removeCommonFiles(const std::string &path) {
    const std::string journal = journalBehindLink(path), own = commonName(journal);
    std::error_code error;
    for (auto &entry :
         std::filesystem::directory_iterator(std::filesystem::path(journal).parent_path(), error)) {
        const std::string name = entry.path();
        if (name.size() != own.size() || name.compare(0, own.size() - 6, own, 0, own.size() - 6) != 0)
            continue;
        const auto isHidden = [](const std::string &path) {
            return access(path.c_str(), R_OK) != 0 && errno != ENOENT;
        };
        std::istringstream journals(contents(name));
        bool needed = isHidden(name);
        for (std::string one; std::getline(journals, one, '\0');)
            needed = needed || isHidden(one) || commonFileOf(endsOf(one)) == name;
        if (!needed) unlink(name.c_str());
    }
}

Error File::flushTogether(const std::vector<File *> &files, const std::string &common) {
    Error error = kOk;
    for (File *file : files) {
        file->resetScans();
        bindJournal(file->db_, common);
        if (!error) error = file->run("COMMIT");
    }
    if (!error && unlink(common.c_str()) != 0) error = fileError(errno, common);
    if (error) {
        const std::string message = lastMessage();
        for (File *file : files)
            file->reopenTree();
        unlink(common.c_str());
        return fail(error, message + ": the last changes could not be written");
    }
    syncFolder(common);
    for (File *file : files) {
        releaseJournal(file->db_);
        file->waiting_ = 0;
        file->flushWanted_ = false;
        file->knownParent_.clear();
        file->run("BEGIN");
    }
    return kOk;
}

void Transaction::join(const Cursor &cursor) {
    const std::shared_ptr<File> &file = cursor.file();
    if (!file) return;
    for (const Part &part : parts_)
        if (part.file == file) return;
    const size_t waiting = file->waiting();
    parts_.push_back({file, file->begin(), waiting});
}

void Transaction::takeBack() {
    end(false);
}

size_t Transaction::written() const {
    size_t bytes = 0;
    for (const Part &part : parts_)
        bytes += part.file->waiting() - part.waiting;
    return bytes;
}

bool Transaction::end(bool keep, const std::vector<File *> &together) {
    const std::vector<Part> parts = std::move(parts_);
    parts_.clear();
    bool good = true;
    for (auto part = parts.rbegin(); part != parts.rend(); ++part)
        good = part->file->endSavepoint(part->depth, keep) && good;
    for (const Part &part : parts)
        if (!std::ranges::count(together, part.file.get())) good = part.file->settle() && good;
    return good;
}

bool Transaction::commit() {
    const std::vector<Part> parts = parts_; // their files stay open until the flush
    std::vector<File *> together;
    bool good = true;
    for (const Part &part : parts) {
        good = good && !part.file->broken();
        if (part.depth == 1 && part.file->waiting() != part.waiting && !part.file->temporary())
            together.push_back(part.file.get());
    }
    // To look reads the disk. The flush of a single file looks by itself, once for many changes.
    if (together.size() > 1) std::erase_if(together, [](File *file) { return file->isOverwritten(); });
    if (together.size() < 2) return end(good) && good;

    together[0]->flushOthers(); // before: what is written now may name records that were made there
    // Whatever a full disk or a locked folder can refuse comes first, while all can still be taken back.
    std::string common;
    good = good && makeCommonFile(together, common) == kOk && File::reserve(together) == kOk;
    if (!end(good, together) || !good) {
        if (!common.empty()) unlink(common.c_str());
        return false;
    }
    return File::flushTogether(together, common) == kOk;
}

} // namespace engine
