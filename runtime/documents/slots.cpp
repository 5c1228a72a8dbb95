#include "runtime/documents/slots.h"

#include "runtime/documents/keys.h"

#include <chrono>

namespace documents {

namespace {

using Clock = std::chrono::steady_clock;
using Ticks = std::chrono::duration<int64_t, std::ratio<1, 60>>;
using Request = SlotHost::Request;

bool ask(FileSlot &slot, Request request, std::string_view key, Datum *datum = nullptr,
         FileSlot *target = nullptr) {
    DBIdleTick();
    Bytes copy(key);
    return slot.host->request(request, slot, copy, datum, target);
}

// A cursor of another machine's file, with an id of its own still to come.
void attach(const FileSlot &source, FileSlot &target) {
    if (target.host == source.host) return;
    target = FileSlot();
    target.host = source.host;
    target.hostFlags = source.hostFlags;
    target.hostReadOnly = source.hostReadOnly;
}

// A sub-tree found by a local cursor. A slot that stood on another machine's file leaves it only then.
template <class Find> bool move(FileSlot &target, Find find) {
    DBIdleTick();
    if (!target.host) return find(target.cursor);
    FileSlot local;
    if (!find(local.cursor)) return false;
    target = local;
    return true;
}

void report(const FileSlot &slot) {
    const auto &reportFailure = databaseServices().reportFileFailure;
    if (reportFailure) reportFailure(DBGetFilePtr(slot), EngineError());
}

bool fits(const Datum &found, Text &datum, size_t limit) {
    if (found.bytes.size() > limit) return false;
    datum = found.bytes;
    return true;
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

bool DBOpenFile(FileSlot &slot, const std::string &path, bool readOnly) {
    slot = FileSlot();
    return engine::open(path, readOnly, slot.cursor) == engine::kOk;
}

void DBCloseFile(FileSlot &slot) {
    if (engine::flush(slot.cursor) != engine::kOk) report(slot);
    slot = FileSlot();
}

bool DBCompress(FileSlot &slot) {
    return slot.host || engine::compress(slot.cursor) == engine::kOk;
}

bool DBVerify(FileSlot &slot, const engine::Progress &progress) {
    return slot.host || engine::verify(slot.cursor, progress) == engine::kOk;
}

uint32_t DBGetFileIdentity(const FileSlot &slot) {
    return slot.cursor.identity();
}

std::string DBGetFilePtr(const FileSlot &slot) {
    return slot.cursor.path();
}

// Data -----------------------------------------------------------------------------------------------------

bool DBGetAt(FileSlot &slot, std::string_view key, Datum &datum) {
    if (slot.host) return ask(slot, SlotHost::Get, key, &datum);
    DBIdleTick();
    return slot.cursor.get(key, datum);
}

bool DBGet(FileSlot &slot, std::string_view key, Text &datum) {
    Datum found;
    return DBGetAt(slot, key, found) && fits(found, datum, 255);
}

bool DBGetNumber(FileSlot &slot, std::string_view key, Bytes &datum, size_t size) {
    Datum found;
    if (!DBGetAt(slot, key, found) || !fits(found, datum, size)) return false;
    datum.resize(size);
    return true;
}

bool DBPut(FileSlot &slot, std::string_view key, std::string_view datum) {
    if (slot.host) {
        Datum sent{Bytes(datum), false};
        return datum.size() <= engine::kMaxDatum && ask(slot, SlotHost::Put, key, &sent);
    }
    DBIdleTick();
    return slot.cursor.put(key, datum);
}

bool DBPutKey(FileSlot &slot, std::string_view key) {
    return DBPut(slot, key, {});
}

bool DBDelete(FileSlot &slot, std::string_view key) {
    if (slot.host) return ask(slot, SlotHost::Delete, key);
    DBIdleTick();
    return slot.cursor.remove(key);
}

bool DBKeyExists(FileSlot &slot, std::string_view key) {
    if (slot.host) return ask(slot, SlotHost::KeyExists, key);
    DBIdleTick();
    return slot.cursor.exists(key);
}

bool DBBigGet(FileSlot &slot, std::string_view key, Bytes &data) {
    DBIdleTick();
    return !slot.host && slot.cursor.getLarge(key, data);
}

bool DBBigPut(FileSlot &slot, std::string_view key, std::string_view data) {
    DBIdleTick();
    return !slot.host && slot.cursor.putLarge(key, data);
}

// Steps ----------------------------------------------------------------------------------------------------

void DBSeekFirst(FileSlot &slot) {
    if (slot.host) {
        ask(slot, SlotHost::SeekFirst, Key({SerialCounter}));
        return;
    }
    DBIdleTick();
    slot.cursor.seekFirst();
}

bool DBNextAt(FileSlot &slot, Bytes &key, Datum &datum) {
    DBIdleTick();
    if (slot.host) return slot.host->request(SlotHost::Next, slot, key, &datum, nullptr);
    return slot.cursor.next(key, &datum);
}

bool DBPrevAt(FileSlot &slot, Bytes &key, Datum &datum) {
    DBIdleTick();
    if (slot.host) return slot.host->request(SlotHost::Prev, slot, key, &datum, nullptr);
    return slot.cursor.prev(key, &datum);
}

bool DBNext(FileSlot &slot, Bytes &key, Text &datum, size_t limit) {
    Datum found;
    return DBNextAt(slot, key, found) && fits(found, datum, limit);
}

bool DBPrev(FileSlot &slot, Bytes &key, Text &datum, size_t limit) {
    Datum found;
    return DBPrevAt(slot, key, found) && fits(found, datum, limit);
}

bool DBNextKey(FileSlot &slot, Bytes &key) {
    DBIdleTick();
    if (slot.host) return slot.host->request(SlotHost::Next, slot, key, nullptr, nullptr);
    return slot.cursor.next(key);
}

bool DBPrevKey(FileSlot &slot, Bytes &key) {
    DBIdleTick();
    if (slot.host) return slot.host->request(SlotHost::Prev, slot, key, nullptr, nullptr);
    return slot.cursor.prev(key);
}

// Sub-trees ------------------------------------------------------------------------------------------------

bool DBFindPtr(FileSlot &slot, std::string_view key, FileSlot &target) {
    if (slot.host) {
        FileSlot found = target;
        attach(slot, found);
        if (!ask(slot, SlotHost::GetPtr, key, nullptr, &found)) return false;
        target = found;
        return true;
    }
    return move(target, [&](engine::Cursor &cursor) { return slot.cursor.find(key, cursor); });
}

bool DBGetPtr(FileSlot &slot, std::string_view key, FileSlot &target) {
    const bool found = DBFindPtr(slot, key, target);
    if (!found) report(slot);
    return found;
}

bool DBPutPtr(FileSlot &slot, std::string_view key, FileSlot &target) {
    if (slot.host) {
        const FileSlot source = slot; // which may be the target
        attach(source, target);
        return ask(slot, SlotHost::PutPtr, key, nullptr, &target);
    }
    return move(target, [&](engine::Cursor &cursor) { return slot.cursor.make(key, cursor); });
}

bool DBFindOrPutPtr(FileSlot &slot, std::string_view key, FileSlot &target) {
    const uint32_t failures = engine::failures();
    if (DBFindPtr(slot, key, target)) return true;
    return engine::failures() == failures && DBPutPtr(slot, key, target); // what cannot be read may be there
}

bool DBSetPtr(FileSlot &slot, FileSlot &target) {
    if (slot.host) {
        attach(slot, target);
        return ask(slot, SlotHost::SetPtr, {}, nullptr, &target);
    }
    return move(target, [&](engine::Cursor &cursor) { return slot.cursor.enter(cursor); });
}

bool DBCopyPtr(FileSlot &slot, FileSlot &target) {
    if (!slot.host) {
        target = slot;
        return true;
    }
    attach(slot, target);
    return ask(slot, SlotHost::CopyPtr, {}, nullptr, &target);
}

bool DBEqPtr(FileSlot &a, FileSlot &b) {
    if (a.host != b.host) return false;
    return a.host ? ask(a, SlotHost::EqPtr, {}, nullptr, &b) : a.cursor == b.cursor;
}

// Serial keys ----------------------------------------------------------------------------------------------

bool DBIncSerialNumber(Bytes &key) {
    return engine::nextSerial(key);
}

bool DBNewSerialKey(FileSlot &slot, Bytes &key) {
    if (!slot.host) {
        DBIdleTick();
        return slot.cursor.newSerial(key);
    }
    Text last;
    DBGet(slot, Key({SerialCounter}), last);
    if (!last.empty() && engine::firstElement(last).size() != last.size()) last = engine::element(last);
    if (!DBIncSerialNumber(last) || !DBPut(slot, Key({SerialCounter}), last)) return false;
    key = last;
    return true;
}

// Copies ---------------------------------------------------------------------------------------------------

bool DBMakeCopy(FileSlot &source, std::string_view key, FileSlot &target, std::string_view targetKey,
                bool replace) {
    return !source.host && !target.host &&
           engine::copy(source.cursor, key, target.cursor, targetKey, replace) == engine::kOk;
}

bool DBMakeCopyChecked(FileSlot &source, FileSlot &target, std::string_view key) {
    const bool copied = DBCopyRange(source, target, key);
    if (!copied) report(target);
    return copied;
}

bool DBCopyRange(FileSlot &source, FileSlot &target, std::string_view key) {
    const uint32_t failures = engine::failures();
    if (DBKeyExists(source, key)) return DBMakeCopy(source, key, target, key, true);
    // What could not be read may still be there: the target keeps its own then.
    return engine::failures() == failures && (DBDelete(target, key) || engine::failures() == failures);
}

bool DBCopySubtree(FileSlot &source, FileSlot &target, std::string_view key, std::string_view targetKey) {
    FileSlot from, to;
    const uint32_t failures = engine::failures();
    const bool found = DBFindPtr(source, key, from);
    if (found && DBFindPtr(target, targetKey, to) && DBEqPtr(from, to)) return true;
    DBTransaction transaction(target);
    if (!DBPutPtr(target, targetKey, to)) return false;
    Bytes one;
    while (found && DBNextKey(from, one)) {
        if (!DBPutKey(to, one)) return false;
    }
    return engine::failures() == failures && (target.host || transaction.commit());
}

bool DBCopyNode(FileSlot &source, FileSlot &target, const engine::Progress &progress) {
    return !source.host && !target.host &&
           engine::copy(source.cursor, {}, target.cursor, {}, false, progress) == engine::kOk;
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
// waits for its answer.
bool flushed(int16_t error) {
    static int16_t told = engine::kOk;
    const bool isNew = error != told && error != engine::kOk;
    told = error;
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
        flushed(engine::idleFlush());
    } else if (Clock::now() - last > Ticks(interval)) {
        last = Clock::now();
        DBFlushBuffers();
    }
}

} // namespace documents
