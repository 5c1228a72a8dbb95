#include "runtime/design/layoutmode.h"

#include "runtime/design/namesource.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/design/toolbar.h"

#include <QPainter>
#include <QPointer>
#include <cmath>
#include <map>

namespace design {
namespace {

constexpr int Handle = 6, PartTexts = 8301;
constexpr int Near = 3; // units between the pointer and a line that is meant
const QColor Mark(0x2A, 0x7A, 0xD8), Boundary(0x90, 0x90, 0x90), Guide(0x30, 0xA0, 0x60);

enum ViewFlag : uint32_t { SnapsToGrid = 0x2, ShowsGuides = 0x8 }; // of the stored window state

class DrawContent : public ContentHandler {
public:
    explicit DrawContent(DocumentWindow &window) : ContentHandler(window), m_editor(editorOf(window.document())) {
        m_editor.open(window.layout());
        m_editor.redraw = [this] {
            if (m_tools) followTool(m_tools, m_editor);
            m_window.refresh();
        };
    }
    ~DrawContent() override {
        endText();
        m_editor.redraw = nullptr;
    }

    Extent extent() override {
        Extent extent;
        constexpr int Edge = 60;
        const int right = std::max(layout().width(), 540);
        extent.width = units(right) + Edge;
        extent.height = units(layout().height()) + Edge;
        extent.area = m_window.window().port().bounds();
        return extent;
    }

    QWidget *tools() override {
        QWidget *bar = makeToolBar(m_window.document(), [this] {
            endText();
            m_window.refresh();
        });
        m_tools = bar;
        return bar;
    }

    void changed() override { m_editor.open(m_window.layout()); }
    void idle() override {
        if (m_text) return m_text->QTEIdle();
        // A layout that the file did not have is one of its own now.
        if (m_window.layout().key.empty() && !layout().key.empty()) m_window.goToLayout(Bytes(layout().key));
    }

    void draw(Canvas &canvas) override;
    void press(const MousePress &press) override;
    bool key(const KeyPress &key) override;

    void endText();
    void orderTabs(); // by clicks, until the return key
    EditRecord *text() { return m_text.get(); }

private:
    const Layout &layout() const { return m_editor.layout(); }
    DrawSettings settings() const { return drawing(); }
    Place points(Point16 at) const { return toPoints(at, settings()); }
    WindowStateRecord view() const { return windowState(m_window.document()); }
    Point16 snapped(Point16 at) const { // in points
        const Place place = points(at);
        const Point16 point{int16_t(std::clamp(place.h, 0, WidestLayout)), int16_t(std::clamp(place.v, 0, layout().height()))};
        const WindowStateRecord state = view();
        return state.flags & SnapsToGrid && !(currentModifiers() & OptionKey) ? snap(point, state.gridSpacing) : point;
    }
    void useArrow() {
        if (!m_editor.keepsTool) m_editor.tool = Tool::Arrow;
        if (m_tools) followTool(m_tools, m_editor);
    }

    // What is under the pointer: the frontmost block that is hit for sure, else the frontmost one nearby.
    std::optional<Block> blockAt(Point16 at) const;
    bool isHit(const LaidObject &object, Point16 at, bool exactly) const;
    int handleAt(Point16 at) const; // of the selection, 1 to 4 from the top left row by row; 0 none
    int boundaryAt(Point16 at) const;
    int labelAt(Point16 at) const;
    Rect16 labelOf(int part) const;

    void drawParts(QPainter &painter);
    void drawSelection(QPainter &painter);
    void drawTabs(QPainter &painter);
    bool tabKey(int key);

    // ---- Following the mouse
    template <class Follow> Rect16 track(Point16 from, Follow follow);
    void drawNew(const MousePress &press);
    void moveSelection(const MousePress &press);
    void resizeSelection(const MousePress &press, int handle);
    void selectWithin(const MousePress &press);
    void dragBoundary(const MousePress &press, int part);
    bool dragGuide(const MousePress &press); // false: none is there
    void click(const MousePress &press, const Block &block);
    void open(const Block &block, const MousePress &press);

    void editText(int id, const MousePress *press);
    std::vector<int> wholeOrder() const;

