// Text, selection and formats of an edit record.
#include "platform/toolbox/styledtext_state.h"

namespace toolbox {

EditRecord::EditRecord(const Rect16 &view) : d(std::make_unique<State>(*this, view)) {
    d->firstHeight = view.height();
}

EditRecord::~EditRecord() = default;

void EditRecord::setPort(Canvas *port) {
    d->port = port;
}

namespace {

void measure(CharStyle &style) {
    const FontTable &font = fontTable(style.text);
    style.ascent = int16_t(font.ascent);
    style.lineHeight = int16_t(font.ascent + font.below);
}

} // namespace

// ---- Configuration

void EditRecord::QTESetRecord(EditSetup setup) {
    State &s = *d;
    s.loaded = std::make_shared<char>();
    s.frame = s.view = s.home = setup.view;
    s.firstHeight = s.frameHeight();
    s.bottomLimit = setup.bottomLimit;
    s.verticalJustification = setup.verticalJustification;
    s.rotation = (setup.rotation % 3600 + 3600) % 3600;
    s.active = setup.active;
    s.anchor = s.caret = s.scrolled = 0;
    s.column = -1;
    s.caretAtLineEnd = false;
    s.dropCaret = -1;
    s.shown = {};
    s.stale = true;
    s.typing.reset();
    s.layout.setZoom(setup.zoom);
    QTESetExpandOpt(setup.expand);

    ParaStyle para;
    para.alignment = int16_t(setup.alignment);
    if (setup.spacing == SpacingDouble) para.spacing[LineSpacing] = toFixed(2);
    if (setup.text.paras.empty()) setup.text.paras = {{0, para}};
    measure(setup.style);
    if (!startsGrow(setup.text.styles) || !startsGrow(setup.text.paras)) {
        setup.text.styles.clear();
        setup.text.paras = {{0, para}};
        s.report(EditError::BadRuns);
    }
    s.model = StyledModel();
    s.model.replace(0, 0, setup.text, setup.style);
    s.layout.reset();
    if (s.calcAlways) QTECalText();
}

void EditRecord::QTESetInfo(const EditInfo &info) {
    d->info = info;
    d->calculate();
    d->paint(d->uprightRect(toQRect(QTEGetBounds())));
}

void EditRecord::QTESetExpandOpt(Expand expand) {
    d->expand = expand;
    d->followed = -1;
    d->wrap = expand == Expand::None || expand == Expand::Down;
}

bool EditRecord::QTESetCalcAlways(bool on) {
    return std::exchange(d->calcAlways, on);
}

bool EditRecord::QTESetEditDraw(bool on) {
    return std::exchange(d->draw, on);
}

bool EditRecord::QTEGetEditDraw() const {
    return d->draw;
}

void EditRecord::QTECalText() {
    d->calculate();
    d->paint(d->uprightRect(toQRect(QTEGetBounds())));
}

void EditRecord::State::report(EditError error) const {
    if (record.callbacks.error) record.callbacks.error(error);
}

// ---- Text and selection

const Text &EditRecord::QTEGetText() const {
    return d->model.text();
}

int EditRecord::QTEGetTextLen() const {
    return d->model.length();
}

bool EditRecord::QTEHasData() const {
    return d->model.length() > 0;
}

void EditRecord::State::select(int newAnchor, Place newCaret) {
    caretAtLineEnd = newCaret.lineEnd;
    column = -1;
    if (newAnchor == anchor && newCaret.position == caret) return;
    anchor = newAnchor;
    caret = newCaret.position;
    typing.reset();
}

void EditRecord::QTESetSelect(int start, int end) {
    start = d->clamped(start);
    end = std::max(start, d->clamped(end));
    d->change(true, [&] { d->select(start, {end}); });
    if (callbacks.updateRuler) callbacks.updateRuler();
}

std::pair<int, int> EditRecord::QTEGetSelRange() const {
    return {d->start(), d->end()};
}

int EditRecord::QTEGetSelStart() const {
    return d->start();
}

int EditRecord::QTEGetSelEnd() const {
    return d->end();
}

bool EditRecord::QTEIsSelected() const {
    return d->anchor != d->caret;
}

bool EditRecord::QTEIsPtInSelection(Point16 point) const {
    return QTEGetSelectionRgn().contains(QPoint(point.h, point.v));
}

QRegion EditRecord::QTEGetSelectionRgn() const {
    d->calculate();
    QRegion region;
    for (const QRect &r : d->selectionRegion(d->uprightRect(toQRect(d->view))))
        region += d->turnRect(r);
    return region;
}

// The style of what is typed now: that of the first selected character, or of the one before the caret. The
// beginning of a paragraph goes on as the paragraph does.
CharStyle EditRecord::State::insertionStyle() const {
    if (typing) return *typing;
    const int at = start();
    const bool following = at < end() || at == 0 || (at < model.length() && model.startsParagraph(at));
    return model.styleAt(following ? at : at - 1);
}

void EditRecord::State::replace(int from, int to, const StyledText &with) {
    const int added = int(with.text.size());
    const CharStyle style = insertionStyle();
    const int further = model.replace(from, to, with, style) - (from + added);
    layout.changed(from, to - from + further, added + further);
    dropCaret = std::min(dropCaret, model.length());
    select(from + added, {from + added});
    // What is typed next goes on in the same way.
    typing = added > 0 ? model.styleAt(from + added - 1) : style;
}

bool EditRecord::State::fits(int removed, size_t added) const {
    const int length = model.length(), newLength = length - removed + int(added);
    if (newLength <= EndOfText || newLength <= length) return true;
    report(EditError::TextTooLong);
    return false;
}

bool EditRecord::State::insert(const StyledText &text, bool drawIt) {
    if (!fits(end() - start(), text.text.size())) return false;
    const bool good = startsGrow(text.styles) && startsGrow(text.paras);
    change(drawIt, [&] { replace(start(), end(), good ? text : StyledText{text.text, {}, {}}); });
    if (!good) report(EditError::BadRuns);
    return good;
}

bool EditRecord::QTEInsert(const StyledText &text, bool draw) {
    return d->insert(text, draw);
}

bool EditRecord::QTEInsert(std::string_view text, bool draw) {
    return d->insert({Text(text), {}, {}}, draw);
}

void EditRecord::QTEDelete(bool draw) {
    if (QTEIsSelected()) d->insert({}, draw);
}

StyledText EditRecord::QTECopyData(int start, int end) const {
    start = d->clamped(start);
    return d->model.copy(start, std::max(start, d->clamped(end)));
}

// ---- Formats of characters

namespace {

// Faces that cannot stand together: what the new ones drive out.
uint16_t conflicting(uint16_t face) {
    using namespace Face;
    uint16_t out = 0;
    if (face & Condensed)
        out |= Extended;
    else if (face & Extended)
        out |= Condensed;
    if (face & Underline)
        out |= WordUnderline | DoubleUnderline;
    else if (face & WordUnderline)
        out |= DoubleUnderline | Underline;
    else if (face & DoubleUnderline)
        out |= WordUnderline | Underline;
    if (face & Superscript)
        out |= Subscript;
    else if (face & Subscript)
        out |= Superscript;
    if (face & Face::TitleCase) out |= uint16_t(Face::TitleCase & ~face);
    return out;
}

// Plain is nothing that could be taken away, and the letter cases are one choice.
bool hasFace(const CharStyle &style, uint16_t face) {
    const int parts = face & Face::TitleCase ? face | Face::TitleCase : face;
    return face != Face::Plain && (style.text.face & parts) == face;
}

void applyStyle(int mask, const CharStyle &from, bool removeFace, CharStyle &to) {
    const uint16_t face = from.text.face;
    if (mask & StyleFont) to.text.font = from.text.font;
    if (mask & StyleSize) to.text.size = from.text.size;
    if (mask & StyleAddSize) to.text.size = int16_t(std::clamp(to.text.size + from.text.size, 1, 32767));
    if (mask & StyleColour) to.colour = from.colour;
    if (mask & StyleFace) {
        if (removeFace)
            to.text.face &= uint16_t(~face);
        else
            to.text.face = face == Face::Plain ? face : uint16_t((to.text.face & ~conflicting(face)) | face);
    }
    measure(to);
}

} // namespace

void EditRecord::QTESetStyle(int mask, const CharStyle &style, bool draw) {
    const int start = d->start(), end = d->end();
    const uint16_t face = style.text.face;
    bool removeFace = mask & StyleToggle;
    if (start == end) {
        CharStyle typing = d->insertionStyle();
        applyStyle(mask, style, removeFace && hasFace(typing, face), typing);
        d->change(draw, [&] {
            if (d->model.length() == 0) {
                d->model.setEmptyStyle(typing);
                d->layout.reset();
            }
            d->typing = typing;
        });
    } else {
        const StyleRuns &runs = d->model.styles();
        for (size_t i = runIndex(runs, start); removeFace && i < runs.size() && runs[i].start < end; ++i)
            removeFace = hasFace(runs[i].style, face);
        d->change(draw, [&] {
            d->model.restyle(start, end, [&](CharStyle &to) { applyStyle(mask, style, removeFace, to); });
            d->layout.changed(start, end - start, end - start);
        });
    }
    if (callbacks.updateRuler) callbacks.updateRuler();
}

int EditRecord::QTEContinuousStyle(int mask, CharStyle &style) const {
    style = d->insertionStyle();
    mask &= StyleFont | StyleFace | StyleSize | StyleColour;
    const StyleRuns &runs = d->model.styles();
    for (size_t i = runIndex(runs, d->start()); mask && i < runs.size() && runs[i].start < d->end(); ++i) {
        if (d->start() == d->end()) break;
        const CharStyle &other = runs[i].style;
        if (other.text.font != style.text.font) mask &= ~StyleFont;
        if (other.text.face != style.text.face) mask &= ~StyleFace;
        if (other.text.size != style.text.size) mask &= ~StyleSize;
        if (!(other.colour == style.colour)) mask &= ~StyleColour;
    }
    return mask;
}

// ---- Formats of paragraphs

void EditRecord::QTESetParaStyle(int mask, const ParaStyle &style, bool draw) {
    d->change(draw, [&] {
        const auto [from, to] = d->model.restyleParagraphs(d->start(), d->end(), [&](ParaStyle &to) {
            if (mask & ParaAlignment) to.alignment = style.alignment;
            for (int i = 0; i < 3; ++i) {
                const SpacingInfo spacing = QTEGetSpacingInfo(i, style);
                if (mask & 2 << i) QTESetSpacingInfo(spacing.value, i, spacing.unit, to);
            }
            if (mask & ParaLeftIndent) to.leftIndent = style.leftIndent;
            if (mask & ParaRightIndent) to.rightIndent = style.rightIndent;
            if (mask & ParaFirstLine) to.firstLine = style.firstLine;
            if (mask & ParaTabs) to.tabs = style.tabs;
        });
        d->layout.changed(from, to - from, to - from);
    });
    if (callbacks.updateRuler) callbacks.updateRuler();
}

int EditRecord::QTEContinuousParaStyle(int mask, ParaStyle &style) const {
    const ParaRuns &runs = d->model.paras();
    const int start = d->start(), end = d->end();
    style = d->model.paraAt(start);
    mask &= ParaAll;
    for (size_t i = runIndex(runs, start) + 1; i < runs.size(); ++i) {
        // A paragraph that begins where the selection ends is not selected, but for the text's last one.
        if (runs[i].start > end || (runs[i].start == end && (end < d->model.length() || start == end))) break;
        mask = QTEEqualParaStyle(runs[i].style, style, mask);
    }
    return mask;
}

int EditRecord::QTEGetJust() const {
    ParaStyle style;
    return QTEContinuousParaStyle(ParaAlignment, style) ? int(style.alignment) : int(JustMixed);
}

int EditRecord::QTEGetSpacing() const {
    ParaStyle style;
    if (!QTEContinuousParaStyle(2 << LineSpacing, style)) return SpacingMixed;
    const auto [value, unit] = QTEGetSpacingInfo(LineSpacing, style);
    if (unit != UnitLines) return SpacingOther;
    return value == toFixed(1) || value == 0 ? SpacingSingle
           : value == toFixed(2)             ? SpacingDouble
                                             : SpacingOther;
}

void EditRecord::QTESetVertJust(int justification, bool draw) {
    d->change(draw, [&] { d->verticalJustification = justification; });
}

int EditRecord::QTEGetVertJust() const {
    return d->verticalJustification;
}

} // namespace toolbox
