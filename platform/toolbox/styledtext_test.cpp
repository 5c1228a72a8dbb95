#include "platform/toolbox/events.h"
#include "platform/toolbox/styledtext.h"

#include <gtest/gtest.h>

using namespace toolbox;

namespace {

constexpr uint8_t Backspace = 8, Clear = 0x1B, Left = 0x1C, Right = 0x1D, Up = 0x1E, Down = 0x1F,
                  Delete = 0x7F;
constexpr int Ends = CommandKey, Shift = ShiftKey, Words = OptionKey;

using Range = std::pair<int, int>;

class StyledTextTest : public testing::Test {
protected:
    StyledTextTest() { set("Il libro, l'autore\rsecondo paragrafo\r"); }

    void set(const Text &text, Expand expand = Expand::None, int rotation = 0) {
        set(StyledText{text, {}, {}}, expand, rotation);
    }
    void setAgain() { set(edit.QTECopyData(), Expand::None, 0); } // laid out from scratch
    void set(const StyledText &text, Expand expand, int rotation) {
        EditSetup setup;
        setup.view = {10, 20, 210, 80};
        setup.text = text;
        setup.active = true;
        setup.expand = expand;
        setup.rotation = rotation;
        edit.setPort(&canvas);
        edit.QTESetRecord(setup);
    }
    // Left edge of a character, measured through the selection.
    int leftOf(int position) {
        edit.QTESetSelect(position, position + 1);
        return edit.QTEGetSelectionRgn().boundingRect().left();
    }
    int rightOf(int position) {
        edit.QTESetSelect(position, position + 1);
        return edit.QTEGetSelectionRgn().boundingRect().right() + 1;
    }

    Canvas canvas{QSize(300, 200)};
    EditRecord edit{{0, 0, 10, 10}};
};

ParaStyle fullParaStyle() {
    ParaStyle style;
    style.reserved = 0x1234;
    style.leftIndent = toFixed(12.5);
    style.firstLine = toFixed(-4);
    style.rightIndent = 3;
    style.alignment = JustFull;
    QTESetSpacingInfo(toFixed(1.5), LineSpacing, UnitLines, style);
    QTESetSpacingInfo(toFixed(9), SpaceBefore, UnitInches, style);
    QTESetSpacingInfo(toFixed(7), SpaceAfter, UnitCentimetres, style);
    for (int i = 0; i < ParaStyle::MaxTabs; ++i)
        QTEAddTab({int16_t(i % 4), '.', ',', int16_t(i), toFixed(200 - 9 * i)}, style);
    return style;
}

TEST_F(StyledTextTest, ZoomedTextsKeepTheirPoints) {
    const auto imageOf = [&](int size, double zoom, Fixed indent) {
        Canvas drawn(QSize(300, 200));
        CharStyle style;
        style.text = {1, int16_t(size), Face::Plain};
        ParaStyle para;
        para.leftIndent = indent;
        EditSetup setup;
        setup.view = {0, 0, 200, 150};
        setup.text = {"uno due tre quattro cinque sei", {{0, style}}, {{0, para}}};
        setup.zoom = zoom;
        EditRecord record(setup.view);
        record.QTESetRecord(setup);
        record.QTEDraw(setup.view, true, drawn);
        EXPECT_EQ(record.QTECopyData(), setup.text);
        return drawn.image();
    };
    const QImage zoomed = imageOf(11, 1.5, toFixed(20));
    EXPECT_NE(zoomed, imageOf(11, 1, toFixed(20)));
    EXPECT_EQ(zoomed, imageOf(34, 0.5, toFixed(60))) << "17 units either way";
}

} // namespace

TEST(StyledTextFormats, StoredFormsComeBackByteForByte) {
    const Bytes style = QTESwapParaStyle(fullParaStyle());
    EXPECT_EQ(style.size(), 272u);
    // Places other code reads: spacing at 14, alignment at 26, the number of tabs at 30, tabs from 32.
    EXPECT_EQ(style.substr(14, 4), Bytes("\0\1\x80\0", 4));
    EXPECT_EQ(style.substr(26, 2), Bytes("\0\2", 2));
    EXPECT_EQ(style.substr(30, 2), Bytes("\0\x14", 2));
    ParaStyle read;
    ASSERT_TRUE(QTESwapParaStyle(style, read));
    EXPECT_EQ(read, fullParaStyle());
    EXPECT_EQ(QTESwapParaStyle(read), style);

    const ParaRuns paras{{0, fullParaStyle()}, {7, {}}, {9, fullParaStyle()}};
    ParaRuns parasRead;
    ASSERT_TRUE(QTESwapParaScrap(QTESwapParaScrap(paras), parasRead));
    EXPECT_EQ(parasRead, paras);

    const Bytes runs("\0\2"
                     "\0\0\0\0\0\x0F\0\x0C\0\3\1\2\0\x0C\x11\x22\x33\x44\x55\x66"
                     "\0\0\1\1\0\x0F\0\x0C\0\3\1\2\0\x0D\x11\x22\x33\x44\x55\x66",
                     42);
    StyleRuns runsRead;
    ASSERT_TRUE(SwapStyleScrap(runs, runsRead));
    EXPECT_EQ(runsRead[1].start, 257);
    EXPECT_EQ(runsRead[1].style.text.size, 13);
    EXPECT_EQ(runsRead[1].style.text.face, Face::Bold | Face::SmallCapitals);
    EXPECT_EQ(SwapStyleScrap(runsRead), runs);
}

