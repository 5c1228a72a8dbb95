#include "runtime/documents/keys.h"

#include "runtime/documents/slots.h"

#include <gtest/gtest.h>

using namespace documents;

namespace {

TEST(Keys, NumbersShareTheElementOfTheSerialKey) {
    const std::pair<int, Bytes> numbers[] = {
        {1, ""}, {2, "\2"}, {127, "\x7F"}, {128, Bytes("\x80\0", 2)}, {300, "\x80\xAC"}, {32767, "\xFF\x7F"}};
    // The longest serial keys of each length, as the counter gives them.
    for (const Bytes &serial : {Bytes("\1\7"), Bytes("\2\x81\2"), Bytes("\3\xC0\0\1", 4),
                                Bytes("\x8\xFE"
                                      "1234567")}) {
        EXPECT_TRUE(IsValidKey(serial));
        for (const auto &[number, bytes] : numbers) {
            Bytes key = serial;
            EncodeKeyNumber(key, number);
            EXPECT_EQ(key.substr(1), serial.substr(1) + bytes);
            EXPECT_EQ(size_t(uint8_t(key[0])), key.size() - 1);
            EXPECT_EQ(IsValidKey(key), number == 1);
            EXPECT_EQ(DecodeKeyNumber(key), number);
            EXPECT_EQ(key, serial);
        }
    }
}

TEST(Keys, SerialKeysOfTheCounterAreValidAndInOrder) {
    Bytes key, before;
    for (int i = 0; i < 40000; ++i) {
        ASSERT_TRUE(DBIncSerialNumber(key));
        ASSERT_TRUE(IsValidKey(key));
        ASSERT_TRUE(KeyGreaterIgnoringLengthByte(key, before));
        before = key;
    }
    for (const Bytes &broken :
         {Bytes(), Bytes("\2\5\5"), Bytes("\1\2\1\x8"), Bytes("\1\x80"), Bytes("\2\xFF\1"), Bytes("\7")})
        EXPECT_FALSE(IsValidKey(broken));
}

TEST(Keys, FieldsThroughRelationships) {
    const CatalogKey related{"\1\5", "\1\7", 3};
    const Bytes key = MakeCatalogKey(related);
    EXPECT_EQ(key, Bytes("\6\0\1\5\1\7\3", 7));
    EXPECT_EQ(SplitCatalogKey(key), related);
    for (const CatalogKey &parts :
         {CatalogKey{"", "\1\7", 1}, CatalogKey{"", "\2\x81\2", 500}, CatalogKey{"\2\x81\2", "\2\x81\3", 1}})
        EXPECT_EQ(SplitCatalogKey(MakeCatalogKey(parts)), parts);
    EXPECT_EQ(SplitCatalogKey(Key({0})).field, Key({0})); // the key of no field
    SplitCatalogKey(Bytes("\5\0\xFF\1", 4));              // damaged: any answer
}

TEST(Keys, Numbers) {
    EXPECT_EQ(MakeLongKey(1000), Bytes("\4\0\0\3\xE8", 5));
    EXPECT_EQ(NumberKeyToReal(MakeLongKey(1000)), 1000);
    EXPECT_EQ(NumberKeyToReal(Bytes("\6\xFF\xFF\xFF\xFF\xFF\xFF")), 281474976710655.0);
    EXPECT_EQ(IdTripleKey(1, 2, 0x304), Bytes("\6\0\1\0\2\3\4", 7));
}

} // namespace
