// Formats of numbers, dates, times and pictures, with a sample of each.
#include "runtime/design/valueformats.h"

#include "platform/toolbox/colours.h"
#include "runtime/commands/commands.h"
#include "runtime/design/selectedobjects.h"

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

void setFlag(uint16_t &flags, unsigned flag, bool on) {
    flags = uint16_t(on ? flags | flag : flags & ~flag);
}

// A single character, 0 for the usual one.
void setSign(Dialog &dialog, int item, uint16_t sign) {
    dialog.setMaxLength(item, 1);
    dialog.setText(item, sign & 0xFF ? Text(1, char(sign)) : Text());
}
uint16_t signOf(const Dialog &dialog, int item) {
    const Text text = dialog.text(item);
    return text.empty() ? uint16_t(0) : uint8_t(text[0]);
}

// The item that confirmed it, as of all these dialogs: the button for the text's format, too; 0 when it was
// given up.
int confirmedWithText(Dialog &dialog, const std::function<void(int)> &update) {
    constexpr int Ok = 1, Cancel = 2;
    for (int item = 0;;) {
        update(item);
        item = dialog.next();
        if (item == Cancel) return 0;
        if (item == Ok || item == TextButton) return item;
    }
}

Text sample(Document &document, DataType type, const Text &value, const FieldFormat &format) {
    return show({type, {value, {}, {}}, 0, &document}, format, &document, 1).text.text;
}

// ---- Numbers

class NumberDialog {
public:
    NumberDialog(Editor &editor, Document &document)
        : m_document(document), m_format(formatsOf(editor, document, isOfType<NumberType>)->data.field),
          m_number(m_format.number), m_dialog(5025) {
        nameFor(editor, m_dialog);
        m_dialog.setChecked(m_number.flags & NumberFormat::AsEntered   ? AsEntered
                            : m_number.flags & NumberFormat::AsBoolean ? Boolean
                                                                       : Decimal);
        for (const auto &[item, flag] : Boxes)
            m_dialog.setChecked(item, m_number.flags & flag);
        for (const auto &[item, text, most] : {std::tuple<int, Text, int>{TrueText, m_number.nonZeroText, 7},
                                               {FalseText, m_number.zeroText, 7},
                                               {Symbol, m_number.currency, 5}}) {
            m_dialog.setMaxLength(item, most);
            m_dialog.setText(item, text);
        }
        m_dialog.setRange(Decimals, -99, 99);
        m_dialog.setNumber(Decimals, m_number.decimals);
        m_dialog.setChoices(SymbolPlace,
                            {GetIndString(8303, 1), GetIndString(8303, 2), GetIndString(8303, 3)},
                            m_number.flags & NumberFormat::Percent       ? 3
                            : m_number.flags & NumberFormat::SymbolFirst ? 1
                                                                         : 2);
        m_dialog.setColours(NegativeColour, m_number.negativeColour);
        setSign(m_dialog, ThousandsSign, m_number.thousandsSeparator);
        setSign(m_dialog, DecimalSign, m_number.decimalSeparator);
        showNegativeForms();
    }

    int run() {
        return confirmedWithText(m_dialog, [this](int) {
            enable();
            read();
            m_dialog.setText(Sample, sample(m_document, NumberType,
                                            NumberToText(m_document.formats(), -1234.5), m_format));
        });
    }
    const NumberFormat &number() {
        read();
        return m_number;
    }

private:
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
    static constexpr std::pair<int, unsigned> Boxes[] = {{Fixed, NumberFormat::FixedDecimals},
                                                         {HasSymbol, NumberFormat::HasSymbol},
                                                         {NoZero, NumberFormat::HideZero},
                                                         {Thousands, NumberFormat::Thousands},
                                                         {Coloured, NumberFormat::ColourNegative}};

