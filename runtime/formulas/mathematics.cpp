// Functions of numbers, loans and choices.
#include "runtime/formulas/evaluation.h"

#include "platform/toolbox/numbers.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace formulas {
namespace {

constexpr double Infinity = std::numeric_limits<double>::infinity();
constexpr int MostDecimals = 15;

template <double (*compute)(double)> void ofOne(Evaluation &e) {
    e.setNumber(e.top(), compute(e.number(e.top())));
}

template <double (*compute)(double, double)> void ofTwo(Evaluation &e) {
    const double b = e.number(e.top());
    const double a = e.number(e.top(1));
    e.setNumber(e.top(1), compute(a, b));
    e.mergeDown();
}

template <double (*compute)(double, double, double)> void ofThree(Evaluation &e) {
    const double c = e.number(e.top());
    const double b = e.number(e.top(1));
    const double a = e.number(e.top(2));
    e.setNumber(e.top(2), compute(a, b, c));
    e.mergeDown();
    e.mergeDown();
}

void absolute(Evaluation &e) {
    double &x = e.number(e.top());
    x = std::fabs(x);
}

double tangent(double x) {
    const double cosine = std::cos(x);
    return cosine == 0 ? Infinity : std::sin(x) / cosine;
}

double logarithm10(double x) {
    return x > 0 ? std::log10(x) : std::numeric_limits<double>::quiet_NaN();
}

double sign(double x) {
    return isNearlyZero(x) ? 0 : x < 0 ? -1 : 1;
}

// 4.68 holds 0.78 six times, though both are stored as something near.
double remainder(double a, double b) {
    if (b == 0) return Infinity;
    const double rest = RoundedSum(std::fmod(a, b), a);
    return std::fabs(rest) >= std::fabs(b) ? 0 : rest;
}

double rounded(double x, double decimals) {
    return PStrToDouble(
        Num2Str(x, std::clamp(IntPartTolerantLong(asSeen(decimals)), -MostDecimals, MostDecimals)));
}

double cut(double x, double decimals) {
    const RoundingScope scope(TowardZero);
    return rounded(x, decimals);
}

double integerPart(double x) {
    return cut(x, 0);
}

double degrees(double radians) {
    return radians * 180 / std::numbers::pi;
}

double radians(double degrees) {
    return degrees / 180 * std::numbers::pi;
}

// What equal payments have grown to; without interest, their sum.
double futureValue(double payment, double rate, double periods) {
    return payment * Annuity(rate, periods) * Compound(rate, periods);
}

double paymentOf(double principal, double rate, double periods) {
    return principal / Annuity(rate, periods);
}

double presentValue(double payment, double rate, double periods) {
    return payment * Annuity(rate, periods);
}

void random(Evaluation &e) {
    static double seed = double(GetDateTime());
    e.push(NumberType, Constant).number = RandomX(seed) / 2147483647.0;
}

// Choices ---------------------------------------------------------------------------------------------------

void choose(Evaluation &e) {
    const bool first = e.test(e.top(2));
    const Validity test = e.top(2).validity, other = e.top(first ? 0 : 1).validity;
    Entry chosen = std::move(e.top(first ? 1 : 0));
    if (test == Constant && chosen.validity == Constant)
        chosen.validity = other;
    else if (test != Valid || chosen.validity != Empty)
        chosen.validity = e.merged(test, chosen.validity);
    e.pop();
    e.pop();
    e.top() = std::move(chosen);
}

// Puts one entry of the list, or an empty number, in place of the list.
void takeFromList(Evaluation &e, size_t start, size_t chosen) {
    Entry value;
    value.type = NumberType;
    if (chosen < e.stack.size()) value = std::move(e.stack[chosen]);
    if (value.validity == Constant) value.validity = Valid;
    e.stack.resize(start);
    e.stack.push_back(std::move(value));
}

// Test, result, test, result, ... and perhaps what holds when all tests fail.
void chooseByTests(Evaluation &e) {
    const size_t start = e.listStart();
    if (e.stopped) return;
    size_t i = start + 1;
    while (i + 1 < e.stack.size() && !e.test(e.stack[i]))
        i += 2;
    const bool tested = i + 1 < e.stack.size();
    takeFromList(e, start, tested ? i + 1 : i);
}

// An index, counted from 0, and the values.
void chooseByIndex(Evaluation &e) {
    const size_t start = e.listStart();
    if (e.stopped || start + 1 >= e.stack.size()) return takeFromList(e, start, e.stack.size());
    Entry &index = e.stack[start + 1];
    const int32_t number = e.integer(index);
    const bool good = number >= 0 && index.validity != Empty && index.validity != Invalid;
    takeFromList(e, start, good ? start + 2 + size_t(number) : e.stack.size());
}

void isEmpty(Evaluation &e) {
    Entry &x = e.top();
    // A text without characters, whatever it was made of; a number only where there was none.
    const bool empty =
        x.isText ? x.text.empty() : x.number == 0 && (x.validity == Empty || x.validity == Invalid);
    e.setNumber(x, empty);
    x.validity = Valid;
}

void isValid(Evaluation &e) {
    Entry &x = e.top();
    e.setNumber(x, x.validity != Invalid && x.type != 0);
    x.validity = Valid;
}

} // namespace

void addMathematics(Operations &table) {
    table[Absolute] = {1, absolute};
    table[ArcTangent] = {1, ofOne<std::atan>};
    table[Cosine] = {1, ofOne<std::cos>};
    table[Sine] = {1, ofOne<std::sin>};
    table[Tangent] = {1, ofOne<tangent>};
    table[Exponential] = {1, ofOne<std::exp>};
    table[Logarithm] = {1, ofOne<Ln>};
    table[Logarithm10] = {1, ofOne<logarithm10>};
    table[SquareRoot] = {1, ofOne<std::sqrt>};
    table[Degrees] = {1, ofOne<degrees>};
    table[Radians] = {1, ofOne<radians>};
    table[Sign] = {1, ofOne<sign>};
    table[Integer] = {1, ofOne<integerPart>};
    table[Modulo] = {2, ofTwo<remainder>};
    table[Round] = {2, ofTwo<rounded>};
    table[Truncate] = {2, ofTwo<cut>};
    table[FutureValue] = {3, ofThree<futureValue>};
    table[Payment] = {3, ofThree<paymentOf>};
    table[PresentValue] = {3, ofThree<presentValue>};
    table[Pi] = {0, [](Evaluation &e) { e.push(NumberType, Constant).number = std::numbers::pi; }};
    table[Random] = {0, random};

    table[If] = {3, choose};
    table[Case] = {1, chooseByTests, true};
    table[Choose] = {1, chooseByIndex, true};
    table[IsEmpty] = {1, isEmpty};
    table[IsValid] = {1, isValid};
    table[NumberToTextOf] = {1, [](Evaluation &e) { e.text(e.top()); }};
    table[TextToNumberOf] = {1, [](Evaluation &e) { e.number(e.top()); }};
}

} // namespace formulas
