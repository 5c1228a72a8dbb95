#include "runtime/design/editor.h"

#include "runtime/layouts/taborder.h"
#include "runtime/windows/windows.h"

#include <algorithm>

namespace design {

// An embedded object was edited: that can be taken back as if it had been done here.
static bool differInPicturesOnly(const Layout &one, const Layout &other) {
    return std::ranges::equal(one.objects, other.objects, [](const LaidObject &a, const LaidObject &b) {
        return a.kind == LayoutObject::Graphic ||
               (toStored(LayoutObjects{a}) == toStored(LayoutObjects{b}) && a.data.text == b.data.text &&
                a.data.stepParameters == b.data.stepParameters);
    });
}

static bool areSetUpAlike(const Layout &one, const Layout &other) {
    return one.name == other.name && toStored(one.header) == toStored(other.header);
}

static bool areSame(const Layout &one, const Layout &other) {
    const auto parts = [](const LayoutPart &a, const LayoutPart &b) { return toStored(a) == toStored(b); };
    const auto objects = [](const LaidObject &a, const LaidObject &b) {
        const ObjectData &left = a.data, &right = b.data;
        return a.id == b.id && toStored(LayoutObjects{a}) == toStored(LayoutObjects{b}) &&
               toStored(left.field) == toStored(right.field) &&
               toStored(left.portal) == toStored(right.portal) && left.text == right.text &&
               left.ownStyles == right.ownStyles && left.paragraph == right.paragraph &&
               left.stepParameters == right.stepParameters && left.tabOrder == right.tabOrder &&
               left.picture == right.picture;
    };
    return areSetUpAlike(one, other) && std::ranges::equal(one.parts, other.parts, parts) &&
           std::ranges::equal(one.objects, other.objects, objects);
}

static void takeViewOptions(Document &document, Layout &layout) {
    windows::DocumentWindow *window = windows::windowOf(document);
    if (!window || window->layout().key != layout.key) return;
    uint16_t &flags = layout.header.flags;
    flags = uint16_t((flags & ~ViewOptions) | (window->layout().header.flags & ViewOptions));
}

bool Editor::open(const Layout &shown) {
    if (!m_outdated && (shown.key == m_layout.key || (shown.key.empty() && m_isNew))) {
        takeViewOptions(m_document, m_layout); // a window that closes is not found any more when it stores
        followRelated(m_document, m_layout);
        return true;
    }
    m_isNew = shown.key.empty();
    if (shown.key != m_layout.key) release();
    const Layout before = std::move(m_layout);
    if (shown.key.empty()) {
        m_layout = shown;
    } else {
        Answer<Layout> layout = loadLayout(m_document, shown.key);
        if (!layout) {
            m_layout = before;
            return false;
        }
        m_layout = std::move(*layout);
    }
    // Pictures stay with their objects, so that undo can bring them back.
    for (LaidObject &object : m_layout.objects)
        if (object.kind == LayoutObject::Graphic) holdPicture(m_document, object);
    m_outdated = false;
    m_before.reset();
    // Another program has saved an object of it: what is selected stays so.
    if (!before.key.empty() && before.key == m_layout.key && takeIds(before)) {
        // What was set up while nobody drew it is no step of the drawing.
        const bool isStep = redraw || areSetUpAlike(before, m_layout);
        if (isStep && differInPicturesOnly(before, m_layout)) m_before = State{before, m_selection};
        return true;
    }
    m_selection.clear();
    m_part = -1;
    clickedAt.reset();
    pasteAt.reset();
    return true;
}

bool Editor::takeIds(const Layout &before) {
    const auto isSame = [](const LaidObject &a, const LaidObject &b) {
        return a.kind == b.kind && a.rect == b.rect;
    };
    if (!std::ranges::equal(before.objects, m_layout.objects, isSame)) return false;
    for (size_t i = 0; i < before.objects.size(); ++i)
        m_layout.objects[i].id = before.objects[i].id;
    m_layout.lastId = before.lastId;
    return true;
}

void Editor::changed(const std::vector<Change> &changes) {
    for (const Change &change : changes)
        if (change.document == m_document.id() && !m_storing &&
            (change.kind == Change::TakenBack || (change.kind == Change::Items && m_layout.key.empty()) ||
             (change.kind == Change::Layout && (change.key == m_layout.key || change.key.empty()))))
            m_outdated = true;
    if (!m_outdated || !redraw) return;
    // A layout that nobody has drawn yet shows the fields that there are.
    open(m_layout.key.empty() ? defaultLayout(m_document, m_layout.name, !m_layout.isList())
                              : Layout(m_layout));
    redraw();
}

void Editor::select(Selection selection) {
    if (selection != m_selection) {
        m_copyStep.reset();
        m_made = false;
    }
    m_selection = std::move(selection);
    m_part = -1;
    if (redraw) redraw();
}

void Editor::selectPart(int part) {
    m_selection.clear();
    m_part = part;
    if (redraw) redraw();
}

bool Editor::store(State state, const std::function<void(Layout &, Selection &)> &apply) {
    m_storing = true;
    Failure failure;
    {
        Action action; // new fonts are entered with what uses them
        if (apply) apply(state.layout, state.selection);
        failure = saveLayout(m_document, state.layout);
        if (!failure) failure = action.commit();
    }
    m_storing = false;
    if (failure) {
        questions().report(failure);
        return false;
    }
    m_layout = std::move(state.layout);
    m_selection = std::move(state.selection);
    if (m_part >= int(m_layout.parts.size()) || !m_selection.empty()) m_part = -1;
    if (redraw) redraw();
    return true;
}

// What others have changed meanwhile is seen then.
bool Editor::hold() {
    if (const Failure failure = mayDesign(m_document, m_layout)) {
        questions().report(failure);
        return false;
    }
    if (m_lock || m_layout.key.empty()) return true;
    Answer<KeyLock> lock = lockKey(m_document, at::Layouts + m_layout.key, Fail::LayoutInUse);
    if (lock)
        m_lock = std::move(*lock);
    else
        questions().report(lock.failure());
    return m_lock.has_value();
}

bool Editor::change(const std::function<void(Layout &, Selection &)> &apply) {
    if (finish) finish();
    if (!hold()) return false;
    if (m_outdated && !open(Layout(m_layout))) return false;
    m_copyStep.reset();
    m_made = false;
    takeViewOptions(m_document, m_layout);
    State before{m_layout, m_selection};
    if (!store(before, [&](Layout &layout, Selection &selection) {
            apply(layout, selection);
            fitGroups(layout);
            arrange(layout);
            followPortals(before.layout, layout);
            passRelated(before.layout, layout);
        }))
        return false;
    if (areSame(before.layout, m_layout)) return true;
    before.layout.key = m_layout.key;
    m_before = std::move(before);
    ++m_steps;
    return true;
}

bool Editor::mayReach(int bottom) const {
    return bottom <= m_layout.height() || questions().confirm(Fail::LayoutMustGrow);
}

bool Editor::moveBy(int dh, int dv) {
    const std::optional<Place> step = m_copyStep;
    const int bottom = dv > 0 ? boundsOf(m_layout, m_selection, false).bottom + dv : 0;
    if (!mayReach(bottom) || !change([&](Layout &layout, Selection &selection) {
            growLastPart(layout, bottom - layout.height());
            design::moveBy(layout, selection, dh, dv);
        }))
        return false;
    if (step) m_copyStep = Place{step->h + dh, step->v + dv};
    return true;
}

bool Editor::duplicateBy(std::optional<Place> by, const std::function<void(LaidObject &)> &adapt) {
    if (finish) finish(); // a text that was being typed is selected then
    const int grid = std::max<int>(1, windowState(m_document).gridSpacing);
    const Place step = by ? *by : m_copyStep.value_or(Place{grid, grid});
    const Rect16 bounds = boundsOf(m_layout, m_selection);
    int dh = step.h, dv = step.v;
    keepInside(m_layout, bounds, dh, dv);
    const int bottom = dv > 0 ? bounds.bottom + dv : 0;
    const bool done = mayReach(bottom) && change([&](Layout &layout, Selection &selection) {
                          growLastPart(layout, bottom - layout.height());
                          selection = duplicate(layout, selection, dh, dv);
                          for (const int id : selection)
                              if (adapt) adapt(layout.objects[size_t(indexOf(layout, id))]);
                      });
    if (done) m_copyStep = step;
    return done;
}

bool Editor::undo() {
    if (finish) finish();
    if (!m_before || !hold()) return false;
    State now{m_layout, m_selection};
    takeViewOptions(m_document, m_before->layout);
    if (!store(*m_before)) return false;
    m_before = std::move(now);
    return true;
}

} // namespace design
