// Functions of dates and times: day numbers and seconds.
#include "runtime/formulas/evaluation.h"

#include "platform/toolbox/numbers.h"

#include <algorithm>
#include <cmath>

namespace formulas {
namespace {

constexpr int32_t MostHours = 32767, SecondsPerHour = 3600;

// A value that the calendar knows: the years from 1 on.
bool isDate(const Entry &entry, int32_t day) {
    return entry.hasValue() && Intl_DaysToDRec(day).year > 0;
}

int32_t dayInWeek(int32_t day) { // 0 Sunday
    return (day % 7 + 7) % 7;
}

int32_t firstOfYear(int year) {
    return Intl_DRecToDays({1, 1, int16_t(year), DateRec::Good});
}

template <int16_t DateRec::*part> void partOfDate(Evaluation &e) {
    e.setNumber(e.top(), Intl_DaysToDRec(e.integer(e.top())).*part);
}

template <int16_t TimeRec::*part> void partOfTime(Evaluation &e) {
    constexpr int32_t most = MostHours * SecondsPerHour;
    e.setNumber(e.top(), Intl_SecondsToTRec(std::clamp(e.integer(e.top()), -most, most)).*part);
}

int32_t dayOfYear(const Evaluation &, int32_t day) {
    return day - firstOfYear(Intl_DaysToDRec(day).year) + 1;
}

int32_t weekOfYear(const Evaluation &, int32_t day) {
    return day / 7 - firstOfYear(Intl_DaysToDRec(day).year) / 7 + 1;
}

int32_t dayOfWeek(const Evaluation &, int32_t day) {
    return dayInWeek(day) + 1;
}

template <int32_t (*compute)(const Evaluation &, int32_t)> void count(Evaluation &e) {
    const int32_t day = e.integer(e.top());
    const bool good = isDate(e.top(), day);
    e.setNumber(e.top(), good ? compute(e, day) : 0, good ? NumberType : 0);
}

// Week 1 begins on the first such weekday that has at least four days of the week in the year.
int32_t firstWeek(int year, int32_t firstDay) {
    const int32_t first = firstOfYear(year);
    const int32_t start = first - dayInWeek(first - firstDay);
    return first - start > 3 ? start + 7 : start;
}

void weekOfYearFrom(Evaluation &e) {
    const int32_t firstDay = std::clamp(e.integer(e.top()), 1, 7) - 1;
    e.pop();
    Entry &entry = e.top();
    const int32_t day = e.integer(entry);
    if (!isDate(entry, day)) return e.setNumber(entry, 0, 0);
    const DateRec date = Intl_DaysToDRec(day);
    const int year = date.year + (date.month == 12 && date.day > 28);
    int32_t start = firstWeek(year, firstDay);
    if (day < start) start = firstWeek(year - 1, firstDay);
    e.setNumber(entry, (day - start) / 7 + 1);
}

void dayName(Evaluation &e) {
    const int32_t day = e.integer(e.top());
    if (!e.top().hasValue()) return;
    e.setText(e.top(), day >= 0 ? e.document.names().days[size_t(dayInWeek(day))] : Text());
    e.top().validity = e.top().text.empty() ? Empty : Valid;
}

void monthName(Evaluation &e) {
    const int month = Intl_DaysToDRec(e.integer(e.top())).month;
    if (!e.top().hasValue()) return;
    e.setText(e.top(), month > 0 ? e.document.names().months[size_t(month) - 1] : Text());
    e.top().validity = e.top().text.empty() ? Empty : Valid;
}

template <DataType type> void toText(Evaluation &e) {
    const int32_t value = e.integer(e.top());
    if (!e.top().hasValue()) return;
    e.setText(e.top(), Intl_IntToStr(type, value, e.formats), type);
    e.top().validity = Valid;
}

template <DataType type> void fromText(Evaluation &e) {
    int32_t value = 0;
    const bool good = Intl_StrToInt(type, e.text(e.top()), e.formats, value);
    e.setNumber(e.top(), good ? value : 0, good ? type : 0);
    e.top().validity = good ? Valid : Empty;
}

// Months beyond the year carry over, and so do days beyond the month.
void date(Evaluation &e) {
    const int32_t year = e.integer(e.top()), day = e.integer(e.top(1)), month = e.integer(e.top(2));
    const int64_t months = int64_t(year) * 12 + month - 1;
    const int64_t carried = months >= 0 ? months / 12 : -((11 - months) / 12);
    const bool good = carried >= -32767 && carried <= 32767;
    const double before =
        good ? Intl_DRecToDays({int16_t(months - carried * 12 + 1), 0, int16_t(carried), DateRec::Good}) : 0;
    e.setNumber(e.top(2), good ? before + day : std::nan(""), DateType);
    e.mergeDown();
    e.mergeDown();
}

void time(Evaluation &e) {
    constexpr double most = double(MostHours) * SecondsPerHour;
    const double hours = e.number(e.top(2)), minutes = e.number(e.top(1)), seconds = e.number(e.top());
    const double all = IntPartTolerant(asSeen(hours * SecondsPerHour + minutes * 60 + seconds));
    e.setNumber(e.top(2), hours <= MostHours && std::fabs(all) <= most ? all : -most, TimeType);
    e.mergeDown();
    e.mergeDown();
}

} // namespace

void addDates(Operations &table) {
    table[Date] = {3, date};
    table[Day] = {1, partOfDate<&DateRec::day>};
    table[Month] = {1, partOfDate<&DateRec::month>};
    table[Year] = {1, partOfDate<&DateRec::year>};
    table[DayOfWeek] = {1, count<dayOfWeek>};
    table[DayOfYear] = {1, count<dayOfYear>};
    table[WeekOfYear] = {1, count<weekOfYear>};
    table[WeekOfYearFrom] = {2, weekOfYearFrom};
    table[DayName] = {1, dayName};
    table[MonthName] = {1, monthName};
    table[DateToText] = {1, toText<DateType>};
    table[TextToDateOf] = {1, fromText<DateType>};

    table[Time] = {3, time};
    table[Hour] = {1, partOfTime<&TimeRec::hours>};
    table[Minute] = {1, partOfTime<&TimeRec::minutes>};
    table[Second] = {1, partOfTime<&TimeRec::seconds>};
    table[TimeToText] = {1, toText<TimeType>};
    table[TextToTimeOf] = {1, fromText<TimeType>};
    table[Today] = {0, [](Evaluation &e) {
                        e.push(DateType, Constant).number = SecondsToTypedValue(DateType, GetDateTime());
                    }};
}

} // namespace formulas
