#include "platform/reports/report_file.h"

#include "platform/forms/forms.h"
#include "platform/reports/reports.h"

#include <QFile>
#include <QFileInfo>
#include <QTextStream>

namespace reports {

namespace {

// Reads the lines one by one; whatever it does not understand is an error, so that a slip is found at once.
class Reader {
public:
    ReportFile report;

    void read(const QString &line) {
        if (line.startsWith('['))
            openSection(line);
        else if (section_.isEmpty())
            setting(line.section('=', 0, 0).trimmed().toLower(), line.section('=', 1).trimmed());
        else
            column(line);
    }

    void finish() const {
        if (report.query.isEmpty()) throw QString("manca la riga \"dati\"");
        if (report.columns.isEmpty()) throw QString("manca la sezione [colonne] o [scheda]");
    }

private:
    void openSection(const QString &line) {
        section_ = line.toLower();
        if (section_ == "[scheda]")
            report.card = true;
        else if (section_ != "[gruppi]" && section_ != "[colonne]")
            throw "sezione sconosciuta " + line;
        if (section_ != "[gruppi]" && !report.columns.isEmpty())
            throw QString("[colonne] e [scheda] non possono stare insieme");
    }

    void setting(const QString &key, const QString &value) {
        if (key == "titolo")
            report.title = value;
        else if (key == "elementi")
            report.items = value;
        else if (key == "dati")
            report.query = value;
        else if (key == "foglio" && (value == "verticale" || value == "orizzontale"))
            report.landscape = value == "orizzontale";
        else if (key == "carattere" && value.toDouble() >= 5 && value.toDouble() <= 24)
            report.fontSize = value.toDouble();
        else
            throw QString("riga non valida: %1 = %2").arg(key, value);
    }

    void column(const QString &line) {
        QStringList cells = line.split('|');
        for (QString &cell : cells)
            cell = cell.trimmed();
        const bool group = section_ == "[gruppi]";
        Column column{cells.value(0), cells.value(1), 0, cells.value(group ? 2 : 3), false};
        if (column.field.isEmpty()) throw "manca il campo: " + line;
        if (!group) {
            bool number = false;
            column.width = forms::parseNumber(cells.value(2), &number);
            if (!number || column.width <= 0 || (report.card && column.width > 100))
                throw "larghezza non valida: " + line;
            if (!cells.value(4).isEmpty() && cells.value(4) != "somma") throw "totale sconosciuto: " + line;
            column.sum = cells.value(4) == "somma";
        }
        checkFormat(column.format, line);
        (group ? report.groups : report.columns).append(column);
    }

    void checkFormat(const QString &format, const QString &line) const {
        static const QStringList known{"",           "#,##0",    "0",     "##0.0%",
                                       "dd-mm-yyyy", "hh:mm:ss", "Si/No", "quota"};
        if (!known.contains(format)) throw "formato sconosciuto: " + line;
    }

    QString section_;
};

} // namespace

ReportFile readReportFile(const QString &path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) throw Error(Error::BadFile, path + ": " + file.errorString());
    QTextStream text(&file);
    Reader reader;
    int number = 0;
    try {
        while (!text.atEnd()) {
            const QString line = text.readLine(10000).trimmed();
            ++number;
            if (!line.isEmpty() && !line.startsWith('#')) reader.read(line);
        }
        reader.finish();
    } catch (const QString &fault) {
        // A file without any line of a report is something else.
        const bool isReport = !reader.report.title.isEmpty() || !reader.report.query.isEmpty();
        throw Error(isReport ? Error::BadLine : Error::BadFile,
                    QString("%1, riga %2: %3").arg(QFileInfo(path).fileName()).arg(number).arg(fault));
    }
    return reader.report;
}

} // namespace reports
