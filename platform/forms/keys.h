// What keys mean to fields. Inside this folder only.
#pragma once

#include <QKeyEvent>

namespace forms {

// Shift and its like type nothing by themselves.
inline bool isModifier(const QKeyEvent &event) {
    return (event.key() >= Qt::Key_Shift && event.key() <= Qt::Key_ScrollLock) ||
           event.key() == Qt::Key_AltGr;
}

inline bool isCommand(const QKeyEvent &event) {
    return event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
}

} // namespace forms
