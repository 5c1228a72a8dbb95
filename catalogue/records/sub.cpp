#include "catalogue/records/sub.h"

#include "catalogue/core/tables.h"
#include "catalogue/core/util.h"
#include "catalogue/records/binding.h"
#include "catalogue/records/fieldpage.h"

#include <QHBoxLayout>
#include <QHeaderView>
#include <QPointer>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QShortcut>

namespace catalogue {

namespace {

const QList<QStringList> panelRows{
    {"Titolo:txtRivTitolo:150", "Sottotitolo:txtRivSottotitolo:150", "Argomento:cboRivArgomento",
     "Autore:cboRivAutore", "Pagina:txtRivPagina:#3|Nr. pagine:txtRivNrPagine:#3", "Note:txtRivNote:*1"},
    {"Nr. brano:txtSubAudNrBrano:#3|Durata:txtSubAudDurata:music", "Supporto nr.:txtSubAudNrSupporto:#2",
     "Titolo:txtSubAudTitolo:100", "Autore:cboSubAudAutore", "Genere:cboSubAudGenere",
     "Autore testo:cboSubAudAutoreTesto", "Note:txtSubAudNote:*1"},
    {"Data:txtPerDta", "Iniziativa:cboPerIniziativa", "Modo:cboPerModo", "Motivo:cboPerMotivo",
     "Note:txtPerNote:*1"}};

} // namespace

frmSub::frmSub(QWidget *owner) : Dialog("frmSub", "Sottoraccolta", owner) {
    dbSubCurr_.setObjectName("dbSubCurr");
    grdSub_ = named(new forms::Grid(this), "grdSub"); // Tab leads from it into the row's fields
    grdSub_->setDataSource(&dbSubCurr_);
    createPanels();

    auto *buttons = new QHBoxLayout;
    cmdAddNew_ = addButton(buttons, "cmdAddNew", "&Nuovo", "new", "Crea una nuova voce nell'elenco", [this] {
        if (!Salva()) return;
        AbilitazionePannello(true);
        CreaNuovo(false);
    });
    cmdDuplica_ =
        addButton(buttons, "cmdDuplica", "&Duplica", "duplicate", "Duplica la voce corrente", [this] {
            if (bRecordCorrente(dbSubCurr_.recordset()) && Salva()) CreaNuovo(true);
        });
    cmdCancella_ = addButton(buttons, "cmdCancella", "&Cancella", "delete",
                             "Elimina la voce correntemente selezionata", [this] { cancella(); });
    // The main window's keys: who presses F12 and types a title means no other article's.
    const std::pair<int, QPushButton *> keys[] = {{Qt::Key_F12, cmdAddNew_}, {Qt::Key_F11, cmdDuplica_}};
    for (const auto &[key, button] : keys) {
        auto *shortcut = new QShortcut(key, this);
        shortcut->setAutoRepeat(false);
        connect(shortcut, &QShortcut::activated, button, &QPushButton::click);
    }
    buttons->addStretch(1);
    addButton(buttons, "cmdAiuto", "", "help", "Aiuto", [this] { PremiF1(this); });
    addButton(buttons, "cmdEsci", "&Esci", "exit", "", [this] { reject(); });

    auto *top = new QHBoxLayout;
    top->addWidget(grdSub_, 1);
    for (const FormContext &form : panels_)
        top->addWidget(form.window, 1);
    auto *column = new QVBoxLayout(this);
    column->addLayout(top, 1);
    column->addLayout(buttons);
    resize(forms::pixels(12600), forms::pixels(6300));
    EvidenziaFocus(this);
    connect(&dbSubCurr_, &forms::DataControl::beforeUpdate, this, &frmSub::completaCampi);
    connect(&dbSubCurr_, &forms::DataControl::failed, this,
            [this](const archive::Error &error) { nonSalvato(error, true); });
}

void frmSub::createPanels() {
    for (int i = 0; i < int(panels_.size()); ++i) {
        auto *page = named(new QWidget(this), QStringLiteral("panRecord(%1)").arg(i + 8));
        page->hide();
        FormContext &form = panels_[size_t(i)];
        form = {i + 8, page, &dbSubCurr_, [this] { return Salva(); }};
        CreaPagina(page, form, panelRows[i]);
        OrdinaTabulazione(form);
        CollegaCampi(form);
    }
}

void frmSub::Mostra(int collection, qlonglong row) {
    static QPointer<frmSub> window;
    if (!window) window = new frmSub(mainWindow()->window());
    const int owner = session().iRacCorrente;
    {
        const QScopedValueRollback current(session().iRacCorrente, collection);
        if (!Esegui("frmSub!Carica", [&] {
                window->Carica(collection);
                if (row == 0) return;
                window->dbSubCurr_.recordset()->find(archive::Recordset::First,
                                                     "ID = " + QString::number(row));
            }))
            return;
        window->showModal();
    }
    Esegui("frmSub!Mostra", [&] { window->riempiListePrincipale(owner); });
}

void frmSub::Carica(int collection) {
    const tRaccolta &sub = aRaccolte[collection];
    const FormContext &master = mainWindow()->recordForm();
    setWindowTitle("Sottoraccolta " + sub.caption + " - " + master.shownText(0) + " " + master.shownText(1));
    dbSubCurr_.setDatabase(session().dbArchivio);
    master_ = mainWindow()->list()->field(sub.masterKey);
    dbSubCurr_.setRecordSource("SELECT * FROM " + sub.query + " WHERE " + sub.subLink + "=" +
                               master_.toString());
    if (loaded_ >= 0) {
        columns_[loaded_] = grdSub_->horizontalHeader()->saveState();
        ImpostaDataField(panel(), false);
        panel().window->hide();
    }
    loaded_ = collection;
    CaricaCombo(panel());
    grdSub_->removeColumns();
    dbSubCurr_.refresh();
    ImpostaDataField(panel(), true);
    ConfiguraGriglia(collection, grdSub_);
    grdSub_->horizontalHeader()->restoreState(columns_[collection]);
    panel().window->show();
    AbilitazionePannello();
    // The next text typed may be one to look for, or meant for a new row: not for the first one's title.
    (panel().window->isEnabled() ? static_cast<QWidget *>(grdSub_) : cmdAddNew_)->setFocus();
}

void frmSub::AbilitazionePannello() {
    AbilitazionePannello(dbSubCurr_.recordset()->count() > 0);
}

void frmSub::AbilitazionePannello(bool enabled) {
    if (enabled)
        forms::stopFlash();
    else
        forms::startFlash(cmdAddNew_, Qt::red, 400);
    panel().window->setEnabled(enabled);
    cmdCancella_->setEnabled(enabled);
    cmdDuplica_->setEnabled(enabled);
}

void frmSub::CreaNuovo(bool duplicate) {
    Esegui("frmSub!CreaNuovo", [&] {
        const forms::Hourglass waiting;
        const FormContext &form = panel();
        const tRaccolta &sub = aRaccolte[loaded_];
        const QVariantList values = duplicate ? CopiaRecordCorrente(form) : QVariantList();
        auto &db = *session().dbArchivio;
        db.transaction([&] {
            const QString master = "SELECT 1 FROM " + sub.masterKey.section('.', 0, 0) + " WHERE ";
            if (!db.value(master + sub.masterKey + " = ?", {master_}).isValid())
                throw archive::Error(archive::Error::Missing, 3000 + archive::Error::Missing,
                                     "Il record e' stato cancellato da un altro programma");
            dbSubCurr_.addNew([&] {
                if (duplicate)
                    IncollaRecord(form, values);
                else
                    ImpostaValoriPredefiniti(form);
                dbSubCurr_.recordset()->setField(sub.subLink, master_);
            });
        });
        RiscriviCampo(form, 0);
    });
    AbilitazionePannello();
}

bool frmSub::Salva() {
    try {
        dbSubCurr_.updateRecord();
        return true;
    } catch (const std::exception &error) {
        nonSalvato(error);
        return false;
    }
}

// The row may be gone, and with it the last one.
void frmSub::nonSalvato(const std::exception &error, bool later) {
    if (SegnalaCampoNonValido(panel(), later)) return;
    MostraErrore(error, "frmSub!Salva");
    if (dbSubCurr_.recordset()) AbilitazionePannello();
}

// An edited row has no number left empty: the first track, the first page. A new one starts empty.
void frmSub::completaCampi() {
    if (dbSubCurr_.recordset()->adding()) return;
    for (int i = 0; i < aCampi[loaded_].size(); ++i)
        if (forms::Field *field = panel().field(i);
            aCampi[loaded_][i].kind == "TXTNUM" && field->isValid() && !field->value().isValid())
            field->setValue(1);
}

void frmSub::cancella() {
    if (!bRecordCorrente(dbSubCurr_.recordset())) return;
    const bool sure = iMessaggio("Vuoi veramente cancellare il record corrente?", 2) == 1;
    if (sure || focusWidget() == cmdCancella_)
        grdSub_->setFocus(); // the next Enter must not ask for the next row
    if (!sure) return;
    Esegui("frmSub!Cancella", [&] {
        const auto rows = dbSubCurr_.recordset();
        rows->remove();
        if (!rows->hasCurrent() && rows->count() > 0) rows->moveLast();
        AbilitazionePannello();
    });
}

bool frmSub::cancelled() {
    if (!Salva() && dbSubCurr_.dirty()) {
        if (!bPerdeModifica()) return false;
        dbSubCurr_.setRecordset(nullptr);
    }
    forms::stopFlash();
    return true;
}

// Voices added here to a list of the owning collection appear in its record form too.
void frmSub::riempiListePrincipale(int owner) {
    const FormContext &form = mainWindow()->recordForm();
    for (const tCampo &field : aCampi[loaded_]) {
        if (field.kind != "CBO" || field.owner != owner) continue;
        for (int i = 0; i < aCampi[owner].size(); ++i)
            if (aCampi[owner][i].kind == "CBO" && aCampi[owner][i].list == field.list) RicaricaCombo(form, i);
    }
}

} // namespace catalogue
