#include "runtime/records/sorting.h"

#include "runtime/records/column.h"
#include "runtime/records/remembered.h"
#include "runtime/records/sortkeys.h"

#include <algorithm>
#include <span>

namespace records {
namespace {

enum Flag : uint8_t { OrderBits = 7, SummaryBit = 8, LanguageBit = 16 };

// ---- Sorting

struct Table {
    std::vector<Bytes> records;           // by key
    std::vector<std::vector<Bytes>> keys; // of each sort field, in the order of the records
    std::vector<uint32_t> order;          // records in their sorted order
};

// Most comparisons end in the first bytes, which lie beside each other here.
struct Place {
    uint64_t start = 0;
    uint32_t record = 0;
};

// By one field, then what is equal in it by the next.
void sortPlaces(const Table &table, size_t field, std::span<Place> places) {
    if (field == table.keys.size()) {
        std::ranges::sort(places, {}, &Place::record);
        return;
    }
    const std::vector<Bytes> &keys = table.keys[field];
    for (Place &place : places)
        place.start = startOf(keys[place.record]);
    std::ranges::sort(places, [&](const Place &a, const Place &b) {
        return a.start != b.start ? a.start < b.start : keys[a.record] < keys[b.record];
    });
    for (size_t from = 0, to = 0; from < places.size(); from = to) {
        while (to < places.size() && places[to].start == places[from].start &&
               keys[places[to].record] == keys[places[from].record])
            ++to;
        if (to - from > 1) sortPlaces(table, field + 1, places.subspan(from, to - from));
    }
}

void sortTable(Table &table) {
    std::vector<Place> places(table.records.size());
    for (uint32_t at = 0; at < places.size(); ++at)
        places[at].record = at;
    sortPlaces(table, 0, places);
    for (const Place &place : places)
        table.order.push_back(place.record);
}

// How many of the first sort fields two records share.
uint8_t shared(const Table &table, uint32_t a, uint32_t b) {
    uint8_t count = 0;
    while (count < table.keys.size() && table.keys[count][a] == table.keys[count][b])
        ++count;
    return count;
}

// The pages of the sorted order, see keylists.h: one level for each sort field.
class Pages {
public:
    Pages(FileSlot slot, const Table &table)
        : m_slot(std::move(slot)), m_table(table), m_open(table.keys.size()) {}

    Failure write() {
        FileSlot made;
        if (!DBPutPtr(m_slot, at::Sorted, made) || !begin(0, {})) return engineFailure();
        for (size_t at = 0; at < m_table.order.size(); ++at) {
            const uint32_t record = m_table.order[at];
            const size_t last = m_table.keys.size() - 1;
            for (size_t level = at ? shared(m_table, m_table.order[at - 1], record) : 0; level < last;
                 ++level)
                if (!begin(level + 1, engine::element(m_table.keys[level][record]))) return engineFailure();
            const Bytes entry = engine::element(m_table.keys[last][record]);
            if (!DBPutKey(m_slot, at::Sorted + m_open[last] + entry + m_table.records[record]))
                return engineFailure();
        }
        return {};
    }

private:
    // A new page, below an entry of the one above it.
    bool begin(size_t level, const Bytes &entry) {
        DBIncSerialNumber(m_last);
        m_open[level] = m_last;
        FileSlot page;
        if (!DBPutPtr(m_slot, at::Sorted + m_last, page)) return false;
        if (level == 0) return true;
        const Bytes &above = m_open[level - 1];
        return DBPut(m_slot, at::Sorted + above + entry, m_last) &&
               DBPut(m_slot, at::Sorted + m_last + at::EndKey, above + entry);
    }

