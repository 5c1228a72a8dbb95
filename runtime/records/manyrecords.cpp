// A field in many records gets new values, or calculations are worked out anew in them: read in one pass,
// written in another, which takes a fifth of the time.
//
// That does for records that lie quietly in the file, and for fields whose values depend on nothing else. All
// others go the way of single records.
#include "runtime/documents/dependencies.h"
#include "runtime/documents/sight.h"
#include "runtime/records/column.h"
#include "runtime/records/indexes.h"

#include <algorithm>

namespace records {
namespace {

Answer<FieldValue> valueFor(const NewValue &value, const RecordCursor &cursor, const CatalogKey &field) {
    if (value.same) return *value.same;
    if (value.next) return value.next();
    const FieldInfo *info = stateOf(*cursor.document()).definitions().field(field.field);
    const ToBeStored stored;
    return workOut(cursor, value.formula, info ? DataType(info->definition.dataType) : TextType,
                   field.repetition);
}

// Whether a formula asks for nothing but what the record itself has stored.
bool readsRecord(const Definitions &definitions, std::string_view code) {
    const Reads reads = readsOf(code);
    const auto isStored = [&](const CatalogKey &key) {
        const FieldInfo *info = key.relationship.empty() ? definitions.field(key.field) : nullptr;
        return info && !info->is(FieldDefinition::Summary) && !info->is(FieldDefinition::Calculation);
    };
    return !reads.isVolatile && std::ranges::all_of(reads.values, isStored) &&
           std::ranges::all_of(reads.aggregates, isStored);
}

// The field that records are matched by, as it is about to be stored: lookups then go by it.
class NewMatch : public LiveField {
public:
    NewMatch(const RecordCursor &cursor, const Bytes &field, FieldValue value)
        : m_cursor(cursor), m_field(field), m_value(std::move(value)) {
        setLiveField(this);
    }
    bool holds(const RecordCursor &cursor, const CatalogKey &field) override {
        return field == CatalogKey{{}, m_field} && cursor.document() == m_cursor.document() &&
               cursor.record() == m_cursor.record();
    }
    FieldValue value() override { return m_value; }
    void stored() override {}

private:
    const WithoutTyping m_aside;
    const RecordCursor &m_cursor;
    const Bytes m_field;
    const FieldValue m_value;
};

class ManyRecords {
public:
    // `value`: null when only the dependents are worked out.
    ManyRecords(Document &document, const Bytes &list, const Bytes &field, const NewValue *value,
                const std::vector<Dependent> &dependents);

    bool isPlain() const { return m_isPlain; } // else this is not the way
    Failure run(Progress &progress);
    int done() const { return m_done; }

private:
    enum class Way { Calculation, Stamp, Lookup };
    struct Step {
        Bytes field;
        const FieldInfo *info;
        size_t place; // among what is read
        Way way;
        size_t match; // the same of what a lookup goes by
    };
    struct Row {
        std::vector<Text> texts; // in the order of m_reads
        bool exists = false, isLarge = false;
    };
    struct Single { // to be changed by itself
        Bytes record;
        Answer<FieldValue> value;
    };

    void drawValues();
    size_t read(const Bytes &field);
    void write(const Bytes &field);
    void follow(const std::vector<Dependent> &dependents);
    std::optional<Bytes> quickMatch(const Bytes &field);
    Failure readRows(std::span<const Bytes> records);
    Failure changeRows(std::span<const Bytes> records, Progress &progress);
    bool change(Row &row, const Answer<FieldValue> &value);
    Answer<FieldValue> workedOut(const Step &step, const Row &row);
    bool take(Row &row, size_t place, const Answer<FieldValue> &value, const FieldInfo &info);
    void put(Row &row, size_t place, Text text);
    Failure store();
    Failure changeSingle(const Single &single);

    Document &m_document;
    State &m_state;
    const std::shared_ptr<const Definitions> m_kept;
    const Definitions &m_definitions;
    const Bytes m_field;
    const NewValue *m_value;
    const std::vector<Dependent> m_dependents;
    std::vector<Bytes> m_all;
    std::vector<Answer<FieldValue>>
        m_drawn; // for each of them, where the list has another order than the file
    RecordCursor m_cursor;
    bool m_isPlain = true;
    std::vector<Bytes> m_reads, m_writes;
    std::vector<Step> m_steps;
    size_t m_count = 0;    // the place of the modification count
    bool m_counts = false; // not where only calculations are brought up to date
    std::map<std::pair<Bytes, Text>, Answer<FieldValue>> m_lookedUp; // by field and match

