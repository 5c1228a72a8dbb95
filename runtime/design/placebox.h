// Where the selected objects stand and how large they are, or the selected part: six values in the ruler's
// units. A typed one moves or resizes them.
#pragma once

#include "runtime/design/editor.h"
#include "runtime/windows/windows.h"

#include <QWidget>

class QLabel;

namespace design {

class LengthBox;

class PlaceBox : public QWidget {
public:
    PlaceBox(Document &document, std::function<windows::RulerUnit()> unit, std::function<void()> left);
    void follow(const Editor &editor, bool typing = false); // then the value being typed too
    void show(const Rect16 &rect);
    void focusFirst();

protected:
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    enum Side { Left, Top, Right, Bottom, Width, Height, Sides };
    void showValues(const Rect16 &rect, bool typing);
    void store(int side, bool asks);
    static Rect16 goalOf(const Rect16 &from, int side, int value, int lowest);
    void goTo(int side);
    double perUnit() const; // points

    Document &m_document;
    std::function<windows::RulerUnit()> m_unit;
    std::function<void()> m_left;
    QLabel *m_name;
    bool m_stores = false;
    LengthBox *m_boxes[Sides];
};

} // namespace design
