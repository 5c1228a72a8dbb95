// Above a window's records: how the text in edit looks, and its indents and tab stops on a scale.
#pragma once

#include "runtime/windows/windows.h"

#include <QToolButton>

namespace windows {

class Scale;

class TextRuler : public QWidget {
public:
    TextRuler(QWidget *parent, DocumentWindow &window);

    // Shows what the window edits. origin: where its records begin, when it edits nothing.
    void follow(int origin);

    RulerUnit unit() const;
    void setUnit(RulerUnit unit);

    std::function<void(Command)> command; // what its controls stand for

protected:
    void mouseDoubleClickEvent(QMouseEvent *event) override;

private:
    QToolButton *button(int item, Command command);
    QToolButton *popup(int item, int menu);
    void chooseUnits();

    QToolButton *m_font, *m_size, *m_units;
    std::vector<QToolButton *> m_faces, m_alignments, m_tabs;
    DocumentWindow &m_window;
    Scale *m_scale;
};

} // namespace windows
