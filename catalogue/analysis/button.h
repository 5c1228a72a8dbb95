// A picture button at the end of a row, as all windows of the analyses have them.
#pragma once

#include <QBoxLayout>
#include <QPushButton>

#include <functional>

namespace catalogue {

QPushButton *addButton(QBoxLayout *row, const char *name, const char *caption, const char *icon,
                       const char *tip, const std::function<void()> &click);

} // namespace catalogue
