#include "platform/reports/layout.h"

#include "platform/forms/forms.h"
#include "platform/reports/reports.h"

#include <QPainter>
#include <QTextLayout>

namespace reports {

static constexpr double margin = 425, gap = 75; // 15 mm, and the space between two columns

static QFont reportFont(double points, bool bold) {
    QFont font("Liberation Sans");
    font.setPixelSize(qRound(points * 10));
    font.setBold(bold);
    font.setHintingPreference(QFont::PreferNoHinting);
    return font;
}

static bool alignedRight(const QString &format) {
    static const QStringList numbers{"#,##0", "0", "##0.0%", "hh:mm:ss", "quota"};
    return numbers.contains(format);
}

Layout::Layout(const ReportFile &report, archive::DatabasePtr database, const QString &subtitle, QSizeF paper)
    : report_(report), database_(std::move(database)),
      rows_(database_->snapshot("SELECT * FROM " + archive::bracketed(report.query))),
      records_(rows_->count()), subtitle_(subtitle), today_(QDate::currentDate().toString("dd-MM-yyyy")),
      paper_(paper), left_(margin), width_(paper.width() - 2 * margin), lineHeight_(report.fontSize * 13.5),
      font_(reportFont(report.fontSize, false)), boldFont_(reportFont(report.fontSize, true)),
      titleFont_(reportFont(report.fontSize * 1.6, true)), normal_(font_), bold_(boldFont_),
      title_(titleFont_) {
    const QStringList known = rows_->columns();
    double parts = 0;
    for (const Column &column : report_.columns + report_.groups) {
        if (!known.contains(column.field, Qt::CaseInsensitive))
            throw Error(Error::BadQuery, QString("%1 non ha il campo %2. Ha questi: %3")
                                             .arg(report_.query, column.field, known.join(", ")));
        parts += column.width;
        labelWidth_ = qMax(labelWidth_, normal_.horizontalAdvance(column.title) + gap);
    }
    double x = left_;
    for (const Column &column : std::as_const(report_.columns)) {
        columnX_.append(x);
        columnWidth_.append(column.width / parts * width_ - gap);
        x += column.width / parts * width_;
    }
    columnWidth_.last() += gap;
}

Mark Layout::first() const {
    const Mark::Sums none{0, QList<double>(report_.columns.size(), 0)};
    return {0, 0, QList<Mark::Sums>(report_.groups.size() + 1, none)};
}

// ---- Values ------------------------------------------------------------------------------------------

double Layout::columnTotal(const QString &field) const {
    if (totals_.contains(field)) return totals_[field];
    double &total = totals_[field];
    for (int record = 0; record < records_; ++record)
        total += rows_->fieldAt(record, field).toDouble();
    return total;
}

QString Layout::format(const Column &column, const QVariant &value) const {
    if (column.format != "quota") return forms::formatValue(value, column.format);
    const double total = columnTotal(column.field);
    return total == 0 ? QString() : forms::formatValue(value.toDouble() / total, "##0.0%");
}

QString Layout::textOf(const Column &column, int record) {
    QString text = format(column, rows_->fieldAt(record, column.field));
    while (!text.isEmpty() && text.back().isSpace())
        text.chop(1);
    return text.replace('\t', "    "); // measured and drawn, tabs would differ in width
}

QString Layout::groupText(int level, int record) {
    const Column &group = report_.groups[level];
    const QString text = textOf(group, record);
    return (group.title.isEmpty() ? QString() : group.title + ": ") + (text.isEmpty() ? "-" : text);
}

int Layout::firstChangedGroup(int record) {
    const int levels = int(report_.groups.size());
    if (record == 0 || record == records_) return 0;
    for (int level = 0; level < levels; ++level)
        if (groupText(level, record) != groupText(level, record - 1)) return level;
    return levels;
}

// ---- Lines -------------------------------------------------------------------------------------------

QStringList Layout::wrap(const QString &text, double width, Text::Style style) const {
    if (text.isEmpty() || (!text.contains('\n') && metrics(style).horizontalAdvance(text) <= width))
        return {text};
    QString flowing = text;
    flowing.remove('\r').replace('\n', QChar::LineSeparator);
    QTextLayout layout(flowing, font(style));
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    layout.setTextOption(option);
    layout.beginLayout();
    QStringList lines;
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        line.setLineWidth(width);
        lines.append(flowing.mid(line.textStart(), line.textLength()).remove(QChar::LineSeparator).trimmed());
    }
    layout.endLayout();
    return lines;
}

