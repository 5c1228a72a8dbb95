// The Format menu: how the selected text looks.
#include "platform/toolbox/colours.h"
#include "platform/toolbox/fonts.h"
#include "runtime/commands/formatdialogs.h"

#include <algorithm>
#include <map>

namespace commands {

namespace {

// Of the window in front.
TextTarget &target() {
    return textTarget(frontWindow());
}

bool canFormat(const CommandCall &) {
    return target().canFormat();
}

Failure done(int16_t code) {
    return {code, {}, {}};
}

CharStyle current(int mask, int &same) {
    CharStyle style;
    same = target().style(mask, style);
    return style;
}

// ---- Fonts, sizes and colours

int16_t fontOf(int item) {
    const Menu *menu = Menus::GetMHandle(Do::FontMenu);
    return menu ? fontNumber(menu->itemText(item).replace("&&", "&")) : int16_t(ApplicationFont);
}

Failure setFont(CommandCall &call) {
    CharStyle style;
    style.text.font = fontOf(call.item);
    return done(target().setStyle(StyleFont, style));
}
bool isFont(const CommandCall &call) {
    int same = 0;
    const CharStyle style = current(StyleFont, same);
    return same & StyleFont && fontOf(call.item) == style.text.font;
}

Failure applySize(int size, int mask = StyleSize) {
    CharStyle style;
    style.text.size = int16_t(size);
    return done(target().setStyle(mask, style));
}

int sizeTyped = 12; // last; it stays in the menu

int sizeNow() {
    int same = 0;
    const CharStyle style = current(StyleSize, same);
    return same & StyleSize ? style.text.size : 0;
}

Failure setSize(CommandCall &call) {
    if (call.item >= 1 && call.item <= int(std::size(Sizes))) return applySize(Sizes[call.item - 1]);
    const int now = sizeNow();
    const std::optional<int> size = sizeDialog(now);
    if (!size) return Fail::Stopped;
    sizeTyped = *size;
    if (Menu *menu = Menus::GetMHandle(Do::SizeMenu)) {
        constexpr int Words = 0, Other = 10;
        menu->setItemText(Do::LastSize.item, toQString(GetIndString(Words, Other)) + QString::number(*size));
        menu->hideItem(Do::LastSize.item, false);
    }
    return *size == now ? Failure() : applySize(*size);
}
Failure setLastSize(CommandCall &) {
    return applySize(sizeTyped);
}
bool isLastSize(const CommandCall &) {
    return sizeNow() == sizeTyped;
}
bool isSize(const CommandCall &call) {
    return call.item >= 1 && call.item <= int(std::size(Sizes)) && Sizes[call.item - 1] == sizeNow();
}

template <int by> Failure addSize(CommandCall &) {
    return applySize(by, StyleAddSize);
}
template <bool larger> Failure nextSize(CommandCall &) {
    const int size = sizeNow();
    if (size == 0) return applySize(larger ? 2 : -2, StyleAddSize);
    const auto at = larger ? std::ranges::upper_bound(Sizes, size) : std::ranges::lower_bound(Sizes, size);
    if (at == (larger ? std::end(Sizes) : std::begin(Sizes))) return {};
    return applySize(larger ? *at : at[-1]);
}

Failure setColour(CommandCall &call) {
    CharStyle style;
    const std::optional<Colour> colour = dialogs::chosenColour(call.item);
    if (!colour) return Fail::Stopped;
    style.colour = toRgb(*colour);
    return done(target().setStyle(StyleColour, style));
}
bool isColour(const CommandCall &call) {
    int same = 0;
    const CharStyle style = current(StyleColour, same);
    return same & StyleColour && call.item <= PaletteColours &&
           toRgb(PaletteColourAt(call.item)) == style.colour;
}

// ---- Faces

uint16_t faceOf(int item) {
    static const std::map<int, uint16_t> faces{
        {1, Face::Plain},          {2, Face::Bold},          {3, Face::Italic},
        {4, Face::Underline},      {5, Face::WordUnderline}, {6, Face::DoubleUnderline},
        {7, Face::Condensed},      {8, Face::Extended},      {9, Face::StrikeThrough},
        {10, Face::SmallCapitals}, {12, Face::UpperCase},    {13, Face::LowerCase},
        {14, Face::TitleCase},     {16, Face::Superscript},  {17, Face::Subscript},
        {18, Face::Superscript}};
    const auto found = faces.find(item);
    return found == faces.end() ? uint16_t(Face::Plain) : found->second;
}

Failure setFace(CommandCall &call) {
    CharStyle style;
    style.text.face = faceOf(call.item);
    return done(target().setStyle(style.text.face ? StyleFace | StyleToggle : StyleFace, style));
}
bool isFace(const CommandCall &call) {
    int same = 0;
    const CharStyle style = current(StyleFace, same);
    if (!(same & StyleFace)) return false;
    const uint16_t face = faceOf(call.item), now = style.text.face;
    if (face == Face::Plain) return now == Face::Plain;
    return face & Face::TitleCase ? (now & Face::TitleCase) == face : now & face;
}

// ---- Paragraphs

int alignmentOfItem(int item) { // the hidden ones are for keys
    return Alignments[(item >= 9 ? item - 9 : item - 1) & 3];
}

Failure setAlignment(CommandCall &call) {
    ParaStyle style;
    style.alignment = int16_t(alignmentOfItem(call.item));
    return done(target().setParagraph(ParaAlignment, style));
}
bool isAlignment(const CommandCall &call) {
    ParaStyle style;
    return target().paragraph(ParaAlignment, style) & ParaAlignment &&
           style.alignment == alignmentOfItem(call.item);
}

template <int lines> Failure setSpacing(CommandCall &) {
    ParaStyle style;
    style.spacing[LineSpacing] = toFixed(lines);
    return done(target().setParagraph(ParaSpacing, style));
}
template <SpacingCode code> bool isSpacing(const CommandCall &) {
    constexpr int OfLines = 2 << LineSpacing; // of what ParaSpacing stands for
    ParaStyle style;
    if (!(target().paragraph(OfLines, style) & OfLines)) return false;
    const SpacingInfo lines = QTEGetSpacingInfo(LineSpacing, style);
    const bool wanted =
        code == SpacingDouble ? lines.value == toFixed(2) : lines.value == toFixed(1) || lines.value == 0;
    return lines.unit == UnitLines && wanted;
}

Failure changeTabStop(CommandCall &call) {
    return done(tabsDialog(call.item - Do::FirstTabStop.item) ? 0 : 1);
}

template <bool (*dialog)()> Failure run(CommandCall &) {
    return done(dialog() ? 0 : 1);
}

} // namespace

void addFormatCommands() {
    constexpr uint32_t InText = Needs::Window;
    static const CommandRow rows[] = {
        {{Do::FontMenu, 0}, InText, {}, canFormat, setFont, isFont},
        {{Do::SizeMenu, 0}, InText, {}, canFormat, setSize, isSize},
        {Do::OtherSize, InText, {}, canFormat, setSize, nullptr},
        {Do::LastSize, InText, {}, canFormat, setLastSize, isLastSize},
        {{Do::StyleMenu, 0}, InText, {}, canFormat, setFace, isFace},
        {{Do::ColourMenu, 0}, InText, {}, canFormat, setColour, isColour},
        {Do::SingleSpacing, InText, {}, canFormat, setSpacing<1>, isSpacing<SpacingSingle>},
        {Do::DoubleSpacing, InText, {}, canFormat, setSpacing<2>, isSpacing<SpacingDouble>},
        {Do::ParagraphFormat, InText, {}, canFormat, run<paragraphDialog>, nullptr},
        {{Do::SpacingMenu, 0}, InText, {}, canFormat, changeTabStop, nullptr},
        {Do::TextFormat, InText, {}, canFormat, run<textDialog>, nullptr},
        {Do::TextLarger, InText, {}, canFormat, addSize<1>, nullptr},
        {Do::TextSmaller, InText, {}, canFormat, addSize<-1>, nullptr},
        {Do::NextLargerSize, InText, {}, canFormat, nextSize<true>, nullptr},
        {Do::NextSmallerSize, InText, {}, canFormat, nextSize<false>, nullptr},
    };
    addCommands(rows);
    for (const int item : {1, 2, 3, 4, 9, 10, 11, 12}) {
        const CommandRow row{{Do::AlignmentMenu, item}, InText, {}, canFormat, setAlignment, isAlignment};
        addCommands({&row, 1});
    }
}

} // namespace commands
