#include "runtime/formulas/evaluation.h"

#include "platform/toolbox/numbers.h"

#include <cmath>

namespace formulas {
namespace {

constexpr size_t LongestNumberText = 255, LongestItemKey = 5;

} // namespace

bool isNearlyZero(double number) {
    if (std::fabs(number) > 1e-10) return false;
    const Decimal decimal = Num2Dec(number);
    return decimal.digits[0] == '0' || (std::isfinite(number) && decimal.exponent < -25);
}

double asSeen(double number) {
    return RoundedSum(number, number);
}

int compareContainers(const Entry &a, const Entry &b) {
    constexpr int Differs = -1;
    if (a.text.empty() || b.text.empty()) return a.text == b.text ? 0 : Differs;
    return a.home && b.home ? compareItems(*a.home, a.text, *b.home, b.text) : Differs;
}

Entry &Evaluation::push(uint8_t type, Validity validity) {
    Entry &entry = stack.emplace_back();
    entry.type = type;
    entry.validity = validity;
    entry.home = &document;
    return entry;
}

Validity Evaluation::merged(Validity a, Validity b) const {
    if (wanted.alwaysValid) return Valid;
    for (Validity stronger : {Valid, Empty, Invalid})
        if (a == stronger || b == stronger) return stronger;
    return a;
}

void Evaluation::mergeDown() {
    top(1).validity = merged(top(1).validity, top().validity);
    pop();
}

void Evaluation::endTooLong() {
    failure = Fail::TextTooLong;
    stopped = true;
}

size_t Evaluation::listStart() {
    for (size_t i = stack.size(); i-- > 0;)
        if (stack[i].validity == Marker) return i;
    stopped = true;
    return 0;
}

double &Evaluation::number(Entry &entry) {
    if (!entry.isText) return entry.number;
    entry.text.resize(std::min(entry.text.size(), LongestNumberText));
    entry.number = 0;
    const bool found =
        entry.type != ContainerType &&
        TextToNumber(entry.text, entry.number, (entry.home ? entry.home->formats() : SystemFormats()));
    entry.validity = found ? Valid : Empty;
    entry.text.clear();
    entry.isText = false;
    entry.type = NumberType;
    return entry.number;
}

Text &Evaluation::text(Entry &entry) {
    if (entry.isText && entry.type != ContainerType) return entry.text;
    const bool has = !entry.isText && entry.validity != Empty && entry.validity != Invalid;
    entry.type = entry.isText ? 0 : TextType; // a container has no text
    entry.text = has ? NumberToText(formats, entry.number) : Text();
    entry.isText = true;
    entry.validity = has ? Valid : Empty;
    entry.home = &document;
    return entry.text;
}

bool Evaluation::test(Entry &entry) {
    return !isNearlyZero(number(entry));
}

int32_t Evaluation::integer(Entry &entry) {
    return IntPartTolerantLong(asSeen(number(entry)));
}

void Evaluation::setNumber(Entry &entry, double number, uint8_t type) {
    entry.number = number;
    entry.text.clear();
    entry.isText = false;
    entry.type = type;
}

void Evaluation::setText(Entry &entry, Text text, uint8_t type) {
    if (text.size() > LongestText) endTooLong();
    entry.text = std::move(text);
    entry.isText = true;
    entry.type = type;
    entry.home = &document;
}

void Evaluation::setValue(Entry &entry, const Answer<FieldValue> &value) {
    setNumber(entry, 0, 0);
    entry.validity = value.failed() ? Empty : Invalid;
    if (value.failed() && value.failure().code != Fail::FieldHidden) {
        failure = value.failure();
        stopped = true;
    }
    if (!value) return;
    entry.type = value->type;
    entry.validity = Empty;
    if (!value->isEmpty()) entry.validity = read(entry, *value) ? Valid : Invalid;
}

bool Evaluation::read(Entry &entry, const FieldValue &value) {
    const IntlFormats &from = value.home ? value.home->formats() : SystemFormats();
    const Text &typed = value.text.text;
    entry.type = value.type;
    entry.home = value.home;
    int32_t whole = 0;
    bool good = true;
    switch (value.type) {
    case NumberType:
        return TextToNumber(typed, entry.number, from);
    case DateType:
        good = TextToDate(typed, whole, from);
        entry.number = whole;
        return good;
    case TimeType:
        good = TextToTime(typed, whole, from);
        entry.number = whole;
        return good;
    case ContainerType:
        stopped |= typed.size() > LongestItemKey;
        break;
    default:
        break;
    }
    entry.text = typed;
    entry.isText = true;
    return true;
}

} // namespace formulas
