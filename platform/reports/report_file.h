// What a report file says. REPORTS.md tells how it is written.
#pragma once

#include <QList>
#include <QString>

namespace reports {

struct Column {
    QString field;
    QString title;
    double width = 0; // table: share of the page's width; card: hundredths of it
    QString format;   // as for forms::formatValue(), or "quota"
    bool sum = false;
};

struct ReportFile {
    QString title;
    QString items; // what the rows are, for the totals: "Libri"
    QString query;
    bool landscape = false;
    double fontSize = 9;
    QList<Column> groups; // field, title and format
    bool card = false;    // columns are the fields of a card, else those of a table
    QList<Column> columns;
};

// Throws Error::BadFile, or BadLine with the line that is wrong.
ReportFile readReportFile(const QString &path);

} // namespace reports
