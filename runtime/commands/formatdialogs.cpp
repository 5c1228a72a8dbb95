#include "runtime/commands/formatdialogs.h"

#include "platform/toolbox/colours.h"
#include "platform/toolbox/fonts.h"
#include "runtime/windows/texttarget.h"

#include <QLocale>
#include <algorithm>
#include <cmath>

namespace commands {
namespace {

using dialogs::Dialog;

constexpr double PointsPerCentimetre = 72 / 2.54;
constexpr double LeastTab = 0.01;

TextTarget &target() { // of the window in front
    return textTarget(frontWindow());
}

constexpr int Ok = 1, Cancel = 2; // in all of them
constexpr int Words = 3002, OtherSize = 1, Capitals = 2, SmallLetters = 3, Initials = 4, SampleText = 5,
              FirstUnit = 6;
// Indents that leave no room, as they are told
constexpr int16_t LeftTooWide = 3600, RightTooWide = 3601, FirstLineOutside = 3602;

// Lengths are shown as on the window's ruler.
struct Unit {
    double points, widest;
};
const Unit &unit() {
    static constexpr Unit all[] = {{72, 111}, {PointsPerCentimetre, 281}, {1, 8000}};
    return all[frontWindow() ? int(frontWindow()->rulerUnit()) : 1];
}
Text unitName() {
    constexpr int Names = 19;
    return GetIndString(Names, 3 + (frontWindow() ? int(frontWindow()->rulerUnit()) : 1));
}
double toUnit(Fixed points) {
    return fromFixed(points) / unit().points;
}
Fixed fromUnit(double value) {
    return toFixed(value * unit().points);
}

// ---- Characters

constexpr int TextFormatDialog = 5010, FontPopup = 3, SizePopup = 4, ColourButton = 5, ParagraphButton = 6;
constexpr int PlainBox = 7, FirstFace = 8, LastFace = 19, CasePopup = 37, Sample = 23;
constexpr uint16_t FaceOfBox[] = {Face::Bold,          Face::Italic,          Face::Underline,
                                  Face::WordUnderline, Face::DoubleUnderline, Face::Condensed,
                                  Face::Extended,      Face::StrikeThrough,   Face::SmallCapitals,
                                  Face::Superscript,   Face::Subscript};
// Boxes of which one at most is on
constexpr std::pair<int, int> Groups[] = {{10, 12}, {13, 14}, {17, 18}};

class TextDialog {
public:
    TextDialog() : m_dialog(TextFormatDialog), m_fonts(installedFonts()) {
        const int same = target().style(StyleFont | StyleFace | StyleSize | StyleColour, m_style);
        std::vector<Dialog::Choice> fonts;
        for (const QString &font : m_fonts)
            fonts.emplace_back(toText(font));
        const QString name = fontName(m_style.text.font);
        m_font = same & StyleFont ? int(m_fonts.indexOf(name)) + 1 : 0; // one that is missing here stays too
        m_dialog.setChoices(FontPopup, fonts, m_font);
        m_sizes.assign(std::begin(Sizes), std::end(Sizes));
        m_size = same & StyleSize ? m_style.text.size : 0;
        showSizes(m_size);
        m_dialog.setColours(ColourButton, toColour(m_style.colour));
        if (!(same & StyleColour)) m_dialog.setUndecided(ColourButton);
        m_colour = m_dialog.choice(ColourButton);
        const Faces faces = target().faces();
        showFaces(faces);
        m_faces = shownFaces();
        m_dialog.setDraw(Sample,
                         [this](Canvas &canvas, const Rect16 &box, bool) { drawSample(canvas, box); });
    }

