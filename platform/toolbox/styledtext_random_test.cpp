// Random edits, compared with a plain list of paragraphs, with a text laid out from scratch, and with a
// picture drawn anew.
#include "platform/toolbox/styledtext_layout.h"

#include <gtest/gtest.h>
#include <random>

using namespace toolbox;

namespace {

struct PlainParagraph {
    std::vector<std::pair<char, CharStyle>> characters; // without the return
    std::optional<CharStyle> returned;                  // the return's style
    ParaStyle style;
};

// One paragraph after another, each with its characters: no runs, no positions to keep.
class PlainText {
public:
    std::vector<PlainParagraph> paras{1};

    std::pair<size_t, size_t> find(int position) const {
        size_t para = 0;
        while (position > int(paras[para].characters.size()))
            position -= int(paras[para++].characters.size()) + 1;
        return {para, size_t(position)};
    }

    void replace(int start, int end, const PlainText &with, bool ownParagraphs) {
        const auto [first, from] = find(start);
        const auto [last, to] = find(end);
        const bool nothing = with.paras.size() == 1 && with.paras[0].characters.empty();
        const ParaStyle here = paras[first].style, tail = paras[last].style;
        const bool tailIsEmpty = to == paras[last].characters.size();
        const bool toTheEnd = last + 1 == paras.size() && tailIsEmpty;

        std::vector<PlainParagraph> fresh = with.paras;
        const bool several = fresh.size() > 1, lastIsEmpty = fresh.back().characters.empty();
        for (PlainParagraph &para : fresh)
            if (!ownParagraphs) para.style = here;
        if (from > 0 || !(several || tailIsEmpty)) fresh[0].style = here;
        if (several && lastIsEmpty && !toTheEnd) fresh.back().style = to == 0 ? tail : here;
        if (nothing && !ownParagraphs && from == 0 && to == 0) fresh[0].style = tail;
        auto &head = paras[first].characters, &rest = paras[last].characters;
        fresh[0].characters.insert(fresh[0].characters.begin(), head.begin(), head.begin() + long(from));
        fresh.back().characters.insert(fresh.back().characters.end(), rest.begin() + long(to), rest.end());
        fresh.back().returned = paras[last].returned;
        paras.erase(paras.begin() + long(first), paras.begin() + long(last) + 1);
        paras.insert(paras.begin() + long(first), fresh.begin(), fresh.end());
    }
};

CharStyle look(int number) {
    CharStyle style;
    style.text.size = int16_t(9 + number % 3 * 4);
    style.text.face =
        std::array<uint16_t, 4>{0, Face::Bold, Face::TitleCase, Face::Underline}[size_t(number) % 4];
    style.colour = toRgb(number % 2 ? 0x0000FF : Black);
    const FontInfo info = fontInfo(style.text);
    style.ascent = info.ascent;
    style.lineHeight = int16_t(info.ascent + info.descent + info.leading);
    return style;
}

ParaStyle shape(int number) {
    ParaStyle style;
    style.alignment = std::array<int16_t, 4>{JustLeft, JustCentre, JustRight, JustFull}[size_t(number) % 4];
    style.leftIndent = toFixed(number % 3 * 8);
    if (number % 5 == 0) QTEAddTab({Tab::Right, 0, 0, 0, toFixed(60)}, style);
    if (number % 7 == 0) QTESetSpacingInfo(toFixed(5), SpaceAfter, UnitPixels, style);
    return style;
}

class Edits {
public:
    Edits(Expand expand, int rotation) : canvas(QSize(160, 130)) {
        edit.setPort(&canvas);
        setup.view = expand == Expand::Down ? Rect16{10, 5, 150, 50} : Rect16{10, 5, 150, 125};
        setup.style = look(0);
        setup.active = true;
        setup.expand = expand;
        setup.bottomLimit = 120;
        setup.rotation = rotation;
        edit.QTESetRecord(setup);
        edit.QTEUpdate();
    }

    void step() {
        const int length = edit.QTEGetTextLen();
        const int a = number(length), b = number(4) ? std::min(length, a + number(12)) : number(length);
        const int start = std::min(a, b), end = std::max(a, b);
        edit.QTESetSelect(start, end);
        const int kind = number(7);
        what = "kind " + std::to_string(kind) + " on " + std::to_string(start) + " to " + std::to_string(end);
        switch (kind) {
        case 0:
            edit.QTEKey(8);
            plain.replace(start == end ? std::max(0, start - 1) : start, end, {}, false);
            break;
        case 1:
        case 2:
            restyle(start, end);
            break;
        case 3:
            shapeParagraphs(start, end);
            break;
        case 4:
            paste(start, end);
            break;
        default:
            type(start, end);
        }
        edit.QTESetSelect(number(edit.QTEGetTextLen()), number(edit.QTEGetTextLen()));
    }

