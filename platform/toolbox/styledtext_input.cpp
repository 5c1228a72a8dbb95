// Keys, mouse, dragging and links of an edit record.
#include "platform/toolbox/events.h"
#include "platform/toolbox/styledtext_state.h"

#include <QGuiApplication>
#include <QStyleHints>

namespace toolbox {

namespace {

constexpr uint8_t Backspace = 8, Clear = 0x1B, Left = 0x1C, Right = 0x1D, Up = 0x1E, Down = 0x1F,
                  Delete = 0x7F;

bool smartQuotes = false;

char typographic(char quote, std::string_view before) {
    const char last = before.empty() ? '\r' : before.back();
    const bool opens = std::string_view(" \t\r([{\xCA\xD2\xD4").find(last) != std::string_view::npos;
    // "dell'" leads to the next word, unless it ends a quotation.
    const bool elides = last == RightApostrophe && before.find(LeftApostrophe) == before.npos;
    if (quote == '"') return opens || elides ? LeftQuote : RightQuote;
    return opens ? LeftApostrophe : RightApostrophe;
}

int wordBefore(const Text &text, int position) {
    int at = position;
    const auto before = [&] { return std::string_view(text).substr(0, size_t(at)); };
    while (at > 0 && VIUFindWordEx(before(), size_t(at) - 1).first == size_t(at))
        --at;
    return at == 0 ? 0 : int(VIUFindWordEx(text, size_t(at) - 1).first);
}

int wordAfter(const Text &text, int position) {
    const auto [start, end] = VIUFindWordEx(text, size_t(position));
    return int(start > size_t(position) ? start : VIUFindWordEx(text, end).first);
}

// As near as a click that trembles stays to its place.
bool isNear(Point16 a, Point16 b) {
    constexpr int Most = 4;
    return std::abs(a.h - b.h) <= Most && std::abs(a.v - b.v) <= Most;
}

} // namespace

void EditRecord::QTESmartQuotes(bool on) {
    smartQuotes = on;
}

// ---- Keys

// Where an arrow leads.
Place EditRecord::State::destination(uint8_t arrow, int modifiers) {
    const Text &text = model.text();
    const int length = model.length(), line = lineOf({caret, caretAtLineEnd});
    const bool back = arrow == Left || arrow == Up, vertical = arrow == Up || arrow == Down;
    if (modifiers & CommandKey) {
        if (vertical) return {back ? 0 : length};
        return back ? Place{layout.lines()[size_t(line)].start} : placeInLine(line, 1e9);
    }
    if (modifiers & OptionKey) {
        if (vertical)
            return {back ? model.paragraphStart(std::max(0, caret - 1)) : model.paragraphEnd(caret)};
        return {back ? wordBefore(text, caret) : wordAfter(text, caret)};
    }
    if (!vertical) return {std::clamp(caret + (back ? -1 : 1), 0, length)};

    const double x = column >= 0 ? column : caretRect().x() - frame.left;
    const int next = line + (back ? -1 : 1);
    column = x;
    if (next < 0) return {0};
    return next < int(layout.lines().size()) ? placeInLine(next, x) : Place{length};
}

void EditRecord::State::arrow(uint8_t arrow, int modifiers) {
    const bool extend = modifiers & ShiftKey, vertical = arrow == Up || arrow == Down;
    // A plain arrow first leaves the selection, at the side it points to.
    const bool leaves = !extend && !vertical && !(modifiers & (CommandKey | OptionKey)) && start() != end();
    const Place to = leaves ? Place{arrow == Left ? start() : end()} : destination(arrow, modifiers);
    const double kept = vertical && !(modifiers & (CommandKey | OptionKey)) ? column : -1;
    change(true, [&] { select(extend ? anchor : to.position, to); });
    column = kept;
}

void EditRecord::State::erase(uint8_t key) {
    if (start() == end() && key != Clear) {
        const int from = key == Backspace ? caret - 1 : caret;
        if (from < 0 || from >= model.length()) return;
        change(true, [&] { replace(from, from + 1, {}); });
    } else if (start() != end()) {
        insert({}, true);
    }
}

void EditRecord::QTEKey(uint8_t character, int modifiers) {
    State &s = *d;
    s.calculate();
    s.caretShown = true;
    s.blink.restart();
    if (character >= Left && character <= Down) {
        s.arrow(character, modifiers);
    } else {
        if (character == Backspace || character == Delete || character == Clear)
            s.erase(character);
        else if (character >= ' ' || character == '\t' || character == '\r') {
            char typed = char(character);
            if (smartQuotes && (typed == '"' || typed == '\''))
                typed = typographic(typed, std::string_view(s.model.text()).substr(0, size_t(s.start())));
            s.insert({Text(1, typed), {}, {}}, true);
        }
    }
    s.calculate();
    s.reveal(false);
    if (callbacks.updateRuler) callbacks.updateRuler();
}

// ---- Mouse

// What a number of clicks takes at once.
std::pair<int, int> EditRecord::State::unitAt(int position) const {
    const Text &text = model.text();
    if (clicks >= 3) return {model.paragraphStart(position), model.paragraphEnd(position)};
    if (clicks < 2 || position >= model.length()) return {position, position};
    const auto [start, end] = VIUFindWordEx(text, size_t(position));
    if (start <= size_t(position) && position < int(end)) return {int(start), int(end)};
    return {position, position + 1};
}

void EditRecord::State::countClick(Point16 point, bool isSecond) {
    const QStyleHints *hints = QGuiApplication::styleHints();
    const bool again = lastClick.isValid() && lastClick.elapsed() <= hints->mouseDoubleClickInterval() &&
                       (isSecond || isNear(point, clickPoint));
    clicks = again ? clicks % 3 + 1 : 1;
    clickPoint = point;
    lastClick.restart();
}

void EditRecord::QTEClick(Point16 point, bool extend, bool isSecond) {
    State &s = *d;
    s.calculate();
    if (s.info.scrolling && point.h >= s.view.right) return s.control(State::TrackClick, point);
    s.countClick(point, isSecond);
    s.caretShown = true;
    s.blink.restart();
    const Place clicked = s.placeAt(s.uprightPoint(point));
    const std::pair<int, int> fixed = extend ? std::pair(s.anchor, s.anchor) : s.unitAt(clicked.position);
    const auto selectTo = [&](Place place) {
        const auto [from, to] = s.unitAt(place.position);
        const bool back = from < fixed.first;
        s.change(true, [&, from = from, to = to] {
            const int caret = back ? from : std::max(to, fixed.second);
            s.select(back ? fixed.second : fixed.first, {caret, place.lineEnd && caret == place.position});
        });
    };
    selectTo(clicked);
    // Meanwhile the record may be ended, or get another text.
    const std::weak_ptr<char> here = s.loaded;
    const auto [stillDown, click] = std::pair(callbacks.stillDown, callbacks.click);
    bool followed = false; // else the button was let go before, perhaps far away at a question
    while (stillDown && stillDown(point) && !here.expired()) {
        followed = !click || click();
        if (here.expired()) return;
        if (!followed) break;
        selectTo(s.placeAt(s.uprightPoint(point)));
    }
    if (here.expired()) return;
    // The last move may have come together with the release.
    if (followed && !isNear(point, s.clickPoint)) selectTo(s.placeAt(s.uprightPoint(point)));
    if (callbacks.updateRuler) callbacks.updateRuler();
}

// ---- Caret

void EditRecord::QTEIdle() {
    const int period = QGuiApplication::styleHints()->cursorFlashTime() / 2;
    if (!d->active || d->anchor != d->caret || period <= 0) return;
    if (d->blink.isValid() && d->blink.elapsed() < period) return;
    d->blink.restart();
    d->caretShown = !d->caretShown;
    d->calculate();
    d->paint(d->caretRect());
}

void EditRecord::QTEActivate() {
    d->caretShown = true;
    d->blink.restart();
    d->change(true, [&] { d->active = true; });
    if (d->draw) d->control(State::DrawBar);
}

void EditRecord::QTEDeactivate() {
    d->change(true, [&] { d->active = false; });
}

bool EditRecord::isActive() const {
    return d->active;
}

// ---- Drag and drop

void EditRecord::QTEDragEnter() {
    QTEDoHideDragCaret();
}

void EditRecord::QTEDragWithin(Point16 point) {
    d->calculate();
    const int at = d->placeAt(d->uprightPoint(point)).position;
    if (at == d->dropCaret) return;
    QTEDoHideDragCaret();
    d->dropCaret = at;
    d->paint(d->caretRect({at}));
}

void EditRecord::QTEDragLeave() {
    QTEDoHideDragCaret();
}

void EditRecord::QTEDoHideDragCaret() {
    if (d->dropCaret < 0) return;
    d->calculate();
    d->paint(d->caretRect({std::exchange(d->dropCaret, -1)}));
}

bool EditRecord::QTEDrop(const StyledText &text, bool move, bool draw) {
    State &s = *d;
    int at = s.dropCaret < 0 ? s.caret : std::min(s.dropCaret, s.model.length());
    QTEDoHideDragCaret();
    const int start = s.start(), end = s.end();
    if (move && start < end) {
        if (at >= start && at <= end) return true; // onto itself
        if (!s.fits(end - start, text.text.size())) return false;
        s.insert({}, draw);
        if (at > end) at -= end - start;
    }
    s.change(draw, [&] { s.select(at, {at}); });
    const bool inserted = s.insert(text, draw);
    if (s.caret != at) s.change(draw, [&] { s.select(at, {s.caret}); });
    return inserted;
}

// ---- Links

Text EditRecord::QTEGetURLText() const {
    const Text &text = d->model.text();
    constexpr std::string_view outside("\t\r \"<>\xCA\xC7\xC8\xD2\xD3");
    const size_t before = d->start() == 0 ? Text::npos : text.find_last_of(outside, size_t(d->start()) - 1);
    const size_t start = before == Text::npos ? 0 : before + 1;
    const size_t end = std::min(text.find_first_of(outside, start), text.size());
    if (end < size_t(d->end())) return {};
    Text address = text.substr(start, end - start);
    address.erase(0, address.find_first_not_of("([{'"));
    address.erase(address.find_last_not_of(".,;:!?)]}'") + 1);

    const Text lower = VIUChangeCase(address, LowerCase);
    for (const std::string_view beginning :
         {"http://", "https://", "ftp://", "file://", "mailto:", "www.", "ftp."})
        if (lower.starts_with(beginning) && lower.size() > beginning.size()) return address;
    return {};
}

} // namespace toolbox
