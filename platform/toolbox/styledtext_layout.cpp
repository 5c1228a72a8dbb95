#include "platform/toolbox/styledtext_layout.h"

#include <cmath>
#include <unordered_map>

namespace toolbox {

// ---- Fonts

TextStyle characterStyle(const TextStyle &style, std::string_view text, size_t position) {
    if ((style.face & Face::TitleCase) != Face::TitleCase) return style;
    const QChar before = position == 0 ? QChar(u' ') : toQString(text.substr(position - 1, 1)).at(0);
    const bool inWord = before.isLetterOrNumber() || before == u'\'' || before == QChar(0x2019);
    TextStyle result = style;
    result.face = uint16_t((style.face & ~Face::TitleCase) | (inWord ? Face::LowerCase : Face::UpperCase));
    return result;
}

const FontTable &fontTable(const TextStyle &style) {
    static std::unordered_map<uint64_t, FontTable> tables;
    const uint64_t key =
        uint64_t(uint16_t(style.font)) << 32 | uint64_t(uint16_t(style.size)) << 16 | style.face;
    const auto [found, added] = tables.try_emplace(key);
    FontTable &table = found->second;
    if (!added) return table;
    const FontInfo info = fontInfo(style);
    table.ascent = info.ascent;
    table.below = info.descent + info.leading;
    for (int c = 32; c < 256; ++c) { // control characters have no width
        const char character = char(c);
        if (c != 127) table.widths[size_t(c)] = textWidth(style, toQString({&character, 1}));
    }
    return table;
}

// ---- One line

namespace {

constexpr double Slack = 0.01; // sums of widths are not exact
constexpr int Highest = 32767; // of a line; so the height of any text can be counted

// A position within a line where it may end, and what the line is like up to there.
struct Break {
    int end = -1;
    double width = 0;
    int ascent = 0, below = 0;
};

int spacingHeight(const ParaStyle &style, int index, int lineHeight) {
    const auto [value, unit] = QTEGetSpacingInfo(index, style);
    return std::clamp(int(fromFixed(value) * (unit == UnitLines ? lineHeight : 1) + 0.5), 0, Highest);
}

} // namespace

double TextLayout::characterWidth(int position) const {
    const Text &text = m_model.text();
    return fontTable(shape(m_model.styleAt(position).text, size_t(position)))
        .widths[uint8_t(text[size_t(position)])];
}

// From x to where the text behind the tab begins. `seen` grows to the end of what has been looked at.
double TextLayout::tabWidth(int tab, double x, double right, const ParaStyle &style, int &seen) const {
    const auto stop = std::find_if(style.tabs.begin(), style.tabs.end(),
                                   [&](const Tab &t) { return fromFixed(t.position) > x + Slack; });
    const double usual = 36 * m_zoom;
    if (stop == style.tabs.end()) return (std::floor((x + Slack) / usual) + 1) * usual - x;
    const double room = fromFixed(stop->position) - x;
    if (stop->kind == Tab::Left) return room;

    // The other kinds hold the text up to the next tab back, as far as there is room for it.
    const Text &text = m_model.text();
    double width = 0;
    for (int i = tab + 1; i < m_model.length() && width < 2 * room && x + width < right; ++i) {
        const char c = text[size_t(i)];
        seen = std::max(seen, i + 1);
        if (c == '\t' || c == '\r' || (stop->kind == Tab::Character && uint8_t(c) == (stop->character & 255)))
            break;
        width += characterWidth(i);
    }
    return std::max(0.0, room - (stop->kind == Tab::Centre ? width / 2 : width));
}

TextLayout::Filled TextLayout::fill(int start, int top, std::vector<double> *positions) const {
    const Text &text = m_model.text();
    ParaStyle zoomed;
    const ParaStyle &para = paragraph(m_model.paraAt(start), zoomed);
    Filled result;
    Line &line = result.line;
    line.start = start;
    line.top = top;
    line.startsParagraph = m_model.startsParagraph(start);

    double x =
        std::max(0.0, fromFixed(para.leftIndent) + (line.startsParagraph ? fromFixed(para.firstLine) : 0));
    const double right = m_wrap ? m_width - fromFixed(para.rightIndent) + Slack : 1e9;
    const StyleRuns &runs = m_model.styles();
    size_t run = runIndex(runs, start);
    Break here{start, x, 0, 0}, last;
    const FontTable *font = nullptr;
    int i = start, seen = start;
    for (; i < m_model.length() && text[size_t(i)] != '\r'; ++i) {
        const bool nextRun = run + 1 < runs.size() && runs[run + 1].start <= i;
        if (nextRun) ++run;
        const TextStyle &style = runs[run].style.text;
        if (!font || nextRun || (style.face & Face::TitleCase) == Face::TitleCase)
            font = &fontTable(shape(style, size_t(i)));

        const char c = text[size_t(i)];
        const double width = c == '\t' ? tabWidth(i, x, right, para, seen) : font->widths[uint8_t(c)];
        if (c != ' ' && x + width > right && i > start) break;
        if (positions) positions->push_back(x);
        x += width;
        here.ascent = std::max(here.ascent, font->ascent);
        here.below = std::max(here.below, font->below);
        if (c != ' ') here.width = x;
        here.end = i + 1;
        if (c == ' ' || c == '\t' || c == '-') last = here;
    }
    line.seen = std::max(seen, i + 1) - start;
    const bool wraps = i < m_model.length() && text[size_t(i)] != '\r';
    if (wraps && last.end > start) here = last;
    result.end = wraps ? here.end : std::min(i + 1, m_model.length());
    if (here.end == start) { // an empty line is as high as what would be typed into it
        const int typed = start == m_model.length() && start > 0 ? start - 1 : start;
        const TextStyle style = shape(m_model.styleAt(typed).text, size_t(start));
        const FontTable &empty = fontTable(style);
        here.ascent = empty.ascent;
        here.below = empty.below;
    }
    if (positions) {
        positions->push_back(x);
        if (!wraps && result.end > i) positions->push_back(x); // the return
        positions->resize(size_t(result.end - start) + 1);
    }

    const int natural = here.ascent + here.below;
    const int before = line.startsParagraph ? spacingHeight(para, SpaceBefore, natural) : 0;
    const int after = wraps ? 0 : spacingHeight(para, SpaceAfter, natural);
    line.ascent = before + here.ascent;
    line.height = std::min(before + QTEAdjustSpaceLeading(natural, para) + after, Highest);
    line.width = here.width;
    return result;
}

std::vector<double> TextLayout::positions(int index) const {
    const Line &line = m_lines[size_t(index)];
    std::vector<double> x;
    const Filled filled = fill(line.start, line.top, &x);
    ParaStyle zoomed;
    const ParaStyle &para = paragraph(m_model.paraAt(line.start), zoomed);
    const double room = m_width - fromFixed(para.rightIndent) - line.width;
    if (para.alignment == JustLeft || room <= 0) return x;
    if (para.alignment != JustFull) {
        const double by = para.alignment == JustCentre ? room / 2 : room;
        for (double &at : x)
            at += by;
        return x;
    }
    // Full lines: the blanks between words grow, behind the last tab only, so that tab stops hold.
    const Text &text = m_model.text();
    const size_t start = size_t(line.start);
    size_t end = size_t(filled.end);
    if (end == text.size() || text[end - 1] == '\r') return x;
    while (end > start && text[end - 1] == ' ')
        --end;
    const size_t tab = text.substr(start, end - start).rfind('\t');
    const size_t from = tab == Text::npos ? start : start + tab + 1;
    const auto blanks =
        std::count(text.begin() + std::ptrdiff_t(from), text.begin() + std::ptrdiff_t(end), ' ');
    double by = 0;
    for (size_t i = from; i < size_t(filled.end); ++i) {
        if (text[i] == ' ' && i < end) by += room / double(blanks);
        x[i - start + 1] += by;
    }
    return x;
}

// ---- All lines

void TextLayout::setWidth(int width, bool wrap) {
    if (wrap != m_wrap || (wrap && width != m_width)) reset();
    m_width = width;
    m_wrap = wrap;
}

void TextLayout::setZoom(double zoom) {
    if (zoom == m_zoom) return;
    m_zoom = zoom;
    reset();
}

TextStyle TextLayout::shape(const TextStyle &style, size_t position) const {
    TextStyle shape = characterStyle(style, m_model.text(), position);
    if (m_zoom != 1) shape.size = int16_t(std::clamp<long>(std::lround(shape.size * m_zoom), 1, 4000));
    return shape;
}

const ParaStyle &TextLayout::paragraph(const ParaStyle &style, ParaStyle &room) const {
    if (m_zoom == 1) return style;
    room = style;
    QTEZoomParaStyle(room, [this](Fixed points) { return Fixed(std::llround(points * m_zoom)); });
    return room;
}

void TextLayout::reset() {
    m_all = true;
}

void TextLayout::changed(int start, int removed, int added) {
    // One more, for a title's capitals depend on the character before.
    const int end = start + removed + 1, by = added - removed;
    m_to = (m_dirty ? std::max(m_to, end) : end) + by;
    m_from = m_dirty ? std::min(m_from, start) : start;
    m_by = (m_dirty ? m_by : 0) + by;
    m_dirty = true;
}

std::pair<int, int> TextLayout::update() {
    if (!m_all && !m_dirty) return {0, 0};
    size_t first = 0; // line to begin with
    if (m_all) {
        m_lines.clear();
    } else {
        // What has changed may fit into a line above now.
        first = size_t(lineAt(m_from));
        for (size_t line = first; !m_lines[line].startsParagraph;) {
            --line;
            if (m_lines[line].start + m_lines[line].seen > m_from) first = line;
        }
    }

    const int length = m_model.length();
    std::vector<Line> fresh;
    int at = m_all ? 0 : m_lines[first].start, top = m_all ? 0 : m_lines[first].top;
    size_t old = first; // first old line that is still good
    for (bool more = true; more;) {
        const Filled filled = fill(at, top, nullptr);
        fresh.push_back(filled.line);
        more = filled.end < length || (at < length && m_model.startsParagraph(length));
        at = filled.end;
        top += filled.line.height;
        if (m_all || at < m_to || at == length) continue;
        while (old < m_lines.size() && m_lines[old].start + m_by < at)
            ++old;
        if (old < m_lines.size() && m_lines[old].start + m_by == at && m_lines[old].start >= m_to - m_by &&
            m_lines[old].startsParagraph == m_model.startsParagraph(at))
            break;
        if (!more) old = m_lines.size();
    }
    if (at == length) old = m_lines.size();

    if (old < m_lines.size()) {
        const int down = top - m_lines[old].top;
        if (m_by != 0 || down != 0)
            for (size_t i = old; i < m_lines.size(); ++i) {
                m_lines[i].start += m_by;
                m_lines[i].top += down;
            }
    }
    // Lines that came out as they were need not be drawn again.
    size_t same = 0;
    while (!m_all && same + 1 < fresh.size() && first + same + 1 < old && fresh[same + 1].start <= m_from &&
           fresh[same + 1].start == m_lines[first + same + 1].start &&
           fresh[same].height == m_lines[first + same].height)
        ++same;

    const auto begin = m_lines.begin() + std::ptrdiff_t(first);
    const size_t reuse = std::min(old - first, fresh.size());
    const auto rest = std::copy_n(fresh.begin(), reuse, begin);
    if (fresh.size() > reuse)
        m_lines.insert(rest, fresh.begin() + std::ptrdiff_t(reuse), fresh.end());
    else
        m_lines.erase(rest, m_lines.begin() + std::ptrdiff_t(old));
    m_all = m_dirty = false;
    return {int(first + same), int(first + fresh.size())};
}

int TextLayout::naturalWidth() const {
    double width = 1;
    for (const Line &line : m_lines)
        width = std::max(width, line.width + fromFixed(m_model.paraAt(line.start).rightIndent) * m_zoom);
    return int(std::ceil(std::min(width, 32000.0) - Slack));
}

int TextLayout::lineEnd(int line) const {
    return size_t(line) + 1 < m_lines.size() ? m_lines[size_t(line) + 1].start : m_model.length();
}

int TextLayout::lineAt(int position) const {
    return int(runIndex(m_lines, position));
}

int TextLayout::lineAtHeight(int y) const {
    const auto next = std::upper_bound(m_lines.begin(), m_lines.end(), y,
                                       [](int height, const Line &line) { return height < line.top; });
    return next == m_lines.begin() ? 0 : int(next - m_lines.begin()) - 1;
}

} // namespace toolbox
