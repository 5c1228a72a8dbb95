// Functions of many values: a list of arguments, or a field with its repetitions or related records.
#include "runtime/formulas/evaluation.h"

#include "platform/toolbox/numbers.h"

#include <algorithm>
#include <cmath>

namespace formulas {
namespace {

// Reads the values behind a function and puts its result in their place.
class Aggregate {
public:
    explicit Aggregate(Evaluation &e) : m_e(e) {
        m_isField = e.top().validity == Argument;
        m_start = m_isField ? e.stack.size() - 1 : e.listStart();
    }

    // use(value): every value that is one. Texts that hold no number are none.
    template <class Use> void numbers(Use use) {
        each([&](Entry &entry) {
            m_e.number(entry);
            if (entry.hasValue()) use(entry.number);
        });
    }

    // use(entry): every value that is not empty, the last argument first.
    template <class Use> void each(Use use) {
        if (m_e.stopped) return;
        if (!m_isField) {
            for (size_t i = m_e.stack.size(); --i > m_start;)
                if (m_e.stack[i].hasValue()) use(m_e.stack[i]);
            return;
        }
        field([&](const FieldValue &value) {
            Entry entry;
            entry.validity = Valid;
            if (!value.isEmpty() && m_e.read(entry, value)) use(entry);
            return true;
        });
    }

    template <class Use> void field(const Use &use) {
        const Answer<DataType> type = m_e.values.each(SplitCatalogKey(m_e.stack[m_start].text), use);
        if (type) m_type = *type;
        Entry failed;
        if (type.failed()) m_e.setValue(failed, type.failure());
    }

    // Without any value there is a result only where empty fields count. A field's values belong together:
    // all repetitions but the first of a calculation are empty.
    void finish(bool any, double number, bool zeroWhenEmpty = true) {
        const bool shown = !m_isField || m_e.values.takesWholeFields();
        Entry result;
        result.type = m_isField && m_type == 0 ? 0 : NumberType;
        result.number = any ? number : 0;
        if (shown && (any || (zeroWhenEmpty && m_e.wanted.alwaysValid))) result.validity = Valid;
        finish(std::move(result));
    }
    void finish(Entry result) {
        m_e.stack.resize(m_start);
        m_e.stack.push_back(std::move(result));
    }

    bool isField() const { return m_isField; }

private:
    Evaluation &m_e;
    bool m_isField = false;
    size_t m_start = 0;
    uint8_t m_type = 0;
};

struct Sums {
    double count = 0, sum = 0;

    explicit Sums(Aggregate &values) {
        values.numbers([this](double x) {
            ++count;
            sum = RoundedSum(sum + x, std::max(std::fabs(sum), std::fabs(x)));
        });
    }
};

void sum(Evaluation &e) {
    Aggregate values(e);
    const Sums sums(values);
    values.finish(sums.count > 0, sums.sum);
}

void average(Evaluation &e) {
    Aggregate values(e);
    const Sums sums(values);
    values.finish(sums.count > 0, sums.sum / sums.count);
}

void count(Evaluation &e) {
    Aggregate values(e);
    int count = 0;
    values.each([&](const Entry &entry) { count += entry.type != ContainerType; });
    values.finish(count > 0, count);
}

// Of numbers that hardly differ, the difference of their sums of squares would be no more than rounding
// errors.
template <int less> void deviation(Evaluation &e) {
    Aggregate values(e);
    double n = 0, mean = 0, squares = 0; // of what differs from the mean
    values.numbers([&](double x) {
        const double before = x - mean;
        mean += before / ++n;
        squares += before * (x - mean);
    });
    values.finish(n > 0, std::sqrt(squares / (n - less)));
}

template <bool largest> void extreme(Evaluation &e) {
    Aggregate values(e);
    std::optional<double> found;
    values.numbers([&](double x) {
        if (!found || (largest ? x > *found : x < *found)) found = x;
    });
    values.finish(found.has_value(), found.value_or(0), false);
}

void netPresentValue(Evaluation &e) {
    const double rate = e.number(e.top());
    e.pop();
    Aggregate values(e);
    double sum = 0;
    int periods = 0;
    values.numbers([&](double x) { sum += x / Compound(rate, ++periods); });
    values.finish(periods > 0, sum);
}

bool isTextual(const FieldValue &value) {
    return value.type == TextType || value.type == ContainerType;
}

// The first value of a field, in whichever repetition the result is.
void first(Evaluation &e) {
    Aggregate values(e);
    Entry result;
    if (values.isField())
        values.field([&](const FieldValue &value) {
            if (!value.isEmpty() && e.read(result, value)) result.validity = Valid;
            return result.validity != Valid;
        });
    else
        values.each([&](Entry &entry) { result = std::move(entry); });
    values.finish(std::move(result));
}

// Of texts the last one read, even when it is empty.
void last(Evaluation &e) {
    Aggregate values(e);
    Entry result;
    if (values.isField())
        values.field([&](const FieldValue &value) {
            Entry entry;
            const bool good = !value.isEmpty() && e.read(entry, value);
            if (good) entry.validity = Valid;
            if (good || isTextual(value)) result = std::move(entry);
            return true;
        });
    else
        values.each([&](Entry &entry) {
            if (result.validity == Empty) result = std::move(entry);
        });
    if (values.isField() && !e.values.takesWholeFields()) result = {};
    values.finish(std::move(result));
}

void repetition(Evaluation &e) {
    const int32_t number = e.integer(e.top());
    e.pop();
    Entry &entry = e.top();
    if (entry.validity != Argument) {
        e.stopped = true;
        return;
    }
    CatalogKey field = SplitCatalogKey(entry.text);
    field.repetition = number;
    e.setNumber(entry, 0);
    entry.validity = Empty;
    if (number >= 1 && number <= 32767 && e.values.takesWholeFields())
        e.setValue(entry, e.values.value(field));
}

} // namespace

void addAggregates(Operations &table) {
    table[Sum] = {1, sum, true};
    table[Average] = {1, average, true};
    table[Count] = {1, count, true};
    table[Deviation] = {1, deviation<1>, true};
    table[DeviationOfAll] = {1, deviation<0>, true};
    table[Maximum] = {1, extreme<true>, true};
    table[Minimum] = {1, extreme<false>, true};
    table[NetPresentValue] = {2, netPresentValue, true};
    table[First] = {1, first, true};
    table[Last] = {1, last, true};
    table[Repetition] = {2, repetition, true};
}

} // namespace formulas
