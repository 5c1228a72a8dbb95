// Pictures as screens and paper show them, also at another size than their own.
#pragma once

#include <QImage>

class QImageReader;

namespace scaling {

// In the colours of screens, whatever those of the camera are. The size is that of the picture as it is
// stored: the reader may turn it. Without one the picture keeps its own.
QImage read(QImageReader &reader, QSize size = {});

} // namespace scaling