TEST(StyledTextFormats, DamagedStoredFormsAreRefused) {
    ParaRuns paras{{3, {}}};
    const ParaRuns before = paras;
    const Bytes good = QTESwapParaScrap({{0, fullParaStyle()}, {5, fullParaStyle()}});
    for (size_t length = 1; length < good.size(); length += 3)
        EXPECT_FALSE(QTESwapParaScrap(good.substr(0, length), paras));
    Bytes backwards = QTESwapParaScrap({{0, {}}, {5, {}}});
    backwards[9 + 32] = 0; // the second run starts where the first one does
    EXPECT_FALSE(QTESwapParaScrap(backwards, paras));
    Bytes manyTabs = QTESwapParaStyle({});
    manyTabs[31] = 21;
    ParaStyle style;
    EXPECT_FALSE(QTESwapParaStyle(manyTabs, style));
    StyleRuns runs;
    EXPECT_FALSE(SwapStyleScrap(Bytes("\xFF\xFF\0\0", 4), runs));
    EXPECT_EQ(paras, before);
}

TEST(StyledTextFormats, TabsStayInOrderAndWithinTheirNumber) {
    ParaStyle style;
    const auto tab = [](double position) { return Tab{Tab::Left, 0, 0, 0, toFixed(position)}; };
    EXPECT_EQ(QTEAddTab(tab(50), style), 0);
    EXPECT_EQ(QTEAddTab(tab(20), style), 0);
    EXPECT_EQ(QTEAddTab(tab(30), style), 1);
    EXPECT_EQ(QTEReplaceTab(0, tab(60), style), 2);
    QTERemoveTab(1, style);
    ASSERT_EQ(style.tabs.size(), 2u);
    EXPECT_EQ(style.tabs[1].position, toFixed(60));
    for (int i = 0; i < 18; ++i)
        EXPECT_GE(QTEAddTab(tab(i), style), 0);
    EXPECT_EQ(QTEAddTab(tab(99), style), -1);
    EXPECT_EQ(QTEReplaceTab(19, tab(0.5), style), 1);
}

TEST(StyledTextFormats, ComparesAndScalesParagraphStyles) {
    ParaStyle style;
    EXPECT_TRUE(QTEIsDefaultParaStyle(style, JustLeft, SpacingSingle));
    EXPECT_FALSE(QTEIsDefaultParaStyle(style, JustCentre, SpacingSingle));
    EXPECT_FALSE(QTEIsDefaultParaStyle(style, JustLeft, SpacingDouble));
    EXPECT_FALSE(QTEIsDefaultParaStyle(style, JustLeft, SpacingOther));
    QTESetSpacingInfo(toFixed(2), LineSpacing, UnitLines, style);
    EXPECT_TRUE(QTEIsDefaultParaStyle(style, JustLeft, SpacingDouble));
    EXPECT_EQ(QTEAdjustSpaceLeading(15, style), 30);

    const ZoomProc twice = [](Fixed value) { return 2 * value; };
    style.leftIndent = toFixed(10);
    QTEZoomParaStyle(style, twice);
    EXPECT_EQ(style.leftIndent, toFixed(20));
    EXPECT_EQ(QTEAdjustSpaceLeading(15, style), 30); // lines do not grow twice
    QTESetSpacingInfo(toFixed(20), LineSpacing, UnitPixels, style);
    QTEZoomParaStyle(style, twice);
    EXPECT_EQ(QTEAdjustSpaceLeading(15, style), 40);
    EXPECT_EQ(QTEEqualParaStyle(style, {}), ParaAll & ~2 & ~ParaLeftIndent);
}

