#include "runtime/records/sorting.h"
#include "runtime/records/state.h"

#include <algorithm>
#include <cmath>

namespace records {
namespace {

enum Kind : uint8_t { Total = 1, Average, Count, Minimum, Maximum, Deviation, Fraction };

// A number for each value that a summary can work with.
Answer<double> numberOf(const FieldValue &value, DataType type) {
    const IntlFormats &formats = value.home ? value.home->formats() : SystemFormats();
    double number = 0;
    int32_t whole = 0;
    if (value.isEmpty()) return {};
    switch (type) {
    case NumberType:
        return TextToNumber(value.text.text, number, formats) ? Answer<double>(number) : Answer<double>();
    case DateType:
        return TextToDate(value.text.text, whole, formats) ? Answer<double>(whole) : Answer<double>();
    case TimeType:
        return TextToTime(value.text.text, whole, formats) ? Answer<double>(whole) : Answer<double>();
    default:
        return 1.0;
    }
}

struct Sums {
    double sum = 0, weighted = 0, squares = 0, least = 0, most = 0;
    int64_t count = 0;

    void add(double value, double weight) {
        least = count ? std::min(least, value) : value;
        most = count ? std::max(most, value) : value;
        sum += value;
        squares += value * value;
        weighted += value * weight;
        ++count;
    }
};

class Summary {
public:
    Summary(Document &document, const Bytes &field, int repetition)
        : m_document(document), m_options(summaryOf(document, field)), m_repetition(repetition) {
        const Definitions &definitions = stateOf(document).definitions();
        m_source = definitions.field(m_options.field.field);
        m_weight = weighs() ? definitions.field(m_options.second.field) : nullptr;
    }

    bool canBeComputed() const {
        if (!m_source) return false;
        if (weighs() && (!m_weight || (m_weight->definition.dataType != NumberType &&
                                       m_weight->definition.dataType != TimeType))) {
            return false;
        }
        const bool counted =
            m_source->definition.dataType == TextType || m_source->definition.dataType == ContainerType;
        return !counted || kind() == Count;
    }
    Kind kind() const { return Kind(m_options.kind); }
    bool isRunning() const { return (kind() == Total || kind() == Count) && m_options.option; }
    const SummaryOptions &options() const { return m_options; }

    Failure add(const RecordCursor &cursor, Sums &sums) const {
        const int last = m_source->repetitions();
        for (int at = last > 1 ? 1 : m_repetition; at <= std::max(last, m_repetition); ++at) {
            const Answer<FieldValue> value =
                getValue(cursor, {m_options.field.relationship, m_options.field.field, at});
            if (value.failed()) return value.failure();
            const Answer<double> number = value ? numberOf(*value, sourceType()) : Answer<double>();
            if (!weighs()) {
                if (number) sums.add(*number, 0);
                continue;
            }
            // A weight without a value counts for nothing added.
            const Answer<FieldValue> weight = getValue(cursor, {{}, m_options.second.field, at});
            if (weight.failed()) return weight.failure();
            const auto size =
                weight ? numberOf(*weight, DataType(m_weight->definition.dataType)) : Answer<double>();
            if (size) sums.add(*size, number.valueOr(0));
        }
        return {};
    }

    Text result(const Sums &sums, double total) const {
        if (kind() == Count) return NumberToText(m_document.formats(), double(sums.count));
        if (sums.count == 0) return {};
        return text(number(sums, total));
    }

private:
    bool weighs() const { return kind() == Average && m_options.option; }
    DataType sourceType() const { return DataType(m_source->definition.dataType); }

    double number(const Sums &sums, double total) const {
        const double n = double(sums.count), mean = sums.sum / n;
        switch (kind()) {
        case Total:
            return sums.sum;
        case Average:
            return weighs() ? sums.weighted / sums.sum : mean;
        case Count:
            return n;
        case Minimum:
            return sums.least;
        case Maximum:
            return sums.most;
        case Deviation: {
            const double variance = m_options.option
                                        ? sums.squares / n - mean * mean
                                        : sums.squares / (n - 1) - sums.sum * sums.sum / (n * (n - 1));
            return std::sqrt(variance < 0 ? 0 : variance); // a little below zero when all values are equal
        }
        case Fraction:
            return sums.sum / total;
        }
        return std::nan("");
    }

    Text text(double number) const {
        const IntlFormats &formats = m_document.formats();
        const bool typed = kind() == Average || kind() == Minimum || kind() == Maximum;
        const bool inRange = std::abs(number) < 2e9;
        if (sourceType() == DateType && typed && inRange)
            return Intl_IntToStr(DateType, int32_t(number), formats);
        if (sourceType() == TimeType) {
            if ((typed || kind() == Total) && inRange)
                return Intl_IntToStr(TimeType, int32_t(number), formats);
            if (kind() == Deviation) number /= 3600;
        }
        return NumberToText(formats, number);
    }

