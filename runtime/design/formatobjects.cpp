// How the selected objects look: lines and fills, what a field offers, and what paper makes of them.
#include "platform/toolbox/colours.h"
#include "runtime/design/layoutmode.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/design/selectedobjects.h"
#include "runtime/design/valueformats.h"
#include "runtime/documents/valuelists.h"

#include <QImage>

namespace design {
namespace {

using dialogs::Dialog;
constexpr int Ok = 1;

GraphicAttributes &boxOf(LaidObject &object) {
    if (isField(object)) return object.data.field.box;
    return object.kind == LayoutObject::Portal ? object.data.portal.rows : object.attributes;
}

bool isPrinted(const LaidObject &object) {
    return object.kind != LayoutObject::GroupBegin && object.kind != LayoutObject::GroupEnd;
}
bool hasBox(const LaidObject &object) {
    return isPrinted(object) && object.kind != LayoutObject::Graphic && object.kind != LayoutObject::Inert;
}

void setFlag(uint16_t &flags, unsigned flag, bool on) {
    flags = uint16_t(on ? flags | flag : flags & ~flag);
}

// ---- Lines and fills

bool askBox(Editor &editor, Document &document) {
    enum Item {
        HasLine = 3,
        LineColour = 4,
        LineWidth = 5,
        HasFill = 6,
        FillColour = 7,
        FirstSide = 10,
        Between = 14
    };
    constexpr uint8_t Sides[] = {TopLine, LeftLine, BottomLine, RightLine, BetweenRepetitions};
    LaidObject first = *formatsOf(editor, document, hasBox);
    const GraphicAttributes look = boxOf(first);
    Dialog dialog(5011);
    nameFor(editor, dialog);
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
    changeFormats(editor, document, hasBox, [&](LaidObject &object) {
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

// ---- What a field offers

int repetitionsOf(Document &document, const LaidObject &object) { // that the field has
    const Answer<FieldRef> field = resolveField(document, {object.relationship, object.field});
    const bool repeats = field && field->definition.options & Repeating &&
                         field->definition.storageKind != FieldDefinition::Summary;
    return repeats ? std::max<int>(1, field->definition.repetitions) : 1;
}

bool askDisplay(Editor &editor, Document &document) {
    enum Item {
        Style = 5,
        Values = 7,
        Entry = 8,
        Other = 9,
        EditList = 10,
        SelectsAll = 17,
        Shown = 15,
        Direction = 16
    };
    const LaidObject first = *formatsOf(editor, document, isField);
    const std::vector<ValueList> lists = valueLists(document);
    Dialog dialog(5009);
    nameFor(editor, dialog);
    std::vector<Dialog::Choice> styles, names;
    for (int style = PlainBox; style <= ScrollingBox; ++style)
        styles.emplace_back(GetIndString(8306, style + 1));
    // New fields are not offered it; one that has it keeps it, with its values.
    if (first.displayStyle == SelectList) styles.emplace_back(GetIndString(8306, 9));
    dialog.setChoices(Style, styles, std::min<int>(first.displayStyle, SelectList) + 1);
    int chosen = 1;
    for (const ValueList &list : lists) {
        names.emplace_back(list.name);
        if (list.key == first.data.field.valueList) chosen = int(names.size());
    }
    dialog.setChoices(Values, names, chosen);
    dialog.setChecked(Entry, !(first.fieldOptions & NoEntry));
    dialog.setChecked(SelectsAll, first.fieldOptions & SelectOnEntry);
    dialog.setChecked(Other, first.fieldOptions & OfferOther);
    dialog.setChecked(EditList, first.fieldOptions & OfferEdit);
    int most = 1;
    eachFormat(editor, document, isField,
               [&](const LaidObject &object) { most = std::max(most, repetitionsOf(document, object)); });
    dialog.setRange(Shown, 1, most);
    dialog.setNumber(Shown, std::min(most, shownRepetitions(first)));
    dialog.setChoices(Direction, {GetIndString(8306, 7), GetIndString(8306, 8)},
                      first.repetitions < 0 ? 2 : 1);
    dialog.enable(Shown, most > 1);
    dialog.enable(Direction, most > 1);
    const auto offersValues = [](int style) { return style != PlainBox && style != ScrollingBox; };
    if (!confirmed(dialog, [&](int) {
            const bool offers = offersValues(dialog.choice(Style) - 1);
            dialog.enable(Values, offers && !lists.empty());
            dialog.enable(Other, offers);
            dialog.enable(EditList, offers);
            dialog.enable(Ok, !offers || !lists.empty());
        }))
        return false;
    const int style = dialog.choice(Style) - 1, list = dialog.choice(Values), shown = dialog.number(Shown);
    const bool across = dialog.choice(Direction) == 2;
    const bool repeatsAnew = shown != shownRepetitions(first) || across != (first.repetitions < 0);
    const auto repeat = [&](LaidObject &object) {
        if (repeatsAnew) showRepetitions(object, std::min(shown, repetitionsOf(document, object)), across);
    };
    int lowest = 0;
    if (!editor.selection().empty())
        eachFormat(editor, document, isField, [&](LaidObject object) {
            const int before = object.rect.bottom;
            repeat(object);
            if (object.rect.bottom > before) lowest = std::max<int>(lowest, object.rect.bottom);
        });
    if (lowest > editor.layout().height() && !questions().confirm(Fail::LayoutMustGrow)) return false;
    changeFormats(editor, document, isField, [&](LaidObject &object) {
        object.displayStyle = uint8_t(object.dataType == ContainerType ? int(PlainBox) : style);
        object.data.field.valueList = offersValues(style) && list > 0 ? lists[size_t(list - 1)].key : Bytes();
        setFlag(object.fieldOptions, NoEntry, !dialog.checked(Entry));
        setFlag(object.fieldOptions, SelectOnEntry, dialog.checked(SelectsAll));
        setFlag(object.fieldOptions, OfferOther, dialog.checked(Other));
        setFlag(object.fieldOptions, OfferEdit, dialog.checked(EditList));
        repeat(object);
    });
    return true;
}

// ---- On paper

bool askPrinting(Editor &editor, Document &document) {
    constexpr std::pair<int, uint16_t> Boxes[] = {
        {3, SlidesUp}, {9, SlidesByAbove}, {7, ShrinksPart}, {4, SlidesLeft}, {5, NotPrinted}};
    const LaidObject first = *formatsOf(editor, document, isPrinted);
    Dialog dialog(5018);
    dialog.setChecked(8);
    for (const auto &[item, flag] : Boxes)
        if (first.options & flag) dialog.setChecked(item);
    if (!confirmed(dialog, [&](int) {
            for (const int item : {7, 8, 9})
                dialog.enable(item, dialog.checked(3));
        }))
        return false;
    changeFormats(editor, document, isPrinted, [&](LaidObject &object) {
        for (const auto &[item, flag] : Boxes)
            setFlag(object.options, flag, dialog.checked(item) && dialog.isEnabled(item));
    });
    return true;
}

// ---- Commands

bool draws(const CommandCall &call) {
    return call.window->mode() == LayoutMode;
}

template <Fits fits> bool has(const CommandCall &call) {
    return draws(call) && formatsOf(editorOf(call.window->document()), call.window->document(), fits);
}

using Ask = bool (*)(Editor &, Document &);
template <Ask ask> Failure run(CommandCall &call) {
    return ask(editorOf(call.window->document()), call.window->document()) ? Failure()
                                                                           : Failure(Fail::Stopped);
}

bool hasPrinted(const CommandCall &call) {
    return draws(call) && !editorOf(call.window->document()).selection().empty();
}
bool hasValue(const CommandCall &call) {
    const ValueKind kind = ValueKind(call.item);
    return draws(call) &&
           std::ranges::count(valueKinds(editorOf(call.window->document()), call.window->document()), kind) >
               0;
}
Failure askValue(CommandCall &call) {
    return askValueFormat(editorOf(call.window->document()), call.window->document(), ValueKind(call.item))
               ? Failure()
               : Failure(Fail::Stopped);
}

Failure opensMenu(CommandCall &) { // nobody chooses the item itself
    return {};
}

template <Look look> Failure chooseLook(CommandCall &call) {
    int choice = call.item;
    if (look == Look::LineColour || look == Look::FillColour) {
        const std::optional<Colour> colour = dialogs::chosenColour(choice);
        if (!colour) return Fail::Stopped;
        choice = PlaceOfColour(*colour);
    }
    setLook(editorOf(call.window->document()), call.window->document(), look, choice);
    return {};
}
template <Look look> bool isLook(const CommandCall &call) {
    return draws(call) &&
           lookOf(editorOf(call.window->document()), call.window->document(), look) == call.item;
}
template <Look look> bool mayLook(const CommandCall &call) {
    const bool fills = look == Look::FillColour || look == Look::FillPattern;
    return draws(call) && (fills || editorOf(call.window->document()).part() < 0);
}

// Each pattern once, black on white.
std::vector<QImage> patternSwatches(int side) {
    constexpr int Patterns = 64;
    std::vector<QImage> all;
    for (int number = 1; number <= Patterns; ++number) {
        const Pattern pattern = GetIndPattern(128, number);
        QImage picture(side, side, QImage::Format_RGB32);
        for (int y = 0; y < side; ++y)
            for (int x = 0; x < side; ++x)
                picture.setPixel(x, y, pattern[size_t(y % 8)] >> (7 - x % 8) & 1 ? 0xFF000000 : 0xFFFFFFFF);
        if (number == 1) // none: struck out
            for (int i = 0; i < side; ++i)
                picture.setPixel(i, side - 1 - i, 0xFFC03030);
        all.push_back(picture);
    }
    return all;
}

} // namespace

void addObjectFormatCommands() {
    static const CommandRow rows[] = {
        {Do::ObjectBox, Needs::Window, {}, has<hasBox>, run<askBox>, nullptr},
        {{Do::ValuesMenu, 0}, Needs::Window, {}, hasValue, askValue, nullptr},
        {Do::LineWidth, Needs::Window, {}, mayLook<Look::LineWidth>, opensMenu, nullptr},
        {Do::LineColour, Needs::Window, {}, mayLook<Look::LineColour>, opensMenu, nullptr},
        {Do::LinePattern, Needs::Window, {}, mayLook<Look::LinePattern>, opensMenu, nullptr},
        {Do::FillColour, Needs::Window, {}, mayLook<Look::FillColour>, opensMenu, nullptr},
        {Do::FillPattern, Needs::Window, {}, mayLook<Look::FillPattern>, opensMenu, nullptr},
        {{Do::FormatMenu, 21}, Needs::Window, {}, draws, opensMenu, nullptr}, // values
        {Do::FieldDisplay, Needs::Window, {}, has<isField>, run<askDisplay>, nullptr},
        {Do::ObjectPrinting, Needs::Window, {}, hasPrinted, run<askPrinting>, nullptr},
        {{Do::LineWidthMenu, 0},
         Needs::Window,
         {},
         mayLook<Look::LineWidth>,
         chooseLook<Look::LineWidth>,
         isLook<Look::LineWidth>},
        {{Do::LineColourMenu, 0},
         Needs::Window,
         {},
         mayLook<Look::LineColour>,
         chooseLook<Look::LineColour>,
         isLook<Look::LineColour>},
        {{Do::LinePatternMenu, 0},
         Needs::Window,
         {},
         mayLook<Look::LinePattern>,
         chooseLook<Look::LinePattern>,
         isLook<Look::LinePattern>},
        {{Do::FillColourMenu, 0},
         Needs::Window,
         {},
         mayLook<Look::FillColour>,
         chooseLook<Look::FillColour>,
         isLook<Look::FillColour>},
        {{Do::FillPatternMenu, 0},
         Needs::Window,
         {},
         mayLook<Look::FillPattern>,
         chooseLook<Look::FillPattern>,
         isLook<Look::FillPattern>},
    };
    addCommands(rows);
    constexpr int Side = 14, PatternColumns = 8;
    for (const int menu : {Do::LineColourMenu, Do::FillColourMenu})
        if (Menu *palette = Menus::GetMHandle(menu)) {
            palette->setPalette(PaletteSwatches(Side), PaletteColumns);
            dialogs::offerOtherColour(*palette);
        }
    for (const int menu : {Do::LinePatternMenu, Do::FillPatternMenu})
        if (Menu *palette = Menus::GetMHandle(menu))
            palette->setPalette(patternSwatches(Side), PatternColumns);
}

} // namespace design
