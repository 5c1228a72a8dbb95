#include "platform/toolbox/texts.h"

#include <gtest/gtest.h>

#include <set>

using namespace toolbox;

namespace {

Text operator""_t(const char *utf8, size_t length) {
    return toText(QString::fromUtf8(utf8, qsizetype(length)));
}

TEST(Texts, EveryCharacterKeepsItsPlaceOnTheScreenAndBack) {
    Text all;
    for (int code = 0; code < 256; ++code)
        all += char(code);
    const QString shown = toQString(all);
    ASSERT_EQ(shown.size(), 256);
    EXPECT_EQ(shown[uint8_t(NotEqualSign)], QChar(0x2260));
    EXPECT_EQ(shown[uint8_t(HardBlank)], QChar(0xA0));
    EXPECT_EQ(shown[uint8_t(Ellipsis)], QChar(0x2026));
    Text back = toText(shown);
    EXPECT_EQ(back['\n'], '\r'); // the one difference: all line ends become CR
    back['\n'] = '\n';
    EXPECT_EQ(back, all);
}

TEST(Texts, CharactersOutsideTheSetGetTheirNearestForm) {
    const std::pair<const char *, const char *> cases[] = {
        {"10 × 15 cm²", "10 x 15 cm2"},
        {"½ kg", "1/2 kg"},
        {"Dvořák", "Dvorák"},
        {"e\u0300", "è"},
        {"a\r\nb\nc", "a\rb\rc"},
        {"😀!", "?!"},
        {"日本", "??"},
        {"com\u00ADpu\u200Bter", "computer"},
        {"x\u0302", "x"},
    };
    for (const auto &[typed, kept] : cases)
        EXPECT_EQ(toText(QString::fromUtf8(typed)), toText(QString::fromUtf8(kept))) << typed;
    EXPECT_EQ("€"_t, "\xDB");
}

TEST(Texts, OtherCharacterSets) {
    const Text text = "Città è già €5"_t;
    EXPECT_EQ(MapText(text, ToWindows), "Citt\xE0 \xE8 gi\xE0 \x80"
                                        "5");
    EXPECT_EQ(MapText("\x85 \x8A", FromDos), "à è"_t);
    EXPECT_EQ(MapText("Dell’Orto – “Due”"_t, ToDos), "Dell'Orto - \"Due\"");
    for (int outwards : {0, 2, 4}) {
        const Text italian = "àèéìòùÀÈÉÌÒÙ«»°"_t;
        EXPECT_EQ(MapText(MapText(italian, TextMapping(outwards)), TextMapping(outwards + 1)), italian);
    }
}

TEST(Texts, LetterCase) {
    EXPECT_EQ(VIUChangeCase("perché l'ARTE di ÿ ß"_t, UpperCase), "PERCHÉ L'ARTE DI Ÿ ß"_t);
    EXPECT_EQ(VIUChangeCase("PERCHÉ L'ARTE"_t, LowerCase), "perché l'arte"_t);
    EXPECT_EQ(VIUChangeCase("gabriele D'ANNUNZIO, 2a edizione"_t, TitleCase),
              "Gabriele D'Annunzio, 2a Edizione"_t);
}

TEST(Texts, OrderForPeople) {
    const Text ordered[] = {"",       " a",     "-",        "1",      "10",   "2", "a",   "A",
                            "à"_t,    "ab",     "abc",      "Æ"_t,    "àf"_t, "e", "è"_t, "È"_t,
                            "perche", "Perche", "perché"_t, "perchi", "z",    "zz"};
    for (size_t i = 0; i + 1 < std::size(ordered); ++i) {
        EXPECT_LT(IUMagString(ordered[i], ordered[i + 1]), 0) << i;
        EXPECT_GT(IUMagString(ordered[i + 1], ordered[i]), 0) << i;
    }
    EXPECT_EQ(IUMagIDString("CITTÀ"_t, "città"_t), 0);
    EXPECT_NE(IUMagIDString("e", "è"_t), 0);
    EXPECT_EQ(IUMagIDString("D’AMICO"_t, "d'amico"), 0);
    EXPECT_FALSE(EqualString("D’Amico"_t, "D'Amico")) << "a file's name has the one or the other";
    // Characters never share a place, or an index would mix up their values; but for the three apostrophes.
    std::set<Text> keys;
    for (int code = 0; code < 256; ++code)
        keys.insert(CollationKey(Text(1, char(code))));
    EXPECT_EQ(keys.size(), 254u);
}

TEST(Texts, NamesAreComparedWithoutCaseAndSpareBlanks) {
    EXPECT_EQ(NormalizeNameKey("  Nome   campo "), " NOME CAMPO");
    EXPECT_EQ(NormalizeNameKey("Città   "_t), "CITTÀ"_t);
    EXPECT_EQ(NormalizeNameKey("   "), "");
}

TEST(Texts, Words) {
    const Text text = "  l'arte: 1.234,56 lire.";
    std::vector<Text> words;
    for (size_t at = 0;;) {
        const auto [start, end] = VIUFindWordEx(text, at);
        if (start == end) break;
        words.push_back(text.substr(start, end - start));
        at = end;
    }
    EXPECT_EQ(words, (std::vector<Text>{"l", "arte", "1.234,56", "lire"}));
    EXPECT_EQ(VIUFindWordEx(text, 6), std::pair(size_t(4), size_t(8))); // from within a word
}

TEST(Texts, Lines) {
    EXPECT_EQ(CountTextLines(""), 0u);
    EXPECT_EQ(CountTextLines("a\rb"), 2u);
    EXPECT_EQ(CountTextLines("a\rb\r"), 2u);
    Text text = "uno\rDue\rtre";
    const FoundLine found = FindLine("due", text, true);
    EXPECT_EQ(found.start, 4u);
    EXPECT_EQ(found.number, 2);
    EXPECT_EQ(text, "uno\rtre");
    EXPECT_EQ(FindLine("tre", text, true).start, 4u);
    EXPECT_EQ(text, "uno\r");
    EXPECT_EQ(FindLine("un", text).start, Text::npos);
    text = "De Luca \rl’arte"_t;
    EXPECT_EQ(FindLine("de luca", text).number, 1);
    EXPECT_EQ(FindLine("L'arte ", text).number, 2);
}

TEST(Texts, LinesForwardAndBack) {
    const Text text = "aa\rbb\rcc";
    size_t at = 0;
    Text line;
    const struct {
        int n;
        bool found;
        const char *line;
        size_t position;
    } steps[] = {
        {2, true, "bb", 6}, {1, true, "cc", 9},  {1, false, "", EndOfLines}, {0, true, "cc", 9},
        {0, true, "cc", 9}, {-1, true, "bb", 6}, {-1, true, "aa", 3},        {-1, false, "aa", 3},
    };
    for (const auto &step : steps) {
        EXPECT_EQ(GetTextLine(text, step.n, at, line), step.found);
        EXPECT_EQ(line, step.line);
        EXPECT_EQ(at, step.position);
    }
    at = EndOfLines;
    EXPECT_TRUE(GetTextLine("a\r", 0, at, line)); // the empty line behind the last CR
    EXPECT_EQ(line, "");
    at = 0;
    EXPECT_FALSE(GetTextLine("", 1, at, line));
}

TEST(Texts, SmallOperations) {
    Text text = "xyaxy";
    ReplaceAll(text, "xy", "xyxy"); // never replaces in what it put there
    EXPECT_EQ(text, "xyxyaxyxy");
    EXPECT_EQ(PStrTruncateEllipsis("abcdefgh", 6), "abc...");
    EXPECT_EQ(PStrTruncateEllipsis("abcdef", 6), "abcdef");

    const Text bytes("\x00\xFF", 2);
    const Text pairs = BytesToLetterPairs(bytes);
    EXPECT_EQ(pairs, "\1AAPP");
    Text back = "old";
    EXPECT_FALSE(LetterPairsToBytes(pairs, back, 1));
    EXPECT_FALSE(LetterPairsToBytes("\1AAP", back, 9));
    EXPECT_FALSE(LetterPairsToBytes("AAAPP", back, 9));
    EXPECT_EQ(back, "old");
    EXPECT_TRUE(LetterPairsToBytes(pairs, back, 2));
    EXPECT_EQ(back, bytes);
}

} // namespace
