#include "platform/toolbox/colours.h"
#include "platform/toolbox/menus.h"
#include "runtime/dialogs/modal.h"

#include <QColorDialog>

namespace dialogs {

constexpr int OtherColour = 199, ItemText = 8340;

void offerOtherColour(Menu &menu) {
    if (!resources::showsDesignItems()) return;
    menu.appendSeparator();
    menu.append(toQString(GetString(ItemText)), OtherColour);
}

std::optional<Colour> chosenColour(int choice) {
    static QColor last = Qt::black;
    if (choice != OtherColour) return PaletteColourAt(choice);
    refuseInAction();
    const Up up;
    const QColor chosen = QColorDialog::getColor(last, frontWidget());
    if (!chosen.isValid()) return {};
    last = chosen;
    return Colour(chosen.red() | chosen.green() << 8 | chosen.blue() << 16);
}

} // namespace dialogs
