#include "platform/engine/engine.h"
#include "platform/engine/test_folder.h"

#include <gtest/gtest.h>

#include <random>

using namespace engine;

namespace {

Bytes whole(const Cursor &file) {
    Bytes all, part, place;
    do {
        EXPECT_EQ(readOn(file, place, 1000, part), kOk);
        all += part;
    } while (!place.empty());
    return all;
}

struct Writer {
    Cursor file;
    std::mt19937 random{7};

    int some(int most) { return int(random() % uint32_t(most)); }
    Bytes key() {
        Bytes key = codes({some(4)});
        while (some(3))
            key += codes({some(4)});
        return key;
    }
    void write() {
        Cursor below;
        switch (some(8)) {
        case 0:
            file.remove(key());
            break;
        case 1:
            file.make(key(), below);
            break;
        case 2:
            file.putLarge(key(), Bytes(size_t(some(3000)), 'x'));
            break;
        case 3:
            copy(file, key(), file, key(), some(2));
            break;
        case 4: {
            Transaction transaction(file);
            for (int i = some(4); i > 0; --i)
                write();
            if (some(2)) transaction.commit();
            break;
        }
        default:
            file.put(key(), Bytes(size_t(some(20)), 'a'));
        }
    }
};

TEST(Changes, MakeAnotherFileAlikeWhileItIsCopiedAndAfterwards) {
    TestFolder folder;
    Writer writer;
    Cursor other;
    ASSERT_EQ(create(folder / "a", "", writer.file), kOk);
    ASSERT_EQ(createTemporary(folder / "", other), kOk);
    for (int i = 0; i < 500; ++i)
        writer.write();
    keepChanges(writer.file, true);
    Bytes place, part;
    do {
        ASSERT_EQ(readOn(writer.file, place, 500, part), kOk);
        ASSERT_EQ(makeChanges(other, part), kOk);
        writer.write();
        ASSERT_EQ(makeChanges(other, takeChanges(writer.file)), kOk);
    } while (!place.empty());
    for (int i = 0; i < 2000; ++i) {
        writer.write();
        if (i % 3) continue;
        ASSERT_EQ(makeChanges(other, takeChanges(writer.file)), kOk) << lastMessage();
    }
    ASSERT_EQ(makeChanges(other, takeChanges(writer.file)), kOk);
    EXPECT_GT(whole(other).size(), 100u);
    EXPECT_EQ(whole(other), whole(writer.file));
    EXPECT_EQ(verify(other), kOk) << lastMessage();
}

TEST(Changes, DamagedOnesAreRefusedAndLeaveTheFileAsItWas) {
    TestFolder folder;
    Writer writer;
    Cursor other;
    ASSERT_EQ(create(folder / "a", "", writer.file), kOk);
    ASSERT_EQ(createTemporary(folder / "", other), kOk);
    other.put(codes({3}), "here");
    keepChanges(writer.file, true);
    writer.file.put(codes({1, 2}), "datum");
    writer.file.remove(codes({1}));
    const Bytes changes = takeChanges(writer.file);
    for (size_t cut = 1; cut < changes.size(); ++cut) {
        const Bytes before = whole(other);
        if (!makeChanges(other, changes.substr(0, cut))) continue;
        EXPECT_EQ(whole(other), before);
    }
    for (size_t at = 0; at < changes.size(); ++at)
        for (int bit : {0, 3, 7}) {
            Bytes damaged = changes;
            damaged[at] = char(damaged[at] ^ 1 << bit);
            makeChanges(other, damaged);
        }
    EXPECT_EQ(verify(other), kOk);
}

TEST(Changes, AreChosenByKeyAndDatum) {
    TestFolder folder;
    Cursor file;
    ASSERT_EQ(create(folder / "a", "", file), kOk);
    keepChanges(file, true);
    file.put(codes({1, 0}), "one");
    file.put(codes({2}), "two");
    file.remove(codes({1}));
    Bytes chosen;
    std::vector<Bytes> keys;
    EXPECT_EQ(chooseChanges(
                  takeChanges(file),
                  [&](const OneChange &change) {
                      keys.push_back(change.key + (change.removes ? Bytes("-") : Bytes(change.datum)));
                      return change.removes;
                  },
                  &chosen),
              kOk);
    EXPECT_EQ(keys, (std::vector<Bytes>{codes({1, 0}) + "one", codes({2}) + "two", codes({1}) + "-"}));
    file.put(codes({1}), "again");
    EXPECT_EQ(makeChanges(file, chosen), kOk);
    EXPECT_FALSE(file.exists(codes({1})));
    EXPECT_TRUE(file.exists(codes({2})));
}

} // namespace
