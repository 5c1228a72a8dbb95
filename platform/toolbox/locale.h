// Numbers, dates and times as people write them, in the conventions of a file or of the program.
//
// Dates are day numbers: day 1 is 1 January of the year 1, so (day modulo 7) + 1 counts weekdays from Sunday.
// Times are seconds, also negative and above a day, up to 32767 hours.
#pragma once

#include "platform/toolbox/bytes.h"
#include "platform/toolbox/texts.h"

#include <array>
#include <cstdint>

namespace toolbox {

// Data types of fields and values, as stored.
enum DataType { TextType = 1, NumberType = 2, DateType = 3, TimeType = 4, ContainerType = 5 };
enum DateOrder {
    MonthDayYear = 0,
    DayMonthYear = 1,
    YearMonthDay = 2,
    MonthYearDay = 3,
    DayYearMonth = 4,
    YearDayMonth = 5
};

// Conventions of a file; every file keeps its own copy.
struct IntlFormats {
    uint8_t language = 4; // Italian
    char listSeparator = ';';
    char thousandsSeparator = '.';
    char decimalSeparator = ',';
    uint8_t dateOrder = DayMonthYear;
    char dateSeparator = '/';
    char timeSeparator = ':';
    Text morning, evening; // at most 5 characters, with the blank before them
    Text suffix24;         // at most 9
    bool monthZero = true, dayZero = true, fullYear = true, hourZero = true;
    bool twelveHours = false;
    bool fileCopy = false; // set in the copy that a new file gets
    bool oldYears = false; // two digits mean 1930 to 2029 whatever fullYear says; not in the record
    uint8_t codeSet = 0;
    Text string38, string44; // at most 5 characters each, kept for the file

    Bytes toRecord() const;                                                // 49 bytes
    static bool fromRecord(std::string_view record, IntlFormats &formats); // false for a damaged record
    bool sameAs(const IntlFormats &other) const; // the date separator and the flags do not count
};

// Names and pattern of long dates.
struct IntlNames {
    uint16_t abbreviation = 3;       // length of abbreviated names
    std::array<Text, 7> days;        // Sunday first; at most 15 characters
    std::array<Text, 12> months;     // at most 15
    std::array<Text, 8> texts;       // the quarters, then in short; at most 31
    std::array<uint8_t, 4> elements; // 1 day, 3 weekday, 4 month number, 6 month name, 8 year, 0 unused
    std::array<Text, 5> separators;  // before the first element, then after each; at most 7

    Bytes toRecord() const; // 606 bytes
    static bool fromRecord(std::string_view record, IntlNames &names);
};

struct CurrencyFormat {
    Text symbol;
    bool leadingZero, minusSign, symbolFirst;
};

// The program's own conventions: Italian, whatever the machine is set to.
const IntlFormats &SystemFormats();
const IntlNames &SystemNames();
const CurrencyFormat &SystemCurrency();

// What a typed text was found to be.
struct NumberRec {
    // Good: a plain number. Mixed: its digits were taken out of a text with other characters.
    enum Status : uint8_t { Good = 0, Mixed = 1, None = 2, Invalid = 3 };
    Text text; // digits, "-" in front, "." as the point, no needless zeros
    uint8_t status = None;
};
struct DateRec {
    // Completed: the century or the year was added. Partial: a month or a year alone, good only for a search.
    enum Status : uint8_t { Good = 0, Completed = 1, None = 2, Partial = 3, Invalid = 4 };
    int16_t month = 0, day = 0, year = 0;
    uint8_t status = None;
};
struct TimeRec {
    enum Status : uint8_t { Hours = 0, HoursMinutes = 1, HoursMinutesSeconds = 2, None = 3, Invalid = 4 };
    int16_t hours = 0, minutes = 0, seconds = 0;
    bool twelveHours = false; // write it with the morning or evening text
    uint8_t status = None;
};

NumberRec Intl_NumStrToNRec(std::string_view text, const IntlFormats &formats);
Text Intl_NRecToNumStr(const NumberRec &number, const IntlFormats &formats);
DateRec Intl_DateStrToDRec(std::string_view text, const IntlFormats &formats);
// The text always reads back as the same date.
Text Intl_DRecToDateStr(const DateRec &date, const IntlFormats &formats);
TimeRec Intl_TimeStrToTRec(std::string_view text, const IntlFormats &formats);
Text Intl_TRecToTimeStr(const TimeRec &time, const IntlFormats &formats);

// Days and months beyond their range carry over, as in "the 0th of March".
int32_t Intl_DRecToDays(const DateRec &date);
DateRec Intl_DaysToDRec(int32_t days);
int32_t Intl_TRecToSeconds(const TimeRec &time);
TimeRec Intl_SecondsToTRec(int32_t seconds);

// Day numbers or seconds (DateType or TimeType) as text and back; false when the text is neither.
Text Intl_IntToStr(DataType type, int32_t value, const IntlFormats &formats);
bool Intl_StrToInt(DataType type, std::string_view text, const IntlFormats &formats, int32_t &value);
// A number, date or time text rewritten in other conventions. What cannot be read stays as it is.
Text Intl_XlatString(DataType type, const IntlFormats &from, const IntlFormats &to, std::string_view text);

// A number as formulas give it: 15 digits, plain notation, "?" when undefined, no zero before the separator.
Text NumberToText(const IntlFormats &formats, double number);
bool TextToNumber(std::string_view text, double &number, const IntlFormats &formats);
bool TextToDate(std::string_view text, int32_t &days, const IntlFormats &formats);
bool TextToTime(std::string_view text, int32_t &seconds, const IntlFormats &formats);
double PStrToReal(std::string_view text); // with the program's decimal separator
Text RealToPStr(double x, int decimals);  // the same; 2 decimals when not 0 to 18

// Checks a typed value: 0, or the error to report (502 number, 500 date, 501 time). A date whose year had to
// be completed is rewritten in full.
int CheckTypedValueText(DataType type, const IntlFormats &formats, Text &text);

// The clock: local time in seconds since the start of 1904.
int64_t GetDateTime();
int32_t SecondsToTypedValue(DataType type, int64_t clock); // day number or seconds of the day, else 0
Text SecondsToTypedText(DataType type, int64_t clock, const IntlFormats &formats);
Text CurrentDateTimeText(DataType type, const IntlFormats &formats);

} // namespace toolbox
