#include "tools/tbmake/source.h"

#include <QString>

#include <charconv>

namespace maker {
namespace {

std::string_view trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(" \t\r");
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(" \t\r") + 1 - first);
}

struct Open { // a line that may get further ones below it
    size_t indent;
    Line *line;
};

} // namespace

Line readLines(std::string_view source) {
    Line all;
    std::vector<Open> open;
    int number = 0;
    while (!source.empty()) {
        const size_t end = std::min(source.find('\n'), source.size());
        const std::string_view text = source.substr(0, end), content = trimmed(text);
        source.remove_prefix(std::min(end + 1, source.size()));
        ++number;
        if (content.empty() || content[0] == '#') continue;

        const size_t indent = size_t(content.data() - text.data());
        while (!open.empty() && open.back().indent >= indent) open.pop_back();
        Line &above = open.empty() ? all : *open.back().line;
        Line line{number, std::string(content), {}};
        while (line.text.ends_with('\\') && !source.empty()) { // goes on in the next line
            const size_t next = std::min(source.find('\n'), source.size());
            line.text.back() = ' ';
            line.text += trimmed(source.substr(0, next));
            source.remove_prefix(std::min(next + 1, source.size()));
            ++number;
        }
        above.below.push_back(std::move(line));
        open.push_back({indent, &above.below.back()});
    }
    return all;
}

toolbox::Text toText(std::string_view utf8) {
    QString text = QString::fromUtf8(utf8.data(), qsizetype(utf8.size()));
    return toolbox::toText(text.replace("\\n", "\n"));
}

void Words::skipBlanks() {
    m_left.remove_prefix(std::min(m_left.find_first_not_of(" \t"), m_left.size()));
}

bool Words::take(std::string_view words) {
    if (!m_left.starts_with(words)) return false;
    const std::string_view behind = m_left.substr(words.size());
    if (!behind.empty() && behind[0] != ' ' && behind[0] != '\t') return false;
    m_left = behind;
    skipBlanks();
    return true;
}

std::string Words::name(const char *what) {
    if (m_left.empty()) mistake(std::string("here follows ") + what + '.');
    size_t size;
    std::string_view name;
    if (m_left[0] == '"') {
        const size_t end = m_left.find('"', 1);
        if (end == m_left.npos) mistake("a quotation mark is missing behind " + std::string(m_left) + '.');
        name = m_left.substr(1, end - 1);
        size = end + 1;
    } else {
        size = std::min(m_left.find_first_of(" \t"), m_left.size());
        name = m_left.substr(0, size);
    }
    m_left.remove_prefix(size);
    skipBlanks();
    return std::string(name);
}

int Words::number(const char *what) {
    const std::string word = name(what);
    int number = 0;
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    if (error != std::errc() || end != word.data() + word.size())
        mistake("\"" + word + "\" is no whole number: here follows " + what + '.');
    return number;
}

std::string Words::rest() {
    const std::string_view all = m_left;
    m_left = {};
    return std::string(all);
}

void Words::end() {
    if (!atEnd()) mistake("nothing may follow here: \"" + std::string(m_left) + "\". A name of several words needs quotes.");
}

} // namespace maker
