#include "platform/toolbox/bytes.h"

#include <gtest/gtest.h>

using namespace toolbox;

namespace {

TEST(Bytes, MostSignificantByteFirst) {
    ByteWriter out;
    out.u8(1).u16(0x0203).u32(0xFFFFFFFE).real(1.5).pstr("ab").pstr("cdef", 4);
    EXPECT_EQ(out.bytes(), Bytes("\1\2\3\xFF\xFF\xFF\xFE\x3F\xF8\0\0\0\0\0\0\2ab\3cde", 22));

    ByteReader in(out.bytes());
    EXPECT_EQ(in.u8(), 1);
    EXPECT_EQ(in.u16(), 0x0203);
    EXPECT_EQ(in.i32(), -2);
    EXPECT_EQ(in.real(), 1.5);
    EXPECT_EQ(in.pstr(), "ab");
    EXPECT_EQ(in.pstr(4), "cde");
    EXPECT_TRUE(in.ok() && in.atEnd());
}

TEST(Bytes, AReaderStaysInItsRecord) {
    ByteReader number("\1");
    EXPECT_EQ(number.u16(), 0);
    EXPECT_FALSE(number.ok());

    ByteReader text("\5abc");
    EXPECT_EQ(text.pstr(), "");
    EXPECT_FALSE(text.ok());

    ByteReader field("\3abcd"); // longer than its field, though not than the record
    EXPECT_EQ(field.pstr(3), "");
    EXPECT_FALSE(field.ok());

    ByteReader seek("ab");
    seek.seek(3);
    EXPECT_FALSE(seek.ok());
    EXPECT_EQ(seek.u8(), 0);
}

} // namespace
