#include "catalogue/core/util.h"

#include "catalogue/core/session.h"
#include "catalogue/pictures/pictures.h"
#include "platform/profile/profile.h"

#include <QApplication>
#include <QDir>
#include <QFileInfo>
#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPointer>
#include <QPushButton>

namespace catalogue {

using forms::Answer;
using forms::Icon;

// ---- Errors and messages

void MostraErrore(const std::exception &error, const QString &tag) {
    constexpr int unnumbered = 5; // errors that no database raised
    const auto *known = dynamic_cast<const archive::Error *>(&error);
    QString text = "Si e' verificato un errore durante l'elaborazione. \n\nCodice errore: " +
                   QString::number(known ? known->number : unnumbered) +
                   "\nDescrizione: " + (known ? known->description : QString::fromUtf8(error.what())) + '\n';
    if (!tag.isEmpty()) text += "Procedura: " + tag;
    for (QWidget *window : QApplication::topLevelWidgets())
        if (window->objectName() == "frmAbout") window->close();
    forms::questions().message("Zelvani Scaffaro 98", text, Icon::Critical, false);
}

bool Esegui(const QString &tag, const std::function<void()> &work) {
    try {
        work();
        return true;
    } catch (const std::exception &error) {
        MostraErrore(error, tag);
        return false;
    }
}

int iMessaggio(const QString &text, int mode) {
    const Icon icon = mode == 0 ? Icon::Exclamation : mode == 2 ? Icon::Question : Icon::None;
    const Answer answer = forms::questions().message("Attenzione!", text, icon, mode == 2);
    return answer == Answer::Yes ? 1 : answer == Answer::No ? 0 : -1;
}

bool bAccettaPerdita(const QString &question) {
    return forms::questions().message("Attenzione!", question, Icon::Exclamation, true) == Answer::Yes;
}

bool bAccettaNome(const QString &name, const QString &typed) {
    return name == typed || !QFile::exists(name) ||
           bAccettaPerdita("Il file " + name + " esiste gia'. Vuoi sostituirlo?");
}

bool bPerdeModifica() {
    return bAccettaPerdita("L'ultima modifica non e' stata salvata. Uscire e perderla?");
}

namespace {

class frmAsk : public forms::Dialog {
public:
    frmAsk(const QString &prompt, const QString &initial, int maxLength)
        : Dialog("frmAsk", "  ", forms::activeOwner()) {
        auto *lblAsk = named(new QLabel(prompt), "lblAsk");
        lblAsk->setWordWrap(true);
        lblAsk->setTextFormat(Qt::PlainText);
        lblAsk->setStyleSheet("color: " + forms::ink("#800000"));
        txtAsk.setObjectName("txtAsk");
        txtAsk.setMaxLength(maxLength);
        txtAsk.setText(initial);
        txtAsk.selectAll();
        auto *cmdConferma = named(new QPushButton("&Conferma"), "cmdConferma");
        cmdConferma->setDefault(true);
        auto *cmdAnnulla = named(new QPushButton("&Annulla"), "cmdAnnulla");

        auto *grid = new QGridLayout(this);
        grid->setColumnStretch(0, 1);
        grid->addWidget(lblAsk, 0, 0, 1, 3);
        grid->addWidget(&txtAsk, 1, 0, 1, 3);
        grid->addWidget(cmdConferma, 2, 1);
        grid->addWidget(cmdAnnulla, 2, 2);
        setMinimumWidth(360);
        EvidenziaFocus(this);
        connect(cmdConferma, &QPushButton::clicked, this, &QDialog::accept);
        connect(cmdAnnulla, &QPushButton::clicked, this, &QDialog::reject);
    }
    QLineEdit txtAsk;
};

} // namespace

QString sChiedi(const QString &prompt, const QString &initial, int maxLength) {
    frmAsk dialog(prompt, initial, maxLength);
    dialog.showModal();
    return dialog.result() == QDialog::Accepted ? dialog.txtAsk.text() : QString();
}

// ---- Archive

bool ChiudiDB(const archive::DatabasePtr &database) {
    return Esegui("modUtil!ChiudiDB", [&] { database->close(); });
}

bool bCreaQueryDef(const QString &name, const QString &sql, const archive::DatabasePtr &database) {
    return Esegui("modUtil!bCreaQueryDef", [&] { database->setQuery(name, sql); });
}

bool bRecordCorrente(const archive::RecordsetPtr &rows) {
    return rows && rows->hasCurrent();
}

// ---- Files and paths

QString sPercorsoApp(const QString &name) {
    if (name.startsWith('/')) return name;
    const bool otherRoot = name.startsWith("\\\\") || name.mid(1, 1) == ":"; // a path of another system
    return otherRoot ? name : QDir::cleanPath(programFolder() + '/' + QString(name).replace('\\', '/'));
}

QString sPercorsoIni(const QString &path) {
    const QString folder = programFolder() + '/';
    // A "\" in a name would be read as a separator.
    const bool within = path.startsWith(folder) && !path.mid(folder.size()).contains('\\');
    return within ? "./" + path.mid(folder.size()) : path;
}

QString sNomeFile(const QString &path) {
    if (path.startsWith('/')) return path.section('/', -1); // where ":" and "\" may stand in a name
    return QString(path).replace(':', '/').replace('\\', '/').section('/', -1);
}

bool bStessoFile(const QString &path1, const QString &path2) {
    const QString file = QFileInfo(path1).canonicalFilePath(); // empty when there is none
    return !file.isEmpty() && file == QFileInfo(path2).canonicalFilePath();
}

// ---- Dates

int iGiorniMese(int month, int year) {
    return QDate(year, month, 1).daysInMonth();
}

QString NomeMese(int month) {
    static const QStringList names = {"Gennaio", "Febbraio", "Marzo",     "Aprile",  "Maggio",   "Giugno",
                                      "Luglio",  "Agosto",   "Settembre", "Ottobre", "Novembre", "Dicembre"};
    return names.value(month - 1);
}

void CaricaComboMesi(QComboBox *combo) {
    for (int month = 1; month <= 12; ++month)
        combo->addItem(NomeMese(month));
}

void CaricaComboAnni(QComboBox *combo) {
    for (int year = 1900; year <= 2099; ++year)
        combo->addItem(QString::number(year));
}

// ---- Windows and lists

namespace {

class Button : public QPushButton {
public:
    using QPushButton::QPushButton;

