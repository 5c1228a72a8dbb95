#include "runtime/documents/keylists.h"

#include "runtime/documents/keys.h"
#include "runtime/documents/schema.h"
#include "runtime/documents/slots_test_file.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

using namespace documents;

namespace {

// One item of a sorted list: the values it is sorted by, and its key.
struct Row {
    std::vector<int> values;
    Bytes item;
    auto operator<=>(const Row &) const = default;
};

// Stores a row as sorting does: a page for each value but the last.
void store(FileSlot &slot, const Row &row) {
    FileSlot pages;
    DBFindOrPutPtr(slot, at::Sorted, pages);
    Bytes page = "\1\1";
    for (size_t i = 0; i < row.values.size(); ++i) {
        const Bytes entry = Key({row.values[i]});
        if (i + 1 == row.values.size()) {
            DBPutKey(pages, page + entry + row.item);
            break;
        }
        Text below;
        if (!DBGet(pages, page + entry, below)) {
            static uint32_t counter = 0;
            below = "\5\xF0" + MakeLongKey(++counter).substr(1);
            DBPut(pages, page + entry, below);
            DBPut(pages, below + at::EndKey, page + entry);
        }
        page = below;
    }
}

// The first value in which two neighbours differ; one more than there are when only the item does.
int breakBetween(const Row &a, const Row &b) {
    const auto differ = std::mismatch(a.values.begin(), a.values.end(), b.values.begin());
    return int(differ.first - a.values.begin()) + 1;
}

void compare(FileSlot &slot, const std::vector<Row> &rows) {
    KeyList list;
    Bytes item;
    int level = 0;
    ASSERT_EQ(KeyListOpenFirst(slot, at::Sorted, list, item), !rows.empty());
    if (rows.empty()) return;
    ASSERT_EQ(item, rows[0].item);
    for (size_t i = 1; i < rows.size(); ++i) {
        ASSERT_TRUE(KeyListNext(list, 0, level, item)) << i;
        ASSERT_EQ(item, rows[i].item);
        ASSERT_EQ(level, breakBetween(rows[i - 1], rows[i]));
    }
    ASSERT_FALSE(KeyListNext(list, 0, level, item));
    ASSERT_TRUE(KeyListOpenLast(slot, at::Sorted, list, item));
    ASSERT_EQ(item, rows.back().item);
    for (size_t i = rows.size() - 1; i-- > 0;) {
        ASSERT_TRUE(KeyListPrevious(list, 0, level, item)) << i;
        ASSERT_EQ(item, rows[i].item);
        ASSERT_EQ(level, breakBetween(rows[i], rows[i + 1]));
    }
    ASSERT_FALSE(KeyListPrevious(list, 0, level, item));
}

TEST(KeyLists, WalksAndRemovalsMatchAPlainList) {
    std::mt19937 random(7);
    for (int depth = 1; depth <= 3; ++depth) {
        SlotTestFile file;
        std::vector<Row> rows;
        Bytes item;
        for (int i = 0; i < 150; ++i) {
            DBIncSerialNumber(item);
            Row row{{}, item};
            for (int value = 0; value < depth; ++value)
                row.values.push_back(int(random() % 4) + 1);
            store(file.slot, row);
            rows.push_back(row);
        }
        std::sort(rows.begin(), rows.end());
        compare(file.slot, rows);
        while (!rows.empty()) {
            const size_t index = random() % rows.size();
            ASSERT_TRUE(KeyListRemoveItems(file.slot, at::Sorted, {rows[index].item}));
            rows.erase(rows.begin() + int(index));
            if (rows.size() % 10 == 0) compare(file.slot, rows);
        }
        // No empty page stays behind.
        FileSlot pages;
        Bytes page;
        EXPECT_FALSE(DBFindPtr(file.slot, at::Sorted, pages) && DBNextKey(pages, page))
            << engine::keyText(page);
    }
}

class SmallKeyList : public testing::Test {
protected:
    void SetUp() override {
        for (const Row &row :
             {Row{{1, 1}, "\1\1"}, Row{{1, 1}, "\1\2"}, Row{{1, 2}, "\1\3"}, Row{{2, 1}, "\1\4"}})
            store(file.slot, row);
        ASSERT_TRUE(KeyListOpenFirst(file.slot, at::Sorted, list, item));
    }
    SlotTestFile file;
    KeyList list;
    Bytes item;
    int level = 0;
};

TEST_F(SmallKeyList, StepsStayBelowTheirTopLevel) {
    int items = 1;
    while (KeyListNext(list, 1, level, item))
        ++items;
    EXPECT_EQ(items, 3); // the group of the first value
    EXPECT_EQ(item, "\1\3");
    EXPECT_FALSE(KeyListNext(list, 2, level, item));
    EXPECT_TRUE(KeyListNext(list, 0, level, item)); // a refused step moved nothing
    EXPECT_EQ(item, "\1\4");
}

TEST_F(SmallKeyList, GroupsBeginAtTheirFirstItem) {
    ASSERT_TRUE(KeyListScanEqual(list, item, "\1\3"));
    const std::pair<int, Bytes> groups[] = {{2, "\1\3"}, {1, "\1\1"}, {0, "\1\1"}};
    for (const auto &[groupLevel, first] : groups) {
        KeyList group;
        Bytes position, start;
        ASSERT_TRUE(KeyListMoveTo(list, group, groupLevel, position, start));
        EXPECT_EQ(start, first) << groupLevel;
        EXPECT_EQ(group.level, 2);
    }
}

TEST_F(SmallKeyList, DeletingMovesToANeighbour) {
    int32_t count = 4;
    const std::pair<Bytes, int> expected[] = {{"\1\2", 4}, {"\1\3", 4}, {"\1\4", 4}};
    for (const auto &[next, left] : expected) {
        EXPECT_TRUE(KeyListDeleteCurrent(list, item, count));
        EXPECT_EQ(item, next);
        EXPECT_EQ(count, left);
    }
    store(file.slot, {{1, 1}, "\1\1"});
    EXPECT_TRUE(KeyListDeleteCurrent(list, item, count)); // the last one: back to the one before
    EXPECT_EQ(item, "\1\1");
    EXPECT_EQ(count, 3);
    EXPECT_FALSE(KeyListDeleteCurrent(list, item, count));
    EXPECT_EQ(item, Key({0}));
    EXPECT_EQ(count, 2);
}

TEST_F(SmallKeyList, PlacesAreSavedAndFoundAgain) {
    ASSERT_TRUE(KeyListScanEqual(list, item, "\1\3"));
    const KeyListState state = GetKeyListState(list);
    KeyList again;
    ASSERT_TRUE(KeyListRestore(file.slot, at::Sorted, again, state, item));
    EXPECT_TRUE(KeyListNext(again, 0, level, item));
    EXPECT_EQ(item, "\1\4");
    EXPECT_EQ(level, 1);

    ASSERT_TRUE(KeyListPutItem(file.slot, at::Sorted, state, "\1\7"));
    int32_t count = 10;
    ASSERT_TRUE(KeyListRestore(file.slot, at::Sorted, again, state, "\1\3"));
    EXPECT_TRUE(KeyListAppend(again, "\1\x8", count));
    EXPECT_EQ(count, 12); // passed [7], then itself
}

TEST_F(SmallKeyList, GoingBackToARemovedItemLeavesTheListWhole) {
    store(file.slot, {{1, 3}, "\1\5"});
    ASSERT_TRUE(KeyListScanEqual(list, item, "\1\3"));
    const KeyListState state = GetKeyListState(list);
    int32_t count = 5;
    ASSERT_TRUE(KeyListDeleteCurrent(list, item, count));
    ASSERT_TRUE(KeyListRestore(file.slot, at::Sorted, list, state, "\1\3"));
    std::vector<Row> rows{{{1, 1}, "\1\1"}, {{1, 1}, "\1\2"}, {{1, 3}, "\1\5"}, {{2, 1}, "\1\4"}};
    compare(file.slot, rows);
    EXPECT_TRUE(KeyListNext(list, 0, level, item));
    EXPECT_EQ(item, "\1\5");
    ASSERT_TRUE(KeyListRestore(file.slot, at::Sorted, list, state, "\1\3"));
    EXPECT_TRUE(KeyListAppend(list, "\1\3", count));
    rows.insert(rows.begin() + 2, {{1, 2}, "\1\3"});
    compare(file.slot, rows);
}

TEST_F(SmallKeyList, DamagedTreesEndTheWalk) {
    int reports = 0;
    databaseServices().reportFileFailure = [&](const std::string &, int16_t) { ++reports; };
    // An entry whose page leads back to itself, and one whose page is missing.
    for (const Bytes &page : {Bytes("\1\1"), Bytes("\1\x63")}) {
        DBPut(file.slot, at::Sorted + Key({1, 1}), page);
        EXPECT_FALSE(KeyListOpenFirst(file.slot, at::Sorted, list, item));
        EXPECT_GT(reports, 0);
        reports = 0;
    }
    databaseServices() = {};
}

} // namespace
