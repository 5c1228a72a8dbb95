// Numbers, dates and times in the formats of layout objects; texts in the fonts and sizes of the screen.
#include "platform/resources/resources.h"
#include "platform/toolbox/canvas.h"
#include "runtime/layouts/layouts.h"
#include "runtime/layouts/shown.h"
#include "runtime/records/criteria.h"

#include <algorithm>
#include <cmath>

namespace layouts {
using namespace resources;
namespace {

using enum NumberFormat::Flag;
constexpr int NumberTexts = 401; // 2 percent, 3 minus, 4 and 5 brackets, 6 behind a negative number

char characterOr(uint16_t stored, char otherwise) {
    return stored & 0xFF ? char(stored) : otherwise;
}

// ---- Numbers, as digits: exact for as many as there are

struct Digits {
    Text whole, fraction;
};

// Adds one to the last digit; "99" becomes "100".
void carry(Text &digits) {
    for (size_t i = digits.size(); i-- > 0;) {
        if (digits[i] != '9') {
            ++digits[i];
            return;
        }
        digits[i] = '0';
    }
    digits.insert(digits.begin(), '1');
}

void roundTo(Digits &number, int decimals) {
    Text all = number.whole + number.fraction;
    const int keep = int(number.whole.size()) + decimals; // digits that stay
    if (int(number.fraction.size()) <= decimals) {
        number.fraction.append(size_t(decimals) - number.fraction.size(), '0');
        return;
    }
    const bool up = keep >= 0 && keep < int(all.size()) && all[size_t(keep)] >= '5';
    all.resize(size_t(std::max(keep, 0)));
    const size_t length = all.size();
    if (up) carry(all);
    if (decimals < 0) {
        number.whole = all.empty() ? "0" : all + Text(size_t(-decimals), '0');
        number.fraction.clear();
        return;
    }
    const size_t whole = number.whole.size() + (all.size() - length);
    number = {all.substr(0, whole), all.substr(whole)};
}

void timesHundred(Digits &number) {
    number.fraction.append(number.fraction.size() < 2 ? 2 - number.fraction.size() : 0, '0');
    number.whole += number.fraction.substr(0, 2);
    number.fraction.erase(0, 2);
    number.whole.erase(0, std::min(number.whole.find_first_not_of('0'), number.whole.size() - 1));
}

void addSymbol(Text &text, const NumberFormat &format) {
    if (!(format.flags & HasSymbol)) return;
    if (format.flags & Percent)
        text += GetIndString(NumberTexts, 2);
    else if (format.flags & SymbolFirst)
        text = format.currency + text;
    else
        text += format.currency;
}

void addSign(Text &text, uint8_t form) {
    const Text minus = GetIndString(NumberTexts, 3).substr(0, 1);
    const Text around = GetIndString(NumberTexts, form == 3 ? 5 : 4);
    if (form == 1)
        text += minus;
    else if ((form == 2 || form == 3) && around.size() >= 2)
        text = around[0] + text + around[1];
    else if (form == 4)
        text += GetIndString(NumberTexts, 6);
    else
        text = minus + text;
}

// Tabs in front of a number put it into its column.
Text leadingTabs(const Text &text) {
    const auto end = std::ranges::find_if(text, [](char c) { return uint8_t(c) > ' '; });
    return Text(size_t(std::count(text.begin(), end, '\t')), '\t');
}

// ---- Dates and times

Text padded(int number, uint8_t padding) {
    const Text digits = std::to_string(std::abs(number));
    if (digits.size() > 1 || padding == 0 || padding > 2) return digits;
    return (padding == 1 ? "0" : " ") + digits;
}

Text year(int number, bool full) {
    Text digits = std::to_string(number);
    if (full) return digits.size() == 1 || digits.size() == 3 ? "0" + digits : digits;
    return digits.size() == 4 ? digits.substr(2) : digits;
}

enum DateElement : uint8_t {
    Day = 1,
    ShortWeekday,
    Weekday,
    MonthNumber,
    ShortMonth,
    Month,
    ShortYear,
    Year,
    Quarter,
    OtherQuarter
};

Text dateElement(uint8_t element, const DateRec &date, const DateFormat &format, const IntlNames &names) {
    const Text &weekday = names.days[size_t((Intl_DRecToDays(date) % 7 + 7) % 7)];
    const Text &month = names.months[size_t(std::clamp(date.month - 1, 0, 11))];
    const size_t quarter = size_t(std::clamp((date.month - 1) / 3, 0, 3));
    switch (element) {
    case Day:
        return padded(date.day, format.dayPadding);
    case ShortWeekday:
        return weekday.substr(0, names.abbreviation);
    case Weekday:
        return weekday;
    case MonthNumber:
        return padded(date.month, format.monthPadding);
    case ShortMonth:
        return month.substr(0, names.abbreviation);
    case Month:
        return month;
    case ShortYear:
    case Year:
        return year(date.year, element == Year);
    case Quarter:
        return names.texts[quarter];
    case OtherQuarter:
        return names.texts[quarter + 4];
    default:
        return {};
    }
}

using DateElements = std::array<DateElement, 3>;

DateElements elementsOf(const IntlFormats &formats) {
    constexpr DateElements orders[6] = {{MonthNumber, Day, Year}, {Day, MonthNumber, Year},
                                        {Year, MonthNumber, Day}, {MonthNumber, Year, Day},
                                        {Day, Year, MonthNumber}, {Year, Day, MonthNumber}};
    return orders[formats.dateOrder < 6 ? formats.dateOrder : 1];
}

Text numericDate(const DateRec &date, const DateFormat &format, const IntlFormats &to,
                 const IntlNames &names) {
    const Text separator(1, characterOr(format.separator, to.dateSeparator));
    Text text;
    for (const DateElement element : elementsOf(to)) {
        if (!text.empty()) text += separator;
        text += dateElement(element == Year && !to.fullYear ? ShortYear : element, date, format, names);
    }
    return text;
}

// People who chose the computer's formats type in them, and read in them: what a layout says otherwise would
// be taken for another number or day.
void adopt(NumberFormat &format) {
    for (uint16_t *separator : {&format.thousandsSeparator, &format.decimalSeparator})
        if (*separator == '.' || *separator == ',') *separator = 0;
}

void adopt(DateFormat &format, const IntlFormats &chosen) {
    std::vector<uint8_t *> numbers;
    uint8_t shownYear = 0;
    for (uint8_t &element : format.elements) {
        if (element == 0) continue;
        if (element == ShortYear || element == Year)
            shownYear = element;
        else if (element != Day && element != MonthNumber)
            return; // its words tell which is which
        numbers.push_back(&element);
    }
    if (numbers.size() != 3 || shownYear == 0) return;
    for (size_t at = 0; const DateElement element : elementsOf(chosen))
        *numbers[at++] = element == Year ? shownYear : uint8_t(element);
}

// Form 3 has no weekday and a short month, 4 no weekday, 5 both short, 6 both whole.
Text longDate(const DateRec &date, const DateFormat &format, const IntlNames &names) {
    Text text = names.separators[0];
    for (size_t i = 0; i < names.elements.size(); ++i) {
        uint8_t element = names.elements[i];
        if (element == Weekday && (format.form == 3 || format.form == 4)) continue;
        if (element == Weekday && format.form == 5) element = ShortWeekday;
        if (element == Month && (format.form == 3 || format.form == 5)) element = ShortMonth;
        text += dateElement(element, date, format, names) + names.separators[i + 1];
    }
    return text;
}

} // namespace

const IntlFormats &formatsOf(const Document *document) {
    return document ? document->formats() : SystemFormats();
}

// People may have chosen the computer's for what they see.
static const IntlFormats &shownFormats(const Document *display) {
    return display ? display->formatsInUse() : SystemFormats();
}

const IntlNames &namesOf(const Document *document) {
    return document ? document->names() : SystemNames();
}

bool formatNumber(Text &text, const NumberFormat &format, const IntlFormats &from, const IntlFormats &to) {
    if (format.flags & AsEntered) {
        text = Intl_XlatString(NumberType, from, to, text);
        return false;
    }
    if (text == "?") return false;
    const Text tabs = leadingTabs(text);
    text = Intl_NumStrToNRec(text, from).text;
    if (text.empty()) return false;
    const bool zero = text == "0";
    if (format.flags & AsBoolean) {
        text = zero ? format.zeroText : format.nonZeroText;
        return false;
    }
    if (format.flags & HideZero && zero) {
        text.clear();
        return false;
    }
    const bool negative = text[0] == '-';
    if (negative) text.erase(0, 1);
    const size_t point = text.find('.');
    Digits number{text.substr(0, point), point == Text::npos ? "" : text.substr(point + 1)};
    if (format.flags & HasSymbol && format.flags & Percent) timesHundred(number);
    if (format.flags & FixedDecimals) roundTo(number, std::clamp<int>(format.decimals, -200, 200));

    const char decimal = characterOr(format.decimalSeparator, to.decimalSeparator);
    if (format.flags & Thousands) {
        const char separator = characterOr(format.thousandsSeparator, to.thousandsSeparator);
        for (int i = int(number.whole.size()) - 3; i > 0; i -= 3)
            number.whole.insert(size_t(i), 1, separator);
    }
    if (number.whole.empty() && SystemCurrency().leadingZero) number.whole = "0";
    text = number.whole;
    if (!number.fraction.empty()) text += decimal + number.fraction;

    if (!(format.flags & SignBeforeSymbol)) addSymbol(text, format);
    if (negative) addSign(text, format.negativeForm);
    if (format.flags & SignBeforeSymbol) addSymbol(text, format);
    text = tabs + text;
    return negative && format.flags & ColourNegative;
}

void formatDate(Text &text, const DateFormat &format, const IntlFormats &from, const IntlFormats &to,
                const IntlNames &names) {
    if (format.form == 0) {
        text = Intl_XlatString(DateType, from, to, text);
        return;
    }
    const DateRec date = Intl_DateStrToDRec(text, from);
    if (date.status >= DateRec::None) return;
    if (format.form == 2) {
        text = numericDate(date, format, to, names);
    } else if (format.form == 1) {
        text = format.texts[0];
        for (size_t i = 0; i < format.elements.size(); ++i)
            text += dateElement(format.elements[i], date, format, names) + format.texts[i + 1];
    } else {
        text = longDate(date, format, names);
    }
}

void formatTime(Text &text, const TimeFormat &format, const IntlFormats &from) {
    const TimeRec time = Intl_TimeStrToTRec(text, from);
    if (time.status >= TimeRec::None) return;
    constexpr int Day = 24 * 60 * 60;
    int seconds = Intl_TRecToSeconds(time);
    const bool halfDays = !(format.flags & TimeFormat::Clock24);
    if (halfDays) seconds = (seconds % Day + Day) % Day;
    const bool morning = seconds < Day / 2, negative = seconds < 0;
    seconds = std::abs(seconds);

    const Text separator(1, characterOr(format.separator, ':'));
    text.clear();
    if (format.flags & TimeFormat::Hours) {
        int hours = seconds / 3600;
        if (halfDays) hours = hours % 12 ? hours % 12 : 12;
        text += padded(hours, format.hourPadding);
        if (format.flags & TimeFormat::Minutes) text += separator;
        seconds %= 3600;
    }
    if (format.flags & TimeFormat::Minutes) {
        text += padded(seconds / 60, format.minutePadding);
        if (format.flags & TimeFormat::Seconds) text += separator;
        seconds %= 60;
    }
    if (format.flags & TimeFormat::Seconds) text += padded(seconds, format.minutePadding);
    if (negative) text = "-" + text;
    const Text &suffix = !halfDays ? format.suffix24 : morning ? format.morning : format.afternoon;
    text = format.flags & (halfDays ? TimeFormat::HalfDayFirst : TimeFormat::Suffix24First) ? suffix + text
                                                                                            : text + suffix;
}

// ---- Texts

static int16_t zoomedSize(int16_t size, double zoom) {
    return int16_t(std::clamp<long>(std::lround(std::clamp<int>(size, 1, 500) * zoom), 1, 4000));
}

CharStyle charStyle(const TextFormat &format, Document *display, double zoom) {
    CharStyle style;
    style.text = {display ? display->localFont(format.font) : format.font, zoomedSize(format.size, zoom),
                  format.face};
    style.colour = toRgb(format.colour);
    return style;
}

StyledText onScreen(const FieldValue &value, const TextFormat &format, Document *display, double zoom) {
    StyledText text = value.text;
    const CharStyle usual = charStyle(format, display, zoom);
    for (StyleRun &run : text.styles) {
        CharStyle &style = run.style;
        const int16_t points = style.text.size;
        style.text.font = value.home ? value.home->localFont(style.text.font) : style.text.font;
        style.text.size = zoomedSize(points, zoom);
        style.lineHeight = style.ascent = 0;
        if (!(value.ownStyles & StyleFont)) style.text.font = usual.text.font;
        if (!(value.ownStyles & StyleFace)) style.text.face = usual.text.face;
        if (!(value.ownStyles & StyleSize)) style.text.size = usual.text.size;
        if (!(value.ownStyles & StyleColour)) style.colour = usual.colour;
    }
    QTEZoomParaScrap(text.paras, [&](Fixed units) { return Fixed(std::llround(units * zoom)); });
    return text;
}

Shown show(const FieldValue &value, const FieldFormat &format, Document *display, double zoom) {
    Shown shown;
    if (value.type == TextType || value.type == ContainerType) {
        shown.text = onScreen(value, format.text, display, zoom);
        return shown;
    }
    Text &text = shown.text.text;
    text = value.text.text;
    const IntlFormats &from = formatsOf(value.home), &to = shownFormats(display);
    const bool isChosen = &to != &formatsOf(display);
    if (value.type == NumberType) {
        NumberFormat number = format.number;
        if (isChosen) adopt(number);
        shown.negative = formatNumber(text, number, from, to);
    } else if (value.type == DateType) {
        DateFormat date = format.date;
        if (isChosen) adopt(date, to);
        formatDate(text, date, from, to, namesOf(display));
    } else if (format.time.flags & TimeFormat::AsEntered) {
        text = Intl_XlatString(TimeType, from, to, text);
    } else {
        formatTime(text, format.time, from);
    }
    return shown;
}

Shown showCriterion(const FieldValue &value, const FieldFormat &format, Document *display, double zoom) {
    if (value.type == TextType) return show(value, format, display, zoom);
    const Text text = records::criterionInFormats(value.type, formatsOf(value.home), shownFormats(display),
                                                  value.text.text);
    return {{text, {}, {}}};
}

StyledText toEdit(const FieldValue &value, const FieldFormat &format, Document *display) {
    StyledText text = onScreen(value, format.text, display, 1);
    if (value.type == NumberType || value.type == DateType || value.type == TimeType)
        text.text = Intl_XlatString(value.type, formatsOf(value.home), shownFormats(display), text.text);
    return text;
}

static uint16_t ownStyles(const StyledText &text, const CharStyle &usual) {
    uint16_t own = text.paras.empty() ? 0 : 0xFF00;
    for (const StyleRun &run : text.styles) {
        const TextStyle &style = run.style.text;
        own |= uint16_t((style.font != usual.text.font ? StyleFont : 0) |
                        (style.face != usual.text.face ? StyleFace : 0) |
                        (style.size != usual.text.size ? StyleSize : 0) |
                        (run.style.colour != usual.colour ? StyleColour : 0));
    }
    return own;
}

FieldValue fromEdit(const StyledText &text, const FieldFormat &format, Document *display) {
    FieldValue value{TextType, text};
    const int spacing = format.text.flags & 0x08   ? SpacingSingle
                        : format.text.flags & 0x10 ? SpacingDouble
                                                   : SpacingOther;
    if (QTEIsDefaultParaScrap(text.paras, alignmentOf(format.text), spacing)) value.text.paras.clear();
    value.ownStyles = ownStyles(value.text, charStyle(format.text, display, 1));
    if (!(value.ownStyles & 0x0F)) value.text.styles.clear();
    for (StyleRun &run : value.text.styles) {
        const FontInfo info = fontInfo(run.style.text);
        run.style.ascent = info.ascent;
        run.style.lineHeight = int16_t(info.ascent + info.descent + info.leading);
    }
    return value;
}

} // namespace layouts
