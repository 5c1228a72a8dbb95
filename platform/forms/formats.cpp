#include "platform/forms/forms.h"

#include <QLocale>
#include <QRegularExpression>

namespace forms {

// Its signs are those of Italian, whose newer tables leave out the point of 1.234.
static const QLocale &german() {
    static const QLocale locale(QLocale::German, QLocale::Germany);
    return locale;
}

static QString formatNumber(double value, int decimals, bool grouped) {
    QLocale locale = german();
    if (!grouped) locale.setNumberOptions(QLocale::OmitGroupSeparator);
    return locale.toString(value, 'f', decimals);
}

static QString formatTime(qlonglong seconds) {
    return QStringLiteral("%1:%2:%3")
        .arg(seconds / 3600)
        .arg(seconds / 60 % 60, 2, 10, QLatin1Char('0'))
        .arg(seconds % 60, 2, 10, QLatin1Char('0'));
}

QString formatValue(const QVariant &value, const QString &format) {
    if (!value.isValid() || value.isNull()) return {};
    if (format.isEmpty() && value.typeId() == QMetaType::QString) return value.toString();
    bool isNumber = false;
    const double number = value.toDouble(&isNumber);
    if (!isNumber) return value.toString();
    if (format.isEmpty())
        return value.typeId() == QMetaType::Double ? german().toString(number, 'g', 15).remove('.')
                                                   : value.toString();
    if (format == "#,##0") return formatNumber(number, 0, true);
    if (format == "0") return formatNumber(number, 0, false);
    if (format == "##0.0%") return formatNumber(number * 100, 1, false) + '%';
    if (format == "dd-mm-yyyy") return archive::dateFromDays(int(number)).toString("dd-MM-yyyy");
    if (format == "hh:mm:ss") return formatTime(qMax(0LL, qRound64(number)));
    if (format.count('/') == 1) return format.section('/', number != 0 ? 0 : 1, number != 0 ? 0 : 1);
    return value.toString();
}

double parseNumber(const QString &text, bool *ok) {
    static const QRegularExpression pattern(R"(^[+-]?(\d+|\d{1,3}(\.\d{3})+)(,\d*)?$)");
    QString plain = text.trimmed();
    const bool fits = pattern.match(plain).hasMatch();
    plain.remove('.').replace(',', '.');
    bool converted = false;
    const double number = fits ? plain.toDouble(&converted) : 0;
    if (ok) *ok = converted;
    return number;
}

double typedNumber(const QString &text, bool *ok) {
    static const QRegularExpression slip(",\\d{3}");
    const double number = parseNumber(text.simplified().replace(' ', '.'), ok);
    *ok = *ok && !text.contains(slip);
    return number;
}

QDate parseDate(const QString &text) {
    static const QRegularExpression digitsAlone(R"(^(\d\d)(\d\d)(\d\d|\d{4})$)"),
        pattern(R"(^(\d{1,2})[-/.](\d{1,2})[-/.](\d{4}|\d{2})$)");
    const auto match = pattern.match(text.trimmed().replace(digitsAlone, R"(\1-\2-\3)"));
    if (!match.hasMatch()) return {};
    int year = match.captured(3).toInt();
    if (match.capturedLength(3) == 2) {
        const int latest = QDate::currentDate().year() + 5;
        year += latest - latest % 100;
        if (year > latest) year -= 100;
    }
    return QDate(year, match.captured(2).toInt(), match.captured(1).toInt());
}

} // namespace forms