    Document &m_document;
    SummaryOptions m_options;
    int m_repetition;
    const FieldInfo *m_source = nullptr, *m_weight = nullptr;
};

// The position of a field among those that the window is sorted by, from 1; 0 when it is not among them.
int sortLevel(Document &document, const CatalogKey &field) {
    if (sortState(document) == SortState::Unsorted) return 0;
    int level = 0;
    for (const SortField &each : sortOrder(document)) {
        if (each.isSummary) continue;
        ++level;
        if (each.field.field == field.field && each.field.relationship == field.relationship) return level;
    }
    return 0;
}

struct Range {
    int first = 0, last = 0; // one beyond
};

// The neighbours that share the first sort fields, up to `level`, with a record.
Range groupOf(const Order &order, int at, int level) {
    const auto joins = [&](int index) {
        return index < int(order.shared.size()) && order.shared[index] >= level;
    };
    Range range{at, at + 1};
    while (range.first > 0 && joins(range.first))
        --range.first;
    while (range.last < int(order.records.size()) && joins(range.last))
        ++range.last;
    return range;
}

Failure addRange(Document &document, const Summary &summary, const Order &order, Range range, Sums &sums,
                 std::vector<Text> *running = nullptr) {
    RecordCursor cursor(document, shownList(document));
    for (int at = range.first; at < range.last; ++at) {
        cursor.place(order.records[at]);
        if (Failure failure = summary.add(cursor, sums)) return failure;
        if (running) running->push_back(summary.result(sums, 0));
    }
    return {};
}

// Every record of a list shows its part of the same total.
Answer<double> totalOf(Document &document, const Summary &summary, const Order &order, Range range,
                       const CatalogKey &field) {
    auto &known = stateOf(document).totals;
    const Bytes name = std::to_string(range.first) + "," + MakeCatalogKey(field);
    if (const auto at = known.find(name); at != known.end()) return at->second;
    Sums sums;
    if (Failure failure = addRange(document, summary, order, range, sums)) return failure;
    return known[name] = sums.sum;
}

// Of a running summary one for each record. Absent while painting when it has to wait.
Answer<std::vector<Text>> resultsOf(Document &document, const Summary &summary, const Order &order,
                                    Range range, Range whole, const CatalogKey &field, bool running) {
    constexpr int MostAtOnce = 2000; // are summed up while painting; for more there is time later
    if (Quiet::isOn() && range.last - range.first > MostAtOnce) {
        Quiet::miss();
        return {};
    }
    const int misses = Quiet::misses();
    Sums sums;
    std::vector<Text> results;
    if (Failure failure = addRange(document, summary, order, range, sums, running ? &results : nullptr))
        return failure;
    double total = 0;
    if (summary.kind() == Fraction) {
        const Answer<double> sum = totalOf(document, summary, order, whole, field);
        if (!sum) return sum.failure();
        total = *sum;
    }
    if (!running) results.push_back(summary.result(sums, total));
    if (misses == Quiet::misses()) return results;
    stateOf(document).totals.clear(); // a value could not be reached yet
    return {};
}

} // namespace

Answer<FieldValue> getSummary(const RecordCursor &cursor, const CatalogKey &field,
                              const CatalogKey &breakField) {
    const Answer<Held> held = holderOf(cursor, field);
    if (!held) return held.failure();
    Document &document = held->document();
    State &state = stateOf(document);
    const Bytes list = shownList(document);
    const Records order = state.order(list);
    FieldValue value{TextType, {}, 0, &document};
    const Summary summary(document, held->field.field, held->field.repetition);
    if (!order || !summary.canBeComputed()) {
        value.text.text = "?";
        return value;
    }
    if (held->info->readsRelated && state.summariesOf != State::changes) {
        state.forgetSummaries();
        state.summariesOf = State::changes;
    }
    const int level = breakField.field.empty() ? 0 : sortLevel(document, breakField);
    if (!breakField.field.empty() && level == 0) return value; // no groups by that field: nothing to show

    const int size = int(order->records.size());
    const bool alone = summary.kind() == Fraction && level == 0; // of the record itself
    const bool running = summary.isRunning() && level == 0;
    Range range{0, size}, whole{0, size};
    int at = 0; // of the record, where it matters: looking for it takes long in a sorted list
    if (level > 0 || alone || running) {
        at = order->find(held->cursor.record());
        if (at < 0) return value;
        if (!running) range = alone ? Range{at, at + 1} : groupOf(*order, at, level);
    }
    if (summary.kind() == Fraction && summary.options().option) {
        const int outer = sortLevel(document, summary.options().second);
        if (outer == 0) return value;
        whole = groupOf(*order, at, outer);
    }
    const auto number = [](int n) { return std::to_string(n) + ","; };
    const Bytes name = number(level) + number(running ? -1 : range.first) + number(held->field.repetition) +
                       held->field.field;
    auto known = state.summaries.find(name);
    if (known == state.summaries.end()) {
        Answer<std::vector<Text>> results =
            resultsOf(document, summary, *order, range, whole, held->field, running);
        if (!results) return results.failure();
        known = state.summaries.emplace(name, std::move(*results)).first;
    }
    value.text.text = known->second.at(running ? at : 0);
    return value;
}

} // namespace records
