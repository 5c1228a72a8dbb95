#include "catalogue/search/search.h"

#include "catalogue/core/session.h"
#include "catalogue/core/tables.h"
#include "catalogue/core/util.h"
#include "catalogue/search/valuebox.h"

#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPointer>
#include <QPushButton>

namespace catalogue {

namespace {

// The conditions that a field offers, the first one chosen.
const QList<Confronto> &confronti(const QString &kind) {
    static const Confronto equal{"Uguale", " = ", "", ""}, different{"Diverso", " <> ", "", ""};
    static const QList<Confronto> texts{{"Contiene", " Like ", "*", "*"}, equal, different};
    static const QList<Confronto> amounts{equal,
                                          different,
                                          {"Minore", " < ", "", ""},
                                          {"Minore o uguale", " <= ", "", ""},
                                          {"Maggiore", " > ", "", ""},
                                          {"Maggiore o uguale", " >= ", "", ""}};
    static const QList<Confronto> others{equal, different};
    return kind == "TXTSTR" ? texts : kind == "TXTNUM" || kind == "TXTDTA" ? amounts : others;
}

// Hidden and shown again, it keeps what the user entered for its collection.
class frmFiltro : public forms::Dialog {
public:
    explicit frmFiltro(QWidget *owner);
    void Carica();

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    static constexpr int rows = 5;
    struct Row {
        forms::DataCombo *cboAltro; // how it is joined to the rows above; without a join it takes no part
        forms::DataCombo *cbpCampo, *cboCondizione;
        ValueBox *value;
        bool used() const { return !cboAltro->currentText().trimmed().isEmpty(); }
    };
    void createRow(int i, QGridLayout *grid);
    void VisibilitaControlli(int i);
    void campoScelto(int i);
    void giunzioneScelta(int i);
    std::optional<QString> condizione(const Row &row) const;
    void applica();