    bool makesRecord() const { return objectName() == "cmdAddNew" || objectName() == "cmdDuplica"; }

protected:
    bool event(QEvent *event) override {
        return (event->type() == QEvent::MouseButtonDblClick && makesRecord()) || QPushButton::event(event);
    }
};

} // namespace

QPushButton *addButton(QBoxLayout *row, const char *name, const char *caption, const char *icon,
                       const char *tip, const std::function<void()> &click) {
    auto *button = named(new Button(picture(icon), caption), name);
    button->setToolTip(tip);
    // The second click of two makes no further record, and leaves the keys in the first one.
    if (button->makesRecord()) button->setFocusPolicy(Qt::TabFocus);
    QObject::connect(button, &QPushButton::clicked, button, click);
    row->addWidget(button);
    return button;
}

void SelezionaVoce(QComboBox *list, const QString &text) {
    int row = 0;
    while (row < list->count() && list->itemText(row).trimmed() != text.trimmed())
        ++row;
    list->setCurrentIndex(row < list->count() ? row : -1);
}

void SelezionaPrimaVoce(QComboBox *list) {
    list->setCurrentIndex(list->count() > 0 ? 0 : -1);
}

void ImpostaValoreCombo(forms::DataCombo *combo, int column, const QVariant &value) {
    if (column == 0) {
        combo->selectText(value.toString());
        return;
    }
    combo->setValue(value);
    if (combo->currentIndex() < 0) SelezionaPrimaVoce(combo);
}

// ---- Focus highlight

static bool hasHighlight(const QWidget *control) {
    const QString name = control->objectName().toLower();
    return name.startsWith("txt") || name.startsWith("cb");
}

void EvidenziaFocus(bool on) {
    static QPointer<QWidget> highlighted;
    static QPalette own;
    if (highlighted) highlighted->setPalette(own);
    highlighted = on ? QApplication::focusWidget() : nullptr;
    if (!highlighted || !hasHighlight(highlighted)) {
        highlighted = nullptr;
        return;
    }
    own = highlighted->palette();
    QPalette colours = own;
    for (auto role : {QPalette::Base, QPalette::Button})
        colours.setColor(role, QColor(255, 255, 192));
    for (auto role : {QPalette::Text, QPalette::ButtonText})
        colours.setColor(role, Qt::black);
    highlighted->setPalette(colours);
}

void EvidenziaFocus(QWidget *window) {
    QObject::connect(qApp, &QApplication::focusChanged, window, [window](QWidget *left, QWidget *entered) {
        if (left && window->isAncestorOf(left)) EvidenziaFocus(false);
        if (entered && window->isAncestorOf(entered)) EvidenziaFocus(true);
    });
}

void PremiF1(QWidget *window) {
    for (auto type : {QEvent::KeyPress, QEvent::KeyRelease})
        QApplication::postEvent(window, new QKeyEvent(type, Qt::Key_F1, Qt::NoModifier));
}

} // namespace catalogue
