#include "platform/toolbox/locale.h"

#include "platform/toolbox/numbers.h"

#include <QDateTime>

#include <algorithm>
#include <cmath>
#include <vector>

namespace toolbox {

// Records ------------------------------------------------------------------------------------------------

Bytes IntlFormats::toRecord() const {
    ByteWriter out;
    out.u8(language);
    for (char c : {listSeparator, thousandsSeparator, decimalSeparator})
        out.u8(uint8_t(c));
    out.u8(dateOrder).u8(uint8_t(dateSeparator)).u8(uint8_t(timeSeparator));
    out.pstr(morning, 6).pstr(evening, 6).pstr(suffix24, 10);
    for (bool flag : {monthZero, dayZero, fullYear, hourZero, twelveHours, fileCopy})
        out.u8(flag);
    return out.u8(codeSet).u8(0).pstr(string38, 6).pstr(string44, 6).bytes();
}

bool IntlFormats::fromRecord(std::string_view record, IntlFormats &formats) {
    ByteReader in(record);
    IntlFormats f;
    f.language = in.u8();
    for (char *c : {&f.listSeparator, &f.thousandsSeparator, &f.decimalSeparator})
        *c = char(in.u8());
    f.dateOrder = in.u8();
    f.dateSeparator = char(in.u8());
    f.timeSeparator = char(in.u8());
    f.morning = in.pstr(6);
    f.evening = in.pstr(6);
    f.suffix24 = in.pstr(10);
    for (bool *flag : {&f.monthZero, &f.dayZero, &f.fullYear, &f.hourZero, &f.twelveHours, &f.fileCopy})
        *flag = in.u8() != 0;
    f.codeSet = in.u8();
    in.skip(1);
    f.string38 = in.pstr(6);
    f.string44 = in.pstr(6);
    if (!in.ok() || f.dateOrder > YearDayMonth) return false;
    formats = f;
    return true;
}

bool IntlFormats::sameAs(const IntlFormats &other) const {
    const auto compared = [](const IntlFormats &f) {
        return std::tie(f.listSeparator, f.thousandsSeparator, f.decimalSeparator, f.dateOrder,
                        f.timeSeparator, f.morning, f.evening, f.suffix24);
    };
    return compared(*this) == compared(other);
}

Bytes IntlNames::toRecord() const {
    ByteWriter out;
    out.u16(abbreviation);
    for (const Text &name : days)
        out.pstr(name, 16);
    for (const Text &name : months)
        out.pstr(name, 16);
    for (const Text &text : texts)
        out.pstr(text, 32);
    for (uint8_t element : elements)
        out.u8(element);
    for (const Text &separator : separators)
        out.pstr(separator, 8);
    return out.bytes();
}

bool IntlNames::fromRecord(std::string_view record, IntlNames &names) {
    ByteReader in(record);
    IntlNames n;
    n.abbreviation = in.u16();
    for (Text &name : n.days)
        name = in.pstr(16);
    for (Text &name : n.months)
        name = in.pstr(16);
    for (Text &text : n.texts)
        text = in.pstr(32);
    for (uint8_t &element : n.elements)
        element = in.u8();
    for (Text &separator : n.separators)
        separator = in.pstr(8);
    if (in.ok()) names = n;
    return in.ok();
}

// The program's conventions --------------------------------------------------------------------------------

const IntlFormats &SystemFormats() {
    static const IntlFormats italian; // the defaults of the record
    return italian;
}

const IntlNames &SystemNames() {
    static const IntlNames italian = [] {
        IntlNames n;
        const char *days[] = {"domenica", "lunedì", "martedì", "mercoledì", "giovedì", "venerdì", "sabato"};
        const char *months[] = {"gennaio", "febbraio", "marzo",     "aprile",  "maggio",   "giugno",
                                "luglio",  "agosto",   "settembre", "ottobre", "novembre", "dicembre"};
        const auto text = [](const char *utf8) { return toText(QString::fromUtf8(utf8)); };
        std::transform(std::begin(days), std::end(days), n.days.begin(), text);
        std::transform(std::begin(months), std::end(months), n.months.begin(), text);
        const char *quarters[] = {"1° trimestre", "2° trimestre", "3° trimestre", "4° trimestre",
                                  "T1",           "T2",           "T3",           "T4"};
        std::transform(std::begin(quarters), std::end(quarters), n.texts.begin(), text);
        n.elements = {3, 1, 6, 8}; // "domenica 3 maggio 1998"
        n.separators = {"", " ", " ", " ", ""};
        return n;
    }();
    return italian;
}

const CurrencyFormat &SystemCurrency() {
    static const CurrencyFormat euro{toText(u"€"), true, true, true};
    return euro;
}

// Numbers --------------------------------------------------------------------------------------------------

namespace {

bool isDigit(char c) {
    return c >= '0' && c <= '9';
}

size_t digitsFrom(std::string_view text, size_t start) {
    size_t end = start;
    while (end < text.size() && isDigit(text[end]))
        ++end;
    return end - start;
}

// A separator with no digit beside it belongs to the words around, as in "circa, 12".
bool isDecimalSeparator(std::string_view text, size_t i, const IntlFormats &formats) {
    return text[i] == formats.decimalSeparator &&
           ((i > 0 && isDigit(text[i - 1])) || digitsFrom(text, i + 1) > 0);
}

// The Swiss write an apostrophe, and type the straight one.
bool isThousandsSeparator(char c, const IntlFormats &formats) {
    const auto isApostrophe = [](char one) { return one == '\'' || one == '\xD5'; };
    return c == formats.thousandsSeparator || (isApostrophe(c) && isApostrophe(formats.thousandsSeparator));
}

// Where the decimal point stands. A lone thousands separator that parts no thousands, as in "12.5" or
// "0.125", was meant as one: the numeric keypad types it.
size_t decimalPoint(std::string_view text, const IntlFormats &formats) {
    for (size_t i = 0; i < text.size(); ++i)
        if (isDecimalSeparator(text, i, formats)) return i;
    const char other = formats.thousandsSeparator;
    if (other != '.' && other != ',') return text.npos;
    const size_t lone = text.find(other);
    if (lone == text.npos || text.find(other, lone + 1) != text.npos) return text.npos;
    const size_t first = text.find_first_of("123456789");
    const size_t after = digitsFrom(text, lone + 1);
    return after > 0 && (after != 3 || first > lone) ? lone : text.npos;
}

} // namespace

NumberRec Intl_NumStrToNRec(std::string_view text, const IntlFormats &formats) {
    const size_t point = decimalPoint(text, formats);
    Text whole, fraction;
    bool negative = false, mixed = false, invalid = false;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (isDigit(c))
            (i > point ? fraction : whole) += c;
        else if (c == '-' && whole.empty() && fraction.empty())
            negative = true;
        else if (i != point && isDecimalSeparator(text, i, formats))
            invalid = true;
        else if (i != point && !isThousandsSeparator(c, formats) && c != ' ' && c != '\t' && c != HardBlank)
            mixed = true;
    }
    NumberRec number;
    if (whole.empty() && fraction.empty()) return number;
    whole.erase(0, std::min(whole.find_first_not_of('0'), whole.size()));
    fraction.erase(fraction.find_last_not_of('0') + 1);
    number.text = fraction.empty() ? whole : whole + '.' + fraction;
    if (number.text.empty())
        number.text = "0";
    else if (negative)
        number.text.insert(0, 1, '-');
    invalid = invalid || number.text.size() > 255;
    number.text.resize(std::min<size_t>(number.text.size(), 255));
    number.status = invalid ? NumberRec::Invalid : mixed ? NumberRec::Mixed : NumberRec::Good;
    return number;
}

