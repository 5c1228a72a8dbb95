#include "catalogue/analysis/button.h"

#include "catalogue/pictures/pictures.h"

namespace catalogue {

QPushButton *addButton(QBoxLayout *row, const char *name, const char *caption, const char *icon,
                       const char *tip, const std::function<void()> &click) {
    auto *button = new QPushButton(picture(icon), caption);
    button->setObjectName(name);
    button->setToolTip(tip);
    QObject::connect(button, &QPushButton::clicked, button, click);
    row->addWidget(button);
    return button;
}

} // namespace catalogue
