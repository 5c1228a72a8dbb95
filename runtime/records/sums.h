// Many numbers in one, from which single ones can be taken again. Private to this folder.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

namespace records {

// The exact sum of doubles: whatever is added and taken, in whatever order, the result is that of the numbers
// that are left. It is kept as numbers that do not overlap, the smallest first.
class ExactSum {
public:
    void add(double number) {
        size_t kept = 0;
        for (size_t at = 0; at < m_count; ++at) {
            double part = m_parts[at];
            if (std::abs(number) < std::abs(part)) std::swap(number, part);
            const double sum = number + part, rest = part - (sum - number);
            if (rest != 0) m_parts[kept++] = rest;
            number = sum;
        }
        if (kept == m_parts.size()) number += m_parts[--kept]; // beyond any real data
        m_parts[kept++] = number;
        m_count = kept;
    }
    double value() const {
        double sum = 0;
        for (size_t at = 0; at < m_count; ++at)
            sum += m_parts[at];
        return sum;
    }

private:
    std::array<double, 12> m_parts = {};
    size_t m_count = 0;
};

struct Sums {
    ExactSum sum, weighted, squares;
    double least = 0, most = 0;
    int64_t count = 0;
    bool knowsExtremes = true; // no longer when one of them was taken

    void add(double value, double weight) {
        least = count ? std::min(least, value) : value;
        most = count ? std::max(most, value) : value;
        change(value, weight, 1);
    }
    void take(double value, double weight) {
        knowsExtremes = knowsExtremes && value > least && value < most;
        change(value, weight, -1);
    }
    bool isFinite() const { return std::isfinite(squares.value()) && std::isfinite(weighted.value()); }

private:
    void change(double value, double weight, int sign) {
        sum.add(sign * value);
        squares.add(sign * (value * value));
        if (weight != 0) weighted.add(sign * (value * weight));
        count += sign;
    }
};

} // namespace records