TEST_F(StyledTextTest, KeepsEveryCharacterFromTheKeyboardToTheFileAndBack) {
    set("");
    Text typed;
    for (int c = 1; c < 256; ++c) {
        const bool isText = c == '\t' || c == '\r' || (c >= 32 && c != 127);
        if (!isText) continue;
        // As the keyboard gives it.
        const Text internal = toText(toQString(Text(1, char(c))));
        ASSERT_EQ(internal.size(), 1u);
        edit.QTEKey(uint8_t(internal[0]));
        typed += char(c);
    }
    EXPECT_EQ(edit.QTEGetText(), typed);

    const StyledText copy = edit.QTECopyData();
    StyledText stored{copy.text, {}, {}};
    ASSERT_TRUE(SwapStyleScrap(SwapStyleScrap(copy.styles), stored.styles));
    ASSERT_TRUE(QTESwapParaScrap(QTESwapParaScrap(copy.paras), stored.paras));
    edit.QTESetSelect(0, EndOfText);
    edit.QTEInsert(stored);
    EXPECT_EQ(edit.QTECopyData(), copy);
    EXPECT_EQ(toText(toQString(edit.QTEGetText())), typed);
}

TEST_F(StyledTextTest, KeysMoveSelectAndDelete) {
    struct Case {
        const char *what;
        Range before;
        uint8_t key;
        int modifiers;
        Range after;
        int length = 37;
    };
    const Case cases[] = {
        {"left", {4, 4}, Left, 0, {3, 3}},
        {"left at the start", {0, 0}, Left, 0, {0, 0}},
        {"left leaves a selection", {4, 8}, Left, 0, {4, 4}},
        {"right leaves a selection", {4, 8}, Right, 0, {8, 8}},
        {"right selects", {4, 4}, Right, Shift, {4, 5}},
        {"right grows a selection", {4, 8}, Right, Shift, {4, 9}},
        {"next word", {0, 0}, Right, Words, {3, 3}},
        {"word before", {9, 9}, Left, Words, {3, 3}},
        {"behind an apostrophe", {10, 10}, Right, Words, {12, 12}},
        {"line start", {9, 9}, Left, Ends, {0, 0}},
        {"line end", {9, 9}, Right, Ends, {18, 18}},
        {"text start", {25, 25}, Up, Ends, {0, 0}},
        {"text end, selecting", {25, 25}, Down, Ends | Shift, {25, 37}},
        {"paragraph before", {19, 19}, Up, Words, {0, 0}},
        {"down from the last line", {37, 37}, Down, 0, {37, 37}},
        {"down to the empty line", {19, 19}, Down, 0, {37, 37}},
        {"backspace", {4, 4}, Backspace, 0, {3, 3}, 36},
        {"backspace on a selection", {4, 8}, Backspace, 0, {4, 4}, 33},
        {"delete", {4, 4}, Delete, 0, {4, 4}, 36},
        {"delete at the end", {37, 37}, Delete, 0, {37, 37}},
        {"clear without a selection", {4, 4}, Clear, 0, {4, 4}},
        {"clear", {4, 8}, Clear, 0, {4, 4}, 33},
        {"a control character", {4, 8}, 3, 0, {4, 8}},
        {"a letter", {4, 8}, 'x', 0, {5, 5}, 34},
    };
    for (const Case &c : cases) {
        set("Il libro, l'autore\rsecondo paragrafo\r");
        edit.QTESetSelect(c.before.first, c.before.second);
        edit.QTEKey(c.key, c.modifiers);
        EXPECT_EQ(edit.QTEGetSelRange(), c.after) << c.what;
        EXPECT_EQ(edit.QTEGetTextLen(), c.length) << c.what;
    }
}

TEST_F(StyledTextTest, UpAndDownKeepTheirColumn) {
    set("una riga lunga\rno\runa riga lunga");
    edit.QTESetSelect(12, 12);
    edit.QTEKey(Down);
    EXPECT_EQ(edit.QTEGetSelStart(), 17);
    edit.QTEKey(Down);
    EXPECT_EQ(edit.QTEGetSelStart(), 30);
}

TEST_F(StyledTextTest, UpAndDownForgetTheColumnOnceTheCaretIsElsewhere) {
    const Text lines = "una riga lunga\runa riga lunga";
    const std::pair<const char *, std::function<void()>> ways[] = {
        {"another text", [&] { set(lines); }},
        {"a selection", [&] { edit.QTESetSelect(0, 0); }},
        {"the text's start", [&] { edit.QTEKey(Up, Ends); }}};
    for (const auto &[what, goToStart] : ways) {
        set(lines);
        edit.QTESetSelect(12, 12);
        edit.QTEKey(Down);
        goToStart();
        edit.QTEKey(Down);
        EXPECT_EQ(edit.QTEGetSelStart(), 15) << what;
    }
}

