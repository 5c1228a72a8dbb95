// Arithmetic signs, comparisons and logic.
#include "runtime/formulas/evaluation.h"

#include "platform/toolbox/numbers.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

namespace formulas {
namespace {

template <class Compute> void combine(Evaluation &e, Compute compute) {
    const double b = e.number(e.top());
    const double a = e.number(e.top(1));
    e.setNumber(e.top(1), compute(a, b));
    e.mergeDown();
}

template <class Compute> void combineTests(Evaluation &e, Compute compute) {
    const bool b = e.test(e.top());
    const bool a = e.test(e.top(1));
    e.setNumber(e.top(1), compute(a, b));
    e.mergeDown();
}

double larger(double a, double b) {
    return std::max(std::fabs(a), std::fabs(b));
}

enum Relation { IsEqual, IsGreater, IsAtLeast };

bool compareNumbers(Relation relation, double a, double b) {
    if (isNearlyZero(RoundedSum(a - b, larger(a, b)))) return relation != IsGreater;
    return relation == IsEqual ? a == b : relation == IsGreater ? a > b : a >= b;
}

// Case does not count; accents do.
bool compareTexts(Relation relation, const Text &a, const Text &b) {
    const bool same = IUMagIDString(a, b) == 0;
    if (relation == IsEqual) return same && a.size() == b.size();
    return same ? relation == IsAtLeast : IUMagString(a, b) > 0;
}

bool compareContainers(Relation relation, const Entry &a, const Entry &b) {
    const int order = formulas::compareContainers(a, b);
    return (order == 0 && relation != IsGreater) || (order == 1 && relation != IsEqual);
}

template <Relation relation, bool negated> void compare(Evaluation &e) {
    Entry &a = e.top(1), &b = e.top();
    const bool containers = a.isContainer() && b.isContainer(), numbers = !a.isText && !b.isText;
    const bool answer = containers ? compareContainers(relation, a, b)
                        : numbers  ? compareNumbers(relation, a.number, b.number)
                                   : compareTexts(relation, e.text(a), e.text(b));
    e.setNumber(a, answer != negated);
    e.mergeDown();
    // So that an empty field can be found equal to "".
    if ((containers || !numbers) && relation == IsEqual) e.top().validity = Valid;
}

void negate(Evaluation &e) {
    double &x = e.number(e.top());
    x = -x;
}

void concatenate(Evaluation &e) {
    const Text &b = e.text(e.top());
    Entry &a = e.top(1);
    Text joined = std::move(e.text(a));
    joined += b;
    e.setText(a, std::move(joined));
    e.mergeDown();
}

double quotient(double a, double b) {
    return b == 0 ? std::numeric_limits<double>::quiet_NaN() : a / b;
}

} // namespace

void addOperators(Operations &table) {
    table[Add] = {2, [](Evaluation &e) {
                      combine(e, [](double a, double b) { return RoundedSum(a + b, larger(a, b)); });
                  }};
    table[Subtract] = {2, [](Evaluation &e) {
                           combine(e, [](double a, double b) { return RoundedSum(a - b, larger(a, b)); });
                       }};
    table[Multiply] = {2, [](Evaluation &e) { combine(e, std::multiplies()); }};
    table[Divide] = {2, [](Evaluation &e) { combine(e, quotient); }};
    table[Power] = {2, [](Evaluation &e) { combine(e, [](double a, double b) { return std::pow(a, b); }); }};
    table[Negate] = {1, negate};
    table[Concatenate] = {2, concatenate};

    table[Equal] = {2, compare<IsEqual, false>};
    table[NotEqual] = {2, compare<IsEqual, true>};
    table[Greater] = {2, compare<IsGreater, false>};
    table[LessOrEqual] = {2, compare<IsGreater, true>};
    table[GreaterOrEqual] = {2, compare<IsAtLeast, false>};
    table[Less] = {2, compare<IsAtLeast, true>};

    table[And] = {2, [](Evaluation &e) { combineTests(e, std::logical_and()); }};
    table[Or] = {2, [](Evaluation &e) { combineTests(e, std::logical_or()); }};
    table[ExclusiveOr] = {2, [](Evaluation &e) { combineTests(e, std::not_equal_to()); }};
    table[Not] = {1, [](Evaluation &e) { e.setNumber(e.top(), !e.test(e.top())); }};
}

} // namespace formulas
