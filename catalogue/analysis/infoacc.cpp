#include "catalogue/analysis/analysis.h"
#include "catalogue/analysis/report.h"
#include "catalogue/core/session.h"
#include "catalogue/core/util.h"
#include "catalogue/records/binding.h"
#include "catalogue/windows/windows.h"

#include <QBoxLayout>
#include <QFrame>
#include <QGridLayout>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>

namespace catalogue {

namespace {

// What items of all collections can be listed by.
struct Proprieta {
    const char *text, *column, *list;
};
constexpr Proprieta properties[] = {{"Proprietario", "Proprietario", "PROPRIETA"},
                                    {"Stato / Condizioni", "Condizioni", "STATO"},
                                    {"Luogo di acquisto", "LuogoAcquisto", "DOVEACQ"},
                                    {"Posizione", "Posizione", "POS"}};

class frmInfoAcc : public forms::Dialog {
public:
    explicit frmInfoAcc(QWidget *owner);
    ~frmInfoAcc() override { forms::stopFlash(); }

private:
    QWidget *scelte();
    QLayout *comandi();
    const Proprieta &scelta() const { return properties[cboCampo->value().toInt()]; }
    void campoScelto();
    void elabora();
    void Ricalcola();
    QString filtro() const;
    void elenca(const archive::RecordsetPtr &items);
    void Stampa(bool bAnteprima);
    void StartFlash() { forms::startFlash(cmdElabora, Qt::red, 400); }

