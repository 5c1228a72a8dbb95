// How the selected objects look: lines and fills, what a field offers, and what paper makes of them.
#include "platform/toolbox/colours.h"
#include "runtime/design/formatitems.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/design/valueformats.h"
#include "runtime/documents/valuelists.h"

#include <QImage>

namespace design {
namespace {

using dialogs::Dialog;
constexpr int Ok = 1;
constexpr uint16_t InTheMiddle = 0x0080; // of its box, in a text format's flags

bool isPrinted(const LaidObject &object) {
    return object.kind != LayoutObject::GroupBegin && object.kind != LayoutObject::GroupEnd;
}
bool hasBox(const LaidObject &object) {
    return isPrinted(object) && object.kind != LayoutObject::Graphic && object.kind != LayoutObject::Inert;
}

// ---- Lines and fills

// A colour or a width brings its line along. 0 stands for the thinnest one.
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
    Dialog dialog(5011);
    nameFor(editor, dialog);
    dialog.setRange(LineWidth, 0, 99);
    FormatItems items(editor, document, hasBox, dialog);
    items.box( // before its colour and width, which may have been chosen
        HasLine, [](auto &object) { return hasLine(boxOf(object)); },
        [](auto &object, bool on) {
            if (on)
                giveLine(boxOf(object));
            else
                boxOf(object).penPattern = 1;
        });
    items.colour(
        LineColour, [](auto &object) { return lineColour(boxOf(object)); },
        [](auto &object, Colour colour) { boxOf(object).penColour = colour; });
    items.number(
        LineWidth,
        [](auto &object) {
            return boxOf(object).penWidth < 0 ? 0 : std::max<int>(1, boxOf(object).penWidth);
        },
        [](auto &object, int width) { boxOf(object).penWidth = int8_t(width == 0 ? -1 : width); });
    items.colour(
        FillColour, [](auto &object) { return boxOf(object).fillColour; },
        [](auto &object, Colour colour) { boxOf(object).fillColour = colour; });
    items.box(
        HasFill, [](auto &object) { return boxOf(object).fillPattern > 1; },
        [](auto &object, bool on) {
            uint8_t &pattern = boxOf(object).fillPattern;
            pattern = on ? std::max<uint8_t>(2, pattern) : 1;
        });
    for (int i = 0; i < int(std::size(Sides)); ++i) {
        items.flag(
            FirstSide + i, [](auto &object) -> auto & { return object.data.field.borders; }, Sides[i], false,
            isField);
        dialog.enable(FirstSide + i, formatsOf(editor, document, isField).has_value());
    }
    return confirmed(dialog,
                     [&](int item) {
                         if (item == LineColour || item == LineWidth) dialog.setChecked(HasLine);
                         if (item == FillColour) dialog.setChecked(HasFill);
                     }) &&
           items.store();
}

// ---- What a field offers

int repetitionsOf(Document &document, const LaidObject &object) { // that the field has
    const Answer<FieldRef> field = resolveField(document, {object.relationship, object.field});
    const bool repeats = field && field->definition.options & Repeating &&
                         field->definition.storageKind != FieldDefinition::Summary;
    return repeats ? std::max<int>(1, field->definition.repetitions) : 1;
}

bool isTyped(const LaidObject &object) {
    return isField(object) && object.dataType != ContainerType;
}
bool offersValues(int style) {
    return style != PlainBox && style != ScrollingBox;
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
    const std::vector<ValueList> lists = valueLists(document);
    const auto listOf = [&](const LaidObject &object) { // from 1; 0: none that there is
        const auto found = std::ranges::find(lists, object.data.field.valueList, &ValueList::key);
        return found == lists.end() ? 0 : int(found - lists.begin()) + 1;
    };
    int most = 1, withList = 0, withoutList = 0;
    bool selects = false;
    eachFormat(editor, document, isField, [&](const LaidObject &object) {
        most = std::max(most, repetitionsOf(document, object));
        ++(listOf(object) ? withList : withoutList);
        selects = selects || object.displayStyle == SelectList;
    });
    Dialog dialog(5009);
    nameFor(editor, dialog);
    std::vector<Dialog::Choice> styles, names;
    for (int style = PlainBox; style <= ScrollingBox; ++style)
        styles.emplace_back(GetIndString(8306, style + 1));
    // New fields are not offered it; one that has it keeps it, with its values.
    if (selects) styles.emplace_back(GetIndString(8306, 9));
    for (const ValueList &list : lists)
        names.emplace_back(list.name);
    if (lists.empty()) names.emplace_back(GetIndString(8306, 10));
    dialog.setChoices(Style, styles);
    dialog.setChoices(Values, names);
    dialog.setChoices(Direction, {GetIndString(8306, 7), GetIndString(8306, 8)});
    dialog.setRange(Shown, 1, most);
    dialog.enable(Shown, most > 1);
    dialog.enable(Direction, most > 1);

    FormatItems items(editor, document, isField, dialog);
    items.choice(
        Style, [](auto &object) { return std::min<int>(object.displayStyle, SelectList) + 1; },
        [](auto &object, int choice) {
            object.displayStyle = uint8_t(choice - 1);
            if (!offersValues(choice - 1)) object.data.field.valueList.clear();
        },
        isTyped);
    if (!lists.empty())
        items.choice(
            Values, listOf,
            [&](auto &object, int choice) {
                if (offersValues(object.displayStyle))
                    object.data.field.valueList = lists[size_t(choice - 1)].key;
            },
            isTyped);
    const auto options = [](auto &object) -> auto & { return object.fieldOptions; };
    items.flag(Entry, options, NoEntry, true);
    items.flag(SelectsAll, options, SelectOnEntry);
    items.flag(Other, options, OfferOther);
    items.flag(EditList, options, OfferEdit);
    items.number(
        Shown, [](auto &object) { return shownRepetitions(object); },
        [&](auto &object, int count) {
            showRepetitions(object, std::min(count, repetitionsOf(document, object)), object.repetitions < 0);
        });
    items.choice(
        Direction, [](auto &object) { return object.repetitions < 0 ? 2 : 1; },
        [](auto &object, int choice) { showRepetitions(object, shownRepetitions(object), choice == 2); });

    bool anew = false; // another look, which may need a list
    if (!confirmed(dialog, [&](int item) {
            const int style = dialog.choice(Style) - 1; // -1: undecided
            const bool offers = style >= 0 && offersValues(style), may = offers || style < 0;
            anew = anew || item == Style;
            if (anew && offers && !withList && dialog.choice(Values) == 0) dialog.setChoice(Values, 1);
            dialog.enable(Values, may && !lists.empty());
            dialog.enable(Other, may);
            dialog.enable(EditList, may && style != CheckBoxes && style != RadioButtons);
            dialog.enable(Ok, !anew || !offers || !withoutList || (!lists.empty() && dialog.choice(Values)));
        }))
        return false;
    int lowest = 0;
    if (!editor.selection().empty())
        eachFormat(editor, document, isField, [&](LaidObject object) {
            const int before = object.rect.bottom;
            items.take(object);
            if (object.rect.bottom > before) lowest = std::max<int>(lowest, object.rect.bottom);
        });
    return editor.mayReach(lowest) && items.store();
}

// ---- On paper

bool askPrinting(Editor &editor, Document &document) {
    enum Item { Up = 3, Left = 4, Never = 5, Shrinks = 7, ByAll = 8, ByAbove = 9 };
    Dialog dialog(5018);
    FormatItems items(editor, document, isPrinted, dialog);
    const auto options = [](auto &object) -> auto & { return object.options; };
    items.flag(Left, options, SlidesLeft);
    items.flag(Never, options, NotPrinted);
    items.flag(Shrinks, options, ShrinksPart);
    items.radio(
        ByAll, ByAbove, [](auto &object) { return object.options & SlidesByAbove ? ByAbove : ByAll; },
        [](auto &object, int item) {
            object.options =
                uint16_t(item == ByAbove ? object.options | SlidesByAbove : object.options & ~SlidesByAbove);
        });
    items.box(
        Up, [](auto &object) { return bool(object.options & SlidesUp); },
        [](auto &object, bool on) {
            // What stands in the middle leaves no room below it that could be closed up.
            const bool begins = on && !(object.options & SlidesUp);
            TextFormat &text = object.data.field.text;
            if (begins && isField(object) && roomForLines(object) >= 2 * text.lineHeight)
                text.flags &= uint16_t(~InTheMiddle);
            // The other two say how.
            object.options = uint16_t(on ? object.options | SlidesUp
                                         : object.options & ~(SlidesUp | SlidesByAbove | ShrinksPart));
        });
    return confirmed(dialog,
                     [&](int) {
                         for (const int item : {int(Shrinks), int(ByAll), int(ByAbove)})
                             dialog.enable(item, dialog.checked(Up) || dialog.isUndecided(Up));
                     }) &&
           items.store();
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
