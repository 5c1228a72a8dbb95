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
        while (!open.empty() && open.back().indent >= indent)
            open.pop_back();
        Line &above = open.empty() ? all : *open.back().line;
        Line line{number, std::string(content), {}};
        while (line.text.ends_with(" \\") && !source.empty()) { // goes on in the next line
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

void checkAllRead(const Line &line) {
    for (const Line &below : line.below) {
        if (!below.isRead)
            throw Mistake(
                below,
                "\"" + below.text +
                    "\" belongs to nothing: it stands too far in, or the line above it takes none below.");
        checkAllRead(below);
    }
}

toolbox::Text toText(std::string_view utf8) {
    std::string plain;
    for (size_t i = 0; i < utf8.size(); ++i) {
        const bool escaped = utf8[i] == '\\' && i + 1 < utf8.size();
        if (escaped) ++i;
        plain += escaped && utf8[i] == 'n' ? '\n' : utf8[i];
    }
    return toolbox::toText(QString::fromStdString(plain));
}

std::string fromText(const toolbox::Text &text, char end) {
    std::string escaped;
    for (char c : toolbox::toQString(text).toStdString()) {
        const bool beginsRemark = c == '#' && escaped.empty();
        if (c == end || c == '\\' || beginsRemark) escaped += '\\';
        escaped += c == '\n' ? std::string("\\n") : std::string(1, c);
    }
    return escaped;
}

toolbox::Text withQuotedReturns(toolbox::Text formula, char sign) {
    bool quoted = false;
    for (char &c : formula) {
        if (c == '"') quoted = !quoted;
        if (c == '\r' && quoted) c = sign;
    }
    return formula;
}

std::string asName(const toolbox::Text &text) {
    const bool plain = !text.empty() && text.find_first_of(" \t\r\"\\#=") == text.npos;
    return plain ? fromText(text) : '"' + fromText(text) + '"';
}

namespace {

size_t findPlain(std::string_view text, char c, size_t from = 0) { // without a backslash before it
    for (size_t i = from; i < text.size(); ++i) {
        if (text[i] == '\\') {
            ++i;
        } else if (text[i] == c) {
            return i;
        }
    }
    return text.npos;
}

} // namespace

std::vector<std::string_view> columns(std::string_view row) {
    std::vector<std::string_view> cells;
    for (size_t bar; (bar = findPlain(row, '|')) != row.npos; row.remove_prefix(bar + 1))
        cells.push_back(trimmed(row.substr(0, bar)));
    cells.push_back(trimmed(row));
    return cells;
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
        const size_t end = findPlain(m_left, '"', 1);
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
    if (!atEnd())
        mistake("nothing may follow here: \"" + std::string(m_left) +
                "\". A name of several words needs quotes.");
}

} // namespace maker
