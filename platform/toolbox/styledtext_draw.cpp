// Geometry, painting and scrolling of an edit record.
#include "platform/toolbox/styledtext_state.h"

#include <cmath>

namespace toolbox {

namespace {

int16_t toInt16(int value) {
    return int16_t(std::clamp(value, -32768, 32767));
}

constexpr uint16_t Lines = Face::Underline | Face::DoubleUnderline | Face::StrikeThrough;

} // namespace

// ---- Turning

void EditRecord::State::setFrameSize(int width, int height) {
    if (quarter()) std::swap(width, height);
    frame.right = toInt16(frame.left + width);
    frame.bottom = toInt16(frame.top + height);
    view = frame;
}

QRect EditRecord::State::turnRect(const QRect &r) const {
    const int left = r.x() - frame.left, top = r.y() - frame.top, w = r.width(), h = r.height();
    switch (rotation) {
    case 900:
        return {frame.right - top - h, frame.top + left, h, w};
    case 1800:
        return {frame.right - left - w, frame.bottom - top - h, w, h};
    case 2700:
        return {frame.left + top, frame.bottom - left - w, h, w};
    default:
        return r;
    }
}

QRect EditRecord::State::uprightRect(const QRect &page) const {
    const int w = page.width(), h = page.height();
    const int fromRight = frame.right - page.x() - w, fromBottom = frame.bottom - page.y() - h;
    switch (rotation) {
    case 900:
        return {frame.left + page.y() - frame.top, frame.top + fromRight, h, w};
    case 1800:
        return {frame.left + fromRight, frame.top + fromBottom, w, h};
    case 2700:
        return {frame.left + fromBottom, frame.top + page.x() - frame.left, h, w};
    default:
        return page;
    }
}

Point16 EditRecord::State::uprightPoint(Point16 page) const {
    const QRect dot = uprightRect({page.h, page.v, 1, 1});
    return {toInt16(dot.x()), toInt16(dot.y())};
}

// ---- Where things are

std::pair<int, int> EditRecord::State::calculate() {
    layout.setWidth(frameWidth(), wrap);
    const std::pair<int, int> changed = layout.update();
    follow();
    scrolled = std::clamp(scrolled, 0, furthestScroll());
    return changed;
}

void EditRecord::State::follow() {
    if (expand == Expand::Right) {
        if (!quarter()) {
            const int alignment = model.paraAt(0).alignment, room = home.width() - layout.naturalWidth();
            const int below = std::max(0, home.height() - layout.height());
            frame.left = toInt16(home.left + (alignment == JustRight    ? room
                                              : alignment == JustCentre ? room / 2
                                                                        : 0));
            frame.top = toInt16(home.top + (verticalJustification == 1   ? below / 2
                                            : verticalJustification == 2 ? below
                                                                         : 0));
        }
        setFrameSize(layout.naturalWidth(), layout.height());
        layout.setWidth(frameWidth(), wrap);
    } else if (expand == Expand::Down) {
        const int height = std::max(firstHeight, layout.height());
        // Once for each height: the callback may ask the user, and let the window draw meanwhile.
        const int before = std::exchange(followed, height);
        if (before == height || (before >= 0 && height == frameHeight())) return;
        int bottom = frame.top + height;
        const bool asks = before < 0 || height > frameHeight();
        const bool settled = asks && record.callbacks.bottomLimit && record.callbacks.bottomLimit(bottom);
        if (!settled) bottom = std::min(bottom, std::max(bottomLimit, frame.top + firstHeight));
        setFrameSize(frameWidth(), std::max(1, bottom - frame.top));
    }
}

int EditRecord::State::textTop() const {
    const int room = std::max(0, frameHeight() - layout.height());
    const int down = verticalJustification == 1 ? room / 2 : verticalJustification == 2 ? room : 0;
    return frame.top + down - scrolled;
}

QRect EditRecord::State::band(int firstLine, int lastLine) const {
    const Line &first = layout.lines()[size_t(firstLine)], &last = layout.lines()[size_t(lastLine)];
    return {frame.left, textTop() + first.top, frameWidth(), last.top + last.height - first.top};
}

int EditRecord::State::lineOf(Place place) const {
    const int line = layout.lineAt(place.position);
    const Line &found = layout.lines()[size_t(line)];
    return line - (place.lineEnd && found.start == place.position && !found.startsParagraph);
}

QRect EditRecord::State::caretRect(Place place) const {
    const int line = lineOf(place);
    const QRect area = band(line, line);
    const double x = layout.positions(line)[size_t(place.position - layout.lines()[size_t(line)].start)];
    const int left = frame.left + std::clamp(int(std::lround(x)), 0, std::max(0, frameWidth() - 1));
    return {left, area.y(), 1, area.height()};
}

Place EditRecord::State::placeInLine(int line, double x) const {
    const std::vector<double> at = layout.positions(line);
    const int start = layout.lines()[size_t(line)].start, end = layout.lineEnd(line);
    // Behind the return or blank at which a line ends, the next one begins.
    const bool last = size_t(line) + 1 == layout.lines().size();
    const bool ends =
        !last && (model.text()[size_t(end) - 1] == '\r' || model.text()[size_t(end) - 1] == ' ');
    int best = 0;
    for (int i = 1; i <= end - start - ends; ++i)
        if (x >= (at[size_t(i) - 1] + at[size_t(i)]) / 2) best = i;
    return {start + best, !last && start + best == end};
}

Place EditRecord::State::placeAt(Point16 upright) const {
    const int y = upright.v - textTop();
    // Just beside the text counts as its nearest line; far above or below lies all of the text.
    if (y < -layout.lines().front().height) return {0};
    if (y >= layout.height() + layout.lines().back().height) return {model.length()};
    return placeInLine(layout.lineAtHeight(y), upright.h - frame.left);
}

QRegion EditRecord::State::selectionRegion(const QRect &seen) const {
    QRegion region;
    if (start() == end()) return region;
    const int top = textTop();
    for (int line = std::max(layout.lineAt(start()), layout.lineAtHeight(seen.top() - top));
         line <= layout.lineAt(end()); ++line) {
        QRect area = band(line, line);
        if (area.top() > seen.bottom()) break;
        const std::vector<double> x = layout.positions(line);
        const int first = layout.lines()[size_t(line)].start;
        const double left = x[size_t(std::max(0, start() - first))];
        const double right = end() < layout.lineEnd(line) || line == layout.lineAt(end())
                                 ? x[size_t(end() - first)]
                                 : frameWidth();
        area.setLeft(frame.left + int(std::lround(left)));
        area.setWidth(int(std::lround(right)) - int(std::lround(left)));
        region += area & seen;
    }
    return region;
}

// ---- Painting

namespace {

// Fills the way to `to` with a character, at its end first, so that dots of several lines stand in columns.
void drawGap(Canvas &canvas, double from, double to, int baseline, char character) {
    const QString text = toQString({&character, 1});
    const double width = fontTable(canvas.textStyle()).widths[uint8_t(character)];
    if (width <= 0) return;
    for (double x = std::floor(to / width - 1) * width; x >= from; x -= width) {
        canvas.moveTo(int(std::lround(x)), baseline);
        canvas.drawString(text);
    }
}

// An underline goes on below a gap.
void drawLineBelowGap(Canvas &canvas, double from, double to, int baseline) {
    const double width = fontTable(canvas.textStyle()).widths[' '];
    if (!(canvas.textStyle().face & Lines) || width <= 0) return;
    for (double x = from; x < to; x += width) {
        canvas.moveTo(int(std::lround(std::max(from, std::min(x, to - width)))), baseline);
        canvas.drawString(u" ");
    }
}

} // namespace

void EditRecord::State::drawLine(Canvas &canvas, int index, int top, int right) const {
    const Line &line = layout.lines()[size_t(index)];
    const Text &text = model.text();
    const std::vector<double> x = layout.positions(index);
    ParaStyle zoomed;
    const ParaStyle &para = layout.paragraph(model.paraAt(line.start), zoomed);
    const int baseline = top + line.top + line.ascent;
    int end = layout.lineEnd(index);
    if (end > line.start && text[size_t(end) - 1] == '\r') --end;
    const auto at = [&](int i) { return frame.left + x[size_t(i - line.start)]; };

    for (int i = line.start; i < end;) {
        const size_t run = runIndex(model.styles(), i);
        const CharStyle &style = model.styles()[run].style;
        const TextStyle shape = layout.shape(style.text, size_t(i));
        // Beyond what is seen, a long line may leave the canvas's coordinates.
        const double far = right + 2.0 * std::max<int>(1, shape.size);
        if (at(i) > far) break;
        const int runEnd =
            run + 1 < model.styles().size() ? std::min(end, model.styles()[run + 1].start) : end;
        canvas.textStyle(shape);
        canvas.foreColor(toColour(style.colour));
        if (text[size_t(i)] == '\t') {
            const auto stop = std::find_if(para.tabs.begin(), para.tabs.end(), [&](const Tab &tab) {
                return fromFixed(tab.position) > x[size_t(i - line.start)] + 0.01;
            });
            if (stop != para.tabs.end() && stop->fill > ' ')
                drawGap(canvas, at(i), std::min(at(i + 1), far), baseline, char(stop->fill));
            else
                drawLineBelowGap(canvas, at(i), std::min(at(i + 1), far), baseline);
            ++i;
            continue;
        }
        // As far as the characters stand close together in one style. Full lines part at their blanks.
        int next = i;
        const double width = fontTable(shape).widths[' '];
        bool gap = false;
        while (next < runEnd && text[size_t(next)] != '\t' && !gap &&
               layout.shape(style.text, size_t(next)) == shape) {
            gap = text[size_t(next)] == ' ' && at(next + 1) - at(next) > width + 0.01;
            ++next;
        }
        Text piece = text.substr(size_t(i), size_t(next - i));
        std::erase_if(piece, [](char c) { return uint8_t(c) < 32 || c == 127; });
        canvas.moveTo(int(std::lround(at(i))), baseline);
        canvas.drawString(toQString(piece));
        if (gap) drawLineBelowGap(canvas, at(next - 1), at(next), baseline);
        i = next;
    }
}

void EditRecord::State::drawText(Canvas &canvas) const {
    const QRect seen = canvas.clip().boundingRect();
    if (seen.isEmpty() || model.length() == 0) return;
    const int top = textTop();
    canvas.textMode(Mode::Or);
    // Letters may lean or hang out of their line.
    int line = std::max(0, layout.lineAtHeight(seen.top() - top) - 1);
    for (; line < int(layout.lines().size()) && top + layout.lines()[size_t(line)].top <= seen.bottom();
         ++line)
        drawLine(canvas, line, top, seen.right());
}

QRect EditRecord::State::visible() const {
    return uprightRect(toQRect(view) & port->clip().boundingRect());
}

// What the selection looks like; empty while it does not show.
QRegion EditRecord::State::marks() const {
    if (!active) return {};
    return start() == end() ? QRegion(caretRect()) : selectionRegion(visible());
}

void EditRecord::State::change(bool drawIt, const std::function<void()> &work) {
    stale |= !drawIt || !draw || !calcAlways;
    if (!calcAlways) return work();
    calculate();
    const bool shows = drawIt && draw && port;
    const QRegion marksBefore = shows ? marks() : QRegion();
    const int topBefore = textTop(), heightBefore = layout.height();
    const std::pair<int, int> scrollBefore(furthestScroll(), scrolled);
    const Rect16 viewBefore = view;
    work();
    const auto [first, last] = calculate();
    if (!shows) return;
    if (scrollBefore != std::pair(furthestScroll(), scrolled)) control(ShowValues);

    if (stale || textTop() != topBefore || !(view == viewBefore)) {
        // What the text has left is the window's to draw.
        const QRegion left = QRegion(toQRect(shown)) - toQRect(record.QTEGetBounds());
        if (!left.isEmpty()) port->invalRgn(left);
        return paint(uprightRect(toQRect(record.QTEGetBounds())));
    }
    QRegion changed = marksBefore ^ marks();
    if (first < last) {
        QRect lines = band(first, last - 1);
        if (layout.height() != heightBefore) lines.setBottom(std::max(lines.bottom(), visible().bottom()));
        changed += lines;
    }
    if (!changed.isEmpty()) paint(changed.boundingRect());
}

void EditRecord::State::paint(const QRect &upright) {
    if (!port || !draw) return;
    const QRect area = turnRect(upright);
    QRect bounds = toQRect(record.QTEGetBounds());
    if (info.scrolling) bounds.setRight(view.right - 1); // the scroll bar draws itself
    if (area.contains(bounds)) {
        shown = toRect16(bounds);
        stale = false;
    }
    const Saver saver(*port);
    port->addClip(bounds & area);
    if (port->clip().isEmpty()) return;
    port->foreColor(info.colour);
    port->backColor(White);
    port->fillRect(toRect16(bounds), info.pattern);

    port->addClip(toQRect(view));
    port->turn(rotation, frame);
    drawText(*port);
    if (active) port->invertRgn(selectionRegion(port->clip().boundingRect()));
    if (active && caretShown && start() == end()) port->invertRgn(caretRect());
    if (dropCaret >= 0) port->invertRgn(caretRect({dropCaret}));
}

void EditRecord::State::control(ControlOperation operation, Point16 point) const {
    if (info.scrolling && record.callbacks.control)
        record.callbacks.control(operation, furthestScroll(), scrolled, point, active);
}

// ---- The calls of callers

void EditRecord::QTEUpdate() {
    d->calculate();
    const bool draw = std::exchange(d->draw, true);
    d->paint(d->uprightRect(toQRect(QTEGetBounds())));
    d->draw = draw;
    d->control(State::DrawBar);
}

void EditRecord::QTEDraw(const Rect16 &rect, bool clipToView, Canvas &canvas) const {
    d->calculate();
    const Saver saver(canvas);
    canvas.addClip(toQRect(rect));
    if (clipToView) canvas.addClip(toQRect(d->view));
    canvas.turn(d->rotation, d->frame);
    d->drawText(canvas);
}

void EditRecord::QTEDrawLines(int from, int to, Canvas &canvas) const {
    d->calculate();
    const Saver saver(canvas);
    canvas.turn(d->rotation, d->frame);
    canvas.textMode(Mode::Or);
    const int right = canvas.clip().boundingRect().right(), count = int(d->layout.lines().size());
    for (int line = std::max(0, from); line < std::min(to, count); ++line)
        d->drawLine(canvas, line, d->textTop(), right);
}

void EditRecord::State::scrollTo(int value) {
    scrolled = std::clamp(value, 0, furthestScroll());
}

void EditRecord::QTEPinScroll(int amount) {
    d->change(true, [&] { d->scrollTo(d->scrolled - amount); });
}

void EditRecord::QTEOffsetView(int h, int v) {
    for (Rect16 *rect : {&d->frame, &d->home, &d->view, &d->shown})
        *rect = offsetRect(*rect, h, v);
}

void EditRecord::State::reveal(bool wholeLine) {
    const int line = lineOf({caret, caretAtLineEnd});
    const int top = layout.lines()[size_t(line)].top, bottom = top + layout.lines()[size_t(line)].height;
    if (top < scrolled)
        change(true, [&] { scrollTo(top); });
    else if (bottom > scrolled + frameHeight())
        change(true, [&] { scrollTo(bottom - frameHeight()); });
    if (!record.callbacks.scroll) return;
    const QRect area = (wholeLine ? band(line, line) : caretRect()) & uprightRect(toQRect(view));
    record.callbacks.scroll(toRect16(turnRect(area)));
}

void EditRecord::QTESelView(bool fits) {
    d->calculate();
    d->reveal(fits);
}

Rect16 EditRecord::QTEGetViewRect() const {
    return d->view;
}

void EditRecord::QTESetViewRect(const Rect16 &view) {
    d->view = view;
}

Rect16 EditRecord::QTEGetBounds() const {
    return QTEAdjustForMargin(d->view);
}

Rect16 EditRecord::QTEAdjustForMargin(const Rect16 &r) const {
    const auto [topLeft, bottomRight] = std::pair(d->info.topLeft, d->info.bottomRight);
    return {toInt16(r.left - topLeft.h), toInt16(r.top - topLeft.v), toInt16(r.right + bottomRight.h),
            toInt16(r.bottom + bottomRight.v)};
}

std::pair<TextArea, Rect16> EditRecord::QTEGetDVRects() const {
    d->calculate();
    const int top = d->textTop();
    return {{d->frame.left, top, d->frame.left + d->frameWidth(), top + d->layout.height()}, d->view};
}

void EditRecord::QTERecalBounds(bool noWrap, bool shrink) {
    const int width = d->frameWidth(), height = d->frameHeight();
    d->wrap = !noWrap;
    d->layout.setWidth(width, d->wrap);
    d->layout.update();
    int newWidth = noWrap ? d->layout.naturalWidth() : width, newHeight = d->layout.height();
    if (!shrink) {
        newWidth = std::max(newWidth, width);
        newHeight = std::max(newHeight, height);
    }
    // The text stays where it is aligned to.
    const int alignment = d->model.paraAt(0).alignment;
    const int left = alignment == JustRight    ? width - newWidth
                     : alignment == JustCentre ? (width - newWidth) / 2
                                               : 0;
    if (!d->quarter()) d->frame.left = toInt16(d->frame.left + left);
    d->setFrameSize(newWidth, newHeight);
    d->firstHeight = newHeight;
    d->followed = -1;
    d->scrolled = 0;
    d->layout.setWidth(newWidth, d->wrap);
    d->layout.update();
}

int EditRecord::QTENumLines() const {
    d->calculate();
    return int(d->layout.lines().size());
}

int EditRecord::QTEGetBaseline(int line) const {
    d->calculate();
    const Line &found = d->layout.lines().at(size_t(line));
    return d->textTop() + found.top + found.ascent;
}

std::pair<int, int> EditRecord::QTEGetLineBand(int line) const {
    d->calculate();
    const Line &found = d->layout.lines().at(size_t(line));
    return {d->textTop() + found.top, d->textTop() + found.top + found.height};
}

int EditRecord::QTEGetWidth(int end, int start) const {
    d->calculate();
    double width = 0;
    const int last = d->layout.lineAt(d->clamped(end));
    for (int line = d->layout.lineAt(d->clamped(start)); line <= last; ++line)
        width = std::max(width, d->layout.lines()[size_t(line)].width);
    return int(std::ceil(width - 0.01));
}

int EditRecord::QTEGetHeight(int end, int start) const {
    d->calculate();
    return d->band(d->layout.lineAt(d->clamped(start)), d->layout.lineAt(d->clamped(end))).height();
}

} // namespace toolbox