    // The item that ended it.
    int run() {
        for (;;) {
            const int item = m_dialog.next();
            if (item == Cancel) return item;
            if (item >= PlainBox && item <= LastFace) tick(item);
            if (item == CasePopup) m_dialog.setChecked(LastFace), tick(LastFace);
            if (item == SizePopup && m_dialog.choice(SizePopup) == int(m_sizes.size()) + 2)
                showSizes(sizeDialog(m_chosenSize).value_or(m_chosenSize));
            read();
            if (item == Ok || item == ParagraphButton) return item;
            m_dialog.redraw(Sample);
        }
    }
    void apply() {
        int mask = 0;
        if (m_dialog.choice(FontPopup) != m_font) mask |= StyleFont;
        if (m_chosenSize != m_size) mask |= StyleSize;
        if (m_dialog.choice(ColourButton) != m_colour) mask |= StyleColour;
        const Faces now = shownFaces();
        auto without = uint16_t(m_faces.any & ~now.any);
        if (now.any & Face::TitleCase) without &= uint16_t(~Face::TitleCase); // the new one takes its place
        CharStyle style = m_style;
        style.text.face = uint16_t(now.all & ~m_faces.all);
        // The letter cases are one choice of several bits.
        if ((now.all ^ m_faces.all) & Face::TitleCase) style.text.face |= now.all & Face::TitleCase;
        if (style.text.face) mask |= StyleFace;
        if (mask || without) target().setStyle(mask, style, without);
    }

private:
    void showSizes(int size) { // 0: several
        m_chosenSize = size;
        if (size && std::ranges::count(m_sizes, size) == 0) {
            m_sizes.push_back(size);
            std::ranges::sort(m_sizes);
        }
        std::vector<Dialog::Choice> choices;
        for (const int each : m_sizes)
            choices.emplace_back(Text(std::to_string(each)));
        choices.emplace_back("-");
        choices.emplace_back(GetIndString(Words, OtherSize));
        m_dialog.setChoices(SizePopup, choices,
                            size ? int(std::ranges::find(m_sizes, size) - m_sizes.begin()) + 1 : 0);
    }
    void showFaces(const Faces &faces) {
        const auto show = [&](int item, int face) {
            m_dialog.setChecked(item, (faces.all & face) != 0);
            if ((faces.all & face) != (faces.any & face)) m_dialog.setUndecided(item);
        };
        for (int i = 0; i < int(std::size(FaceOfBox)); ++i)
            show(FirstFace + i, FaceOfBox[i]);
        show(LastFace, Face::TitleCase);
        m_dialog.setChoices(
            CasePopup,
            {GetIndString(Words, Capitals), GetIndString(Words, SmallLetters), GetIndString(Words, Initials)},
            m_dialog.isUndecided(LastFace) ? 0 : std::max(1, (faces.all & Face::TitleCase) >> 4));
        m_dialog.setChecked(PlainBox, faces.any == Face::Plain);
    }
    Faces shownFaces() const {
        Faces faces{0, 0};
        const auto add = [&](int item, int face) {
            if (m_dialog.checked(item)) faces.all |= uint16_t(face);
            if (m_dialog.checked(item) || m_dialog.isUndecided(item)) faces.any |= uint16_t(face);
        };
        for (int i = 0; i < int(std::size(FaceOfBox)); ++i)
            add(FirstFace + i, FaceOfBox[i]);
        add(LastFace,
            m_dialog.isUndecided(LastFace) ? int(Face::TitleCase) : m_dialog.choice(CasePopup) << 4);
        return faces;
    }
    void tick(int item) {
        if (item == PlainBox) return showFaces({0, 0});
        for (const auto &[first, last] : Groups)
            if (item >= first && item <= last && m_dialog.checked(item))
                for (int other = first; other <= last; ++other)
                    if (other != item) m_dialog.setChecked(other, false);
        if (m_dialog.checked(LastFace) && m_dialog.choice(CasePopup) == 0) m_dialog.setChoice(CasePopup, 1);
        m_dialog.setChecked(PlainBox, shownFaces().any == Face::Plain);
    }
    void read() { // for the sample
        if (const int font = m_dialog.choice(FontPopup)) m_style.text.font = fontNumber(m_fonts[font - 1]);
        if (const int size = m_dialog.choice(SizePopup); size >= 1 && size <= int(m_sizes.size()))
            m_chosenSize = m_style.text.size = int16_t(m_sizes[size_t(size) - 1]);
        m_style.text.face = shownFaces().all;
        if (const int colour = m_dialog.choice(ColourButton)) m_style.colour = toRgb(PaletteColourAt(colour));
    }
    void drawSample(Canvas &canvas, const Rect16 &box) {
        const Text sample = GetIndString(Words, SampleText);
        const FontInfo font = fontInfo(m_style.text);
        canvas.backColor(White); // as most fields are, whatever the desktop's colours
        canvas.eraseRect(box);
        canvas.textStyle(m_style.text);
        canvas.foreColor(toColour(m_style.colour));
        const int width = int(textWidth(m_style.text, sample)), height = font.ascent + font.descent;
        canvas.moveTo(std::max<int>(box.left + 4, (box.left + box.right - width) / 2),
                      (box.top + box.bottom - height) / 2 + font.ascent);
        canvas.drawString(sample);
        canvas.foreColor(Black);
    }

