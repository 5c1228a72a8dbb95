#include "runtime/design/drawcontent.h"
#include "runtime/design/toolbar.h"

#include <QPainter>
#include <QScopedValueRollback>
#include <algorithm>

namespace design {

void DrawContent::orderTabs() {
    endText();
    m_editor.select({});
    m_tabs.emplace(layout());
    showTabPanel(m_tools, &*m_tabs, [this](TabButton button) {
        if (!m_tabs || m_endsTabs) return;
        if (button != TabButton::Cancel) takeTyped();
        switch (button) {
        case TabButton::Ok:
            return void(endTabs(true));
        case TabButton::Cancel:
            return void(endTabs(false));
        case TabButton::All:
            m_tabs->numberAll();
            break;
        case TabButton::Rest:
            m_tabs->numberRest();
            break;
        case TabButton::Clear:
            m_tabs->clear();
            break;
        }
        followTabs(m_tools, *m_tabs);
        m_window.refresh();
    });
    m_window.refresh();
}

bool DrawContent::endTabs(bool stores) {
    constexpr int AskRest = 3650;
    enum Answer { Number = 1, LeaveOut = 2 };
    if (!m_tabs || m_endsTabs) return !m_tabs;
    const QScopedValueRollback<bool> ends(m_endsTabs, true); // what was pressed quickly comes while it asks
    takeTyped();
    if (stores && !m_tabs->isWhole()) {
        const int answer = questions().choose(AskRest);
        if (answer != Number && answer != LeaveOut) return false;
        if (answer == Number) m_tabs->numberRest();
    }
    TabNumbers numbers = *m_tabs;
    m_tabs.reset();
    showTabPanel(m_tools, nullptr, {});
    if (stores) m_editor.change([&](Layout &layout, Selection &) { numbers.store(layout); });
    m_window.window().widget()->setFocus();
    m_window.refresh();
    return true;
}

bool DrawContent::tabKey(const KeyPress &key) {
    if (key.key == Qt::Key_Return || key.key == Qt::Key_Enter || key.key == Qt::Key_Escape) {
        endTabs(key.key != Qt::Key_Escape);
        return true;
    }
    // Digits are for the field clicked last, and hold once another one is clicked.
    constexpr int Most = 9999;
    const bool digit = key.character >= '0' && key.character <= '9',
               shorter = key.key == Qt::Key_Backspace || key.key == Qt::Key_Delete;
    if (m_tabs->current() < 0 || (!digit && !shorter)) return key.character != 0;
    const int now = m_typed.value_or(0);
    m_typed = shorter ? now / 10 : std::min(Most, now * 10 + key.character - '0');
    m_window.refresh();
    return true;
}

void DrawContent::takeTyped() {
    if (!m_tabs || !m_typed) return;
    if (!m_tabs->setNumber(*m_typed)) SysBeep();
    m_typed.reset();
}

// The objects of a layout that was read again are others.
void DrawContent::followFields() {
    if (!m_tabs) return;
    TabNumbers now(layout());
    const auto isSame = [](const TabNumbers::Place &a, const TabNumbers::Place &b) {
        return a.id == b.id && a.repetition == b.repetition;
    };
    if (std::ranges::equal(now.places(), m_tabs->places(), isSame)) return;
    m_tabs = std::move(now);
    m_typed.reset();
    followTabs(m_tools, *m_tabs);
}

void DrawContent::clickTab(Point16 at) {
    const DrawSettings settings = drawing();
    const std::vector<TabNumbers::Place> &places = m_tabs->places();
    for (int i = int(places.size()) - 1; i >= 0; --i) {
        const int index = indexOf(layout(), places[size_t(i)].id);
        if (index < 0 ||
            !toUnits(repetitionRect(layout(), index, places[size_t(i)].repetition, true), settings)
                 .contains(at))
            continue;
        takeTyped();
        if (!m_tabs->click(i)) SysBeep();
        followTabs(m_tools, *m_tabs);
        return m_window.refresh();
    }
}

// An arrow at the corner of each repetition, with its number.
void DrawContent::drawTabs(QPainter &painter) {
    constexpr double Width = 36, Height = 25, Head = 12;
    const DrawSettings settings = drawing();
    QFont font = m_window.window().widget()->font();
    font.setBold(true);
    painter.setFont(font);
    const std::vector<TabNumbers::Place> &places = m_tabs->places();
    for (int i = 0; i < int(places.size()); ++i) {
        const int index = indexOf(layout(), places[size_t(i)].id);
        if (index < 0) continue;
        const Rect16 box =
            toUnits(repetitionRect(layout(), index, places[size_t(i)].repetition, true), settings);
        const double height = std::clamp<double>(box.height(), 14, Height * std::max(1., settings.zoom)),
                     scale = height / Height;
        const double left = box.left + .5, top = box.top + .5, shaft = left + (Width - Head) * scale,
                     bottom = top + height - 1;
        const double in = height * 4 / Height, middle = (top + bottom) / 2;
        const int number = i == m_tabs->current() && m_typed ? *m_typed : places[size_t(i)].number;
        const bool numbered = number > 0, chosen = i == m_tabs->chosen();
        painter.setPen(QPen(Mark, i == m_tabs->current() ? 2 : 1));
        painter.setBrush(chosen ? QColor(0xFF, 0xD8, 0x60) : numbered ? Mark : QColor(Qt::white));
        painter.drawPolygon(QPolygonF({{left, top + in},
                                       {shaft, top + in},
                                       {shaft, top},
                                       {left + Width * scale, middle},
                                       {shaft, bottom},
                                       {shaft, bottom - in},
                                       {left, bottom - in}}));
        if (!numbered) continue;
        painter.setPen(Qt::white);
        painter.drawText(QRectF(left, top, (Width - Head / 2) * scale, height), Qt::AlignCenter,
                         QString::number(number));
    }
}

} // namespace design
