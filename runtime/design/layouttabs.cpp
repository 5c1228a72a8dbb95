#include "runtime/design/drawcontent.h"

#include <QPainter>

namespace design {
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

} // namespace design