    QString sCampoCorrente;          // column of the last calculation
    std::function<bool()> creaQuery; // stores its query
    forms::DataCombo *cboCampo, *cboFiltro;
    QRadioButton *optTutti, *optUno;
    std::array<QCheckBox *, 7> chkRac;
    forms::Grid *grd;
    QProgressBar *progBar;
    QPushButton *cmdElabora, *cmdAnteprima, *cmdStampa;
};

frmInfoAcc::frmInfoAcc(QWidget *owner) : Dialog("frmInfoAcc", "Elenchi multiraccolta", owner) {
    const forms::Hourglass waiting;
    grd = named(new forms::Grid, "grd");
    progBar = named(new QProgressBar, "progBar");
    QSizePolicy policy = progBar->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    progBar->setSizePolicy(policy);
    progBar->hide();
    auto *right = new QVBoxLayout;
    right->addWidget(grd, 1);
    right->addWidget(progBar);
    auto *top = new QHBoxLayout;
    top->addWidget(scelte());
    top->addLayout(right, 1);
    auto *column = new QVBoxLayout(this);
    column->addLayout(top, 1);
    column->addLayout(comandi());
    EvidenziaFocus(this);
    resize(980, 560);

    cmdStampa->setEnabled(false);
    cmdAnteprima->setEnabled(false);
    for (const Proprieta &property : properties)
        cboCampo->addRow(property.text, &property - properties);
    SelezionaPrimaVoce(cboCampo);
    connect(cboCampo, &QComboBox::currentIndexChanged, this, &frmInfoAcc::campoScelto);
    campoScelto();
}

QWidget *frmInfoAcc::scelte() {
    auto *frame = new QFrame;
    frame->setFrameShape(QFrame::StyledPanel);
    auto *column = new QVBoxLayout(frame);
    const auto add = [&](auto *control, const char *name) {
        control->setObjectName(name);
        column->addWidget(control);
        return control;
    };
    column->addWidget(new QLabel("Elencare per:"));
    cboCampo = add(new forms::DataCombo, "cboCampo");
    column->addSpacing(8);
    optTutti = add(new QRadioButton("Tutti"), "optTutti");
    optTutti->setChecked(true);
    optUno = add(new QRadioButton("Uno in particolare:"), "optUno");
    cboFiltro = add(new forms::DataCombo, "cboFiltro");
    cboFiltro->setEnabled(false);
    cboFiltro->setMinimumWidth(210);
    connect(optUno, &QRadioButton::toggled, cboFiltro, &QWidget::setEnabled);
    connect(optUno, &QRadioButton::toggled, this, &frmInfoAcc::StartFlash);
    connect(cboFiltro, &QComboBox::currentIndexChanged, this, &frmInfoAcc::StartFlash);
    column->addSpacing(12);
    column->addWidget(new QLabel("Includere le seguenti raccolte:"));
    const char *collections[] = {"Libri", "Riviste", "Audio", "Video", "Software", "Medicinali", "Oggetti"};
    for (size_t i = 0; i < chkRac.size(); ++i) {
        chkRac[i] = new QCheckBox(collections[i]);
        chkRac[i]->setObjectName(QStringLiteral("chkRac(%1)").arg(i));
        chkRac[i]->setChecked(true);
        connect(chkRac[i], &QCheckBox::toggled, this, &frmInfoAcc::StartFlash);
        column->addWidget(chkRac[i]);
    }
    column->addStretch(1);
    return frame;
}

QLayout *frmInfoAcc::comandi() {
    auto *row = new QHBoxLayout;
    cmdElabora = addButton(row, "cmdElabora", "E&labora    ", "lists", "", [this] { elabora(); });
    cmdElabora->setDefault(true);
    cmdAnteprima =
        addButton(row, "cmdAnteprima", "", "preview", "Anteprima di stampa", [this] { Stampa(true); });
    cmdStampa = addButton(row, "cmdStampa", "&Stampa   ", "print", "", [this] { Stampa(false); });
    row->addStretch(1);
    addButton(row, "cmdIdea", "", "tips", "Suggerimenti...", [this] { MostraSuggerimenti("ELEMULT", this); });
    addButton(row, "cmdAiuto", "", "help", "Guida in linea", [this] { PremiF1(this); });
    addButton(row, "cmdEsci", "&Esci    ", "exit", "", [this] { reject(); });
    return row;
}

void frmInfoAcc::campoScelto() {
    Esegui("frmInfoAcc!cboCampo", [this] { CaricaComboTAB(-1, scelta().list, cboFiltro); });
    SelezionaPrimaVoce(cboFiltro);
    StartFlash();
}

void frmInfoAcc::elabora() {
    forms::stopFlash();
    const forms::Hourglass waiting;
    forms::letEventsThrough();
    grd->setUpdatesEnabled(false);
    Esegui("frmInfoAcc!ricalcola", [this] { Ricalcola(); });
    grd->setUpdatesEnabled(true);
    progBar->hide();
    sCampoCorrente = scelta().column;
    cmdStampa->setEnabled(grd->rowCount() > 0);
    cmdAnteprima->setEnabled(grd->rowCount() > 0);
}

QString frmInfoAcc::filtro() const {
    const QString column = scelta().column, voice = cboFiltro->text();
    QStringList conditions;
    if (optUno->isChecked())
        conditions += voice.isEmpty() ? "(" + column + " = '' or " + column + " Is Null)"
                                      : column + " = " + archive::quoted(voice);
    for (size_t i = 0; i < chkRac.size(); ++i)
        if (!chkRac[i]->isChecked()) conditions += " TipoRac <>" + QString::number(i);
    return conditions.isEmpty() ? QString() : " WHERE " + conditions.join(" AND ");
}

void frmInfoAcc::Ricalcola() {
    grd->removeRows();
    grd->removeColumns();
    grd->insertColumn(0, {}, scelta().text, 2400);
    grd->insertColumn(1, {}, "Raccolta", 1300);
    grd->insertColumn(2, {}, "Codice", 1200);
    grd->insertColumn(3, {}, "Descrizione", 4300);
    grd->insertColumn(4, {}, "Valore", 1200, "#,##0");

    const auto database = session().dbArchivio;
    const QString items =
        "SELECT * FROM Q_ELENCHI_MULTIPLI_STEP1" + filtro() + " ORDER BY " + scelta().column + ", TipoRac";
    creaQuery = [=] { return bCreaQueryDef("Q_ELENCHI_MULTIPLI_STEP2", items, database); };
    if (!creaQuery()) return;
    database->runQuery("Q_AggiornaTitoliRiviste");
    elenca(database->snapshot("SELECT * FROM Q_ELENCHI_MULTIPLI_STEP2"));
}

void frmInfoAcc::elenca(const archive::RecordsetPtr &items) {
    if (items->count() == 0) return;
    progBar->setRange(0, items->count());
    progBar->setValue(0);
    progBar->show();
    const QString none(QChar(127)); // which no voice and no collection is called
    QString lastVoice = none, lastCollection = none;
    double total = 0;
    for (int row = 0; row < items->count(); ++row) {
        const auto text = [&](const char *column) { return items->fieldAt(row, column).toString(); };
        const QString voice = text(scelta().column), collection = text("DescRac");
        const bool newVoice = voice != lastVoice, newCollection = newVoice || collection != lastCollection;
        const double value = items->fieldAt(row, "valore").toDouble();
        total += value;
        grd->addRow({newVoice ? voice : "", newCollection ? collection : "", text("cod"), text("titolo"),
                     value == 0 ? "" : forms::formatValue(value, "#,##0")});
        lastVoice = voice;
        lastCollection = collection;
        progBar->setValue(row + 1);
    }
    if (total == 0) return;
    grd->addRow({});
    grd->addRow({"", "", "", "T O T A L E", forms::formatValue(total, "#,##0")});
}

void frmInfoAcc::Stampa(bool bAnteprima) {
    StampaAnalisi("ELEMLT" + sCampoCorrente.left(2) + ".RPT", creaQuery, {}, bAnteprima, this);
}

} // namespace

void MostraElenchiMultipli() {
    MostraDialogo<frmInfoAcc>();
}

} // namespace catalogue
