#include "runtime/records/recalculation.h"

#include <algorithm>

namespace records {
namespace {

class Repetitions {
public:
    explicit Repetitions(const Held &held) : m_held(held), m_all(held.info->repetitions()) {}

    Failure updateAll() {
        const int last = lastWithSource();
        for (int at = 1; at <= last; ++at)
            workOut(at);
        emptyBehind(last);
        return m_worst;
    }

    Failure update(std::set<int> &changed) {
        for (const int given : std::set(changed))
            if (given <= m_all) update(given, changed);
        return m_worst;
    }

private:
    void update(int given, std::set<int> &changed) {
        if (m_all > 1 && !hasSource(given)) {
            const int last = lastWithSource();
            changed.merge(emptyBehind(last));
            if (given > last) return;
        }
        workOut(given);
        for (int at = given - 1; at > 0 && !hasSource(at) && isBlank(on(at)); --at) {
            workOut(at);
            if (!isBlank(on(at))) changed.insert(at);
        }
    }
    const Held &on(int repetition) {
        m_held.field.repetition = repetition;
        return m_held;
    }
    void note(const Failure &failure) {
        if (failure && !m_worst) m_worst = failure;
    }
    void workOut(int at) {
        const FieldInfo &info = *m_held.info;
        const Answer<FieldValue> result = calculate(m_held.cursor, on(at).field, info, info.code);
        note(putResult(m_held, result));
    }
    std::set<int> emptyBehind(int last) {
        const FieldValue none{DataType(m_held.info->definition.dataType), {}, 0, &m_held.document()};
        std::set<int> emptied;
        for (int at = last + 1; at <= m_all; ++at) {
            if (isBlank(on(at))) continue;
            note(putResult(m_held, none));
            emptied.insert(at);
        }
        return emptied;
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
    Failure m_worst;
};

} // namespace

Failure recalculate(const Held &held, std::set<int> &changed) {
    Repetitions repetitions(held);
    return changed.contains(0) ? repetitions.updateAll() : repetitions.update(changed);
}

Failure putResult(const Held &held, const Answer<FieldValue> &result) {
    if (!result) return result.failure();
    Answer<FieldValue> own = ownValue(*result, held.document(), DataType(held.info->definition.dataType));
    return own ? putValue(held, std::move(*own)) : own.failure();
}

bool isBlank(const Held &held) {
    const Answer<FieldValue> value = storedValue(held);
    return value && value->isEmpty();
}

} // namespace records