// A line depends on all that was tried in it, which may fill several of the narrower lines below.
TEST_F(StyledTextTest, AWordThatGetsShorterMovesUpOverManyLines) {
    ParaStyle hanging;
    hanging.leftIndent = toFixed(160);
    hanging.firstLine = toFixed(-160);
    const Text start = "voce ", word(20, 'm');
    set(start + word);
    edit.QTESetSelect(0, EndOfText);
    edit.QTESetParaStyle(ParaIndents, hanging);
    ASSERT_GT(edit.QTENumLines(), 5);
    for (int length = 19; length > 0; --length) {
        edit.QTESetSelect(EndOfText, EndOfText);
        edit.QTEKey(Backspace);
        const int lines = edit.QTENumLines();
        setAgain();
        ASSERT_EQ(lines, edit.QTENumLines()) << length;
    }
}

TEST_F(StyledTextTest, TitleCapitalsFollowTheCharacterOnTheLineBefore) {
    CharStyle title;
    title.text.face = Face::TitleCase;
    set(Text(60, 'n'));
    edit.QTESetSelect(0, EndOfText);
    edit.QTESetStyle(StyleFace, title);
    edit.QTESetSelect(0, 0);
    edit.QTEKey(Right, Ends);
    const int end = edit.QTEGetSelStart();
    edit.QTESetSelect(end - 1, end);
    edit.QTEKey('/');
    const int width = edit.QTEGetWidth(EndOfText, end);
    setAgain();
    EXPECT_EQ(width, edit.QTEGetWidth(EndOfText, end));
}

TEST_F(StyledTextTest, ATextBeyondTheLimitCanBeCopiedAndShortenedAnywhere) {
    set(Text(EndOfText + 1000, 'a') + "bcd");
    edit.QTESetSelect(EndOfText + 1000, EndOfText + 1002);
    const auto [start, end] = edit.QTEGetSelRange();
    EXPECT_EQ(edit.QTECopyData(start, end).text, "bc");
    edit.QTEDelete();
    EXPECT_EQ(edit.QTEGetText().substr(EndOfText + 999), "ad");
}

TEST_F(StyledTextTest, EndStaysOnALineThatBreaksWithinAWord) {
    set(Text(60, 'm'));
    const auto caretLine = [&] { // through what Home does
        edit.QTEKey(Left, Ends);
        return edit.QTEGetSelStart() == 0 ? 0 : 1;
    };
    edit.QTESetSelect(0, 0);
    edit.QTEKey(Right, Ends);
    const int lineEnd = edit.QTEGetSelStart();
    EXPECT_EQ(caretLine(), 0);
    edit.QTEClick({209, 25});
    EXPECT_EQ(edit.QTEGetSelStart(), lineEnd);
    EXPECT_EQ(caretLine(), 0);
    edit.QTESetSelect(lineEnd, lineEnd);
    EXPECT_EQ(caretLine(), 1);
    EXPECT_EQ(edit.QTEGetSelStart(), lineEnd);
}

TEST_F(StyledTextTest, FollowingTheMouseSurvivesTheEndOfItsRecord) {
    auto ends = std::make_unique<EditRecord>(Rect16{10, 10, 210, 60});
    int asked = 0;
    ends->callbacks.stillDown = [&](Point16 &) { return ++asked, ends.reset(), true; };
    ends->QTEClick({20, 20});
    EXPECT_EQ(asked, 1);

    set("Un testo lungo");
    edit.callbacks.stillDown = [&](Point16 &) {
        return ++asked, set("x"), true;
    }; // another one comes into it
    edit.QTEClick({100, 25});
    EXPECT_EQ(asked, 2);
    EXPECT_EQ(edit.QTEGetSelRange(), Range(0, 0));
    edit.callbacks.stillDown = nullptr;
}

