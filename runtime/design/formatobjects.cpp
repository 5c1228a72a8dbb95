// How the selected objects look: lines and fills, values, what a field offers, and what paper makes of them.
#include "platform/toolbox/colours.h"
#include "runtime/design/layoutmode.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/documents/valuelists.h"

namespace design {
namespace {

using dialogs::Dialog;
constexpr int Ok = 1, Cancel = 2;
constexpr int16_t SomeLocked = 3406;

bool isShape(const LayoutObject &object) {
    return object.kind >= LayoutObject::RisingLine && object.kind <= LayoutObject::Oval;
}
GraphicAttributes &boxOf(LaidObject &object) {
    if (object.kind == LayoutObject::Field) return object.data.field.box;
    return object.kind == LayoutObject::Portal ? object.data.portal.rows : object.attributes;
}

using Fits = bool (*)(const LaidObject &);
bool isAny(const LaidObject &object) {
    return object.kind != LayoutObject::GroupBegin && object.kind != LayoutObject::GroupEnd;
}
bool hasBox(const LaidObject &object) {
    return isShape(object) || object.kind == LayoutObject::Field || object.kind == LayoutObject::Portal || object.kind == LayoutObject::TextObject;
}
bool isField(const LaidObject &object) {
    return object.kind == LayoutObject::Field;
}
template <int type> bool isOfType(const LaidObject &object) {
    return isField(object) && object.dataType == type;
}
bool hasPicture(const LaidObject &object) {
    return object.kind == LayoutObject::Graphic || isOfType<ContainerType>(object);
}

// The first selected object of this sort: its format is what a dialog begins with.
const LaidObject *firstOf(const Editor &editor, Fits fits) {
    for (const Block &block : selectedBlocks(editor.layout(), editor.selection()))
        for (int i = block.first; i <= block.last; ++i)
            if (fits(editor.layout().objects[size_t(i)])) return &editor.layout().objects[size_t(i)];
    return nullptr;
}

void apply(Editor &editor, Fits fits, const std::function<void(LaidObject &)> &use) {
    bool locked = false;
    editor.change([&](Layout &layout, Selection &selection) {
        for (const Block &block : selectedBlocks(layout, selection)) {
            locked = locked || isLocked(layout, block);
            for (int i = block.first; i <= block.last && !isLocked(layout, block); ++i)
                if (fits(layout.objects[size_t(i)])) use(layout.objects[size_t(i)]);
        }
    });
    if (locked) questions().report({SomeLocked, {}, {}});
}

void setFlag(uint16_t &flags, unsigned flag, bool on) {
    flags = uint16_t(on ? flags | flag : flags & ~flag);
}

// ---- Lines and fills

bool askBox(Editor &editor, Document &) {
    enum Item { HasLine = 3, LineColour = 4, LineWidth = 5, HasFill = 6, FillColour = 7, FirstSide = 10, Between = 14 };
    constexpr uint8_t Sides[] = {TopLine, LeftLine, BottomLine, RightLine, BetweenRepetitions};
    LaidObject first = *firstOf(editor, hasBox);
    const GraphicAttributes look = boxOf(first);
    Dialog dialog(5011);
    dialog.setChecked(HasLine, look.penPattern > 1);
    dialog.setColours(LineColour, look.penColour);
    dialog.setRange(LineWidth, 1, 99);
    dialog.setNumber(LineWidth, std::max(1, std::abs(int(look.penWidth))));
    dialog.setChecked(HasFill, look.fillPattern > 1);
    dialog.setColours(FillColour, look.fillColour);
    const bool field = isField(first);
    for (int i = 0; i < int(std::size(Sides)); ++i) {
        dialog.setChecked(FirstSide + i, first.data.field.borders & Sides[i]);
        dialog.enable(FirstSide + i, field);
    }
    if (!confirmed(dialog, [&](int) {
            dialog.enable(LineColour, dialog.checked(HasLine));
            dialog.enable(LineWidth, dialog.checked(HasLine));
            dialog.enable(FillColour, dialog.checked(HasFill));
        }))
        return false;
    apply(editor, hasBox, [&](LaidObject &object) {
        GraphicAttributes &box = boxOf(object);
        box.penPattern = dialog.checked(HasLine) ? std::max<uint8_t>(2, box.penPattern) : 1;
        box.penColour = PaletteColourAt(dialog.choice(LineColour));
        box.penWidth = int8_t(dialog.number(LineWidth));
        box.fillPattern = dialog.checked(HasFill) ? std::max<uint8_t>(2, box.fillPattern) : 1;
        box.fillColour = PaletteColourAt(dialog.choice(FillColour));
        if (!isField(object) || !field) return;
        object.data.field.borders = 0;
        for (int i = 0; i < int(std::size(Sides)); ++i)
            if (dialog.checked(FirstSide + i)) object.data.field.borders |= Sides[i];
    });
    return true;
}

// ---- Values

Text sample(Document &document, DataType type, const Text &value, const FieldFormat &format) {
    return show({type, {value, {}, {}}, 0, &document}, format, &document, 1).text.text;
}

bool askNumber(Editor &editor, Document &document) {
    enum Item { AsEntered = 4, Boolean = 5, Decimal = 6, TrueText = 9, FalseText = 10, Fixed = 11, Decimals = 12, HasSymbol = 13, SymbolPlace = 14, Symbol = 15, NoZero = 16, Thousands = 19, Coloured = 23, NegativeColour = 24, Sample = 27 };
    enum Flag { AsEnteredFlag = 1, ThousandsFlag = 2, SymbolFlag = 4, FixedFlag = 8, PercentFlag = 16, BooleanFlag = 32, InFront = 0x0800, ColourFlag = 0x1000, NoZeroFlag = 0x2000 };
    FieldFormat format = firstOf(editor, isOfType<NumberType>)->data.field;
    NumberFormat &number = format.number;
    Dialog dialog(5025);
    dialog.setChecked(number.flags & AsEnteredFlag ? AsEntered : number.flags & BooleanFlag ? Boolean : Decimal);
    dialog.setText(TrueText, number.nonZeroText);
    dialog.setText(FalseText, number.zeroText);
    for (const int item : {int(TrueText), int(FalseText)}) dialog.setMaxLength(item, 7);
    dialog.setChecked(Fixed, number.flags & FixedFlag);
    dialog.setRange(Decimals, -99, 99);
    dialog.setNumber(Decimals, number.decimals);
    dialog.setChecked(HasSymbol, number.flags & SymbolFlag);
    dialog.setChoices(SymbolPlace, {GetIndString(8303, 1), GetIndString(8303, 2), GetIndString(8303, 3)},
                      number.flags & PercentFlag ? 3 : number.flags & InFront ? 1 : 2);
    dialog.setText(Symbol, number.currency);
    dialog.setMaxLength(Symbol, 5);
    dialog.setChecked(NoZero, number.flags & NoZeroFlag);
    dialog.setChecked(Thousands, number.flags & ThousandsFlag);
    dialog.setChecked(Coloured, number.flags & ColourFlag);
    dialog.setColours(NegativeColour, number.negativeColour);
    const auto read = [&] {
        const int place = dialog.choice(SymbolPlace);
        const std::pair<unsigned, bool> flags[] = {{AsEnteredFlag, dialog.checked(AsEntered)},
                                                   {BooleanFlag, dialog.checked(Boolean)},
                                                   {ThousandsFlag, dialog.checked(Thousands)},
                                                   {SymbolFlag, dialog.checked(HasSymbol)},
                                                   {FixedFlag, dialog.checked(Fixed)},
                                                   {PercentFlag, place == 3},
                                                   {InFront, place == 1},
                                                   {ColourFlag, dialog.checked(Coloured)},
                                                   {NoZeroFlag, dialog.checked(NoZero)}};
        for (const auto &[flag, on] : flags) setFlag(number.flags, flag, on);
        number.nonZeroText = dialog.text(TrueText);
        number.zeroText = dialog.text(FalseText);
        number.decimals = int16_t(dialog.number(Decimals));
        number.currency = dialog.text(Symbol);
        number.negativeColour = PaletteColourAt(dialog.choice(NegativeColour));
    };
    const bool done = confirmed(dialog, [&](int) {
        const bool decimal = dialog.checked(Decimal), boolean = dialog.checked(Boolean);
        for (const int item : {int(TrueText), int(FalseText)}) dialog.enable(item, boolean);
        for (const int item : {int(Fixed), int(HasSymbol), int(NoZero), int(Thousands), int(Coloured)}) dialog.enable(item, decimal);
        dialog.enable(Decimals, decimal && dialog.checked(Fixed));
        dialog.enable(SymbolPlace, decimal && dialog.checked(HasSymbol));
        dialog.enable(Symbol, decimal && dialog.checked(HasSymbol) && dialog.choice(SymbolPlace) != 3);
        dialog.enable(NegativeColour, decimal && dialog.checked(Coloured));
        read();
        dialog.setText(Sample, sample(document, NumberType, NumberToText(document.formats(), -1234.5), format));
    });
    if (!done) return false;
    read();
    apply(editor, isOfType<NumberType>, [&](LaidObject &object) { object.data.field.number = number; });
    return true;
}

bool askDate(Editor &editor, Document &document) {
    enum Item { Form = 7, Sample = 29 };
    constexpr uint8_t Forms[] = {0, 2, 3, 4, 5, 6};
    FieldFormat format = firstOf(editor, isOfType<DateType>)->data.field;
    Dialog dialog(5005);
    const Text today = Intl_IntToStr(DateType, 738'886, document.formats());
    std::vector<Dialog::Choice> choices;
    int chosen = 0;
    for (const uint8_t form : Forms) {
        FieldFormat each = format;
        each.date.form = form;
        choices.emplace_back(form ? sample(document, DateType, today, each) : GetIndString(8303, 4));
        if (form == format.date.form) chosen = int(choices.size());
    }
    if (!chosen) { // one of its own, made by whoever made the file
        choices.emplace_back(sample(document, DateType, today, format));
        chosen = int(choices.size());
    }
    dialog.setChoices(Form, choices, chosen);
    if (!confirmed(dialog, [](int) {})) return false;
    const int choice = dialog.choice(Form);
    if (choice <= int(std::size(Forms))) format.date.form = Forms[choice - 1];
    apply(editor, isOfType<DateType>, [&](LaidObject &object) { object.data.field.date = format.date; });
    return true;
}

bool askTime(Editor &editor, Document &document) {
    enum Item { Form = 6, Clock = 4, Sample = 22 };
    constexpr uint16_t Forms[] = {TimeAsEntered, Hours | Minutes | Seconds, Hours | Minutes, Minutes | Seconds, Hours, Minutes, Seconds};
    constexpr uint16_t Elements = Hours | Minutes | Seconds | TimeAsEntered;
    FieldFormat format = firstOf(editor, isOfType<TimeType>)->data.field;
    Dialog dialog(5006);
    std::vector<Dialog::Choice> choices;
    int chosen = 1;
    for (int i = 0; i < int(std::size(Forms)); ++i) {
        choices.emplace_back(GetIndString(8304, i + 1));
        if ((format.time.flags & TimeAsEntered ? TimeAsEntered : format.time.flags & Elements) == Forms[i]) chosen = i + 1;
    }
    dialog.setChoices(Form, choices, chosen);
    dialog.setChecked(format.time.flags & Clock24 ? Clock + 1 : Clock);
    const auto read = [&] {
        format.time.flags = uint16_t((format.time.flags & ~(Elements | Clock24)) | Forms[dialog.choice(Form) - 1] | (dialog.checked(Clock + 1) ? Clock24 : 0));
    };
    if (!confirmed(dialog, [&](int) {
            read();
            dialog.setText(Sample, sample(document, TimeType, Intl_IntToStr(TimeType, 16 * 3600 + 5 * 60 + 30, document.formats()), format));
        }))
        return false;
    read();
    apply(editor, isOfType<TimeType>, [&](LaidObject &object) { object.data.field.time = format.time; });
    return true;
}

bool askPicture(Editor &editor, Document &) {
    enum Item { Fit = 5, Across = 9, Down = 10, KeepsBox = 7 };
    constexpr uint16_t Fits[] = {0, Reduces, Enlarges, Reduces | Enlarges}, AcrossFlags[] = {AtLeft, 0, AtRight}, DownFlags[] = {AtTop, 0, AtBottom};
    const LaidObject first = *firstOf(editor, hasPicture);
    uint16_t options = isField(first) ? first.data.field.pictureFormat : first.pictureFormat;
    const auto choose = [&](Dialog &dialog, int item, int texts, std::span<const uint16_t> flags, unsigned all) {
        std::vector<Dialog::Choice> choices;
        int chosen = 1;
        for (int i = 0; i < int(flags.size()); ++i) {
            choices.emplace_back(GetIndString(8305, texts + i));
            if ((options & all) == flags[size_t(i)]) chosen = i + 1;
        }
        dialog.setChoices(item, choices, chosen);
    };
    Dialog dialog(5008);
    choose(dialog, Fit, 1, Fits, Reduces | Enlarges);
    choose(dialog, Across, 5, AcrossFlags, AtLeft | AtRight);
    choose(dialog, Down, 8, DownFlags, AtTop | AtBottom);
    dialog.setChecked(KeepsBox, options & KeepsShape);
    if (!confirmed(dialog, [](int) {})) return false;
    options = uint16_t(Fits[dialog.choice(Fit) - 1] | AcrossFlags[dialog.choice(Across) - 1] | DownFlags[dialog.choice(Down) - 1] |
                       (dialog.checked(KeepsBox) ? KeepsShape : 0));
    apply(editor, hasPicture, [&](LaidObject &object) { (isField(object) ? object.data.field.pictureFormat : object.pictureFormat) = options; });
    return true;
}

// ---- What a field offers

bool askDisplay(Editor &editor, Document &document) {
    enum Item { Style = 5, Values = 7, Entry = 8, Other = 9, EditList = 10, Shown = 15, Direction = 16 };
    const LaidObject first = *firstOf(editor, isField);
    const std::vector<ValueList> lists = valueLists(document);
    Dialog dialog(5009);
    std::vector<Dialog::Choice> styles, names;
    for (int style = PlainBox; style <= ScrollingBox; ++style) styles.emplace_back(GetIndString(8306, style + 1));
    dialog.setChoices(Style, styles, std::min<int>(first.displayStyle, ScrollingBox) + 1);
    int chosen = 1;
    for (const ValueList &list : lists) {
        names.emplace_back(list.name);
        if (list.key == first.data.field.valueList) chosen = int(names.size());
    }
    dialog.setChoices(Values, names, chosen);
    dialog.setChecked(Entry, !(first.fieldOptions & NoEntry));
    dialog.setChecked(Other, first.fieldOptions & OfferOther);
    dialog.setChecked(EditList, first.fieldOptions & OfferEdit);
    const Answer<FieldRef> field = resolveField(document, {first.relationship, first.field});
    const int most = field && field->definition.options & Repeating ? field->definition.repetitions : 1;
    dialog.setRange(Shown, 1, most);
    dialog.setNumber(Shown, std::min(most, shownRepetitions(first)));
    dialog.setChoices(Direction, {GetIndString(8306, 7), GetIndString(8306, 8)}, first.repetitions < 0 ? 2 : 1);
    dialog.enable(Shown, most > 1);
    dialog.enable(Direction, most > 1);
    if (!confirmed(dialog, [&](int) {
            const int style = dialog.choice(Style) - 1;
            const bool offers = style >= PopupList && style <= RadioButtons;
            dialog.enable(Values, offers && !lists.empty());
            dialog.enable(Other, offers);
            dialog.enable(EditList, offers);
            dialog.enable(Ok, !offers || !lists.empty());
        }))
        return false;
    const int style = dialog.choice(Style) - 1, list = dialog.choice(Values), shown = dialog.number(Shown);
    apply(editor, isField, [&](LaidObject &object) {
        object.displayStyle = uint8_t(object.dataType == ContainerType ? int(PlainBox) : style);
        object.data.field.valueList = style >= PopupList && style <= RadioButtons && list > 0 ? lists[size_t(list - 1)].key : Bytes();
        setFlag(object.fieldOptions, NoEntry, !dialog.checked(Entry));
        setFlag(object.fieldOptions, OfferOther, dialog.checked(Other));
        setFlag(object.fieldOptions, OfferEdit, dialog.checked(EditList));
        if (most == 1) return;
        // Each repetition stays as large as it was.
        const bool across = dialog.choice(Direction) == 2;
        const int before = shownRepetitions(object);
        Rect16 &rect = object.rect;
        const int width = object.repetitions < 0 ? rect.width() / before : rect.width(), height = object.repetitions < 0 ? rect.height() : rect.height() / before;
        object.repetitions = int16_t(across ? -shown : shown);
        rect.right = int16_t(std::min(rect.left + width * (across ? shown : 1), WidestLayout));
        rect.bottom = int16_t(std::min(rect.top + height * (across ? 1 : shown), HighestLayout));
    });
    return true;
}

// ---- On paper

bool askPrinting(Editor &editor, Document &) {
    constexpr std::pair<int, uint16_t> Boxes[] = {{3, SlidesLeft}, {4, SlidesUp}, {7, ShrinksPart}, {5, NotPrinted}};
    const LaidObject first = *firstOf(editor, isAny);
    Dialog dialog(5018);
    for (const auto &[item, flag] : Boxes) dialog.setChecked(item, first.options & flag);
    if (!confirmed(dialog, [&](int) { dialog.enable(7, dialog.checked(4)); })) return false;
    apply(editor, isAny, [&](LaidObject &object) {
        for (const auto &[item, flag] : Boxes) setFlag(object.options, flag, dialog.checked(item) && dialog.isEnabled(item));
    });
    return true;
}

// ---- Commands

bool draws(const CommandCall &call) {
    return call.window->mode() == LayoutMode;
}

template <Fits fits> bool has(const CommandCall &call) {
    return draws(call) && firstOf(editorOf(call.window->document()), fits);
}

using Ask = bool (*)(Editor &, Document &);
template <Ask ask> Failure run(CommandCall &call) {
    return ask(editorOf(call.window->document()), call.window->document()) ? Failure() : Failure(Fail::Stopped);
}

// By what the first selected field holds.
Ask valueDialog(const Editor &editor) {
    if (firstOf(editor, isOfType<NumberType>)) return askNumber;
    if (firstOf(editor, isOfType<DateType>)) return askDate;
    if (firstOf(editor, isOfType<TimeType>)) return askTime;
    return firstOf(editor, hasPicture) ? askPicture : nullptr;
}
bool hasValue(const CommandCall &call) {
    return draws(call) && valueDialog(editorOf(call.window->document()));
}
Failure askValue(CommandCall &call) {
    Editor &editor = editorOf(call.window->document());
    return valueDialog(editor)(editor, call.window->document()) ? Failure() : Failure(Fail::Stopped);
}

} // namespace

void addObjectFormatCommands() {
    static const CommandRow rows[] = {
        {Do::ObjectBox, Needs::Window, {}, has<hasBox>, run<askBox>, nullptr},
        {Do::ValueFormat, Needs::Window, {}, hasValue, askValue, nullptr},
        {Do::FieldDisplay, Needs::Window, {}, has<isField>, run<askDisplay>, nullptr},
        {Do::ObjectPrinting, Needs::Window, {}, has<isAny>, run<askPrinting>, nullptr},
    };
    addCommands(rows);
}

} // namespace design