    void showNegativeForms() {
        constexpr int Forms = 6;
        std::vector<Dialog::Choice> forms;
        for (int form = 0; form < Forms; ++form) {
            FieldFormat each = m_format;
            each.number.flags = 0, each.number.negativeForm = uint8_t(form);
            forms.emplace_back(sample(m_document, NumberType, "-1", each));
        }
        m_dialog.setChoices(NegativeForm, forms, std::min<int>(m_number.negativeForm, Forms - 1) + 1);
    }

    void enable() {
        const bool decimal = m_dialog.checked(Decimal), symbol = decimal && m_dialog.checked(HasSymbol);
        const std::pair<int, bool> possible[] = {{TrueText, m_dialog.checked(Boolean)},
                                                 {FalseText, m_dialog.checked(Boolean)},
                                                 {DecimalSign, decimal},
                                                 {NegativeForm, decimal},
                                                 {Decimals, decimal && m_dialog.checked(Fixed)},
                                                 {SymbolPlace, symbol},
                                                 {Symbol, symbol && m_dialog.choice(SymbolPlace) != 3},
                                                 {ThousandsSign, decimal && m_dialog.checked(Thousands)},
                                                 {NegativeColour, decimal && m_dialog.checked(Coloured)}};
        for (const auto &[item, may] : possible)
            m_dialog.enable(item, may);
        for (const auto &[item, flag] : Boxes)
            m_dialog.enable(item, decimal);
    }

    void read() {
        const int place = m_dialog.choice(SymbolPlace);
        for (const auto &[item, flag] : Boxes)
            setFlag(m_number.flags, flag, m_dialog.checked(item));
        setFlag(m_number.flags, NumberFormat::AsEntered, m_dialog.checked(AsEntered));
        setFlag(m_number.flags, NumberFormat::AsBoolean, m_dialog.checked(Boolean));
        setFlag(m_number.flags, NumberFormat::Percent, place == 3);
        setFlag(m_number.flags, NumberFormat::SymbolFirst, place == 1);
        m_number.nonZeroText = m_dialog.text(TrueText);
        m_number.zeroText = m_dialog.text(FalseText);
        m_number.decimals = int16_t(m_dialog.number(Decimals));
        m_number.currency = m_dialog.text(Symbol);
        m_number.negativeColour = PaletteColourAt(m_dialog.choice(NegativeColour));
        m_number.thousandsSeparator = signOf(m_dialog, ThousandsSign);
        m_number.decimalSeparator = signOf(m_dialog, DecimalSign);
        m_number.negativeForm = uint8_t(std::max(1, m_dialog.choice(NegativeForm)) - 1);
    }

    Document &m_document;
    FieldFormat m_format;
    NumberFormat &m_number;
    Dialog m_dialog;
};

int askNumber(Editor &editor, Document &document) {
    NumberDialog dialog(editor, document);
    const int done = dialog.run();
    if (!done) return 0;
    const NumberFormat number = dialog.number();
    changeFormats(editor, document, isOfType<NumberType>,
                  [&](LaidObject &object) { object.data.field.number = number; });
    return done;
}

// ---- Dates

constexpr int Elements = 10, Blanks = 3; // see the lists with their names

