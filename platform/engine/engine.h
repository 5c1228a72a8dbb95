// The ordered key tree of a solution file.
//
// A file is a tree of records. A record is found by its key, a path of elements; it holds a datum, further
// records below it, or both. A Cursor stands in one sub-tree of a file and at one place in it: keyed calls
// go there, next() and prev() go on from there.
//
// Keys. A key is the run of its elements, each a length byte and that many bytes: [2][8] is "\1\2\1\10".
// Elements compare as unsigned bytes, the shorter one first when it begins the longer one. Storing [a][b]
// also makes [a]. The empty element [] stands for the sub-tree it lies in: storing [a][] makes [a] an empty
// sub-tree, and steps never give it. A key whose last element is cut short is no key: calls answer false.
//
// Safety. Writes are seen at once by every cursor on the file and reach the disk together at the next
// flush: after a crash the file is as the last flush left it. A Transaction keeps its writes together and
// can take them back. One writer has a file for itself; readers share it. Nothing here may be used from two
// threads at once.
#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

using Bytes = std::string;

// Results, in the numbers that the runtime's error table knows. The same numbers come from lastError().
enum Error : int16_t {
    kOk = 0,
    kCancelled = 4,        // a progress routine asked to stop
    kDamaged = -1,         // the file's structure is broken: rebuild() saves what can be read
    kNotOurs = -2,         // no solution file, or one of an unknown format
    kDiskFull = -34,       // nothing is lost: the writes wait for the next flush
    kInputOutput = -36,    // the disk or the system failed
    kTooManyFiles = -42,   // more than the system lets a program open
    kMissing = -43,        // no such file or folder
    kWriteProtected = -44, // the file, its folder or the cursor cannot be written
    kTooLong = -50,        // more data than put() or putLarge() takes, or no serial key is left
    kOpenElsewhere = -54,  // another program, or this one, holds the file open
};

constexpr size_t kMaxDatum = 988; // bytes in an ordinary datum; putLarge() takes more

struct Datum {
    Bytes bytes;
    bool large = false; // stored by putLarge(): bytes is empty here, getLarge() reads them
};

struct KeyedDatum {
    Bytes key, datum;
};

// Is told how much of a long work is done (total 0: unknown); false ends the work with kCancelled.
using Progress = std::function<bool(int64_t done, int64_t total)>;

class File;

// A place in a file. Copies are independent. The file closes, flushed, with the last cursor on it; call
// flush() before to learn whether the disk takes it all. Every call on a cursor without a file answers false.
class Cursor {
public:
    Cursor() = default;
    explicit Cursor(std::shared_ptr<File> file) : file_(std::move(file)) {}

    bool isOpen() const { return file_ != nullptr; }
    bool readOnly() const;
    // Equal for two cursors on one file, different for all others that are open; 0 without a file.
    uint32_t identity() const;
    std::string path() const;                   // of the file
    bool operator==(const Cursor &other) const; // the same file, sub-tree and place

    // Keyed access, relative to the cursor's sub-tree. Each leaves the cursor at the key, whether there is
    // such a record or not. The empty key names the record that the sub-tree hangs from, and does not move.
    bool exists(std::string_view key);
    bool get(std::string_view key, Datum &datum);
    // Stores a datum of at most kMaxDatum bytes; what lies below the key stays. False: see lastError().
    bool put(std::string_view key, std::string_view datum = {});
    // The same for many at once, much faster where they come by key. Those that they lie below must be there,
    // or stand before them. All or none. Does not move the cursor.
    bool putMany(std::vector<KeyedDatum> records);
    bool remove(std::string_view key); // with all below it; false when there was no such record

    // Data of any size. putLarge() also removes what lay below the key. getLarge() reads any datum.
    bool getLarge(std::string_view key, Bytes &data);
    bool putLarge(std::string_view key, std::string_view data);

