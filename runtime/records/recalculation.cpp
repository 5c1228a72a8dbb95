#include "runtime/records/recalculation.h"

#include <algorithm>

namespace records {
namespace {

class Repetitions {
public:
    Repetitions(const Held &held, std::set<int> &changed)
        : m_held(held), m_all(held.info->repetitions()), m_changed(changed) {}

    Failure updateAll() {
        const int last = lastWithSource();
        for (int at = 1; at <= last; ++at)
            workOut(at);
        emptyBehind(last);
        return m_worst;
    }

    Failure update(const std::set<int> &due) {
        int before = 0, last = 0;
        for (const int given : due) {
            if (given > m_all) break;
            if (m_all > 1 && !hasSource(given)) {
                if (last == 0) emptyBehind(last = lastWithSource());
                if (given > last) break;
            }
            workOut(given);
            for (int at = given - 1; at > before && !hasSource(at) && isBlank(on(at)); --at)
                workOut(at);
            before = given;
        }
        return m_worst;
    }

private:
    const Held &on(int repetition) {
        m_held.field.repetition = repetition;
        return m_held;
    }
    void put(int at, const Answer<FieldValue> &result) {
        const auto text = [&] { return m_all > 1 ? storedValue(on(at)).valueOr({}).text.text : Text(); };
        const Text before = text();
        const Failure failure = putResult(on(at), result);
        if (failure && !m_worst) m_worst = failure;
        if (text() != before) m_changed.insert(at);
    }
    void workOut(int at) {
        const FieldInfo &info = *m_held.info;
        put(at, calculate(m_held.cursor, on(at).field, info, info.code));
    }
    void emptyBehind(int last) {
        const FieldValue none{DataType(m_held.info->definition.dataType), {}, 0, &m_held.document()};
        for (int at = last + 1; at <= m_all; ++at)
            if (!isBlank(on(at))) put(at, none);
    }
    // Whether one of the repeating fields that it reads has a value there.
    bool hasSource(int at) const {
        return std::ranges::any_of(m_held.info->repeats, [&](const Bytes &key) {
            Answer<Held> source = holderOf(m_held.cursor, SplitCatalogKey(key));
            if (!source || source->info->repetitions() == 1) return false;
            source->field.repetition = at;
            const Answer<FieldValue> value = valueOf(*source);
            return value && !value->isEmpty();
        });
    }
    int lastWithSource() const {
        int last = m_all;
        while (last > 1 && !hasSource(last))
            --last;
        return last;
    }

    Held m_held;
    const int m_all;
    std::set<int> &m_changed;
    Failure m_worst;
};

} // namespace

Failure recalculate(const Held &held, const std::set<int> &due, std::set<int> &changed) {
    Repetitions repetitions(held, changed);
    return due.contains(0) ? repetitions.updateAll() : repetitions.update(due);
}

Failure putResult(const Held &held, const Answer<FieldValue> &result) {
    if (!result) return result.failure();
    Answer<FieldValue> own = ownResult(*result, held.document(), DataType(held.info->definition.dataType));
    return own ? putValue(held, std::move(*own)) : own.failure();
}

bool isBlank(const Held &held) {
    const Answer<FieldValue> value = storedValue(held);
    return value && value->isEmpty();
}

} // namespace records
