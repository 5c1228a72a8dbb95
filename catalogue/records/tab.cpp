#include "catalogue/records/tab.h"

#include "catalogue/core/session.h"
#include "catalogue/core/tables.h"
#include "catalogue/core/util.h"
#include "catalogue/records/binding.h"

#include <QGridLayout>
#include <QLabel>
#include <QPushButton>

namespace catalogue {

frmTab::frmTab(QWidget *owner) : Dialog("frmTab", "", owner) {
    txtAdd = named(new QLineEdit, "txtAdd");
    txtAdd->setToolTip("Digitare la voce da aggiungere all'elenco");
    auto *label = named(new QLabel("Aggiungere una voce:"), "Label1");

    dbTab_.setObjectName("dbTab");
    grd = named(new forms::Grid, "grd");
    grd->insertColumn(0, "Desc", "Elenco voci", 4350);
    grd->insertColumn(1, "Default", "Pred.", 750, "✓/");
    grd->setDataSource(&dbTab_);
    grd->setEditable(true);
    grd->setMinimumSize(forms::pixels(5400), forms::pixels(4200));

    auto *layout = new QGridLayout(this);
    layout->addWidget(label, 0, 0);
    layout->addWidget(txtAdd, 1, 0);
    layout->addWidget(grd, 2, 0, 6, 1);
    layout->setRowStretch(5, 1);

    const auto button = [&](int row, const QString &name, const QString &caption, const QString &tip,
                            auto click) {
        auto *made = named(new QPushButton(caption), name);
        made->setToolTip(tip);
        layout->addWidget(made, row, 1);
        connect(made, &QPushButton::clicked, this, [=, this] { Esegui("frmTab!" + name, click); });
        return made;
    };
    cmdAdd = button(1, "cmdAdd", "&Aggiungi", "Aggiungi una nuova voce in tabella", [this] { aggiungi(); });
    button(2, "cmdElimina", "E&limina", "Cancellazione della voce selezionata nell'elenco",
           [this] { elimina(); });
    button(3, "cmdPredefinito", "&Predefinito", "Imposta valore predifito nella creazione di nuovi record",
           [this] {
               if (IDCorrente() != 0) impostaPredefinito(IDCorrente());
           });
    button(4, "cmdNoPredefinito", "&No predef.", "", [this] { impostaPredefinito(0); });
    button(6, "cmdAiuto", "Aiuto", "", [this] { PremiF1(this); });
    button(7, "cmdEsci", "&Esci", "", [this] { close(); });

    cmdAdd->setDefault(true);
    cmdAdd->setEnabled(false);
    EvidenziaFocus(this);
    connect(txtAdd, &QLineEdit::textChanged, this,
            [this](const QString &text) { cmdAdd->setEnabled(!text.trimmed().isEmpty()); });
    connect(grd, &forms::Grid::beforeUpdate, this, &frmTab::controlla);
    connect(grd->selectionModel(), &QItemSelectionModel::currentRowChanged, this, [this] { scelta_ = true; });
    connect(grd, &forms::Grid::clicked, this, [this](const QModelIndex &cell) {
        scelta_ = true;
        if (cell.column() == 1) Esegui("frmTab!grd", [this] { impostaPredefinito(IDCorrente()); });
        grd->setCurrentIndex(grd->model()->index(grd->currentRow(), 0)); // letters look for a voice
    });
    // The double click that began an edit was no choice where Escape, Enter or Tab ended it, changed or not;
    // but one that changed nothing chooses for an empty field.
    connect(grd->itemDelegate(), &QAbstractItemDelegate::closeEditor, this,
            [this](QWidget *, QAbstractItemDelegate::EndEditHint hint) {
                if (hint != QAbstractItemDelegate::NoHint && (propria_ != 0 || nuova_ != 0)) scelta_ = false;
            });
    connect(&dbTab_, &forms::DataControl::failed, this,
            [](const archive::Error &error) { MostraErrore(error, "frmTab!grd"); });
}

void frmTab::CaricaTAB(int collection, int field) {
    const tCampo &campo = aCampi[collection][field];
    list_ = campo.list;
    owner_ = campo.owner;
    setWindowTitle("Raccolta " + aRaccolte[collection].caption + ": " + campo.caption);
    dbTab_.setDatabase(session().dbArchivio);
    dbTab_.setRecordSource("SELECT * FROM TAB WHERE TipoRac= " + QString::number(owner_) +
                           " AND TipoTab = " + archive::quoted(list_) + " ORDER BY [DESC];");
    mostra(0);
}

void frmTab::ValoreCorrente(qlonglong id) {
    propria_ = id;
    mostra(id);
}

qlonglong frmTab::IDCorrente() const {
    const auto rows = dbTab_.recordset();
    return bRecordCorrente(rows) ? rows->field("ID").toLongLong() : 0;
}

qlonglong frmTab::IDScelto() const {
    return scelta_ ? IDCorrente() : nuova_;
}

// Without a voice to show none is current, so that closing the window again changes no record.
void frmTab::mostra(qlonglong id) {
    dbTab_.refresh();
    const auto rows = dbTab_.recordset();
    if (id == 0 || !rows->find(archive::Recordset::First, "ID = " + QString::number(id))) rows->moveTo(-1);
    if (grd->currentRow() >= 0) grd->scrollTo(grd->currentIndex());
}

void frmTab::showEvent(QShowEvent *event) {
    Dialog::showEvent(event);
    txtAdd->setFocus();
    if (grd->currentRow() >= 0) grd->scrollTo(grd->currentIndex(), QAbstractItemView::PositionAtCenter);
}

bool frmTab::cancelled() {
    if (!grd->commitEdit()) return false;
    txtAdd->clear();
    return true;
}

// ---- Voices

bool frmTab::bEsisteGia(const QString &text, qlonglong except) const {
    return session()
        .dbArchivio
        ->value("SELECT ID FROM TAB WHERE TipoTab = ? AND TipoRac = ? AND ID <> ? AND [Desc] = " +
                    archive::quoted(text),
                {list_, owner_, except})
        .isValid();
}

void frmTab::aggiungi() {
    txtAdd->setFocus(); // the next name goes there, and not to the button beside this one
    const QString text = forms::oneLine(txtAdd->text());
    if (text.trimmed().isEmpty()) return;
    if (bEsisteGia(text)) {
        iMessaggio("Voce gia' presente in elenco!", 0);
        return;
    }
    nuova_ = lAggiungiVoce(list_, owner_, text);
    mostra(nuova_);
    txtAdd->clear();
}

void frmTab::controlla(int, const QString &text, bool *cancel) {
    const bool empty = text.trimmed().isEmpty();
    *cancel = empty || bEsisteGia(text, IDCorrente());
    if (*cancel)
        iMessaggio(
            empty ? "Non e' possibile inserire una descrizione vuota!" : "Voce gia' presente in elenco!", 0);
    scelta_ = false;
}

// Several fields may share one list, in other collections too: each of them is asked.
bool frmTab::inUso(qlonglong id) const {
    for (int collection = 0; collection < aCampi.size(); ++collection)
        for (const tCampo &field : aCampi[collection]) {
            if (field.list != list_ || field.owner != owner_) continue;
            const QString table =
                field.common ? aRaccolte[collection].table : aRaccolte[collection].detailTable;
            const QString sql = "SELECT 1 FROM " + table + " WHERE " + field.column + " = ?";
            if (session().dbArchivio->value(sql, {id}).isValid()) return true;
        }
    return false;
}

void frmTab::elimina() {
    const qlonglong id = IDCorrente();
    if (id == 0) return;
    if (inUso(id)) {
        scelta_ = false;
        return void(iMessaggio("Impossibile cancellare una voce utilizzata nelle raccolte!", 0));
    }
    dbTab_.recordset()->remove();
    dbTab_.recordset()->moveTo(-1); // the next voice was not chosen
    if (id == nuova_) nuova_ = 0;
    scelta_ = false;
}

void frmTab::impostaPredefinito(qlonglong id) {
    if (!grd->commitEdit()) return;
    session().dbArchivio->execute("UPDATE TAB SET [Default] = CASE ID WHEN ? THEN -1 ELSE 0 END "
                                  "WHERE TipoTab = ? AND TipoRac = ?",
                                  {id, list_, owner_});
    mostra(id);
    scelta_ = false;
}

} // namespace catalogue
