// File slots: the one way of the runtime to the data of a solution file.
//
// A slot is a cursor: it stands in one sub-tree of a file and at one place in it. A keyed operation leaves it
// at the key it named, or where that key would be; DBNext and DBPrev go on from there. Slots are values: a
// copy is a cursor of its own on the same place, and the file closes with its last slot.
//
// Changes that belong together go into one DBTransaction. Every keyed operation and step answers Found: a
// record that is not there is no failure.
//
//     Found found = DBGet(slot, key, text);
//     if (found.failed()) return engineFailure();
//     if (found) use(text);
#pragma once

#include "platform/engine/engine.h"
#include "platform/toolbox/bytes.h"
#include "platform/toolbox/texts.h"

#include <cstdint>
#include <functional>

namespace documents {
using namespace toolbox;

using engine::Datum; // its bytes, or the mark of a large one

// What an operation on a file answers. As a condition: whether it found, or did, what it was asked for.
class Found {
public:
    explicit Found(bool found = false) : m_found(found) {}
    static Found failure(int16_t error) {
        Found answer;
        answer.m_error = error;
        return answer;
    }

    operator bool() const { return m_found; }
    bool failed() const { return m_error != 0; } // it is not known whether there is such a record
    int16_t error() const { return m_error; }    // as EngineError() tells it; 0 for what is merely absent

private:
    bool m_found;
    int16_t m_error = 0;
};

struct FileSlot {
    engine::Cursor cursor;

    bool isOpen() const { return cursor.isOpen(); }
    bool readOnly() const { return cursor.readOnly(); }
};

// Writes between its making and commit() come into the files together, or not at all: engine::Transaction
// tells more.
class DBTransaction : public engine::Transaction {
public:
    DBTransaction() = default;
    explicit DBTransaction(const FileSlot &slot) : Transaction(slot.cursor) {}
    void join(const FileSlot &slot) { Transaction::join(slot.cursor); }
};

// Files. `path` is a path of this machine in UTF-8.
bool DBCreateFile(FileSlot &slot, const std::string &path, const std::string &version);
// A file for this program alone: it has no name there, and is gone with its last slot.
bool DBCreateTemporary(FileSlot &slot, const std::string &folder);
bool DBOpenFile(FileSlot &slot, const std::string &path, bool readOnly);
void DBCloseFile(FileSlot &slot); // with its last slot; reports what could not be written
bool DBCompress(FileSlot &slot);
bool DBVerify(FileSlot &slot, const engine::Progress &progress = {});
uint32_t DBGetFileIdentity(const FileSlot &slot); // equal for slots on one file; 0 without one
std::string DBGetFilePtr(const FileSlot &slot);   // the path, for messages
int16_t EngineError(); // the last failure; 0 after a file was created, opened, compressed or verified

// Data. DBGet answers texts: one of more than 255 characters is a failure. DBGetAt gets any datum, DBBigGet
// large data too.
Found DBGet(FileSlot &slot, std::string_view key, Text &datum);
Found DBGetAt(FileSlot &slot, std::string_view key, Datum &datum);
// A datum of fixed size: a shorter one is filled up with zeros, a longer one is a failure.
Found DBGetNumber(FileSlot &slot, std::string_view key, Bytes &datum, size_t size);
Found DBPut(FileSlot &slot, std::string_view key, std::string_view datum); // at most 988 bytes
Found DBPutKey(FileSlot &slot, std::string_view key);                      // without data
Found DBDelete(FileSlot &slot, std::string_view key);                      // with all below it
Found DBKeyExists(FileSlot &slot, std::string_view key);
Found DBBigGet(FileSlot &slot, std::string_view key, Bytes &data);
Found DBBigPut(FileSlot &slot, std::string_view key, std::string_view data);

// Steps, on one level. `key` becomes the element stepped to. A datum comes whole, however long; of large data
// DBNext and DBPrev give an empty text.
void DBSeekFirst(FileSlot &slot); // before the first record, behind the serial counter
Found DBNext(FileSlot &slot, Bytes &key, Text &datum);
Found DBPrev(FileSlot &slot, Bytes &key, Text &datum);
Found DBNextAt(FileSlot &slot, Bytes &key, Datum &datum);
Found DBPrevAt(FileSlot &slot, Bytes &key, Datum &datum);
Found DBNextKey(FileSlot &slot, Bytes &key);
Found DBPrevKey(FileSlot &slot, Bytes &key);
std::vector<Bytes> DBKeysBelow(FileSlot &slot,
                               std::string_view key); // one level; none when there is no such key

// All records below the slot's sub-tree, see engine::Cursor::walk().
Found DBWalk(const FileSlot &slot, std::string_view from, const engine::Cursor::Use &use);
Found DBColumns(const FileSlot &slot, const std::vector<Bytes> &keys, const engine::Cursor::UseColumn &use,
                std::string_view from = {});                              // see there
Found DBPutMany(FileSlot &slot, std::vector<engine::KeyedDatum> records); // as engine::Cursor::putMany()

// Sub-trees. `target` comes to stand in front of the first record below the key; else it stays where it is.
Found DBGetPtr(FileSlot &slot, std::string_view key, FileSlot &target);  // one that must be there: reports
Found DBFindPtr(FileSlot &slot, std::string_view key, FileSlot &target); // one that may be absent
Found DBPutPtr(FileSlot &slot, std::string_view key, FileSlot &target);  // an empty one in place of the old
Found DBFindOrPutPtr(FileSlot &slot, std::string_view key, FileSlot &target);
Found DBSetPtr(FileSlot &slot, FileSlot &target);   // below the slot's own place
bool DBEqPtr(const FileSlot &a, const FileSlot &b); // the same sub-tree and place

// The next serial key of the slot's sub-tree.
Found DBNewSerialKey(FileSlot &slot, Bytes &key);
bool DBIncSerialNumber(Bytes &key); // the key behind this one; [1] behind the empty one

// Copies. The target gets exactly what the source has, also nothing.
Found DBCopyRange(FileSlot &source, FileSlot &target, std::string_view key);
Found DBMakeCopy(FileSlot &source, std::string_view key, FileSlot &target, std::string_view targetKey,
                 bool replace);
Found DBMakeCopyChecked(FileSlot &source, FileSlot &target,
                        std::string_view key); // DBCopyRange with a report
// The keys of a list without their data. An empty key stands for the slot's own sub-tree.
Found DBCopySubtree(FileSlot &source, FileSlot &target, std::string_view key, std::string_view targetKey);
// The whole sub-tree, laid over the target's. False when it failed or was stopped.
Found DBCopyNode(FileSlot &source, FileSlot &target, const engine::Progress &progress = {});

// What the layer asks of the program around it. All may be empty.
struct DatabaseServices {
    std::function<void()> idle; // called during long work, at most every 5 ticks: cursor, network
    // Of a damaged file each time that it shows, whatever the caller makes of it.
    std::function<void(const std::string &path, int16_t error)> reportFileFailure;
    int flushInterval = 0; // ticks between flushes; 0 leaves them to the engine
};
DatabaseServices &databaseServices();

void DBIdleTick();     // every keyed operation begins with it
void DBIdleFlush();    // to be called whenever there is time; reports a failure
bool DBFlushBuffers(); // everything written is on the disk then; reports a failure

} // namespace documents