// Cells side by side, each as many lines as its text takes.
void Layout::addRow(Lines &lines, const QList<Text> &cells, Line::Ground ground) const {
    QList<QStringList> wrapped;
    qsizetype height = 1;
    for (const Text &cell : cells) {
        // Numbers and codes become narrower: broken in two, "1.234.567" would read as something else.
        const double narrowest = cell.right ? 0.5 : 0.75;
        const bool whole = !cell.text.contains(' ') && !cell.text.contains('\n') &&
                           metrics(cell.style).horizontalAdvance(cell.text) * narrowest <= cell.width;
        wrapped.append(whole ? QStringList{cell.text} : wrap(cell.text, cell.width, cell.style));
        height = qMax(height, wrapped.last().size());
    }
    for (int i = 0; i < height; ++i) {
        Line line{lineHeight_, {}, i + 1 < height, Line::Plain};
        if (ground == Line::Shaded || i + 1 == height) line.ground = ground;
        for (int c = 0; c < cells.size(); ++c)
            if (i < wrapped[c].size() && !wrapped[c][i].isEmpty()) {
                line.texts.append(cells[c]);
                line.texts.last().text = wrapped[c][i];
            }
        lines.append(line);
    }
}

void Layout::addTableRow(Lines &lines, int record) {
    QList<Text> cells;
    for (int c = 0; c < report_.columns.size(); ++c) {
        const Column &column = report_.columns[c];
        cells.append({columnX_[c], columnWidth_[c], textOf(column, record), Text::Normal,
                      alignedRight(column.format)});
    }
    addRow(lines, cells, Line::RuleBelow);
}

// The fields fill one row after the other; the first row stands out as the card's heading.
void Layout::addCard(Lines &lines, int record) {
    const qsizetype begin = lines.size();
    QList<Text> cells;
    double used = 0;
    bool heading = true;
    const auto closeRow = [&] {
        cells.last().right = heading && cells.size() > 1; // at the paper's edge
        addRow(lines, cells, heading ? Line::Shaded : Line::Plain);
        cells.clear();
        used = 0;
        heading = false;
    };
    for (const Column &column : std::as_const(report_.columns)) {
        if (used > 0 && used + column.width > 100.01) closeRow();
        const double x = left_ + used / 100 * width_,
                     width = column.width / 100 * width_ - (used + column.width < 99.9 ? gap : 0);
        const double label = heading ? 0 : labelWidth_;
        if (!heading) cells.append({x, label, column.title, Text::Label});
        cells.append({x + label, width - label, textOf(column, record), heading ? Text::Bold : Text::Normal});
        used += column.width;
    }
    closeRow();
    for (qsizetype i = begin; i < lines.size(); ++i)
        lines[i].keepWithNext = true;
    lines.append({lineHeight_, {}, false, Line::Plain});
}

void Layout::addTotals(Lines &lines, const QString &label, const Mark::Sums &sums) const {
    lines.last().keepWithNext = true; // on a page of their own nobody knows what they are about
    QString text = "Totale" + label;
    if (!report_.items.isEmpty()) text += QString(" - %1: %2").arg(report_.items).arg(sums.count);
    Line line{lineHeight_ * 1.2, {}, false, Line::RuleAbove};
    double room = width_;
    for (qsizetype c = report_.columns.size() - 1; c >= 0 && !report_.card; --c)
        if (report_.columns[c].sum) {
            const Column &column = report_.columns[c];
            room = columnX_[c] - left_ - gap;
            line.texts.prepend({columnX_[c], columnWidth_[c], format(column, sums.values[c]), Text::Bold,
                                alignedRight(column.format)});
        }
    room = qMax(room, width_ / 4);
    const QStringList wrapped = wrap(text, room, Text::Bold);
    for (int i = 0; i < wrapped.size(); ++i) {
        Line part{
            lineHeight_ * 1.2, {{left_, room, wrapped[i], Text::Bold}}, i + 1 < wrapped.size(), Line::Plain};
        if (i == 0) part.ground = Line::RuleAbove;
        if (i == 0) part.texts += line.texts;
        lines.append(part);
    }
}

// All that a record brings to the page: the headings of the groups that begin with it, itself, and the totals
// of those that end with it. sums are brought up to date.
Layout::Lines Layout::linesOf(int record, QList<Mark::Sums> &sums) {
    Lines lines;
    const int levels = int(report_.groups.size());
    const int beginning = firstChangedGroup(record), ending = firstChangedGroup(record + 1);
    for (int level = beginning; level < levels; ++level) {
        sums[level + 1] = first().sums[0];
        if (level == beginning) lines.append({lineHeight_ * 0.5, {}, true, Line::Plain});
        addRow(lines,
               {{left_ + level * 2 * gap, width_ - level * 2 * gap, groupText(level, record), Text::Bold}},
               level == 0 ? Line::Shaded : Line::Plain);
    }
    for (Line &line : lines)
        line.keepWithNext = true;
    report_.card ? addCard(lines, record) : addTableRow(lines, record);
    for (Mark::Sums &level : sums) {
        ++level.count;
        for (int c = 0; c < report_.columns.size(); ++c)
            if (report_.columns[c].sum)
                level.values[c] += rows_->fieldAt(record, report_.columns[c].field).toDouble();
    }
    if (report_.card) return lines;
    for (int level = levels - 1; level >= ending; --level)
        if (sums[level + 1].count > 1) {
            const QString group = textOf(report_.groups[level], record);
            const QString title = report_.groups[level].title.toLower();
            const QString none = title.isEmpty() ? "-" : "senza " + title; // the whole report's has no name
            addTotals(lines, ' ' + (group.isEmpty() ? none : group), sums[level + 1]);
        }
    if (record + 1 == records_) addTotals(lines, {}, sums[0]);
    return lines;
}