    Editor &m_editor;
    QPointer<QWidget> m_tools;
    std::optional<Rect16> m_outline; // being dragged, in points
    std::vector<Rect16> m_outlines;  // of all that moves
    std::unique_ptr<EditRecord> m_text;
    std::optional<std::vector<int>> m_tabs; // ids of fields in the order clicked so far
    int m_textId = 0;
};

// Each file's own.
std::map<int, std::weak_ptr<DrawContent>> &contents() {
    static std::map<int, std::weak_ptr<DrawContent>> all;
    return all;
}
std::shared_ptr<DrawContent> contentOf(DocumentWindow &window) {
    const auto found = contents().find(window.document().id());
    return found == contents().end() ? nullptr : found->second.lock();
}

// ---- Drawing

QRectF toF(const Rect16 &r) {
    return QRectF(r.left + .5, r.top + .5, r.width() - 1, r.height() - 1);
}

void DrawContent::draw(Canvas &canvas) {
    canvas.fillRect(canvas.bounds(), Patterns::White);
    DrawSettings settings = drawing();
    settings.outlines = true;
    if (m_text) settings.leaveOut = indexOf(layout(), m_textId);
    NameSource names(m_window.document());
    drawRecord(canvas, layout(), names, settings);
    {
        QPainter &painter = canvas.painter();
        painter.save();
        painter.setRenderHint(QPainter::Antialiasing);
        drawParts(painter);
        drawSelection(painter);
        if (m_tabs) drawTabs(painter);
        painter.restore();
    }
    if (m_text) m_text->QTEUpdate();
}

void DrawContent::drawParts(QPainter &painter) {
    const Rect16 area = m_window.window().port().bounds();
    for (int i = 0; i < int(layout().parts.size()); ++i) {
        const LayoutPart &part = layout().parts[size_t(i)];
        const int bottom = toUnits({0, 0, 1, int16_t(part.top + part.height)}, settings()).bottom;
        painter.setPen(QPen(i == m_editor.part() ? Mark : Boundary, 1, Qt::DashLine));
        painter.drawLine(QPointF(area.left, bottom - .5), QPointF(area.right, bottom - .5));
        const Rect16 label = labelOf(i);
        painter.setPen(i == m_editor.part() ? Mark : Boundary);
        painter.setBrush(i == m_editor.part() ? Mark : QColor(0xF4, 0xF4, 0xF4));
        painter.drawRect(toF(label));
        painter.setPen(i == m_editor.part() ? Qt::white : QColor(0x50, 0x50, 0x50));
        painter.drawText(toQRect(label), Qt::AlignCenter, toQString(GetIndString(PartTexts, part.kind + 1)));
    }
    const WindowStateRecord state = view();
    if (!(state.flags & ShowsGuides)) return;
    painter.setPen(QPen(Guide, 1, Qt::DotLine));
    const Rect16 guides = toUnits({state.guides.h, state.guides.v, state.guides.h, state.guides.v}, settings());
    painter.drawLine(QPointF(guides.left + .5, area.top), QPointF(guides.left + .5, area.bottom));
    painter.drawLine(QPointF(area.left, guides.top + .5), QPointF(area.right, guides.top + .5));
}

void DrawContent::drawSelection(QPainter &painter) {
    painter.setBrush(Qt::NoBrush);
    if (!m_text)
        for (const Block &block : selectedBlocks(layout(), m_editor.selection())) {
            const QRectF rect = toF(toUnits(layout().objects[size_t(block.last)].rect, settings()));
            const bool locked = isLocked(layout(), block);
            painter.setPen(QPen(locked ? Boundary : Mark, 1));
            painter.drawRect(rect);
            painter.setBrush(locked ? Boundary : QColor(Qt::white));
            for (const QPointF &corner : {rect.topLeft(), rect.topRight(), rect.bottomLeft(), rect.bottomRight()})
                painter.drawRect(QRectF(corner - QPointF(Handle / 2., Handle / 2.), QSizeF(Handle, Handle)));
            painter.setBrush(Qt::NoBrush);
        }
    painter.setPen(QPen(Mark, 1, Qt::DashLine));
    if (m_outline) painter.drawRect(toF(toUnits(*m_outline, settings())));
    for (const Rect16 &outline : m_outlines) painter.drawRect(toF(toUnits(outline, settings())));
}

Rect16 DrawContent::labelOf(int index) const {
    const LayoutPart &part = layout().parts[size_t(index)];
    const int bottom = toUnits({0, 0, 1, int16_t(part.top + part.height)}, settings()).bottom;
    constexpr int Height = 16, PerLetter = 7;
    const int width = 12 + PerLetter * int(GetIndString(PartTexts, part.kind + 1).size());
    const int right = m_window.window().port().bounds().right;
    return {int16_t(right - width - 2), int16_t(bottom - Height), int16_t(right - 2), int16_t(bottom)};
}

// Each field's number: bold those that were clicked already.
void DrawContent::drawTabs(QPainter &painter) {
    const std::vector<int> order = wholeOrder();
    for (size_t i = 0; i < order.size(); ++i) {
        const int index = indexOf(layout(), order[i]);
        if (index < 0) continue;
        const QRect rect = toQRect(toUnits(layout().objects[size_t(index)].rect, settings()));
        const QRect badge(rect.left(), rect.top(), 24, std::min(16, rect.height()));
        const bool isSet = i < m_tabs->size();
        painter.fillRect(badge, isSet ? Mark : QColor(0xE0, 0xE0, 0xE0));
        painter.setPen(isSet ? Qt::white : QColor(0x50, 0x50, 0x50));
        painter.drawText(badge, Qt::AlignCenter, QString::number(i + 1));
    }
}

// The clicked fields, then the others in the order that they have.
std::vector<int> DrawContent::wholeOrder() const {
    std::vector<int> order = *m_tabs;
    for (const TabPlace &place : layout().derived.tabOrder) {
        const int id = layout().objects[size_t(place.object)].id;
        if (std::ranges::count(order, id) == 0) order.push_back(id);
    }
    return order;
}

void DrawContent::orderTabs() {
    endText();
    m_editor.select({});
    m_tabs.emplace();
    m_window.refresh();
}

bool DrawContent::tabKey(int key) {
    if (key != Qt::Key_Return && key != Qt::Key_Enter && key != Qt::Key_Escape) return true;
    const std::vector<int> order = wholeOrder();
    const bool changes = key != Qt::Key_Escape && !m_tabs->empty();
    m_tabs.reset();
    if (changes)
        m_editor.change([&](Layout &layout, Selection &) {
            uint16_t next = 0;
            for (const int id : order) {
                const auto field = std::ranges::find(layout.objects, id, &LaidObject::id);
                std::vector<uint16_t> &numbers = field->data.tabOrder;
                numbers.assign(size_t(shownRepetitions(*field)), 0);
                for (uint16_t &number : numbers) number = ++next;
            }
        });
    m_window.refresh();
    return true;
}

// ---- Finding

bool contains(const Rect16 &r, Point16 p) {
    return p.h >= r.left && p.h < r.right && p.v >= r.top && p.v < r.bottom;
}

bool DrawContent::isHit(const LaidObject &object, Point16 at, bool exactly) const {
    const Rect16 rect = toUnits(object.rect, settings());
    const Rect16 around = insetRect(rect, -Near, -Near);
    if (!contains(around, at)) return false;
    const int kind = object.kind;
    if (kind == LayoutObject::RisingLine || kind == LayoutObject::FallingLine) {
        const double x1 = rect.left, x2 = rect.right - 1, y1 = kind == LayoutObject::FallingLine ? rect.top : rect.bottom - 1,
                     y2 = kind == LayoutObject::FallingLine ? rect.bottom - 1 : rect.top, length = std::max(1., std::hypot(x2 - x1, y2 - y1));
        return std::abs((x2 - x1) * (at.v - y1) - (at.h - x1) * (y2 - y1)) / length <= Near + std::abs(object.attributes.penWidth);
    }
    const bool hollow = kind >= LayoutObject::Rectangle && kind <= LayoutObject::Oval && object.attributes.fillPattern <= 1;
    return !exactly || !hollow || !contains(insetRect(rect, 2 * Near, 2 * Near), at);
}

std::optional<Block> DrawContent::blockAt(Point16 at) const {
    std::optional<Block> nearby;
    const std::vector<Block> blocks = blocksOf(layout());
    for (auto block = blocks.rbegin(); block != blocks.rend(); ++block)
        for (int i = block->last; i >= block->first; --i) {
            const LaidObject &object = layout().objects[size_t(i)];
            if (object.kind == LayoutObject::GroupBegin || object.kind == LayoutObject::GroupEnd || object.kind == LayoutObject::Inert) continue;
            if (isHit(object, at, true)) return *block;
            if (!nearby && isHit(object, at, false)) nearby = *block;
        }
    return nearby;
}

int DrawContent::handleAt(Point16 at) const {
    for (const Block &block : selectedBlocks(layout(), m_editor.selection())) {
        if (isLocked(layout(), block)) continue;
        const Rect16 rect = toUnits(layout().objects[size_t(block.last)].rect, settings());
        const Point16 corners[] = {{rect.left, rect.top}, {rect.right, rect.top}, {rect.left, rect.bottom}, {rect.right, rect.bottom}};
        for (int i = 0; i < 4; ++i)
            if (std::abs(at.h - corners[i].h) <= Handle / 2 + 1 && std::abs(at.v - corners[i].v) <= Handle / 2 + 1) return i + 1;
    }
    return 0;
}

int DrawContent::boundaryAt(Point16 at) const {
    for (int i = int(layout().parts.size()) - 1; i >= 0; --i) {
        const LayoutPart &part = layout().parts[size_t(i)];
        const int bottom = toUnits({0, 0, 1, int16_t(part.top + part.height)}, settings()).bottom;
        if (at.v >= bottom - 3 && at.v <= bottom + 1) return i;
    }
    return -1;
}

int DrawContent::labelAt(Point16 at) const {
    for (int i = int(layout().parts.size()) - 1; i >= 0; --i)
        if (contains(labelOf(i), at)) return i;
    return -1;
}

// ---- The mouse

// Calls `follow` with each new place while the button is down; what it answers is shown as an outline, and is the
// result.
template <class Follow> Rect16 DrawContent::track(Point16 from, Follow follow) {
    Point16 last = from;
    Rect16 rect = follow(from);
    while (StillDown()) {
        const Point16 at = m_window.window().mouse();
        if (at == last) continue;
        last = at;
        m_outline = rect = follow(at);
        m_window.refresh();
        m_window.window().updateNow();
    }
    m_outline.reset();
    m_outlines.clear();
    m_window.refresh();
    return rect;
}

Rect16 between(Point16 a, Point16 b) {
    return {std::min(a.h, b.h), std::min(a.v, b.v), std::max(a.h, b.h), std::max(a.v, b.v)};
}

void DrawContent::press(const MousePress &press) {
    if (m_tabs) {
        if (const std::optional<Block> block = blockAt(press.at)) {
            const int id = idOf(layout(), *block);
            if (layout().objects[size_t(block->last)].kind == LayoutObject::Field && std::ranges::count(*m_tabs, id) == 0) m_tabs->push_back(id);
        }
        return m_window.refresh();
    }
    if (m_text) {
        const Rect16 view = m_text->QTEGetViewRect();
        if (contains(insetRect(view, -5, -5), press.at)) {
            m_text->QTEClick(press.at, press.modifiers & ShiftKey);
            return;
        }
        endText();
        if (m_editor.tool != Tool::Text) return;
    }
    const Place place = points(press.at);
    m_editor.pasteAt = place;
    if (m_editor.tool != Tool::Arrow) {
        if (place.v < layout().height()) drawNew(press);
        return;
    }
    if (const int label = labelAt(press.at); label >= 0) {
        m_editor.selectPart(label);
        if (press.clicks == 2) askPart(m_editor, m_window.document());
        return;
    }
    if (const int handle = handleAt(press.at)) return resizeSelection(press, handle);
    if (const std::optional<Block> block = blockAt(press.at)) return click(press, *block);
    if (const int part = boundaryAt(press.at); part >= 0) return dragBoundary(press, part);
    if (dragGuide(press)) return;
    selectWithin(press);
}

void DrawContent::click(const MousePress &press, const Block &block) {
    const int id = idOf(layout(), block);
    Selection selection = m_editor.selection();
    if (press.modifiers & ShiftKey) {
        if (!selection.erase(id)) selection.insert(id);
        return m_editor.select(selection);
    }
    if (!selection.contains(id)) m_editor.select({id});
    if (press.modifiers & RightButton) return showObjectMenu(m_editor, m_window, press.at);
    if (press.clicks == 2) return open(block, press);
    if (!isLocked(layout(), block)) moveSelection(press);
}

void DrawContent::moveSelection(const MousePress &press) {
    const Selection &selection = m_editor.selection();
    const Rect16 bounds = boundsOf(layout(), selection);
    const WindowStateRecord state = view();
    std::vector<Rect16> rects;
    for (const Block &block : selectedBlocks(layout(), selection))
        if (!isLocked(layout(), block)) rects.push_back(layout().objects[size_t(block.last)].rect);
    const Place start = points(press.at);
    int dh = 0, dv = 0;
    bool moves = false;
    track(press.at, [&](Point16 at) {
        moves = moves || std::abs(at.h - press.at.h) > 2 || std::abs(at.v - press.at.v) > 2;
        if (!moves) return bounds;
        const Place now = points(at);
        dh = now.h - start.h, dv = now.v - start.v;
        const int keys = currentModifiers();
        if (keys & ShiftKey) (std::abs(dh) < std::abs(dv) ? dh : dv) = 0; // straight
        if (!(keys & OptionKey)) {
            if (state.flags & SnapsToGrid) {
                const Point16 corner = snap({int16_t(bounds.left + dh), int16_t(bounds.top + dv)}, state.gridSpacing);
                dh = dh ? corner.h - bounds.left : 0;
                dv = dv ? corner.v - bounds.top : 0;
            }
            if (state.flags & ShowsGuides) {
                dh += snapToGuide(bounds.left + dh, bounds.right + dh, state.guides.h);
                dv += snapToGuide(bounds.top + dv, bounds.bottom + dv, state.guides.v);
            }
        }
        keepInside(layout(), bounds, dh, dv);
        m_outlines = rects;
        for (Rect16 &rect : m_outlines)
            rect = {int16_t(rect.left + dh), int16_t(rect.top + dv), int16_t(rect.right + dh), int16_t(rect.bottom + dv)};
        return Rect16{int16_t(bounds.left + dh), int16_t(bounds.top + dv), int16_t(bounds.right + dh), int16_t(bounds.bottom + dv)};
    });
    if (!moves || (dh == 0 && dv == 0)) return;
    const bool copies = currentModifiers() & CommandKey;
    m_editor.change([&](Layout &layout, Selection &selected) {
        if (copies)
            selected = duplicate(layout, selected, dh, dv);
        else
            moveBy(layout, selected, dh, dv);
    });
}

void DrawContent::resizeSelection(const MousePress &press, int handle) {
    const Rect16 bounds = boundsOf(layout(), m_editor.selection(), false);
    const bool left = handle % 2 == 1, top = handle <= 2;
    const Point16 anchor{left ? bounds.right : bounds.left, top ? bounds.bottom : bounds.top};
    Point16 corner{left ? bounds.left : bounds.right, top ? bounds.top : bounds.bottom};
    bool moved = false;
    const Rect16 rect = track(press.at, [&](Point16 at) {
        if (at == press.at && !moved) return bounds;
        moved = true;
        corner = snapped(at);
        if (currentModifiers() & ShiftKey) { // in its shape
            const double scale = std::max(std::abs(corner.h - anchor.h) / std::max(1., double(bounds.width())),
                                          std::abs(corner.v - anchor.v) / std::max(1., double(bounds.height())));
            corner = {int16_t(anchor.h + (corner.h < anchor.h ? -1 : 1) * std::lround(bounds.width() * scale)),
                      int16_t(anchor.v + (corner.v < anchor.v ? -1 : 1) * std::lround(bounds.height() * scale))};
        }
        return between(anchor, corner);
    });
    if (!moved || rect == bounds) return;
    m_editor.change([&](Layout &layout, Selection &selected) {
        resize(m_window.document(), layout, selected, bounds, rect, (corner.h < anchor.h) != left, (corner.v < anchor.v) != top);
    });
}

void DrawContent::selectWithin(const MousePress &press) {
    const Selection before = press.modifiers & ShiftKey ? m_editor.selection() : Selection();
    m_editor.select(before);
    const Place start = points(press.at);
    const Point16 from{int16_t(start.h), int16_t(start.v)};
    const Rect16 rect = track(press.at, [&](Point16 at) {
        const Place now = points(at);
        return between(from, {int16_t(now.h), int16_t(now.v)});
    });
    const bool touches = currentModifiers() & CommandKey;
    Selection selection = before;
    for (const Block &block : blocksOf(layout())) {
        const Rect16 &r = layout().objects[size_t(block.last)].rect;
        const bool meets = r.left < rect.right && r.right > rect.left && r.top < rect.bottom && r.bottom > rect.top;
        const bool inside = r.left >= rect.left && r.right <= rect.right && r.top >= rect.top && r.bottom <= rect.bottom;
        if (inside || (touches && meets)) selection.insert(idOf(layout(), block));
    }
    m_editor.select(selection);
}

void DrawContent::dragBoundary(const MousePress &press, int part) {
    const LayoutPart &dragged = layout().parts[size_t(part)];
    const int top = dragged.top, bottom = top + dragged.height;
    int height = dragged.height;
    track(press.at, [&](Point16 at) {
        height = std::max(0, at == press.at ? bottom - top : snapped(at).v - top);
        if (points(at).v > layout().height()) height = points(at).v - top; // the last one grows
        return Rect16{0, int16_t(top + height), int16_t(std::max(540, layout().width())), int16_t(top + height + 1)};
    });
    if (height != bottom - top) m_editor.change([&](Layout &layout, Selection &) { setPartHeight(layout, part, height); });
}

bool DrawContent::dragGuide(const MousePress &press) {
    WindowStateRecord state = view();
    if (!(state.flags & ShowsGuides)) return false;
    const Rect16 lines = toUnits({state.guides.h, state.guides.v, state.guides.h, state.guides.v}, settings());
    const bool upright = std::abs(press.at.h - lines.left) <= Near;
    if (!upright && std::abs(press.at.v - lines.top) > Near) return false;
    track(press.at, [&](Point16 at) {
        const Place place = points(at);
        (upright ? state.guides.h : state.guides.v) = int16_t(std::clamp(upright ? place.h : place.v, 0, WidestLayout));
        return upright ? Rect16{state.guides.h, 0, int16_t(state.guides.h + 1), int16_t(layout().height())}
                       : Rect16{0, state.guides.v, int16_t(std::max(540, layout().width())), int16_t(state.guides.v + 1)};
    });
    if (const Failure failure = keepWindowState(m_window.document(), state)) questions().report(failure);
    return true;
}

void DrawContent::drawNew(const MousePress &press) {
    m_editor.select({});
    const Point16 from = snapped(press.at);
    const Rect16 rect = track(press.at, [&](Point16 at) { return between(from, snapped(at)); });
    const int id = addDrawn(m_editor, m_window.document(), rect);
    const bool types = m_editor.tool == Tool::Text;
    useArrow();
    if (id && types) editText(id, nullptr);
}

void DrawContent::open(const Block &block, const MousePress &press) {
    const LaidObject &object = layout().objects[size_t(block.last)];
    if (object.kind == LayoutObject::TextObject && !(press.modifiers & OptionKey))
        editText(object.id, &press);
    else
        openObject(m_editor, m_window, object.id, press.modifiers & OptionKey);
}

// ---- Text

void DrawContent::editText(int id, const MousePress *press) {
    const int index = indexOf(layout(), id);
    if (index < 0 || layout().objects[size_t(index)].options & Locked) return;
    m_editor.select({id});
    const LaidObject &object = layout().objects[size_t(index)];
    Document &document = m_window.document();
    const double zoom = settings().zoom;
    const Rect16 rect = toUnits(object.rect, settings());
    const FieldValue value{TextType, withMergedNames(document, object.data.text), object.data.ownStyles, &document};
    m_text = std::make_unique<EditRecord>(rect);
    m_textId = id;
    m_text->setPort(&m_window.window().port());
    EditSetup setup = editSetup(layout(), index, rect, toEdit(value, object.data.field, &document), &document, zoom);
    setup.active = true;
    setup.expand = object.textFlags & Wraps ? Expand::Down : Expand::Right;
    m_text->QTESetRecord(std::move(setup));
    m_text->QTEActivate();
    if (press)
        m_text->QTEClick(press->at);
    else
        m_text->QTESetSelect(0, EndOfText);
    m_window.refresh();
}

void DrawContent::endText() {
    if (!m_text) return;
    const std::unique_ptr<EditRecord> text = std::move(m_text);
    const int id = std::exchange(m_textId, 0), index = indexOf(layout(), id);
    if (index < 0) return;
    Document &document = m_window.document();
    const FieldFormat &format = layout().objects[size_t(index)].data.field;
    const FieldValue typed = fromEdit(text->QTECopyData(), TextType, format, document);
    const StyledText stored = withMergedKeys(document, typed.text);
    m_editor.change([&](Layout &layout, Selection &selection) {
        if (stored.text.empty()) {
            remove(layout, {id});
            selection.erase(id);
            return;
        }
        LaidObject &object = layout.objects[size_t(index)];
        object.data.text = stored;
        object.data.ownStyles = typed.ownStyles;
        const bool merges = stored.text != typed.text.text || stored.text.find("<<") != Text::npos || stored.text.find("##") != Text::npos ||
                            stored.text.find("@@") != Text::npos || stored.text.find("//") != Text::npos || stored.text.find("::") != Text::npos;
        object.textFlags = uint16_t(merges ? object.textFlags | Merges : object.textFlags & ~Merges);
        fitText(document, layout, index);
    });
}

// ---- Keys

bool DrawContent::key(const KeyPress &key) {
    if (m_tabs) return tabKey(key.key);
    if (m_text) {
        if (key.key == Qt::Key_Escape || key.key == Qt::Key_Enter) {
            endText();
            return true;
        }
        const int character = key.key == Qt::Key_Left    ? 0x1C
                              : key.key == Qt::Key_Right ? 0x1D
                              : key.key == Qt::Key_Up    ? 0x1E
                              : key.key == Qt::Key_Down  ? 0x1F
                              : key.key == Qt::Key_Backspace ? 8
                              : key.key == Qt::Key_Delete    ? 0x7F
                              : key.key == Qt::Key_Return    ? '\r'
                                                             : uint8_t(key.character);
        if (!character || (key.modifiers & CommandKey && character >= ' ' && character != 0x7F)) return false;
        m_text->QTEKey(uint8_t(character), key.modifiers);
        m_window.refresh();
        return true;
    }
    const Selection &selection = m_editor.selection();
    if (key.key == Qt::Key_Tab || key.key == Qt::Key_Backtab) { // round through the objects
        const std::vector<Block> blocks = blocksOf(layout());
        if (blocks.empty()) return true;
        int at = key.key == Qt::Key_Tab ? -1 : int(blocks.size());
        for (int i = 0; i < int(blocks.size()); ++i)
            if (selection.contains(idOf(layout(), blocks[size_t(i)]))) at = i;
        const int count = int(blocks.size());
        m_editor.select({idOf(layout(), blocks[size_t((at + (key.key == Qt::Key_Tab ? 1 : -1) + count) % count)])});
        return true;
    }
    if (key.key == Qt::Key_Delete || key.key == Qt::Key_Backspace) {
        removeSelected(m_editor);
        return true;
    }
    if (key.key == Qt::Key_Escape) {
        m_editor.tool = Tool::Arrow;
        if (m_tools) followTool(m_tools, m_editor);
        m_editor.select({});
        return true;
    }
    const int dh = key.key == Qt::Key_Left ? -1 : key.key == Qt::Key_Right ? 1 : 0, dv = key.key == Qt::Key_Up ? -1 : key.key == Qt::Key_Down ? 1 : 0;
    if ((dh || dv) && !selection.empty()) {
        const int step = key.modifiers & ShiftKey ? std::max<int>(1, view().gridSpacing) : 1;
        int h = dh * step, v = dv * step;
        keepInside(layout(), boundsOf(layout(), selection), h, v);
        m_editor.change([&](Layout &layout, Selection &selected) { moveBy(layout, selected, h, v); });
        return true;
    }
    if (key.key == Qt::Key_Return && selection.size() == 1) {
        for (const Block &block : selectedBlocks(layout(), selection)) open(block, {});
        return true;
    }
    return false;
}

} // namespace

std::shared_ptr<ContentHandler> makeLayoutMode(DocumentWindow &window) {
    const auto content = std::make_shared<DrawContent>(window);
    contents()[window.document().id()] = content;
    return content;
}

void orderTabs(DocumentWindow &window) {
    if (const std::shared_ptr<DrawContent> content = contentOf(window)) content->orderTabs();
}

EditRecord *editedText(DocumentWindow &window) {
    const std::shared_ptr<DrawContent> content = contentOf(window);
    return content ? content->text() : nullptr;
}

void endTextEdit(DocumentWindow &window) {
    if (const std::shared_ptr<DrawContent> content = contentOf(window)) content->endText();
}

} // namespace design
