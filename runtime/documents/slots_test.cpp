#include "runtime/documents/slots.h"

#include "runtime/documents/keys.h"
#include "runtime/documents/schema.h"
#include "runtime/documents/slots_test_file.h"

#include <gtest/gtest.h>

#include <csignal>
#include <fstream>
#include <sys/resource.h>

using namespace documents;

namespace {

TEST(Slots, DataOfEverySize) {
    SlotTestFile file;
    FileSlot &slot = file.slot;
    ASSERT_TRUE(slot.isOpen());
    Text text;
    Datum datum;
    Bytes data;

    EXPECT_TRUE(DBPut(slot, Key({2, 4}), "ab"));
    EXPECT_TRUE(DBGet(slot, Key({2, 4}), text));
    EXPECT_EQ(text, "ab");
    EXPECT_TRUE(DBGetNumber(slot, Key({2, 4}), data, 4));
    EXPECT_EQ(data, Bytes("ab\0\0", 4));
    EXPECT_FALSE(DBGetNumber(slot, Key({2, 4}), data, 1));

    EXPECT_TRUE(DBPut(slot, Key({3}), Text(300, 'x')));
    EXPECT_EQ(DBGet(slot, Key({3}), text).error(), engine::kTooLong);
    EXPECT_FALSE(DBGet(slot, Key({9}), text).failed());
    EXPECT_TRUE(DBGetAt(slot, Key({3}), datum));
    EXPECT_EQ(datum.bytes.size(), 300u);
    EXPECT_TRUE(DBPut(slot, Key({3, 1}), Text(300, 'y')));
    EXPECT_TRUE(DBPut(slot, Key({3, 2}), "behind it"));
    FileSlot walk;
    ASSERT_TRUE(DBFindPtr(slot, Key({3}), walk));
    EXPECT_TRUE(DBNext(walk, data, text));
    EXPECT_EQ(text, Text(300, 'y'));
    EXPECT_TRUE(DBNext(walk, data, text));
    EXPECT_FALSE(DBNext(walk, data, text).failed()) << "the end";
    FileSlot closed;
    EXPECT_TRUE(DBNext(closed, data, text).failed());

    EXPECT_TRUE(DBPut(slot, Key({4}), Text(988, 'x')));
    EXPECT_FALSE(DBPut(slot, Key({5}), Text(989, 'x')));
    EXPECT_FALSE(DBKeyExists(slot, Key({5})));

    const Text large(100000, 'y');
    EXPECT_TRUE(DBBigPut(slot, Key({5}), large));
    EXPECT_TRUE(DBBigGet(slot, Key({5}), data));
    EXPECT_EQ(data, large);
    EXPECT_TRUE(DBGetAt(slot, Key({5}), datum));
    EXPECT_TRUE(datum.large);
}

TEST(Slots, WalksSkipTheSerialCounterAndLookBothWays) {
    SlotTestFile file;
    FileSlot records;
    ASSERT_TRUE(DBPutPtr(file.slot, at::Records, records));
    Bytes key, last;
    for (int i = 0; i < 3; ++i) {
        ASSERT_TRUE(DBNewSerialKey(records, last));
        ASSERT_TRUE(DBPut(records, last, std::to_string(i)));
    }
    Text text, all;
    DBSeekFirst(records);
    while (DBNext(records, key, text))
        all += text;
    DBKeyExists(records, at::EndKey);
    while (DBPrev(records, key, text) && key != at::LastKey)
        all += text;
    EXPECT_EQ(all, "012210");

    // A counter written as bare bytes goes on as a key.
    DBPut(records, at::LastKey, "\x20");
    EXPECT_TRUE(DBNewSerialKey(records, key));
    EXPECT_EQ(key, "\1\x21");
}

TEST(Slots, CopiesMirrorTheirSource) {
    SlotTestFile file;
    FileSlot other, list;
    ASSERT_TRUE(DBCreateFile(other, file.path("other.tbp"), "1.0"));
    DBPut(file.slot, Key({5, 1}), "new");
    DBPut(other, Key({5, 1}), "old");
    DBPut(other, Key({5, 2}), "gone in the source");
    EXPECT_TRUE(DBCopyRange(file.slot, other, Key({5})));
    Text text;
    EXPECT_TRUE(DBGet(other, Key({5, 1}), text));
    EXPECT_EQ(text, "new");
    EXPECT_FALSE(DBKeyExists(other, Key({5, 2})));
    DBDelete(file.slot, Key({5}));
    EXPECT_TRUE(DBCopyRange(file.slot, other, Key({5})));
    EXPECT_FALSE(DBKeyExists(other, Key({5})));

    DBPut(file.slot, Key({7, 3}), "data");
    EXPECT_TRUE(DBCopySubtree(file.slot, other, Key({7}), Key({8})));
    EXPECT_TRUE(DBGet(other, Key({8, 3}), text));
    EXPECT_EQ(text, "");
    // Onto itself: the list must survive.
    EXPECT_TRUE(DBCopySubtree(file.slot, file.slot, Key({7}), Key({7})));
    EXPECT_TRUE(DBGet(file.slot, Key({7, 3}), text));
    EXPECT_EQ(text, "data");
}

TEST(Slots, WhatCannotBeReadIsNotTakenForAbsent) {
    SlotTestFile file;
    for (int i = 0; i < 2000; ++i)
        DBPut(file.slot, Key({5, i / 250 + 1, i % 250 + 1}), Text(100, 'x'));
    DBCloseFile(file.slot);
    // What stays is the head, the schema and the top of the tree.
    std::fstream damage(file.path(), std::ios::in | std::ios::out | std::ios::binary);
    damage.seekp(4 * 4096) << std::string(40 * 4096, '\0');
    damage.close();

    FileSlot other;
    ASSERT_TRUE(DBOpenFile(file.slot, file.path(), false));
    ASSERT_TRUE(DBCreateFile(other, file.path("other.tbp"), "1.0"));
    DBPut(other, Key({5, 1}), "kept");
    Text text;
    EXPECT_EQ(DBGet(file.slot, Key({5, 3, 1}), text).error(), engine::kDamaged);
    EXPECT_EQ(DBCopyRange(file.slot, other, Key({5})).error(), engine::kDamaged);
    EXPECT_FALSE(DBCopySubtree(file.slot, other, Key({5}), Key({5})));
    EXPECT_TRUE(DBGet(other, Key({5, 1}), text));
    EXPECT_EQ(text, "kept");

    // Nor is what cannot be read replaced by something new.
    FileSlot records;
    Bytes key;
    EXPECT_FALSE(DBFindOrPutPtr(file.slot, Key({5, 1}), records));
    EXPECT_FALSE(DBNewSerialKey(file.slot, key));
}

TEST(Slots, AnUnfinishedTransactionLeavesNothing) {
    SlotTestFile file;
    DBPut(file.slot, Key({2}), "before");
    {
        DBTransaction transaction(file.slot);
        DBPut(file.slot, Key({2}), "after");
        DBPutKey(file.slot, Key({3}));
    }
    Text text;
    EXPECT_TRUE(DBGet(file.slot, Key({2}), text));
    EXPECT_EQ(text, "before");
    EXPECT_FALSE(DBKeyExists(file.slot, Key({3})));
}

TEST(Slots, FilesTellWhyTheyDoNotOpen) {
    SlotTestFile file;
    FileSlot second;
    EXPECT_FALSE(DBOpenFile(second, file.path(), false));
    EXPECT_EQ(EngineError(), engine::kOpenElsewhere);
    EXPECT_FALSE(DBOpenFile(second, file.path("none.tbp"), false));
    EXPECT_EQ(EngineError(), engine::kMissing);

    DBPut(file.slot, Key({2}), "kept");
    DBCloseFile(file.slot);
    ASSERT_TRUE(DBOpenFile(second, file.path(), true));
    EXPECT_TRUE(second.readOnly());
    EXPECT_FALSE(DBPut(second, Key({2}), "x"));
    EXPECT_EQ(EngineError(), engine::kWriteProtected);

    std::string told;
    int16_t why = 0;
    ASSERT_TRUE(DBOpenFile(second, file.path(), true));
    EXPECT_EQ(EngineError(), engine::kOk);
    EXPECT_FALSE(DBPut(second, Key({2}), "x"));
    databaseServices().reportFileFailure = [&](const std::string &path, int16_t error) {
        told = path;
        why = error;
    };
    FileSlot target;
    EXPECT_FALSE(DBFindPtr(second, Key({9}), target));
    EXPECT_EQ(told, "");
    EXPECT_FALSE(DBGetPtr(second, Key({9}), target));
    EXPECT_EQ(told, file.path());
    EXPECT_EQ(why, engine::kDamaged) << "not that of the call before";
    databaseServices() = {};
}

TEST(Slots, AFullDiskIsToldOnce) {
    SlotTestFile file;
    int told = 0;
    // The message waits for an answer, and idle work goes on meanwhile.
    databaseServices().reportFileFailure = [&](const std::string &, int16_t error) {
        EXPECT_EQ(error, engine::kDiskFull);
        if (++told < 5) DBFlushBuffers();
    };
    DBPut(file.slot, Key({5}), Text(900, 'x'));
    signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit full{4096, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    DBBigPut(file.slot, Key({6}), Text(100000, 'x'));
    EXPECT_FALSE(DBFlushBuffers());
    DBIdleFlush(); // nothing has waited long enough
    EXPECT_FALSE(DBFlushBuffers());
    EXPECT_EQ(told, 1);
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_TRUE(DBFlushBuffers());
    databaseServices() = {};
}

} // namespace
