// Breaks a styled text into lines. After a change only the lines around it are broken again; those behind
// move as they are.
#pragma once

#include "platform/toolbox/styledtext_model.h"

#include <array>

namespace toolbox {

// Widths and heights of one font's characters, measured once.
struct FontTable {
    std::array<double, 256> widths{};
    int ascent = 0, below = 0; // below: descent and leading
};
// The style in which one character is drawn: a title's capitals depend on the character before.
TextStyle characterStyle(const TextStyle &style, std::string_view text, size_t position);
const FontTable &fontTable(const TextStyle &style);

struct Line {
    int start = 0;
    int seen = 0;            // characters from its start on that it depends on; some may be in lines below
    int top = 0, height = 0; // from the text's top
    int ascent = 0;          // from the line's top to its baseline
    double width = 0;        // from the text's left edge to the last character that is no blank
    bool startsParagraph = true;
};

class TextLayout {
public:
    explicit TextLayout(const StyledModel &model) : m_model(model) {}

    // All of the text is laid out again when one of these changes.
    void setWidth(int width, bool wrap);
    void setZoom(double zoom); // sizes and paragraphs are in points
    // How the character there is drawn, in the canvas's units.
    TextStyle shape(const TextStyle &style, size_t position) const;
    // `room` takes the zoomed paragraph, where it is another one.
    const ParaStyle &paragraph(const ParaStyle &style, ParaStyle &room) const;

    void reset(); // everything may have changed
    void changed(int start, int removed, int added);
    // Brings the lines up to date. Returns what looks different now, from line to line (not included);
    // everything behind has moved when the height has changed.
    std::pair<int, int> update();

    const std::vector<Line> &lines() const { return m_lines; }
    int height() const { return m_lines.back().top + m_lines.back().height; }
    int naturalWidth() const; // that the widest line needs, its right indent included
    int lineEnd(int line) const;
    int lineAt(int position) const;
    int lineAtHeight(int y) const; // the nearest one
    // Horizontal positions of the line's characters and of its end, aligned.
    std::vector<double> positions(int line) const;

private:
    struct Filled {
        Line line;
        int end = 0;
    };
    Filled fill(int start, int top, std::vector<double> *positions) const;
    double tabWidth(int tab, double x, double right, const ParaStyle &style, int &seen) const;
    double characterWidth(int position) const;

    const StyledModel &m_model;
    std::vector<Line> m_lines;
    int m_width = 0;
    bool m_wrap = true;
    double m_zoom = 1;
    // The change since update(), in positions of the present text.
    bool m_all = true, m_dirty = false;
    int m_from = 0, m_to = 0, m_by = 0;
};

} // namespace toolbox
