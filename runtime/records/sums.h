// Many numbers in one, from which single ones can be taken again. Private to this folder.
#pragma once

#include "platform/toolbox/numbers.h"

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
    void addProduct(double a, double b) {
        const double product = a * b, rest = std::fma(a, b, -product);
        add(product);
        if (rest != 0) add(rest);
    }
    void addProduct(const ExactSum &a, const ExactSum &b, double sign) {
        for (size_t i = 0; i < a.m_count; ++i)
            for (size_t j = 0; j < b.m_count; ++j)
                addProduct(sign * a.m_parts[i], b.m_parts[j]);
    }
    // The double nearest to it, however the parts came about.
    double value() const {
        if (m_count == 0) return 0;
        size_t at = m_count - 1;
        double sum = m_parts[at], rest = 0;
        while (at > 0 && rest == 0) {
            const double before = sum, part = m_parts[--at];
            sum = before + part;
            rest = part - (sum - before);
        }
        // Half way between two doubles, what is left decides.
        const bool further = at > 0 && (rest < 0) == (m_parts[at - 1] < 0);
        const double twice = 2 * rest, next = sum + twice;
        return further && twice == next - sum ? next : sum;
    }

private:
    std::array<double, 12> m_parts = {};
    size_t m_count = 0;
};

using toolbox::RoundedSum;

struct Sums {
    ExactSum sum, weighted, negative;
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
    // The sum as people work it out. How far it is rounded follows from the values alone, not from the way to
    // them.
    double total() const {
        const double exact = sum.value();
        return RoundedSum(exact, exact - 2 * negative.value());
    }
    // The squares of what differs from the mean, times the count, where each value is its own weight. Where
    // the values hardly differ, little is left of their own squares: nothing may be rounded before.
    double spread() const {
        ExactSum spread, times;
        times.add(double(count));
        spread.addProduct(weighted, times, 1);
        spread.addProduct(sum, sum, -1);
        return spread.value();
    }
    bool isFinite() const {
        return std::isfinite(sum.value()) && std::isfinite(negative.value()) &&
               std::isfinite(weighted.value());
    }

private:
    void change(double value, double weight, int sign) {
        sum.add(sign * value);
        if (value < 0) negative.add(sign * value);
        if (weight != 0) weighted.addProduct(sign * value, weight);
        count += sign;
    }
};

} // namespace records
