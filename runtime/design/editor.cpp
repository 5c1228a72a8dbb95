#include "runtime/design/editor.h"

namespace design {

bool Editor::open(const Layout &shown) {
    if (!m_outdated && (shown.key == m_layout.key || (shown.key.empty() && m_isNew))) return true;
    m_isNew = shown.key.empty();
    if (shown.key.empty()) {
        m_layout = shown;
    } else {
        Answer<Layout> layout = loadLayout(m_document, shown.key);
        if (!layout) return false;
        m_layout = std::move(*layout);
    }
    // Pictures stay with their objects, so that undo can bring them back.
    for (LaidObject &object : m_layout.objects)
        if (object.kind == LayoutObject::Graphic) holdPicture(m_document, object);
    m_outdated = false;
    m_before.reset();
    m_selection.clear();
    m_part = -1;
    return true;
}

void Editor::changed(const std::vector<Change> &changes) {
    for (const Change &change : changes)
        if (change.document == m_document.id() && !m_storing &&
            (change.kind == Change::TakenBack || (change.kind == Change::Layout && (change.key == m_layout.key || change.key.empty()))))
            m_outdated = true;
}

void Editor::select(Selection selection) {
    m_selection = std::move(selection);
    m_part = -1;
    if (redraw) redraw();
}

void Editor::selectPart(int part) {
    m_selection.clear();
    m_part = part;
    if (redraw) redraw();
}

bool Editor::store(State state) {
    m_storing = true;
    Action action;
    Failure failure = saveLayout(m_document, state.layout);
    if (!failure) failure = action.commit();
    m_storing = false;
    if (failure) {
        questions().report(failure);
        return false;
    }
    m_layout = std::move(state.layout);
    m_selection = std::move(state.selection);
    if (m_part >= int(m_layout.parts.size())) m_part = -1;
    if (redraw) redraw();
    return true;
}

bool Editor::change(const std::function<void(Layout &, Selection &)> &apply) {
    State before{m_layout, m_selection}, after = before;
    apply(after.layout, after.selection);
    arrange(after.layout);
    if (!store(std::move(after))) return false;
    before.layout.key = m_layout.key;
    m_before = std::move(before);
    return true;
}

bool Editor::undo() {
    if (!m_before) return false;
    State now{m_layout, m_selection};
    if (!store(*m_before)) return false;
    m_before = std::move(now);
    return true;
}

} // namespace design
