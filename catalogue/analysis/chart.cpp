#include "catalogue/analysis/chart.h"

#include "platform/forms/forms.h"

#include <QFontMetricsF>
#include <QPainter>
#include <QtMath>

namespace catalogue {

namespace {

QFont chartFont(int size, bool bold = false) {
    QFont font("Liberation Sans");
    font.setPixelSize(size);
    font.setBold(bold);
    font.setHintingPreference(QFont::PreferNoHinting);
    return font;
}

QString wholeNumber(double value) {
    return forms::formatValue(value, "#,##0");
}

// One drawing; `room` is what is left of the area.
class Drawing {
public:
    Drawing(const Chart &chart, QPainter &painter, const QRectF &area)
        : chart_(chart), painter_(painter), room_(area), outlines_(chart.parts.size()) {
        for (const Chart::Part &part : chart.parts) {
            total_ += size(part);
            largest_ = qMax(largest_, size(part));
        }
    }
    QList<QPainterPath> run() {
        title();
        footnote_ = QRectF(room_.left(), room_.bottom() - 20, room_.width(), 20);
        room_.setBottom(footnote_.top() - 6);
        legend();
        painter_.setFont(chartFont(13));
        painter_.drawText(footnote_, Qt::AlignCenter, chart_.footnote);
        if (total_ > 0) chart_.bars ? bars() : pie();
        return outlines_;
    }

private:
    static double size(const Chart::Part &part) { return qMax(0.0, part.value); }

    void title();
    void legend();
    void legendEntries(const QRectF &place, int fontSize, double entryWidth);

    void pie();
    QPolygonF arc(double from, double to) const;
    void slice(int part, double from, double to);
    void wall(int part, double from, double to);

    void bars();
    void grid(double top, double step);
    void bar(int part, double top);
    static constexpr double acrossHeight = 20;
    double nameHeight() const;
    void names(double height);

    void label(QPointF centre) const;
    void face(int part, const QPolygonF &shape, const QColor &colour);

    const Chart &chart_;
    QPainter &painter_;
    QRectF room_, footnote_;
    QList<QPainterPath> outlines_;
    double total_ = 0, largest_ = 0;