    std::array<Row, rows> rows_;
    int collection_ = -1;
};
QPointer<frmFiltro> dialog;

frmFiltro::frmFiltro(QWidget *owner) : Dialog("frmFiltro", "Filtro", owner) {
    auto *intro = new QLabel("Visualizzare solo i record della raccolta corrente che rispettano le seguenti "
                             "caratteristiche:");
    auto *grid = new QGridLayout;
    const char *headings[] = {"Campo", "Condizione", "Valore"};
    const int widths[] = {190, 150, 230};
    for (int column = 0; column < 3; ++column) {
        grid->addWidget(new QLabel(headings[column]), 0, column + 1);
        grid->setColumnMinimumWidth(column + 1, widths[column]);
    }
    grid->setColumnStretch(3, 1);
    for (int i = 0; i < rows; ++i)
        createRow(i, grid);

    auto *buttons = new QHBoxLayout;
    addButton(buttons, "cmdFiltro", "Applica &filtro    ", "filter", "", [this] {
        applica();
    })->setDefault(true);
    addButton(buttons, "cmdAnnulla", "&Annulla ogni filtro ", "filter-off", "", [this] {
        EliminaFiltro();
        accept();
    });
    buttons->addStretch(1);
    addButton(buttons, "cmdAiuto", "", "help", "Guida in linea", [this] { PremiF1(this); });
    addButton(buttons, "cmdEsci", "&Esci", "exit", "", [this] { reject(); });

    auto *column = new QVBoxLayout(this);
    column->addWidget(intro);
    column->addSpacing(6);
    column->addLayout(grid);
    column->addStretch(1);
    column->addSpacing(6);
    column->addLayout(buttons);
    EvidenziaFocus(this);
}

void frmFiltro::createRow(int i, QGridLayout *grid) {
    const QString suffix = QStringLiteral("(%1)").arg(i);
    Row &row = rows_[size_t(i)] = {new forms::DataCombo, new forms::DataCombo, new forms::DataCombo,
                                   new ValueBox(suffix)};
    row.cboAltro->setObjectName("cboAltro" + suffix);
    row.cbpCampo->setObjectName("cbpCampo" + suffix);
    row.cboCondizione->setObjectName("cboCondizione" + suffix);
    row.cbpCampo->setAccessibleName("Campo");
    row.cboCondizione->setAccessibleName("Condizione");
    row.cboAltro->setRows({{"", 0}, {"e..", 1}, {"o..", 2}});
    int column = 0;
    for (QWidget *control :
         std::initializer_list<QWidget *>{row.cboAltro, row.cbpCampo, row.cboCondizione, row.value}) {
        QSizePolicy policy = control->sizePolicy();
        policy.setRetainSizeWhenHidden(true); // rows come and go in their places
        control->setSizePolicy(policy);
        grid->addWidget(control, i + 1, column++);
    }
    connect(row.cboAltro, &QComboBox::currentIndexChanged, this, [this, i] { giunzioneScelta(i); });
    connect(row.cbpCampo, &QComboBox::currentIndexChanged, this, [this, i] { campoScelto(i); });
    // What was picked in an open list leads to what has to be said next.
    connect(row.cboAltro, &QComboBox::activated, row.cbpCampo, qOverload<>(&QWidget::setFocus));
    connect(row.cbpCampo, &QComboBox::activated, row.cboCondizione, qOverload<>(&QWidget::setFocus));
    connect(row.cboCondizione, &QComboBox::activated, row.value, qOverload<>(&QWidget::setFocus));
}

void frmFiltro::Carica() {
    const int current = session().iRacCorrente;
    if (collection_ == current) {
        for (const Row &row : rows_)
            row.value->ricaricaVoci();
        // Not on the button that closed the window: what is typed next would be lost there.
        if (qobject_cast<QPushButton *>(focusWidget())) rows_[0].cbpCampo->setFocus();
        return;
    }
    collection_ = current;
    const auto fields = CampiRicerca(current);
    for (int i = 0; i < rows; ++i) {
        {
            // Until they are new, the fields are those of the former collection.
            const QSignalBlocker quiet(rows_[size_t(i)].cbpCampo);
            rows_[size_t(i)].cbpCampo->removeAll();
            rows_[size_t(i)].cbpCampo->setRows(fields);
        }
        campoScelto(i);
    }
    for (int i = rows - 1; i >= 0; --i) {
        rows_[size_t(i)].cboAltro->setCurrentIndex(i == 0 ? 1 : 0);
        giunzioneScelta(i);
    }
    rows_[0].cboAltro->hide();
    rows_[0].cbpCampo->setFocus(); // not where the conditions of the former collection ended
}

// Applied half filled, a filter shows nothing: Enter goes on to the value first.
void frmFiltro::keyPressEvent(QKeyEvent *event) {
    const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    for (const Row &row : rows_)
        if (enter && row.used() &&
            QWidgetList{row.cboAltro, row.cbpCampo, row.cboCondizione}.contains(focusWidget()))
            return row.value->setFocus(Qt::TabFocusReason);
    Dialog::keyPressEvent(event);
}

void frmFiltro::VisibilitaControlli(int i) {
    const Row &row = rows_[size_t(i)];
    for (QWidget *control : std::initializer_list<QWidget *>{row.cbpCampo, row.cboCondizione, row.value})
        control->setVisible(row.used());
}

void frmFiltro::campoScelto(int i) {
    const Row &row = rows_[size_t(i)];
    const int field = row.cbpCampo->value().toInt();
    QList<std::pair<QString, qlonglong>> conditions;
    for (const Confronto &comparison : confronti(aCampi[collection_][field].kind))
        conditions.append({comparison.name, conditions.size()});
    row.cboCondizione->removeAll();
    row.cboCondizione->setRows(conditions);
    row.value->mostra(collection_, field);
}

// The rows below a row without a join go; below one with a join, the next can be joined.
void frmFiltro::giunzioneScelta(int i) {
    VisibilitaControlli(i);
    if (i + 1 == rows) return;
    forms::DataCombo *next = rows_[size_t(i + 1)].cboAltro;
    if (!rows_[size_t(i)].used()) next->setCurrentIndex(0);
    next->setVisible(rows_[size_t(i)].used());
}

// "MAIN.Titolo Like '*rosa*'". What is missing is as an empty text, and differs from any other value but 0:
// no voice, no tick.
std::optional<QString> frmFiltro::condizione(const Row &row) const {
    const tCampo &field = aCampi[collection_][row.cbpCampo->value().toInt()];
    const Confronto &comparison = confronti(field.kind)[row.cboCondizione->value().toInt()];
    const auto value = row.value->valore(comparison);
    if (!value) return {};
    const QString column = sqlColumn(collection_, field);
    const QString condition = column + comparison.sql + *value;
    const bool empty = *value == "''", different = comparison.name == "Diverso";
    if (empty && different) return "(" + condition + " and " + column + " Is Not Null) ";
    if (empty || (different && *value != "0")) return "(" + condition + " or " + column + " Is Null) ";
    return condition;
}

void frmFiltro::applica() {
    QString clause;
    for (const Row &row : rows_) {
        if (!row.used()) continue;
        const auto condition = condizione(row);
        if (!condition) return;
        // Each row encloses all above it: the joins hold from top to bottom.
        if (!clause.isEmpty()) clause += row.cboAltro->currentText().startsWith('e') ? " AND " : " OR ";
        clause = "(" + clause + *condition + ")";
    }
    const forms::Hourglass waiting;
    session().clauses[size_t(collection_)].filter = " WHERE " + clause;
    mainWindow()->RicordaRecord(); // for when nothing is found
    mainWindow()->DBRefresh();
    accept();
}

} // namespace

void MostraFiltro() {
    {
        const forms::Hourglass waiting;
        if (!mainWindow()->Salva()) return;
        if (!dialog) dialog = new frmFiltro(mainWindow()->window());
        if (!Esegui("frmFiltro!Carica", [] { dialog->Carica(); })) return;
    }
    dialog->showModal();
    mainWindow()->AbilitazionePannello();
}

void EliminaFiltro() {
    if (!mainWindow()->Salva()) return;
    const forms::Hourglass waiting;
    session().clauses[size_t(session().iRacCorrente)].filter.clear();
    mainWindow()->RicordaRecord();
    mainWindow()->DBRefresh();
    mainWindow()->TornaAlRecord();
    mainWindow()->AbilitazionePannello();
}

void DimenticaFiltri() {
    delete dialog;
    for (auto &clause : session().clauses)
        clause.filter.clear();
}

} // namespace catalogue
