// Controls that follow the size of their window. A window registers its controls, has their distances
// recorded once, and calls PosChange() from its resize event. Windows and controls are known by their object
// names.
#pragma once

#include <QWidget>

namespace catalogue {

// Modes, for each direction: 0 stays, 1 moves with the right or bottom edge, 2 stretches with it.
void RegistraControllo(QWidget *window, QWidget *control, int horizontal, int vertical);
// With recordMinimum, the window's first recorded size is its least: a smaller window is laid out as if it
// had that size.
void MemorizzaPosizioni(QWidget *window, bool recordMinimum);
void PosChange(QWidget *window);
void RimuoviControllo(QWidget *window, QWidget *control);
void RimuoviForm(QWidget *window);

} // namespace catalogue