    QPointF centre_; // of the pie
    QSizeF radius_;
    double thickness_ = 0;
    QPointF back_; // from a bar's front to its back
    double pitch_ = 0;
};

void Drawing::title() {
    painter_.setFont(chartFont(17, true));
    painter_.setPen(Qt::black);
    const int flags = Qt::AlignHCenter | Qt::AlignTop | Qt::TextWordWrap;
    const QRectF place(room_.left(), room_.top(), room_.width(), room_.height() / 4);
    const QRectF used = painter_.boundingRect(place, flags, chart_.title);
    painter_.drawText(place, flags, chart_.title);
    room_.setTop(qMin(used.bottom(), place.bottom()) + 12);
}

// Beside the chart, or below it on an upright page. With many parts its letters shrink to make room.
void Drawing::legend() {
    const bool below = room_.height() > room_.width();
    for (int size = 12; size >= 8; --size) {
        const QFontMetricsF metrics(chartFont(size));
        double widest = 0;
        for (const Chart::Part &part : chart_.parts)
            widest = qMax(widest, metrics.horizontalAdvance(part.label));
        const double row = size * 1.35;
        const bool few = chart_.parts.size() * row <= room_.height() / (below ? 2 : 1);
        const double entry = qMin(widest, size * (few ? 22.0 : 14.0)) + size * 2.5;
        const double columns =
            below ? qMax(1.0, std::floor(room_.width() / entry))
                  : qBound(1.0, std::floor(room_.width() * 0.45 / entry),
                           std::ceil(double(chart_.parts.size()) / std::floor(room_.height() / row)));
        const double rows = std::ceil(double(chart_.parts.size()) / columns);
        const double most = below ? room_.height() * 0.5 : room_.height();
        if (rows * row > most && size > 8) continue;
        const double height = std::floor(qMin(rows * row, most) / row) * row;
        QRectF place = room_;
        if (below) {
            const double used = std::ceil(double(chart_.parts.size()) / std::floor(height / row)) * entry;
            room_.setHeight(qMin(room_.height() - height - 14, room_.width()));
            place.setTop(room_.bottom() + 14);
            footnote_.moveTop(place.top() + height + 10);
            place.adjust(qMax(0.0, (place.width() - used) / 2), 0, 0, 0);
        } else {
            place.setLeft(room_.right() - columns * entry);
            place.setTop(room_.center().y() - height / 2);
            room_.setRight(place.left() - 14);
        }
        place.setHeight(height + 1);
        return legendEntries(place, size, entry);
    }
}

void Drawing::legendEntries(const QRectF &place, int fontSize, double entryWidth) {
    const double row = fontSize * 1.35;
    const int rows = qMax(1, int(place.height() / row)),
              columns = qMax(1, int(place.width() / entryWidth + 0.01));
    const int parts = int(chart_.parts.size()), room = rows * columns;
    const int shown = parts > room ? room - 1 : parts;
    painter_.setFont(chartFont(fontSize));
    const QFontMetricsF metrics(painter_.font());
    for (int i = 0; i < qMin(parts, room); ++i) {
        const QPointF corner = place.topLeft() + QPointF(i / rows * entryWidth, i % rows * row);
        const QRectF text(corner + QPointF(fontSize * 1.3, 0), QSizeF(entryWidth - fontSize * 2, row));
        QString name = QString("... e altre %1 voci").arg(parts - shown);
        if (i < shown) {
            name = chart_.parts[i].label;
            painter_.fillRect(QRectF(corner + QPointF(0, row * 0.15), QSizeF(row * 0.7, row * 0.7)),
                              chart_.colour(i));
        }
        painter_.drawText(text, Qt::AlignLeft | Qt::AlignVCenter,
                          metrics.elidedText(name, Qt::ElideMiddle, text.width()));
    }
}

void Drawing::face(int part, const QPolygonF &shape, const QColor &colour) {
    // The lines between parts would hide very thin ones.
    const double line = chart_.parts.size() > 60 ? 0.2 : 0.8;
    painter_.setPen(QPen(Qt::white, line, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter_.setBrush(colour);
    painter_.drawPolygon(shape);
    outlines_[part].setFillRule(Qt::WindingFill);
    outlines_[part].addPolygon(shape);
    outlines_[part].closeSubpath();
}

// Red, with its middle there, but inside the area.
void Drawing::label(QPointF centre) const {
    painter_.setFont(chartFont(11, true));
    const QString text = chart_.labelOf(chart_.labelled);
    QRectF box = painter_.boundingRect(QRectF(), Qt::AlignCenter, text).adjusted(-5, -3, 5, 3);
    box.moveCenter(centre);
    box.moveLeft(qMax(room_.left(), qMin(box.left(), room_.right() - box.width())));
    box.moveTop(qMax(room_.top(), box.top()));
    painter_.fillRect(box, Qt::red);
    painter_.setPen(Qt::white);
    painter_.drawText(box, Qt::AlignCenter, text);
}

// ---- Pie: angles in degrees, clockwise from the top

void Drawing::pie() {
    const double tilt = chart_.depth ? qDegreesToRadians(chart_.elevation) : M_PI / 2;
    const double flat = std::sin(tilt), thick = chart_.depth ? 0.4 * std::cos(tilt) : 0;
    const double wide = qMin(room_.width() / 2, room_.height() / (2 * flat + thick)) * 0.96;
    radius_ = {wide, wide * flat};
    thickness_ = wide * thick;
    centre_ = room_.center() - QPointF(0, thickness_ / 2);

    QList<double> edges{chart_.depth ? chart_.rotation : 0};
    for (const Chart::Part &part : chart_.parts)
        edges.append(edges.last() + size(part) / total_ * 360);
    if (chart_.depth)
        for (int i = 0; i < chart_.parts.size(); ++i)
            wall(i, edges[i], edges[i + 1]);
    for (int i = 0; i < chart_.parts.size(); ++i)
        slice(i, edges[i], edges[i + 1]);
    if (chart_.labelled < 0) return;
    const double middle = qDegreesToRadians((edges[chart_.labelled] + edges[chart_.labelled + 1]) / 2);
    label(centre_ + QPointF(std::sin(middle) * radius_.width(), -std::cos(middle) * radius_.height()) * 0.65);
}

QPolygonF Drawing::arc(double from, double to) const {
    const int steps = qMax(1, qCeil((to - from) / 2));
    QPolygonF points;
    for (int i = 0; i <= steps; ++i) {
        const double angle = qDegreesToRadians(from + (to - from) * i / steps);
        points.append(centre_ +
                      QPointF(std::sin(angle) * radius_.width(), -std::cos(angle) * radius_.height()));
    }
    return points;
}

void Drawing::slice(int part, double from, double to) {
    QPolygonF shape = arc(from, to);
    if (to - from < 359.99) shape.append(centre_);
    face(part, shape, chart_.colour(part));
}

// The rim shows in front only, from a quarter past to a quarter to.
void Drawing::wall(int part, double from, double to) {
    for (int turn = -1; turn <= 2; ++turn) {
        const double begin = qMax(from, 90.0 + 360 * turn), end = qMin(to, 270.0 + 360 * turn);
        if (begin >= end) continue;
        const QPolygonF upper = arc(begin, end);
        QPolygonF shape = upper;
        for (auto point = upper.crbegin(); point != upper.crend(); ++point)
            shape.append(*point + QPointF(0, thickness_));
        face(part, shape, chart_.colour(part).darker(140));
    }
}

// ---- Bars

void Drawing::bars() {
    // The scale ends on a round number.
    const double magnitude = std::pow(10, std::floor(std::log10(largest_ / 4)));
    double step = magnitude * 10;
    for (const double round : {5.0, 2.0, 1.0})
        if (round * magnitude * 4.999 >= largest_) step = round * magnitude;
    step = qMax(1.0, step);
    const double top = std::ceil(largest_ / step - 1e-9) * step;

    const int count = int(chart_.parts.size());
    const double numbers = QFontMetricsF(chartFont(11)).horizontalAdvance(wholeNumber(top)) + 8;
    room_.adjust(numbers, 34, 0, 0); // above, a label has its place
    if (chart_.depth) {
        const double length = qBound(12.0, room_.width() / count * 0.8, 70.0);
        back_ = QPointF(-std::sin(qDegreesToRadians(chart_.rotation)),
                        -std::sin(qDegreesToRadians(chart_.elevation))) *
                length;
        room_.adjust(qMax(0.0, -back_.x()), qMax(-34.0, -34 - back_.y()), -qMax(0.0, back_.x()), 0);
    }
    pitch_ = room_.width() / count;
    const double below = nameHeight();
    room_.setBottom(room_.bottom() - below);
    grid(top, step);
    // What stands behind its neighbour comes first.
    for (int i = 0; i < count; ++i)
        bar(back_.x() < 0 ? count - 1 - i : i, top);
    if (below > 0) names(below);
    if (chart_.labelled >= 0 && !chart_.depth)
        label({room_.left() + (chart_.labelled + 0.5) * pitch_,
               room_.bottom() - size(chart_.parts[chart_.labelled]) / top * room_.height() - 18});
}

void Drawing::grid(double top, double step) {
    painter_.setFont(chartFont(11));
    painter_.setBrush(QColor("#f3f6f8"));
    painter_.setPen(Qt::NoPen);
    painter_.drawRect(room_.translated(back_));
    for (double value = 0; value <= top * 1.0001; value += step) {
        const QPointF left(room_.left(), room_.bottom() - value / top * room_.height());
        const QPointF width(room_.width(), 0);
        painter_.setPen(QPen(QColor("#c2c9ce"), 0.8));
        painter_.drawLine(left, left + back_);
        painter_.drawLine(left + back_, left + back_ + width);
        painter_.setPen(Qt::black);
        painter_.drawText(QRectF(left.x() - 206 + qMin(0.0, back_.x()), left.y() - 10, 200, 20),
                          Qt::AlignRight | Qt::AlignVCenter, wholeNumber(value));
    }
}

void Drawing::bar(int part, double top) {
    const double width = qMin(pitch_ * 0.72, 120.0), height = size(chart_.parts[part]) / top * room_.height();
    const QRectF front(room_.left() + part * pitch_ + (pitch_ - width) / 2, room_.bottom() - height, width,
                       height);
    const QColor colour = chart_.colour(part);
    if (!back_.isNull()) {
        const double side = back_.x() < 0 ? front.left() : front.right();
        const QPointF upper(side, front.top()), lower(side, front.bottom());
        face(part, QPolygonF{upper, upper + back_, lower + back_, lower}, colour.darker(140));
        face(part,
             QPolygonF{front.topLeft(), front.topLeft() + back_, front.topRight() + back_, front.topRight()},
             colour.lighter(115));
    }
    face(part, QPolygonF(front), colour);
}

// Below the bars stand their names: across where all have room, else upright; none below very thin ones.
double Drawing::nameHeight() const {
    const QFontMetricsF metrics(chartFont(11));
    double widest = 0;
    for (const Chart::Part &part : chart_.parts)
        widest = qMax(widest, metrics.horizontalAdvance(part.label));
    if (widest < pitch_ - 4) return acrossHeight;
    return pitch_ < 13 ? 0 : qMin(widest + 10, room_.height() / 3);
}

void Drawing::names(double height) {
    painter_.setFont(chartFont(11));
    painter_.setPen(Qt::black);
    const QFontMetricsF metrics(painter_.font());
    const bool across = height == acrossHeight;
    for (int i = 0; i < chart_.parts.size(); ++i) {
        painter_.save();
        painter_.translate(room_.left() + (i + 0.5) * pitch_, room_.bottom() + 5);
        if (!across) painter_.rotate(-90);
        const QRectF place = across ? QRectF(-pitch_ / 2, 0, pitch_, 16) : QRectF(-height, -8, height, 16);
        painter_.drawText(place, across ? Qt::AlignCenter : Qt::AlignRight | Qt::AlignVCenter,
                          metrics.elidedText(chart_.parts[i].label, Qt::ElideMiddle, place.width()));
        painter_.restore();
    }
}

} // namespace

QList<QPainterPath> Chart::draw(QPainter &painter, const QRectF &area) const {
    painter.save();
    painter.setRenderHints(QPainter::Antialiasing | QPainter::TextAntialiasing);
    const QList<QPainterPath> outlines = Drawing(*this, painter, area).run();
    painter.restore();
    return outlines;
}

QString Chart::labelOf(int part) const {
    double total = 0;
    for (const Part &each : parts)
        total += each.value;
    return forms::formatValue(parts[part].value, "#,##0") + "  " +
           forms::formatValue(parts[part].value / total, "##0.0%") + "\n" + parts[part].label;
}

// A few well told apart colours, then the same ones darker and lighter, and then all of them again.
QColor Chart::colour(int part) const {
    static const char *const colours[] = {"#4e8fc7", "#f0a23c", "#5fae6b", "#d9605a", "#9678c0",
                                          "#e3c542", "#49b0ad", "#c9739f", "#8d6e57", "#7d93a1"};
    constexpr int shades[] = {100, 135, 75, 165, 117, 200, 87};
    const int count = int(std::size(colours)), all = count * int(std::size(shades));
    // The last slice of a pie lies beside the first one.
    if (part > 0 && part + 1 == parts.size() && part % count == 0) part += count / 2;
    return QColor(colours[part % count]).darker(shades[part % all / count]);
}

} // namespace catalogue
