#include "runtime/dialogs/lists.h"

namespace dialogs {
namespace {

// Walks the keys once and remembers every so many, so that any row is a few steps away.
class KeyRows : public Rows {
public:
    KeyRows(FileSlot slot, MakeRow make, bool inOrder)
        : slot(std::move(slot)), make(std::move(make)), inOrder(inOrder) {
        DBSeekFirst(this->slot);
        Bytes key;
        for (; DBNextKey(this->slot, key); ++total)
            if (total % Every == 0) marks.push_back(key);
    }

    int count() override { return total; }
    bool sorted() override { return inOrder; }

    Row row(int number) override {
        if (number < 0 || number >= total) return {};
        Bytes key;
        Datum datum;
        if (number != at + 1) {
            key = marks[size_t(number / Every)];
            DBGetAt(slot, key, datum); // stands there, also when it has gone
            at = number / Every * Every;
            if (at == number) return make(key, datum);
        }
        while (at < number) {
            if (!DBNextAt(slot, key, datum)) {
                at = -2;
                return {};
            }
            ++at;
        }
        return make(key, datum);
    }

private:
    static constexpr int Every = 256;
    FileSlot slot;
    MakeRow make;
    bool inOrder;
    int total = 0, at = -2; // the row where the slot stands
    std::vector<Bytes> marks;
};

} // namespace

std::unique_ptr<Rows> rowsOfKeys(FileSlot slot, MakeRow make, bool sorted) {
    return std::make_unique<KeyRows>(std::move(slot), std::move(make), sorted);
}

} // namespace dialogs
