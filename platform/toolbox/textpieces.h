// How a text with its face is drawn: as pieces that each have one font.
#pragma once

#include "platform/toolbox/canvas.h"

class QColor;
class QPointF;

namespace toolbox {

void drawPieces(QPainter &painter, const TextStyle &style, QStringView text, QPointF at, const QColor &ink);

} // namespace toolbox
