#include "catalogue/records/recordform.h"

#include "catalogue/core/tables.h"
#include "catalogue/core/util.h"
#include "catalogue/records/binding.h"
#include "catalogue/records/fieldpage.h"

#include <QApplication>
#include <QScrollArea>
#include <QTabWidget>
#include <QVBoxLayout>

namespace catalogue {

namespace {

struct Pages {
    QStringList main, other, accessory;
    QStringList captions{"Dati principali", "Altri dati", "Informazioni accessorie"};
};

const QStringList libero{"Libero 1:cboLibero1|Libero 2:cboLibero2", "Desc. libera:txtDescLibera:50",
                         "Note:txtNote:*5"};
const QStringList accessorie{"Proprietario:cboProprieta",
                             "Condizioni / stato:cboStato",
                             "-",
                             "Luogo di acquisto:cboDoveAcq",
                             "Data di acquisto:txtDtaAcq|Valore Lit.:txtValore:#,12",
                             "-",
                             "Posizione:cboPos",
                             "Data posizionam.:txtDtaPos|Descr. posiz.:txtDescPos:50",
                             "-",
                             "Valutazione (0 - 99):txtVoto:#2"};

// In the order of the collection table.
const QList<Pages> pagesOf{
    {{"Codice:txtCod:15", "Titolo:txtTitolo:100", "Sottotitolo:txtLibSottoTitolo:100",
      "Autore:cboAutore|Genere:cboGenere", "Editore:cboEditore|Lingua:cboLingua",
      "Nazione:cboNazione|Anno:txtAnno:#4", "Dimens.:txtDim:#5|:cboTipoDim"},
     QStringList{"Edizione:txtLibEdizione:30|Collana:cboLibCollana", "Titolo originale:txtLibTitoloOrig:100",
                 "Traduttore:txtLibTraduttore:30", "-", libero[0], "Desc libera:txtDescLibera:50", libero[2]},
     accessorie},
    {{"Codice:txtCod:15", "Testata:cboTestata|Numero:txtNumero:#4_", "Periodic.:cboPeriodicita|Data:txtData",
      "Genere:cboGenere", "Editore:cboEditore", "Nazione:cboNazione", "Lingua:cboLingua", "",
      "Nr. pagine:txtDim:#4_"},
     libero,
     accessorie},
    {{"Codice:txtCod:15", "Titolo:txtTitolo:100", "Autore:cboAutore|Genere:cboGenere",
      "Casa discograf.:cboEditore|Nazionalita':cboNazione", "Anno:txtAnno:#4_|Lingua:cboLingua", "",
      "Durata:txtAudDurata:music",
      "Supporto:cboAudSupporto|Nr. supporti:txtAudNrSupporti:#2_|Originale:chkAudOriginale"},
     libero,
     accessorie},
    {{"Codice:txtCod:15", "Titolo:txtTitolo:100", "Titolo orig.:txtTitoloOrig:100|Anno:txtAnno:#4_",
      "Regista:cboRegista|Genere:cboGenere", "Distrib.:cboDistributore|Nazionalita':cboNazione",
      "Registraz.:cboProvenienza|Lingua:cboLingua", "Supporto:cboSupporto|Audio:cboAudio", "",
      "Durata:txtDurata|Traccia nr.:txtNrTraccia:#2_|Inizio:txtInizio"},
     QStringList{"Interpreti:txtAttori:*2", "Premi vinti:txtRiconoscimenti:*2", "-"} + libero,
     accessorie},
    {{"Codice:txtCod:15", "Titolo:txtTitolo:100", "Sistema:cboSistema|Genere:cboGenere",
      "Produttore:cboProduttore|Nazionalita':cboNazione", "Distribut.:cboDistributore|Lingua:cboLingua",
      "Nr. serie:txtNrSerie:40|Anno:txtAnno:#4_",
      "Supporto:cboSupporto|Nr. supp.:txtNrSupporti:#3_|Originale:chkOriginale",
      "Dimensioni:txtDim:#4_|:cboTipoDim|Installato:chkInstallato"},
     QStringList{"Config. sistema\nrichiesta:txtConfig:*3", "-"} + libero,
     accessorie},
    {{"Codice:txtCod:15", "Descriz.:txtTitolo:100", "Genere:cboGenere", "Produttore:cboProduttore",
      "Quantita':txtDim:#4_|:cboTipoDim", "Data di scadenza:txtDtaScad",
      "Necessita di ricetta medica:chkRicetta"},
     libero,
     accessorie},
    {{"Codice:txtCod:15", "Descriz.:txtTitolo:100", "Utilizzo:cboUtilizzo|Genere:cboGenere",
      "Produttore:cboProduttore|Categoria:cboCategoria",
      "Dimensioni:txtDim:#5_|:cboTipoDim|Nazione:cboNazione", "Quantita':txtNumero:#4_"},
     libero,
     accessorie},
    {{"Codice:txtCod:15", "Denomin.:txtTitolo:100|:cboTit", "Indirizzo:txtIndirizzo:150",
      "CAP:txtCap:6|Citta':txtCitta:100|Prov.:txtProv:2", "Nazione:cboNazione|Zona:cboZona",
      "Riferim.:txtRif:100|Lingua:cboLingua", "Categoria:cboGenere|Rapporti:cboStato", "",
      "Cod. fisc.:txtCodFisc:20|Part. IVA:txtPartIva:20"},
     {"Telefono 1:txtTel(0):18|:cboTipoTel(0)", "Telefono 2:txtTel(1):18|:cboTipoTel(1)",
      "Telefono 3:txtTel(2):18|:cboTipoTel(2)", "Telefono 4:txtTel(3):18|:cboTipoTel(3)",
      "Telefono 5:txtTel(4):18|:cboTipoTel(4)", "E-Mail:txtEmail:50", "Web:txtWeb:50"},
     libero,
     {"Dati principali", "Comunicazioni", "Altri dati"}}};

} // namespace

RecordForm::RecordForm(int collection) {
    setObjectName(aRaccolte[collection].form);
    dbCurr_.setObjectName("dbCurr");
    context_ = {collection, this, &dbCurr_, [] { return mainWindow()->Salva(); }};
    panRecord_ = named(new QTabWidget, "panRecord");
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(panRecord_);

    const Pages &pages = pagesOf[collection];
    const QList<QStringList> rows{pages.main, pages.other, pages.accessory};
    for (int i = 0; i < rows.size(); ++i) {
        auto *page = named(new QWidget, QStringLiteral("picRecord(%1)").arg(i));
        panRecord_->addTab(forms::scrollable(page), pages.captions[i]);
        CreaPagina(page, context_, rows[i]);
    }
    if (collection == 7) {
        context_.field(1)->widget()->setToolTip("Denominazione (nome e cognome o nome ditta)");
        findChild<QWidget *>("txtRif")->setToolTip("Persona di riferimento");
    }
    OrdinaTabulazione(context_);
    CollegaCampi(context_);
    EvidenziaFocus(this);
    connect(panRecord_, &QTabWidget::currentChanged, this, &RecordForm::entraInPagina);
    setMaximumWidth(forms::pixels(designWidth));
}

// Whoever was in a field and changes the page begins it at its first field, not where he left it last.
void RecordForm::entraInPagina(int page) {
    const QWidget *focus = QApplication::focusWidget();
    if (!focus || !panRecord_->widget(page)->isAncestorOf(focus)) return;
    const auto &fields = aCampi[context_.collection];
    for (int i = 0; i < fields.size(); ++i)
        if (fields[i].page == page) return RiscriviCampo(context_, i);
}

// The Tab key goes on from page to page, as Enter does. Shift+Tab leaves the form at its very first field.
bool RecordForm::focusNextPrevChild(bool next) {
    QWidget *focus = QApplication::focusWidget();
    // Qt asks also when the page is changed and takes a field away.
    if (!panRecord_->widget(panRecord_->currentIndex())->isAncestorOf(focus))
        return QWidget::focusNextPrevChild(next);
    const QList<QWidget *> order = OrdineTabulazione(context_);
    const qsizetype current = order.indexOf(focus);
    qsizetype target = current + (next ? 1 : -1);
    if (target == order.size()) target = 0;
    if (current < 0 || target < 0) return QWidget::focusNextPrevChild(next);
    for (int page = 0; page < panRecord_->count(); ++page)
        if (panRecord_->widget(page)->isAncestorOf(order[target])) panRecord_->setCurrentIndex(page);
    order[target]->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
    return true;
}

QSize RecordForm::sizeHint() const {
    return {forms::pixels(designWidth), QWidget::sizeHint().height()};
}

} // namespace catalogue