Text Intl_NRecToNumStr(const NumberRec &number, const IntlFormats &formats) {
    Text text = number.text;
    std::replace(text.begin(), text.end(), '.', formats.decimalSeparator);
    return text;
}

Text NumberToText(const IntlFormats &formats, double x) {
    Decimal number = Num2Dec(x);
    if (!std::isfinite(x)) return "?";
    if (number.digits[0] == '0' || number.exponent < -25) return "0";
    if (number.exponent > 200) return "?";

    int point = number.exponent + 15; // digits before the separator
    std::string &digits = number.digits;
    if (point <= 0) {
        // Small numbers show the noise of binary fractions in their last digits.
        digits.resize(size_t(std::min(14, point + 15)));
        const size_t nines = digits.size() - (digits.find_last_not_of('9') + 1);
        if (nines == digits.size()) {
            digits = "1";
            ++point;
        } else if (nines > 1) {
            digits.resize(digits.size() - nines);
            ++digits.back();
        }
    }
    if (point < 0) digits.insert(0, size_t(-point), '0');
    if (point > int(digits.size())) digits.resize(size_t(point), '0');
    digits.insert(size_t(std::max(point, 0)), 1, formats.decimalSeparator);
    digits.erase(digits.find_last_not_of('0') + 1);
    if (digits.back() == formats.decimalSeparator) digits.pop_back();
    if (number.negative) digits.insert(0, 1, '-');
    return digits;
}