TEST_F(StyledTextTest, MousePlacesTheCaretAndSelects) {
    const Point16 inLibro{int16_t(leftOf(5) + 1), 25}, beside{int16_t(inLibro.h + 7), 25};
    edit.QTEClick(inLibro);
    edit.QTEClick(beside, false, true); // two taps
    EXPECT_EQ(edit.QTEGetSelRange(), Range(3, 8));
    edit.QTEClick(inLibro);
    EXPECT_EQ(edit.QTEGetSelRange(), Range(5, 5));
    edit.QTEClick(inLibro); // again at once: the word, then the paragraph
    EXPECT_EQ(edit.QTEGetSelRange(), Range(3, 8));
    EXPECT_TRUE(edit.QTEIsPtInSelection(inLibro));
    edit.QTEClick(inLibro);
    EXPECT_EQ(edit.QTEGetSelRange(), Range(0, 19));
    edit.QTEClick({200, 200}, true); // below the text
    EXPECT_EQ(edit.QTEGetSelRange(), Range(0, 37));

    // Beside a text lower than its view.
    set("Il libro");
    edit.QTESetVertJust(1);
    const Point16 centre{int16_t(leftOf(3) + 1), 50};
    for (const auto &[down, position] : {std::pair(0, 3), {-10, 3}, {10, 3}, {-28, 0}, {28, 8}}) {
        edit.QTEClick({centre.h, int16_t(centre.v + down)});
        EXPECT_EQ(edit.QTEGetSelStart(), position) << down;
    }
    set("Il libro, l'autore\rsecondo paragrafo\r");

    // Dragging back from the end, with the window asked each time.
    int steps = 0, asked = 0;
    edit.callbacks.stillDown = [&](Point16 &point) {
        point = {10, int16_t(25 - steps * 20)};
        return ++steps <= 2;
    };
    edit.callbacks.click = [&] { return ++asked > 0; };
    edit.QTEClick({int16_t(leftOf(12) + 1), 25});
    EXPECT_EQ(edit.QTEGetSelRange(), Range(0, 12));
    EXPECT_EQ(asked, 2);

    // The last move comes with the release. A click trembles, or was let go at a question that came before.
    edit.callbacks.click = nullptr;
    const auto middle = [&](int letter) { return (leftOf(letter) + leftOf(letter + 1)) / 2; };
    const struct {
        bool held;
        int from, to;
        Range selected;
    } presses[] = {{true, middle(2) - 1, middle(9) + 1, {2, 10}},
                   {true, middle(5) - 1, middle(5) + 2, {5, 5}},
                   {false, middle(9) - 1, middle(2) + 1, {9, 9}}};
    for (const auto &press : presses) {
        bool down = press.held;
        edit.callbacks.stillDown = [&](Point16 &point) {
            if (!down) point.h = int16_t(press.to);
            return std::exchange(down, false);
        };
        edit.QTEClick({int16_t(press.from), 25});
        EXPECT_EQ(edit.QTEGetSelRange(), press.selected);
    }
}

TEST_F(StyledTextTest, ACopyOfTheWholeTextUndoesEveryChange) {
    CharStyle bold;
    bold.text.face = Face::Bold;
    ParaStyle centred;
    centred.alignment = JustCentre;
    edit.QTESetSelect(3, 8);
    edit.QTESetStyle(StyleFace, bold);
    edit.QTESetSelect(37, 37);
    edit.QTESetParaStyle(ParaAlignment, centred); // only the empty last paragraph

    const StyledText before = edit.QTECopyData();
    edit.QTESetSelect(2, 30);
    edit.QTEInsert("\rnuovo\r");
    edit.QTESetSelect(0, EndOfText);
    edit.QTESetParaStyle(ParaAll, fullParaStyle());
    edit.QTEDelete();
    const StyledText empty = edit.QTECopyData();

    edit.QTEInsert(before, false);
    EXPECT_EQ(edit.QTECopyData(), before);
    edit.QTESetSelect(0, EndOfText);
    edit.QTEInsert(empty, false);
    EXPECT_EQ(edit.QTECopyData(), empty);
}

TEST_F(StyledTextTest, FacesAddUpAndDriveOutWhatConflicts) {
    const auto apply = [&](int mask, uint16_t face) {
        CharStyle style;
        style.text.face = face;
        edit.QTESetStyle(mask, style);
        edit.QTEContinuousStyle(StyleFace, style);
        return style.text.face;
    };
    edit.QTESetSelect(3, 8);
    EXPECT_EQ(apply(StyleFace, Face::Bold), Face::Bold);
    EXPECT_EQ(apply(StyleFace, Face::Underline), Face::Bold | Face::Underline);
    EXPECT_EQ(apply(StyleFace, Face::WordUnderline), Face::Bold | Face::WordUnderline);
    EXPECT_EQ(apply(StyleFace | StyleToggle, Face::Bold), Face::WordUnderline);
    EXPECT_EQ(apply(StyleFace, Face::TitleCase), Face::WordUnderline | Face::TitleCase);
    EXPECT_EQ(apply(StyleFace, Face::UpperCase), Face::WordUnderline | Face::UpperCase);
    EXPECT_EQ(apply(StyleFace, Face::Plain), Face::Plain);
    apply(StyleFace, Face::Bold | Face::TitleCase);
    EXPECT_EQ(apply(StyleFace | StyleToggle, Face::UpperCase), Face::Bold | Face::UpperCase);
    EXPECT_EQ(apply(StyleFace | StyleToggle, Face::UpperCase), Face::Bold);
    EXPECT_EQ(apply(StyleFace | StyleToggle, Face::Plain), Face::Plain);

    // A face that only a part has is first given to all.
    apply(StyleFace, Face::Italic);
    edit.QTESetSelect(0, 10);
    CharStyle style;
    EXPECT_EQ(edit.QTEContinuousStyle(15, style), 15 & ~StyleFace);
    EXPECT_EQ(apply(StyleFace | StyleToggle, Face::Italic), Face::Italic);
    EXPECT_EQ(apply(StyleFace | StyleToggle, Face::Italic), Face::Plain);

    // Chosen at the caret, for what is typed there.
    edit.QTESetSelect(5, 5);
    apply(StyleFace, Face::Bold);
    edit.QTEKey('x');
    edit.QTEKey('y');
    edit.QTESetSelect(5, 7);
    EXPECT_EQ(edit.QTEContinuousStyle(StyleFace, style), StyleFace);
    EXPECT_EQ(style.text.face, Face::Bold);
    style.text.size = -100;
    edit.QTESetStyle(StyleAddSize, style);
    edit.QTEContinuousStyle(StyleSize, style);
    EXPECT_EQ(style.text.size, 1);
}

