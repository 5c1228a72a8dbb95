// Transactions and flushes. SQLite always has one transaction open; a flush ends it and begins the next.

#include "platform/engine/file.h"
#include "platform/engine/overwritten.h"
#include "platform/engine/vfs.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <utility>

namespace engine {

namespace {

// What was written before a flush comes by itself: bytes, and pages that were changed. These stay in the
// cache until then, and take the room from those that are read.
constexpr size_t kMostWaiting = 32 << 20, kFewWaiting = 1 << 18;
constexpr int64_t kMostPages = 6000;
constexpr const char *kLost = ": the last changes could not be written";

} // namespace

bool File::changed(size_t bytes) {
    if (waiting_ == 0) waitingSince_ = std::chrono::steady_clock::now();
    waiting_ += bytes + 1;
    return settle();
}

// A full disk is no failure of the write that was to be flushed: it waits. Only a lost one is.
bool File::flushKeeping() {
    return write() == kOk || waiting_ > 0;
}

int File::begin() {
    if (!ready_) broken_ = reopenTree() != kOk;
    ++depth_;
    changesBefore_.push_back(changes_.size());
    if (!broken_) run(kBegin, depth_);
    return depth_;
}

bool File::end(int depth, bool commit) {
    const bool good = endSavepoint(depth, commit);
    return settle() && good;
}

bool File::endSavepoint(int depth, bool commit) {
    if (depth != depth_) {
        std::fprintf(stderr, "%s: a transaction ended before the one inside it\n", path_.c_str());
        std::abort();
    }
    resetScans();
    bool good = !broken_;
    if (good && !commit) {
        good = run(kTakeBack, depth) == kOk;
        knownParent_.clear();
    }
    if (good) good = run(kRelease, depth) == kOk;
    depth_ = depth - 1;
    if (!commit || !good) changes_.resize(std::min(changes_.size(), changesBefore_.back()));
    changesBefore_.pop_back();
    broken_ = broken_ && depth_ > 0;
    return good;
}

bool File::settle() {
    if (depth_ > 0) return true;
    const bool full = waiting_ > kMostWaiting || (waiting_ > kFewWaiting && changedPages(db_) > kMostPages);
    return !(flushWanted_ || full) || flushKeeping();
}

bool File::isOverwritten() {
    overwritten_ = overwritten_ || !(readOnly_ || temporary_ || isAsItWasLeft(db_));
    return overwritten_;
}

bool isOverwritten(const Cursor &cursor) {
    return cursor.file() && cursor.file()->isOverwritten();
}

Error File::reserve(std::span<File *const> files) {
    if (files.empty()) return kOk;
    File &file = *files[0];
    // SQLite counts one change for each opening: a copy that was opened as often would look the same.
    const std::string mark = "PRAGMA user_version = " + std::to_string(std::random_device()() >> 1);
    if (Error error = file.run(mark.c_str())) return error;
    if (!writeJournal(file.db_)) return fail(kDiskFull, file.path_ + ": no room for the journal");
    const off_t size = kHeadSize + file.number("PRAGMA page_count") * kPageSize;
    struct stat info;
    if (fstat(file.fd_, &info) != 0) return fileError(errno, file.path_);
    const int result = size > info.st_size ? enlarge(file.db_, file.fd_, info.st_size, size) : 0;
    const Error error = result == 0 ? reserve(files.subspan(1)) : fileError(result, file.path_);
    if (error) ftruncate(file.fd_, info.st_size); // others may need what there was
    return error;
}

Error File::flush() {
    const Error error = write();
    return std::exchange(lost_, false) ? fail(kInputOutput, path_ + kLost) : error;
}

Error File::write() {
    flushWanted_ = depth_ > 0;
    if (waiting_ == 0 || depth_ > 0 || isOverwritten()) return kOk;
    resetScans();
    File *const files[] = {this};
    if (Error error = temporary_ ? kOk : reserve(files)) return error;
    Error error = run("COMMIT");
    if (error && !sqlite3_get_autocommit(db_)) return error; // the changes still wait
    waiting_ = 0;
    knownParent_.clear();
    Error begun = run("BEGIN");
    return error ? fail(error, path_ + kLost) : begun;
}

void File::flushOthers() {
    if (temporary_) return;
    for (File *file : openFiles())
        if (file != this && !file->temporary_ && file->write() != kOk && file->waiting_ == 0)
            file->lost_ = true;
}

bool File::waitedLong() const {
    if (temporary_) return false;
    return lost_ ||
           (waiting_ > 0 && std::chrono::steady_clock::now() - waitingSince_ > std::chrono::seconds(3));
}

} // namespace engine
