#include "runtime/records/summaries.h"

#include "runtime/records/column.h"
#include "runtime/records/filesread.h"
#include "runtime/records/remembered.h"
#include "runtime/records/showing.h"
#include "runtime/records/sorting.h"

namespace records {
namespace {

using Kind = SummaryOptions::Kind;
using enum SummaryOptions::Kind;

// A number for each value that a summary can work with.
std::optional<double> numberOf(std::string_view text, DataType type, const IntlFormats &formats) {
    double number = 0;
    int32_t whole = 0;
    if (text.empty()) return {};
    switch (type) {
    case NumberType:
        return TextToNumber(text, number, formats) ? std::optional(number) : std::nullopt;
    case DateType:
        return TextToDate(text, whole, formats) ? std::optional<double>(whole) : std::nullopt;
    case TimeType:
        return TextToTime(text, whole, formats) ? std::optional<double>(whole) : std::nullopt;
    default:
        return 1;
    }
}
std::optional<double> numberOf(const Answer<FieldValue> &value, DataType type) {
    if (!value) return {};
    return numberOf(value->text.text, type, value->home ? value->home->formats() : SystemFormats());
}

// For painting there is time to sum up a few records only.
bool mustWait(int count) {
    constexpr int MostAtOnce = 2000;
    if (!Quiet::isOn() || count <= MostAtOnce) return false;
    Quiet::miss();
    return true;
}

bool isShown(Document &document, const Bytes &record) {
    const Bytes list = shownList(document);
    FileSlot slot = listSlot(document, list, false);
    return DBKeyExists(slot, list + record);
}

// What `change` answers true for goes.
template <class Map, class Change> void changeEach(Map &known, Change change) {
    for (auto at = known.begin(); at != known.end();)
        at = change(at->second) ? known.erase(at) : std::next(at);
}

RecordCursor on(Document &document, const Bytes &record) {
    RecordCursor cursor(document, AllRecords);
    cursor.place(record);
    return cursor;
}

} // namespace

bool isSameForAll(const SummaryOptions &summary) {
    const bool runs = (summary.kind == Total || summary.kind == Count) && summary.option;
    return summary.kind != Fraction && !runs;
}

// What a summary field sums up, and what it makes of that.
class Summaries::Field {
public:
    Field(Document &document, const Source &source)
        : source(source), options(this->source.options), m_document(document) {
        const Definitions &definitions = stateOf(document).definitions();
        m_source = definitions.field(options.field.field);
        if (m_source && !weighs() && options.field.relationship.empty() && Column::suits(*m_source))
            m_column.emplace(document, options.field.field);
    }

    bool canBeComputed() const {
        if (!m_source) return false;
        if (weighs() && !canWeigh()) return false;
        const bool counted = type() == TextType || type() == ContainerType;
        return !counted || kind() == Count;
    }
    Kind kind() const { return Kind(options.kind); }
    bool isRunning() const { return kind() != Fraction && !isSameForAll(options); }
    bool needsExtremes() const { return kind() == Minimum || kind() == Maximum; }
    // Summaries of the same values share their sums.
    Bytes name() const {
        const bool mayLack = source.readsOthers && ForShowing::isOn();
        return (mayLack ? "?" : "") + std::to_string(source.repetition) + "," +
               MakeCatalogKey(options.field) +
               (weighs() ? MakeCatalogKey(options.second) : Bytes(kind() == Deviation ? "^2" : ""));
    }

