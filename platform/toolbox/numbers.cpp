#include "platform/toolbox/numbers.h"

#include <QLocale>
#include <algorithm>
#include <array>
#include <cfenv>
#include <charconv>
#include <cmath>
#include <limits>

namespace toolbox {

namespace {

constexpr int Directions[] = {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO};

constexpr int MostDecimals = 400; // no number has a digit that far from its point

// As printf writes numbers, but with a point in every locale, and rounded to the nearest.
Text printed(std::chars_format format, int precision, double x) {
    std::array<char, 2 * MostDecimals> text;
    return {text.data(), std::to_chars(text.begin(), text.end(), x, format, precision).ptr};
}

Text undefinedText(double x) {
    return std::isnan(x) ? "NAN" : x < 0 ? "-INF" : "INF";
}

int32_t within32Bits(double x) {
    using Limits = std::numeric_limits<int32_t>;
    return std::isnan(x) ? 0 : int32_t(std::clamp<double>(x, Limits::min(), Limits::max()));
}

bool roundsAway(const Decimal &number, std::string_view cut) {
    const bool any = cut.find_first_not_of('0') != cut.npos;
    switch (GetRound()) {
    case Upward:
        return any && !number.negative;
    case Downward:
        return any && number.negative;
    case TowardZero:
        return false;
    case ToNearest:
        break;
    }
    return cut[0] >= '5';
}

void addOne(std::string &digits) {
    size_t i = digits.size();
    while (i > 0 && digits[i - 1] == '9')
        digits[--i] = '0';
    if (i > 0)
        ++digits[i - 1];
    else
        digits.insert(0, 1, '1');
}

} // namespace

Rounding GetRound() {
    const int direction = std::fegetround();
    return Rounding(std::find(std::begin(Directions), std::end(Directions), direction) - Directions);
}

bool SetRound(int direction) {
    return direction >= 0 && direction <= 3 && std::fesetround(Directions[direction]) == 0;
}

Decimal Num2Dec(double x, int significantDigits) {
    Decimal out;
    out.negative = std::signbit(x);
    if (!std::isfinite(x) || x == 0) {
        out.digits = std::isnan(x) ? "N" : x == 0 ? "0" : "I";
        return out;
    }
    const Text text = printed(std::chars_format::scientific, significantDigits - 1, std::fabs(x));
    const size_t e = text.find('e');
    out.digits = text.substr(0, e);
    out.digits.erase(std::remove(out.digits.begin(), out.digits.end(), '.'), out.digits.end());
    out.exponent = std::stoi(text.substr(e + 1)) - (significantDigits - 1);
    return out;
}

Text Num2Str(double x, int decimals) {
    if (!std::isfinite(x)) return undefinedText(x);
    decimals = std::clamp(decimals, -MostDecimals, MostDecimals);
    Decimal number = Num2Dec(x);
    if (number.digits == "0" || number.exponent >= -decimals)
        return printed(std::chars_format::fixed, std::max(decimals, 0), x == 0 ? 0.0 : x);

    // The last digits go; what stays counts units of ten to -decimals.
    const size_t cut = size_t(-decimals - number.exponent);
    if (number.digits.size() <= cut) number.digits.insert(0, cut + 1 - number.digits.size(), '0');
    std::string kept = number.digits.substr(0, number.digits.size() - cut);
    if (roundsAway(number, std::string_view(number.digits).substr(kept.size()))) addOne(kept);

    const bool zero = kept.find_first_not_of('0') == kept.npos;
    if (decimals <= 0) {
        kept.append(size_t(-decimals), '0');
    } else {
        if (kept.size() <= size_t(decimals)) kept.insert(0, size_t(decimals) + 1 - kept.size(), '0');
        kept.insert(kept.size() - size_t(decimals), 1, '.');
    }
    const size_t point = std::min(kept.find('.'), kept.size());
    kept.erase(0, std::min(kept.find_first_not_of('0'), point - 1));
    if (number.negative && !zero) kept.insert(0, 1, '-');
    return kept;
}

Text digitsOf(double x) {
    return printed(std::chars_format::general, 15, x);
}

QString withPoints(int64_t count) {
    static const QLocale german(QLocale::German); // newer tables of Italian leave out the point of 1.234
    return german.toString(qlonglong(count));
}

double PStrToDouble(std::string_view text) {
    constexpr double undefined = std::numeric_limits<double>::quiet_NaN();
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    if (text.empty()) return 0;
    if (text == "INF" || text == "-INF") return text[0] == '-' ? -HUGE_VAL : HUGE_VAL;
    const bool negative = text[0] == '-';
    if (negative || text[0] == '+') text.remove_prefix(1);
    if (text.empty() || (text[0] != '.' && (text[0] < '0' || text[0] > '9'))) return undefined;

    double x = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), x);
    if (error == std::errc::invalid_argument) return undefined;
    if (error == std::errc::result_out_of_range) {
        const std::string_view number(text.data(), size_t(end - text.data()));
        const size_t firstDigit = number.find_first_of("123456789");
        const bool tiny = number.find("e-") != number.npos || number.find("E-") != number.npos ||
                          firstDigit > number.find('.');
        x = tiny ? 0 : HUGE_VAL;
    }
    return negative ? -x : x;
}

int32_t PStrToLong(std::string_view text) {
    double value = 0; // exact far beyond 32 bits
    bool negative = false;
    for (char c : text) {
        if (c == '-' && value == 0) negative = true;
        if (c >= '0' && c <= '9') value = std::min(value * 10 + (c - '0'), 1e12);
    }
    return within32Bits(negative ? -value : value);
}

double RInt(double x) {
    return std::nearbyint(x);
}

double RoundedSum(double sum, double largest) {
    // Powers of ten up to here are exact, and so is what they make of 15 digits.
    static constexpr double Powers[] = {1,    1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                        1e8,  1e9,  1e10, 1e11, 1e12, 1e13, 1e14, 1e15,
                                        1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};
    constexpr int Digits = 15;
    constexpr double Least = 1e-7; // below, 15 digits end further behind the point than that
    largest = std::fabs(largest);
    if (!(largest >= Least && largest < Powers[Digits])) return sum;
    int decimals = Digits; // below 1
    if (largest >= 1) {
        while (largest >= Powers[Digits - decimals])
            --decimals;
    } else {
        while (largest * Powers[decimals - Digits + 1] < 1)
            ++decimals;
    }
    return std::round(sum * Powers[decimals]) / Powers[decimals] + 0.0; // never -0
}

double IntPartTolerant(double x) {
    const double nearest = RInt(x);
    return std::fabs(x - nearest) <= 1e-16 ? nearest : std::trunc(x);
}

int32_t IntPartTolerantLong(double x) {
    return within32Bits(IntPartTolerant(x));
}

double Ln(double x) {
    return x > 0 ? std::log(x) : std::numeric_limits<double>::quiet_NaN();
}

double Log2(double x) {
    return x > 0 ? std::log2(x) : std::numeric_limits<double>::quiet_NaN();
}

double Compound(double rate, double periods) {
    return std::pow(1 + rate, periods);
}

double Annuity(double rate, double periods) {
    return rate == 0 ? periods : -std::expm1(-periods * std::log1p(rate)) / rate;
}

double RandomX(double &seed) {
    constexpr double modulus = 2147483647;
    // Any number will do as a first seed.
    double state = std::isfinite(seed) ? std::fmod(std::trunc(std::fabs(seed)), modulus) : 0;
    if (state == 0) state = 1;
    seed = std::fmod(state * 16807, modulus);
    return seed;
}

} // namespace toolbox
