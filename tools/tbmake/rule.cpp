#include "tools/tbmake/rule.h"

#include "platform/toolbox/locale.h"

#include <cmath>
#include <functional>

namespace maker {
namespace {

using namespace toolbox;

double between(double from, double to, double step, Chance &chance) {
    const auto steps = uint32_t(std::lround((to - from) / step)) + 1;
    return from + step * (chance() % steps);
}

std::string utf8(const Text &text) {
    return toQString(text).toStdString();
}

// "5,50 .. 200 by 0,5" gives as many decimals as its step.
bool readNumber(const std::string &text, double &number) {
    return !text.empty() && text.find_first_not_of("-0123456789,") == text.npos &&
           TextToNumber(toText(text), number, SystemFormats());
}

std::string trim(const std::string &text) {
    const size_t first = text.find_first_not_of(' ');
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(' ') + 1 - first);
}

// "31/12/2024", "today", "today - 30"
bool readDate(const std::string &text, int32_t &days) {
    const std::string today = "today";
    if (!text.starts_with(today)) return TextToDate(toText(text), days, SystemFormats());
    const std::string before = trim(text.substr(today.size()));
    double distance = 0;
    if (!before.empty() && (before[0] != '-' || !readNumber(trim(before.substr(1)), distance))) return false;
    TextToDate(CurrentDateTimeText(DateType, SystemFormats()), days, SystemFormats());
    days -= int32_t(distance);
    return true;
}

} // namespace

Rule::Rule(std::string_view text, const Line &line, const std::map<std::string, std::vector<Text>> &words) {
    while (!text.empty()) {
        const size_t open = std::min(text.find('{'), text.size());
        if (open > 0)
            m_pieces.push_back([plain = std::string(text.substr(0, open))](int, Chance &) { return plain; });
        text.remove_prefix(open);
        if (text.empty()) break;
        const size_t close = text.find('}');
        if (close == text.npos) throw Mistake(line, "a \"}\" is missing.");
        const std::string rule = trim(std::string(text.substr(1, close - 1)));
        text.remove_prefix(close + 1);

        double from, to, step = 1;
        int32_t first, last;
        const size_t dots = rule.find(".."), by = std::min(rule.find(" by "), rule.size());
        if (const auto list = words.find(rule); list != words.end() && !list->second.empty()) {
            m_pieces.push_back(
                [&all = list->second](int, Chance &chance) { return utf8(all[chance() % all.size()]); });
        } else if (const auto inTurn = words.find(rule.substr(0, rule.rfind(" n")));
                   rule.ends_with(" n") && inTurn != words.end() && !inTurn->second.empty()) {
            m_pieces.push_back([&all = inTurn->second](int number, Chance &) {
                return utf8(all[size_t(number - 1) % all.size()]);
            });
        } else if (rule[0] == 'n') { // {n}, {n / 3}, {n % 3}
            const int part =
                rule.size() > 1 ? std::atoi(rule.substr(rule.find_first_of("/%") + 1).c_str()) : 1;
            if (part < 1) throw Mistake(line, "write {n}, {n / 3} or {n % 3}.");
            const bool rest = rule.find('%') != rule.npos;
            m_pieces.push_back([=](int number, Chance &) {
                return std::to_string(rest ? (number - 1) % part + 1 : (number - 1) / part + 1);
            });
        } else if (rule.find('|') != rule.npos) { // {Nuovo|Pagato}
            std::vector<std::string> choices;
            for (size_t at = 0, end; at <= rule.size(); at = end + 1) {
                end = std::min(rule.find('|', at), rule.size());
                choices.push_back(trim(rule.substr(at, end - at)));
            }
            m_pieces.push_back([=](int, Chance &chance) { return choices[chance() % choices.size()]; });
        } else if (dots != rule.npos && readNumber(trim(rule.substr(0, dots)), from) &&
                   readNumber(trim(rule.substr(dots + 2, by - dots - 2)), to) &&
                   (by == rule.size() || readNumber(trim(rule.substr(by + 4)), step)) && step > 0 &&
                   from <= to) {
            m_pieces.push_back([=](int, Chance &chance) {
                return utf8(NumberToText(SystemFormats(), between(from, to, step, chance)));
            });
        } else if (dots != rule.npos && readDate(trim(rule.substr(0, dots)), first) &&
                   readDate(trim(rule.substr(dots + 2)), last) && first <= last) {
            m_pieces.push_back([=](int, Chance &chance) {
                return utf8(
                    Intl_IntToStr(DateType, int32_t(between(first, last, 1, chance)), SystemFormats()));
            });
        } else {
            throw Mistake(
                line,
                "{" + rule + "} is no rule. There are {n}, {n / 3}, {1..99}, {1..9 by 0,5}, " +
                    "{1/1/2020..31/12/2024}, {today - 30..today}, {one|two} and {LIST}, with a list made by "
                    "\"words LIST one two\".");
        }
    }
}

std::string Rule::value(int number, Chance &chance) const {
    std::string value;
    for (const Piece &piece : m_pieces)
        value += piece(number, chance);
    return value;
}

} // namespace maker
