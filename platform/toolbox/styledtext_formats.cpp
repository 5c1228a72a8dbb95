// The value types of styled texts: paragraph styles, runs and their stored forms.
#include "platform/toolbox/bytes.h"
#include "platform/toolbox/styledtext_model.h"

#include <algorithm>

namespace toolbox {

RgbColour toRgb(Colour colour) {
    const auto part = [&](int shift) { return uint16_t((colour >> shift & 0xFF) * 0x101); };
    return {part(0), part(8), part(16)};
}

Colour toColour(const RgbColour &rgb) {
    return Colour(rgb.red >> 8 | (rgb.green >> 8) << 8 | (rgb.blue >> 8) << 16);
}

// ---- Style runs

namespace {

constexpr size_t StyleRunSize = 20;

// Colours have always been stored least significant byte first.
unsigned swapped(unsigned value) {
    return (value & 0xFF) << 8 | value >> 8;
}

} // namespace

Bytes SwapStyleScrap(const StyleRuns &runs) {
    ByteWriter out;
    out.u16(unsigned(runs.size()));
    for (const StyleRun &run : runs) {
        const CharStyle &style = run.style;
        out.u32(uint32_t(run.start)).u16(uint16_t(style.lineHeight)).u16(uint16_t(style.ascent));
        out.u16(uint16_t(style.text.font)).u16(style.text.face).u16(uint16_t(style.text.size));
        for (uint16_t part : {style.colour.red, style.colour.green, style.colour.blue})
            out.u16(swapped(part));
    }
    return out.bytes();
}

bool SwapStyleScrap(std::string_view stored, StyleRuns &runs) {
    ByteReader in(stored);
    const size_t count = in.u16();
    if (in.remaining() < count * StyleRunSize) return false;
    StyleRuns read(count);
    for (StyleRun &run : read) {
        run.start = in.i32();
        run.style.lineHeight = in.i16();
        run.style.ascent = in.i16();
        run.style.text.font = in.i16();
        run.style.text.face = in.u16();
        run.style.text.size = in.i16();
        for (uint16_t *part : {&run.style.colour.red, &run.style.colour.green, &run.style.colour.blue})
            *part = uint16_t(swapped(in.u16()));
    }
    if (!in.ok() || !startsGrow(read)) return false;
    runs = std::move(read);
    return true;
}

void QTEClearXStyle(StyleRuns &runs) {
    for (StyleRun &run : runs)
        run.style.text.face &= 0xFF00;
}

// ---- Paragraph styles

SpacingInfo QTEGetSpacingInfo(int index, const ParaStyle &style) {
    return {style.spacing[index], style.units >> 4 * index & 15};
}

void QTESetSpacingInfo(Fixed value, int index, int unit, ParaStyle &style) {
    style.spacing[index] = value;
    style.units = uint16_t((style.units & ~(15 << 4 * index)) | (unit & 15) << 4 * index);
}

int QTEAdjustSpaceLeading(int lineHeight, const ParaStyle &style) {
    const auto [value, unit] = QTEGetSpacingInfo(LineSpacing, style);
    if (unit == UnitLines && value <= 0) return std::max(1, lineHeight);
    const double height = fromFixed(value) * (unit == UnitLines ? lineHeight : 1);
    return std::clamp(int(height + 0.5), 1, 32767);
}

int QTEAddTab(const Tab &tab, ParaStyle &style) {
    if (style.tabs.size() >= ParaStyle::MaxTabs) return -1;
    const auto place = std::upper_bound(style.tabs.begin(), style.tabs.end(), tab,
                                        [](const Tab &a, const Tab &b) { return a.position < b.position; });
    const int index = int(place - style.tabs.begin());
    style.tabs.insert(place, tab);
    return index;
}

void QTERemoveTab(int index, ParaStyle &style) {
    if (index >= 0 && index < int(style.tabs.size())) style.tabs.erase(style.tabs.begin() + index);
}

int QTEReplaceTab(int index, const Tab &tab, ParaStyle &style) {
    if (index < 0 || index >= int(style.tabs.size())) return -1;
    QTERemoveTab(index, style);
    return QTEAddTab(tab, style);
}

int QTEEqualParaStyle(const ParaStyle &a, const ParaStyle &b, int mask) {
    int differ = 0;
    if (a.alignment != b.alignment) differ |= ParaAlignment;
    for (int i = 0; i < 3; ++i) {
        const SpacingInfo x = QTEGetSpacingInfo(i, a), y = QTEGetSpacingInfo(i, b);
        if (x.value != y.value || x.unit != y.unit) differ |= 2 << i;
    }
    if (a.leftIndent != b.leftIndent) differ |= ParaLeftIndent;
    if (a.rightIndent != b.rightIndent) differ |= ParaRightIndent;
    if (a.firstLine != b.firstLine) differ |= ParaFirstLine;
    if (a.tabs != b.tabs) differ |= ParaTabs;
    return mask & ParaAll & ~differ;
}

bool QTEIsDefaultParaStyle(const ParaStyle &style, int alignment, int spacingCode) {
    ParaStyle plain;
    plain.alignment = int16_t(alignment);
    if (spacingCode == SpacingDouble) plain.spacing[LineSpacing] = 0x20000;
    return spacingCode != SpacingOther && QTEEqualParaStyle(style, plain) == ParaAll;
}

void QTEZoomParaStyle(ParaStyle &style, const ZoomProc &zoom) {
    if (!zoom) return;
    for (Fixed *indent : {&style.leftIndent, &style.firstLine, &style.rightIndent})
        *indent = zoom(*indent);
    for (int i = 0; i < 3; ++i)
        if (QTEGetSpacingInfo(i, style).unit != UnitLines) style.spacing[i] = zoom(style.spacing[i]);
    for (Tab &tab : style.tabs)
        tab.position = zoom(tab.position);
}

// ---- Stored paragraph styles

namespace {

// The 272 bytes without the places of tabs that are not there.
void writeParaStyle(const ParaStyle &style, ByteWriter &out) {
    out.u16(style.reserved);
    for (Fixed value : {style.leftIndent, style.firstLine, style.rightIndent})
        out.u32(uint32_t(value));
    for (Fixed value : style.spacing)
        out.u32(uint32_t(value));
    out.u16(uint16_t(style.alignment)).u16(style.units).u16(unsigned(style.tabs.size()));
    for (const Tab &tab : style.tabs) {
        out.u16(uint16_t(tab.kind)).u16(uint16_t(tab.fill)).u16(uint16_t(tab.character));
        out.u16(uint16_t(tab.reserved)).u32(uint32_t(tab.position));
    }
}

ParaStyle readParaStyle(ByteReader &in) {
    ParaStyle style;
    style.reserved = in.u16();
    for (Fixed *value : {&style.leftIndent, &style.firstLine, &style.rightIndent})
        *value = in.i32();
    for (Fixed &value : style.spacing)
        value = in.i32();
    style.alignment = in.i16();
    style.units = in.u16();
    const unsigned tabs = in.u16();
    if (tabs > ParaStyle::MaxTabs) {
        in.fail();
        return style;
    }
    style.tabs.resize(tabs);
    for (Tab &tab : style.tabs) {
        for (int16_t *value : {&tab.kind, &tab.fill, &tab.character, &tab.reserved})
            *value = in.i16();
        tab.position = in.i32();
    }
    return style;
}

constexpr size_t ParaStyleSize = 272;

} // namespace

Bytes QTESwapParaStyle(const ParaStyle &style) {
    ByteWriter out;
    writeParaStyle(style, out);
    out.zeros(ParaStyleSize - out.size());
    return out.bytes();
}

bool QTESwapParaStyle(std::string_view stored, ParaStyle &style) {
    ByteReader in(stored);
    const ParaStyle read = readParaStyle(in);
    if (stored.size() < ParaStyleSize || !in.ok()) return false;
    style = read;
    return true;
}

// ---- Paragraph scraps

ParaRuns QTEParaScrapFromParaStyle(const ParaStyle &style) {
    return {{0, style}};
}

ParaStyle QTEParaScrapToParaStyle(const ParaRuns &scrap) {
    return scrap.empty() ? ParaStyle() : scrap.front().style;
}

bool QTEIsDefaultParaScrap(const ParaRuns &scrap, int alignment, int spacingCode) {
    return std::all_of(scrap.begin(), scrap.end(), [&](const ParaRun &run) {
        return QTEIsDefaultParaStyle(run.style, alignment, spacingCode);
    });
}

int QTEIsEqualParaScrap(const ParaRuns &scrap, const ParaStyle &style, int mask) {
    mask &= ParaAll;
    for (const ParaRun &run : scrap)
        mask = QTEEqualParaStyle(run.style, style, mask);
    return mask;
}

void QTEZoomParaScrap(ParaRuns &scrap, const ZoomProc &zoom) {
    for (ParaRun &run : scrap)
        QTEZoomParaStyle(run.style, zoom);
}

// A 16-bit count, then for each run its 32-bit start and its style without empty places for tabs.
Bytes QTESwapParaScrap(const ParaRuns &scrap) {
    ByteWriter out;
    out.u16(unsigned(scrap.size()));
    for (const ParaRun &run : scrap) {
        out.u32(uint32_t(run.start));
        writeParaStyle(run.style, out);
    }
    return out.bytes();
}

bool QTESwapParaScrap(std::string_view stored, ParaRuns &scrap) {
    ByteReader in(stored);
    ParaRuns read;
    for (unsigned count = in.u16(); count > 0 && in.ok(); --count) {
        const int start = in.i32();
        read.push_back({start, readParaStyle(in)});
    }
    if (!in.ok() || !startsGrow(read)) return false;
    scrap = std::move(read);
    return true;
}

} // namespace toolbox
