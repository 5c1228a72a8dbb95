// How archives compare texts: as people can type them, without regard to case in every alphabet.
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
    bool matchesTyped(std::string_view utf8) const;

    std::u32string symbols_;
};

// Texts sort as their keys do by bytes: first by their letters, then by case and accents.
std::string sortKey(std::string_view utf8);

} // namespace archive
