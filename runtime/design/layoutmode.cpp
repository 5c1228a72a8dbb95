#include "runtime/design/drawcontent.h"
#include "runtime/design/partdialogs.h"
#include "runtime/design/toolbar.h"

#include <QApplication>
#include <map>

namespace design {
namespace {

// Each file's own.
std::map<int, std::weak_ptr<DrawContent>> &contents() {
    static std::map<int, std::weak_ptr<DrawContent>> all;
    return all;
}
std::shared_ptr<DrawContent> contentOf(DocumentWindow &window) {
    const auto found = contents().find(window.document().id());
    return found == contents().end() ? nullptr : found->second.lock();
}

} // namespace

DrawContent::DrawContent(DocumentWindow &window)
    : ContentHandler(window), m_editor(editorOf(window.document())) {
    m_editor.open(window.layout());
    takeView();
    m_editor.shownBy = this;
    m_editor.redraw = [this] {
        followFields();
        if (m_tools) followTool(m_tools, m_editor);
        m_window.contentChanged();
        m_window.selectionChanged();
    };
    m_editor.finish = [this] { endText(); };
    m_window.window().mouseMoved = [this](Point16 at) { followPointer(at); };
}

DrawContent::~DrawContent() {
    if (m_editor.shownBy == this) m_editor.redraw = nullptr; // the window may have no content left to ask
    // A place being typed is stored while there is still a layout to store it in.
    if (m_tools && m_tools->isAncestorOf(m_tools->window()->focusWidget()))
        m_window.window().widget()->setFocus();
    if (m_editor.shownBy != this) return; // another one shows it already
    endText();
    leaveActive();
    m_editor.shownBy = nullptr;
    m_editor.finish = nullptr;
    m_editor.release();
    m_window.window().mouseMoved = nullptr;
    m_window.window().widget()->unsetCursor();
}

QWidget *DrawContent::tools() {
    QWidget *bar =
        makeToolBar(m_window.document(), {.chosen =
                                              [this] {
                                                  endText();
                                                  m_window.window().widget()->setFocus();
                                                  m_window.refresh();
                                              },
                                          .dragged = [this](Tool tool) { dragTool(tool); },
                                          .left = [this] { m_window.window().widget()->setFocus(); },
                                          .unit = [this] { return m_window.rulerUnit(); }});
    m_tools = bar;
    return bar;
}

void DrawContent::idle() {
    if (m_text) return m_text->QTEIdle();
    openRelated();
    // A layout that the file did not have is one of its own now.
    if (m_window.layout().key.empty() && !layout().key.empty()) m_window.goToLayout(Bytes(layout().key));
}

bool DrawContent::leave() {
    // A note that is being written is stored, but for one with which a new layout has just begun.
    if (!m_window.layout().key.empty() && !leaveActive()) return false;
    takeTyped();
    // Who has only looked at the numbers is asked nothing.
    if (!endTabs(m_tabs && m_tabs->places() != TabNumbers(layout()).places())) return false;
    const QWidget *typed = QApplication::focusWidget();
    if (m_tools && typed && m_tools->isAncestorOf(typed))
        m_window.window().widget()->setFocus(); // a typed place is taken
    endText();
    return true;
}

// Painting opens no file, but names stand in other ones too.
void DrawContent::openRelated() {
    if (m_opened == layout().key) return;
    m_opened = layout().key;
    const Layout shown = layout(); // a password may be asked for meanwhile
    for (const auto &[names, objects] : shown.derived.ofField)
        if (!names.first.empty() && !names.second.empty())
            resolveField(m_window.document(), {names.first, names.second});
    m_window.refresh();
}

void DrawContent::zoomed() {
    if (!m_editor.selection().empty())
        m_window.scrollTo(toUnits(boundsOf(layout(), m_editor.selection()), drawing()));
}

void DrawContent::useArrow() {
    if (!m_editor.keepsTool) m_editor.tool = Tool::Arrow;
    if (m_tools) followTool(m_tools, m_editor);
}

// ---- The mouse

void DrawContent::press(const MousePress &press) {
    if (!leaveActive()) return;
    takeView();
    if (!area().contains(press.at)) return; // on a ruler
    if (m_tabs) return clickTab(press.at);
    if (m_text) {
        if (insetRect(m_text->QTEGetViewRect(), -5, -5).contains(press.at)) {
            if (press.modifiers & RightButton) return showObjectMenu(m_editor, m_window, press.at);
            m_text->QTEClick(press.at, press.modifiers & ShiftKey);
            return;
        }
        endText();
    }
    const int label = labelAt(press.at);
    const std::optional<Place> pasteAt = m_editor.pasteAt;
    const bool onPaper = !(m_view.flags & ShowsPaper) || points(press.at).h < width();
    if (label < 0) m_editor.clickedAt = points(press.at);
    if (label < 0 && onPaper) m_editor.pasteAt = m_editor.clickedAt;
    const bool menu = press.modifiers & RightButton;
    if (m_editor.tool != Tool::Arrow && !menu) return drawNew(press);
    if (const Grip grip = gripAt(press.at); grip.object >= 0 && !menu && press.clicks == 1)
        return resizeSelection(press, grip);
    if (const GuideLine line = guideAt(press.at); label < 0 && line != GuideLine::None && !menu)
        return dragGuide(line, press.at);
    if (const int part = label >= 0 ? label : boundaryAt(press.at); part >= 0 && (label >= 0 || !menu)) {
        m_editor.selectPart(part);
        if (menu) return showObjectMenu(m_editor, m_window, press.at);
        if (press.clicks == 2) return changeSelectedPart(m_editor, m_window.document());
        if (dragPart(press, part, label >= 0)) m_editor.pasteAt = pasteAt;
        return;
    }
    if (const std::optional<Block> block = blockAt(press.at)) return click(press, *block);
    if (menu || !(press.modifiers & ShiftKey)) m_editor.select({});
    if (!menu) return selectWithin(press);
    showObjectMenu(m_editor, m_window, press.at);
}

void DrawContent::click(const MousePress &press, const Block &block) {
    const int id = idOf(layout(), block);
    Selection selection = m_editor.selection();
    if (press.modifiers & ShiftKey) {
        if (!selection.erase(id)) selection.insert(id);
        m_editor.select(selection);
        if (!selection.contains(id)) return;
    }
    if (!selection.contains(id)) m_editor.select({id});
    if (press.modifiers & RightButton) return showObjectMenu(m_editor, m_window, press.at);
    if (press.clicks == 2) return open(block, press);
    isLocked(layout(), block) ? selectWithin(press) : moveSelection(press);
}

int DrawContent::textIn(const Block &group, const MousePress &press) const {
    for (int i = group.last; i >= group.first; --i) {
        const bool there =
            press.clicks == 0 || toUnits(layout().objects[size_t(i)].rect, drawing()).contains(press.at);
        if (layout().objects[size_t(i)].kind == LayoutObject::TextObject && there) return i;
    }
    return -1;
}

void DrawContent::open(const Block &block, const MousePress &press) {
    const LaidObject &object = layout().objects[size_t(block.last)];
    const int text = object.stepCode ? -1 : textIn(block, press); // a button asks for its title
    if (text >= 0 && !(press.modifiers & (OptionKey | CommandKey)))
        editText(layout().objects[size_t(text)].id, press.clicks ? &press : nullptr);
    else
        openObject(m_editor, m_window, object.id, press.modifiers & (OptionKey | CommandKey));
}

// ---- Keys

void DrawContent::selectNext(bool forward) {
    const std::vector<Block> blocks = blocksOf(layout());
    const int count = int(blocks.size());
    if (count == 0) return;
    int at = forward ? -1 : count;
    for (int i = 0; i < count; ++i)
        if (m_editor.selection().contains(idOf(layout(), blocks[size_t(i)]))) at = i;
    const Block &next = blocks[size_t((at + (forward ? 1 : -1) + count) % count)];
    m_editor.select({idOf(layout(), next)});
    m_window.scrollTo(toUnits(layout().objects[size_t(next.last)].rect, drawing()));
}

bool DrawContent::nudge(const KeyPress &key) {
    const int dh = key.key == Qt::Key_Left    ? -1
                   : key.key == Qt::Key_Right ? 1
                                              : 0,
              dv = key.key == Qt::Key_Up     ? -1
                   : key.key == Qt::Key_Down ? 1
                                             : 0;
    if ((!dh && !dv) || m_editor.selection().empty()) return false;
    const int step = key.modifiers & ShiftKey ? std::max<int>(1, m_view.gridSpacing) : 1;
    int h = dh * step, v = dv * step;
    keepInside(layout(), boundsOf(layout(), m_editor.selection()), h, v);
    if (h || v) m_editor.moveBy(h, v);
    m_window.scrollTo(toUnits(boundsOf(layout(), m_editor.selection()), drawing()));
    return true;
}

// Without the mouse: where the last click was, else in view, as large as such objects usually are.
void DrawContent::placeByKey() {
    constexpr int16_t Width = 100, Height = 60;
    const Rect16 seen = area();
    const Place middle =
        points({int16_t(seen.left + seen.width() / 3), int16_t(seen.top + seen.height() / 3)});
    const bool shape = isShape(m_editor.tool);
    const int16_t height = shape ? Height : LineHeight;
    const Point16 at = onLayout(m_editor.clickedAt.value_or(middle));
    const Point16 from =
        roomFor(layout(), {0, 0, Width, height}, Place{at.h, beginningAt(layout(), at.v, height)})
            .rect.topLeft();
    if (m_editor.tool == Tool::Part)
        setUpParts(m_editor, m_window.document());
    else if (m_editor.tool == Tool::Text)
        typeNew(rectOf(from, from));
    else
        addDrawn(m_editor, m_window.document(), from,
                 shape ? Point16{int16_t(from.h + Width), int16_t(from.v + Height)} : from);
    useArrow();
}

bool DrawContent::key(const KeyPress &key) {
    if (m_tabs) return tabKey(key);
    if (m_text) return textKey(key);
    const Selection &selection = m_editor.selection();
    switch (key.key) {
    case Qt::Key_Tab:
    case Qt::Key_Backtab:
        if (m_editor.part() >= 0)
            focusPlace(m_tools);
        else
            selectNext(key.key == Qt::Key_Tab);
        return true;
    case Qt::Key_Delete:
    case Qt::Key_Backspace:
        removeSelected(m_editor, key.modifiers & CommandKey);
        return true;
    case Qt::Key_Escape:
        m_editor.tool = Tool::Arrow;
        m_editor.select({});
        return true;
    case Qt::Key_Return:
    case Qt::Key_Enter:
        if (m_editor.tool != Tool::Arrow)
            placeByKey();
        else if (m_editor.part() >= 0)
            changeSelectedPart(m_editor, m_window.document());
        else if (selection.size() == 1)
            open(selectedBlocks(layout(), selection)[0], {{}, key.modifiers, 0});
        return true;
    }
    if (nudge(key)) return true;
    if (uint8_t(key.character) < ' ' || key.modifiers & (CommandKey | OptionKey)) return false;
    // Typing goes on in the selected text, else begins one: over what is selected, or where the last click
    // was.
    const std::vector<Block> blocks = selectedBlocks(layout(), selection);
    Point16 clicked = onLayout(m_editor.clickedAt.value_or(Place()));
    clicked.v = int16_t(beginningAt(layout(), clicked.v, LineHeight));
    if (blocks.size() == 1 && layout().objects[size_t(blocks[0].last)].kind == LayoutObject::TextObject)
        editText(idOf(layout(), blocks[0]), nullptr);
    else if (!blocks.empty())
        typeNew(boundsOf(layout(), selection));
    else
        typeNew(rectOf(clicked, clicked));
    return m_text && textKey(key);
}

void DrawContent::focusTools() {
    endText();
    design::focusTools(m_tools);
}

// ---- For the commands

std::shared_ptr<ContentHandler> makeLayoutMode(DocumentWindow &window) {
    const auto content = std::make_shared<DrawContent>(window);
    contents()[window.document().id()] = content;
    return content;
}

void orderTabs(DocumentWindow &window) {
    if (const std::shared_ptr<DrawContent> content = contentOf(window)) content->orderTabs();
}

void focusTools(DocumentWindow &window) {
    if (const std::shared_ptr<DrawContent> content = contentOf(window)) content->focusTools();
}

EditRecord *editedText(DocumentWindow &window) {
    const std::shared_ptr<DrawContent> content = contentOf(window);
    return content ? content->text() : nullptr;
}

EditRecord *textToReplace(DocumentWindow &window) {
    const std::shared_ptr<DrawContent> content = contentOf(window);
    return content ? content->textToReplace() : nullptr;
}

bool hasTyped(DocumentWindow &window) {
    const std::shared_ptr<DrawContent> content = contentOf(window);
    return content && content->hasTyped();
}

bool leaveDrawing(DocumentWindow &window) {
    const std::shared_ptr<DrawContent> content = contentOf(window);
    return !content || content->leave();
}

bool editText(DocumentWindow &window, int id) {
    const std::shared_ptr<DrawContent> content = contentOf(window);
    const Layout &layout = editorOf(window.document()).layout();
    const int index = indexOf(layout, id);
    if (!content || index < 0 || layout.objects[size_t(index)].options & Locked) return false;
    content->editText(id, nullptr);
    return true;
}

void endTextEdit(DocumentWindow &window) {
    if (const std::shared_ptr<DrawContent> content = contentOf(window)) content->endText();
}

} // namespace design
