#include "runtime/design/drawcontent.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/design/selectedobjects.h"
#include "runtime/spelling/spelling.h"

#include <cctype>

namespace design {
namespace {

bool isBare(const GraphicAttributes &look) {
    return look.fillPattern <= 1 && (look.penPattern <= 1 || look.penWidth == 0);
}

// What is seen behind a text: its own fill, a shape that it lies on, or its part.
Colour colourBehind(const Layout &layout, const LaidObject &text) {
    Colour colour = White;
    const auto fill = [&](int pattern, Colour its) { colour = pattern > 1 ? its : colour; };
    if (const int part = partAt(layout, std::max<int>(0, text.rect.top)); part >= 0)
        fill(layout.parts[size_t(part)].fillPattern, layout.parts[size_t(part)].fillColour);
    for (const LaidObject &below : layout.objects) {
        if (below.id == text.id) break;
        const bool shape = below.kind == LayoutObject::Rectangle ||
                           below.kind == LayoutObject::RoundedRectangle ||
                           below.kind == LayoutObject::TextObject;
        if (shape && sectRect(below.rect, text.rect) == text.rect)
            fill(below.attributes.fillPattern, below.attributes.fillColour);
    }
    fill(text.attributes.fillPattern, text.attributes.fillColour);
    return colour;
}

} // namespace

// Pairs of signs stand for the page, the record, the date, the time, the person, or begin a field's name.
// Between letters "::" is no time: the name of a related field stands there.
bool showsValues(const Text &text) {
    const auto isLetter = [&](size_t at) {
        return at < text.size() && (std::isalnum(uint8_t(text[at])) || uint8_t(text[at]) >= 0x80);
    };
    for (size_t i = 0; i + 1 < text.size(); ++i) {
        const bool pair = text[i] == text[i + 1] && Text("/:#@|<").find(text[i]) != Text::npos;
        if (pair && !(text[i] == ':' && isLetter(i - 1) && isLetter(i + 2))) return true;
    }
    return false;
}

void DrawContent::editText(int id, const MousePress *press) {
    endText(); // it may be this one's
    const int index = indexOf(layout(), id);
    if (index < 0) return;
    const LaidObject object = layout().objects[size_t(index)];
    if (object.options & Locked) return questions().report({Fail::ObjectsLocked, {}, {}});
    editText(object, press);
}

void DrawContent::typeNew(Rect16 rect) {
    const DefaultTextFormat formats = defaultFormats(m_window.document());
    LaidObject object;
    object.kind = LayoutObject::TextObject;
    object.attributes = {1, 0, White, 1, 0, White};
    object.textFlags = rect.width() > 3 ? Wraps : 0;
    if (rect.width() <= 3) rect.right = int16_t(std::min(rect.left + 20, WidestLayout));
    rect.bottom = int16_t(std::max<int>(rect.bottom, rect.top + formats.text.lineHeight + 2));
    object.rect = rect;
    object.data.field.text = formats.text;
    editText(object, nullptr);
}

void DrawContent::editText(LaidObject object, const MousePress *press) {
    endText();
    if (!m_editor.hold()) return;
    Document &document = m_window.document();
    // The files of the names in it may have been closed since the layout was shown.
    withMergedFields(object.data.text, [&](CatalogKey &field) { resolveField(document, field); });
    if (object.id) keepBreaks(document, object);
    const int index = object.id ? indexOf(layout(), object.id) : -1;
    m_editor.select(index < 0 ? Selection() : Selection{idOf(layout(), blockWith(layout(), index))});
    m_textObject = std::move(object);
    m_text = std::make_unique<EditRecord>(m_textObject.rect);
    const FieldValue value{TextType, withMergedNames(document, m_textObject.data.text),
                           m_textObject.data.ownStyles, &document};
    placeText(toEdit(value, m_textObject.data.field, &document));
    m_textBefore = m_text->QTECopyData();
    m_text->callbacks.stillDown = [this](Point16 &at) {
        const bool down = StillDown();
        at = m_window.window().mouse();
        return down;
    };
    m_text->callbacks.updateRuler = [this] { m_window.selectionChanged(); };
    m_text->callbacks.scroll = [this](const Rect16 &caret) {
        const Place now = drawing().at; // it may have been scrolled since the text was placed
        const Rect16 place = offsetRect(caret, now.h - m_textPlace.at.h, now.v - m_textPlace.at.v);
        if (sectRect(place, area()) != place) m_window.contentChanged(); // the text may reach further
        m_window.scrollTo(place);
    };
    m_typedTo = -1;
    m_text->QTEActivate();
    if (press)
        m_text->QTEClick(press->at);
    else
        m_text->QTESetSelect(0, EndOfText);
    m_window.refresh();
}

void DrawContent::placeText(StyledText text) {
    m_textPlace = drawing();
    Layout alone;
    alone.objects.push_back(m_textObject);
    const LaidObject &object = m_textObject;
    const bool turned = object.rotation % 1800 != 0; // it is typed upright
    Rect16 rect = toUnits(
        insetRect(turned ? RotateRectQuarter(object.rect, object.rotation) : object.rect, 1, 1), m_textPlace);
    if (turned) // beside the layout nobody could scroll to it
        rect = offsetRect(rect, std::max(0, m_textPlace.at.h + 1 - rect.left),
                          std::max(0, m_textPlace.at.v + 1 - rect.top));
    const std::pair<int, int> selection = m_text->QTEGetSelRange();
    EditSetup setup = editSetup(alone, 0, rect, std::move(text), &m_window.document(), m_textPlace.zoom);
    setup.active = m_text->isActive();
    setup.expand = object.textFlags & Wraps ? Expand::Down : Expand::Right;
    m_text->QTESetEditDraw(false);
    m_text->setPort(&m_window.window().port());
    EditRecord::QTESmartQuotes(usesTypographicQuotes(m_window.document()));
    m_text->QTESetRecord(std::move(setup));
    EditInfo info;
    info.pattern = Patterns::Black; // all of it in this colour
    info.colour = colourBehind(layout(), object);
    m_text->QTESetInfo(info);
    m_text->QTESetSelect(selection.first, selection.second);
    m_text->QTESetEditDraw(true);
}

void DrawContent::endText() {
    if (!m_text) return;
    followCaret();
    const std::unique_ptr<EditRecord> text = std::move(m_text);
    m_window.refresh();
    storeText(*text);
}

int DrawContent::storeText(EditRecord &text) {
    const LaidObject before = std::exchange(m_textObject, {});
    if (before.id && indexOf(layout(), before.id) < 0) return 0;
    Document &document = m_window.document();
    const FieldValue typed = inFile(fromEdit(text.QTECopyData(), before.data.field, &document), document);
    const StyledText stored = withMergedKeys(document, typed.text);
    if (stored == before.data.text && (before.id || stored.text.empty())) return before.id;
    spelling::followTyping(document, text, Typing::Left);
    text.QTESetEditDraw(false);
    text.QTESetSelect(0, EndOfText);
    const bool roomy = before.id && isRoomy(document, before),
               isNew = !before.id || (m_editor.hasMade() && m_editor.selection() == Selection{before.id});
    LaidObject made;
    int id = 0;
    const bool done = m_editor.change([&](Layout &layout, Selection &selection) {
        const int known = indexOf(layout, before.id);
        if (stored.text.empty() && isBare(before.attributes)) {
            if (known >= 0) layout.objects.erase(layout.objects.begin() + known); // out of its group too
            std::erase_if(selection, [&](int id) { return indexOf(layout, id) < 0; });
            return;
        }
        if (known < 0) layout.objects.push_back(before);
        const int index = known < 0 ? int(layout.objects.size()) - 1 : known;
        LaidObject &object = layout.objects[size_t(index)];
        takeFormat(document, text, object.data.field.text);
        const FieldValue own = inFile(fromEdit(text.QTECopyData(), object.data.field, &document), document);
        object.data.text = withMergedKeys(document, own.text);
        object.data.ownStyles = own.ownStyles;
        made = object;
        const bool merges = showsValues(stored.text);
        if (merges && !(object.textFlags & Merges)) { // from now on it has formats for values
            const DefaultTextFormat formats = defaultFormats(document);
            object.data.field.number = formats.number, object.data.field.date = formats.date,
            object.data.field.time = formats.time;
        }
        const unsigned flags =
            (object.textFlags & ~unsigned(Merges | HasTab | SizedToText)) | (before.textFlags & Wraps);
        object.textFlags =
            uint16_t(flags | (merges ? Merges : 0) | (stored.text.find('\t') == Text::npos ? 0 : HasTab));
        fitText(document, layout, index, !roomy);
        growFor(layout, layout.objects[size_t(index)].rect);
        arrange(layout);
        id = layout.objects[size_t(index)].id;
        if (known < 0) selection = {id};
    });
    if (!done) return 0;
    if (!isNew) return id;
    changeDefaults(document, [&](DefaultTextFormat &formats) { // the next text looks like this one
        formats.text = made.data.field.text;
    });
    m_editor.noteMade();
    return id;
}

EditRecord *DrawContent::textToReplace() {
    if (!m_text || !m_text->QTEIsSelected() || !hasTyped()) return m_text.get();
    const auto [from, to] = m_text->QTEGetSelRange();
    std::unique_ptr<EditRecord> text = std::move(m_text); // storing it would end it
    const int index = indexOf(layout(), storeText(*text));
    if (index < 0) return nullptr;
    m_textObject = layout().objects[size_t(index)];
    keepBreaks(m_window.document(), m_textObject);
    m_text = std::move(text);
    m_text->QTESetSelect(from, to);
    placeText(m_text->QTECopyData());
    m_textBefore = m_text->QTECopyData();
    return m_text.get();
}

void DrawContent::followCaret() {
    if (m_text->QTEGetSelStart() != m_typedTo)
        spelling::followTyping(m_window.document(), *m_text, Typing::Moved);
}

bool DrawContent::textKey(const KeyPress &key) {
    if (key.key == Qt::Key_Escape || key.key == Qt::Key_Enter) {
        endText();
        return true;
    }
    const std::optional<TextKey> typed = fields::textKey(key);
    if (!typed) return false;
    followCaret();
    const uint8_t sign = typed->character;
    const bool isArrow = sign >= 0x1C && sign <= 0x1F, moves = isArrow || sign == 8 || sign == 0x7F;
    if (!isArrow && !textToReplace()) return true; // it could not be stored, which was told
    m_text->QTEKey(sign, typed->modifiers);
    m_typedTo = m_text->QTEGetSelStart();
    spelling::followTyping(m_window.document(), *m_text, moves ? Typing::Moved : Typing::Typed);
    m_window.refresh();
    return true;
}

} // namespace design
