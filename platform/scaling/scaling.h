// Pictures that are read at another size than their own.
#pragma once

#include <QImage>

class QImageReader;

namespace scaling {

// The size is that of the picture as it is stored: the reader may turn it.
QImage read(QImageReader &reader, QSize size);

} // namespace scaling