bool TextToNumber(std::string_view text, double &number, const IntlFormats &formats) {
    constexpr size_t MostDigits = 15; // that a double keeps
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    if (!text.empty() && text.size() <= MostDigits &&
        std::ranges::all_of(text, isDigit)) { // most are so plain
        int64_t whole = 0;
        for (const char digit : text)
            whole = whole * 10 + (digit - '0');
        number = double(whole);
        return true;
    }
    const NumberRec record = Intl_NumStrToNRec(text, formats);
    number = record.text.empty() ? 0 : PStrToDouble(record.text);
    return !record.text.empty();
}

double PStrToReal(std::string_view text) {
    Text copy(text);
    std::replace(copy.begin(), copy.end(), SystemFormats().decimalSeparator, '.');
    return PStrToDouble(copy);
}

Text RealToPStr(double x, int decimals) {
    Text text = Num2Str(x, decimals < 0 || decimals > 18 ? 2 : decimals);
    std::replace(text.begin(), text.end(), '.', SystemFormats().decimalSeparator);
    return text;
}

// Dates and times ------------------------------------------------------------------------------------------

namespace {

struct Part {
    int value;
    size_t digits;
};

// The numbers of a date or time text. False when anything but separators stands between them.
bool splitNumbers(std::string_view text, std::string_view separators, std::vector<Part> &parts) {
    for (size_t i = 0; i < text.size();) {
        const size_t digits = digitsFrom(text, i);
        if (digits == 0 && separators.find(text[i]) == separators.npos) return false;
        if (digits > 5) return false;
        if (digits > 0) parts.push_back({std::stoi(Text(text.substr(i, digits))), digits});
        i += std::max<size_t>(digits, 1);
    }
    return true;
}

std::string_view trimmed(std::string_view text) {
    constexpr std::string_view blanks = " \t\r\n\xCA";
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    return text.substr(0, text.find_last_not_of(blanks) + 1);
}

// Two digits reach five years ahead. Where a file stores only these, they mean the same year for ever.
int latestYear(const IntlFormats &formats) {
    static const int soon = QDate::currentDate().year() + 5;
    return formats.fullYear && !formats.oldYears ? soon : 2029;
}

int fullYear(int twoDigits, const IntlFormats &formats) {
    const int latest = latestYear(formats);
    return latest - (latest - twoDigits) % 100;
}

bool isLeap(int64_t year) {
    return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
}

// Days before 1 January of a year, and before a month of it.
int64_t daysBeforeYear(int64_t year) {
    const int64_t y = year - 1;
    const auto floorDiv = [](int64_t a, int64_t b) { return a / b - (a % b < 0); };
    return y * 365 + floorDiv(y, 4) - floorDiv(y, 100) + floorDiv(y, 400);
}

int daysBeforeMonth(int month, int64_t year) {
    constexpr int before[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334, 365};
    return before[month - 1] + (month > 2 && isLeap(year));
}

bool isDate(int day, int month, int year) {
    return year >= 1 && year <= 32767 && month >= 1 && month <= 12 && day >= 1 &&
           day <= daysBeforeMonth(month + 1, year) - daysBeforeMonth(month, year);
}

// Day, month and year as the date orders write them.
using DatePart = int16_t DateRec::*;
using DateParts = std::array<DatePart, 3>;
constexpr DatePart Day = &DateRec::day, Month = &DateRec::month, Year = &DateRec::year;
constexpr DateParts DateOrders[] = {{Month, Day, Year}, {Day, Month, Year}, {Year, Month, Day},
                                    {Month, Year, Day}, {Day, Year, Month}, {Year, Day, Month}};

size_t placeOf(DatePart part, const DateParts &order) {
    return size_t(std::find(order.begin(), order.end(), part) - order.begin());
}

Text padded(int value, int width) {
    const Text digits = std::to_string(std::abs(value));
    return Text(size_t(std::max(0, width - int(digits.size()))), '0') + digits;
}

} // namespace

