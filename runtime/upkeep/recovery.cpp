#include "runtime/upkeep/recovery.h"

#include "platform/resources/resources.h"
#include "runtime/documents/questions.h"
#include "runtime/documents/replacingfile.h"
#include "runtime/upkeep/former.h"
#include "runtime/upkeep/mending.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

namespace upkeep {
namespace fs = std::filesystem;
namespace {

constexpr int ProgressTitle = 517, Texts = 517, DamagedSuffix = 10;
constexpr int64_t Parts = 100;

// "Bottega danneggiato.TB3". One that is the same file was made by a program that died in here.
std::string nameForDamaged(const std::string &path) {
    const fs::path file(path);
    const std::string stem =
        file.stem().string() + toQString(resources::GetIndString(Texts, DamagedSuffix)).toStdString();
    fs::path free = file.parent_path() / (stem + file.extension().string());
    std::error_code error;
    for (int number = 2; fs::exists(fs::symlink_status(free, error)) && !isSameFile(free, path); ++number)
        free = file.parent_path() / (stem + ' ' + std::to_string(number) + file.extension().string());
    return free;
}

std::string journalOf(const std::string &path) {
    return path + "-journal";
}

// The damaged file and what it did not finish to write get second names before they lose the first ones. File
// systems without those rename them.
bool setAside(const std::string &path, const std::string &damaged) {
    unlink(journalOf(damaged).c_str());
    unlink(damaged.c_str());
    const auto name = [](const std::string &from, const std::string &to) {
        return link(from.c_str(), to.c_str()) == 0 || std::rename(from.c_str(), to.c_str()) == 0;
    };
    return (name(journalOf(path), journalOf(damaged)) || errno == ENOENT) && name(path, damaged);
}

void putBack(const std::string &path, const std::string &damaged) {
    // Shares of Windows show a removed name until nobody reads the file: only the other one stays.
    struct stat old;
    if (stat(path.c_str(), &old) == 0 && old.st_nlink < 2 && access(damaged.c_str(), F_OK) == 0) return;
    for (const auto &[first, second] : {std::pair(path, damaged), {journalOf(path), journalOf(damaged)}}) {
        if (access(first.c_str(), F_OK) == 0)
            unlink(second.c_str());
        else
            std::rename(second.c_str(), first.c_str());
    }
}

// As its records tell it: the file's head may be damaged.
Text versionOf(const std::string &path) {
    FileSlot file;
    Text version;
    if (DBOpenFile(file, path, true) && !DBGet(file, at::Version, version))
        DBGet(file, at::CreatorVersion, version);
    return version;
}

// Later ones hold what nobody knows here. A version that can't be read tells nothing.
bool isOfOtherGeneration(std::string_view version) {
    const size_t point = version.find('.');
    return version.starts_with("Rud ") && point != version.npos && version[point - 1] >= '0' &&
           version[point - 1] <= '9' && version[point - 1] != '3';
}

} // namespace

Answer<Recovered> recoverFile(const std::string &given) {
    std::error_code error;
    const std::string path = fs::canonical(given, error);
    const Text title = toText(QString::fromStdString(fs::path(given).stem()));
    if (error) return Failure(Fail::NoFile, {}, title);
    ReplacingFile file(path);
    if (Failure failure = file.begin()) return failure;

    const std::unique_ptr<Progress> progress = questions().progress(ProgressTitle, Parts, true);
    const auto step = [&](int64_t done, int64_t total) {
        return progress->step(total > 0 ? done * Parts / total : 0);
    };
    Recovered recovered;
    engine::Saved saved;
    std::string version = "Rud 3.0";
    const auto rebuild = [&] {
        return engine::rebuild(path, file.path(), version, saved, step) == engine::kOk;
    };
    if (!rebuild()) return engineFailure(title);
    recovered.unreadable = saved.damaged;
    if (saved.records == 0) return Failure(Fail::NoSolution, {}, title);
    if (const Text former = versionOf(file.path()); isFormer(former)) {
        version = former; // its opening converts what there is
        if (!rebuild()) return engineFailure(title);
    } else if (isOfOtherGeneration(former)) {
        return Failure(Fail::NotRecoverable, {}, title);
    } else {
        if (Failure failure = mendFile(file.path(), recovered.mended)) return failure;
        if (Failure failure = mendDefinitions(file.path(), recovered.mended)) return failure;
    }
    if (!progress->step(Parts)) return Failure(Fail::Stopped);

    recovered.damaged = nameForDamaged(path);
    if (!setAside(path, recovered.damaged)) {
        putBack(path, recovered.damaged);
        return Failure(Fail::CannotCreateFile, {}, title);
    }
    if (Failure failure = file.commit()) {
        putBack(path, recovered.damaged);
        return failure;
    }
    return recovered;
}

Text reportOf(const Recovered &recovered) {
    constexpr size_t MostLines = 12;
    enum { Unreadable = 11, Records, Values, Entries, Doubtful, AllWell, More, Lost };
    const Mended &mended = recovered.mended;
    const std::pair<int, int64_t> counts[] = {
        {Unreadable, recovered.unreadable}, {Lost, mended.lost},
        {Records, mended.records},          {Values, mended.values},
        {Entries, mended.entries},          {Doubtful, mended.doubtful}};
    std::vector<Text> lines;
    for (const auto &[text, count] : counts) {
        if (count == 0) continue;
        lines.push_back(resources::GetIndString(Texts, text, {std::to_string(count)}));
    }
    lines.insert(lines.end(), mended.notes.begin(), mended.notes.end());
    if (lines.empty()) lines.push_back(resources::GetIndString(Texts, AllWell));
    if (lines.size() > MostLines) {
        const Text rest = std::to_string(lines.size() - MostLines);
        lines.resize(MostLines);
        lines.push_back(resources::GetIndString(Texts, More, {rest}));
    }
    Text report;
    for (const Text &line : lines)
        report += (report.empty() ? "" : "\r") + line;
    return report;
}

} // namespace upkeep
