#include "runtime/formulas/former.h"

#include "platform/resources/resources.h"

#include <algorithm>
#include <vector>

namespace formulas {
namespace {

constexpr int Functions = 24;
struct Change {
    enum Kind {
        Renamed,
        RenamedUnstored,
        LastIsOne,   // has a further argument
        LastIsFirst, // the last argument has become the first one
        IsDate       // its arguments stood in the order in which people write dates
    } kind;
    int then, now; // items of the list
};
constexpr Change Changes[] = {{Change::Renamed, 1, 2},
                              {Change::RenamedUnstored, 3, 4},
                              {Change::LastIsOne, 5, 5},
                              {Change::LastIsFirst, 6, 6},
                              {Change::IsDate, 7, 7}};

// Where day, month and year stood: the places of month, day and year among them.
constexpr size_t Places[][3] = {{0, 1, 2}, {1, 0, 2}, {1, 2, 0}};

// Walks over a formula as its reader does: quotes and inner calls stay whole.
class Rewriting {
public:
    Rewriting(std::string_view text, const IntlFormats &formats, bool toToday)
        : m_text(text), m_separator(formats.listSeparator), m_order(formats.dateOrder), m_toToday(toToday) {}

    FormerFormula run() {
        Text all;
        while (m_at < m_text.size()) {
            all += argument();
            if (m_at < m_text.size())
                all += m_text[m_at++]; // a parenthesis too many, or a separator outside calls
        }
        return {all, m_isUnstored};
    }

private:
    // To the separator or parenthesis that ends it.
    Text argument() {
        Text done;
        size_t name = 0; // where the last one begins
        for (; m_at < m_text.size(); ++m_at) {
            const char c = m_text[m_at];
            if (c == m_separator || c == ')') break;
            if (c == '"') {
                const size_t end = std::min(m_text.find('"', m_at + 1), m_text.size() - 1);
                done += m_text.substr(m_at, end + 1 - m_at);
                m_at = end;
                name = done.size();
            } else if (c == '(') {
                const Text called = done.substr(name);
                done.resize(name);
                done += call(called);
                name = done.size();
            } else {
                done += c;
                if (uint8_t(c) < 'A' && !(c == ' ' && isBlankToCall())) name = done.size();
            }
        }
        return done;
    }

    bool isBlankToCall() const {
        const size_t next = m_text.find_first_not_of(' ', m_at);
        return next != m_text.npos && m_text[next] == '(';
    }

    // Stands on its opening parenthesis, then on the closing one.
    Text call(Text name) {
        const size_t nameEnd = name.find_last_not_of(' ') + 1;
        const Text blanks = name.substr(nameEnd);
        name.resize(nameEnd);
        std::vector<Text> arguments;
        do {
            ++m_at;
            arguments.push_back(argument());
        } while (m_at < m_text.size() && m_text[m_at] == m_separator);
        if (const bool isWhole = m_at < m_text.size(); isWhole && !name.empty()) change(name, arguments);
        Text all = name + blanks + '(';
        for (size_t i = 0; i < arguments.size(); ++i)
            all += (i ? Text(1, m_separator) : Text()) + arguments[i];
        return m_at < m_text.size() ? all + ')' : all;
    }

    void change(Text &name, std::vector<Text> &arguments) {
        for (const Change &change : Changes) {
            const Text from = resources::GetIndString(Functions, m_toToday ? change.then : change.now);
            if (!EqualString(name, from)) continue;
            if (change.then != change.now)
                name = resources::GetIndString(Functions, m_toToday ? change.now : change.then);
            m_isUnstored |= change.kind == Change::RenamedUnstored;
            if (change.kind == Change::LastIsOne) changeLast(arguments);
            if (change.kind == Change::LastIsFirst && arguments.size() > 1) turn(arguments);
            if (change.kind == Change::IsDate && arguments.size() == 3 && m_order < std::size(Places))
                reorder(arguments);
            return;
        }
    }

    void changeLast(std::vector<Text> &arguments) const {
        if (m_toToday)
            arguments.push_back(" 1");
        else if (arguments.size() > 1)
            arguments.pop_back();
    }

    // The blanks before an argument belong to its place.
    static Text blanksOf(const Text &argument) {
        return argument.substr(0, std::min(argument.find_first_not_of(' '), argument.size()));
    }
    static void place(std::vector<Text> &arguments, const std::vector<Text> &before) {
        for (size_t i = 0; i < arguments.size(); ++i)
            arguments[i] = blanksOf(before[i]) + arguments[i].substr(blanksOf(arguments[i]).size());
    }
    void turn(std::vector<Text> &arguments) const {
        const std::vector<Text> before = arguments;
        std::ranges::rotate(arguments, m_toToday ? arguments.end() - 1 : arguments.begin() + 1);
        place(arguments, before);
    }
    void reorder(std::vector<Text> &arguments) const {
        const std::vector<Text> before = arguments;
        for (size_t i = 0; i < arguments.size(); ++i) {
            const size_t other = Places[m_order][i];
            arguments[m_toToday ? i : other] = before[m_toToday ? other : i];
        }
        place(arguments, before);
    }

    std::string_view m_text;
    const char m_separator;
    const uint8_t m_order;
    const bool m_toToday;
    size_t m_at = 0;
    bool m_isUnstored = false;
};

} // namespace

FormerFormula formulaToday(std::string_view then, const IntlFormats &formats) {
    return Rewriting(then, formats, true).run();
}

Text formulaThen(std::string_view today, const IntlFormats &formats) {
    return Rewriting(today, formats, false).run().text;
}

} // namespace formulas
