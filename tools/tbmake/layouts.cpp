#include "runtime/layouts/taborder.h"
#include "tools/tbmake/looks.h"
#include "tools/tbmake/steps.h"

#include <algorithm>
#include <array>

namespace maker {
namespace {

using namespace layouts;

struct PartName {
    const char *words;
    PartKind kind;
};
constexpr std::array<PartName, 9> Parts = {{{"title header", TitleHeader},
                                            {"header", Header},
                                            {"leading grand summary", LeadingGrandSummary},
                                            {"leading summary", LeadingSummary},
                                            {"body", Body},
                                            {"trailing summary", TrailingSummary},
                                            {"trailing grand summary", TrailingGrandSummary},
                                            {"footer", Footer},
                                            {"title footer", TitleFooter}}};

class Builder {
public:
    Builder(Place &place, const Line &line) : m_place(place), m_document(place.document) {
        Words words(line);
        words.take("layout");
        m_layout.name = words.text("the layout's name");
        for (const LayoutName &known : layoutNames(m_document)) {
            if (known.name == m_layout.name && known.name != MenuLine) m_layout.key = known.key;
        }
        while (readOption(words)) {
        }
        words.end();
    }

    void build(const Line &line) {
        for (const Line &part : line.below)
            addPart(part);
        arrange(m_layout);
        passRelated({}, m_layout);
        demand(saveLayout(m_document, m_layout), line);
    }

private:
    bool readOption(Words &words) {
        LayoutHeader &header = m_layout.header;
        if (words.take("list"))
            header.flags |= ListView;
        else if (words.take("hidden"))
            header.flags |= NotInMenu;
        else if (words.take("facing pages"))
            header.flags |= FacingPages;
        else if (words.take("margins")) {
            header.flags |= FixedMargins;
            header.margins = readMargins(words);
        } else if (words.take("columns")) {
            header.flags |= InColumns;
            header.columns = int16_t(words.number("how many columns"));
        } else if (words.take("column width"))
            header.columnWidth = int16_t(words.number("the columns' width in points"));
        else if (words.take("down"))
            header.flags |= ColumnsDown;
        else
            return false;
        return true;
    }

    // What becomes of a part at the end of a page.
    static bool readOption(Words &words, LayoutPart &part) {
        if (words.take("fill")) {
            part.fillPattern = 2;
            part.fillColour = colour(words);
        } else if (words.take("new page before"))
            part.flags |= BreaksBefore;
        else if (words.take("new page after")) {
            part.flags |= BreaksAfter;
            part.everyCount = int16_t(words.number("how many of them stand on a page"));
        } else if (words.take("restart page numbers"))
            part.flags |= RestartsNumbers;
        else if (words.take("may split"))
            part.flags |= MaySplit;
        else if (words.take("drop the rest"))
            part.flags |= DropsRest;
        else
            return false;
        return true;
    }

    // Parts stand in the source as on the paper: each object's place counts from its part.
    void addPart(const Line &line) {
        Words words(line);
        const auto part =
            std::ranges::find_if(Parts, [&](const PartName &known) { return words.take(known.words); });
        if (part == Parts.end()) {
            std::string known;
            for (const PartName &each : Parts)
                known += (known.empty() ? "" : ", ") + std::string(each.words);
            words.mistake("a layout consists of parts: " + known + ". Objects stand below them.");
        }
        const int top = m_layout.height();
        if (!m_layout.parts.empty() && m_layout.parts.back().kind > part->kind)
            words.mistake(std::string("the part \"") + part->words + "\" belongs above the one before it.");
        std::string by;
        if (words.take("by")) by = words.name("the field that groups the records");
        const int height = words.number("the part's height in points");
        const int index = layouts::addPart(m_layout, part->kind, height);
        while (readOption(words, m_layout.parts[size_t(index)])) {
        }
        words.end();
        if (!by.empty())
            m_layout.parts[size_t(index)].breakField = MakeCatalogKey(fieldNamed(m_place, line, by));
        for (const Line &object : line.below)
            addObject(object, {0, int16_t(top)});
    }

