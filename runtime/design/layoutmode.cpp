#include "runtime/design/drawcontent.h"

#include "runtime/design/toolbar.h"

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

DrawContent::DrawContent(DocumentWindow &window) : ContentHandler(window), m_editor(editorOf(window.document())) {
    m_editor.open(window.layout());
    m_editor.redraw = [this] {
        if (m_tools) followTool(m_tools, m_editor);
        m_window.refresh();
    };
}

DrawContent::~DrawContent() {
    endText();
    leaveActive();
    m_editor.redraw = nullptr;
}

Extent DrawContent::extent() {
    Extent extent;
    constexpr int Edge = 60;
    const int right = std::max(layout().width(), 540);
    extent.width = units(right) + Edge;
    extent.height = units(layout().height()) + Edge;
    extent.area = m_window.window().port().bounds();
    return extent;
}

QWidget *DrawContent::tools() {
    QWidget *bar = makeToolBar(m_window.document(), [this] {
        endText();
        m_window.refresh();
    });
    m_tools = bar;
    return bar;
}

void DrawContent::idle() {
    if (m_text) return m_text->QTEIdle();
    // A layout that the file did not have is one of its own now.
    if (m_window.layout().key.empty() && !layout().key.empty()) m_window.goToLayout(Bytes(layout().key));
}

void DrawContent::useArrow() {
    if (!m_editor.keepsTool) m_editor.tool = Tool::Arrow;
    if (m_tools) followTool(m_tools, m_editor);
}

void DrawContent::press(const MousePress &press) {
    if (!leaveActive()) return;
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
void DrawContent::open(const Block &block, const MousePress &press) {
    const LaidObject &object = layout().objects[size_t(block.last)];
    if (object.kind == LayoutObject::TextObject && !(press.modifiers & OptionKey))
        editText(object.id, &press);
    else
        openObject(m_editor, m_window, object.id, press.modifiers & OptionKey);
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
