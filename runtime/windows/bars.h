// The controls around a window's records. They show what they are told and tell what the user wants.
#pragma once

#include "platform/toolbox/menus.h"
#include "runtime/layouts/layouts.h"
#include "runtime/windows/windows.h"

#include <QToolButton>
#include <QWidget>

class QCheckBox;
class QComboBox;
class QLabel;
class QPushButton;
class QSlider;
class QSpinBox;

namespace windows {

// Left of the records: layouts, the book that steps through records, counts, and the buttons of the mode.
class StatusArea : public QWidget {
public:
    explicit StatusArea(QWidget *parent);

    struct Shown {
        WindowMode mode = Browse;
        int number = 0, count = 0; // of what is stepped through
        bool isWhole = true;       // false: there may be more
        int total = 0;             // records in the file
        bool isFoundSet = false;
        int sortState = 0;
        QString offer = {}; // in its place, where no record is shown
        bool omits = false; // the request
        bool paused = false, mayCancel = false;
    };
    void show(const Shown &shown);
    void setLayouts(const std::vector<std::pair<Bytes, Text>> &layouts, const Bytes &current);
    void setTools(QWidget *tools); // of its mode, below the rest; null for none. Deletes those before
    void openSymbols();
    void openLayouts();
    void editNumber(); // the number box takes the keys

    std::function<void(const Bytes &)> layoutChosen;
    std::function<void(int)> numberChosen;
    std::function<void()> find, omit, goOn, cancel;
    std::function<void(const Text &)> symbolChosen;
    std::function<void()> left;          // the number box gives the keys back
    std::function<void(bool in)> zoomed; // by a key in the number box

protected:
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    QLabel *label(const QString &name);
    QPushButton *button(const QString &name, int list, int item, const std::function<void()> &pressed);
    void slide();

    QComboBox *m_layouts;
    QToolButton *m_previous, *m_next, *m_symbols;
    QSpinBox *m_number;
    QSlider *m_slider;
    QLabel *m_count, *m_found, *m_sorted, *m_paused;
    QPushButton *m_find, *m_continue, *m_cancel;
    QCheckBox *m_omit;
    QWidget *m_tools = nullptr;
    int m_shown = 0;
    bool m_slides = false;
};

// Below them: zoom, the status area's switch and the mode.
class FrameRow : public QWidget {
public:
    explicit FrameRow(QWidget *parent);
    void show(int zoom, int largest, bool statusShown, WindowMode mode);
    void lock(bool zoom, bool status); // after show()

    std::function<void()> zoomSwitched, statusToggled;
    std::function<void(bool in)> zoomStepped;
    std::function<void(WindowMode)> modeChosen;

private:
    QToolButton *m_zoom, *m_out, *m_in, *m_status;
    QComboBox *m_mode;
};

} // namespace windows
