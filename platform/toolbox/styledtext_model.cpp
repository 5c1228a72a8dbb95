#include "platform/toolbox/styledtext_model.h"

namespace toolbox {

namespace {

template <class Run> void shift(std::vector<Run> &runs, size_t from, int by) {
    if (by == 0) return;
    for (size_t i = from; i < runs.size(); ++i)
        runs[i].start += by;
}

template <class Run> size_t firstFrom(const std::vector<Run> &runs, int position) {
    return size_t(std::lower_bound(runs.begin(), runs.end(), position,
                                   [](const Run &run, int at) { return run.start < at; }) -
                  runs.begin());
}

// Exchanges runs[from, to) for others without moving the rest when their number is the same.
template <class Run> void splice(std::vector<Run> &runs, size_t from, size_t to, std::vector<Run> &&with) {
    const size_t same = std::min(to - from, with.size());
    const auto place =
        std::move(with.begin(), with.begin() + std::ptrdiff_t(same), runs.begin() + std::ptrdiff_t(from));
    if (with.size() > same)
        runs.insert(place, std::make_move_iterator(with.begin() + std::ptrdiff_t(same)),
                    std::make_move_iterator(with.end()));
    else
        runs.erase(place, runs.begin() + std::ptrdiff_t(to));
}

// Joins neighbours that are alike, the runs before `from` and at `to` included.
template <class Run> void join(std::vector<Run> &runs, size_t from, size_t to) {
    const auto begin = runs.begin() + std::ptrdiff_t(from > 0 ? from - 1 : 0);
    const auto end = runs.begin() + std::ptrdiff_t(std::min(to + 1, runs.size()));
    runs.erase(std::unique(begin, end, [](const Run &a, const Run &b) { return a.style == b.style; }), end);
}

// The same for one run and the one before it.
template <class Run> void joinAt(std::vector<Run> &runs, size_t i) {
    if (i > 0 && i < runs.size() && runs[i].style == runs[i - 1].style)
        runs.erase(runs.begin() + std::ptrdiff_t(i));
}

// Makes a run start at the position.
template <class Run> size_t split(std::vector<Run> &runs, int position) {
    const size_t i = runIndex(runs, position);
    if (runs[i].start == position) return i;
    Run second = runs[i];
    second.start = position;
    runs.insert(runs.begin() + std::ptrdiff_t(i) + 1, std::move(second));
    return i + 1;
}

template <class Run> std::vector<Run> cut(const std::vector<Run> &runs, int start, int end) {
    const size_t first = runIndex(runs, start);
    std::vector<Run> part(runs.begin() + std::ptrdiff_t(first),
                          runs.begin() + std::ptrdiff_t(std::max(first + 1, firstFrom(runs, end))));
    shift(part, 0, -start);
    part.front().start = 0;
    return part;
}

} // namespace

StyledModel::StyledModel() : m_styles(1), m_paras(1) {}

int StyledModel::paragraphStart(int position) const {
    return position == 0 ? 0 : int(m_text.rfind('\r', size_t(position) - 1) + 1);
}

int StyledModel::paragraphEnd(int position) const {
    const size_t end = m_text.find('\r', size_t(position));
    return end == Text::npos ? length() : int(end) + 1;
}

int StyledModel::replace(int start, int end, const StyledText &with, const CharStyle &style) {
    const int added = int(with.text.size()), by = added - (end - start);
    const bool reshaped = replaceParagraphs(start, end, with);

    StyleRuns runs;
    if (added > 0) {
        if (with.styles.empty())
            runs.push_back({0, style});
        else
            runs.assign(with.styles.begin(),
                        with.styles.begin() + std::ptrdiff_t(firstFrom(with.styles, added)));
        shift(runs, 0, start);
    }
    const size_t first = firstFrom(m_styles, start), last = firstFrom(m_styles, end + 1);
    const bool tail = end < length();
    if (tail) runs.push_back({end + by, m_styles[last - 1].style});
    if (runs.empty() && start == 0) runs.push_back({0, with.styles.empty() ? style : with.styles[0].style});
    const size_t count = runs.size();
    shift(m_styles, last, by);
    splice(m_styles, first, last, std::move(runs));
    // Only at the edges: a table comes back as it was given.
    if (tail) joinAt(m_styles, first + count - 1);
    if (count > 0) joinAt(m_styles, first);
    m_text.replace(size_t(start), size_t(end - start), with.text);
    return reshaped ? paragraphEnd(start + added) : start + added;
}

// Works on the text as it was before the change. True: what follows may belong to another paragraph now.
bool StyledModel::replaceParagraphs(int start, int end, const StyledText &with) {
    const Text &text = with.text;
    const int added = int(text.size()), by = added - (end - start);
    const bool atStart = startsParagraph(start), tailWhole = startsParagraph(end);
    const bool tailEmpty = end == length() || m_text[size_t(end)] == '\r';
    const bool breaks = text.find('\r') != Text::npos;
    const bool ownFirst = !with.paras.empty() && atStart && (breaks || tailEmpty);
    const bool joins = m_text.find('\r', size_t(start)) < size_t(end);

    if (!breaks && !joins && !ownFirst) {
        shift(m_paras, firstFrom(m_paras, start + 1), by);
        return false;
    }
    const ParaStyle here = paraAt(start), tail = paraAt(end);
    ParaRuns runs;
    const auto add = [&](int at, const ParaStyle &style) {
        if (!runs.empty() && runs.back().start == at) runs.pop_back();
        runs.push_back({at, style});
    };
    const auto addOther = [&](int at, const ParaStyle &style) {
        if (runs.empty() || runs.back().start == at || runs.back().style != style) add(at, style);
    };
    if (atStart) add(start, ownFirst ? with.paras[0].style : added == 0 && tailWhole ? tail : here);
    // Runs that come along start where the next paragraph does.
    for (size_t i = ownFirst; i < with.paras.size(); ++i) {
        const size_t before = text.find('\r', size_t(std::max(with.paras[i].start, 1)) - 1);
        if (before == Text::npos) break;
        add(start + int(before) + 1, with.paras[i].style);
    }
    // What stood behind the change: the rest of its paragraph, then the next one.
    if (breaks && text.back() == '\r' && end < length()) addOther(start + added, tailWhole ? tail : here);
    const size_t nextReturn = m_text.find('\r', size_t(end));
    const int next = nextReturn == Text::npos ? length() + 1 : int(nextReturn) + 1;
    if (nextReturn != Text::npos) addOther(next + by, paraAt(next));

    const size_t first = firstFrom(m_paras, atStart ? start : start + 1), last = firstFrom(m_paras, next + 1);
    shift(m_paras, last, by);
    splice(m_paras, first, last, std::move(runs));
    joinAt(m_paras, first);
    return true;
}

StyledText StyledModel::copy(int start, int end) const {
    // The last paragraph may be empty and still have its own style.
    return {m_text.substr(size_t(start), size_t(end - start)), cut(m_styles, start, end),
            cut(m_paras, start, end == length() ? end + 1 : end)};
}

void StyledModel::restyle(int start, int end, const std::function<void(CharStyle &)> &change) {
    if (start >= end) return;
    const size_t first = split(m_styles, start);
    const size_t last = end < length() ? split(m_styles, end) : m_styles.size();
    for (size_t i = first; i < last; ++i)
        change(m_styles[i].style);
    join(m_styles, first, last);
}

std::pair<int, int> StyledModel::restyleParagraphs(int start, int end,
                                                   const std::function<void(ParaStyle &)> &change) {
    // A range to the end of the text holds the last paragraph, even when that is empty.
    const bool toLast = end == length();
    if (end > start && !toLast && startsParagraph(end)) --end;
    start = paragraphStart(start);
    end = paragraphEnd(end);
    const size_t first = split(m_paras, start);
    const bool toEnd = toLast || (end == length() && !startsParagraph(end));
    const size_t last = toEnd ? m_paras.size() : split(m_paras, end);
    for (size_t i = first; i < last; ++i)
        change(m_paras[i].style);
    join(m_paras, first, last);
    return {start, end};
}

void StyledModel::setEmptyStyle(const CharStyle &style) {
    m_styles = {{0, style}};
}

} // namespace toolbox
