#include "runtime/documents/items.h"

#include "runtime/documents/test_document.h"

#include <gtest/gtest.h>

namespace documents {
namespace {

constexpr auto Contents = ItemStore::ContainerValues, Graphics = ItemStore::LayoutGraphics;

struct Items : testing::Test {
    // Runs what writes in an action of its own.
    template <class Write> auto in(Write write) {
        Action action;
        auto answer = write();
        EXPECT_FALSE(action.commit());
        return answer;
    }
    Bytes add(ItemStore store, const Item &item) {
        return in([&] { return addItem(*file, store, item).valueOr({}); });
    }
    int count() { return int(itemKeys(*file, Contents).size()); }

    TestDocument file;
    const Item picture{{"PICT", Bytes(3000, 'p')}, {"PATH", "foto.png"}};
};

TEST_F(Items, AreSharedAndGoWithTheirLastReference) {
    const Bytes key = add(Contents, picture);
    EXPECT_EQ(add(Contents, picture), key);
    EXPECT_EQ(add(Graphics, picture), key);
    EXPECT_EQ(*readItem(*file, Contents, key), picture);

    // Equal sums of their bytes do not make two items equal.
    const Bytes ab = add(Contents, {{"snd ", "ab"}}), ba = add(Contents, {{"snd ", "ba"}});
    EXPECT_NE(ab, ba);
    in([&] { return releaseItem(*file, Contents, ab); });
    EXPECT_EQ(add(Contents, {{"snd ", "ba"}}), ba);
    EXPECT_EQ(count(), 2);

    for (ItemStore store : {Contents, Graphics, Contents}) {
        EXPECT_EQ(*readItemPart(*file, Contents, key, "PATH"), "foto.png");
        in([&] { return releaseItem(*file, store, key); });
    }
    EXPECT_FALSE(readItem(*file, Contents, key));
    EXPECT_NE(add(Contents, picture), key);

    const Item embedded{{"EMBO", "an object"}};
    EXPECT_NE(add(Contents, embedded), add(Contents, embedded));
}

TEST_F(Items, KeepTheirReferencesWhenReplaced) {
    const Bytes key = add(Contents, picture);
    add(Contents, picture);
    in([&] { return replaceItem(*file, Contents, key, {{"PICT", "smaller"}}); });
    EXPECT_EQ(readItem(*file, Contents, key)->size(), 1u);
    EXPECT_FALSE(readItemPart(*file, Contents, key, "PATH"));
    EXPECT_NE(add(Contents, picture), key);
    in([&] { return releaseItem(*file, Contents, key); });
    EXPECT_TRUE(readItem(*file, Contents, key));
}

TEST_F(Items, AreAsBeforeWhenTheActionIsTakenBack) {
    const Bytes key = add(Contents, picture);
    {
        Action action;
        releaseItem(*file, Contents, key);
        addItem(*file, Contents, {{"PICT", "new"}});
    }
    EXPECT_EQ(count(), 1);
    EXPECT_EQ(add(Contents, picture), key);
}

TEST_F(Items, HaveNamesAndAnOrder) {
    constexpr auto lists = ItemStore::ValueLists;
    std::vector<Bytes> keys;
    for (const char *name : {"Stati", "Paesi", "Taglie"}) {
        keys.push_back(add(lists, {{"VDEF", "same"}}));
        in([&] { return nameItem(*file, lists, keys.back(), name); });
    }
    EXPECT_EQ(itemsInOrder(*file, lists), keys);
    EXPECT_EQ(itemByName(*file, lists, "PAESI "), keys[1]);
    in([&] { return nameItem(*file, lists, keys[1], "Nazioni"); });
    EXPECT_EQ(itemByName(*file, lists, "Paesi"), "");
    EXPECT_EQ(itemsInOrder(*file, lists), keys);
    in([&] { return deleteNamedItem(*file, lists, keys[0]); });
    EXPECT_EQ(itemsInOrder(*file, lists), (std::vector<Bytes>{keys[1], keys[2]}));
    EXPECT_EQ(itemName(*file, lists, keys[0]), "");
}

} // namespace
} // namespace documents
