// A text with its runs, without a thought for how it looks. Every change is one replace() or restyle().
#pragma once

#include "platform/toolbox/styledtext.h"

#include <algorithm>

namespace toolbox {

// The run that holds a position.
template <class Run> size_t runIndex(const std::vector<Run> &runs, int position) {
    const auto next = std::upper_bound(runs.begin(), runs.end(), position,
                                       [](int at, const Run &run) { return at < run.start; });
    return size_t(next - runs.begin()) - 1;
}

// What every table of runs must be like; an empty one is.
template <class Run> bool startsGrow(const std::vector<Run> &runs) {
    const auto wrong = [](const Run &a, const Run &b) { return a.start >= b.start; };
    return runs.empty() ||
           (runs[0].start == 0 && std::adjacent_find(runs.begin(), runs.end(), wrong) == runs.end());
}

class StyledModel {
public:
    StyledModel();

    const Text &text() const { return m_text; }
    int length() const { return int(m_text.size()); }
    const StyleRuns &styles() const { return m_styles; } // never empty
    const ParaRuns &paras() const { return m_paras; }    // the same
    const CharStyle &styleAt(int position) const { return m_styles[runIndex(m_styles, position)].style; }
    const ParaStyle &paraAt(int position) const { return m_paras[runIndex(m_paras, position)].style; }

    bool startsParagraph(int position) const { return position == 0 || m_text[size_t(position) - 1] == '\r'; }
    int paragraphStart(int position) const;
    int paragraphEnd(int position) const; // behind its return

    // The new text has the runs that come with it (they must grow from 0), or `style` where there are none,
    // and belongs to the paragraph it is put into. A paragraph that comes with its own style keeps it unless
    // it joins one that is already there; deleting whole paragraphs leaves the next one as it was.
    // Returns how far, from `start`, the text may have come to look different.
    int replace(int start, int end, const StyledText &with, const CharStyle &style);
    StyledText copy(int start, int end) const;

    void restyle(int start, int end, const std::function<void(CharStyle &)> &change);
    // Changes all paragraphs that hold a part of the range, and returns their whole range.
    std::pair<int, int> restyleParagraphs(int start, int end, const std::function<void(ParaStyle &)> &change);
    void setEmptyStyle(const CharStyle &style); // of an empty text

private:
    bool replaceParagraphs(int start, int end, const StyledText &with);

    Text m_text;
    StyleRuns m_styles;
    ParaRuns m_paras; // every start starts a paragraph
};

} // namespace toolbox