// ---- Pages -------------------------------------------------------------------------------------------

Layout::Lines Layout::pageHead() const {
    Lines lines;
    const double dateWidth = normal_.horizontalAdvance(today_);
    addRow(lines,
           {{left_, width_ - dateWidth - gap, report_.title, Text::Title},
            {left_ + width_ - dateWidth, dateWidth, today_, Text::Normal, true}},
           Line::Plain);
    for (Line &line : lines)
        line.height *= 1.5;
    if (!subtitle_.isEmpty()) addRow(lines, {{left_, width_, subtitle_}}, Line::Plain);
    lines.append({lineHeight_ * 0.6, {}, false, Line::Plain});
    if (report_.card) return lines;
    QList<Text> titles;
    for (int c = 0; c < report_.columns.size(); ++c)
        titles.append({columnX_[c], columnWidth_[c], report_.columns[c].title, Text::Bold,
                       alignedRight(report_.columns[c].format)});
    addRow(lines, titles, Line::Shaded);
    return lines;
}

// The headings of the groups, and of the card, that the page before did not finish.
Layout::Lines Layout::continuedGroups(const Mark &start) {
    if (start.record == 0 && start.line == 0) return {};
    const int levels = start.line > 0 ? int(report_.groups.size()) : firstChangedGroup(start.record);
    Lines lines;
    if (levels > 0 && !report_.card) lines.append({lineHeight_ * 0.5, {}, false, Line::Plain});
    for (int level = 0; level < levels; ++level)
        addRow(lines,
               {{left_ + level * 2 * gap, width_ - level * 2 * gap,
                 groupText(level, start.record) + " (segue)", Text::Bold}},
               level == 0 ? Line::Shaded : Line::Plain);
    if (report_.card && start.line > 0)
        addRow(lines, {{left_, width_, textOf(report_.columns[0], start.record) + " (segue)", Text::Bold}},
               Line::Shaded);
    return lines;
}

Mark Layout::page(const Mark &start, int number, QPainter *painter) {
    const double bottom = paper_.height() - margin - 2 * lineHeight_;
    double y = margin;
    const auto put = [&](const Line &line) {
        if (painter) drawLine(*painter, line, y);
        y += line.height;
    };
    for (const Line &line : pageHead() + continuedGroups(start))
        put(line);
    if (painter) {
        const QString text = QString("Pagina %1").arg(number + 1);
        drawLine(*painter, {lineHeight_, {{left_, width_, text, Text::Normal, true}}},
                 paper_.height() - margin - lineHeight_);
    }

    const double top = y;
    Mark mark = start;
    for (; mark.record < records_; ++mark.record, mark.line = 0) {
        QList<Mark::Sums> sums = mark.sums;
        const Lines lines = linesOf(mark.record, sums);
        while (mark.line < lines.size()) {
            int end = mark.line;
            double height = lines[end].height;
            while (lines[end].keepWithNext && end + 1 < lines.size())
                height += lines[++end].height;
            if (y + height > bottom && y > top) return mark;
            // What is longer than a page is cut between two of its lines.
            while (mark.line <= end && (y + lines[mark.line].height <= bottom || y == top))
                put(lines[mark.line++]);
            // The space below a card may be cut off: on the next page it would be all that goes on.
            if (report_.card && mark.line + 1 == lines.size()) ++mark.line;
            if (mark.line <= end) return mark;
        }
        mark.sums = sums;
    }
    return mark;
}

void Layout::drawLine(QPainter &painter, const Line &line, double y) const {
    static const QColor shade("#e3ecf4"), rule("#c9ced2"), label("#5f6b73");
    if (line.ground == Line::Shaded) painter.fillRect(QRectF(left_ - 20, y, width_ + 40, line.height), shade);
    painter.setPen(QPen(rule, 5));
    if (line.ground == Line::RuleBelow)
        painter.drawLine(QLineF(left_, y + line.height, left_ + width_, y + line.height));
    if (line.ground == Line::RuleAbove) painter.drawLine(QLineF(left_, y, left_ + width_, y));
    for (const Text &text : line.texts) {
        painter.setPen(text.style == Text::Label ? label : Qt::black);
        painter.setFont(font(text.style));
        const QFontMetricsF &size = metrics(text.style);
        const double width = size.horizontalAdvance(text.text), narrowed = qMin(width, text.width);
        const QPointF place(text.right ? text.x + text.width - narrowed : text.x,
                            y + (line.height + size.ascent() - size.descent()) / 2);
        if (narrowed == width) {
            painter.drawText(place, text.text);
            continue;
        }
        painter.save();
        painter.translate(place);
        painter.scale(narrowed / width, 1);
        painter.drawText(QPointF(), text.text);
        painter.restore();
    }
}

} // namespace reports
