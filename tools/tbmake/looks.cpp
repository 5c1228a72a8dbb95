#include "tools/tbmake/looks.h"

#include <charconv>

namespace maker {
namespace {

using namespace layouts;

struct Styled {
    Place &place;
    Layout &layout;
    int index;

    LayoutObject &object() { return layout.objects[size_t(index)]; }
    ObjectData &data() { return layout.objects[size_t(index)].data; }
    FieldFormat &field() { return data().field; }
    GraphicAttributes &box() {
        if (object().kind == LayoutObject::Field) return field().box;
        return object().kind == LayoutObject::Portal ? data().portal.rows : object().attributes;
    }
    // Fonts are measured anew whenever a part of their style changes.
    template <class Change> void restyle(Change change) {
        TextFormat &format = field().text;
        TextStyle style{place.document.localFont(format.font), format.size, format.face};
        change(style);
        const uint16_t flags = format.flags;
        format = textFormat(place.document, style, format.colour);
        format.flags = flags;
    }
};

using Read = void (*)(Styled &, Words &);

template <uint16_t face> void setFace(Styled &it, Words &) {
    it.restyle([](TextStyle &style) { style.face |= face; });
}
template <int alignment> void align(Styled &it, Words &) {
    setAlignment(it.field().text, alignment);
}
template <uint8_t borders> void setBorders(Styled &it, Words &) {
    it.field().borders |= borders;
}
template <uint16_t option> void setOption(Styled &it, Words &) {
    it.object().options |= option;
}
template <uint8_t style> void showAs(Styled &it, Words &words) {
    it.object().displayStyle = style;
    if (style == ScrollingBox) return;
    it.field().valueList = valueListNamed(it.place, words);
}
template <uint16_t flag> void formatNumber(Styled &it, Words &) {
    it.field().number.flags = uint16_t((it.field().number.flags & ~NumberFormat::AsEntered) | flag);
}
template <uint8_t form> void formatDate(Styled &it, Words &) {
    it.field().date.form = form;
}

void setFont(Styled &it, Words &words) {
    const std::string name = words.name("the font's name");
    Document &document = it.place.document;
    it.restyle(
        [&](TextStyle &style) { style.font = document.localFont(document.storedFontByName(toText(name))); });
}
void setSize(Styled &it, Words &words) {
    const int size = words.number("the size in points");
    it.restyle([&](TextStyle &style) { style.size = int16_t(size); });
}
void setColour(Styled &it, Words &words) {
    it.field().text.colour = colour(words);
}
void setFill(Styled &it, Words &words) {
    it.box().fillPattern = 2;
    it.box().fillColour = colour(words);
}
void setLine(Styled &it, Words &words) {
    it.box().penPattern = 2;
    it.box().penWidth = 1;
    it.box().penColour = colour(words);
}
void setWidth(Styled &it, Words &words) {
    it.box().penWidth = int8_t(words.number("the line's width"));
}
void noLine(Styled &it, Words &) {
    it.box().penPattern = 1;
}
void middle(Styled &it, Words &) {
    it.field().text.flags |= 0x0080;
}
void alternate(Styled &it, Words &words) {
    it.object().portalFlags |= Alternates;
    it.data().portal.alternatePattern = 2;
    it.data().portal.alternateColour = colour(words);
}
void mayDelete(Styled &it, Words &) {
    it.object().portalFlags |= MayDelete;
}
void setDecimals(Styled &it, Words &words) {
    it.field().number.decimals = int16_t(words.number("how many decimals"));
    formatNumber<NumberFormat::FixedDecimals>(it, words);
}
void setCurrency(Styled &it, Words &words) {
    it.field().number.currency = words.text("the currency's sign");
    formatNumber<NumberFormat::HasSymbol | NumberFormat::SymbolFirst>(it, words); // in front of the number
}
void setRepetitions(Styled &it, Words &words) {
    it.object().repetitions = int16_t(words.number("how many repetitions are shown"));
}
void sideBySide(Styled &it, Words &) {
    it.object().repetitions = int16_t(-std::abs(it.object().repetitions));
}
template <uint16_t flags> void formatTime(Styled &it, Words &) {
    it.field().time.flags = flags;
}
void turn(Styled &it, Words &words) {
    const int degrees = words.number("by how many degrees: 90, 180 or 270");
    if (degrees % 90 != 0) words.mistake("an object turns by 90, 180 or 270 degrees.");
    it.object().rotation = int16_t(degrees * 10);
}
void setTabPlace(Styled &it, Words &words) {
    it.data().tabOrder = {uint16_t(words.number("its place in the tab order, 0 for none"))};
}
// How a picture is fitted into its frame.
template <uint16_t set, uint16_t clear> void fitPicture(Styled &it, Words &) {
    uint16_t &options =
        it.object().kind == LayoutObject::Graphic ? it.object().pictureFormat : it.field().pictureFormat;
    options = uint16_t((options & ~clear) | set);
}
void noEntry(Styled &it, Words &) {
    it.object().fieldOptions |= NoEntry;
}
void offerOther(Styled &it, Words &) {
    it.object().fieldOptions |= OfferOther;
}
void wraps(Styled &it, Words &) {
    it.object().textFlags |= Wraps;
}

struct Option {
    const char *words;
    Read read;
};
const Option Options[] = {
    {"font", setFont},
    {"size", setSize},
    {"bold", setFace<Face::Bold>},
    {"italic", setFace<Face::Italic>},
    {"colour", setColour},
    {"left", align<JustLeft>},
    {"centre", align<JustCentre>},
    {"right", align<JustRight>},
    {"middle", middle},
    {"wraps", wraps},
    {"fill", setFill},
    {"line", setLine},
    {"width", setWidth},
    {"no line", noLine},
    {"boxed", setBorders<Box>},
    {"underlined", setBorders<BottomLine>},
    {"popup", showAs<PopupList>},
    {"menu", showAs<PopupMenu>},
    {"checks", showAs<CheckBoxes>},
    {"radios", showAs<RadioButtons>},
    {"scrolling", showAs<ScrollingBox>},
    {"offers other", offerOther},
    {"read only", noEntry},
    {"repetitions", setRepetitions},
    {"side by side", sideBySide},
    {"decimals", setDecimals},
    {"thousands", formatNumber<NumberFormat::Thousands>},
    {"currency", setCurrency},
    {"percent", formatNumber<NumberFormat::HasSymbol | NumberFormat::Percent>},
    {"hide zero", formatNumber<NumberFormat::HideZero>},
    {"red when negative", formatNumber<NumberFormat::ColourNegative>},
    {"long date", formatDate<6>},
    {"short date", formatDate<2>},
    {"month name", formatDate<3>},
    {"alternate", alternate},
    {"may delete", mayDelete},
    {"hours and minutes", formatTime<TimeFormat::Hours | TimeFormat::Minutes | TimeFormat::Clock24>},
    {"hours", formatTime<TimeFormat::Hours | TimeFormat::Clock24>},
    {"whole time",
     formatTime<TimeFormat::Hours | TimeFormat::Minutes | TimeFormat::Seconds | TimeFormat::Clock24>},
    {"turned", turn},
    {"tab", setTabPlace},
    {"fitted", fitPicture<Reduces | Enlarges | KeepsShape, 0>},
    {"stretched", fitPicture<Reduces | Enlarges, KeepsShape>},
    {"real size", fitPicture<0, Reduces | Enlarges>},
    {"picture left", fitPicture<AtLeft, AtRight>},
    {"picture right", fitPicture<AtRight, AtLeft>},
    {"picture top", fitPicture<AtTop, AtBottom>},
    {"picture bottom", fitPicture<AtBottom, AtTop>},
    {"slides up", setOption<SlidesUp>},
    {"by above", setOption<SlidesByAbove>},
    {"slides left", setOption<SlidesLeft>},
    {"shrinks part", setOption<ShrinksPart>},
    {"not printed", setOption<NotPrinted>},
};

bool readOption(Styled &it, Words &words) {
    for (const Option &option : Options) {
        if (words.take(option.words)) return option.read(it, words), true;
    }
    for (const auto &[name, look] : it.place.looks) {
        if (!words.take(name)) continue;
        const Line part{words.line().number, look, {}};
        Words more(part);
        readLook(it.place, it.layout, it.index, more);
        return true;
    }
    return false;
}

} // namespace

Colour colour(Words &words) {
    const std::string name = words.name("a colour, as in #336699");
    if (name == "white") return White;
    if (name == "black") return Black;
    uint32_t value = 0;
    const auto [end, error] = std::from_chars(name.data() + 1, name.data() + name.size(), value, 16);
    if (name.size() != 7 || name[0] != '#' || error != std::errc() || end != name.data() + name.size())
        words.mistake("\"" + name + "\" is no colour: write it as #336699.");
    return (value & 0xFF) << 16 | (value & 0xFF00) | value >> 16;
}

void readLook(Place &place, Layout &layout, int object, Words &words) {
    Styled it{place, layout, object};
    while (!words.atEnd()) {
        if (readOption(it, words)) continue;
        std::string known;
        for (const Option &option : Options)
            known += (known.empty() ? "" : ", ") + std::string(option.words);
        words.mistake("\"" + words.rest() + "\" is no look. There are: " + known +
                      ", and those made by \"look NAME ...\".");
    }
}

} // namespace maker