    CharStyle m_style; // the first letter's, as it would be now
    Dialog m_dialog;
    QStringList m_fonts;
    std::vector<int> m_sizes;
    int m_font = 0, m_size = 0, m_colour = 0; // as they were; 0: they differ
    int m_chosenSize = 0;
    Faces m_faces;
};

// ---- Paragraphs

constexpr int ParagraphFormatDialog = 5023, FirstAlignment = 6, LastAlignment = 9;
constexpr int LeftIndent = 27, RightIndent = 28, FirstLine = 29, ApplyParagraph = 19, TabsButton = 20;
constexpr int UnitItems[] = {3, 4, 5}, SpacingItems[] = {15, 16, 17};
constexpr double MostSpacing[] = {31.25, 500, 6.9, 17.6};            // by unit
constexpr double PointsPerUnit[] = {16, 1, 72, PointsPerCentimetre}; // a line counts as 16 points

double widest() { // room for a line, in points
    const int width = target().lines().width();
    return width > 0 && frontWindow() ? width / frontWindow()->drawing().zoom : 32767;
}

class ParagraphDialog {
public:
    ParagraphDialog() : m_dialog(ParagraphFormatDialog, {unitName()}) {
        const int same = target().paragraph(ParaAll, m_style);
        const auto keep = [&](int item, int mask) { // what is shown, to know what has been changed
            if (!(same & mask)) m_dialog.setUndecided(item);
            m_shown.push_back({item, mask, m_dialog.text(item)});
        };
        for (const auto &[item, value, mask] : {std::tuple(LeftIndent, m_style.leftIndent, ParaLeftIndent),
                                                std::tuple(RightIndent, m_style.rightIndent, ParaRightIndent),
                                                std::tuple(FirstLine, m_style.firstLine, ParaFirstLine)}) {
            m_dialog.setRealRange(item, item == FirstLine ? -unit().widest : 0, unit().widest, 2);
            m_dialog.setReal(item, toUnit(value));
            keep(item, mask);
        }
        for (int i = 0; i < 3; ++i) {
            const SpacingInfo info = QTEGetSpacingInfo(i, m_style);
            m_units[i] = std::clamp(info.unit, 0, 3);
            std::vector<Dialog::Choice> units;
            for (int unit = 0; unit < 4; ++unit)
                units.emplace_back(GetIndString(Words, FirstUnit + unit));
            m_dialog.setChoices(UnitItems[i], units, m_units[i] + 1);
            show(i, fromFixed(info.value) / (m_units[i] == UnitLines ? 1 : PointsPerUnit[m_units[i]]));
            keep(SpacingItems[i], 2 << i);
        }
        const auto at = std::ranges::find(Alignments, int(m_style.alignment));
        m_dialog.setChecked(FirstAlignment +
                            int(at == std::end(Alignments) ? 0 : at - std::begin(Alignments)));
        if (!(same & ParaAlignment)) m_dialog.setUndecided(FirstAlignment);
        m_alignment = m_dialog.radio(FirstAlignment, LastAlignment);
        m_dialog.selectText(SpacingItems[0]);
    }

