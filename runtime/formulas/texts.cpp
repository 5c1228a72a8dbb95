// Functions of texts. Positions count characters from 1.
#include "runtime/formulas/evaluation.h"

#include <algorithm>

namespace formulas {
namespace {

constexpr size_t MostWords = 64000;

size_t within(int32_t number, size_t limit) {
    return size_t(std::clamp<int64_t>(number, 0, int64_t(limit)));
}

void mergeDown(Evaluation &e, int times) {
    while (times-- > 0)
        e.mergeDown();
}

void left(Evaluation &e) {
    const int32_t count = e.integer(e.top());
    Text &text = e.text(e.top(1));
    text.resize(within(count, text.size()));
    e.mergeDown();
}

void right(Evaluation &e) {
    const int32_t count = e.integer(e.top());
    Text &text = e.text(e.top(1));
    text.erase(0, text.size() - within(count, text.size()));
    e.mergeDown();
}

void middle(Evaluation &e) {
    const int32_t size = e.integer(e.top()), start = e.integer(e.top(1));
    Text &text = e.text(e.top(2));
    const size_t from = within(std::max(start, 1) - 1, text.size());
    text = text.substr(from, within(size, text.size() - from));
    mergeDown(e, 2);
}

void replace(Evaluation &e) {
    const Text with = e.text(e.top());
    const int32_t size = e.integer(e.top(1)), start = e.integer(e.top(2));
    Text text = e.text(e.top(3));
    const size_t from = within(std::max(start, 1) - 1, text.size());
    text.replace(from, within(size, text.size() - from), with);
    e.setText(e.top(3), std::move(text));
    mergeDown(e, 3);
}

void substitute(Evaluation &e) {
    const Text with = e.text(e.top()), search = e.text(e.top(1));
    Text text = e.text(e.top(2));
    // Refused before it is made: short texts can grow beyond all memory.
    size_t matches = 0;
    if (!search.empty())
        for (size_t at = 0; (at = text.find(search, at)) != Text::npos; at += search.size())
            ++matches;
    if (text.size() + matches * with.size() > LongestText + matches * search.size()) return e.endTooLong();
    ReplaceAll(text, search, with);
    e.setText(e.top(2), std::move(text));
    mergeDown(e, 2);
}

// Where a text is found, from 0, matches not overlapping. Case does not count.
std::vector<size_t> matches(const Text &text, const Text &search, size_t from) {
    std::vector<size_t> found;
    if (search.empty()) return found;
    const Text where = VIUChangeCase(text, UpperCase), what = VIUChangeCase(search, UpperCase);
    for (size_t at = from; (at = where.find(what, at)) != Text::npos; at += what.size())
        found.push_back(at);
    return found;
}

void position(Evaluation &e) {
    const int32_t occurrence = e.integer(e.top()), start = e.integer(e.top(1));
    const Text search = e.text(e.top(2));
    const Text text = e.text(e.top(3));
    const size_t from = within(std::max(start, 1) - 1, text.size());
    size_t place = 0;
    if (occurrence > 0) {
        const std::vector<size_t> found = matches(text, search, from);
        if (size_t(occurrence) <= found.size()) place = found[size_t(occurrence) - 1] + 1;
    } else if (occurrence < 0) { // backwards from the start
        const std::vector<size_t> found = matches(text.substr(0, from + search.size()), search, 0);
        const size_t back = size_t(-int64_t(occurrence));
        if (back <= found.size()) place = found[found.size() - back] + 1;
    }
    e.setNumber(e.top(3), double(place));
    mergeDown(e, 3);
}

void patternCount(Evaluation &e) {
    const Text search = e.text(e.top());
    const size_t count = matches(e.text(e.top(1)), search, 0).size();
    e.pop();
    e.setNumber(e.top(), double(count));
    e.top().validity = Valid;
}

void length(Evaluation &e) {
    const size_t size = e.text(e.top()).size();
    e.setNumber(e.top(), double(size));
    if (e.wanted.alwaysValid) e.top().validity = Valid;
}

void trim(Evaluation &e) {
    Text &text = e.text(e.top());
    text.erase(0, std::min(text.find_first_not_of(' '), text.size()));
    text.erase(text.find_last_not_of(' ') + 1);
    if (text.empty()) e.top().validity = Empty;
}

template <LetterCase letterCase> void changeCase(Evaluation &e) {
    Text &text = e.text(e.top());
    text = VIUChangeCase(text, letterCase);
}

void exact(Evaluation &e) {
    Entry &a = e.top(1), &b = e.top();
    const bool containers = a.isContainer() && b.isContainer();
    const bool same = containers ? compareContainers(a, b) == 0 : e.text(a) == e.text(b);
    e.setNumber(a, same);
    e.mergeDown();
}

// Words -----------------------------------------------------------------------------------------------------

struct Word {
    size_t start, end;
};

std::vector<Word> wordsOf(const Text &text) {
    std::vector<Word> words;
    for (size_t at = 0; words.size() < MostWords;) {
        const auto [start, end] = VIUFindWordEx(text, at);
        if (start == end) break;
        words.push_back({start, end});
        at = end;
    }
    return words;
}

// `count` words from the number `first` on, with all that stands between them.
void keepWords(Evaluation &e, Entry &entry, int64_t first, int64_t count) {
    Text &text = e.text(entry);
    const std::vector<Word> words = wordsOf(text);
    const int64_t last = std::min(first + count, int64_t(words.size())) - 1;
    text = first > last ? Text()
                        : text.substr(words[size_t(first)].start,
                                      words[size_t(last)].end - words[size_t(first)].start);
    entry.validity = text.empty() ? Empty : Valid;
}

void leftWords(Evaluation &e) {
    const int32_t count = e.integer(e.top());
    e.pop();
    keepWords(e, e.top(), 0, count);
}

void rightWords(Evaluation &e) {
    const int64_t count = std::max(e.integer(e.top()), 0);
    e.pop();
    const int64_t all = int64_t(wordsOf(e.text(e.top())).size());
    keepWords(e, e.top(), std::max<int64_t>(all - count, 0), count);
}

void middleWords(Evaluation &e) {
    const int32_t count = e.integer(e.top()), first = e.integer(e.top(1));
    e.pop();
    e.pop();
    keepWords(e, e.top(), std::max(first, 1) - 1, count);
}

void wordCount(Evaluation &e) {
    const size_t count = wordsOf(e.text(e.top())).size();
    e.setNumber(e.top(), double(count));
    e.top().validity = count > 0 || e.wanted.alwaysValid ? Valid : Empty;
}

} // namespace

void addTexts(Operations &table) {
    table[Left] = {2, left};
    table[Right] = {2, right};
    table[Middle] = {3, middle};
    table[Replace] = {4, replace};
    table[Substitute] = {3, substitute};
    table[Position] = {4, position};
    table[PatternCount] = {2, patternCount};
    table[Length] = {1, length};
    table[Trim] = {1, trim};
    table[Upper] = {1, changeCase<UpperCase>};
    table[Lower] = {1, changeCase<LowerCase>};
    table[Proper] = {1, changeCase<TitleCase>};
    table[Exact] = {2, exact};
    table[LeftWords] = {2, leftWords};
    table[RightWords] = {2, rightWords};
    table[MiddleWords] = {3, middleWords};
    table[WordCount] = {1, wordCount};
}

} // namespace formulas
