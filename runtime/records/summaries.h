// Results of summary fields over the records of one order. Private to this folder.
//
// The file's state keeps them for what is shown, walks for the order that they began with. They follow single
// records that change, come or go.
#pragma once

#include "runtime/records/state.h"
#include "runtime/records/sums.h"

namespace records {

bool isSameForAll(const SummaryOptions &summary); // without a break field

class Summaries {
public:
    explicit Summaries(Document &document, Bytes list = {}); // empty: what is shown

    // The same as getSummary(). `place` of the record in the order, from 0; below 0 it is looked for where it
    // matters.
    Answer<FieldValue> get(const Held &summary, const CatalogKey &breakField, const Order &order,
                           int place = -1);

    // Before a record changes, comes or goes.
    void touch(Document &document, const Bytes &record);
    void erased(int place);           // a record has left the order there
    void inserted(int place);         // a touched record has come there
    void reorder(Document &document); // the same records are in another order now

private:
    struct Range {
        int first = 0, last = 0; // one beyond
    };
    struct Source { // what is summed up
        SummaryOptions options;
        int repetition = 1;
        bool readsOthers = false; // such sums hold as long as no value of any file changes
    };
    struct Known : Source {
        bool whole = true; // over all records of the order
        Sums sums;
    };
    struct Part {
        long double sum = 0, size = 0; // of the values, and of them without their signs
        int64_t count = 0;
        void add(double value) { sum += value, size += std::abs(value), ++count; }
    };
    struct Running : Source {
        std::vector<Part> own, upTo; // of each record, and with all before it; as far as they were asked for
    };
    class Field;

    int levelOf(const CatalogKey &field) const;
    void forgetOthers();
    bool begin(const Bytes &name);
    void settle(Document &document, const Order &order);
    Answer<Sums> sumsOf(Document &document, const Field &field, const Order &order, Range range);
    Answer<Part> runningAt(Document &document, const Field &field, const Order &order, int place);

    Bytes m_list;                     // in which formulas may ask for a record's place
    std::vector<CatalogKey> m_levels; // fields that the order is sorted by
    std::unordered_map<Bytes, Known> m_known;
    std::unordered_map<Bytes, Running> m_running;
    std::set<Bytes> m_touched; // records that the sums lack now
    int64_t m_changes;         // of any file, at the time of those that read others
    // Those that are being worked out; nothing is forgotten meanwhile. A copy has begun none.
    struct Begun : std::vector<Bytes> {
        Begun() = default;
        Begun(const Begun &) : std::vector<Bytes>() {}
    } m_begun;
};

// While it lives, whatever has no group is summed up and counted over all records of a file: what a find
// answers must not follow from what the one before has left. Painting goes on as ever.
class OverAll {
public:
    OverAll();
    ~OverAll();
    OverAll(const OverAll &) = delete;
    OverAll &operator=(const OverAll &) = delete;

    static OverAll *current(); // null: none
    Answer<FieldValue> get(const Held &summary, const CatalogKey &breakField);

private:
    struct File;
    std::map<int, std::shared_ptr<File>> m_files;
    OverAll *m_before;
};

} // namespace records