    Rect16 rect(Words &words, Point16 from) {
        const int left = words.number("its left edge"), top = words.number("its top edge"),
                  width = words.number("its width"), height = words.number("its height");
        return {int16_t(from.h + left), int16_t(from.v + top), int16_t(from.h + left + width),
                int16_t(from.v + top + height)};
    }

    void addObject(const Line &line, Point16 from) {
        const int object = readObject(line, from);
        if (object < 0) return;
        const Point16 corner = m_layout.objects[size_t(object)].rect.topLeft(); // a portal's first row
        for (const Line &below : line.below)
            addObject(below, corner);
    }

    // -1: nothing stands below it.
    int readObject(const Line &line, Point16 from) {
        using Add = int (Builder::*)(Words &, Point16);
        static constexpr std::pair<const char *, Add> kinds[] = {
            {"field", &Builder::field},
            {"text", &Builder::text},
            {"portal", &Builder::portal},
            {"picture", &Builder::picture},
            {"rectangle", &Builder::shape<LayoutObject::Rectangle>},
            {"rounded", &Builder::shape<LayoutObject::RoundedRectangle>},
            {"oval", &Builder::shape<LayoutObject::Oval>},
            {"line", &Builder::shape<LayoutObject::FallingLine>},
        };
        Words words(line);
        if (words.take("button")) {
            button(words, from);
            return -1;
        }
        for (const auto &[name, add] : kinds) {
            if (!words.take(name)) continue;
            const int object = (this->*add)(words, from);
            readLook(m_place, m_layout, object, words);
            return object;
        }
        words.mistake(
            "an object is a field, text, button, portal, picture, rectangle, rounded, oval or line.");
    }

    int field(Words &words, Point16 from) {
        const CatalogKey key = fieldNamed(m_place, words.line(), words.name("the field's name"));
        return addField(m_document, m_layout, key, rect(words, from));
    }
    int text(Words &words, Point16 from) {
        const Text text = words.text("the text");
        return addText(m_document, m_layout, text, rect(words, from), defaultFormats(m_document).text);
    }
    int portal(Words &words, Point16 from) {
        const Bytes relationship = relationshipNamed(m_place, words);
        const Rect16 place = rect(words, from);
        if (!words.take("rows")) words.mistake("here follows \"rows\" and how many rows it shows.");
        return addPortal(m_layout, relationship, place, words.number("how many rows it shows"));
    }
    int picture(Words &words, Point16 from) {
        const Bytes file = readPicture(m_place, words.line(), words.name("the picture's file"));
        return addPicture(m_layout, rect(words, from), file);
    }
    void button(Words &words, Point16 from) {
        const Line &line = words.line();
        const Text title = words.text("what the button says");
        const Rect16 place = rect(words, from);
        if (line.below.size() != 1) words.mistake("below a button stands the one step that it performs.");
        const Step step = readStep(m_place, line.below[0]);
        const int end =
            addButton(m_document, m_layout, title, place, step.code, step.options, step.parameters);
        for (const int index : {end - 2, end})
            m_layout.objects[size_t(index)].dataKey = step.name;
        readLook(m_place, m_layout, end - 1, words);
    }
    template <LayoutObject::Kind kind> int shape(Words &words, Point16 from) {
        return addShape(m_layout, kind, rect(words, from), {2, 1, Black, 1, 0, White});
    }

    Place &m_place;
    Document &m_document;
    Layout m_layout;
};

} // namespace

static Text nameOf(const Line &line) {
    Words words(line);
    words.take("layout");
    return words.text("the layout's name");
}

// Buttons may lead to other layouts: all get their keys first.
void makeLayout(Place &place, const Line &line) {
    const Text name = nameOf(line);
    if (name != MenuLine && std::ranges::count(layoutNames(place.document), name, &LayoutName::name))
        throw Mistake(line, "there is another layout of this name.");
    Builder(place, line).build({line.number, line.text, {}});
}

void completeLayout(Place &place, const Line &line) {
    if (nameOf(line) != MenuLine) Builder(place, line).build(line);
}

} // namespace maker
