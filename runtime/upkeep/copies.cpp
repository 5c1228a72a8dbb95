#include "runtime/upkeep/copies.h"

#include "platform/engine/overwritten.h"
#include "runtime/documents/replacingfile.h"
#include "runtime/records/lists.h"

#include <filesystem>
#include <fstream>
#include <set>

namespace upkeep {
namespace fs = std::filesystem;
namespace {

constexpr int CopyTitle = 5038;
constexpr int64_t BlockSize = 4096, StepsAtTheEnd = 5;
constexpr uint32_t WasMoved = 1 << 28; // of the window's flags: its place is not for the copy

int64_t sizeOf(const std::string &path) {
    std::error_code error;
    const auto size = fs::file_size(path, error);
    return error ? 0 : int64_t(size);
}

Failure copyBlocks(const std::string &from, const std::string &to, Progress &progress) {
    std::ifstream source(from, std::ios::binary);
    std::ofstream target(to, std::ios::binary);
    std::vector<char> block(BlockSize);
    int64_t done = 0;
    while (source && target) {
        source.read(block.data(), BlockSize);
        target.write(block.data(), source.gcount());
        if (!progress.step(++done)) return Fail::Stopped;
    }
    target.close();
    if (!target) return Fail::DiskFull;
    return source.eof() ? Failure() : Failure(Fail::FileDamaged, {}, toText(QString::fromStdString(from)));
}

// A file that is open does not tell how many records it has.
bool countRecords(const Document &document, FileSlot &copy) {
    return DBPutLongValue(copy, at::RecordCount, uint32_t(document.recordCount()));
}

// Closes it too: only then is it known whether the disk took it all.
Failure finish(FileSlot &copy, bool written) {
    if (!written) return engineFailure();
    return failureUnless(engine::flush(copy.cursor) == engine::kOk);
}

// With all that every file has.
Failure createEmpty(const std::string &path, FileSlot &file) {
    const Answer<Document *> made = createDocument(path);
    if (!made) return made.failure();
    if (Failure failure = closeDocument(**made, true)) return failure;
    return failureUnless(DBOpenFile(file, path, false));
}

Failure copyAsItIs(Document &document, const std::string &path) {
    const int64_t blocks = sizeOf(document.path()) / BlockSize;
    const bool compresses = engine::isWorthCompressing(document.read().cursor);
    const auto progress =
        questions().progress(CopyTitle, (compresses ? 2 : 1) * blocks + StepsAtTheEnd, true);
    if (Failure failure = copyBlocks(document.path(), path, *progress)) return failure;
    ReplacingFile smaller(path); // is written beside it: that can be stopped at any time
    if (Failure failure = compresses ? smaller.begin() : Failure()) return failure;
    FileSlot copy;
    if (!DBOpenFile(copy, path, false)) return engineFailure();
    // It would take the place of the last good one.
    if (!DBVerify(copy, [&](int64_t, int64_t) { return progress->step(blocks); }))
        return EngineError() == engine::kDamaged ? Failure(Fail::FileDamaged, {}, document.title())
                                                 : engineFailure();
    if (Failure failure = finish(copy, countRecords(document, copy)); failure || !compresses) return failure;
    const auto step = [&](int64_t done, int64_t total) {
        return progress->step(blocks + blocks * done / total);
    };
    // Without room for both the first one stays. Quotas tell it as another failure, shares when it is synced.
    const engine::Error error = engine::compressTo(copy.cursor, smaller.path(), step);
    if (error == engine::kDiskFull || error == engine::kInputOutput) return {};
    if (error != engine::kOk) return engineFailure();
    copy = FileSlot();
    const Failure failure = smaller.commit();
    return failure.code == Fail::DiskFull ? Failure() : failure;
}

Failure copyCompacted(Document &document, const std::string &path) {
    const auto progress = questions().progress(CopyTitle, 0, true);
    FileSlot source = document.read(), copy;
    if (Failure failure = createEmpty(path, copy)) return failure;
    const auto step = [&](int64_t done, int64_t) { return progress->step(done); };
    if (!DBCopyNode(source, copy, step)) return engineFailure();
    if (!DBKeyExists(source, at::Level) && DBDelete(copy, at::Level).failed()) return engineFailure();
    WindowStateRecord window = windowState(document);
    window.flags &= ~WasMoved;
    return finish(copy, DBPutRecord(copy, at::WindowState, window) && countRecords(document, copy));
}

// Begins a life of its own: what the file counted about its use is forgotten.
bool writeFileInfo(FileSlot &copy) {
    constexpr size_t Counters = 10, Generation = 10, Made = 12, OldestSystem = 13;
    FileInfoRecord info;
    if (!DBGetRecord(copy, at::Use, info))
        info.values[OldestSystem] = info.values[OldestSystem + 2] = INT32_MAX;
    std::fill_n(info.values.begin(), Counters, 0);
    ++info.values[Generation];
    info.values[Made] = int32_t(GetDateTime());
    return DBPutRecord(copy, at::Use, info);
}

// Whole trees, with what this program does not know in them; what belongs to the records goes again.
bool copyDesign(Document &document, FileSlot &copy) {
    const auto isData = [](const StoredPlace &place) {
        return place.kind != StoredPlace::Design && place.kind != StoredPlace::OfDesign;
    };
    FileSlot source = document.read();
    std::set<Bytes> copied;
    for (const StoredPlace &place : storedPlaces()) {
        const Bytes tree(engine::firstElement(place.key));
        if (isData(place) || !copied.insert(tree).second || !DBKeyExists(source, tree)) continue;
        if (!DBMakeCopy(source, tree, copy, tree, true)) return false;
    }
    for (const StoredPlace &place : storedPlaces()) {
        const bool came = copied.contains(Bytes(engine::firstElement(place.key)));
        if (isData(place) && came && place.isOne() && DBDelete(copy, place.key).failed()) return false;
    }
    return copyItems(source, copy, ItemStore::LayoutGraphics);
}

Failure clone(Document &document, const std::string &path) {
    FileSlot copy;
    if (Failure failure = createEmpty(path, copy)) return failure;
    WindowStateRecord window = windowState(document);
    window.flags &= ~WasMoved;
    window.sortState = 0;
    const bool good =
        copyDesign(document, copy) && DBPutRecord(copy, at::WindowState, window) && writeFileInfo(copy);
    return finish(copy, good && DBPutLongValue(copy, at::RecordCount, 0));
}

} // namespace

bool hasRoomForCopy(const Document &document, const std::string &path, CopyKind kind) {
    std::error_code error;
    const fs::space_info space = fs::space(fs::path(path).parent_path(), error);
    return error || kind == CopyKind::Clone || int64_t(space.available) >= sizeOf(document.path());
}

Failure saveCopy(Document &document, const std::string &path, CopyKind kind) {
    ReplacingFile file(path);
    if (Failure failure = file.begin()) return failure;
    {
        Action action; // a copy goes without the order where the disk does not take it
        if (!records::writeSortedOrder(document)) action.commit();
    }
    // A full disk keeps nobody from saving on another one what it has no room for.
    const bool isSaved = DBFlushBuffers();
    if (!isSaved && EngineError() != engine::kDiskFull) return engineFailure(document.title());
    const bool isWhole =
        isSaved && kind == CopyKind::AsItIs && !engine::isOverwritten(document.read().cursor);
    const auto copy = isWhole ? copyAsItIs : kind == CopyKind::Clone ? clone : copyCompacted;
    if (const Failure failure = copy(document, file.path())) return file.named(failure);
    return file.commit();
}

} // namespace upkeep
