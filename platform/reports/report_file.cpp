#include "platform/reports/report_file.h"

#include "platform/forms/forms.h"
#include "platform/profile/profile.h"
#include "platform/reports/reports.h"

#include <QFile>
#include <QFileInfo>
#include <QRegularExpression>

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
            setting(line);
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

    void setting(const QString &line) {
        const QString key = line.section('=', 0, 0).trimmed().toLower(),
                      value = line.section('=', 1).trimmed();
        if (key == "titolo")
            report.title = value;
        else if (key == "elementi")
            report.items = value;
        else if (key == "dati")
            report.query = value;
        else if (key == "foglio")
            report.landscape = landscape(value.toLower());
        else if (key == "carattere")
            report.fontSize = fontSize(value);
        else
            throw "riga sconosciuta: " + line;
    }

    static bool landscape(const QString &value) {
        if (value != "verticale" && value != "orizzontale")
            throw QString("foglio deve essere verticale o orizzontale");
        return value == "orizzontale";
    }

    static double fontSize(const QString &value) {
        const double points = forms::parseNumber(value, nullptr);
        if (points < 5 || points > 24) throw QString("carattere deve essere un numero da 5 a 24");
        return points;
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
                                       "dd-mm-yyyy", "hh:mm:ss", "Sì/No", "quota"};
        if (!known.contains(format))
            throw QString("formato sconosciuto: %1. Ci sono %2").arg(line, known.mid(1).join("  "));
    }

    QString section_;
};

} // namespace

ReportFile readReportFile(const QString &path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) throw Error(Error::BadFile, path + ": " + file.errorString());
    const QString text = fromAnyText(file.readAll());
    static const QRegularExpression binary("[\\x00-\\x08]");
    if (text.contains(binary)) throw Error(Error::BadFile, path + ": non e' un testo");
    Reader reader;
    QString place = QFileInfo(path).fileName();
    try {
        int number = 0;
        const QString file = place;
        for (const QString &raw : text.split('\n')) {
            const QString line = raw.simplified();
            place = QString("%1, riga %2").arg(file).arg(++number);
            if (!line.isEmpty() && !line.startsWith('#')) reader.read(line);
        }
        place = file;
        reader.finish();
    } catch (const QString &fault) {
        throw Error(Error::BadLine, place + ": " + fault);
    }
    return reader.report;
}

} // namespace reports
