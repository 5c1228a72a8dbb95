#include "catalogue/exchange/exchange.h"

#include "catalogue/core/session.h"
#include "catalogue/core/tables.h"
#include "catalogue/core/util.h"

#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QRegularExpression>
#include <QSaveFile>

namespace catalogue {

namespace {

using archive::Error;

QString senzaBlanks(const QString &text) { // at both ends; line breaks stay
    qsizetype from = 0, to = text.size();
    while (from < to && text[from] == ' ')
        ++from;
    while (to > from && text[to - 1] == ' ')
        --to;
    return text.mid(from, to - from);
}

class Exporter {
public:
    Exporter(int collection, const FormatoTesto &format) : fields_(aCampi[collection]), format_(format) {
        const auto voices = session().dbArchivio->snapshot("SELECT ID, [Desc] FROM TAB");
        for (int row = 0; row < voices->count(); ++row)
            voices_.insert(voices->fieldAt(row, "ID").toLongLong(), voices->fieldAt(row, "Desc").toString());
    }

    QString captions() const {
        QStringList line;
        for (const tCampo &field : fields_)
            line += bare(field.caption);
        return line.join(format_.separator);
    }

    QString record(const archive::Recordset &rows, int row) const {
        QStringList line;
        for (const tCampo &field : fields_)
            line += value(field.kind, rows.fieldAt(row, field.column));
        return line.join(format_.separator);
    }

private:
    QString delimited(QString text) const {
        text = senzaBlanks(text).replace('\n', ' ').replace('\r', ' ');
        if (format_.doubleDelimiter && !format_.delimiter.isEmpty())
            text.replace(format_.delimiter, format_.delimiter + format_.delimiter);
        return format_.delimiter + text + format_.delimiter;
    }
    // Delimited only where its own characters would be taken for a separator: "1,5" between commas.
    QString bare(const QString &text) const {
        const bool clear = format_.separator.isEmpty() || !text.contains(format_.separator);
        return clear ? text : delimited(text);
    }

    QString value(const QString &kind, const QVariant &value) const {
        if (kind == "TXTSTR") return value.toString().isEmpty() ? QString() : delimited(value.toString());
        if (kind == "CBO") {
            const auto voice = voices_.constFind(value.toLongLong());
            return voice == voices_.constEnd() ? QString() : delimited(*voice);
        }
        if (kind == "CHK") return value.toLongLong() != 0 ? "Si" : "No";
        if (kind == "TXTNUM") {
            const QString digits = QString::number(value.toDouble(), 'f', QLocale::FloatingPointShortest);
            return bare(QString(digits).replace('.', ','));
        }
        if (kind == "TXTDTA") return bare(forms::formatValue(value, "dd-mm-yyyy"));
        if (kind == "TXTTIM") return bare(ora(qMax(0LL, value.toLongLong())));
        return {};
    }
    static QString ora(qlonglong seconds) { // a duration may have more than 24 hours
        return QStringLiteral("%1:%2:%3")
            .arg(seconds / 3600, 2, 10, QChar('0'))
            .arg(seconds / 60 % 60, 2, 10, QChar('0'))
            .arg(seconds % 60, 2, 10, QChar('0'));
    }

    const QList<tCampo> &fields_;
    const FormatoTesto &format_;
    QHash<qlonglong, QString> voices_;
};

[[noreturn]] void nonScritto(const QFileDevice &file) {
    if (file.error() == QFileDevice::ResourceError) throw Error(Error::Full, 61, "Spazio su disco esaurito");
    throw Error(Error::ReadOnly, 75, "Impossibile scrivere il file " + file.fileName());
}

} // namespace

void EsportaTesto(int collection, const FormatoTesto &format, QIODevice &file) {
    const Exporter exporter(collection, format);
    const auto write = [&](const QString &line) {
        const QByteArray bytes = line.toUtf8() + "\r\n";
        if (file.write(bytes) == bytes.size()) return;
        if (const auto *disk = qobject_cast<QFileDevice *>(&file)) nonScritto(*disk);
        throw Error(Error::General, 57, file.errorString());
    };
    if (format.captions) write(exporter.captions());
    QStringList columns;
    for (const tCampo &field : aCampi[collection])
        columns += archive::bracketed(field.column);
    auto &db = *session().dbArchivio;
    db.transaction([&] { // all records of one moment, and no locking for each of them
        const auto rows = db.dynaset("SELECT " + columns.join(", ") + " FROM " + aRaccolte[collection].query);
        for (int row = 0; row < rows->count(); ++row)
            write(exporter.record(*rows, row));
    });
}

namespace {

class frmExport : public forms::Dialog {
public:
    explicit frmExport(QWidget *owner);

private:
    void esporta();

