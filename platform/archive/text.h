// How archives compare texts: without regard to case in every alphabet, not only in ASCII.
#pragma once

#include <string>
#include <string_view>

namespace archive {

// A pattern of LIKE, made ready once for many texts: % any characters, _ one, escape before a literal one.
class Pattern {
public:
    explicit Pattern(std::string_view utf8, char32_t escape = 0);
    bool matches(std::string_view utf8) const;

private:
    std::u32string symbols_;
};

// Texts sort as their keys do by bytes: first by their letters, then by case and accents.
std::string sortKey(std::string_view utf8);

} // namespace archive