    void compare() {
        const StyledText copy = edit.QTECopyData();
        int at = 0;
        for (const PlainParagraph &para : plain.paras) {
            ASSERT_EQ(copy.paras[runIndex(copy.paras, at)].style, para.style) << "paragraph at " << at;
            auto characters = para.characters;
            if (para.returned) characters.emplace_back('\r', *para.returned);
            for (const auto &[character, style] : characters) {
                ASSERT_EQ(copy.text[size_t(at)], character);
                ASSERT_EQ(copy.styles[runIndex(copy.styles, at)].style, style) << "character " << at;
                ++at;
            }
        }
        ASSERT_EQ(at, edit.QTEGetTextLen());

        EditRecord fresh(setup.view);
        setup.text = copy;
        fresh.QTESetRecord(setup);
        ASSERT_EQ(fresh.QTECopyData(), copy);
        ASSERT_EQ(fresh.QTENumLines(), edit.QTENumLines());
        ASSERT_EQ(fresh.QTEGetHeight(), edit.QTEGetHeight());
        const auto [start, end] = edit.QTEGetSelRange();
        Canvas other(QSize(160, 130));
        fresh.QTESetSelect(start, end);
        fresh.QTEPinScroll(edit.QTEGetDVRects().first.top - fresh.QTEGetDVRects().first.top);
        fresh.setPort(&other);
        fresh.QTEUpdate();
        // Where the view has left the window, the window draws.
        canvas.eraseRgn(canvas.invalid() - toQRect(edit.QTEGetBounds()));
        canvas.validRgn(canvas.invalid());
        if (other.image() != canvas.image()) {
            canvas.image().save(QString::fromStdString(testing::TempDir()) + "styled_kept.png");
            other.image().save(QString::fromStdString(testing::TempDir()) + "styled_anew.png");
            FAIL() << "what was drawn step by step differs from the same text drawn anew";
        }
    }

    std::string what; // the last edit

private:
    int number(int most) { return int(random() % unsigned(most + 1)); }

    PlainText some(int length, const CharStyle &style) {
        PlainText text;
        for (int i = 0; i < length; ++i) {
            const char c = "aeiorntld   -W\t\r"[number(15)];
            if (c != '\r') {
                text.paras.back().characters.emplace_back(c, style);
                continue;
            }
            text.paras.back().returned = style;
            text.paras.push_back({});
        }
        return text;
    }

    static StyledText styled(const PlainText &plain, bool paragraphs) {
        StyledText text;
        for (const PlainParagraph &para : plain.paras) {
            if (paragraphs) text.paras.push_back({int(text.text.size()), para.style});
            auto characters = para.characters;
            if (para.returned) characters.emplace_back('\r', *para.returned);
            for (const auto &[character, style] : characters) {
                if (text.styles.empty() || !(text.styles.back().style == style))
                    text.styles.push_back({int(text.text.size()), style});
                text.text += character;
            }
        }
        return text;
    }

    void type(int start, int end) {
        CharStyle style;
        edit.QTEContinuousStyle(0, style);
        for (int i = number(20); i >= 0; --i) {
            const PlainText text = some(1, style);
            edit.QTEKey(uint8_t(styled(text, false).text[0]));
            plain.replace(start, end, text, false);
            end = ++start;
        }
    }

    void paste(int start, int end) {
        PlainText text = some(1 + number(20), look(number(20)));
        for (PlainParagraph &para : text.paras)
            para.style = shape(number(20));
        edit.QTEInsert(styled(text, true));
        plain.replace(start, end, text, true);
    }

    void restyle(int start, int end) {
        if (start == end) return;
        const CharStyle style = look(number(20));
        CharStyle none;
        edit.QTESetStyle(StyleFace, none, false);
        edit.QTESetStyle(StyleFont | StyleFace | StyleSize | StyleColour, style);
        int at = 0;
        for (PlainParagraph &para : plain.paras) {
            for (auto &character : para.characters) {
                if (at >= start && at < end) character.second = style;
                ++at;
            }
            if (para.returned && at >= start && at < end) para.returned = style;
            ++at;
        }
    }

    void shapeParagraphs(int start, int end) {
        const ParaStyle style = shape(number(20));
        edit.QTESetParaStyle(ParaAll, style);
        int at = 0;
        for (PlainParagraph &para : plain.paras) {
            const int next = at + int(para.characters.size()) + 1;
            const bool last = &para == &plain.paras.back();
            if (start < next && (end > at || start == at || (last && end == at && para.characters.empty())))
                para.style = style;
            at = next;
        }
    }

    std::mt19937 random{4711};
    Canvas canvas;
    EditRecord edit{{10, 5, 150, 125}};
    PlainText plain;
    EditSetup setup;
};

} // namespace

// STYLEDTEXT_EDITS raises the number of edits.
TEST(StyledTextRandom, AgreesWithPlainParagraphsAndFreshDrawing) {
    const char *wanted = std::getenv("STYLEDTEXT_EDITS");
    const int count = wanted ? std::atoi(wanted) : 400;
    const std::pair<Expand, int> ways[] = {{Expand::None, 0},
                                           {Expand::Down, 0},
                                           {Expand::None, 900},
                                           {Expand::None, 1800},
                                           {Expand::None, 2700}};
    for (const auto &[expand, rotation] : ways) {
        Edits edits(expand, rotation);
        for (int i = 0; i < count; ++i) {
            edits.step();
            edits.compare();
            if (HasFatalFailure())
                FAIL() << "after edit " << i << ", " << edits.what << ", turned by " << rotation;
        }
    }
}
