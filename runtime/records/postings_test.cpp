#include "runtime/records/postings.h"
#include "runtime/records/test_solution.h"

#include <gtest/gtest.h>

#include <random>

using namespace records;

// Thousands of records below one entry, put and removed in any order, are those that a plain map has.
TEST(Postings, AreKeptInManyData) {
    Solution file;
    std::mt19937 random(5);
    std::map<Bytes, uint8_t, KeyOrder> expected;
    std::vector<Bytes> keys{Bytes()};
    while (keys.size() < 70000) { // serial keys of several lengths
        keys.push_back(keys.back());
        DBIncSerialNumber(keys.back());
    }
    const Bytes entry = engine::element("voce");
    const auto check = [&](FileSlot slot) {
        std::vector<std::pair<Bytes, uint8_t>> found;
        eachPosting(slot, entry, [&](const Bytes &record, uint8_t kind) {
            return found.emplace_back(record, kind), true;
        });
        ASSERT_EQ(found.size(), expected.size());
        EXPECT_TRUE(std::ranges::equal(found, expected, [](const auto &a, const auto &b) {
            return a.first == b.first && a.second == b.second;
        }));
    };
    Action action;
    FileSlot slot;
    FileSlot root = file->write();
    ASSERT_TRUE(DBPutPtr(root, at::Indexes + Key({99}), slot));
    for (const auto &[puts, removes] : {std::pair{4000, 500}, {500, 3000}, {3000, 0}, {0, 200000}}) {
        for (int at = 0; at < puts; ++at) {
            const Bytes &record = keys[1 + (at % 2 ? random() % 69999 : size_t(30000 + at))];
            const auto kind = uint8_t(random() % 4);
            must(putPosting(slot, entry, record, kind));
            expected[record] = kind;
        }
        for (int at = 0; at < removes && !expected.empty(); ++at) {
            auto gone = expected.lower_bound(keys[1 + random() % 69999]);
            if (gone == expected.end()) gone = expected.begin();
            must(removePosting(slot, entry, gone->first));
            expected.erase(gone);
        }
        check(slot);
    }
    EXPECT_FALSE(DBKeyExists(slot, entry)) << "it goes with its last record";
}
