#include "catalogue/main/mainwindow.h"

#include "catalogue/analysis/analysis.h"
#include "catalogue/core/ini.h"
#include "catalogue/core/tables.h"
#include "catalogue/core/util.h"
#include "catalogue/exchange/exchange.h"
#include "catalogue/main/recordlist.h"
#include "catalogue/pictures/pictures.h"
#include "catalogue/records/binding.h"
#include "catalogue/records/recordform.h"
#include "catalogue/records/sub.h"
#include "catalogue/search/search.h"
#include "catalogue/windows/windows.h"
#include "platform/desktop/desktop.h"

#include <QApplication>
#include <QCheckBox>
#include <QCloseEvent>
#include <QDateTime>
#include <QFile>
#include <QKeyEvent>
#include <QLabel>
#include <QMenuBar>
#include <QPushButton>
#include <QScopeGuard>
#include <QScreen>
#include <QStatusBar>
#include <QTabWidget>
#include <QTimer>
#include <QToolButton>
#include <QVBoxLayout>

namespace catalogue {

namespace {

const QColor lightRed(255, 0, 0);
constexpr int flashTime = 400;

bool filtered() { // the current collection
    return !session().clauses[size_t(session().iRacCorrente)].filter.isEmpty();
}

} // namespace

frmMain::frmMain() {
    setObjectName("frmMain");
    setWindowTitle("Zelvani Scaffaro");
    setWindowIcon(picture("archive"));
    setMainWindow(this);

    auto *centre = new QWidget;
    auto *column = new QVBoxLayout(centre);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    panBar_ = createToolbar();
    panTitolo_ = named(new QLabel("Avvio in corso..."), "panTitolo");
    panTitolo_->setAlignment(Qt::AlignCenter);
    panTitolo_->setToolTip(
        "Per cambiare raccolta, premere uno dei pulsanti presenti sul bordo sinistro della finestra");
    area_ = new QHBoxLayout;
    area_->setSpacing(0);
    column->addWidget(panBar_);
    column->addWidget(panTitolo_);
    column->addLayout(area_, 1);
    column->addWidget(createRecordBar());
    setCentralWidget(centre);
    createMenus();

    auto *clock = new QLabel;
    statusBar()->setObjectName("panStato");
    statusBar()->addPermanentWidget(clock);
    const auto showTime = [clock] {
        clock->setText(QDateTime::currentDateTime().toString("dd-MM-yyyy   HH:mm"));
    };
    showTime();
    auto *timer = named(new QTimer(this), "timOra");
    connect(timer, &QTimer::timeout, clock, showTime);
    connect(timer, &QTimer::timeout, this, &frmMain::seguiAltri);
    timer->start(5000);

    // The record form stands beside the list, which takes the rest of the width.
    list_ = new RecordList;
    area_->addWidget(list_, 1);
    connect(list_, &RecordList::collectionClicked, this, [this] {
        if (Salva())
            InizializzaTab();
        else
            list_->select(session().iRacCorrente);
    });
    connect(list_->grd(), &forms::Grid::headClick, this, [this](int index) {
        mostraOrdine(); // the click has turned the arrow
        const QString column = list_->grd()->dataField(index);
        // The archive's layout may name a column that its query lacks.
        if (!list() || !list()->columns().contains(column, Qt::CaseInsensitive) || !Salva()) return;
        OrdinaPer(" ORDER BY " + archive::bracketed(column));
    });
    connect(list_->dbCurr(), &forms::DataControl::failed, this,
            [this](const archive::Error &error) { nonSalvato(error, true); });
}

frmMain::~frmMain() {
    setMainWindow(nullptr);
}

// ---- Construction

QMenu *frmMain::addMenu(const QString &caption, const QList<Command> &commands) {
    QMenu *menu = menuBar()->addMenu(caption);
    for (const Command &command : commands) {
        if (!command.name) {
            menu->addSeparator();
            continue;
        }
        QAction *action = menu->addAction(command.caption);
        action->setObjectName(command.name);
        action->setAutoRepeat(false); // F12 held down creates one record
        if (command.shortcut) action->setShortcut(QKeySequence(command.shortcut));
        if (command.run)
            connect(action, &QAction::triggered, this, command.run);
        else
            action->setEnabled(false);
        actions_[command.name] = action;
    }
    return menu;
}

void frmMain::createMenus() {
    const Command separator{};
    const auto collection = [this](int index) { return [this, index] { SelezionaRaccolta(index); }; };

    menus_ += addMenu(
        "&File",
        {{"mnuGestArc", "&Apertura / gestione archivi", nullptr, [this] { ConArchivioChiuso({}, true); }},
         separator,
         {"mnuCopie", "&Copie di sicurezza", nullptr, [this] { CopieSicurezza(); }},
         {"mnuEsporta", "Es&portazioni", nullptr, MostraExport},
         {"mnuImportaRubZCA3", "Importa rubrica Zelvani Casalino 3/3.5", nullptr, ImportaRubrica},
         {"mnuCodiceAccesso", "C&odice di accesso", nullptr,
          [] { bModificaCodiceAccesso(*session().dbArchivio); }},
         {"mnuStampe", "&Stampe", nullptr, MostraStampe},
         separator,
         {"mnuConfigurazione", "Con&figurazione", nullptr, [this] { MostraConfigurazione(this); }},
         separator,
         {"mnuFileChiudi", "&Esci", nullptr, [this] { close(); }}});
    auto *imports = new QMenu("Importazioni", this);
    menus_[0]->insertMenu(actions_["mnuImportaRubZCA3"], imports);
    menus_[0]->removeAction(actions_["mnuImportaRubZCA3"]);
    imports->addAction(actions_["mnuImportaRubZCA3"]);
    menus_ += addMenu(
        "&Modifica ",
        {{"mnuCreaNuovo", "&Crea nuovo record", "F12", [this] { TastoAddNew(); }},
         {"mnuCancella", "&Elimina record corrente", nullptr, [this] { TastoCancella(); }},
         {"mnuCancellaMultiplo", "Elimina &tutti i record visualizzati", nullptr,
          [this] { CancellaMultiplo(); }},
         {"mnuDuplica", "&Duplica record", "F11", [this] { TastoDuplica(); }},
         separator,
         {"mnuSubRac", "&Mostra sottoraccolta record corrente", "F9", [this] { cmdSubRac_->click(); }}});
    menus_ += addMenu("&Raccolte",
                      {{"mnuPersone", "&Persone e contatti", "Ctrl+P", collection(7)},
                       {"mnuLibri", "&Libri", "Ctrl+L", collection(0)},
                       {"mnuRiviste", "&Riviste e giornali", "Ctrl+R", collection(1)},
                       {"mnuAudio", "&Audio", "Ctrl+A", collection(2)},
                       {"mnuVideo", "&Video", "Ctrl+V", collection(3)},
                       {"mnuSoftware", "&Software (programmi e giochi)", "Ctrl+S", collection(4)},
                       {"mnuMedicinali", "&Medicinali", "Ctrl+M", collection(5)},
                       {"mnuOggetti", "&Oggetti vari", "Ctrl+O", collection(6)},
                       separator,
                       {"mnuElencoMulti", "Analisi elenchi multiraccolta", nullptr, MostraElenchiMultipli}});
    menus_ +=
        addMenu("R&accolta corrente",
                {{"mnuFiltro", "Applica &filtro", nullptr, MostraFiltro},
                 {"mnuEliminaFiltro", "&Elimina filtro", nullptr, EliminaFiltro},
                 {"mnuTrova", "&Trova", nullptr, MostraTrova},
                 {"mnuOrdina", "&Ordina", nullptr, MostraOrdina},
                 {"mnuRaggruppamenti", "Analisi &raggruppamenti", nullptr, MostraRaggruppamenti},
                 separator,
                 {"mnuEspandi", "&Massima estensione elenco", nullptr, [this] { cmdEspandi_->click(); }},
                 {"mnuVarieSalva", "&Salva disposizione elenco", nullptr, [this] { SalvaDisposizione(); }}});
    actions_["mnuEspandi"]->setCheckable(true);
    addMenu("&?", {{"mnuGuida", "Guida in linea", nullptr, [this] { PremiF1(this); }},
                   {"mnuSuggerimenti", "Suggerimenti", nullptr, [this] { MostraSuggerimenti("MAIN", this); }},
                   {"mnuSysInfo", "Informazioni sul sistema", nullptr, [this] { MostraSysInfo(this); }},
                   separator,
                   {"mnuAbout", "Informazioni sul programma...", nullptr, [this] { MostraAbout(this); }}});

    // A toolbar button runs the menu entry of its object name's number.
    for (auto *button : panBar_->findChildren<QToolButton *>()) {
        QAction *action = actions_[button->property("command").toString()];
        connect(button, &QToolButton::clicked, action, &QAction::trigger);
        connect(action, &QAction::enabledChanged, button, &QWidget::setEnabled);
        button->setEnabled(action->isEnabled());
    }
}

QWidget *frmMain::createToolbar() {
    struct Button {
        int index, gap;
        const char *icon, *tip, *command;
    };
    auto *bar = named(new QWidget, "panBar");
    auto *row = new QHBoxLayout(bar);
    row->setContentsMargins(3, 3, 3, 3);
    row->setSpacing(2);
    for (const Button &button : {Button{5, 0, "archives", "Apertura / gestione archivi", "mnuGestArc"},
                                 {7, 0, "backup", "Esegui copia di sicurezza", "mnuCopie"},
                                 {6, 0, "print", "Stampa", "mnuStampe"},
                                 {0, 10, "find", "Trova", "mnuTrova"},
                                 {9, 0, "filter", "Applica filtro all'elenco", "mnuFiltro"},
                                 {8, 0, "filter-off", "Annulla filtro corrente", "mnuEliminaFiltro"},
                                 {1, 10, "grouping", "Analisi raggruppamenti", "mnuRaggruppamenti"},
                                 {10, 0, "lists", "Analisi elenchi multiraccolta", "mnuElencoMulti"},
                                 {2, 10, "tips", "Suggerimenti...", "mnuSuggerimenti"},
                                 {4, 0, "help", "Guida in linea", "mnuGuida"},
                                 {3, 0, "exit", "Uscita dal programma", "mnuFileChiudi"}}) {
        auto *tool = named(new QToolButton(bar), QStringLiteral("cmdBar(%1)").arg(button.index));
        tool->setProperty("command", button.command);
        tool->setIcon(picture(button.icon));
        tool->setIconSize({24, 24});
        tool->setFixedHeight(32);
        tool->setMaximumWidth(forms::pixels(825)); // narrower on a small screen
        tool->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        tool->setToolTip(button.tip);
        tool->setAutoRaise(true);
        row->addSpacing(button.gap);
        row->addWidget(tool, 100);
    }
    row->addStretch(1);
    return bar;
}

QWidget *frmMain::createRecordBar() {
    auto *picSfondo = named(new QWidget, "picSfondo");
    auto *row = new QHBoxLayout(picSfondo);
    row->setContentsMargins(4, 3, 4, 3);

    cmdEspandi_ = named(new QToolButton, "cmdEspandi");
    cmdEspandi_->setCheckable(true);
    cmdEspandi_->setChecked(true);
    cmdEspandi_->setIcon(picture("extent-normal"));
    cmdEspandi_->setToolTip("Dimensionamento elenco record");
    connect(cmdEspandi_, &QToolButton::clicked, this, &frmMain::Espandi);
    lblStatus_ = named(new QLabel("Voci"), "lblStatus");
    lblStatus_->setStyleSheet("color: " + forms::ink("#000080"));
    row->addWidget(cmdEspandi_);
    row->addWidget(lblStatus_);
    row->addStretch(1);

    panCrea_ = named(new QWidget, "panCrea");
    auto *buttons = new QHBoxLayout(panCrea_);
    buttons->setContentsMargins(0, 0, 0, 0);
    cmdAddNew_ = addButton(buttons, "cmdAddNew", "&Nuovo     ", "new", "Crea un nuovo record",
                           [this] { TastoAddNew(); });
    cmdCancella_ = addButton(buttons, "cmdCancella", "&Cancella    ", "delete", "Elimina il record corrente",
                             [this] { TastoCancella(); });
    cmdDuplica_ = addButton(buttons, "cmdDuplica", "&Duplica   ", "duplicate", "Duplica il record corrente",
                            [this] { TastoDuplica(); });
    cmdSubRac_ = addButton(buttons, "cmdSubRac", "Contatti    ", "sub-collection",
                           "Visualizza la sottoraccolta associata al record corrente",
                           [this] { MostraSottoraccolta(0); });
    // The others stand in the same place in every collection: a click there by habit must not delete.
    cmdSubRac_->setMinimumWidth(cmdSubRac_->sizeHint().width());
    QSizePolicy policy = cmdSubRac_->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    cmdSubRac_->setSizePolicy(policy);
    cmdSubRac_->hide();
    row->addWidget(panCrea_);
    return picSfondo;
}

void frmMain::Avvia() {
    // A remote desktop may take the screen away first, and Qt calls exit() then. What belongs to a thread
    // ends before all that writing needs. After an ordinary end there is no window.
    static thread_local const auto written = qScopeGuard([] {
        if (auto *window = dynamic_cast<frmMain *>(mainWindow())) window->ScriviTutto();
    });
    resize(forms::pixels(14400), forms::pixels(9300));
    placeWindow();

    const IniSezione ini = scfIni("Application");
    int normalExtent = 0;
    bLeggiInt(ini, "ElencoExt", &normalExtent);
    int start = 0;
    bLeggiInt(ini, "RacAvvio", &start);
    SelezionaRaccolta(start);
    if (form_ && normalExtent != -1) cmdEspandi_->click();
    if (!form_) PermettiElenco(false); // the settings name no collection: the user chooses one first
    show();
    forms::letEventsThrough();
    ricordaArchivio();
}

// The next start may open it again: only what could be shown is remembered.
void frmMain::ricordaArchivio() {
    if (!isVisible() || !list() || ricordato_) return;
    forms::letEventsThrough(); // the rows are drawn now
    ricordato_ = true;
    RicordaArchivio(session().sArchivioCorrente);
}

void frmMain::placeWindow() {
    const IniSezione ini = scfIni("Application");
    const auto value = [&](const char *key, int fallback) {
        int number = 0;
        return bLeggiInt(ini, key, &number) ? forms::pixels(number) : fallback;
    };
    int restore = 0;
    bLeggiInt(ini, "Win_RePos", &restore);
    if (restore != 0) {
        const int least = forms::pixels(3000);
        resize(qMax(least, value("Win_Lar", width())), qMax(least, value("Win_Alt", height())));
        // The first time it has no place; later its monitor may be gone.
        const QPoint middle(value("Win_X", -width()) + width() / 2, value("Win_Y", 0) + height() / 2);
        QScreen *const there = QGuiApplication::screenAt(middle);
        setScreen(there ? there : QGuiApplication::primaryScreen());
    }
    // The settings may come from a larger screen.
    const QRect screen = this->screen()->availableGeometry();
    const QSize room = forms::roomOnScreen(this), frame = screen.size() - room;
    resize(size().boundedTo(room));
    forms::centreOnScreen(this);
    if (restore == 0) return;
    const auto inside = [](int edge, int window, int begin, int length) {
        if (edge > begin + length) return begin;
        return qBound(begin, edge, qMax(begin, begin + length - window));
    };
    move(inside(value("Win_X", x()), width() + frame.width(), screen.x(), screen.width()),
         inside(value("Win_Y", y()), height() + frame.height(), screen.y(), screen.height()));
    placed_ = {pos(), size()};
    int state = 0;
    if (bLeggiInt(ini, "Win_Stato", &state)) {
        if (state == 1) setWindowState(Qt::WindowMinimized);
        if (state == 2) desktop::maximize(*this);
    }
}

// ---- Archive

bool frmMain::bApriDB(Apertura mode, const QString &path, bool askCode) {
    ArchivioAperto opened = bManArc(mode, path, askCode);
    if (!opened.db) return false;
    Session &state = session();
    if (opened.path != state.sArchivioCorrente) {
        DimenticaFiltri(); // they name voices of the former archive
        aRecord = {};
    }
    state.dbArchivio = opened.db;
    state.sArchivioCorrente = opened.path;
    state.iVersioneArchivio = opened.version;
    ricordato_ = false;
    list_->dbCurr()->setDatabase(opened.db);
    setWindowTitle("Zelvani Scaffaro 98 Rev. 02 - Archivio in uso: " + sNomeFile(opened.path));
    return true;
}

void frmMain::ConArchivioChiuso(const std::function<void()> &work, bool choose) {
    if (!Salva()) return;
    RicordaRecord();
    Session &state = session();
    const QString &former = state.sArchivioCorrente; // the manager may give it another name
    const auto code = sLeggiCodiceAccesso(*state.dbArchivio);
    if (!ChiudiDB(state.dbArchivio)) return;
    state.dbArchivio.reset();
    if (work) Esegui("frmMain!FileCopie", work);
    const auto reopen = [&] {
        // Whoever had it open need not give its code again, but a file of its name may have another one now.
        const bool known = code && sLeggiCodiceAccesso(former) == code;
        return bApriDB(Apertura::Percorso, former, !known);
    };
    if (!(choose && bApriDB(Apertura::DaGestione, {}, true)) && !reopen()) {
        closing_ = true;
        close();
        return;
    }
    InizializzaTab();
}

void frmMain::CopieSicurezza() {
    const QString path = session().sArchivioCorrente;
    ConArchivioChiuso([&] { MostraCopieSicurezza(path, this); }, false);
}

// ---- Collections

FormContext &frmMain::recordForm() {
    return form_->context();
}
archive::RecordsetPtr frmMain::list() {
    return list_->dbCurr()->recordset();
}
forms::Grid *frmMain::grid() {
    return list_->grd();
}

int frmMain::SelezionaRaccolta(int index) {
    if (index < 0) return list_->selected();
    if (index > 7 || !Salva()) return 0;
    list_->select(index);
    InizializzaTab();
    return 0;
}

void frmMain::RicordaRecord() {
    if (form_ && bRecordCorrente(list())) aRecord[size_t(form_->context().collection)] = list()->bookmark();
}

void frmMain::TornaAlRecord() {
    const QVariant &record = aRecord[size_t(session().iRacCorrente)];
    if (!record.isValid() || !list()) return;
    Esegui("frmMain!TornaAlRecord", [&] {
        try {
            list()->setBookmark(record);
        } catch (const archive::Error &error) {
            // It was deleted, or its last change has taken it out of the filter.
            if (error.kind != archive::Error::Missing) throw;
            form_->panRecord()->setCurrentIndex(0); // the page with the title: this is another record
        }
    });
}

void frmMain::InizializzaTab() {
    const int collection = list_->selected();
    if (collection < 0) return;
    PermettiInput(false);
    Esegui("frmMain!InizializzaTab", [&] {
        const forms::Hourglass waiting;
        std::optional<ConEsc> stoppable;
        if (!ricordato_) stoppable.emplace(session().dbArchivio);
        panTitolo_->setText("Caricamento raccolta " + aRaccolte[collection].caption + " in corso...");
        list_->panGrd()->hide();
        RicordaRecord();
        list_->dbCurr()->setRecordset(nullptr); // whatever fails, commands must not meet the old list
        if (form_) {
            aPaginaRecord[size_t(form_->context().collection)] = form_->panRecord()->currentIndex();
            form_.reset();
        }
        session().iRacCorrente = collection;
        CaricaFinestra();
        list_->grd()->removeColumns();
        DBRefresh();
        stoppable.reset();
        if (!list()) return;
        ConfiguraGriglia(collection, list_->grd());
        mostraOrdine();
        ImpostaDataField(form_->context(), true);
        TornaAlRecord();
        list_->panGrd()->show();
        form_->setVisible(cmdEspandi_->isChecked());
        list_->grd()->setFocus();
    });
    list_->panGrd()->show();
    PermettiInput(true);
    PermettiElenco(list() != nullptr);
    panTitolo_->setText("Raccolta " + aRaccolte[collection].caption);
    AggiornaTrova();
    if (!list()) return lblStatus_->clear(); // it counted the former collection

    const int sub = aRaccolte[collection].sub;
    cmdSubRac_->setVisible(sub >= 0);
    if (sub >= 0) cmdSubRac_->setText(aRaccolte[sub].caption + "    ");
    AggiornaStatoElenco();
    AbilitazionePannello();
    ricordaArchivio();
}

void frmMain::PermettiElenco(bool loaded) {
    panCrea_->setEnabled(loaded);
    cmdEspandi_->setEnabled(loaded);
    for (const char *name : {"mnuEsporta", "mnuImportaRubZCA3", "mnuStampe", "mnuElencoMulti"})
        actions_[name]->setEnabled(loaded);
    for (const QMenu *menu : {menus_[1], menus_[3]})
        for (QAction *action : menu->actions())
            action->setEnabled(loaded);
}

void frmMain::CaricaFinestra() {
    const int collection = session().iRacCorrente;
    form_ = std::make_unique<RecordForm>(collection);
    RecordForm &form = *form_;
    connect(form.context().data, &forms::DataControl::failed, this,
            [this](const archive::Error &error) { nonSalvato(error, true); });
    form.hide();
    area_->addWidget(&form);
    form.panRecord()->setCurrentIndex(aPaginaRecord[size_t(collection)]);
    // What is typed behind a click on a tab is meant for that page, and must not search the list.
    connect(form.panRecord(), &QTabWidget::tabBarClicked, this, [this, tabs = form.panRecord()->tabBar()] {
        if (list_->grd()->hasFocus()) tabs->setFocus();
    });
}

void frmMain::DBRefresh() {
    Esegui("modCuore!DBRefresh", [&] {
        CaricaCombo(form_->context());
        list_->dbCurr()->setRecordSource(session().listSource(session().iRacCorrente));
        list_->dbCurr()->refresh();
        form_->context().data->setRecordset(list());
        list_->grd()->setFocus(); // what is typed next would go into another record
        mostraOrdine();
        AggiornaStatoElenco();
    });
}

void frmMain::OrdinaPer(const QString &clause) {
    session().clauses[size_t(session().iRacCorrente)].order = clause;
    DBRefresh();
    form_->panRecord()->setCurrentIndex(0); // the page with the title: this is another record
    AbilitazionePannello();                 // the only one may have changed, and left the filter
}

void frmMain::mostraOrdine() {
    const QString &order = session().clauses[size_t(session().iRacCorrente)].order;
    forms::Grid *grd = list_->grd();
    for (int column = 0; column < grd->columnCount(); ++column) {
        const QString first = " ORDER BY " + archive::bracketed(grd->dataField(column));
        if (order.startsWith(first)) return grd->showOrder(column, order.startsWith(first + " DESC"));
    }
    grd->showOrder(-1);
}

void frmMain::AggiornaStatoElenco() {
    panBar_->findChild<QToolButton *>("cmdBar(8)")->setEnabled(filtered());
    lblStatus_->setText((filtered() ? "Elenco filtrato: " : "Elenco completo: ") +
                        QString::number(list() ? list()->count() : 0) + " records");
}

void frmMain::AbilitazionePannello() {
    enablePanel(list() && list()->count() != 0);
}

void frmMain::enablePanel(bool enabled) {
    if (!enabled) form_->panRecord()->setCurrentIndex(0);
    form_->panRecord()->setEnabled(enabled);
    for (QPushButton *button : {cmdCancella_, cmdDuplica_, cmdSubRac_})
        button->setEnabled(enabled);
    if (enabled) {
        forms::stopFlash();
    } else {
        forms::startFlash(cmdAddNew_, lightRed, flashTime);
        if (filtered())
            list_->grd()->setFocus(); // the Enter behind a filter that finds nothing must create no record
        else
            cmdAddNew_->setFocus();
    }
}

void frmMain::PermettiInput(bool allowed) {
    panCrea_->setEnabled(allowed);
    cmdEspandi_->setEnabled(allowed);
    list_->tabSelez()->setEnabled(allowed);
    panBar_->setEnabled(allowed);
    for (QMenu *menu : std::as_const(menus_))
        menu->setEnabled(allowed);
}

void frmMain::Espandi(bool normalExtent) {
    // The list alone shows what is saved: a new record would be an empty row there.
    if (!normalExtent && !Salva()) {
        cmdEspandi_->setChecked(true);
        actions_["mnuEspandi"]->setChecked(false); // its own click has ticked it
        return;
    }
    form_->setVisible(normalExtent);
    if (!normalExtent) list_->grd()->setFocus(); // arrows go on in the list
    actions_["mnuEspandi"]->setChecked(!normalExtent);
    cmdEspandi_->setIcon(picture(normalExtent ? "extent-normal" : "extent-maximum"));
}

void frmMain::SalvaDisposizione() {
    Esegui("frmMain!VarieSalva", [&] { SalvaLarghezze(session().iRacCorrente, list_->grd()); });
}

// ---- Records

bool frmMain::Salva() {
    if (!form_ || !list()) return true;
    try {
        form_->context().data->updateRecord();
        return true;
    } catch (const std::exception &error) {
        nonSalvato(error);
        return false;
    }
}

// The record may be gone, and the list shorter than it was.
void frmMain::nonSalvato(const std::exception &error, bool later) {
    if (form_ && SegnalaCampoNonValido(form_->context(), later)) return;
    MostraErrore(error, "frmMain!Salva");
    if (!form_ || !list()) return;
    if (!form_->context().data->dirty())
        list_->grd()->setFocus(); // the record is gone, another one stands there
    AggiornaStatoElenco();
    AbilitazionePannello();
}

void frmMain::TastoAddNew() {
    if (!cmdAddNew_->isEnabled() || !cmdAddNew_->isVisible() || !Salva()) return;
    enablePanel(true);
    CreaNuovo(false);
}

void frmMain::TastoDuplica() {
    if (!cmdDuplica_->isEnabled() || !cmdDuplica_->isVisible() || !bRecordCorrente(list()) || !Salva())
        return;
    CreaNuovo(true);
}

void frmMain::CreaNuovo(bool duplicate) {
    FormContext &form = form_->context();
    const tRaccolta &raccolta = aRaccolte[form.collection];
    const QVariant former = bRecordCorrente(list()) ? list()->bookmark() : QVariant();
    const bool created = Esegui("frmMain!CreaNuovo", [&] {
        const forms::Hourglass waiting;
        const QVariantList values = duplicate ? CopiaRecordCorrente(form) : QVariantList();
        const auto fill = [&] {
            if (duplicate)
                IncollaRecord(form, values);
            else
                ImpostaValoriPredefiniti(form);
            const qlonglong number = lNewCont();
            const auto rows = list();
            rows->setField(raccolta.link, number);
            rows->setField(raccolta.detailTable + "." + raccolta.key, number);
            rows->setField("TipoRac", form.collection);
        };
        session().dbArchivio->transaction([&] { form.data->addNew(fill); });
        if (!cmdEspandi_->isChecked()) cmdEspandi_->click();
        RiscriviCampo(form, 1);
    });
    // Undone at the very end, the new row had become the current one already.
    if (!created && former.isValid() && bRecordCorrente(list()) && list()->bookmark() != former)
        Esegui("frmMain!CreaNuovo", [&] { list()->setBookmark(former); });
    AggiornaStatoElenco();
    AbilitazionePannello();
}

void frmMain::TastoCancella() {
    if (!cmdCancella_->isEnabled() || !bRecordCorrente(list())) return;
    const FormContext &form = form_->context();
    QVariant item; // the one that the question names, whatever happens to the list meanwhile
    if (!Esegui("frmMain!CancellaRecord", [&] { item = list()->field("MAIN.ID"); })) return;
    const int row = list()->row();
    const bool sure = iMessaggio("Vuoi veramente cancellare il record corrente (" + form.shownText(0) + " " +
                                     form.shownText(1) + ")?",
                                 2) == 1;
    if (sure || focusWidget() == cmdCancella_)
        list_->grd()->setFocus(); // the next Enter must not ask for the next record
    if (!sure) return;
    QString missing;
    if (!Esegui("frmMain!CancellaRecord", [&] { missing = CancellaRecord(item); })) return;
    if (!missing.isEmpty()) iMessaggio(missing, 0);
    afterDeletion(row);
}

void frmMain::CancellaMultiplo() {
    if (!list() || list()->count() == 0 || !Salva()) return;
    const auto current = [this] { return list()->hasCurrent() ? list()->bookmark() : QVariant(); };
    const QVariant former = current();
    // A record keeps its place in the list though its last change has taken it out of the filter.
    const bool read = Esegui("frmMain!CancellaMultiplo", [&] {
        const forms::Hourglass waiting;
        list()->requery();
    });
    if (!read) return;
    if (current() != former) list_->grd()->setFocus(); // what is typed next would go into another record
    AggiornaStatoElenco();
    AbilitazionePannello();
    if (list()->count() == 0) return;
    if (!bAccettaPerdita("Vuoi veramente cancellare tutti i record correntemente visualizzati nell'elenco?"))
        return;
    QStringList missing;
    const bool deleted = Esegui("frmMain!CancellaMultiplo", [&] {
        const forms::Hourglass waiting;
        QVariantList shown; // others may add some as soon as the question goes
        for (int row = 0; row < list()->count(); ++row)
            shown += list()->fieldAt(row, "MAIN.ID");
        forms::letEventsThrough();
        session().dbArchivio->transaction([&] {
            for (const QVariant &item : std::as_const(shown))
                missing += CancellaRecord(item);
        });
    });
    if (!deleted) return;
    missing.removeDuplicates();
    for (const QString &warning : std::as_const(missing))
        if (!warning.isEmpty()) iMessaggio(warning, 0);
    afterDeletion(0);
}

QString frmMain::CancellaRecord(const QVariant &item) {
    QString missing;
    const tRaccolta &raccolta = aRaccolte[session().iRacCorrente];
    auto &db = *session().dbArchivio;
    db.transaction([&] {
        const QVariant number = db.value("SELECT RacID FROM MAIN WHERE ID = ?", {item});
        if (db.execute("DELETE FROM MAIN WHERE ID = ?", {item}) == 0)
            missing = "Errore in cancellazione tab primaria";
        else if (db.execute("DELETE FROM " + raccolta.detailTable + " WHERE ID = ?", {number}) == 0)
            missing = "Errore in cancellazione tab secondaria";
        if (raccolta.sub >= 0)
            db.execute("DELETE FROM " + aRaccolte[raccolta.sub].table + " WHERE " +
                           aRaccolte[raccolta.sub].subLink + " = ?",
                       {number});
    });
    return missing;
}

// The list is read again and stays beside what was deleted. Records that were changed since may have left it,
// or their place in it.
void frmMain::afterDeletion(int row) {
    const archive::RecordsetPtr former = list();
    form_->context().data->setRecordset(nullptr); // the deleted row takes no more edits
    DBRefresh();
    if (!form_->context().data->recordset()) { // it failed, and the old list has rows that are gone
        list_->dbCurr()->setRecordset(nullptr);
        return PermettiElenco(false);
    }
    const auto found = [&](int neighbour) {
        try {
            list()->setBookmark(former->bookmarkAt(neighbour));
        } catch (const archive::Error &error) {
            if (error.kind != archive::Error::Missing) throw;
            return false;
        }
        return true;
    };
    Esegui("frmMain!Cancella", [&] {
        if (list()->count() == 0) return;
        for (int below = row + 1; below < former->count(); ++below)
            if (found(below)) return;
        for (int above = row - 1; above >= 0; --above)
            if (found(above)) return;
    });
    AbilitazionePannello();
}

void frmMain::seguiAltri() {
    if (!form_ || !list() || QApplication::activeModalWidget() || QApplication::activePopupWidget()) return;
    const auto current = [this] { return list()->hasCurrent() ? list()->bookmark() : QVariant(); };
    const bool edited = form_->context().data->dirty();
    try {
        const QVariant former = current();
        if (!list()->follow()) return;
        AggiornaStatoElenco();
        AbilitazionePannello();
        if (former.isValid() && current() != former) {
            list_->grd()->setFocus(); // what is typed next would go into the record in its place
            iMessaggio(edited ? "Il record e' stato cancellato da un altro programma: la modifica non e' "
                                "stata salvata"
                              : "Il record e' stato cancellato da un altro programma",
                       0);
        }
        CaricaCombo(form_->context()); // their records may name voices that are new
    } catch (const archive::Error &) {
        // Another program is writing just now; the next time will do.
    }
}

void frmMain::MostraSottoraccolta(qlonglong subId) {
    const int owner = session().iRacCorrente;
    if (owner > 7 || aRaccolte[owner].sub < 0 || !Salva() || !bRecordCorrente(list())) return;
    // What another program has deleted gets no new rows.
    if (!Esegui("frmSub!Carica", [&] { list()->moveTo(list()->row()); })) return;
    frmSub::Mostra(aRaccolte[owner].sub, subId);
}

// ---- Window

bool frmMain::Chiudi() {
    panTitolo_->setText("Chiusura in corso...");
    const forms::Hourglass waiting;
    if (!Salva() && form_->context().data->dirty()) {
        if (!bPerdeModifica()) {
            panTitolo_->setText("Raccolta " + aRaccolte[session().iRacCorrente].caption);
            return false;
        }
        form_->context().data->setRecordset(nullptr);
    }
    const IniSezione ini = scfIni("Application");
    const auto write = [&](const char *key, int value) {
        bScriviStr(ini, key, (value >= 0 ? " " : "") + QString::number(value));
    };
    // Who has left it where it came back may have a place on a screen that is not there today.
    const bool moved = isMaximized() ? !screen()->geometry().contains(placed_.center())
                                     : !isMinimized() && QRect(pos(), size()) != placed_;
    if (moved) {
        write("Win_X", forms::twips(x()));
        write("Win_Y", forms::twips(y()));
    }
    if (moved && !isMaximized()) {
        write("Win_Alt", forms::twips(height()));
        write("Win_Lar", forms::twips(width()));
    }
    write("Win_Stato", isMinimized() ? 1 : isMaximized() ? 2 : 0);
    if (!ChiudiDB(session().dbArchivio)) return false;
    session().dbArchivio.reset();
    return true;
}

void frmMain::ScriviTutto() {
    for (QWidget *widget : findChildren<QWidget *>())
        if (auto *field = dynamic_cast<forms::Field *>(widget); field && !field->isValid())
            field->setChanged(false); // half a date must not keep back the title beside it
    for (auto *data : findChildren<forms::DataControl *>()) {
        try {
            data->updateRecord();
        } catch (const std::exception &) {
            // The others may go.
        }
    }
}

void frmMain::keyPressEvent(QKeyEvent *event) {
    // Behind a click on a tab people look through that page of other records.
    static const QList<int> throughRecords{Qt::Key_Up, Qt::Key_Down, Qt::Key_PageUp, Qt::Key_PageDown};
    if (qobject_cast<QTabBar *>(focusWidget()) && throughRecords.contains(event->key())) {
        QObject *const grd = list_->grd();
        grd->event(event); // sent, a key that the list has no use for would come back here
        return;
    }
    const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    auto *button = qobject_cast<QAbstractButton *>(focusWidget());
    if (!enter || !button || !button->hasFocus() || qobject_cast<QCheckBox *>(button))
        return QMainWindow::keyPressEvent(event);
    if (!event->isAutoRepeat()) button->click();
}

void frmMain::closeEvent(QCloseEvent *event) {
    if (!closing_ && !Chiudi()) return event->ignore();
    closing_ = true;
    hide();
    emit ended();
}

} // namespace catalogue
