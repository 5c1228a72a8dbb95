// Values made by rule, for many records that look like real ones. The same source always gives the same
// records, but for dates that count from today.
#pragma once

#include "tools/tbmake/source.h"

#include <functional>
#include <map>
#include <random>

namespace maker {

using Chance = std::minstd_rand;

// "Via {Strade} {1..200}": see README.md for what may stand in braces.
class Rule {
public:
    Rule(std::string_view text, const Line &line,
         const std::map<std::string, std::vector<toolbox::Text>> &words);
    std::string value(int number, Chance &chance) const; // of the record with that number

private:
    using Piece = std::function<std::string(int number, Chance &chance)>;
    std::vector<Piece> m_pieces;
};

} // namespace maker