DateRec Intl_DateStrToDRec(std::string_view text, const IntlFormats &formats) {
    DateRec date;
    text = trimmed(text);
    if (text.empty()) return date;
    date.status = DateRec::Invalid;
    std::vector<Part> parts;
    if (!splitNumbers(text, Text("/.- ,") + formats.dateSeparator, parts)) return date;
    if (parts.empty() || parts.size() > 3) return date;

    const auto isYear = [](const Part &part) { return part.digits > 2; };
    const bool yearFirst = isYear(parts[0]);
    DateParts order = DateOrders[formats.dateOrder];
    if (yearFirst && order[0] != Year) order = DateOrders[YearMonthDay];
    if (parts.size() == 3) {
        size_t i = 0;
        for (DatePart part : order)
            date.*part = int16_t(std::min(parts[i++].value, 32767));
        const Part &year = parts[placeOf(Year, order)];
        if (year.digits < 3) date.year = int16_t(fullYear(year.value, formats));
        if (isDate(date.day, date.month, date.year))
            date.status = isYear(year) ? DateRec::Good : DateRec::Completed;
        return date;
    }
    // A year or a month of a year: something to search for.
    if (yearFirst || isYear(parts.back())) {
        date.year = int16_t(std::min((yearFirst ? parts[0] : parts.back()).value, 32767));
        if (parts.size() == 2) date.month = int16_t(std::min((yearFirst ? parts[1] : parts[0]).value, 32767));
        if (isDate(1, parts.size() == 2 ? date.month : 1, date.year)) date.status = DateRec::Partial;
        return date;
    }
    if (parts.size() == 1) return date;
    const bool dayFirst = placeOf(Day, order) < placeOf(Month, order);
    date.day = int16_t(parts[dayFirst ? 0 : 1].value);
    date.month = int16_t(parts[dayFirst ? 1 : 0].value);
    date.year = int16_t(QDate::currentDate().year());
    if (isDate(date.day, date.month, date.year)) date.status = DateRec::Completed;
    return date;
}

Text Intl_DRecToDateStr(const DateRec &date, const IntlFormats &formats) {
    if (date.status == DateRec::None) return {};
    if (date.status == DateRec::Invalid) return "?";
    const bool shortYear =
        !formats.fullYear && date.day != 0 && date.year == fullYear(date.year % 100, formats);
    Text text;
    for (DatePart part : DateOrders[formats.dateOrder]) {
        if (date.*part == 0) continue; // a partial date
        if (!text.empty()) text += formats.dateSeparator;
        if (part == Year)
            text += shortYear ? padded(date.year % 100, 2) : padded(date.year, 4);
        else
            text += padded(date.*part, (part == Month ? formats.monthZero : formats.dayZero) ? 2 : 1);
    }
    return text;
}

int32_t Intl_DRecToDays(const DateRec &date) {
    const int months = date.month - 1;
    const int carry = months / 12 - (months % 12 < 0);
    const int64_t year = int64_t(date.year) + carry;
    return int32_t(daysBeforeYear(year) + daysBeforeMonth(months - carry * 12 + 1, year) + date.day);
}

