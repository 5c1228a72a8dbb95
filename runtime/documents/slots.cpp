#include "runtime/documents/slots.h"

#include "runtime/documents/keys.h"
#include "runtime/documents/schema.h"

#include <chrono>

namespace documents {

namespace {

using Clock = std::chrono::steady_clock;
using Ticks = std::chrono::duration<int64_t, std::ratio<1, 60>>;

void report(const FileSlot &slot, int16_t error) {
    const auto &reportFailure = databaseServices().reportFileFailure;
    if (reportFailure) reportFailure(DBGetFilePtr(slot), error);
}

// Every operation passes here. What the engine could not do is told apart from what it did not find. Damage
// is reported, for some callers take what they get for all that there is.
template <class Work> Found tried(const FileSlot &slot, Work work) {
    DBIdleTick();
    const uint32_t failures = engine::failures();
    if (work()) return Found(true);
    if (engine::failures() == failures) return Found(false);
    const int16_t error = engine::lastError();
    if (error == engine::kDamaged) report(slot, error);
    return Found::failure(error);
}

// A datum that its reader has no room for.
Found fits(const Datum &found, size_t limit) {
    return found.bytes.size() <= limit ? Found(true) : Found::failure(engine::kTooLong);
}

} // namespace

DatabaseServices &databaseServices() {
    static DatabaseServices services;
    return services;
}

int16_t EngineError() {
    return engine::lastError();
}

// Files ----------------------------------------------------------------------------------------------------

bool DBCreateFile(FileSlot &slot, const std::string &path, const std::string &version) {
    slot = FileSlot();
    return engine::create(path, version, slot.cursor) == engine::kOk;
}

bool DBCreateTemporary(FileSlot &slot, const std::string &folder) {
    slot = FileSlot();
    return engine::createTemporary(folder, slot.cursor) == engine::kOk;
}

bool DBOpenFile(FileSlot &slot, const std::string &path, bool readOnly) {
    slot = FileSlot();
    return engine::open(path, readOnly, slot.cursor) == engine::kOk;
}

void DBCloseFile(FileSlot &slot) {
    if (engine::flush(slot.cursor) != engine::kOk) report(slot, EngineError());
    slot = FileSlot();
}

bool DBCompress(FileSlot &slot) {
    return engine::compress(slot.cursor) == engine::kOk;
}

bool DBVerify(FileSlot &slot, const engine::Progress &progress) {
    return engine::verify(slot.cursor, progress) == engine::kOk;
}

uint32_t DBGetFileIdentity(const FileSlot &slot) {
    return slot.cursor.identity();
}

std::string DBGetFilePtr(const FileSlot &slot) {
    return slot.cursor.path();
}

// Data -----------------------------------------------------------------------------------------------------

Found DBGetAt(FileSlot &slot, std::string_view key, Datum &datum) {
    return tried(slot, [&] { return slot.cursor.get(key, datum); });
}

Found DBGet(FileSlot &slot, std::string_view key, Text &datum) {
    Datum found;
    Found answer = DBGetAt(slot, key, found);
    if (answer) answer = fits(found, 255);
    if (answer) datum = std::move(found.bytes);
    return answer;
}

Found DBGetNumber(FileSlot &slot, std::string_view key, Bytes &datum, size_t size) {
    Datum found;
    Found answer = DBGetAt(slot, key, found);
    if (answer) answer = fits(found, size);
    if (!answer) return answer;
    datum = std::move(found.bytes);
    datum.resize(size);
    return answer;
}

Found DBPut(FileSlot &slot, std::string_view key, std::string_view datum) {
    if (datum.size() > engine::kMaxDatum) return Found::failure(engine::kTooLong);
    return tried(slot, [&] { return slot.cursor.put(key, datum); });
}

Found DBPutKey(FileSlot &slot, std::string_view key) {
    return DBPut(slot, key, {});
}

Found DBDelete(FileSlot &slot, std::string_view key) {
    return tried(slot, [&] { return slot.cursor.remove(key); });
}

Found DBKeyExists(FileSlot &slot, std::string_view key) {
    return tried(slot, [&] { return slot.cursor.exists(key); });
}

Found DBBigGet(FileSlot &slot, std::string_view key, Bytes &data) {
    return tried(slot, [&] { return slot.cursor.getLarge(key, data); });
}

Found DBBigPut(FileSlot &slot, std::string_view key, std::string_view data) {
    return tried(slot, [&] { return slot.cursor.putLarge(key, data); });
}

// Steps ----------------------------------------------------------------------------------------------------

void DBSeekFirst(FileSlot &slot) {
    slot.cursor.seekFirst();
}

Found DBNextAt(FileSlot &slot, Bytes &key, Datum &datum) {
    return tried(slot, [&] { return slot.cursor.next(key, &datum); });
}

Found DBPrevAt(FileSlot &slot, Bytes &key, Datum &datum) {
    return tried(slot, [&] { return slot.cursor.prev(key, &datum); });
}

Found DBNext(FileSlot &slot, Bytes &key, Text &datum) {
    Datum found;
    const Found answer = DBNextAt(slot, key, found);
    if (answer) datum = std::move(found.bytes);
    return answer;
}

Found DBPrev(FileSlot &slot, Bytes &key, Text &datum) {
    Datum found;
    const Found answer = DBPrevAt(slot, key, found);
    if (answer) datum = std::move(found.bytes);
    return answer;
}

Found DBNextKey(FileSlot &slot, Bytes &key) {
    return tried(slot, [&] { return slot.cursor.next(key); });
}

Found DBPrevKey(FileSlot &slot, Bytes &key) {
    return tried(slot, [&] { return slot.cursor.prev(key); });
}

Found DBWalk(const FileSlot &slot, std::string_view from, const engine::Cursor::Use &use) {
    return tried(slot, [&] {
        const uint32_t failures = engine::failures();
        slot.cursor.walk(from, use);
        return engine::failures() == failures;
    });
}

Found DBColumns(const FileSlot &slot, const std::vector<Bytes> &keys, const engine::Cursor::UseColumn &use,
                std::string_view from) {
    return tried(slot, [&] {
        const uint32_t failures = engine::failures();
        slot.cursor.columns(keys, use, from);
        return engine::failures() == failures;
    });
}

Found DBPutMany(FileSlot &slot, std::vector<engine::KeyedDatum> records) {
    return tried(slot, [&] { return slot.cursor.putMany(std::move(records)); });
}

// Sub-trees ------------------------------------------------------------------------------------------------

Found DBFindPtr(FileSlot &slot, std::string_view key, FileSlot &target) {
    return tried(slot, [&] { return slot.cursor.find(key, target.cursor); });
}

Found DBGetPtr(FileSlot &slot, std::string_view key, FileSlot &target) {
    const FileSlot source = slot; // which may be the target
    const Found found = DBFindPtr(slot, key, target);
    if (!found) report(source, found.failed() ? found.error() : int16_t(engine::kDamaged));
    return found;
}

Found DBPutPtr(FileSlot &slot, std::string_view key, FileSlot &target) {
    return tried(slot, [&] { return slot.cursor.make(key, target.cursor); });
}

Found DBFindOrPutPtr(FileSlot &slot, std::string_view key, FileSlot &target) {
    const Found found = DBFindPtr(slot, key, target);
    return found || found.failed() ? found : DBPutPtr(slot, key, target); // what cannot be read may be there
}

Found DBSetPtr(FileSlot &slot, FileSlot &target) {
    return tried(slot, [&] { return slot.cursor.enter(target.cursor); });
}

bool DBEqPtr(const FileSlot &a, const FileSlot &b) {
    return a.cursor == b.cursor;
}

// Serial keys ----------------------------------------------------------------------------------------------

bool DBIncSerialNumber(Bytes &key) {
    return engine::nextSerial(key);
}

Found DBNewSerialKey(FileSlot &slot, Bytes &key) {
    Datum last;
    Found found = DBGetAt(slot, at::LastKey, last);
    if (found.failed()) return found; // beginning anew would give out keys that are in use
    // The counter holds a key; a bare serial number becomes one.
    if (!last.bytes.empty() && engine::firstElement(last.bytes).size() != last.bytes.size())
        last.bytes = engine::element(last.bytes);
    if (!DBIncSerialNumber(last.bytes)) return Found::failure(engine::kTooLong);
    found = DBPut(slot, at::LastKey, last.bytes);
    if (found) key = last.bytes;
    return found;
}

// Copies ---------------------------------------------------------------------------------------------------

namespace {

Found copied(engine::Error error) {
    return error == engine::kOk ? Found(true) : Found::failure(error);
}

} // namespace

Found DBMakeCopy(FileSlot &source, std::string_view key, FileSlot &target, std::string_view targetKey,
                 bool replace) {
    return copied(engine::copy(source.cursor, key, target.cursor, targetKey, replace));
}

Found DBCopyRange(FileSlot &source, FileSlot &target, std::string_view key) {
    Found found = DBKeyExists(source, key);
    if (found) return DBMakeCopy(source, key, target, key, true);
    // What could not be read may still be there: the target keeps its own then.
    if (!found.failed()) found = DBDelete(target, key);
    return found.failed() ? found : Found(true);
}

Found DBMakeCopyChecked(FileSlot &source, FileSlot &target, std::string_view key) {
    const Found copied = DBCopyRange(source, target, key);
    if (!copied) report(target, copied.error());
    return copied;
}

Found DBCopySubtree(FileSlot &source, FileSlot &target, std::string_view key, std::string_view targetKey) {
    FileSlot from, to;
    const Found found = DBFindPtr(source, key, from);
    if (found.failed()) return found;
    if (found && DBFindPtr(target, targetKey, to) && DBEqPtr(from, to)) return Found(true);
    DBTransaction transaction(target);
    Found answer = DBPutPtr(target, targetKey, to);
    Bytes one;
    while (answer && found) {
        const Found next = DBNextKey(from, one);
        if (next.failed()) return next;
        if (!next) break;
        answer = DBPutKey(to, one);
    }
    if (!answer) return answer;
    return transaction.commit() ? Found(true) : Found::failure(EngineError());
}

Found DBCopyNode(FileSlot &source, FileSlot &target, const engine::Progress &progress) {
    return copied(engine::copy(source.cursor, {}, target.cursor, {}, false, progress));
}

// Idle time ------------------------------------------------------------------------------------------------

void DBIdleTick() {
    static Clock::time_point last;
    const Clock::time_point now = Clock::now();
    if (now - last <= Ticks(5)) return;
    last = now;
    if (databaseServices().idle) databaseServices().idle();
}

namespace {

// Tells a full disk once, not at every flush until there is room; nor at those that come while the message
// waits for its answer. `all`: no file was passed over, so that success means there is room again.
bool flushed(int16_t error, bool all = true) {
    static int16_t told = engine::kOk;
    const bool isNew = error != told && error != engine::kOk;
    if (all || error != engine::kOk) told = error;
    if (isNew && databaseServices().reportFileFailure) databaseServices().reportFileFailure({}, error);
    return error == engine::kOk;
}

} // namespace

bool DBFlushBuffers() {
    return flushed(engine::flushAll());
}

void DBIdleFlush() {
    static Clock::time_point last = Clock::now();
    const int interval = databaseServices().flushInterval;
    if (interval == 0) {
        flushed(engine::idleFlush(), false);
    } else if (Clock::now() - last > Ticks(interval)) {
        last = Clock::now();
        DBFlushBuffers();
    }
}

std::vector<Bytes> DBKeysBelow(FileSlot &slot, std::string_view key) {
    std::vector<Bytes> keys;
    FileSlot tree;
    if (!DBFindPtr(slot, key, tree)) return keys;
    DBSeekFirst(tree);
    for (Bytes each; DBNextKey(tree, each);)
        keys.push_back(each);
    return keys;
}

} // namespace documents
