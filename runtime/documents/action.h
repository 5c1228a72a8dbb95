// One user action on data: all its writes, in any number of files, or none of them.
//
//     Action action;
//     if (Failure failure = setValue(cursor, field, value)) return failure; // all is as before
//     return action.commit();
//
// Ask the user before it begins: no dialog and no event loop may run inside. Actions nest, and end in the
// reverse order of their beginning; an inner one that is not committed takes back its own writes only.
// Observers hear of the changes once the outermost one is committed.
#pragma once

#include "runtime/documents/answer.h"
#include "runtime/documents/slots.h"

#include <functional>
#include <vector>

namespace documents {

class Document;

struct Change {
    enum Kind {
        Field,     // a value of one record: key, field
        Record,    // any values of a record
        Added,     // a record
        Deleted,   // a record
        List,      // which records a list holds, or their order: key of the list; none: related ones
        Layout,    // key of the layout
        Items,     // value lists, relationships, scripts, privileges, definitions
        TakenBack, // an action was given up, or another day has begun: whatever memory holds of the file may
                   // be wrong
        Elsewhere  // another machine changed records; what it did to them follows
    };
    Kind kind = Record;
    int document = 0; // its id
    Bytes key;
    CatalogKey field;

    bool operator==(const Change &) const = default;
};

// Hears what happens to open files. It only marks what is outdated: it must not read, write or ask there.
class Observer {
public:
    Observer();
    virtual ~Observer();
    Observer(const Observer &) = delete;
    Observer &operator=(const Observer &) = delete;

    virtual void opened(Document &) {}
    virtual void closing(Document &) {}                  // still open: time to write what is to be remembered
    virtual void changed(const std::vector<Change> &) {} // each change once
};

class Action {
public:
    Action();
    ~Action(); // without commit() every file is as before, temporary ones too
    Action(const Action &) = delete;
    Action &operator=(const Action &) = delete;

    static Action *current();           // the innermost one; null outside
    int64_t id() const { return m_id; } // never given twice
    void join(const FileSlot &slot);    // writes to the slot's file belong to the action from now on
    void note(Change change);           // for observers
    // What memory keeps of a file follows the action: run at once, last one first, when the writes are taken
    // back.
    void whenTakenBack(std::function<void()> undo);
    // What it has written stays in memory until its end: who works in batches ends one that is full.
    bool isFull() const { return m_transaction.written() >= room; }
    static inline size_t room = 32 << 20; // bytes
    Failure commit();

private:
    void leave();

    Action *m_outer;
    int64_t m_id;
    DBTransaction m_transaction;
    bool m_joined = false; // by any file
    std::vector<Change> m_changes;
    std::unordered_multimap<size_t, size_t>
        m_places; // of changes, by hash: a run over many records notes many
    std::vector<std::function<void()>> m_undos;
    bool m_committed = false, m_shared = false;
    Failure m_failure; // of its beginning
};

// Told by whoever opens and closes files.
void tellOpened(Document &document);
void tellClosing(Document &document);
void tellChanged(const std::vector<Change> &changes); // by another machine, or the clock

} // namespace documents