DateRec Intl_DaysToDRec(int32_t days) {
    DateRec date;
    date.status = DateRec::Invalid;
    if (days < 1 || days > daysBeforeYear(32768)) return date;
    int year = int(days / 365.2425) + 1; // off by one at most
    while (daysBeforeYear(year) >= days)
        --year;
    while (daysBeforeYear(year + 1) < days)
        ++year;
    const int dayOfYear = int(days - daysBeforeYear(year));
    int month = 12;
    while (daysBeforeMonth(month, year) >= dayOfYear)
        --month;
    return {int16_t(month), int16_t(dayOfYear - daysBeforeMonth(month, year)), int16_t(year), DateRec::Good};
}

TimeRec Intl_TimeStrToTRec(std::string_view text, const IntlFormats &formats) {
    TimeRec time;
    text = trimmed(text);
    if (text.empty()) return time;
    time.status = TimeRec::Invalid;

    const bool negative = text[0] == '-';
    const size_t end = text.find_last_of("0123456789") + 1;
    const std::string_view suffix = trimmed(text.substr(end));
    const auto is = [&](std::string_view other) {
        return !other.empty() && EqualString(suffix, trimmed(other));
    };
    const bool evening = is(formats.evening) || is("PM") || is("P");
    const bool morning = is(formats.morning) || is("AM") || is("A");
    if (!suffix.empty() && !evening && !morning && !is(formats.suffix24)) return time;

    const std::string_view numbers = text.substr(negative, end - negative);
    std::vector<Part> parts;
    if (!numbers.empty() && !isDigit(numbers[0]) && numbers[0] != ' ')
        parts.push_back({0, 1}); // ":30" has no hour
    if (!splitNumbers(numbers, Text(":. ") + formats.timeSeparator, parts)) return time;
    if (parts.empty() || parts.size() > 3) return time;
    parts.resize(3, {0, 0});
    if (parts[0].value > 32767 || parts[1].value > 59 || parts[2].value > 59) return time;
    int hours = parts[0].value;
    if (evening && hours < 12) hours += 12;
    if (morning && hours == 12) hours = 0;

    const int sign = negative ? -1 : 1;
    time.hours = int16_t(sign * hours);
    time.minutes = int16_t(sign * parts[1].value);
    time.seconds = int16_t(sign * parts[2].value);
    time.twelveHours = evening || morning;
    time.status = parts[2].digits   ? TimeRec::HoursMinutesSeconds
                  : parts[1].digits ? TimeRec::HoursMinutes
                                    : TimeRec::Hours;
    return time;
}

Text Intl_TRecToTimeStr(const TimeRec &time, const IntlFormats &formats) {
    if (time.status == TimeRec::None) return {};
    if (time.status == TimeRec::Invalid) return "?";
    // Durations have no morning and evening.
    const bool twelve = time.twelveHours && time.hours >= 0 && time.hours < 24 && time.minutes >= 0;
    const int hours = twelve ? (time.hours + 11) % 12 + 1 : time.hours;
    Text text = padded(hours, formats.hourZero ? 2 : 1);
    if (time.status >= TimeRec::HoursMinutes) text += formats.timeSeparator + padded(time.minutes, 2);
    if (time.status >= TimeRec::HoursMinutesSeconds) text += formats.timeSeparator + padded(time.seconds, 2);
    if (time.hours < 0 || time.minutes < 0 || time.seconds < 0) text.insert(0, 1, '-');
    if (!twelve) return text + formats.suffix24;
    const bool evening = time.hours >= 12;
    const Text &suffix = evening ? formats.evening : formats.morning;
    return text + (suffix.empty() ? (evening ? " PM" : " AM") : suffix);
}

int32_t Intl_TRecToSeconds(const TimeRec &time) {
    return (time.hours * 60 + time.minutes) * 60 + time.seconds;
}

TimeRec Intl_SecondsToTRec(int32_t seconds) {
    TimeRec time;
    const int hours = seconds / 3600;
    time.status = std::abs(hours) > 32767 ? TimeRec::Invalid : TimeRec::HoursMinutesSeconds;
    time.hours = int16_t(std::clamp(hours, -32767, 32767));
    time.minutes = int16_t(seconds / 60 % 60);
    time.seconds = int16_t(seconds % 60);
    return time;
}

// Values ---------------------------------------------------------------------------------------------------

