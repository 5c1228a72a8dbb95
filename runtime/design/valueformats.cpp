// Formats of numbers, dates, times and pictures, with a sample of each.
#include "runtime/design/valueformats.h"

#include "runtime/commands/commands.h"
#include "runtime/design/formatitems.h"

#include <algorithm>

namespace design {
namespace {

using dialogs::Dialog;
using resources::GetIndString;
constexpr int TextButton = 30; // goes on to the text's format

template <int type> bool isOfType(const LaidObject &object) {
    return isField(object) ? object.dataType == type
                           : type != ContainerType && object.kind == LayoutObject::TextObject &&
                                 object.textFlags & Merges;
}
bool hasPicture(const LaidObject &object) {
    return object.kind == LayoutObject::Graphic || isOfType<ContainerType>(object);
}

// A member of one of a field's formats.
template <class Format, class Member> auto in(Format FieldFormat::*format, Member Format::*member) {
    return [=](auto &object) -> auto & { return object.data.field.*format.*member; };
}

template <class Part> void showText(FormatItems &items, Dialog &dialog, int item, int most, Part part) {
    dialog.setMaxLength(item, most);
    items.text(item, part, [part](LaidObject &object, const Text &text) { part(object) = text; });
}
// A single character, 0 for the usual one.
template <class Part> void showSign(FormatItems &items, Dialog &dialog, int item, Part part) {
    dialog.setMaxLength(item, 1);
    items.text(
        item, [part](auto &object) { return part(object) & 0xFF ? Text(1, char(part(object))) : Text(); },
        [part](auto &object, const Text &sign) {
            part(object) = sign.empty() ? uint16_t(0) : uint16_t(uint8_t(sign[0]));
        });
}
// A number that is a place among the choices; beyond the last one it is shown as that.
template <class Part>
void showChoice(FormatItems &items, Dialog &dialog, int item, const std::vector<Dialog::Choice> &choices,
                Part part) {
    using Number = std::remove_reference_t<decltype(part(std::declval<LaidObject &>()))>;
    dialog.setChoices(item, choices);
    items.choice(
        item,
        [part, last = int(choices.size())](auto &object) { return std::min<int>(part(object) + 1, last); },
        [part](auto &object, int choice) { part(object) = Number(choice - 1); });
}

// The item that confirmed it, as of all these dialogs: the button for the text's format, too; 0 when it was
// given up.
int confirmedWithText(Dialog &dialog, FormatItems &items, const std::function<void()> &update) {
    constexpr int Ok = 1, Cancel = 2;
    for (;;) {
        update();
        const int item = dialog.next();
        if (item == Cancel) return 0;
        if (item == Ok || item == TextButton) return items.store(), item;
    }
}

Text sample(Document &document, DataType type, const Text &value, const FieldFormat &format) {
    return show({type, {value, {}, {}}, 0, &document}, format, &document, 1).text.text;
}

// ---- Numbers

int askNumber(Editor &editor, Document &document) {
    enum Item {
        AsEntered = 4,
        Boolean = 5,
        Decimal = 6,
        TrueText = 9,
        FalseText = 10,
        Fixed = 11,
        Decimals = 12,
        HasSymbol = 13,
        SymbolPlace = 14,
        Symbol = 15,
        NoZero = 16,
        DecimalSign = 18,
        Thousands = 19,
        ThousandsSign = 20,
        NegativeForm = 22,
        Coloured = 23,
        NegativeColour = 24,
        Sample = 27
    };
    enum Place { First = 1, Last, AsPercent }; // of the symbol
    constexpr std::pair<int, unsigned> Boxes[] = {{Fixed, NumberFormat::FixedDecimals},
                                                  {HasSymbol, NumberFormat::HasSymbol},
                                                  {NoZero, NumberFormat::HideZero},
                                                  {Thousands, NumberFormat::Thousands},
                                                  {Coloured, NumberFormat::ColourNegative}};
    const auto flags = in(&FieldFormat::number, &NumberFormat::flags);
    const auto setFlags = [flags](LaidObject &object, unsigned all, unsigned on) {
        flags(object) = uint16_t((flags(object) & ~all) | on);
    };
    Dialog dialog(5025);
    nameFor(editor, dialog);
    FormatItems items(editor, document, isOfType<NumberType>, dialog);
    items.radio(
        AsEntered, Decimal,
        [=](auto &object) {
            return flags(object) & NumberFormat::AsEntered   ? AsEntered
                   : flags(object) & NumberFormat::AsBoolean ? Boolean
                                                             : Decimal;
        },
        [=](auto &object, int item) {
            setFlags(object, NumberFormat::AsEntered | NumberFormat::AsBoolean,
                     item == AsEntered ? unsigned(NumberFormat::AsEntered)
                     : item == Boolean ? unsigned(NumberFormat::AsBoolean)
                                       : 0u);
        });
    for (const auto &[item, flag] : Boxes)
        items.flag(item, flags, flag);
    showText(items, dialog, TrueText, 7, in(&FieldFormat::number, &NumberFormat::nonZeroText));
    showText(items, dialog, FalseText, 7, in(&FieldFormat::number, &NumberFormat::zeroText));
    showText(items, dialog, Symbol, 5, in(&FieldFormat::number, &NumberFormat::currency));
    const auto decimals = in(&FieldFormat::number, &NumberFormat::decimals);
    dialog.setRange(Decimals, -99, 99);
    items.number(Decimals, decimals, [=](auto &object, int count) { decimals(object) = int16_t(count); });
    dialog.setChoices(SymbolPlace, {GetIndString(8303, 1), GetIndString(8303, 2), GetIndString(8303, 3)});
    items.choice(
        SymbolPlace,
        [=](auto &object) {
            return flags(object) & NumberFormat::Percent       ? AsPercent
                   : flags(object) & NumberFormat::SymbolFirst ? First
                                                               : Last;
        },
        [=](auto &object, int place) {
            setFlags(object, NumberFormat::Percent | NumberFormat::SymbolFirst,
                     place == AsPercent ? unsigned(NumberFormat::Percent)
                     : place == First   ? unsigned(NumberFormat::SymbolFirst)
                                        : 0u);
        });
    const auto colour = in(&FieldFormat::number, &NumberFormat::negativeColour);
    items.colour(NegativeColour, colour, [=](auto &object, Colour chosen) { colour(object) = chosen; });
    showSign(items, dialog, ThousandsSign, in(&FieldFormat::number, &NumberFormat::thousandsSeparator));
    showSign(items, dialog, DecimalSign, in(&FieldFormat::number, &NumberFormat::decimalSeparator));
    constexpr int Forms = 6;
    std::vector<Dialog::Choice> forms;
    for (int form = 0; form < Forms; ++form) {
        FieldFormat each = items.sample().data.field;
        each.number.flags = 0, each.number.negativeForm = uint8_t(form);
        forms.emplace_back(sample(document, NumberType, "-1", each));
    }
    showChoice(items, dialog, NegativeForm, forms, in(&FieldFormat::number, &NumberFormat::negativeForm));

    return confirmedWithText(dialog, items, [&] {
        const bool boolean = dialog.checked(Boolean), decimal = dialog.checked(Decimal),
                   symbol = decimal && dialog.checked(HasSymbol);
        const std::pair<int, bool> possible[] = {{TrueText, boolean},
                                                 {FalseText, boolean},
                                                 {DecimalSign, decimal},
                                                 {NegativeForm, decimal},
                                                 {Decimals, decimal && dialog.checked(Fixed)},
                                                 {SymbolPlace, symbol},
                                                 {Symbol, symbol && dialog.choice(SymbolPlace) != AsPercent},
                                                 {ThousandsSign, decimal && dialog.checked(Thousands)},
                                                 {NegativeColour, decimal && dialog.checked(Coloured)}};
        for (const auto &[item, may] : possible)
            dialog.enable(item, may);
        for (const auto &[item, flag] : Boxes)
            dialog.enable(item, decimal);
        dialog.setText(Sample, sample(document, NumberType, NumberToText(document.formats(), -1234.5),
                                      items.sample().data.field));
    });
}

// ---- Dates

std::vector<Dialog::Choice> namesOf(int list, int count) {
    std::vector<Dialog::Choice> names;
    for (int i = 1; i <= count; ++i)
        names.emplace_back(GetIndString(list, i));
    return names;
}
std::vector<Dialog::Choice> blanks() { // in front of numbers with one digit
    return namesOf(404, 3);
}

int askDate(Editor &editor, Document &document) {
    enum Item {
        AsEntered = 4,
        Known = 5,
        Own = 6,
        Form = 7,
        Separator = 9,
        FirstText = 15,
        FirstElement = 20,
        MonthBlank = 26,
        DayBlank = 27,
        Sample = 29
    };
    enum StoredForm : uint8_t { FormAsEntered, FormOwn, FirstKnown, AfterLastKnown = 7 };
    constexpr int Elements = 11;
    const Text today = Intl_IntToStr(DateType, 738'886, document.formats());
    const auto form = in(&FieldFormat::date, &DateFormat::form);
    Dialog dialog(5005);
    nameFor(editor, dialog);
    FormatItems items(editor, document, isOfType<DateType>, dialog);
    std::vector<Dialog::Choice> forms;
    for (uint8_t known = FirstKnown; known < AfterLastKnown; ++known) {
        FieldFormat each = items.sample().data.field;
        each.date.form = known;
        forms.emplace_back(sample(document, DateType, today, each));
    }
    dialog.setChoices(Form, forms);
    items.radio(
        AsEntered, Own,
        [=](auto &object) {
            return form(object) == FormAsEntered ? AsEntered : form(object) == FormOwn ? Own : Known;
        },
        [=, &dialog](auto &object, int item) {
            form(object) = item == AsEntered ? uint8_t(FormAsEntered)
                           : item == Own     ? uint8_t(FormOwn)
                                             : uint8_t(FirstKnown + std::max(1, dialog.choice(Form)) - 1);
        });
    items.choice(
        Form,
        [=](auto &object) {
            return form(object) >= FirstKnown && form(object) < AfterLastKnown ? form(object) - FirstKnown + 1
                                                                               : 1;
        },
        [=](auto &object, int choice) {
            if (form(object) >= FirstKnown) form(object) = uint8_t(FirstKnown + choice - 1);
        });
    showSign(items, dialog, Separator, in(&FieldFormat::date, &DateFormat::separator));
    showChoice(items, dialog, MonthBlank, blanks(), in(&FieldFormat::date, &DateFormat::monthPadding));
    showChoice(items, dialog, DayBlank, blanks(), in(&FieldFormat::date, &DateFormat::dayPadding));
    constexpr int Texts = int(std::tuple_size_v<decltype(DateFormat::texts)>);
    for (int i = 0; i < Texts; ++i)
        showText(items, dialog, FirstText + i, 7,
                 [i](auto &object) -> auto & { return object.data.field.date.texts[size_t(i)]; });
    for (int i = 0; i < Texts - 1; ++i)
        showChoice(items, dialog, FirstElement + i, namesOf(405, Elements),
                   [i](auto &object) -> auto & { return object.data.field.date.elements[size_t(i)]; });

    return confirmedWithText(dialog, items, [&] {
        const bool own = dialog.checked(Own), known = dialog.checked(Known);
        dialog.enable(Form, known);
        dialog.enable(Separator, known);
        for (const int item : {int(MonthBlank), int(DayBlank)})
            dialog.enable(item, known || own);
        for (int i = 0; i < Texts; ++i)
            dialog.enable(FirstText + i, own);
        for (int i = 0; i < Texts - 1; ++i)
            dialog.enable(FirstElement + i, own);
        dialog.setText(Sample, sample(document, DateType, today, items.sample().data.field));
    });
}

// ---- Times

int askTime(Editor &editor, Document &document) {
    enum Item {
        HalfDays = 4,
        FullDays = 5,
        Form = 6,
        Separator = 8,
        Behind = 9,
        Before = 10,
        Suffix = 11,
        Morning = 15,
        Afternoon = 16,
        HourBlank = 20,
        MinuteBlank = 21,
        Sample = 22
    };
    constexpr uint16_t Forms[] = {TimeFormat::AsEntered,
                                  TimeFormat::Hours | TimeFormat::Minutes | TimeFormat::Seconds,
                                  TimeFormat::Hours | TimeFormat::Minutes,
                                  TimeFormat::Minutes | TimeFormat::Seconds,
                                  TimeFormat::Hours,
                                  TimeFormat::Minutes,
                                  TimeFormat::Seconds};
    constexpr uint16_t Elements =
        TimeFormat::Hours | TimeFormat::Minutes | TimeFormat::Seconds | TimeFormat::AsEntered;
    const auto flags = in(&FieldFormat::time, &TimeFormat::flags);
    // Each way to count hours has its own place for what stands beside them.
    const auto placeOf = [flags](const LaidObject &object) {
        return flags(object) & TimeFormat::Clock24 ? TimeFormat::Suffix24First : TimeFormat::HalfDayFirst;
    };
    Dialog dialog(5006);
    nameFor(editor, dialog);
    dialog.setChoices(Form, namesOf(8304, int(std::size(Forms))));
    FormatItems items(editor, document, isOfType<TimeType>, dialog);
    items.choice(
        Form,
        [=](auto &object) {
            const uint16_t form = flags(object) & TimeFormat::AsEntered ? uint16_t(TimeFormat::AsEntered)
                                                                        : uint16_t(flags(object) & Elements);
            const auto found = std::ranges::find(Forms, form);
            return found == std::end(Forms) ? 1 : int(found - std::begin(Forms)) + 1;
        },
        [=](auto &object, int choice) {
            flags(object) = uint16_t((flags(object) & ~Elements) | Forms[choice - 1]);
        });
    items.radio(
        HalfDays, FullDays,
        [=](auto &object) { return flags(object) & TimeFormat::Clock24 ? FullDays : HalfDays; },
        [=, &dialog](auto &object, int item) {
            flags(object) = uint16_t(item == FullDays ? flags(object) | TimeFormat::Clock24
                                                      : flags(object) & ~TimeFormat::Clock24);
            if (dialog.radio(Behind, Before) == 0) return;
            const unsigned place = placeOf(object);
            flags(object) = uint16_t(dialog.checked(Before) ? flags(object) | place : flags(object) & ~place);
        });
    items.radio(
        Behind, Before, [=](auto &object) { return flags(object) & placeOf(object) ? Before : Behind; },
        [=](auto &object, int item) {
            const unsigned place = placeOf(object);
            flags(object) = uint16_t(item == Before ? flags(object) | place : flags(object) & ~place);
        });
    showSign(items, dialog, Separator, in(&FieldFormat::time, &TimeFormat::separator));
    showChoice(items, dialog, HourBlank, blanks(), in(&FieldFormat::time, &TimeFormat::hourPadding));
    showChoice(items, dialog, MinuteBlank, blanks(), in(&FieldFormat::time, &TimeFormat::minutePadding));
    showText(items, dialog, Morning, 7, in(&FieldFormat::time, &TimeFormat::morning));
    showText(items, dialog, Afternoon, 7, in(&FieldFormat::time, &TimeFormat::afternoon));
    showText(items, dialog, Suffix, 9, in(&FieldFormat::time, &TimeFormat::suffix24));

    return confirmedWithText(dialog, items, [&] {
        // Undecided, some of the fields may have it.
        const bool formed = dialog.choice(Form) != 1;
        for (const int item : {int(HalfDays), int(FullDays), int(Separator), int(Behind), int(Before),
                               int(HourBlank), int(MinuteBlank)})
            dialog.enable(item, formed);
        for (const int item : {int(Morning), int(Afternoon)})
            dialog.enable(item, formed && !dialog.checked(FullDays));
        dialog.enable(Suffix, formed && !dialog.checked(HalfDays));
        dialog.setText(Sample, sample(document, TimeType,
                                      Intl_IntToStr(TimeType, 16 * 3600 + 5 * 60 + 30, document.formats()),
                                      items.sample().data.field));
    });
}

// ---- Pictures

// As a picture half as high as wide would stand in its frame.
void drawFitted(Canvas &canvas, const Rect16 &box, unsigned options) {
    constexpr int Width = 60, Height = 30;
    const Rect16 frame = insetRect(box, 8, 4);
    double width = Width, height = Height;
    const double h = frame.width() / width, v = frame.height() / height;
    const bool shrinks = options & Reduces && (h < 1 || v < 1),
               grows = options & Enlarges && (h > 1 || v > 1);
    if (shrinks || grows) {
        const double both = std::min(h, v);
        width *= options & KeepsShape ? both : h;
        height *= options & KeepsShape ? both : v;
    }
    const double left = options & AtLeft    ? frame.left
                        : options & AtRight ? frame.right - width
                                            : frame.left + (frame.width() - width) / 2;
    const double top = options & AtTop      ? frame.top
                       : options & AtBottom ? frame.bottom - height
                                            : frame.top + (frame.height() - height) / 2;
    canvas.backColor(White);
    canvas.eraseRect(box);
    canvas.foreColor(0xD8B090);
    canvas.paintOval({int16_t(left), int16_t(top), int16_t(left + width), int16_t(top + height)});
    canvas.foreColor(Black);
    canvas.frameRect(frame);
}

int askPicture(Editor &editor, Document &document) {
    enum Item { Sample = 3, Fit = 5, Across = 9, Down = 10, KeepsBox = 7 };
    constexpr uint16_t Fits[] = {0, Reduces, Enlarges, Reduces | Enlarges},
                       AcrossFlags[] = {AtLeft, 0, AtRight}, DownFlags[] = {AtTop, 0, AtBottom};
    const auto format = [](auto &object) -> auto & {
        return isField(object) ? object.data.field.pictureFormat : object.pictureFormat;
    };
    Dialog dialog(5008);
    nameFor(editor, dialog);
    FormatItems items(editor, document, hasPicture, dialog);
    const auto offer = [&](int item, int texts, std::span<const uint16_t> flags, unsigned all) {
        std::vector<Dialog::Choice> choices;
        for (int i = 0; i < int(flags.size()); ++i)
            choices.emplace_back(GetIndString(8305, texts + i));
        dialog.setChoices(item, choices);
        items.choice(
            item,
            [=](auto &object) {
                const auto found = std::ranges::find(flags, uint16_t(format(object) & all));
                return found == flags.end() ? 1 : int(found - flags.begin()) + 1;
            },
            [=](auto &object, int choice) {
                format(object) = uint16_t((format(object) & ~all) | flags[size_t(choice - 1)]);
            });
    };
    offer(Fit, 1, Fits, Reduces | Enlarges);
    offer(Across, 5, AcrossFlags, AtLeft | AtRight);
    offer(Down, 8, DownFlags, AtTop | AtBottom);
    items.flag(KeepsBox, format, KeepsShape);
    dialog.setDraw(Sample, [&](Canvas &canvas, const Rect16 &box, bool) {
        const LaidObject shown = items.sample();
        drawFitted(canvas, box, format(shown));
    });
    return confirmed(dialog, [&](int) { dialog.redraw(Sample); }) && items.store();
}

} // namespace

std::vector<ValueKind> valueKinds(const Editor &editor, Document &document) {
    const std::pair<ValueKind, Fits> kinds[] = {{ValueKind::Number, isOfType<NumberType>},
                                                {ValueKind::Date, isOfType<DateType>},
                                                {ValueKind::Time, isOfType<TimeType>},
                                                {ValueKind::Picture, hasPicture}};
    std::vector<ValueKind> present;
    for (const auto &[kind, fits] : kinds)
        if (formatsOf(editor, document, fits)) present.push_back(kind);
    return present;
}

bool askValueFormat(Editor &editor, Document &document, ValueKind kind) {
    constexpr int (*Dialogs[])(Editor &, Document &) = {askNumber, askDate, askTime, askPicture};
    const int done = Dialogs[int(kind) - 1](editor, document);
    if (done == TextButton) {
        commands::CommandCall call = commands::frontCall();
        if (const Failure failure = commands::perform(windows::Do::TextFormat, call);
            failure.code != Fail::Stopped)
            questions().report(failure);
    }
    return done != 0;
}

} // namespace design
