#include "runtime/records/criteria.h"

#include <algorithm>

namespace records {
namespace {

constexpr size_t LongestLine = 90; // what indexes know of a longer one is not all of it

bool isLike(std::string_view text, const Piece &piece) {
    std::string_view wanted = piece.from;
    for (const char c : text) {
        const std::string_view weight = weightOf(c);
        if (wanted.empty() && piece.like == Piece::Begins) return true;
        const size_t both = std::min(wanted.size(), weight.size());
        if (wanted.substr(0, both) != weight.substr(0, both)) return false;
        if (both < weight.size()) return piece.like == Piece::Begins;
        wanted.remove_prefix(both);
    }
    return wanted.empty();
}

bool hasWordLike(std::string_view text, const Piece &piece) {
    for (size_t at = 0; at < text.size();) {
        const auto [start, end] = VIUFindWordEx(text, at);
        if (start == end) return false;
        if (isLike(text.substr(start, end - start), piece)) return true;
        at = end;
    }
    return false;
}

} // namespace

bool Sieve::holds(std::string_view text) {
    return std::ranges::all_of(m_criterion, [&](const Piece &piece) { return holds(piece, text); });
}

bool Sieve::holds(const Piece &piece, std::string_view text) {
    constexpr size_t MostKnown = 50'000;
    if (piece.like != Piece::Between && !text.empty()) {
        if (piece.kind == Piece::Word) return hasWordLike(text, piece);
        if (text.size() <= LongestLine && text.find('\r') == text.npos) return isLike(visible(text), piece);
    }
    const bool remembers = m_criterion.size() == 1;
    if (remembers) {
        if (const auto at = m_known.find(m_text.assign(text)); at != m_known.end()) return at->second;
    }
    std::vector<FieldValue> values;
    if (!text.empty()) values.push_back({m_type, {Text(text), {}, {}}, 0, &m_home});
    const bool found = records::holds(piece, values, m_type);
    if (remembers && m_known.size() < MostKnown) m_known.emplace(m_text, found);
    return found;
}

} // namespace records