Text Intl_IntToStr(DataType type, int32_t value, const IntlFormats &formats) {
    if (type == DateType) return Intl_DRecToDateStr(Intl_DaysToDRec(value), formats);
    if (type != TimeType) return std::to_string(value);
    TimeRec time = Intl_SecondsToTRec(value);
    time.twelveHours = formats.twelveHours;
    return Intl_TRecToTimeStr(time, formats);
}

bool Intl_StrToInt(DataType type, std::string_view text, const IntlFormats &formats, int32_t &value) {
    return type == DateType ? TextToDate(text, value, formats) : TextToTime(text, value, formats);
}

bool TextToDate(std::string_view text, int32_t &days, const IntlFormats &formats) {
    const DateRec date = Intl_DateStrToDRec(text, formats);
    if (date.status > DateRec::Completed) return false;
    days = Intl_DRecToDays(date);
    return true;
}

bool TextToTime(std::string_view text, int32_t &seconds, const IntlFormats &formats) {
    const TimeRec time = Intl_TimeStrToTRec(text, formats);
    if (time.status > TimeRec::HoursMinutesSeconds) return false;
    seconds = Intl_TRecToSeconds(time);
    return true;
}

Text Intl_XlatString(DataType type, const IntlFormats &from, const IntlFormats &to, std::string_view text) {
    Text out(text);
    if (type == NumberType &&
        (from.decimalSeparator != to.decimalSeparator || from.thousandsSeparator != to.thousandsSeparator)) {
        const size_t point = decimalPoint(text, from);
        for (size_t i = 0; i < out.size(); ++i) {
            char &c = out[i];
            if (i == point || c == from.decimalSeparator)
                c = to.decimalSeparator;
            else if (c == from.thousandsSeparator && c != ' ')
                c = to.thousandsSeparator;
        }
    } else if (type == DateType &&
               (from.dateOrder != to.dateOrder || from.dateSeparator != to.dateSeparator ||
                latestYear(from) < latestYear(to))) { // two digits may mean another century there
        const DateRec date = Intl_DateStrToDRec(text, from);
        if (date.status != DateRec::None && date.status != DateRec::Invalid)
            out = Intl_DRecToDateStr(date, to);
    } else if (type == TimeType && !from.sameAs(to)) {
        TimeRec time = Intl_TimeStrToTRec(text, from);
        time.twelveHours = to.twelveHours;
        if (time.status < TimeRec::None) out = Intl_TRecToTimeStr(time, to);
    }
    return out;
}

int CheckTypedValueText(DataType type, const IntlFormats &formats, Text &text) {
    if (type == NumberType) return Intl_NumStrToNRec(text, formats).status >= NumberRec::Invalid ? 502 : 0;
    if (type == TimeType) return Intl_TimeStrToTRec(text, formats).status >= TimeRec::Invalid ? 501 : 0;
    if (type != DateType) return 0;
    const DateRec date = Intl_DateStrToDRec(text, formats);
    if (date.status == DateRec::Completed) text = Intl_DRecToDateStr(date, formats);
    return date.status >= DateRec::Partial ? 500 : 0;
}

// The clock ------------------------------------------------------------------------------------------------

namespace {
constexpr int64_t SecondsOfDay = 86400;
constexpr int32_t ClockStart = 695056; // 1 January 1904
} // namespace

int64_t GetDateTime() {
    const QDateTime now = QDateTime::currentDateTime();
    const QDate start(1904, 1, 1);
    return start.daysTo(now.date()) * SecondsOfDay + now.time().msecsSinceStartOfDay() / 1000;
}

int32_t SecondsToTypedValue(DataType type, int64_t clock) {
    if (type == DateType) return int32_t(clock / SecondsOfDay) + ClockStart;
    return type == TimeType ? int32_t(clock % SecondsOfDay) : 0;
}

Text SecondsToTypedText(DataType type, int64_t clock, const IntlFormats &formats) {
    if (type != DateType && type != TimeType) return {};
    return Intl_IntToStr(type, SecondsToTypedValue(type, clock), formats);
}

Text CurrentDateTimeText(DataType type, const IntlFormats &formats) {
    return SecondsToTypedText(type, GetDateTime(), formats);
}

} // namespace toolbox
