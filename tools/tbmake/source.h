// A source as lines below lines, and a line as words.
#pragma once

#include "platform/toolbox/texts.h"

#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace maker {

struct Line {
    int number = 0;
    std::string text; // without its indent
    std::vector<Line> below;
    mutable bool isRead = false; // by a statement
};

// What the author has to put right. Only make() catches it.
struct Mistake : std::runtime_error {
    Mistake(const Line &line, const std::string &text)
        : std::runtime_error("line " + std::to_string(line.number) + ": " + text) {}
};

Line readLines(std::string_view source); // all of it, below a line 0
void checkAllRead(const Line &line);     // a mistake for the first line below it that no statement has read

// In texts "\n" starts a new line; a backslash stands before any character that would end them, and before
// itself.
toolbox::Text toText(std::string_view utf8);
std::string fromText(const toolbox::Text &text, char end = '"'); // with these backslashes
// With this sign in place of line ends in the formula's own texts, where they count as blanks.
toolbox::Text withQuotedReturns(toolbox::Text formula, char sign);
std::string asName(const toolbox::Text &text);               // in quotes where it needs them
std::vector<std::string_view> columns(std::string_view row); // "1 | Rossi"

// Reads a line word by word. A name of several words stands in quotes.
class Words {
public:
    explicit Words(const Line &line) : m_line(line), m_left(line.text) {
        line.isRead = true;
        skipBlanks();
    }

    const Line &line() const { return m_line; }
    bool atEnd() const { return m_left.empty(); }
    bool take(std::string_view words); // "enter serial": whole words; false when something else stands here
    bool follows(std::string_view words) const { return Words(*this).take(words); }
    std::string name(const char *what); // `what` tells in the message which name is missing
    toolbox::Text text(const char *what) { return toText(name(what)); }
    int number(const char *what);
    std::string rest(); // as it stands, without quotes
    void end();         // a mistake unless all has been read
    [[noreturn]] void mistake(const std::string &text) const { throw Mistake(m_line, text); }

private:
    void skipBlanks();

    const Line &m_line;
    std::string_view m_left;
};

} // namespace maker
