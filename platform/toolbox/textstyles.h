// How characters and paragraphs look, and texts with such styles, as they are stored and copied. styledtext.h
// draws and edits them.
#pragma once

#include "platform/toolbox/bytes.h"
#include "platform/toolbox/paint.h"
#include "platform/toolbox/texts.h"

#include <functional>
#include <vector>

namespace toolbox {

// ---- Characters

// The bits of a text's face, as stored in the style word of a text format.
namespace Face {
enum : uint16_t {
    Plain = 0,
    Bold = 0x0100,
    Italic = 0x0200,
    Underline = 0x0400,
    Condensed = 0x2000,
    Extended = 0x4000,
    WordUnderline = 0x0040, // leaves out blanks
    DoubleUnderline = 0x0080,
    StrikeThrough = 0x0001,
    SmallCapitals = 0x0002,
    Superscript = 0x0004,
    Subscript = 0x0008,
    UpperCase = 0x0010,
    LowerCase = 0x0020,
    TitleCase = 0x0030
};
}

struct TextStyle {
    int16_t font = 1; // see fonts.h
    int16_t size = 12;
    uint16_t face = Face::Plain;

    bool operator==(const TextStyle &) const = default;
};

struct RgbColour {
    uint16_t red = 0, green = 0, blue = 0;
    bool operator==(const RgbColour &) const = default;
};
RgbColour toRgb(Colour colour);
Colour toColour(const RgbColour &rgb);

struct CharStyle {
    TextStyle text;
    RgbColour colour;
    // Of the font, noted for whoever reads the runs; the edit record measures for itself.
    int16_t lineHeight = 0, ascent = 0;
    bool operator==(const CharStyle &) const = default;
};

// Parts of a character style, and ways to set them.
enum StyleMask {
    StyleFont = 1,
    StyleFace = 2,
    StyleSize = 4,
    StyleColour = 8,
    StyleAddSize = 16,
    StyleToggle = 32
};

// From `start` up to the next run. The first run starts at 0, and starts grow.
struct StyleRun {
    int start = 0;
    CharStyle style;
    bool operator==(const StyleRun &) const = default;
};
using StyleRuns = std::vector<StyleRun>;

// What is stored: a 16-bit count and 20 bytes a run. Reading answers false, and leaves `runs` alone, when the
// bytes hold no such table.
Bytes SwapStyleScrap(const StyleRuns &runs);
bool SwapStyleScrap(std::string_view stored, StyleRuns &runs);
// Takes out the styles other programs do not know (the low byte of the face).
void QTEClearXStyle(StyleRuns &runs);

// ---- Paragraphs

using Fixed = int32_t; // 16 bits before and 16 bits behind the point
constexpr Fixed toFixed(double value) {
    return Fixed(value * 65536 + (value < 0 ? -0.5 : 0.5));
}
constexpr double fromFixed(Fixed value) {
    return value / 65536.0;
}
using ZoomProc = std::function<Fixed(Fixed)>; // from document to device units, or back

struct Tab {
    enum Kind : int16_t { Left, Centre, Right, Character };
    int16_t kind = Left;
    int16_t fill = 0;      // a character repeated up to the stop, 0 none
    int16_t character = 0; // for kind Character: what stands at the stop
    int16_t reserved = 0;
    Fixed position = 0; // from the text's left edge
    bool operator==(const Tab &) const = default;
};

enum Justification : int16_t { JustLeft = 0, JustCentre = 1, JustRight = -1, JustFull = 2, JustMixed = -2 };
enum SpacingCode { SpacingSingle = 0, SpacingDouble = 1, SpacingOther = -1, SpacingMixed = -2 };
enum SpacingIndex { LineSpacing, SpaceBefore, SpaceAfter };
enum SpacingUnit { UnitLines, UnitPixels, UnitInches, UnitCentimetres };

struct ParaStyle {
    static constexpr int MaxTabs = 20;

    uint16_t reserved = 0;
    Fixed leftIndent = 0, firstLine = 0, rightIndent = 0; // firstLine counts from leftIndent
    Fixed spacing[3] = {0x10000, 0, 0}; // lines, or device units for the other units. 0 lines work like 1
    int16_t alignment = JustLeft;
    uint16_t units = 0;    // four bits for each spacing; see QTEGetSpacingInfo
    std::vector<Tab> tabs; // in the order of their positions
    bool operator==(const ParaStyle &) const = default;
};

// Parts of a paragraph style. Either tab bit stands for all tabs.
enum ParaMask {
    ParaAlignment = 1,
    ParaSpacing = 2 + 4 + 8,
    ParaLeftIndent = 16,
    ParaRightIndent = 32,
    ParaFirstLine = 64,
    ParaIndents = 16 + 32 + 64,
    ParaTabs = 0x8080,
    ParaAll = 0x80FF
};

struct SpacingInfo {
    Fixed value = 0;
    int unit = UnitLines;
};
SpacingInfo QTEGetSpacingInfo(int index, const ParaStyle &style);
void QTESetSpacingInfo(Fixed value, int index, int unit, ParaStyle &style);
// The height of a line whose font asks for `lineHeight`; at least 1.
int QTEAdjustSpaceLeading(int lineHeight, const ParaStyle &style);

// Tabs stay in order; the results are the tab's index. -1: there is no room, and nothing has changed.
int QTEAddTab(const Tab &tab, ParaStyle &style);
void QTERemoveTab(int index, ParaStyle &style);
int QTEReplaceTab(int index, const Tab &tab, ParaStyle &style);

// The parts of the mask that are equal.
int QTEEqualParaStyle(const ParaStyle &a, const ParaStyle &b, int mask = ParaAll);
// Whether a format's alignment and spacing code already say everything. SpacingOther never does.
bool QTEIsDefaultParaStyle(const ParaStyle &style, int alignment, int spacingCode);
void QTEZoomParaStyle(ParaStyle &style, const ZoomProc &zoom);

// The 272 bytes of a stored paragraph style. Reading as above.
Bytes QTESwapParaStyle(const ParaStyle &style);
bool QTESwapParaStyle(std::string_view stored, ParaStyle &style);

// The paragraphs from the one at `start` up to the next run.
struct ParaRun {
    int start = 0;
    ParaStyle style;
    bool operator==(const ParaRun &) const = default;
};
using ParaRuns = std::vector<ParaRun>; // called a paragraph scrap where it is stored

ParaRuns QTEParaScrapFromParaStyle(const ParaStyle &style);
ParaStyle QTEParaScrapToParaStyle(const ParaRuns &scrap); // the first paragraph's
bool QTEIsDefaultParaScrap(const ParaRuns &scrap, int alignment, int spacingCode);
int QTEIsEqualParaScrap(const ParaRuns &scrap, const ParaStyle &style, int mask = ParaAll);
void QTEZoomParaScrap(ParaRuns &scrap, const ZoomProc &zoom);
Bytes QTESwapParaScrap(const ParaRuns &scrap);
bool QTESwapParaScrap(std::string_view stored, ParaRuns &scrap);

// ---- Text with its styles, as it is stored, copied and kept for undoing. Empty runs: no styles of its own.

constexpr int EndOfText = 64000; // more characters it takes only while it is loaded

struct StyledText {
    Text text;
    StyleRuns styles;
    ParaRuns paras;
    bool operator==(const StyledText &) const = default;
};

} // namespace toolbox
