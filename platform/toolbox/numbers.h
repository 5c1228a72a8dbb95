// Numbers and their texts, independent of any locale: "." is the decimal point (locale.h knows the others).
#pragma once

#include "platform/toolbox/texts.h"

#include <cstdint>

namespace toolbox {

// Direction in which RInt and Num2Str round; the numbers are those that formulas and records use.
enum Rounding { ToNearest = 0, Upward = 1, Downward = 2, TowardZero = 3 };
Rounding GetRound();
bool SetRound(int direction); // false, and nothing changed, for anything but 0 to 3

// Rounds in another direction for the lifetime of the object.
class RoundingScope {
public:
    explicit RoundingScope(Rounding direction) : m_before(GetRound()) { SetRound(direction); }
    ~RoundingScope() { SetRound(m_before); }
    RoundingScope(const RoundingScope &) = delete;
    RoundingScope &operator=(const RoundingScope &) = delete;

private:
    Rounding m_before;
};

// `digits` times ten to `exponent`. "0" for zero, "I" for infinity, "N" for an undefined number.
struct Decimal {
    bool negative = false;
    int exponent = 0;
    std::string digits;
};
Decimal Num2Dec(double x, int significantDigits = 15);

// Texts of numbers round as people do, on the 15 digits they see: 1.005 becomes 1.01, 2.5 becomes 3.
Text Num2Str(double x, int decimals);       // fixed notation; below 0: rounded to tens, hundreds
Text digitsOf(double x);                    // its 15 digits, with an exponent where there would be many zeros
QString withPoints(int64_t count);          // for people: "1.234.567"
double PStrToDouble(std::string_view text); // the number a text begins with; 0 for blanks, else NaN
int32_t PStrToLong(std::string_view text);  // the digits in order, others skipped, within 32 bits
double RInt(double x);                      // integral value in the current rounding direction
// A sum or a difference as people work it out: to 15 digits of its largest operand, but at least to whole
// numbers. From 1e15 on it stays as it is. 97 - 102.99 is the same number as -5.99 then.
double RoundedSum(double sum, double largest);
double IntPartTolerant(double x);      // truncated, but 2.99999999999999999 is 3
int32_t IntPartTolerantLong(double x); // held within 32 bits

double Ln(double x); // undefined for 0 and less, as Log2
double Log2(double x);
double Compound(double rate, double periods); // (1 + rate) raised to periods
double Annuity(double rate, double periods);  // present value of that many payments of 1
// Next number of a sequence between 1 and 2147483646; also becomes the new seed.
double RandomX(double &seed);

} // namespace toolbox
