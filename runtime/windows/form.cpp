#include "runtime/windows/recordcontent.h"

#include <algorithm>

namespace windows {
namespace {

// One record at a time.
class Form : public RecordContent {
public:
    using RecordContent::RecordContent;

    Extent extent() override {
        const Layout &layout = m_window.layout();
        return {units(layout.width()), units(layout.height()), m_window.window().port().bounds()};
    }

    void draw(Canvas &canvas) override {
        const std::vector<LayoutPart> &parts = m_window.layout().parts;
        const Rect16 seen = canvas.bounds();
        settleRows();
        canvas.eraseRect(seen);
        // The last part goes on to the window's end.
        if (!parts.empty()) {
            const int top = settings().at.v + units(parts.back().top);
            fillGround(canvas, parts.back(),
                       {seen.left, int16_t(std::max<int>(seen.top, top)), seen.right, seen.bottom});
        }
        if (m_window.cursor().number() > 0 || isShownEmpty())
            drawRecord(canvas, m_window.layout(), m_window.cursor(), settings());
        else
            drawEmpty(canvas);
    }

    // Its buttons can make a record, or lead elsewhere; and a script may have entered a global field.
    bool isShownEmpty() override { return hasButtons() || ActiveEdit::host() == &m_window; }

    void showRecord() override { m_window.scrollBy(0, -m_window.scrolled().v); }

    bool wheel(int distance) override {
        if (RecordContent::wheel(distance)) return true;
        if (m_window.mode() != Browse) return false;
        const int number = m_window.cursor().number() + (distance < 0 ? 1 : -1);
        // A finger on the wheel must not lead the next letters into another record.
        const QWidget *note = m_window.window().widget()->focusProxy(); // that is being written
        const bool isTyping = note || (ActiveEdit::host() == &m_window && ActiveEdit::isModified());
        const bool isThere = number >= 1 && number <= m_window.cursor().count();
        if (!isTyping && isThere && leave(Leave::Field)) m_window.goToRecord(number);
        return true;
    }

protected:
    Located locate(Point16 point) override {
        RecordCursor &cursor = m_window.cursor();
        Located found{{}, cursor.number()};
        found.hit = hit(m_window.layout(), cursor, point, settings());
        const bool isThere = found.hit.kind == Hit::Button || (isShownEmpty() && isGlobal(found.hit));
        if (found.number == 0 && !isThere) found.hit = {};
        return found;
    }

    bool isGlobal(const Hit &hit) const {
        if (hit.kind != Hit::Field) return false;
        const LayoutObject &object = m_window.layout().objects[size_t(hit.object)];
        const Answer<FieldRef> field = resolveField(m_window.document(), {object.relationship, object.field});
        return field && field->definition.storageKind == FieldDefinition::Global;
    }

    bool hasButtons() const {
        return std::ranges::any_of(m_window.layout().derived.button, [](int end) { return end >= 0; });
    }

    // A form that is seen whole has no page below: the next record is.
    bool recordKey(const KeyPress &key) override {
        if ((key.key != Qt::Key_PageUp && key.key != Qt::Key_PageDown) || key.modifiers & CommandKey)
            return false;
        const Extent all = extent();
        if (all.height > all.area.height()) return false;
        m_window.goToRecord(m_window.cursor().number() + (key.key == Qt::Key_PageDown ? 1 : -1));
        return true;
    }
};

} // namespace

std::unique_ptr<ContentHandler> makeForm(DocumentWindow &window) {
    return std::make_unique<Form>(window);
}

} // namespace windows
