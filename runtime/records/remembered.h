// What calculations have worked out for each other. Without it a plan whose rows read two values of the row
// before would take twice as long with each row. Private to this folder.
#pragma once

#include "runtime/records/state.h"

#include <unordered_set>

namespace records {

// The value of that name, worked out unless a calculation or a ReadingMany that is still going on has done
// so. The name tells all that the value may follow from, but for what it reads.
Answer<FieldValue> remembered(const Bytes &name, const CatalogKey &field,
                              const std::function<Answer<FieldValue>()> &workOut);

// While records are put in order, or in groups. What they are sorted by may count or sum up the same ones:
// then they are as they were before, and that stays among these calculations.
class PuttingInOrder {
public:
    explicit PuttingInOrder(Bytes name);
    ~PuttingInOrder();
    PuttingInOrder(const PuttingInOrder &) = delete;
    PuttingInOrder &operator=(const PuttingInOrder &) = delete;

    bool isAgain() const { return m_isAgain; } // the same ones already are
    static size_t underWay();

private:
    const Bytes m_name;
    bool m_isAgain;
    std::unordered_set<Bytes> m_begun; // before
};

} // namespace records
