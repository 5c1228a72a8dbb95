#include "runtime/exchange/characters.h"

#include <gtest/gtest.h>

namespace exchange {
namespace {

TEST(Characters, ComeBackFromEverySet) {
    const Text text = toText(u"Città, perché?") + "\r\v\t\n" + toText(u"è così");
    const char *written[] = {"Citt\xE0", "Citt\x85", "Citt\x88", "Citt\x85", "Città"};
    for (int set = WindowsSet; set <= Utf8Set; ++set) {
        const std::string bytes = toSet(text, CharacterSet(set));
        EXPECT_TRUE(bytes.starts_with(written[set])) << set;
        EXPECT_EQ(fromSet(bytes, CharacterSet(set)), text) << set;
    }
}

TEST(Characters, TellUtf8FromOtherSets) {
    const std::pair<std::string_view, bool> cases[] = {
        {"Citta", false},
        {"Città", true},
        {"Citt\xE0", false},
        {"Citt\xE0 di", false},
        {"\xE2\x82\xAC 5", true},
        {"\xC0\x80", false},
        {"\xED\xA0\x80", false},
        {"citt\xC3\xA0 \xE2\x82", true}, // cut within a character
        {"Caffè, perch\xC3, città", true},
        {"Caff\xE8 è \xE0 me", false},
    };
    for (const auto &[bytes, is] : cases)
        EXPECT_EQ(isUtf8Text(bytes), is) << bytes;
}

} // namespace
} // namespace exchange
