// A pie or bar chart of one value a part, flat or with depth, drawn on whatever a painter paints on: window,
// printer and PDF alike. Lengths are 1/96 inch.
#pragma once

#include <QList>
#include <QPainterPath>
#include <QString>

class QPainter;

namespace catalogue {

struct Chart {
    struct Part {
        QString label;
        double value;
    };
    QString title, footnote;
    QList<Part> parts;

    bool bars = false, depth = true;
    // How the eye looks at a chart with depth, in degrees: from above, and turned around.
    double elevation = 60, rotation = 0;
    int labelled = -1; // the part that shows its label

    // Returns the outline of each part, in the painter's coordinates.
    QList<QPainterPath> draw(QPainter &painter, const QRectF &area) const;

    QString labelOf(int part) const; // value, share and name
    QColor colour(int part) const;
};

} // namespace catalogue