    // Calls `use` with each number of a record and its weight.
    template <class Use> Failure read(const RecordCursor &cursor, Use use) const {
        if (m_column) {
            if (const auto number = numberOf(m_column->at(cursor.record()), type(), m_document.formats()))
                use(*number, ownWeight(*number));
            return m_column->failure();
        }
        const int last = m_source->repetitions();
        for (int at = last > 1 ? 1 : source.repetition; at <= std::max(last, source.repetition); ++at) {
            const Answer<FieldValue> value =
                getValue(cursor, {options.field.relationship, options.field.field, at});
            if (value.failed()) return value.failure();
            const auto number = numberOf(value, type());
            if (!weighs()) {
                if (number) use(*number, ownWeight(*number));
                continue;
            }
            // A weight without a value counts for nothing added, but not for repetitions that nobody filled.
            if (last > 1 && (!value || value->isEmpty())) continue;
            const Answer<FieldValue> weight =
                getValue(cursor, {options.second.relationship, options.second.field, at});
            if (weight.failed()) return weight.failure();
            const auto size = numberOf(weight, weight ? weight->type : NumberType);
            if (size) use(*size, number.value_or(0));
        }
        return {};
    }

    bool isColumn() const { return m_column.has_value(); } // then there is a quicker way to read all
    template <class Use> Failure readAll(const Order &order, Use use) const {
        std::vector<Bytes> found;
        const bool all = shownList(m_document) == AllRecords;
        if (!all && !order.byKey) sortByKey(found = order.records);
        const IntlFormats &formats = m_document.formats();
        const auto add = [&](size_t, size_t, std::string_view text) {
            if (const auto number = numberOf(text, type(), formats)) use(*number, ownWeight(*number));
        };
        return readColumns(m_document, {options.field.field},
                           all ? SomeRecords() : SomeRecords(order.byKey ? order.records : found), add);
    }

    FieldValue result(const Sums &sums, double total) const {
        if (sums.count == 0 && kind() != Count) return value({}, resultType());
        return result(number(sums, total));
    }
    FieldValue result(double number) const {
        const IntlFormats &formats = m_document.formats();
        const DataType wanted = resultType();
        if (wanted != NumberType && std::abs(number) < 2e9)
            return value(Intl_IntToStr(wanted, int32_t(number), formats), wanted);
        return value(NumberToText(formats, number), NumberType);
    }
    FieldValue value(Text text, DataType type) const {
        return {type, {std::move(text), {}, {}}, 0, &m_document};
    }

    const Source source;
    const SummaryOptions &options;

private:
    bool weighs() const { return kind() == Average && options.option; }
    bool canWeigh() const {
        const Bytes &relationship = options.second.relationship;
        const Answer<Document *> home = relationship.empty() ? &m_document : reach(m_document, relationship);
        if (!home) return !home.failed(); // it is opened when there is time
        const FieldInfo *weight = stateOf(**home).definitions().field(options.second.field);
        return weight &&
               (weight->definition.dataType == NumberType || weight->definition.dataType == TimeType);
    }
    double ownWeight(double number) const { return kind() == Deviation ? number : 0; }
    DataType type() const { return DataType(m_source->definition.dataType); }
    DataType resultType() const {
        const bool typed = kind() == Average || kind() == Minimum || kind() == Maximum;
        const bool keeps =
            (type() == DateType && typed) || (type() == TimeType && (typed || kind() == Total));
        return keeps ? type() : NumberType;
    }

    double number(const Sums &sums, double total) const {
        const double n = double(sums.count), sum = sums.total(), mean = sum / n;
        switch (kind()) {
        case Total:
            return sum;
        case Average:
            return weighs() ? sums.weighted.value() / sum : mean;
        case Count:
            return n;
        case Minimum:
            return sums.least;
        case Maximum:
            return sums.most;
        case Deviation:
            return std::sqrt(sums.spread() / (n * (options.option ? n : n - 1))) /
                   (type() == TimeType ? 3600 : 1); // in hours
        case Fraction:
            return sum / total;
        }
        return std::nan("");
    }

