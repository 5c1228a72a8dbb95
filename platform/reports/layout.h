// Turns the rows of a report into pages, one page at a time. Lengths are tenths of a point.
#pragma once

#include "platform/archive/archive.h"
#include "platform/reports/report_file.h"

#include <QFontMetricsF>
#include <QHash>
#include <QRectF>

class QPainter;

namespace reports {

// Where a page begins, with all that is needed to lay it out again.
struct Mark {
    struct Sums {
        int count = 0;
        QList<double> values; // one a column
    };
    int record = 0;
    int line = 0;     // of that record's lines
    QList<Sums> sums; // before the record: of the whole report, then of each group
};

class Layout {
public:
    // Throws archive::Error, and Error::BadQuery for a field that the rows do not have.
    Layout(const ReportFile &report, archive::DatabasePtr database, const QString &subtitle, QSizeF paper);

    int records() const { return records_; }
    Mark first() const;
    // Lays out the page that begins at the mark, draws it when there is a painter, and tells where the next
    // one begins. finished(): there is no next one.
    Mark page(const Mark &start, int number, QPainter *painter);
    bool finished(const Mark &mark) const { return mark.record >= records_; }

private:
    struct Text {
        double x, width;
        QString text;
        enum Style { Normal, Bold, Label, Title } style = Normal;
        bool right = false;
    };
    // The smallest piece that a page break leaves whole.
    struct Line {
        double height;
        QList<Text> texts;
        bool keepWithNext = false;
        enum Ground { Plain, Shaded, RuleBelow, RuleAbove } ground = Plain;
    };
    using Lines = QList<Line>;

    Lines linesOf(int record, QList<Mark::Sums> &sums);
    void addTotals(Lines &lines, const QString &label, const Mark::Sums &sums) const;
    void addTableRow(Lines &lines, int record);
    void addCard(Lines &lines, int record);
    void addRow(Lines &lines, const QList<Text> &cells, Line::Ground ground) const;
    Lines pageHead() const;
    Lines continuedGroups(const Mark &start);

    int firstChangedGroup(int record);
    QString groupText(int level, int record);
    QString textOf(const Column &column, int record);
    QString format(const Column &column, const QVariant &value) const;
    double columnTotal(const QString &field) const;

    QStringList wrap(const QString &text, double width, Text::Style style) const;
    const QFont &font(Text::Style style) const {
        return style == Text::Title ? titleFont_ : style == Text::Bold ? boldFont_ : font_;
    }
    const QFontMetricsF &metrics(Text::Style style) const {
        return style == Text::Title ? title_ : style == Text::Bold ? bold_ : normal_;
    }
    void drawLine(QPainter &painter, const Line &line, double y) const;

    ReportFile report_;
    archive::DatabasePtr database_;
    archive::RecordsetPtr rows_;
    int records_ = 0;
    QString subtitle_, today_;
    QSizeF paper_;
    double left_, width_, lineHeight_;
    QFont font_, boldFont_, titleFont_;
    QFontMetricsF normal_, bold_, title_;
    QList<double> columnX_, columnWidth_;
    double labelWidth_ = 0;
    mutable QHash<QString, double> totals_;
};

} // namespace reports
