// Saving the records of a damaged file. SQLite gives up at the first broken page, so the pages are read here:
// first down from the root of the tree, then, when something was broken there, each page that was not reached
// and is not known to be free.

#include "platform/engine/pages.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

namespace engine {

namespace {

constexpr int kDeepest = 40; // more levels than any file has

class Salvage {
public:
    Salvage(int fd, File &target, Saved &saved, const Progress &progress)
        : fd_(fd), target_(target), saved_(saved), progress_(progress) {
        struct stat info;
        if (fstat(fd, &info) == 0 && info.st_size > kHeadSize)
            pages_ = uint32_t(
                std::min<off_t>((info.st_size - kHeadSize + kPageSize - 1) / kPageSize, UINT32_MAX - 1));
        seen_.resize(size_t(pages_) + 1);
    }

    Error run() {
        try {
            readTree(kRoot, kDeepest);
            if (saved_.damaged > 0) readLostPages();
        } catch (Error error) {
            return error;
        }
        return saved_.records > 0 || saved_.damaged == 0 ? kOk : fail(kNotOurs, "no record could be read");
    }

private:
    Bytes page(uint32_t number) {
        if (number > pages_) throw Broken();
        return engine::readPage(fd_, number);
    }

    // A page number that comes twice is a broken one: no page belongs to two places.
    Bytes newPage(uint32_t number) {
        if (number > pages_ || seen_[number]) throw Broken();
        Bytes bytes = page(number);
        seen_[number] = true;
        if (++done_ % 64 == 0 && progress_ && !progress_(done_, pages_)) throw fail(kCancelled);
        return bytes;
    }

    template <class Work> void guarded(Work work) {
        try {
            work();
        } catch (Broken) {
            ++saved_.damaged;
        }
    }

    // In the order of the keys: so the new file is written quickest, and its pages are full.
    void readTree(uint32_t number, int depth) {
        guarded([&] {
            if (depth == 0) throw Broken();
            readPage(newPage(number), depth);
        });
    }

    void readLostPages() {
        guarded([&] { skipFreePages(); });
        for (uint32_t number = kRoot; number <= pages_; ++number) {
            if (seen_[number]) continue;
            guarded([&] {
                Bytes bytes = page(number);
                if (bytes[0] == kInner || bytes[0] == kLeaf) readPage(newPage(number), 0);
            });
        }
    }

    // Free pages still hold what was deleted long ago. They hang in a chain of lists.
    void skipFreePages() {
        Bytes first = page(1);
        uint32_t list = Reader{first, 32}.number(4);
        while (list != 0) {
            Bytes bytes = newPage(list);
            Reader reader{bytes};
            list = reader.number(4);
            for (uint32_t count = reader.number(4); count > 0; --count) {
                uint32_t number = reader.number(4);
                if (number <= pages_) seen_[number] = true;
            }
        }
    }

    // `depth`: how many levels there may be from here on; 0: what lies below is read elsewhere.
    void readPage(const Bytes &bytes, int depth) {
        bool inner = bytes[0] == kInner;
        if (!inner && bytes[0] != kLeaf) throw Broken();
        Reader head{bytes, 3};
        uint32_t cells = head.number(2);
        head.at = inner ? 12 : 8;
        for (; cells > 0; --cells) {
            size_t place = head.number(2);
            guarded([&] {
                Reader cell{bytes, place};
                if (inner) {
                    const uint32_t child = cell.number(4);
                    if (depth > 0) readTree(child, depth - 1);
                }
                readRecord(cell);
            });
        }
        if (inner && depth > 0) readTree(Reader{bytes, 8}.number(4), depth - 1);
    }

    void readRecord(Reader &cell) {
        if (Reader(cell).varint() > uint64_t(pages_) * kPageSize) throw Broken();
        Bytes whole;
        const Row row = readRow(payload(cell, whole, [this](uint32_t number) { return newPage(number); }));
        bool sound = validPath(row.path) && row.kind <= kLarge &&
                     (row.kind == kLarge || row.datum.size() <= kMaxDatum);
        if (!sound) throw Broken();
        // An empty one may only have been made as the parent of another: its own may still come.
        Datum known;
        if (target_.get(row.path, &known) && (!known.bytes.empty() || known.large)) return;
        if (!target_.putParents(row.path) || !target_.putRow(row)) throw lastError();
        ++saved_.records;
    }

    int fd_;
    File &target_;
    Saved &saved_;
    const Progress &progress_;
    uint32_t pages_ = 0;
    int64_t done_ = 0;
    std::vector<bool> seen_;
};

bool diedInFlush(const std::string &path) {
    std::error_code error;
    return std::filesystem::file_size(journalBehindLink(path), error) > 0 && !error;
}

// Copies such a file and takes the flush back in the copy, as far as the damage lets it.
Error settle(const std::string &from, const std::string &copy) {
    constexpr auto replace = std::filesystem::copy_options::overwrite_existing;
    std::error_code error;
    std::filesystem::copy_file(from, copy, replace, error);
    if (!error) std::filesystem::copy_file(journalBehindLink(from), journalName(copy), replace, error);
    if (error) return fileError(error.value(), copy);
    File().open(copy, false, false);
    return kOk;
}

} // namespace

Error rebuild(const std::string &from, const std::string &to, const std::string &version, Saved &saved,
              const Progress &progress) {
    saved = {};
    int fd = ::open(from.c_str(), O_RDONLY | O_CLOEXEC);
    if (fd < 0) return fileError(errno, from);
    std::string copy;
    Error error = lockFile(fd, F_RDLCK, from);
    Cursor root;
    if (!error && diedInFlush(from)) {
        copy = to + ".old";
        error = settle(from, copy);
        close(fd);
        fd = ::open(copy.c_str(), O_RDONLY | O_CLOEXEC);
        if (!error && fd < 0) error = fileError(errno, copy);
    }
    if (!error) error = create(to, version, root);
    if (!error) error = Salvage(fd, *root.file(), saved, progress).run();
    if (!error) error = flush(root);
    if (fd >= 0) close(fd);
    if (!copy.empty()) {
        unlink(copy.c_str());
        unlink(journalName(copy).c_str());
    }
    if (error && root.isOpen()) {
        std::string message = lastMessage();
        root = Cursor();
        removeFile(to);
        fail(error, message);
    }
    return error;
}

} // namespace engine