    Document &m_document;
    const FieldInfo *m_source = nullptr;
    mutable std::optional<Column> m_column;
};

Summaries::Summaries(Document &document, Bytes list)
    : m_list(list.empty() ? shownList(document) : std::move(list)), m_changes(State::changesAnywhere) {
    reorder(document);
}

void Summaries::reorder(Document &document) {
    m_levels.clear();
    if (sortState(document) != SortState::Unsorted) {
        for (const SortField &each : sortOrder(document))
            if (!each.isSummary) m_levels.push_back({each.field.relationship, each.field.field});
    }
    m_running.clear();
    std::erase_if(m_known, [](const auto &known) { return !known.second.whole; });
}

// The position of a field among those that the order is sorted by, from 1; 0 when it is not among them.
int Summaries::levelOf(const CatalogKey &field) const {
    const auto at = std::ranges::find(m_levels, CatalogKey{field.relationship, field.field});
    return at == m_levels.end() ? 0 : int(at - m_levels.begin()) + 1;
}

// ---- Records that change

void Summaries::touch(Document &document, const Bytes &record) {
    constexpr size_t MostTouched = 5000; // after so many it is quicker to begin anew
    if (m_touched.size() > MostTouched) {
        m_known.clear();
        m_running.clear();
        m_touched.clear();
    }
    if ((m_known.empty() && m_running.empty()) || !m_touched.insert(record).second) return;
    std::erase_if(m_known, [](const auto &known) { return !known.second.whole || known.second.readsOthers; });
    std::erase_if(m_running, [](const auto &known) { return known.second.readsOthers; });
    if (!isShown(document, record)) return;
    const OwnRights rights(document);
    const WithoutTyping stored;
    changeEach(m_known, [&](Known &known) {
        Sums &sums = known.sums;
        const Failure failure =
            Field(document, known).read(on(document, record), [&](double value, double weight) {
                sums.take(value, weight);
            });
        return failure || !sums.isFinite();
    });
}

void Summaries::erased(int place) {
    for (auto &[name, running] : m_running) {
        if (place >= int(running.own.size())) continue;
        running.own.erase(running.own.begin() + place);
        running.upTo.resize(std::min(running.upTo.size(), size_t(place)));
    }
}

void Summaries::inserted(int place) {
    for (auto &[name, running] : m_running) {
        if (place >= int(running.own.size())) continue;
        running.own.insert(running.own.begin() + place, Part());
        running.upTo.resize(std::min(running.upTo.size(), size_t(place)));
    }
}

void Summaries::settle(Document &document, const Order &order) {
    for (const Bytes &record : std::exchange(m_touched, {})) {
        if (!isShown(document, record)) continue;
        changeEach(m_known, [&](Known &known) {
            Sums &sums = known.sums;
            return bool(Field(document, known).read(on(document, record), [&](double value, double weight) {
                sums.add(value, weight);
            }));
        });
        const int place = m_running.empty() ? 0 : order.find(record);
        changeEach(m_running, [&](Running &running) {
            if (place < 0 || place >= int(running.own.size())) return place < 0;
            Part &own = running.own[place] = {};
            running.upTo.resize(std::min(running.upTo.size(), size_t(place)));
            return bool(Field(document, running).read(on(document, record), [&](double value, double) {
                own.add(value);
            }));
        });
    }
}

void Summaries::forgetOthers() {
    if (!m_begun.empty()) return; // what is read may have opened another file
    if (std::exchange(m_changes, State::changesAnywhere) == State::changesAnywhere) return;
    std::erase_if(m_known, [](const auto &known) { return known.second.readsOthers; });
    std::erase_if(m_running, [](const auto &known) { return known.second.readsOthers; });
}

// ---- Summing up

// False: it follows from itself, as it is begun already. Not so where records are put in order for it, or
// windows painted.
bool Summaries::begin(const Bytes &name) {
    Bytes begun = std::to_string(PuttingInOrder::underWay()) + (Quiet::isOn() ? "?" : ":") + name;
    if (std::find(m_begun.begin(), m_begun.end(), begun) != m_begun.end()) return false;
    m_begun.push_back(std::move(begun));
    return true;
}

Answer<Sums> Summaries::sumsOf(Document &document, const Field &field, const Order &order, Range range) {
    const bool whole = range.first == 0 && range.last == int(order.records.size());
    const Bytes name = (whole ? Bytes() : std::to_string(range.first) + "-" + std::to_string(range.last)) +
                       ";" + field.name();
    const auto at = m_known.find(name);
    if (at != m_known.end() && (at->second.sums.knowsExtremes || !field.needsExtremes()))
        return at->second.sums;
    if (mustWait(range.last - range.first)) return {};
    if (!begin(name)) return Failure(Fail::NoMemory);
    const int misses = Quiet::misses();
    Known known{field.source, whole, {}};
    const auto add = [&](double value, double weight) { known.sums.add(value, weight); };
    Failure failure;
    if (whole && field.isColumn()) {
        failure = field.readAll(order, add);
    } else {
        RecordCursor cursor(document, m_list);
        for (int place = range.first; place < range.last && !failure; ++place) {
            cursor.place(order.records[place], place);
            failure = field.read(cursor, add);
        }
    }
    m_begun.pop_back();
    if (failure) return failure;
    const Sums sums = known.sums;
    if (misses == Quiet::misses())
        m_known.insert_or_assign(name, std::move(known)); // else a value could not be reached yet
    return sums;
}

Answer<Summaries::Part> Summaries::runningAt(Document &document, const Field &field, const Order &order,
                                             int place) {
    const auto [known, isNew] = m_running.try_emplace(field.name());
    Running &running = known->second;
    if (isNew) static_cast<Source &>(running) = field.source;
    std::vector<Part> &own = running.own, &upTo = running.upTo;
    if (mustWait(place + 1 - int(own.size()))) return {};
    if (place >= int(own.size())) { // else it may be asked for while later ones are read
        if (!begin(known->first)) return Failure(Fail::NoMemory);
        const int misses = Quiet::misses();
        Failure failure;
        RecordCursor cursor(document, m_list);
        for (size_t at = own.size(); at <= size_t(place); at = own.size()) {
            cursor.place(order.records[at], int(at));
            Part part;
            failure = field.read(cursor, [&](double value, double) { part.add(value); });
            own.resize(at); // what was asked for meanwhile followed from the order before
            upTo.resize(std::min(upTo.size(), at));
            if (failure || misses != Quiet::misses()) break;
            own.push_back(part);
        }
        m_begun.pop_back();
        if (place >= int(own.size())) return failure;
    }
    for (size_t next = upTo.size(); next <= size_t(place); ++next) {
        const Part before = next ? upTo.back() : Part(), &last = own[next];
        upTo.push_back({before.sum + last.sum, before.size + last.size, before.count + last.count});
    }
    return upTo[place];
}

Answer<FieldValue> Summaries::get(const Held &summary, const CatalogKey &breakField, const Order &order,
                                  int place) {
    Document &document = summary.document();
    const Field field(document, {summary.info->summary, summary.field.repetition, summary.info->readsOthers});
    if (!field.canBeComputed()) return field.value("?", TextType);
    const OwnRights rights(document);
    const WithoutTyping stored;
    const ReadingMany reading;
    settle(document, order);
    forgetOthers();

    const bool grand =
        breakField.field == summary.field.field; // the total of all, whatever the window is sorted by
    const int level = grand ? 0 : levelOf(breakField);
    if (!breakField.field.empty() && !grand && level == 0)
        return field.value({}, TextType);       // no groups by that field
    const bool each = breakField.field.empty(); // records show something of their own
    const bool alone = field.kind() == Fraction && each, running = field.isRunning() && each;
    const bool subtotal = field.kind() == Fraction && field.options.option && !grand;
    if (place < 0 && (level > 0 || alone || running || subtotal)) {      // it takes long in a sorted list
        const bool shown = summary.cursor.list() == shownList(document); // such a cursor knows its place
        place = shown ? summary.cursor.number() - 1 : order.find(summary.cursor.record());
        if (place < 0) return field.value({}, TextType);
    }
    if (running) {
        const Answer<Part> part = runningAt(document, field, order, place);
        if (!part) return part.failure();
        return field.kind() == Total && part->count == 0
                   ? field.value({}, TextType)
                   : field.result(field.kind() == Total ? RoundedSum(double(part->sum), double(part->size))
                                                        : double(part->count));
    }
    const auto groupAt = [&](int level) {
        const auto [first, last] = order.groupOf(place, level);
        return Range{first, last};
    };
    const Range all{0, int(order.records.size())};
    const Answer<Sums> sums = sumsOf(document, field, order,
                                     alone   ? Range{place, place + 1}
                                     : level ? groupAt(level)
                                             : all);
    if (!sums) return sums.failure();
    if (field.kind() != Fraction) return field.result(*sums, 0);
    const int outer = subtotal ? levelOf(field.options.second) : 0;
    if (subtotal && outer == 0) return field.value({}, TextType);
    const Answer<Sums> whole = sumsOf(document, field, order, outer ? groupAt(outer) : all);
    if (!whole) return whole.failure();
    return field.result(*sums, whole->total());
}

// ---- Of all records

struct OverAll::File {
    explicit File(Document &document)
        : order{recordsByKey(document), true, {}}, summaries(document, AllRecords) {}
    const Order order;
    Summaries summaries;
};

namespace {
OverAll *overAll = nullptr; // the innermost one
}

OverAll::OverAll() : m_before(std::exchange(overAll, this)) {}

OverAll::~OverAll() {
    overAll = m_before;
}

OverAll *OverAll::current() {
    return Quiet::isOn() ? nullptr : overAll;
}

Answer<FieldValue> OverAll::get(const Held &summary, const CatalogKey &breakField) {
    std::shared_ptr<File> &file = m_files[summary.document().id()];
    if (!file) file = std::make_shared<File>(summary.document());
    const std::shared_ptr<File> kept = file; // what is summed up may ask for more
    return kept->summaries.get(summary, breakField, kept->order, kept->order.find(summary.cursor.record()));
}

// ---- Of what the window shows

void touchSummaries(Document &document, const Bytes &record) {
    State &state = stateOf(document);
    state.valuesChange(record);
    if (!state.summaries) return;
    if (state.summaries.use_count() > 1)
        state.summaries = std::make_shared<Summaries>(*state.summaries); // a walk keeps them
    state.summaries->touch(document, record);
    undo(document, [](State &state) { state.forgetSummaries(); });
}

Answer<FieldValue> summaryOf(const Held &held, const CatalogKey &breakField) {
    Document &document = held.document();
    State &state = stateOf(document);
    for (Document *each : openDocuments()) // what is summed up may lead to any of them
        if (each == &document || held.info->readsOthers) FilesRead::note(*each);
    const SummaryOptions &options = held.info->summary;
    const bool hasGroup = (options.kind == Fraction && options.option) ||
                          (!breakField.field.empty() && breakField.field != held.field.field);
    if (OverAll *all = OverAll::current(); all && !hasGroup) return all->get(held, breakField);
    Records order = state.order(shownList(document));
    if (!order) return FieldValue{TextType, {"?", {}, {}}, 0, &document};
    if (hasGroup) order = withGroupsOfNow(document, order);
    if (!state.summaries) state.summaries = std::make_shared<Summaries>(document);
    const std::shared_ptr<Summaries> summaries = state.summaries;
    return summaries->get(held, breakField, *order);
}

Answer<FieldValue> getSummary(const RecordCursor &cursor, const CatalogKey &field,
                              const CatalogKey &breakField) {
    const Answer<Held> held = holderOf(cursor, field);
    if (!held) return held.failure();
    if (!mayRead(held->document(), *held->info)) return Failure{Fail::FieldHidden, field};
    if (held->cursor.isRequest()) return FieldValue{};
    return summaryOf(*held, breakField);
}

} // namespace records