    std::vector<Row> m_rows;
    std::vector<engine::KeyedDatum> m_written;
    std::vector<Bytes> m_removed;
    std::vector<Single> m_singles;
    size_t m_at = 0;
    int m_changed = 0, m_done = 0; // now, and in the file
};

// ---- Whether it can be done so

ManyRecords::ManyRecords(Document &document, const Bytes &list, const Bytes &field, const NewValue *value,
                         const std::vector<Dependent> &dependents)
    : m_document(document), m_state(stateOf(document)), m_kept(m_state.keptDefinitions()),
      m_definitions(*m_kept), m_field(field), m_value(value), m_dependents(dependents),
      m_all(recordsOf(document, list)), m_cursor(document, list) {
    const bool goesByList = value && (value->next || readsList(readsOf(value->formula)));
    if (!goesByList) sortByKey(m_all);
    m_isPlain = !document.readOnly();
    if (value) {
        const FieldInfo *info = m_definitions.field(field);
        m_isPlain = m_isPlain && info && info->is(FieldDefinition::Data) && info->definition.state == 1 &&
                    readsRecord(m_definitions, value->formula);
        write(field);
    }
    m_counts = value;
    follow(dependents);
    if (m_counts) {
        m_isPlain = m_isPlain && document.may(PrivilegeEditRecords);
        follow(m_definitions.modified);
        m_count = m_reads.size();
        m_reads.push_back(at::record::Changes);
    }
    m_reads.push_back({}); // the record itself
    const bool outgrows = outgrowsIndexes({m_all.size(), size_t(document.recordCount())});
    for (const Bytes &written : m_writes)
        m_isPlain = m_isPlain && (outgrows || !isIndexed(document, written));
}

size_t ManyRecords::read(const Bytes &field) {
    const auto at = std::ranges::find(m_reads, field);
    const size_t place = size_t(at - m_reads.begin());
    if (at != m_reads.end()) return place;
    const FieldInfo *info = m_definitions.field(field);
    m_isPlain = m_isPlain && info && Column::suits(*info) && info->definition.dataType != ContainerType;
    m_reads.push_back(field);
    return place;
}

void ManyRecords::write(const Bytes &field) {
    read(field);
    m_writes.push_back(field);
}

// What a lookup goes by, where it takes over what is stored in another file: nothing that is done here
// changes that.
std::optional<Bytes> ManyRecords::quickMatch(const Bytes &field) {
    constexpr int Nearest = 3;
    const Lookup lookup = lookupOf(m_document, field);
    const auto through = m_definitions.relationships.find(lookup.relationship);
    if (through == m_definitions.relationships.end() || lookup.options & Nearest) return {};
    const Answer<Document *> other = relatedDocument(m_document, lookup.relationship);
    if (!other || *other == &m_document) return {};
    for (const Bytes &read : {lookup.field, through->second.relatedField}) {
        const FieldInfo *info = stateOf(**other).definitions().field(read);
        if (!info || !Column::suits(*info) || info->readsOthers || info->definition.dataType == ContainerType)
            return {};
    }
    return through->second.masterField;
}

void ManyRecords::follow(const std::vector<Dependent> &dependents) {
    constexpr int OtherWays = EntersSerial | EntersData | EntersLastRecord | EntersFormula | LooksUp;
    for (const auto &[field, whole, event] : dependents) {
        const FieldInfo *info = m_definitions.field(field);
        if (!info || info->is(FieldDefinition::Summary) || info->is(FieldDefinition::Calculation))
            continue; // not stored
        if (info->is(FieldDefinition::Data) && NoAutomatic::isOn()) continue;
        const int options = info->definition.options;
        const bool isStamp =
            event && info->is(FieldDefinition::Data) && options & EntersMoment && !(options & OtherWays);
        const bool looksUp = !event && info->is(FieldDefinition::Data) && options & LooksUp;
        const std::optional<Bytes> match = looksUp ? quickMatch(field) : std::nullopt;
        const size_t by = match ? read(*match) : 0;
        m_counts = m_counts || match;
        m_isPlain = m_isPlain && (isStamp || match ||
                                  (info->is(FieldDefinition::StoredCalculation) && !info->readsOthers));
        const Reads reads = readsOf(isStamp || match ? std::string_view() : std::string_view(info->code));
        for (const auto *all : {&reads.values, &reads.aggregates})
            for (const CatalogKey &key : *all)
                read(key.field);
        write(field);
        m_steps.push_back({field, info, read(field),
                           isStamp ? Way::Stamp
                           : match ? Way::Lookup
                                   : Way::Calculation,
                           by});
    }
}

// Values that go by the list's order are given out in it; the records then come as they lie in the file.
void ManyRecords::drawValues() {
    if (std::ranges::is_sorted(m_all, KeyOrder())) return;
    std::vector<std::pair<Bytes, Answer<FieldValue>>> drawn;
    drawn.reserve(m_all.size());
    for (Bytes &record : m_all) {
        m_cursor.place(record, int(drawn.size()));
        Answer<FieldValue> value = valueFor(*m_value, m_cursor, {{}, m_field});
        drawn.emplace_back(std::move(record), std::move(value));
    }
    std::ranges::sort(drawn, KeyOrder(), [](const auto &each) -> const Bytes & { return each.first; });
    m_drawn.reserve(drawn.size());
    for (size_t at = 0; at < drawn.size(); ++at) {
        m_all[at] = std::move(drawn[at].first);
        m_drawn.push_back(std::move(drawn[at].second));
    }
}

// ---- Some records at a time

Failure ManyRecords::readRows(std::span<const Bytes> records) {
    m_rows.assign(records.size(), {});
    m_lookedUp.clear();
    FileSlot slot = m_document.read(), data;
    if (!DBFindPtr(slot, at::Records, data)) return engineFailure(m_document.title());
    const KeyOrder before;
    size_t place = 0;
    const auto use = [&](std::string_view record, size_t field, std::optional<std::string_view> text) {
        while (place < records.size() && before(records[place], record))
            ++place;
        if (place == records.size()) return false;
        if (records[place] != record) return true;
        Row &row = m_rows[place];
        row.texts.resize(m_reads.size());
        row.exists = row.exists || m_reads[field].empty();
        row.isLarge = row.isLarge || !text;
        if (text) row.texts[field].assign(*text);
        return true;
    };
    return DBColumns(data, m_reads, use, records.front()).failed() ? engineFailure(m_document.title())
                                                                   : Failure();
}

void ManyRecords::put(Row &row, size_t place, Text text) {
    if (text == row.texts[place]) return;
    static const Bytes data = at::Records;
    const Bytes key = data + m_cursor.record() + m_reads[place];
    if (!text.empty())
        m_written.push_back({key, text});
    else
        m_removed.push_back(key);
    row.texts[place] = std::move(text);
}

bool ManyRecords::take(Row &row, size_t place, const Answer<FieldValue> &value, const FieldInfo &info) {
    constexpr size_t Longest = 255; // longer ones are stored in another way, as styles are
    if (!value) return !value.failed();
    Answer<FieldValue> own = ownResult(*value, m_document, DataType(info.definition.dataType));
    if (!own || own->text.text.size() > Longest || !own->text.styles.empty() || !own->text.paras.empty())
        return false;
    put(row, place, std::move(own->text.text));
    return true;
}

Answer<FieldValue> ManyRecords::workedOut(const Step &step, const Row &row) {
    const Held held{m_cursor, {{}, step.field}, step.info};
    if (step.way == Way::Stamp) return stampOf(held);
    const ReadAhead ahead{m_reads, row.texts};
    if (step.way == Way::Calculation)
        return calculate(m_cursor, held.field, *step.info, step.info->code, &ahead);
    const Bytes &field = m_reads[step.match];
    const Text &match = row.texts[step.match];
    const auto [at, isNew] = m_lookedUp.try_emplace({step.field, match});
    if (isNew) {
        const OwnRights rights(m_document);
        const DataType type = DataType(m_definitions.field(field)->definition.dataType);
        const NewMatch by(m_cursor, field, {type, {match, {}, {}}, 0, &m_document});
        at->second = lookedUpFor(held);
    }
    return at->second;
}

// False: nothing of it is kept.
bool ManyRecords::change(Row &row, const Answer<FieldValue> &value) {
    const size_t written = m_written.size(), removed = m_removed.size();
    bool good = !m_value || (value && take(row, read(m_field), value, *m_definitions.field(m_field)));
    bool counts = m_value;
    for (const Step &step : m_steps) {
        if (!good) break;
        if (step.way == Way::Stamp && !counts) continue;
        const Answer<FieldValue> worked = workedOut(step, row);
        counts = counts || (step.way == Way::Lookup && worked);
        good = take(row, step.place, worked, *step.info);
    }
    if (good && counts) put(row, m_count, countedModification(row.texts[m_count]));
    if (good) return true;
    m_written.resize(written);
    m_removed.resize(removed);
    return false;
}

Failure ManyRecords::changeRows(std::span<const Bytes> records, Progress &progress) {
    for (size_t at = 0; at < records.size(); ++at) {
        if (!progress.step(int64_t(m_at + at) + 1)) return Fail::Stopped;
        Row &row = m_rows[at];
        const Bytes place = at::Records + records[at];
        m_cursor.place(records[at], int(m_at + at));
        const Answer<FieldValue> value = !m_value          ? Answer<FieldValue>()
                                         : m_drawn.empty() ? valueFor(*m_value, m_cursor, {{}, m_field})
                                                           : std::move(m_drawn[m_at + at]);
        const bool isQuiet =
            row.exists && !row.isLarge && !m_state.edit(place) && !lockedByOthers(m_document, place);
        if (isQuiet && change(row, value)) {
            ++m_changed;
            note(m_document, Change::Record, records[at]);
        } else {
            m_singles.push_back({records[at], value});
        }
    }
    return {};
}

Failure ManyRecords::store() {
    if (m_written.empty() && m_removed.empty()) return {};
    for (const Bytes &field : m_writes) {
        stopMaker(m_state, field);
        if (!isIndexed(m_document, field)) continue;
        if (Failure failure = dropIndexLater(m_document, field)) return failure;
    }
    FileSlot slot = m_document.write();
    if (!DBPutMany(slot, std::exchange(m_written, {}))) return engineFailure();
    for (const Bytes &key : std::exchange(m_removed, {}))
        if (DBDelete(slot, key).failed()) return engineFailure();
    m_state.valuesWritten();
    m_state.forgetSummaries();
    undo(m_document, [](State &state) { state.forgetSummaries(); });
    noteSortedValues(m_document, [&](const Bytes &field) { return std::ranges::count(m_writes, field) > 0; });
    return {};
}

Failure ManyRecords::changeSingle(const Single &single) {
    Action action;
    m_cursor.place(single.record);
    Failure failure;
    if (!m_value)
        failure = workOutAgain(m_cursor, m_dependents);
    else if (single.value)
        failure = setValue(m_cursor, {{}, m_field}, *single.value, {false, {}});
    else
        failure = single.value.failure();
    return failure ? failure : action.commit();
}

Failure ManyRecords::run(Progress &progress) {
    Failure last;
    drawValues();
    while (m_at < m_all.size()) {
        const auto records = std::span(m_all).subspan(m_at, std::min(recordsAtOnce, m_all.size() - m_at));
        settleOnDisk(m_document.read());
        Action action;
        if (m_state.keptDefinitions() != m_kept) return Fail::Stopped; // another machine has changed them
        if (Failure failure = readRows(records)) return failure;
        const Failure stopped = changeRows(records, progress);
        if (Failure failure = store()) return failure;
        for (const Single &single : std::exchange(m_singles, {})) {
            const Failure failure = changeSingle(single);
            if (failure)
                last = failure;
            else
                ++m_changed;
        }
        if (Failure failure = action.commit()) return failure;
        m_done += std::exchange(m_changed, 0);
        if (stopped) return stopped;
        m_at += records.size();
    }
    return last;
}

} // namespace

using UseRead = std::function<void(const CatalogKey &key, bool isAggregate)>;

// All that a formula reads, be it through calculations of its record.
static void eachRead(const Definitions &definitions, std::string_view formula, const UseRead &use) {
    std::set<Bytes> known;
    const std::function<void(std::string_view)> follow = [&](std::string_view code) {
        const Reads reads = readsOf(code);
        for (const auto *all : {&reads.values, &reads.aggregates})
            for (const CatalogKey &key : *all) {
                use(key, all == &reads.aggregates);
                const FieldInfo *info = key.relationship.empty() ? definitions.field(key.field) : nullptr;
                if (info && info->definition.isCalculation() && known.insert(key.field).second)
                    follow(info->code);
            }
    };
    follow(formula);
}

// Whether a formula reads a field of its record, and sums over several ones too: those would be sums of what
// is replaced already and of what is not.
static bool readsSumsBeside(Document &document, const Bytes &field, std::string_view formula) {
    bool itself = false, sums = false;
    eachRead(stateOf(document).definitions(), formula, [&](const CatalogKey &key, bool isAggregate) {
        const Answer<FieldRef> read = resolveField(document, {key.relationship, key.field});
        const bool own = key.relationship.empty();
        sums = sums || (read && read->definition.storageKind == FieldDefinition::Summary) ||
               (!own && isAggregate);
        itself = itself || (own && key.field == field);
    });
    return itself && sums;
}

// The files that new values of a field need, and what follows from them. Without one that another program
// has, some records would stay as they were, and nobody could do those again.
static Failure openNeeded(Document &document, const Bytes &field, std::string_view formula) {
    const std::shared_ptr<const Definitions> definitions = stateOf(document).keptDefinitions();
    const FieldInfo *const info = definitions->field(field);
    if (!info) return {};
    std::set<Bytes> needed;
    const UseRead note = [&](const CatalogKey &key, bool) { needed.insert(key.relationship); };
    eachRead(*definitions, formula, note);
    for (const Dependent &each : info->dependents) {
        const FieldInfo *dependent = definitions->field(each.field);
        if (dependent && dependent->definition.options & LooksUp)
            needed.insert(lookupOf(document, each.field).relationship);
        else if (dependent && dependent->is(FieldDefinition::StoredCalculation))
            eachRead(*definitions, dependent->code, note);
    }
    Action action; // whoever replaces asks for what is not found
    for (const Bytes &relationship : needed) {
        if (!definitions->relationships.contains(relationship)) continue;
        const Answer<Document *> other = relatedDocument(document, relationship);
        if (other.failed()) return other.failure();
        const Failure missing = other ? Failure() : missingFile(document, relationship);
        if (missing.code == Fail::FileLocked) return missing;
    }
    return action.commit();
}

// An embedded object goes with the value that holds it, which may be one of those that get a new one: the
// others copy it from memory.
static Answer<NewValue> kept(const NewValue &value) {
    if (!value.same || value.same->type != ContainerType) return value;
    Answer<Contents> contents = contentsOf(*value.same);
    if (contents.failed()) return contents.failure();
    if (!contents || contents->form() != ContentForm::Object) return value;
    return NewValue{contentsValue(std::move(*contents), value.same->home)};
}

Failure replaceValues(Document &document, const Bytes &list, const CatalogKey &field, const NewValue &value,
                      Progress &progress, int &changed) {
    changed = 0;
    if (Failure failure = openNeeded(document, field.field, value.formula)) return failure;
    if (Failure failure = maySee(document, value.formula)) return failure;
    if (readsSumsBeside(document, field.field, value.formula)) {
        std::vector<Answer<FieldValue>> results;
        RecordCursor cursor(document, list);
        for (const Bytes &record : recordsOf(document, list)) {
            if (!progress.step(int64_t(results.size()))) return Fail::Stopped;
            cursor.place(record, int(results.size()));
            results.push_back(valueFor(value, cursor, field));
        }
        const auto next = [&, at = size_t(0)]() mutable { return std::move(results[at++]); };
        return replaceValues(document, list, field, {{}, {}, next}, progress, changed);
    }
    const FieldInfo *info = stateOf(document).definitions().field(field.field);
    if (info && field.relationship.empty() && field.repetition == 1) {
        ManyRecords many(document, list, field.field, &value, info->dependents);
        if (many.isPlain()) {
            const Failure failure = many.run(progress);
            changed = many.done();
            return failure;
        }
    }
    const Answer<NewValue> given = kept(value);
    if (!given) return given.failure();
    const auto replace = [&](RecordCursor &cursor) -> Failure {
        const Answer<FieldValue> next = valueFor(*given, cursor, field);
        const Failure failure = next ? setValue(cursor, field, *next, {false, {}}) : next.failure();
        changed += !failure;
        return failure;
    };
    return forEachRecord(document, list, progress, replace).failure();
}

static Failure workOutAgain(Document &document, const Bytes &list, const std::vector<Dependent> &dependents,
                            Progress &progress, int &changed) {
    changed = 0;
    ManyRecords many(document, list, {}, nullptr, dependents);
    if (many.isPlain()) {
        const Failure failure = many.run(progress);
        changed = many.done();
        return failure;
    }
    const auto again = [&](RecordCursor &cursor) {
        const Failure failure = workOutAgain(cursor, dependents);
        changed += !failure;
        return failure;
    };
    return forEachRecord(document, list, progress, again).failure();
}

Failure lookUpAgain(Document &document, const Bytes &list, const Bytes &field, Progress &progress,
                    int &changed) {
    changed = 0;
    const FieldInfo *info = stateOf(document).definitions().field(field);
    if (!info) return {Fail::NoField, {{}, field}};
    const std::vector<Dependent> lookups = info->dependents; // definitions may be read anew meanwhile
    return workOutAgain(document, list, lookups, progress, changed);
}

Failure workOutAgain(Document &document, const std::vector<Dependent> &dependents, Progress &progress) {
    int changed = 0;
    return workOutAgain(document, AllRecords, dependents, progress, changed);
}

} // namespace records