void setPadding(Dialog &dialog, int item, uint8_t padding) { // of numbers with one digit
    std::vector<Dialog::Choice> choices;
    for (int i = 1; i <= Blanks; ++i)
        choices.emplace_back(GetIndString(404, i));
    dialog.setChoices(item, choices, std::min<int>(padding, Blanks - 1) + 1);
}
uint8_t paddingOf(const Dialog &dialog, int item) {
    return uint8_t(std::max(1, dialog.choice(item)) - 1);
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
    FieldFormat format = formatsOf(editor, document, isOfType<DateType>)->data.field;
    DateFormat &date = format.date;
    const Text today = Intl_IntToStr(DateType, 738'886, document.formats());
    Dialog dialog(5005);
    nameFor(editor, dialog);
    std::vector<Dialog::Choice> forms, elements;
    for (uint8_t form = FirstKnown; form < AfterLastKnown; ++form) {
        FieldFormat each = format;
        each.date.form = form;
        forms.emplace_back(sample(document, DateType, today, each));
    }
    for (int i = 0; i <= Elements; ++i)
        elements.emplace_back(GetIndString(405, i + 1));
    dialog.setChoices(Form, forms,
                      date.form >= FirstKnown && date.form < AfterLastKnown ? date.form - FirstKnown + 1 : 1);
    dialog.setChecked(date.form == FormAsEntered ? AsEntered : date.form == FormOwn ? Own : Known);
    setSign(dialog, Separator, date.separator);
    setPadding(dialog, MonthBlank, date.monthPadding);
    setPadding(dialog, DayBlank, date.dayPadding);
    for (int i = 0; i < int(date.texts.size()); ++i) {
        dialog.setMaxLength(FirstText + i, 7);
        dialog.setText(FirstText + i, date.texts[size_t(i)]);
    }
    for (int i = 0; i < int(date.elements.size()); ++i)
        dialog.setChoices(FirstElement + i, elements, std::min<int>(date.elements[size_t(i)], Elements) + 1);
    const auto read = [&] {
        date.form = dialog.checked(AsEntered) ? uint8_t(FormAsEntered)
                    : dialog.checked(Own)     ? uint8_t(FormOwn)
                                              : uint8_t(FirstKnown + std::max(1, dialog.choice(Form)) - 1);
        date.separator = signOf(dialog, Separator);
        date.monthPadding = paddingOf(dialog, MonthBlank);
        date.dayPadding = paddingOf(dialog, DayBlank);
        for (int i = 0; i < int(date.texts.size()); ++i)
            date.texts[size_t(i)] = dialog.text(FirstText + i);
        for (int i = 0; i < int(date.elements.size()); ++i)
            date.elements[size_t(i)] = uint8_t(std::max(1, dialog.choice(FirstElement + i)) - 1);
    };
    const int done = confirmedWithText(dialog, [&](int) {
        read();
        const bool own = dialog.checked(Own), known = dialog.checked(Known);
        dialog.enable(Form, known);
        dialog.enable(Separator, known);
        for (const int item : {int(MonthBlank), int(DayBlank)})
            dialog.enable(item, known || own);
        for (int i = 0; i < int(date.texts.size()); ++i)
            dialog.enable(FirstText + i, own);
        for (int i = 0; i < int(date.elements.size()); ++i)
            dialog.enable(FirstElement + i, own);
        dialog.setText(Sample, sample(document, DateType, today, format));
    });
    if (!done) return 0;
    read();
    changeFormats(editor, document, isOfType<DateType>,
                  [&](LaidObject &object) { object.data.field.date = date; });
    return done;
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
    FieldFormat format = formatsOf(editor, document, isOfType<TimeType>)->data.field;
    TimeFormat &time = format.time;
    Dialog dialog(5006);
    nameFor(editor, dialog);
    std::vector<Dialog::Choice> choices;
    int chosen = 1;
    for (int i = 0; i < int(std::size(Forms)); ++i) {
        choices.emplace_back(GetIndString(8304, i + 1));
        if ((time.flags & TimeFormat::AsEntered ? TimeFormat::AsEntered : time.flags & Elements) == Forms[i])
            chosen = i + 1;
    }
    dialog.setChoices(Form, choices, chosen);
    dialog.setChecked(time.flags & TimeFormat::Clock24 ? FullDays : HalfDays);
    dialog.setChecked(
        time.flags & (time.flags & TimeFormat::Clock24 ? TimeFormat::Suffix24First : TimeFormat::HalfDayFirst)
            ? Before
            : Behind);
    setSign(dialog, Separator, time.separator);
    setPadding(dialog, HourBlank, time.hourPadding);
    setPadding(dialog, MinuteBlank, time.minutePadding);
    for (const auto &[item, text, most] : {std::tuple<int, Text, int>{Morning, time.morning, 7},
                                           {Afternoon, time.afternoon, 7},
                                           {Suffix, time.suffix24, 9}}) {
        dialog.setMaxLength(item, most);
        dialog.setText(item, text);
    }
    const auto read = [&] {
        const bool full = dialog.checked(FullDays), before = dialog.checked(Before);
        time.flags = uint16_t((time.flags & ~(Elements | TimeFormat::Clock24 | TimeFormat::Suffix24First |
                                              TimeFormat::HalfDayFirst)) |
                              Forms[std::max(1, dialog.choice(Form)) - 1]);
        setFlag(time.flags, TimeFormat::Clock24, full);
        setFlag(time.flags, full ? TimeFormat::Suffix24First : TimeFormat::HalfDayFirst, before);
        time.separator = signOf(dialog, Separator);
        time.hourPadding = paddingOf(dialog, HourBlank);
        time.minutePadding = paddingOf(dialog, MinuteBlank);
        time.morning = dialog.text(Morning), time.afternoon = dialog.text(Afternoon),
        time.suffix24 = dialog.text(Suffix);
    };
    const int done = confirmedWithText(dialog, [&](int) {
        read();
        const bool formed = dialog.choice(Form) > 1, full = dialog.checked(FullDays);
        for (const int item : {int(HalfDays), int(FullDays), int(Separator), int(Behind), int(Before),
                               int(HourBlank), int(MinuteBlank)})
            dialog.enable(item, formed);
        for (const int item : {int(Morning), int(Afternoon)})
            dialog.enable(item, formed && !full);
        dialog.enable(Suffix, formed && full);
        dialog.setText(Sample,
                       sample(document, TimeType,
                              Intl_IntToStr(TimeType, 16 * 3600 + 5 * 60 + 30, document.formats()), format));
    });
    if (!done) return 0;
    read();
    changeFormats(editor, document, isOfType<TimeType>,
                  [&](LaidObject &object) { object.data.field.time = time; });
    return done;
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
    const LaidObject first = *formatsOf(editor, document, hasPicture);
    uint16_t options = isField(first) ? first.data.field.pictureFormat : first.pictureFormat;
    const auto choose = [&](Dialog &dialog, int item, int texts, std::span<const uint16_t> flags,
                            unsigned all) {
        std::vector<Dialog::Choice> choices;
        int chosen = 1;
        for (int i = 0; i < int(flags.size()); ++i) {
            choices.emplace_back(GetIndString(8305, texts + i));
            if ((options & all) == flags[size_t(i)]) chosen = i + 1;
        }
        dialog.setChoices(item, choices, chosen);
    };
    Dialog dialog(5008);
    nameFor(editor, dialog);
    choose(dialog, Fit, 1, Fits, Reduces | Enlarges);
    choose(dialog, Across, 5, AcrossFlags, AtLeft | AtRight);
    choose(dialog, Down, 8, DownFlags, AtTop | AtBottom);
    dialog.setChecked(KeepsBox, options & KeepsShape);
    const auto read = [&] {
        options = uint16_t(Fits[dialog.choice(Fit) - 1] | AcrossFlags[dialog.choice(Across) - 1] |
                           DownFlags[dialog.choice(Down) - 1] | (dialog.checked(KeepsBox) ? KeepsShape : 0));
    };
    dialog.setDraw(Sample,
                   [&](Canvas &canvas, const Rect16 &box, bool) { drawFitted(canvas, box, options); });
    if (!confirmed(dialog, [&](int) {
            read();
            dialog.redraw(Sample);
        }))
        return 0;
    changeFormats(editor, document, hasPicture, [&](LaidObject &object) {
        (isField(object) ? object.data.field.pictureFormat : object.pictureFormat) = options;
    });
    return 1;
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