    QLineEdit *txtSep, *txtDel;
    QCheckBox *chkRadDel, *chkPriRig;
};

frmExport::frmExport(QWidget *owner) : Dialog("frmExport", "Esportazioni", owner) {
    auto *intro =
        new QLabel("Esportazione della raccolta corrente in formato testo delimitato (l'utilizzo di "
                   "questa funzione e' consigliato ad utenti esperti).");
    intro->setWordWrap(true);

    auto *Frame1 = named(new QGroupBox(" Opzioni di esportazione "), "Frame1");
    auto *options = new QGridLayout(Frame1);
    const FormatoTesto usual;
    const auto character = [&](const char *name, const char *label, const QString &value) {
        auto *edit = named(new QLineEdit(value), name);
        edit->setMaxLength(1);
        edit->setFixedWidth(32);
        edit->setAlignment(Qt::AlignCenter);
        const int row = options->rowCount();
        options->addWidget(new QLabel(label), row, 0);
        options->addWidget(edit, row, 1);
        return edit;
    };
    txtSep = character("txtSep", "Carattere di separazione campi", usual.separator);
    txtDel = character("txtDel", "Carattere di delimitazione testo", usual.delimiter);
    const auto choice = [&](const char *name, const char *caption) {
        auto *box = named(new QCheckBox(caption), name);
        box->setChecked(true);
        options->addWidget(box, options->rowCount(), 0, 1, 2);
        return box;
    };
    chkRadDel = choice("chkRadDel", "Raddoppio del delimitatore all'interno del testo");
    chkPriRig = choice("chkPriRig", "La prima riga contiene l'intestazione dei campi");

    auto *buttons = new QHBoxLayout;
    addButton(buttons, "cmdEsporta", "E&sporta  ", "export", "", [this] { esporta(); })->setDefault(true);
    buttons->addStretch(1);
    addButton(buttons, "cmdAiuto", "", "help", "Guida in linea", [this] { PremiF1(this); });
    addButton(buttons, "cmdEsci", "&Esci    ", "exit", "", [this] { reject(); });

    auto *column = new QVBoxLayout(this);
    column->addWidget(intro);
    column->addWidget(Frame1);
    column->addLayout(buttons);
    layout()->setSizeConstraint(QLayout::SetFixedSize);
    intro->setFixedWidth(400);
    EvidenziaFocus(this);
    txtSep->selectAll(); // typing replaces it
}

void frmExport::esporta() {
    const int collection = session().iRacCorrente;
    const QString typed =
        forms::questions().saveFile(this, "Salva con nome", aRaccolte[collection].caption + ".txt",
                                    "File di testo (*.txt);;Tutti i file (*)");
    QString path = typed.trimmed();
    if (path.isEmpty()) return;
    static const QRegularExpression extension(R"(\.[A-Za-z]\w*$)"); // not "dott. Neri", nor "3.12"
    if (!path.contains(extension)) path += ".txt";
    if (!bAccettaNome(path, typed)) return;
    if (bStessoFile(path, session().sArchivioCorrente)) {
        iMessaggio("Il file scelto e' l'archivio in uso!", 0);
        return;
    }
    const bool written = Esegui("frmExport!cmdEsporta", [&] {
        const forms::Hourglass waiting;
        forms::letEventsThrough(); // the file dialog goes
        QSaveFile file(path);      // the earlier file stays until the new one is whole
        if (!file.open(QIODevice::WriteOnly)) nonScritto(file);
        EsportaTesto(collection,
                     {txtSep->text(), txtDel->text(), chkRadDel->isChecked(), chkPriRig->isChecked()}, file);
        // commit() alone would take a file whose last part did not fit on the disk.
        if (!file.flush() || !file.commit()) nonScritto(file);
    });
    if (!written) return;
    iMessaggio("Esportazione terminata con successo!", 0);
    accept();
}

} // namespace

void MostraExport() {
    MostraDialogo<frmExport>();
}

} // namespace catalogue