    int run() {
        bool applied = false;
        for (;;) {
            const int item = m_dialog.next();
            for (int i = 0; i < 3; ++i)
                if (item == UnitItems[i]) changeUnit(i);
            const bool confirms = item == Ok || item == TabsButton || item == ApplyParagraph;
            const int mask = confirms ? changed() : 0;
            if (item != Cancel && (!confirms || !read(mask))) continue;
            if (applied) target().undo(); // one step, however often it is tried
            applied = mask && target().setParagraph(mask, m_style) == 0;
            if (item != ApplyParagraph) return item;
        }
    }

private:
    void show(int index, double value) {
        m_dialog.setRealRange(SpacingItems[index], 0, MostSpacing[m_units[index]], 2);
        m_dialog.setReal(SpacingItems[index], value);
    }
    void changeUnit(int index) {
        const int unit = m_dialog.choice(UnitItems[index]) - 1, item = SpacingItems[index];
        if (unit < 0 || unit == m_units[index]) return;
        const bool undecided = m_dialog.isUndecided(item);
        const double points = m_dialog.real(item) * PointsPerUnit[m_units[index]];
        m_units[index] = unit;
        show(index, std::min(points / PointsPerUnit[unit], MostSpacing[unit]));
        if (undecided) m_dialog.setUndecided(item);
        m_dialog.selectText(item);
    }
    int changed() const {
        int mask = 0;
        for (const auto &[item, its, text] : m_shown)
            if (!m_dialog.isUndecided(item) && m_dialog.text(item) != text) mask |= its;
        if (m_dialog.radio(FirstAlignment, LastAlignment) != m_alignment) mask |= ParaAlignment;
        return mask;
    }
    bool refuse(int16_t code, int item) {
        questions().report({code, {}, {}});
        m_dialog.selectText(item);
        return false;
    }
    bool read(int mask) {
        const double width = widest() / unit().points;
        const double left = m_dialog.real(LeftIndent), right = m_dialog.real(RightIndent),
                     first = m_dialog.real(FirstLine);
        if (mask & ParaIndents) {
            if (left > width) return refuse(LeftTooWide, LeftIndent);
            if (right > width - left) return refuse(RightTooWide, RightIndent);
            if (first < 0 && -first > left && !m_dialog.isUndecided(LeftIndent))
                return refuse(FirstLineOutside, FirstLine);
        }
        m_style.leftIndent = fromUnit(left);
        m_style.rightIndent = fromUnit(right);
        m_style.firstLine = fromUnit(first);
        for (int i = 0; i < 3; ++i) {
            const double value = m_dialog.real(SpacingItems[i]);
            QTESetSpacingInfo(toFixed(m_units[i] == UnitLines ? value : value * PointsPerUnit[m_units[i]]), i,
                              m_units[i], m_style);
        }
        m_style.alignment =
            int16_t(Alignments[std::max(0, m_dialog.radio(FirstAlignment, LastAlignment) - FirstAlignment)]);
        return true;
    }

    struct Shown {
        int item, mask;
        Text text;
    };
    ParaStyle m_style;
    Dialog m_dialog;
    std::vector<Shown> m_shown;
    int m_alignment = 0; // 0: they differ
    int m_units[3] = {};
};

// ---- Tab stops

constexpr int TabStopsDialog = 5024;
constexpr int ApplyTabs = 3, ClearTab = 4, LeftTab = 5, CharacterTab = 8, TabList = 9, AlignOn = 10,
              Position = 14, FillWith = 15, AddTab = 20, ChangeTab = 23;
constexpr int16_t TabKinds[] = {Tab::Left, Tab::Right, Tab::Centre, Tab::Character}; // items 5 to 8

class TabsDialog {
public:
    TabsDialog(const ParaStyle &style, int stop) : m_style(style), m_dialog(TabStopsDialog, {unitName()}) {
        m_dialog.setRealRange(Position, 0, unit().widest, 3);
        m_dialog.setMaxLength(AlignOn, 1);
        m_dialog.setMaxLength(FillWith, 1);
        m_dialog.setChecked(LeftTab);
        fill(std::min(std::max(0, stop), int(m_style.tabs.size()) - 1));
    }

