// The few plain functions of platform/archive, until that folder is built.
#include "platform/archive/archive.h"

namespace archive {
static const QDate firstDay(1899, 12, 30);
Error::Error(Kind kind, int number, const QString &description)
    : std::runtime_error(description.toStdString()), kind(kind), number(number), description(description) {}
int daysFromDate(QDate date) {
    return int(firstDay.daysTo(date));
}
QDate dateFromDays(int days) {
    return firstDay.addDays(days);
}
QString quoted(const QString &text) {
    return '\'' + QString(text).replace('\'', "''") + '\'';
}
QString bracketed(const QString &name) {
    return '[' + name + ']';
}
} // namespace archive