    // Steps to the neighbour of the cursor's place: records on one level, whatever lies below them. After
    // access by a key of several elements that is the level of the last one. `key` becomes the one element
    // stepped to (with its length byte). At the end: false, and cursor and arguments stay as they are.
    bool next(Bytes &key, Datum *datum = nullptr);
    bool prev(Bytes &key, Datum *datum = nullptr);
    // All records below the cursor's sub-tree, whatever their level, in order and from the key `from` on:
    // much faster than steps. Their keys count from the sub-tree; of large data the datum is empty. Ends when
    // `use` answers false, which must not use the file meanwhile. Does not move the cursor.
    using Use = std::function<bool(std::string_view key, std::string_view datum)>;
    void walk(std::string_view from, const Use &use) const;
    // Of each record below the cursor's sub-tree, in order, what lies under one of the keys, or itself with
    // the empty one: the fastest way through many records. Without a datum it is a large one. Begins at the
    // record `from`, ends as walk() does, and like it goes quicker after a flush.
    using UseColumn =
        std::function<bool(std::string_view record, size_t key, std::optional<std::string_view> datum)>;
    void columns(const std::vector<Bytes> &keys, const UseColumn &use, std::string_view from = {}) const;
    // Stands on [0], the serial counter, so that next() gives the first record behind it.
    void seekFirst();

    // Sub-trees. They put `target` in front of the first record of a sub-tree, [0] included; `target` may be
    // this cursor. find: false, and `target` unchanged, unless something lies below the key, or it was made
    // by make() or putLarge().
    bool find(std::string_view key, Cursor &target);
    bool make(std::string_view key, Cursor &target); // an empty sub-tree, in place of the record there
    bool enter(Cursor &target) const;                // the sub-tree below the cursor's place, present or not

    // What the cursor stands on; the type is known only here.
    const std::shared_ptr<File> &file() const { return file_; }

private:
    friend Error copy(const Cursor &, std::string_view, const Cursor &, std::string_view, bool,
                      const Progress &);
    bool hasFile() const;
    const Bytes *reach(std::string_view key); // stands there; the stored path, null for a broken key
    bool enterPath(std::string_view path, Cursor &target) const;

    std::shared_ptr<File> file_;
    Bytes base_;                // stored path of the sub-tree
    Bytes at_ = Bytes(2, '\0'); // stored path of the place
    size_t parent_ = 0;         // length of that path without its last element
};

// Keeps writes together, to one file or to several: either all of them or none come into the files. Without
// commit() they are taken back. Transactions nest, and end in the reverse order of their beginning; one that
// does not stops the program.
//
// What an outermost one wrote to several files is on the disk when commit() answers true. A crash before that
// leaves none of it: the next open() of each file sees to it, so such a file must not be moved to another
// folder before it was opened once. When commit() answers false nothing of it stays; after kInputOutput the
// files are as the last flush left them.
class Transaction {
public:
    Transaction() = default;
    explicit Transaction(const Cursor &cursor) { join(cursor); }
    ~Transaction() { takeBack(); }
    void join(const Cursor &cursor); // from now on it also keeps writes to this file
    bool commit();
    void takeBack();        // at once
    size_t written() const; // bytes, in all files: memory keeps them until the end
    Transaction(const Transaction &) = delete;
    Transaction &operator=(const Transaction &) = delete;

private:
    struct Part {
        std::shared_ptr<File> file;
        int depth = 0;
        size_t waiting = 0; // in the file, when it joined
    };
    bool end(bool keep, const std::vector<File *> &together = {}); // which are flushed next

    std::vector<Part> parts_;
};

// Copies the record under `key` with all below it to `targetKey`, in the same or another file. A key that is
// empty or ends in [] stands for the whole sub-tree. `replace` first removes what the target has there, else
// the copy is laid over it. kMissing when there is nothing to copy.
Error copy(const Cursor &source, std::string_view key, const Cursor &target, std::string_view targetKey,
           bool replace, const Progress &progress = {});