TEST_F(StyledTextTest, TellsMixedParagraphs) {
    ParaStyle style;
    style.alignment = JustRight;
    style.spacing[LineSpacing] = toFixed(2);
    edit.QTESetSelect(0, 19); // the second paragraph starts behind it
    edit.QTESetParaStyle(ParaAlignment | ParaSpacing, style);
    EXPECT_EQ(edit.QTEGetJust(), JustRight);
    EXPECT_EQ(edit.QTEGetSpacing(), SpacingDouble);
    edit.QTESetSelect(5, 25);
    EXPECT_EQ(edit.QTEGetJust(), JustMixed);
    EXPECT_EQ(edit.QTEGetSpacing(), SpacingMixed);
    edit.QTESetSelect(25, 25);
    EXPECT_EQ(edit.QTEGetJust(), JustLeft);
    EXPECT_EQ(edit.QTEGetSpacing(), SpacingSingle);
}

TEST_F(StyledTextTest, AlignsLinesAndTabs) {
    ParaStyle style;
    style.leftIndent = toFixed(20);
    style.firstLine = toFixed(-15);
    style.rightIndent = toFixed(30);
    set("parole che riempiono pi\x9D di una riga intera");
    const auto edges = [&](int16_t alignment) {
        style.alignment = alignment;
        edit.QTESetSelect(0, EndOfText);
        edit.QTESetParaStyle(ParaAlignment | ParaIndents, style);
        return std::pair(leftOf(0), rightOf(edit.QTEGetTextLen() - 1));
    };
    ASSERT_EQ(edges(JustLeft).first, 10 + 5);
    ASSERT_EQ(edit.QTENumLines(), 2);
    edit.QTESetSelect(EndOfText, EndOfText);
    edit.QTEKey(Left, Ends);
    EXPECT_EQ(leftOf(edit.QTEGetSelStart()), 10 + 20);
    EXPECT_EQ(edges(JustRight).second, 210 - 30);
    const int left = edges(JustCentre).first;
    EXPECT_GT(left, 15);
    EXPECT_EQ(edges(JustFull).first, 15);

    set("a\tbb\tcc\t12,5\tx");
    ParaStyle tabs;
    for (const auto &[kind, position] : {std::pair(Tab::Left, 30), {Tab::Centre, 70}, {Tab::Character, 120}})
        QTEAddTab({kind, 0, ',', 0, toFixed(position)}, tabs);
    edit.QTESetParaStyle(ParaTabs, tabs);
    EXPECT_EQ(leftOf(2), 10 + 30);
    EXPECT_NEAR((leftOf(5) + rightOf(6)) / 2.0, 10 + 70, 1);
    EXPECT_EQ(leftOf(10), 10 + 120); // the comma
}

TEST_F(StyledTextTest, TheViewFollowsTheTextWithinItsLimit) {
    set("una", Expand::Down);
    for (int i = 0; i < 5; ++i)
        edit.QTEKey('\r');
    EXPECT_EQ(edit.QTEGetViewRect().bottom, 20 + edit.QTEGetHeight());
    int asked = 0;
    edit.callbacks.bottomLimit = [&](int &bottom) {
        asked = bottom;
        bottom = 130;
        return true;
    };
    for (int i = 0; i < 5; ++i)
        edit.QTEKey('\r');
    EXPECT_GT(asked, 130);
    EXPECT_EQ(edit.QTEGetViewRect().bottom, 130);
    // The caret stays in sight.
    const auto [destination, view] = edit.QTEGetDVRects();
    EXPECT_EQ(destination.bottom, 130);
    EXPECT_LT(destination.top, view.top);
    // The callback may ask the user, while the window draws: once for each growth.
    int questions = 0;
    edit.callbacks.bottomLimit = [&](int &bottom) {
        if (++questions < 5) edit.QTEUpdate();
        bottom = 130;
        return true;
    };
    edit.QTEKey('\r');
    edit.QTEUpdate();
    EXPECT_EQ(questions, 1);
    edit.QTEPinScroll(1000);
    EXPECT_EQ(edit.QTEGetDVRects().first.top, 20);
    edit.QTESetSelect(0, EndOfText);
    edit.QTEDelete();
    EXPECT_EQ(edit.QTEGetViewRect().bottom, 80);
}

