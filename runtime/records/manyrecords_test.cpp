// What goes through many records at once, between other changes, leaves values and indexes that are the same as if
// all were worked out from nothing.
#include "runtime/records/finding.h"
#include "runtime/records/indexmaker.h"
#include "runtime/records/test_solution.h"

#include <gtest/gtest.h>

#include <random>

using namespace records;

namespace {

using Index = std::map<Bytes, std::map<Bytes, uint8_t>>; // kinds, by entry and record

Index storedIndex(Document &document, const Bytes &field) {
    Index index;
    DBWalk(indexOf(document, field), {}, [&](std::string_view key, std::string_view datum) {
        for (PostingReader reader(datum); reader.next();)
            index[Bytes(engine::firstElement(key).substr(1))][reader.record()] = reader.kind();
        return true;
    });
    return index;
}

Index wantedIndex(Document &document, const Bytes &field) {
    Index index;
    const FieldInfo &info = *stateOf(document).definitions().field(field);
    FileSlot slot = document.read();
    for (const Bytes &record : recordsByKey(document))
        for (const IndexEntry &entry : entriesOf(storedValues(document, slot, record, field, info), DataType(info.definition.dataType)))
            index[entry.text][record] = entry.kind;
    return index;
}

struct People : Solution {
    Answers answers;
    std::mt19937 random{11};
    CatalogKey name = data("Nome"), amount = data("Importo", NumberType), many = data("Voci", TextType, 0, 3);

    int any(int below) { return int(random() % unsigned(below)); }
    Text word() {
        static const char *const words[] = {"Rossi", "rossi", "De Luca", "Perché", "", "x\ry z"};
        return words[any(6)];
    }
    void add(int count) {
        Action action;
        for (int at = 0; at < count; ++at)
            record({{name, word()}, {amount, std::to_string(any(9))}, {many, word()}});
        must(action.commit());
    }
    void changeOne() {
        Action action;
        const std::vector<Bytes> all = recordsOf(*document, AllRecords);
        RecordCursor cursor(*document, AllRecords);
        cursor.place(all[size_t(any(int(all.size())))]);
        const int what = any(6);
        if (what == 0) {
            must(deleteRecord(cursor));
        } else if (what == 1) {
            must(duplicateRecord(cursor));
            must(endEdit(cursor));
        } else {
            must(setValue(cursor, what == 2 ? amount : what == 3 ? many : name, value(what == 2 ? "5" : word())));
        }
        if (any(4)) must(action.commit()); // else it is taken back
    }
};

TEST(IndexMaker, FollowsWhatChangesMeanwhile) {
    People file;
    file.add(300);
    for (int round = 0; round < 12; ++round) {
        const CatalogKey &field = round % 3 == 0 ? file.amount : round % 3 == 1 ? file.many : file.name;
        const auto maker = std::make_shared<IndexMaker>(*file, field.field);
        stateOf(*file).making = maker;
        while (!maker->isDone()) {
            must(maker->goOn(size_t(1 + file.any(60))));
            for (int changes = file.any(4); changes > 0 && !maker->isDone(); --changes) file.changeOne();
        }
        stateOf(*file).making.reset();
        ASSERT_TRUE(isIndexed(*file, field.field));
        ASSERT_TRUE(storedIndex(*file, field.field) == wantedIndex(*file, field.field)) << round;
        Action action;
        must(dropIndexes(*file));
        must(action.commit());
    }
}

TEST(ManyRecords, AreFoundWithoutWaitingForAnIndex) {
    People file;
    file.add(60);
    manyRecords = 10;
    const auto find = [&] { return must(findRecords(*file, {{{{file.name, "ros"}}}})); };
    const std::vector<Bytes> read = find();
    EXPECT_FALSE(isIndexed(*file, file.name.field));
    while (makeWishedIndexes(1000)) {
    }
    EXPECT_TRUE(isIndexed(*file, file.name.field));
    EXPECT_EQ(find(), read);
    manyRecords = 20'000;
}

} // namespace