    FileSlot m_slot;
    const Table &m_table;
    std::vector<Bytes> m_open; // the present page of each level
    Bytes m_last;
};

// The keys of all fields that lie in the records themselves.
Failure readStored(Document &document, const std::vector<SortKeys> &columns, Table &table,
                   Progress *progress) {
    std::vector<Bytes> fields;
    std::vector<size_t> places; // of their columns
    for (size_t column = 0; column < columns.size(); ++column) {
        if (!columns[column].isStored()) continue;
        fields.push_back(columns[column].field());
        places.push_back(column);
        std::ranges::fill(table.keys[column], columns[column].ofText({}));
    }
    if (fields.empty()) return {};
    return readColumns(document, fields, table.records,
                       [&](size_t record, size_t field, std::string_view text) {
                           table.keys[places[field]][record] = columns[places[field]].ofText(text);
                       },
                       {progress});
}

// The keys of all records.
Answer<Table> tableOf(Document &document, std::vector<Bytes> records, const SortOrder &order,
                      Progress *progress) {
    const ReadingMany reading;
    Table table;
    table.records = std::move(records);
    sortByKey(table.records);
    std::vector<SortKeys> columns;
    for (const SortField &field : order) {
        if (field.isSummary) continue;
        columns.emplace_back(document, field);
        table.keys.emplace_back(table.records.size());
    }
    if (std::ranges::none_of(columns, &SortKeys::isSortable)) return Fail::WrongSortOrder;
    if (Failure failure = readStored(document, columns, table, progress)) return failure;
    for (size_t column = 0; column < columns.size(); ++column) {
        if (columns[column].isStored()) continue;
        const Answer<bool> done = columns[column].ofRelated(table.records, table.keys[column], progress);
        if (!done) return done.failure();
        for (size_t at = 0; at < table.records.size() && !*done; ++at) {
            if (progress && !progress->step(int64_t(at * columns.size()))) return Fail::Stopped;
            Answer<Bytes> key = columns[column].of(table.records[at]);
            if (!key) return key.failure();
            table.keys[column][at] = std::move(*key);
        }
    }
    return table;
}

Answer<Table> sortedTable(Document &document, std::vector<Bytes> records, const SortOrder &order,
                          Progress *progress) {
    for (const SortField &field : order) {
        const Answer<FieldRef> known = resolveField(document, field.field);
        if (!field.isSummary && known && isSortable(*known) && known->definition.state == 0)
            return Failure(Fail::SortFieldHidden, field.field);
    }
    Answer<Table> table = tableOf(document, std::move(records), order, progress);
    if (table) sortTable(*table);
    return table;
}

void addStored(SortOrder &order, std::string_view entry) {
    ByteReader reader(entry);
    const uint8_t language = reader.u8(), flags = reader.u8();
    SortField field;
    field.field.field = reader.pstr(6);
    field.field.relationship = reader.pstr(6);
    field.valueList = reader.pstr();
    if (!reader.ok() || field.field.field.empty()) return;
    field.order = flags & SortField::ByList ? SortField::ByList
                  : flags & SortField::Down ? SortField::Down
                                            : SortField::Up;
    field.isSummary = flags & SummaryBit;
    if (flags & LanguageBit) field.language = language;
    order.push_back(std::move(field));
}

} // namespace

Answer<std::vector<Bytes>> sorted(Document &document, const std::vector<Bytes> &records,
                                  const SortOrder &order) {
    const Answer<Table> table = sortedTable(document, records, order, nullptr);
    if (!table) return table.failure();
    std::vector<Bytes> result;
    for (const uint32_t at : table->order)
        result.push_back(table->records[at]);
    return result;
}

Failure sortRecords(Document &document, const SortOrder &order) {
    const Bytes list = shownList(document);
    const std::vector<Bytes> records = recordsOf(document, list);
    if (records.empty()) { // there is nothing in order, but the dialog offers the fields again
        Action action;
        if (Failure failure = setSortOrder(document, order)) return failure;
        return action.commit();
    }
    const auto progress =
        questions().progress(280, int64_t(records.size() * std::max<size_t>(1, order.size())), true);
    Answer<Table> table = sortedTable(document, records, order, progress.get());
    if (!table) return table.failure();

    auto known = std::make_shared<Order>(); // what reading the pages would give
    known->byKey = false;
    for (size_t at = 0; at < table->order.size(); ++at) {
        known->records.push_back(table->records[table->order[at]]);
        known->shared.push_back(at ? shared(*table, table->order[at - 1], table->order[at]) : 0);
    }
    Action action;
    if (Failure failure = setSortOrder(document, order)) return failure;
    if (Failure failure = setSortState(document, SortState::Unsorted)) return failure;
    State &state = stateOf(document);
    const auto write = [&document, kept = std::make_shared<Table>(std::move(*table))] {
        return Pages(document.lists(), *kept).write();
    };
    state.unwritten = std::make_shared<UnwrittenOrder>(UnwrittenOrder{std::move(known), write});
    undo(document, [](State &state) { state.unwritten = nullptr; });
    if (Failure failure = setSortState(document, SortState::Sorted)) return failure;
    return action.commit();
}

bool mayDiffer(Document &document) {
    const SortState state = sortState(document);
    if (state == SortState::Unsorted) return false;
    return state == SortState::Changed || std::ranges::any_of(sortOrder(document), [&](const SortField &by) {
               const Answer<FieldRef> field = resolveField(document, by.field);
               return !by.isSummary && field && !isStored(*field);
           });
}

static bool isSummarized(Document &document, const SortField &by) {
    if (by.isSummary || !by.field.relationship.empty()) return false;
    return std::ranges::any_of(stateOf(document).definitions().fields, [&](const auto &each) {
        return each.second.is(FieldDefinition::Summary) &&
               std::ranges::count(each.second.dependents, by.field.field, &Dependent::field) > 0;
    });
}

// Whether a value changes with its own record only.
static bool isOwn(Document &document, const Bytes &field) {
    const Definitions &all = stateOf(document).definitions();
    const auto isStored = [](const FieldInfo &info) {
        return info.is(FieldDefinition::Data) || info.is(FieldDefinition::StoredCalculation);
    };
    const auto readsOthers = [&](const FieldInfo &info) {
        return info.is(FieldDefinition::Summary) || (info.readsOthers && !isStored(info));
    };
    const FieldInfo *info = all.field(field);
    if (!info || isStored(*info)) return info;
    return !readsOthers(*info) && std::ranges::none_of(all.fields, [&](const auto &each) {
        return readsOthers(each.second) &&
               std::ranges::count(each.second.dependents, field, &Dependent::field) > 0;
    });
}

// The records that have changed since join the ones beside them, or part from them. False: others may, too.
static bool followGroups(Document &document, State::Groups &known) {
    std::vector<SortKeys> columns;
    for (const SortField &field : sortOrder(document)) {
        if (field.isSummary) continue;
        columns.emplace_back(document, field);
        const Answer<FieldRef> by = resolveField(document, field.field);
        if (!by || !isSortable(*by)) continue;
        if (!isStored(*by) && known.changesAnywhere != State::changesAnywhere) return false;
        if (!isOwn(*by->document, field.field.field)) return false;
        if (by->isRelated()) {
            const auto &through = stateOf(document).definitions().relationships.at(field.field.relationship);
            if (by->document == &document || !isOwn(document, through.masterField)) return false;
        }
    }
    if (known.now.use_count() > 1) known.now = std::make_shared<Order>(*known.now);
    Order &now = *known.now;
    const auto join = [&](int at) {
        if (at <= 0 || at >= int(now.records.size())) return true;
        uint8_t &count = now.shared[size_t(at)] = 0;
        for (SortKeys &column : columns) {
            const Answer<Bytes> one = column.of(now.records[size_t(at) - 1]),
                                other = column.of(now.records[size_t(at)]);
            if (!one || !other) return false;
            if (*one != *other) return true;
            ++count;
        }
        return true;
    };
    for (const Bytes &record : std::exchange(known.records, {}))
        if (const int at = now.find(record); at >= 0 && !(join(at) && join(at + 1))) return false;
    return true;
}

Records withGroupsOfNow(Document &document, const Records &order) {
    if (!order || order->byKey || !mayDiffer(document)) return order;
    State &state = stateOf(document);
    State::Groups &known = state.groups;
    if (known.of == order && known.changesAnywhere == State::changesAnywhere && known.records.empty())
        return known.now;
    // Where the order follows from sums by group itself, these are the groups that it was made with.
    const PuttingInOrder making(std::to_string(document.id()));
    if (making.isAgain() || std::ranges::any_of(sortOrder(document), [&](const SortField &by) {
            return isSummarized(document, by);
        }))
        return order;
    const OwnRights rights(document);
    const WithoutTyping stored;
    if (known.of == order && known.changesHere == state.changesHere && followGroups(document, known)) {
        known.changesAnywhere = State::changesAnywhere;
        return known.now;
    }
    known.of = known.now = nullptr;
    const Answer<Table> table = tableOf(document, order->records, sortOrder(document), nullptr);
    if (!table) return order;
    std::unordered_map<std::string_view, uint32_t> places;
    for (uint32_t at = 0; at < table->records.size(); ++at)
        places.emplace(table->records[at], at);
    auto now = std::make_shared<Order>(*order);
    for (size_t at = 1; at < now->records.size(); ++at)
        now->shared[at] = shared(*table, places[now->records[at - 1]], places[now->records[at]]);
    known = {order, now, State::changesAnywhere, state.changesHere};
    return now;
}

Failure unsortRecords(Document &document) {
    Action action;
    if (Failure failure = setSortState(document, SortState::Unsorted)) return failure;
    return action.commit();
}

// ---- The stored order

SortOrder readSortOrder(FileSlot slot, const Bytes &key) {
    SortOrder order;
    FileSlot entries;
    if (!DBFindPtr(slot, key, entries)) return order;
    Text entry;
    for (Bytes number; DBNext(entries, number, entry);)
        addStored(order, entry);
    return order;
}

SortOrder relatedOrder(std::string_view stored) {
    constexpr size_t EntrySize = 20;
    SortOrder order;
    for (size_t at = 0; at + EntrySize <= stored.size(); at += EntrySize)
        addStored(order, stored.substr(at, EntrySize));
    return order;
}

static Bytes storedField(const SortField &field) {
    const unsigned flags =
        field.order | (field.isSummary ? SummaryBit : 0) | (field.language ? LanguageBit : 0);
    return ByteWriter()
        .u8(field.language.value_or(0))
        .u8(flags)
        .pstr(field.field.field, 6)
        .pstr(field.field.relationship, 6)
        .pstr(field.order == SortField::ByList ? field.valueList : Bytes())
        .bytes();
}

Bytes storedRelatedOrder(const SortOrder &order) {
    constexpr size_t EntrySize = 20;
    Bytes stored;
    for (const SortField &field : order) {
        Bytes entry = storedField(field);
        entry.resize(EntrySize);
        stored += entry;
    }
    return stored;
}

Failure writeSortOrder(FileSlot slot, const Bytes &key, const SortOrder &order) {
    FileSlot entries;
    if (!DBPutPtr(slot, key, entries)) return engineFailure();
    uint16_t number = 0;
    for (const SortField &field : order)
        if (!DBPut(entries, IdKey(++number), storedField(field))) return engineFailure();
    return {};
}

SortOrder sortOrder(Document &document) {
    return readSortOrder(listsOf(document), at::SortFields);
}

// The groups of a sorted window go by the first fields of what is stored: as long as it begins with those,
// they hold.
static bool keepsGroups(const SortOrder &before, const SortOrder &order) {
    const auto fields = [](const SortOrder &all) {
        std::vector<CatalogKey> keys;
        for (const SortField &each : all)
            if (!each.isSummary) keys.push_back(each.field);
        return keys;
    };
    const std::vector<CatalogKey> former = fields(before), now = fields(order);
    return now.size() <= former.size() && std::ranges::equal(now, std::span(former).first(now.size()));
}

Failure setSortOrder(Document &document, const SortOrder &order) {
    if (sortState(document) != SortState::Unsorted && !keepsGroups(sortOrder(document), order))
        if (Failure failure = setSortState(document, SortState::Unsorted)) return failure;
    return writeSortOrder(document.lists(), at::SortFields, order);
}

Failure noteOtherValues(const std::function<bool(Document &file, const CatalogKey &field)> &isOther) {
    for (Document *file : std::vector<Document *>(openDocuments())) {
        if (sortState(*file) == SortState::Unsorted) continue;
        const auto isBy = [&](const SortField &each) {
            return !each.isSummary && isOther(*file, each.field);
        };
        const SortOrder order = sortOrder(*file);
        if (!std::ranges::any_of(order, isBy)) continue;
        const bool isOrder = std::ranges::all_of(order, [&](const SortField &each) {
            const Answer<FieldRef> field = resolveField(*file, each.field);
            return each.isSummary || (field && isSortable(*field));
        });
        const SortState now =
            isOrder ? SortState::Changed : SortState::Unsorted; // a global one has no groups
        if (Failure failure = setSortState(*file, now)) return failure;
    }
    return {};
}

Failure checkSortOrder(Document &document, SortOrder &order) {
    bool gone = false;
    int summaries = 0;
    for (SortField &field : order) {
        const Answer<FieldRef> known = resolveField(document, field.field);
        if (!known || !isSortable(*known)) {
            gone = true;
            continue;
        }
        field.isSummary = known->definition.storageKind == FieldDefinition::Summary;
        if (field.isSummary && field.order == SortField::ByList) field.order = SortField::Up;
        summaries += field.isSummary;
    }
    if (summaries > 1) return Fail::SecondSummary;
    if (summaries > 0 && order.size() == size_t(summaries)) return Fail::OnlySummary;
    return {int16_t(gone ? 404 : 0), {}, {}};
}

Failure checkSortField(Document &document, const SortOrder &order, const CatalogKey &field) {
    const Answer<FieldRef> known = resolveField(document, field);
    if (!known) return {Fail::NoField, field};
    if (!isSortable(*known)) return {Fail::NotSortable, field};
    if (known->definition.state == 0) return {Fail::NoAccess, field};
    if (std::ranges::count(order, field, &SortField::field)) return {Fail::SortedByAlready, field};
    const bool summary = known->definition.storageKind == FieldDefinition::Summary;
    return {int16_t(summary && std::ranges::count(order, true, &SortField::isSummary) ? 4050 : 0), field, {}};
}

} // namespace records