TEST_F(StyledTextTest, LeavesTheScrollBarToItsCallback) {
    set("una\rdue\rtre\rquattro\rcinque\rsei");
    EditInfo info;
    info.bottomRight = {13, 1};
    info.scrolling = true;
    edit.QTESetInfo(info);
    edit.QTEDeactivate();
    std::vector<int> operations;
    int lastValue = 0;
    const Rect16 bar{210, 20, 223, 80};
    edit.callbacks.control = [&](int operation, int maximum, int value, Point16, bool) {
        operations.push_back(operation);
        EXPECT_EQ(maximum, edit.QTEGetHeight() - 60);
        lastValue = value;
        if (operation == 2) canvas.paintRect(bar);
    };
    edit.QTEActivate();
    const QImage drawn = canvas.image().copy(toQRect(bar));
    edit.QTEPinScroll(-7);
    EXPECT_EQ(lastValue, 7);
    edit.QTEClick({215, 40});
    EXPECT_EQ(operations, (std::vector{2, 4, 3}));
    EXPECT_EQ(canvas.image().copy(toQRect(bar)), drawn);
    EXPECT_EQ(drawn.pixelColor(5, 5), QColor(Qt::black));
}

TEST_F(StyledTextTest, FitsItsBoundsToTheText) {
    set("un testo che ha bisogno di pi\x9D di una riga");
    EXPECT_GT(edit.QTENumLines(), 1);
    edit.QTERecalBounds(false, true);
    EXPECT_EQ(edit.QTEGetViewRect(), (Rect16{10, 20, 210, int16_t(20 + edit.QTEGetHeight())}));
    edit.QTERecalBounds(true, true);
    EXPECT_EQ(edit.QTENumLines(), 1);
    EXPECT_EQ(edit.QTEGetViewRect().width(), edit.QTEGetWidth());
    EXPECT_GT(edit.QTEGetWidth(), 200);
}

TEST_F(StyledTextTest, QuarterTurnsCarryTheTextAlong) {
    set("abc");
    const QRect upright = [&] {
        edit.QTESetSelect(0, 3);
        return edit.QTEGetSelectionRgn().boundingRect();
    }();
    const int w = upright.width(), h = upright.height();
    const std::pair<int, QRect> cases[] = {{900, {210 - h, 20, h, w}},
                                           {1800, {210 - w, 80 - h, w, h}},
                                           {2700, {10, 80 - w, h, w}},
                                           {450, upright}};
    for (const auto &[rotation, expected] : cases) {
        set("abc", Expand::None, rotation);
        edit.QTESetSelect(0, 3);
        EXPECT_EQ(edit.QTEGetSelectionRgn().boundingRect(), expected) << rotation;
        // What is drawn lies there, too.
        Canvas page(QSize(300, 200));
        edit.QTEDraw({0, 0, 300, 200}, true, page);
        QRegion ink;
        for (int y = 0; y < 200; ++y)
            for (int x = 0; x < 300; ++x)
                if (page.image().pixelColor(x, y).lightness() < 128) ink += QRect(x, y, 1, 1);
        EXPECT_FALSE(ink.isEmpty()) << rotation;
        EXPECT_TRUE(expected.contains(ink.boundingRect())) << rotation;
        const QPoint middle = expected.center();
        edit.QTEClick({int16_t(middle.x()), int16_t(middle.y())});
        EXPECT_NEAR(edit.QTEGetSelStart(), 1.5, 0.5) << rotation;
    }
}

TEST_F(StyledTextTest, DropsMoveOrCopy) {
    const auto drop = [&](int at, bool move) {
        set("uno due tre");
        const int x = leftOf(at) + 1;
        edit.QTESetSelect(0, 4);
        edit.QTEDragEnter();
        edit.QTEDragWithin({int16_t(x), 25});
        EXPECT_TRUE(edit.QTEDrop(edit.QTECopyData(0, 4), move));
        return edit.QTEGetText();
    };
    EXPECT_EQ(drop(8, true), "due uno tre");
    EXPECT_EQ(edit.QTEGetSelRange(), Range(4, 8));
    EXPECT_EQ(drop(8, false), "uno due uno tre");
    EXPECT_EQ(drop(2, true), "uno due tre");

    // The text may change while something is dragged over it.
    edit.QTEDragWithin({200, 25});
    edit.QTESetSelect(1, EndOfText);
    edit.QTEDelete();
    EXPECT_TRUE(edit.QTEDrop({"no", {}, {}}, false));
    EXPECT_EQ(edit.QTEGetText(), "uno");
}

