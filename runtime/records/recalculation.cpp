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

    Failure update(int &changed) {
        const int given = changed;
        if (given > m_all) return {};
        if (m_all > 1 && !hasSource(given)) {
            const int last = lastWithSource();
            emptyBehind(last);
            if (given > last) return m_worst;
        }
        workOut(given);
        for (int at = given - 1; at > 0 && !hasSource(at) && isBlank(on(at)); --at) {
            workOut(at);
            if (!isBlank(on(at))) changed = 0;
        }
        return m_worst;
    }

private:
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
    void emptyBehind(int last) {
        const FieldValue none{DataType(m_held.info->definition.dataType), {}, 0, &m_held.document()};
        for (int at = last + 1; at <= m_all; ++at)
            if (!isBlank(on(at))) note(putResult(m_held, none));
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

Failure recalculate(const Held &held, int &changed) {
    Repetitions repetitions(held);
    return changed == 0 ? repetitions.updateAll() : repetitions.update(changed);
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