    bool run() {
        bool applied = false;
        const auto apply = [&] {
            if (applied) target().undo();
            applied = m_changed && target().setParagraph(ParaTabs, m_style) == 0;
        };
        for (;;) {
            enable();
            switch (const int item = m_dialog.next()) {
            case Ok:
                if (m_dialog.real(Position) >= LeastTab && tabAt(typed().position) < 0 && canAdd())
                    add();
                else if (tabAt(typed().position) == selected() && selected() >= 0)
                    change();
                apply();
                return true;
            case Cancel:
                if (applied) target().undo();
                return false;
            case ApplyTabs:
                apply();
                break;
            case AddTab:
                tabAt(typed().position) < 0 ? add() : questions().report(Fail::TabInUse);
                break;
            case ChangeTab:
                if (const int at = tabAt(typed().position); at < 0 || at == selected())
                    change();
                else
                    questions().report(Fail::TabInUse);
                break;
            case ClearTab:
                QTERemoveTab(selected(), m_style);
                m_changed = true;
                fill(int(m_style.tabs.size()) - 1);
                break;
            case TabList:
                show(selected());
                break;
            case CharacterTab:
                m_dialog.selectText(AlignOn);
                break;
            default:
                if (item == 0) return false;
            }
        }
    }

private:
    int selected() { return m_dialog.list(TabList)->selected(); }
    bool canAdd() const { return m_style.tabs.size() < ParaStyle::MaxTabs; }
    // Compared as they are shown.
    int tabAt(Fixed position) const {
        const auto same = [&](const Tab &tab) {
            return std::abs(toUnit(tab.position) - toUnit(position)) < 0.0005;
        };
        const auto found = std::ranges::find_if(m_style.tabs, same);
        return found == m_style.tabs.end() ? -1 : int(found - m_style.tabs.begin());
    }
    Tab typed() const {
        const auto character = [&](int item) {
            const Text text = m_dialog.text(item);
            return int16_t(text.empty() || text == " " ? 0 : uint8_t(text[0]));
        };
        Tab tab;
        tab.kind = TabKinds[std::max(0, m_dialog.radio(LeftTab, CharacterTab) - LeftTab)];
        tab.fill = character(FillWith);
        tab.character = tab.kind == Tab::Character ? character(AlignOn) : int16_t(0);
        tab.position = fromUnit(m_dialog.real(Position));
        return tab;
    }
    void add() {
        m_changed = true;
        fill(QTEAddTab(typed(), m_style));
    }
    void change() { // what is shown of a stop is less than what it is
        const Tab &now = m_style.tabs[size_t(selected())], wanted = typed();
        if (now.kind == wanted.kind && now.fill == wanted.fill && tabAt(wanted.position) == selected() &&
            (now.kind != Tab::Character || now.character == wanted.character))
            return;
        m_changed = true;
        fill(QTEReplaceTab(selected(), wanted, m_style));
    }
    void fill(int select) {
        std::vector<dialogs::Row> rows;
        for (const Tab &tab : m_style.tabs)
            rows.push_back({{toText(QLocale(QLocale::Italian).toString(toUnit(tab.position), 'f', 3))}});
        m_dialog.list(TabList)->setRows(std::move(rows));
        show(select);
    }
    void show(int index) {
        m_dialog.list(TabList)->select(index);
        const bool exists = index >= 0 && index < int(m_style.tabs.size());
        const Tab tab = exists ? m_style.tabs[size_t(index)] : Tab();
        if (exists)
            m_dialog.setChecked(LeftTab + int(std::ranges::find(TabKinds, tab.kind) - std::begin(TabKinds)));
        const char separator =
            frontWindow() ? frontWindow()->document().formatsInUse().decimalSeparator : ',';
        m_dialog.setText(AlignOn, Text(1, tab.character ? char(tab.character) : separator));
        m_dialog.setText(FillWith, tab.fill ? Text(1, char(tab.fill)) : Text());
        m_dialog.setReal(Position, toUnit(tab.position));
        m_dialog.selectText(Position);
    }
    void enable() {
        const bool placed = m_dialog.real(Position) >= LeastTab, chosen = selected() >= 0;
        m_dialog.enable(ClearTab, chosen);
        m_dialog.enable(AddTab, placed && canAdd());
        m_dialog.enable(ChangeTab, placed && chosen);
        m_dialog.enable(AlignOn, m_dialog.checked(CharacterTab));
        m_dialog.enable(FillWith, placed);
    }

    ParaStyle m_style; // where paragraphs differ, the first one's
    Dialog m_dialog;
    bool m_changed = false;
};

} // namespace

std::optional<int> sizeDialog(int size) {
    constexpr int SizeDialog = 5027, Size = 3, Smallest = 1, Largest = 500;
    Dialog dialog(SizeDialog);
    dialog.setRange(Size, Smallest, Largest);
    dialog.setNumber(Size, size);
    if (size == 0) dialog.setUndecided(Size);
    dialog.selectText(Size);
    for (;;) {
        const int item = dialog.next();
        if (item == Ok && !dialog.isUndecided(Size)) return dialog.number(Size);
        if (item != Size) return {};
    }
}

bool textDialog() {
    int item = 0;
    {
        TextDialog dialog;
        item = dialog.run();
        if (item == Cancel) return false;
        dialog.apply();
    }
    return item != ParagraphButton || paragraphDialog();
}

bool paragraphDialog() {
    const int item = ParagraphDialog().run();
    return item == TabsButton ? tabsDialog() : item == Ok;
}

bool tabsDialog(int stop) {
    ParaStyle style;
    target().paragraph(ParaAll, style);
    return TabsDialog(style, stop).run();
}

} // namespace commands