TEST_F(StyledTextTest, LongLinesEndWhereTheyAreNoLongerSeen) {
    const auto draw = [&](size_t length) {
        canvas.eraseRect(canvas.bounds());
        EditSetup setup;
        setup.view = {10, 20, 210, 80};
        setup.expand = Expand::OneLine;
        setup.text.text = Text(50, ' ') + Text(length, 'm'); // the blanks would show what is drawn over them
        for (int start = 0; start < int(setup.text.text.size()); start += 10) {
            CharStyle style;
            style.text.size = int16_t(12 + start / 10 % 2);
            setup.text.styles.push_back({start, style});
        }
        edit.QTESetRecord(setup);
        return canvas.image().copy();
    };
    const QImage little = draw(100);
    EXPECT_EQ(draw(20000), little);
}

TEST_F(StyledTextTest, TheWidestSpacingStillGivesAHeight) {
    ParaStyle style;
    for (const int index : {LineSpacing, SpaceBefore, SpaceAfter})
        QTESetSpacingInfo(0x7FFFFFFF, index, UnitLines, style);
    set(Text(EndOfText, '\r'));
    edit.QTESetSelect(0, EndOfText);
    edit.QTESetParaStyle(ParaSpacing, style);
    EXPECT_GT(edit.QTEGetHeight(), 1000000000);
}

TEST_F(StyledTextTest, FindsTheLinkAtTheSelection) {
    const std::tuple<Text, int, Text> cases[] = {
        {"vedi http://vorina.example/a?b=1, poi", 12, "http://vorina.example/a?b=1"},
        {"(www.vorina.example)", 5, "www.vorina.example"},
        {"mailto:info@vorina.example", 0, "mailto:info@vorina.example"},
        {"vedi http://vorina.example", 2, ""},
        {"http://", 3, ""},
        {"", 0, ""},
    };
    for (const auto &[text, at, link] : cases) {
        set(text);
        edit.QTESetSelect(at, at);
        EXPECT_EQ(edit.QTEGetURLText(), link) << text;
    }
}

TEST_F(StyledTextTest, TypesTypographicQuotes) {
    set("");
    EditRecord::QTESmartQuotes(true);
    for (char c : Text("\"l'arte\" ('x')"))
        edit.QTEKey(uint8_t(c));
    EditRecord::QTESmartQuotes(false);
    EXPECT_EQ(edit.QTEGetText(), "\xD2l\xD5"
                                 "arte\xD3 (\xD4x\xD5)");
}

TEST_F(StyledTextTest, RefusesWhatDoesNotFitAndDrawsOnlyWhenAsked) {
    std::vector<EditError> errors;
    edit.callbacks.error = [&](EditError error) { errors.push_back(error); };
    set(Text(EndOfText, 'a'));
    EXPECT_FALSE(edit.QTEInsert("b"));
    edit.QTESetSelect(0, 1);
    EXPECT_TRUE(edit.QTEInsert("b"));
    // Runs that cannot be right cost the text its styles only.
    edit.QTESetSelect(0, EndOfText);
    EXPECT_FALSE(edit.QTEInsert(StyledText{"testo", {{0, {}}, {0, {}}}, {}}));
    EXPECT_EQ(edit.QTEGetText(), "testo");
    EXPECT_EQ(errors, (std::vector{EditError::TextTooLong, EditError::BadRuns}));

    edit.QTEUpdate();
    const QImage before = canvas.image();
    EXPECT_TRUE(edit.QTESetEditDraw(false));
    edit.QTEInsert("altro");
    EXPECT_EQ(canvas.image(), before);
    EXPECT_FALSE(edit.QTESetEditDraw(true));
    edit.QTEInsert("ancora", false);
    EXPECT_EQ(canvas.image(), before);
    edit.QTEKey('!');
    EXPECT_NE(canvas.image(), before);

    // A record that was set up quietly comes to be seen when it is activated.
    edit.QTEDeactivate();
    const QImage shown = canvas.image();
    canvas.eraseRect(canvas.bounds());
    edit.QTESetEditDraw(false);
    set(edit.QTEGetText());
    edit.QTEDeactivate();
    edit.QTESetEditDraw(true);
    edit.QTEActivate();
    edit.QTEDeactivate();
    EXPECT_EQ(canvas.image(), shown);
}