// Keys
Bytes element(std::string_view bytes);               // one element, at most 255 bytes
Bytes codes(std::initializer_list<int> codes);       // elements of one byte: codes({2, 8}) is [2][8]
std::string_view firstElement(std::string_view key); // with its length byte; empty when there is none
// Advances a key of one serial element; the empty key becomes [1]. Later ones sort behind earlier ones.
// False when the last serial key, of 8 bytes, was given out.
bool nextSerial(Bytes &key);
std::string keyText(std::string_view key); // for people: [2][8], [0xFF00]; [] for the empty element

// Files. `version` is the text by which check() knows the file's generation without opening it.
Error create(const std::string &path, const std::string &version, Cursor &root);
Error open(const std::string &path, bool readOnly, Cursor &root);
// A file for this program alone, without a name in its folder: gone with its last cursor, or a crash. It
// costs no waiting for the disk, also in transactions with other files.
Error createTemporary(const std::string &folder, Cursor &root);
// Reads the file's head, also while the file is in use (then kOpenElsewhere, with the version read).
Error check(const std::string &path, std::string *version = nullptr);
// Removes a closed file with what a crash may have left beside it. Plain file calls do not.
Error removeFile(const std::string &path);
// Puts a closed file, of any kind, in the place of another one, in one step. What a crash left beside that
// one is not played into it, also when the program dies here.
Error replaceFile(const std::string &from, const std::string &to);

// The place in a file's head where its host is written: at most 460 bytes.
constexpr size_t kHostingSize = 460;
Error readHosting(const std::string &path, Bytes &record);
Error writeHosting(const Cursor &cursor, std::string_view record); // an empty record clears it

// Two files alike, on two machines. From keepChanges() on a file notes what is written to it, but for what a
// transaction takes back; makeChanges() writes the same to another file that was like it. readOn() gives all
// records in that form, about `size` bytes at a time; `place` is where it goes on, and is empty again at the
// end. Changes that are made meanwhile may be made in the other file as they come: with the last part both
// are alike.
void keepChanges(const Cursor &cursor, bool keep);
Bytes takeChanges(const Cursor &cursor);                           // those since it was last called
Error makeChanges(const Cursor &target, std::string_view changes); // kDamaged for what are none
Error readOn(const Cursor &source, Bytes &place, size_t size, Bytes &changes);
// The same changes one by one, with keys from the file's root; `use` tells whether one is to stay.
struct OneChange {
    bool removes = false; // else it stores `datum`
    Bytes key;
    std::string_view datum;
};
Error chooseChanges(std::string_view changes, const std::function<bool(const OneChange &)> &use,
                    Bytes *chosen = nullptr);

// Upkeep
// Files name each other's records: whichever of these writes one of them writes the others too, as far as
// they can be written.
Error flush(const Cursor &cursor); // after it the file on disk is whole and may be copied byte by byte
Error flushAll();
Error idleFlush(); // once something has waited a few seconds; call it whenever there is time
Error compress(const Cursor &cursor);          // leaves a file as it is where that would take long
bool isWorthCompressing(const Cursor &cursor); // else compress() leaves it, too
// The file as it is, without unused space, into `path`, which may exist.
Error compressTo(const Cursor &cursor, const std::string &path, const Progress &progress = {});
Error verify(const Cursor &cursor, const Progress &progress = {});
int64_t cacheSize(); // bytes that open files use for their caches now
// The last failure; kOk again after a file was created, opened, compressed or verified, or a copy made. A
// record that is not there is no failure.
Error lastError();
const std::string &lastMessage(); // the same for the log
uint32_t failures();              // so far: a walk that saw everything leaves the number as it was

// Makes the new file `to` of every record that can be read in `from`, which is not changed.
struct Saved {
    int64_t records = 0; // of any kind
    int64_t damaged = 0; // places where something could not be read
};
Error rebuild(const std::string &from, const std::string &to, const std::string &version, Saved &saved,
              const Progress &progress = {});

} // namespace engine
