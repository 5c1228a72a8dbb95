#include "catalogue/analysis/analysis.h"
#include "catalogue/analysis/grafico.h"
#include "catalogue/analysis/report.h"
#include "catalogue/core/session.h"
#include "catalogue/core/tables.h"
#include "catalogue/core/util.h"
#include "catalogue/windows/windows.h"

#include <QBoxLayout>
#include <QButtonGroup>
#include <QFrame>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>

namespace catalogue {

namespace {

class frmGruppi : public forms::Dialog {
public:
    explicit frmGruppi(QWidget *owner);
    ~frmGruppi() override { forms::stopFlash(); }

private:
    QWidget *scelte();
    QLayout *comandi();
    void elabora();
    void Ricalcola();
    std::function<bool()> queryScelte() const;
    void mostraGruppi(const archive::RecordsetPtr &groups);
    void colonne();
    void disegna();
    void StartFlash() { forms::startFlash(cmdElabora, Qt::red, 400); }

    const int collection = session().iRacCorrente;
    QString calcolato, sottotitolo;  // what the last calculation was, for chart and report
    std::function<bool()> creaQuery; // stores its queries: others who have the archive open store theirs
    forms::DataCombo *cboCampo;
    QRadioButton *optTuttiRecord, *optSeleRecord, *optQta, *optVal;
    forms::Grid *grd;
    QPushButton *cmdElabora, *cmdAnteprima, *cmdStampa, *cmdGrafico;
};

QRadioButton *option(const char *name, const QString &caption, bool checked) {
    auto *made = named(new QRadioButton(caption), name);
    made->setChecked(checked);
    return made;
}

frmGruppi::frmGruppi(QWidget *owner) : Dialog("frmGruppi", "Analisi raggruppamenti", owner) {
    const forms::Hourglass waiting;
    grd = named(new forms::Grid, "grd");
    auto *top = new QHBoxLayout;
    top->addWidget(scelte());
    top->addWidget(grd, 1);
    auto *column = new QVBoxLayout(this);
    column->addLayout(top, 1);
    column->addLayout(comandi());
    EvidenziaFocus(this);
    resize(900, 480);

    QList<std::pair<QString, qlonglong>> fields;
    for (int i = 0; i < aCampi[collection].size(); ++i)
        if (aCampi[collection][i].kind == "CBO") fields.append({aCampi[collection][i].caption, i});
    cboCampo->setRows(fields);
    ImpostaValoreCombo(cboCampo, 0, {});
    connect(cboCampo, &QComboBox::currentIndexChanged, this, &frmGruppi::StartFlash);
    connect(optTuttiRecord, &QRadioButton::toggled, this, &frmGruppi::StartFlash);
    elabora();
}

QWidget *frmGruppi::scelte() {
    auto *frame = new QFrame;
    frame->setFrameShape(QFrame::StyledPanel);
    auto *column = new QVBoxLayout(frame);
    const auto label = [&](const QString &text) {
        auto *made = new QLabel(text);
        made->setWordWrap(true);
        column->addWidget(made);
        return made;
    };
    label("Analisi dei raggruppamenti per la raccolta corrente:");
    auto *lblRacc = label("<b><u>" + aRaccolte[collection].caption + "</u></b>");
    lblRacc->setObjectName("lblRacc");
    lblRacc->setAlignment(Qt::AlignCenter);
    column->addSpacing(12);
    label("Raggruppare per:");
    cboCampo = named(new forms::DataCombo, "cboCampo");
    column->addWidget(cboCampo);
    column->addSpacing(12);
    label("Esaminare:");
    optTuttiRecord = option("optTuttiRecord", "Tutti i record della raccolta", true);
    // A radio button has no lines of its own to wrap.
    optSeleRecord =
        option("optSeleRecord", "Solo i record della raccolta\nselezionati con il filtro corrente", false);
    column->addWidget(optTuttiRecord);
    column->addWidget(optSeleRecord);
    column->addStretch(1);
    return frame;
}

QLayout *frmGruppi::comandi() {
    auto *row = new QHBoxLayout;
    cmdElabora = addButton(row, "cmdElabora", "E&labora    ", "lists", "", [this] { elabora(); });
    cmdElabora->setDefault(true);
    const auto print = [this](bool preview) {
        StampaAnalisi("gruppi.rpt", creaQuery, sottotitolo, preview, this);
    };
    cmdAnteprima =
        addButton(row, "cmdAnteprima", "", "preview", "Anteprima di stampa", [print] { print(true); });
    cmdStampa = addButton(row, "cmdStampa", "&Stampa    ", "print", "", [print] { print(false); });
    row->addSpacing(12);
    cmdGrafico = addButton(row, "cmdGrafico", "&Grafico      ", "grouping", "", [this] { disegna(); });
    optQta = option("optQta", "Per quantita'", true);
    optVal = option("optVal", "Per valore", false);
    auto *what = new QButtonGroup(this);
    for (QRadioButton *choice : {optQta, optVal}) {
        what->addButton(choice);
        row->addWidget(choice);
    }
    row->addStretch(1);
    addButton(row, "cmdIdea", "", "tips", "Suggerimenti...",
              [this] { MostraSuggerimenti("RAGGRUPP", this); });
    addButton(row, "cmdAiuto", "", "help", "Guida in linea", [this] { PremiF1(this); });
    addButton(row, "cmdEsci", "&Esci", "exit", "", [this] { reject(); });
    return row;
}

void frmGruppi::elabora() {
    const forms::Hourglass waiting;
    grd->setUpdatesEnabled(false);
    Esegui("frmGruppi!ricalcola", [this] { Ricalcola(); });
    grd->setUpdatesEnabled(true);
    for (QPushButton *button : {cmdStampa, cmdAnteprima, cmdGrafico})
        button->setEnabled(grd->rowCount() > 0);
    forms::stopFlash();
}

void frmGruppi::Ricalcola() {
    colonne();
    creaQuery = queryScelte();
    if (!creaQuery()) return;
    calcolato = "per " + cboCampo->text();
    sottotitolo = aRaccolte[collection].caption + " " + calcolato;
    if (optSeleRecord->isChecked() && !session().clauses[size_t(collection)].filter.isEmpty())
        sottotitolo += " (solo i record selezionati con il filtro)";
    mostraGruppi(session().dbArchivio->snapshot("SELECT * FROM Q_GRUPPI_STEP3"));
}

void frmGruppi::colonne() {
    grd->removeRows();
    grd->removeColumns();
    grd->insertColumn(0, {}, cboCampo->text(), 4500);
    grd->insertColumn(1, {}, "Quantita'", 1200, "#,##0");
    grd->insertColumn(2, {}, {}, 1000, "##0.0%");
    grd->insertColumn(3, {}, "Valore", 1600, "#,##0");
    grd->insertColumn(4, {}, {}, 1000, "##0.0%");
}

std::function<bool()> frmGruppi::queryScelte() const {
    const QString filter =
        optSeleRecord->isChecked() ? session().clauses[size_t(collection)].filter : QString();
    const QString field = sqlColumn(collection, aCampi[collection][cboCampo->value().toInt()]);
    const QString records = "SELECT * FROM " + aRaccolte[collection].query + filter;
    const QString groups = "SELECT " + field +
                           " AS TabID,  Count(Main.ID) AS TotQuantita,  Sum(Valore) AS TotValore  FROM "
                           "Q_GRUPPI_STEP1  GROUP BY " +
                           field + " ORDER BY " + field;
    return [records, groups, database = session().dbArchivio] {
        return bCreaQueryDef("Q_GRUPPI_STEP1", records, database) &&
               bCreaQueryDef("Q_GRUPPI_STEP2", groups, database);
    };
}

void frmGruppi::mostraGruppi(const archive::RecordsetPtr &groups) {
    if (groups->count() == 0) return;
    const auto number = [&](int row, const char *column) { return groups->fieldAt(row, column).toDouble(); };
    double quantity = 0, value = 0;
    for (int row = 0; row < groups->count(); ++row) {
        quantity += number(row, "TotQuantita");
        value += number(row, "TotValore");
    }
    const auto whole = [](double amount) { return forms::formatValue(amount, "#,##0"); };
    const auto share = [](double part, double total) {
        return total == 0 ? QString() : forms::formatValue(part / total, "##0.0%");
    };
    for (int row = 0; row < groups->count(); ++row) {
        const double items = number(row, "TotQuantita"), worth = number(row, "TotValore");
        grd->addRow({groups->fieldAt(row, "Desc").toString(), whole(items), share(items, quantity),
                     whole(worth), share(worth, value)});
    }
    grd->addRow({});
    grd->addRow({"T O T A L E", whole(quantity), "100%", whole(value), "100%"});
}

void frmGruppi::disegna() {
    const bool byQuantity = optQta->isChecked();
    const QString title =
        aRaccolte[collection].caption + ": " + (byQuantity ? "quantita' " : "valore ") + calcolato;
    frmGrafico chart(this);
    Esegui("frmGrafici!bDisegnaGrafico", [&] {
        if (!creaQuery()) return;
        const auto groups = session().dbArchivio->snapshot("SELECT * FROM Q_GRUPPI_STEP3");
        if (chart.bDisegnaGrafico(title, groups, "Desc", byQuantity ? "TotQuantita" : "TotValore", false))
            chart.showModal();
    });
}

} // namespace

void MostraRaggruppamenti() {
    MostraDialogo<frmGruppi>();
}

} // namespace catalogue
