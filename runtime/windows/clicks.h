// The second click of two means what the first one has met. Whatever else is there by then, in another
// window, layout, row or dialog, does not hear of it.
#pragma once

#include "runtime/windows/contents.h"

#include <QPointer>
#include <optional>

namespace windows {

class Clicks {
public:
    static Clicks &one();

    // All events of the program pass by here. True: this one goes nowhere.
    bool swallows(const QObject &receiver, const QEvent &event);
    // A press in a file's contents that comes to `met`. False: it was not meant.
    bool isMeant(DocumentWindow &window, const Met &met, bool isSecond);
    void forget(); // the first click went nowhere, and the second one goes along

private:
    QPointer<const QObject> m_window; // that the first one came to
    QPointer<QWidget> m_contents;     // of a file; none elsewhere
    Met m_met;                        // there
    bool m_hasSwallowed = false;      // the release follows
};

} // namespace windows
