#include "platform/toolbox/locale.h"

#include "platform/toolbox/numbers.h"

#include <QDate>

#include <gtest/gtest.h>

#include <limits>

using namespace toolbox;

namespace {

IntlFormats american() {
    IntlFormats formats;
    formats.listSeparator = ',';
    formats.thousandsSeparator = ',';
    formats.decimalSeparator = '.';
    formats.dateOrder = MonthDayYear;
    formats.morning = " AM";
    formats.evening = " PM";
    formats.monthZero = formats.dayZero = formats.fullYear = formats.hourZero = false;
    formats.twelveHours = true;
    return formats;
}

const IntlFormats &italian = SystemFormats();

TEST(Locale, NumbersAsTyped) {
    const struct {
        const char *typed, *text;
        int status;
    } cases[] = {
        {"1.234,50", "1234.5", NumberRec::Good},
        {"  -0,05", "-.05", NumberRec::Good},
        {"007", "7", NumberRec::Good},
        {"0,00", "0", NumberRec::Good},
        {"-0", "0", NumberRec::Good},
        {"12.5", "12.5", NumberRec::Good}, // typed on the numeric keypad
        {"0.125", ".125", NumberRec::Good},
        {"1.250", "1250", NumberRec::Good},
        {"1.250.000", "1250000", NumberRec::Good},
        {"L. 12.000 ca", "12000", NumberRec::Mixed},
        {"circa, 12", "12", NumberRec::Mixed},
        {"Roma, via Po 12,5", "12.5", NumberRec::Mixed},
        {"12, 5", "12.5", NumberRec::Good},
        {"12,", "12", NumberRec::Good},
        {"circa", "", NumberRec::None},
        {"", "", NumberRec::None},
        {"1,2,3", "1.23", NumberRec::Invalid},
    };
    for (const auto &c : cases) {
        const NumberRec number = Intl_NumStrToNRec(c.typed, italian);
        EXPECT_EQ(number.text, c.text) << c.typed;
        EXPECT_EQ(number.status, c.status) << c.typed;
    }
    EXPECT_EQ(Intl_NumStrToNRec("1,234.5", american()).text, "1234.5");
    EXPECT_EQ(Intl_NumStrToNRec("No. 12", american()).text, "12");
    IntlFormats swiss = american();
    swiss.thousandsSeparator = '\xD5';
    for (const char *typed : {"1'234.5", "1\xD5"
                                         "234.5"})
        EXPECT_EQ(Intl_NumStrToNRec(typed, swiss).status, NumberRec::Good) << typed;
    EXPECT_EQ(Intl_NumStrToNRec(Text(1000, '7'), italian).status, NumberRec::Invalid);
}

TEST(Locale, NumbersOfFormulas) {
    const std::pair<double, const char *> cases[] = {
        {0, "0"},
        {0.1 + 0.2, ",3"},
        {0.1 + 0.2 - 0.3, "0"},
        {-0.05, "-,05"},
        {1.0 / 3, ",33333333333333"},
        {0.58 / 2, ",29"},
        {0.99999999999999999, "1"},
        {0.0999999999999999, ",1"},
        {1234.5, "1234,5"},
        {100, "100"},
        {1e20, "100000000000000000000"},
        {123456789012345, "123456789012345"},
        {1e300, "?"},
        {std::numeric_limits<double>::infinity(), "?"},
        {std::numeric_limits<double>::quiet_NaN(), "?"},
    };
    for (const auto &[number, text] : cases)
        EXPECT_EQ(NumberToText(italian, number), text) << number;

    // What a formula stores reads back as the same number.
    double seed = 5;
    for (int i = 0; i < 2000; ++i) {
        const double x = RandomX(seed) / 1e5 * (i % 2 ? 1 : -1);
        double back = 0;
        ASSERT_TRUE(TextToNumber(NumberToText(italian, x), back, italian));
        ASSERT_DOUBLE_EQ(back, x);
    }
}

TEST(Locale, DaysAgreeWithTheCalendar) {
    EXPECT_EQ(Intl_DRecToDays({1, 1, 1, 0}), 1);
    const QDate first(1, 1, 1);
    for (int32_t days = 1; days < 3700000; days += 13) {
        const QDate date = first.addDays(days - 1);
        const DateRec record = Intl_DaysToDRec(days);
        ASSERT_EQ(QDate(record.year, record.month, record.day), date);
        ASSERT_EQ(Intl_DRecToDays(record), days);
        ASSERT_EQ(days % 7, date.dayOfWeek() % 7); // 0 is Sunday
    }
    // Formulas add to days and months: the 0th of March, the 14th month, the month before January.
    EXPECT_EQ(Intl_DRecToDays({3, 0, 2000, 0}), Intl_DRecToDays({2, 29, 2000, 0}));
    EXPECT_EQ(Intl_DRecToDays({14, 1, 1999, 0}), Intl_DRecToDays({2, 1, 2000, 0}));
    EXPECT_EQ(Intl_DRecToDays({0, 31, 2000, 0}), Intl_DRecToDays({12, 31, 1999, 0}));
    for (int32_t days : {0, -5, std::numeric_limits<int32_t>::min(), std::numeric_limits<int32_t>::max()})
        EXPECT_EQ(Intl_IntToStr(DateType, days, italian), "?");
}

TEST(Locale, DatesAsTyped) {
    const int year = QDate::currentDate().year();
    const Text thisYear = std::to_string(year), soon = std::to_string(year + 5),
               former = std::to_string(year - 94);
    const struct {
        Text typed, shown;
        int status;
    } cases[] = {
        {"3/5/1998", "03/05/1998", DateRec::Good},
        {" 3.5.98 ", "03/05/1998", DateRec::Completed},
        {"3-5-03", "03/05/2003", DateRec::Completed},
        {"31/12/" + soon.substr(2), "31/12/" + soon, DateRec::Completed},
        {"31/12/" + former.substr(2), "31/12/" + former, DateRec::Completed},
        {"31/12", "31/12/" + thisYear, DateRec::Completed},
        {"1998-05-03", "03/05/1998", DateRec::Good},
        {"1/1/0095", "01/01/0095", DateRec::Good},
        {"1998", "1998", DateRec::Partial},
        {"5/1998", "05/1998", DateRec::Partial},
        {"29/2/1900", "?", DateRec::Invalid},
        {"29/2/2000", "29/02/2000", DateRec::Good},
        {"13/13/2000", "?", DateRec::Invalid},
        {"13/1998", "?", DateRec::Invalid},
        {"1998/65537", "?", DateRec::Invalid},
        {"oggi", "?", DateRec::Invalid},
        {"5", "?", DateRec::Invalid},
        {"1/2/3/4", "?", DateRec::Invalid},
        {"1/2/99999999999999", "?", DateRec::Invalid},
        {"", "", DateRec::None},
    };
    for (const auto &c : cases) {
        const DateRec date = Intl_DateStrToDRec(c.typed, italian);
        EXPECT_EQ(date.status, c.status) << c.typed;
        EXPECT_EQ(Intl_DRecToDateStr(date, italian), c.shown) << c.typed;
    }
    EXPECT_EQ(Intl_DRecToDateStr(Intl_DateStrToDRec("5/3/98", american()), american()), "5/3/98");
}

TEST(Locale, WrittenDatesAndTimesReadBackTheSame) {
    for (int order = MonthDayYear; order <= YearDayMonth; ++order) {
        for (bool full : {false, true}) {
            IntlFormats formats = american();
            formats.dateOrder = uint8_t(order);
            formats.fullYear = full;
            for (int32_t days : {1, 34634, 365 * 1900, 693961, 720000, 740000, 760000, 3000000}) {
                int32_t back = 0;
                const Text text = Intl_IntToStr(DateType, days, formats);
                EXPECT_TRUE(Intl_StrToInt(DateType, text, formats, back)) << text;
                EXPECT_EQ(back, days) << text;
            }
        }
    }
    for (const IntlFormats &formats : {italian, american()}) {
        for (int32_t seconds : {0, 59, 1800, 43200, 45296, 86399, 108000, -5400, -1, 117961200, -117961200}) {
            int32_t back = 0;
            const Text text = Intl_IntToStr(TimeType, seconds, formats);
            EXPECT_TRUE(Intl_StrToInt(TimeType, text, formats, back)) << text;
            EXPECT_EQ(back, seconds) << text;
        }
    }
}

TEST(Locale, TimesAsTyped) {
    const struct {
        const char *typed, *shown;
        int status;
    } cases[] = {
        {"9", "09", TimeRec::Hours},
        {"9.30", "09:30", TimeRec::HoursMinutes},
        {"9:5:7", "09:05:07", TimeRec::HoursMinutesSeconds},
        {"9.30 pm", "9:30 PM", TimeRec::HoursMinutes},
        {"12 AM", "12 AM", TimeRec::Hours},
        {"30:00", "30:00", TimeRec::HoursMinutes},
        {"-1:30", "-01:30", TimeRec::HoursMinutes},
        {":30", "00:30", TimeRec::HoursMinutes},
        {"-:30", "-00:30", TimeRec::HoursMinutes},
        {"- 1:30", "-01:30", TimeRec::HoursMinutes},
        {"9:75", "?", TimeRec::Invalid},
        {"presto", "?", TimeRec::Invalid},
        {"-", "?", TimeRec::Invalid},
        {" ", "", TimeRec::None},
    };
    for (const auto &c : cases) {
        const TimeRec time = Intl_TimeStrToTRec(c.typed, italian);
        EXPECT_EQ(time.status, c.status) << c.typed;
        EXPECT_EQ(Intl_TRecToTimeStr(time, time.twelveHours ? american() : italian), c.shown) << c.typed;
    }
    EXPECT_EQ(Intl_TRecToSeconds(Intl_TimeStrToTRec("12:30 AM", italian)), 1800);
    EXPECT_EQ(Intl_TRecToTimeStr(Intl_SecondsToTRec(std::numeric_limits<int32_t>::min()), italian), "?");
}

TEST(Locale, TextsMoveBetweenConventions) {
    const IntlFormats us = american();
    EXPECT_EQ(Intl_XlatString(NumberType, italian, us, "L. 1.234,5"), "L, 1,234.5");
    EXPECT_EQ(Intl_XlatString(NumberType, italian, us, "12.50"), "12.50") << "by the numeric keypad";
    IntlFormats french = italian;
    french.thousandsSeparator = ' ';
    EXPECT_EQ(Intl_XlatString(NumberType, italian, french, "12.50"), "12,50");
    EXPECT_EQ(Intl_XlatString(NumberType, italian, italian, "12.50"), "12.50");
    EXPECT_EQ(Intl_XlatString(DateType, italian, us, "31/12/2001"), "12/31/01");
    EXPECT_EQ(Intl_XlatString(DateType, italian, us, "5/2001"), "5/2001");
    EXPECT_EQ(Intl_XlatString(DateType, italian, us, "boh"), "boh");
    EXPECT_EQ(Intl_XlatString(TimeType, italian, us, "15:30"), "3:30 PM");
    EXPECT_EQ(Intl_XlatString(TextType, italian, us, "1,5"), "1,5");
    EXPECT_EQ(Intl_XlatString(DateType, italian, italian, "3.5.98"), "3.5.98"); // as typed
    IntlFormats former = italian;
    former.fullYear = false;
    EXPECT_EQ(Intl_XlatString(DateType, former, italian, "31/12/30"), "31/12/1930") << "as it was there";
}

TEST(Locale, TypedValuesAreChecked) {
    const struct {
        DataType type;
        const char *typed;
        int error;
        const char *kept;
    } cases[] = {
        {NumberType, "12 lire", 0, "12 lire"}, {NumberType, "1,2,3", 502, "1,2,3"},
        {DateType, "3/5/98", 0, "03/05/1998"}, {DateType, "31/2/1998", 500, "31/2/1998"},
        {DateType, "1998", 500, "1998"},       {TimeType, "25:00", 0, "25:00"},
        {TimeType, "ora", 501, "ora"},         {TextType, "x", 0, "x"},
    };
    for (const auto &c : cases) {
        Text text = c.typed;
        EXPECT_EQ(CheckTypedValueText(c.type, italian, text), c.error) << c.typed;
        EXPECT_EQ(text, c.kept);
    }
}

TEST(Locale, TheClock) {
    const int64_t newYear2000 = int64_t(35064) * 86400 + 3661;
    EXPECT_EQ(SecondsToTypedText(DateType, newYear2000, italian), "01/01/2000");
    EXPECT_EQ(SecondsToTypedText(TimeType, newYear2000, italian), "01:01:01");
    EXPECT_EQ(SecondsToTypedText(NumberType, newYear2000, italian), "");
    const QDate today = QDate::currentDate();
    const DateRec now = Intl_DateStrToDRec(CurrentDateTimeText(DateType, italian), italian);
    EXPECT_LE(today.daysTo(QDate(now.year, now.month, now.day)), 1); // midnight may pass in between
}

TEST(Locale, RecordsKeepTheirLayout) {
    IntlFormats formats = american();
    formats.suffix24 = " h";
    formats.string44 = "abcde";
    const Bytes record = formats.toRecord();
    ASSERT_EQ(record.size(), 49u);
    EXPECT_EQ(record[3], '.');
    EXPECT_EQ(record.substr(7, 4), "\3 AM");
    EXPECT_EQ(record[33], 1);
    IntlFormats back;
    ASSERT_TRUE(IntlFormats::fromRecord(record, back));
    EXPECT_EQ(back.toRecord(), record);

    const Bytes names = SystemNames().toRecord();
    ASSERT_EQ(names.size(), 606u);
    EXPECT_EQ(names.substr(2, 9), "\10domenica");
    EXPECT_EQ(names.substr(114, 8), "\7gennaio");
    EXPECT_EQ(names.substr(562, 4), "\3\1\6\10");
    IntlNames namesBack;
    ASSERT_TRUE(IntlNames::fromRecord(names, namesBack));
    EXPECT_EQ(namesBack.toRecord(), names);

    // Damaged records are refused and change nothing.
    Bytes longName = names;
    longName[2] = 100;
    EXPECT_FALSE(IntlNames::fromRecord(longName, namesBack));
    for (size_t size = 0; size < record.size(); ++size)
        EXPECT_FALSE(IntlFormats::fromRecord(record.substr(0, size), back));
    EXPECT_EQ(back.toRecord(), record);
}

} // namespace
