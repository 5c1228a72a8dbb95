#include "runtime/documents/replacingfile.h"

#include "platform/rights/rights.h"
#include "runtime/documents/document_data.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>

namespace documents {
namespace fs = std::filesystem;
namespace {

constexpr std::string_view Pattern = ".XXXXXX";

Failure systemFailure(int number, const std::string &path) {
    const bool full = number == ENOSPC || number == EDQUOT || number == EFBIG;
    const bool missing = number == ENOENT || number == ENOTDIR;
    return {int16_t(full      ? Fail::DiskFull
                    : missing ? Fail::NoFolder
                              : Fail::NotChangeable),
            {},
            missing ? toText(QString::fromStdString(fs::path(path).parent_path())) : titleOf(path)};
}

// ".Name.XXXXXX" in the target's folder. Longer names than a folder takes lose their end.
std::string patternBeside(const std::string &target) {
    constexpr size_t Longest = 200;
    const fs::path path(target);
    return path.parent_path() / ("." + path.filename().string().substr(0, Longest) + std::string(Pattern));
}

// Those of programs that were killed. One that is being written is younger.
void removeLeftovers(const std::string &pattern) {
    const std::string stem = pattern.substr(0, pattern.size() - Pattern.size() + 1);
    std::error_code error;
    for (const auto &entry : fs::directory_iterator(fs::path(pattern).parent_path(), error)) {
        const std::string name = entry.path();
        if (name.size() != pattern.size() || !name.starts_with(stem) || !entry.is_regular_file(error))
            continue;
        const auto written = entry.last_write_time(error);
        if (!error && fs::file_time_type::clock::now() - written > std::chrono::hours(24))
            engine::removeFile(name);
    }
}

int sync(const std::string &path) {
    const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (fd < 0) return errno;
    const int number = fsync(fd) == 0 ? 0 : errno;
    close(fd);
    return number;
}

} // namespace

ReplacingFile::ReplacingFile(std::string target) : m_target(std::move(target)) {
    std::error_code error;
    if (const fs::path whole = fs::weakly_canonical(m_target, error); !error) m_target = whole;
}

ReplacingFile::~ReplacingFile() {
    if (!m_path.empty()) engine::removeFile(m_path);
}

Failure ReplacingFile::checkTarget() const {
    struct stat old;
    if (stat(m_target.c_str(), &old) != 0)
        return errno == ENOENT ? Failure() : systemFailure(errno, m_target);
    if (!S_ISREG(old.st_mode) || access(m_target.c_str(), W_OK) != 0)
        return {Fail::NotChangeable, {}, titleOf(m_target)};
    const bool inUse = openDocumentOf(m_target) || engine::check(m_target) == engine::kOpenElsewhere;
    return inUse ? Failure{800, {}, titleOf(m_target)} : Failure();
}

Failure ReplacingFile::begin() {
    if (Failure failure = checkTarget()) return failure;
    std::string path = patternBeside(m_target);
    removeLeftovers(path);
    const int fd = rights::makeFor(m_target, path);
    if (fd < 0) return systemFailure(errno, m_target);
    close(fd);
    m_path = path;
    return {};
}

Failure ReplacingFile::named(Failure failure) const {
    if (failure.about == titleOf(m_path)) failure.about = titleOf(m_target);
    return failure;
}

Failure ReplacingFile::commit() {
    if (Failure failure = checkTarget()) return failure;
    if (const int number = sync(m_path)) return systemFailure(number, m_target);
    if (engine::replaceFile(m_path, m_target) != engine::kOk) return engineFailure(titleOf(m_target));
    m_path.clear();
    return {};
}

bool isSameFile(const std::string &a, const std::string &b) {
    std::error_code error;
    return fs::equivalent(a, b, error) && !error;
}

Document *openDocumentOf(const std::string &path) {
    for (Document *document : openDocuments())
        if (isSameFile(document->path(), path)) return document;
    return nullptr;
}

} // namespace documents
