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
#include <QRadioButton>

namespace catalogue {

namespace {

using archive::Recordset;

const QList<Confronto> &confronti(const QString &kind) {
    static const Confronto equal{"uguale a", " = ", "", ""};
    static const QList<Confronto> texts{
        {"contiene", " Like ", "*", "*"}, {"inizia per", " Like ", "", "*"}, equal};
    static const QList<Confronto> others{equal};
    return kind == "TXTSTR" ? texts : others;
}

class frmTrova : public forms::Dialog {
public:
    explicit frmTrova(QWidget *owner);
    void Carica(bool inSub);
    void inizia() { // a new search, which says first in which field
        Carica(false);
        cboCampo->setFocus();
    }

protected:
    bool event(QEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    QLayout *createButtons();
    int raccolta() const; // the one that is searched
    void campoScelto();
    std::optional<QString> sCriterio();
    void Cerca(Recordset::Find kind);
    qlonglong cercaSotto(Recordset::Find kind, const QString &criterion);
    bool trovaRiga(const Recordset &item, bool forward, const QString &criterion);

    QRadioButton *optRac, *optSubRac;
    forms::DataCombo *cboCampo, *cboCondizione;
    ValueBox *value_;
    bool nuova_ = true; // the condition: nothing has been found by it yet

    // The rows of the item in which the last search found one, on that row; the next search goes on there.
    archive::RecordsetPtr rows_;
    QString source_; // of these rows; empty when there are none
};

frmTrova::frmTrova(QWidget *owner) : Dialog("frmTrova", "Trova", owner) {
    setWindowFlags(Qt::Tool);
    const auto option = [this](const char *name, bool inSub) {
        auto *button = named(new QRadioButton, name);
        connect(button, &QRadioButton::clicked, this, [this, inSub] { Carica(inSub); });
        return button;
    };
    optRac = option("optRac", false);
    optSubRac = option("optSubRac", true);
    cboCampo = named(new forms::DataCombo, "cboCampo");
    cboCondizione = named(new forms::DataCombo, "cboCondizione");
    value_ = new ValueBox;
    connect(cboCampo, &QComboBox::currentIndexChanged, this, [this] { campoScelto(); });
    const auto changed = [this] { nuova_ = true; };
    for (auto *list : {cboCondizione, value_->findChild<forms::DataCombo *>()})
        connect(list, &QComboBox::currentIndexChanged, this, changed);
    for (auto *text : value_->findChildren<QLineEdit *>())
        connect(text, &QLineEdit::textEdited, this, changed);
    connect(value_->findChild<QCheckBox *>(), &QCheckBox::toggled, this, changed);

    auto *grid = new QGridLayout(this);
    grid->addWidget(new QLabel("Dove cercare:"), 0, 0, 1, 3);
    grid->addWidget(optRac, 1, 0, 1, 3);
    grid->addWidget(optSubRac, 2, 0, 1, 3);
    grid->addWidget(new QLabel("Cosa cercare:"), 3, 0, 1, 3);
    const std::pair<const char *, QWidget *> controls[] = {
        {"Campo", cboCampo}, {"Condizione", cboCondizione}, {"Valore", value_}};
    const int widths[] = {170, 120, 210};
    for (int i = 0; i < 3; ++i) {
        grid->addWidget(new QLabel(controls[i].first), 4, i);
        grid->addWidget(controls[i].second, 5, i);
        grid->setColumnMinimumWidth(i, widths[i]);
    }
    grid->addLayout(createButtons(), 6, 0, 1, 3);
    layout()->setSizeConstraint(QLayout::SetFixedSize);
    EvidenziaFocus(this);
}

QLayout *frmTrova::createButtons() {
    auto *row = new QHBoxLayout;
    row->setContentsMargins(0, 8, 0, 0);
    const auto search = [this](Recordset::Find kind) { return [this, kind] { Cerca(kind); }; };
    addButton(row, "CSCmdBtn1", "", "first", "Cerca il primo", search(Recordset::First));
    addButton(row, "cmdPrecedente", "&Prec.", "previous", "Cerca il precedente", search(Recordset::Previous));
    addButton(row, "cmdSuccessivo", "&Succ.", "next", "Cerca il successivo", search(Recordset::Next))
        ->setDefault(true);
    addButton(row, "CSCmdBtn2", "", "last", "Cerca l'ultimo", search(Recordset::Last));
    row->addStretch(1);
    addButton(row, "cmdAiuto", "Aiuto", "help", "", [this] { PremiF1(this); });
    addButton(row, "cmdEsci", "&Esci", "exit", "", [this] { reject(); });
    return row;
}

int frmTrova::raccolta() const {
    const int current = session().iRacCorrente;
    return optRac->isChecked() ? current : aRaccolte[current].sub;
}

void frmTrova::Carica(bool inSub) {
    const tRaccolta &current = aRaccolte[session().iRacCorrente];
    optRac->setText("Nella raccolta principale " + current.caption);
    optSubRac->setText("Nella sotto-raccolta " +
                       (current.sub < 0 ? QString() : aRaccolte[current.sub].caption));
    optSubRac->setEnabled(current.sub >= 0);
    (inSub ? optSubRac : optRac)->setChecked(true);
    {
        const QSignalBlocker quiet(cboCampo);
        cboCampo->removeAll();
        cboCampo->setRows(CampiRicerca(raccolta()));
    }
    campoScelto();
}

void frmTrova::campoScelto() {
    const int field = cboCampo->value().toInt();
    QList<std::pair<QString, qlonglong>> conditions;
    for (const Confronto &comparison : confronti(aCampi[raccolta()][field].kind))
        conditions.append({comparison.name, conditions.size()});
    cboCondizione->removeAll();
    cboCondizione->setRows(conditions);
    value_->mostra(raccolta(), field);
    nuova_ = true;
}

// "MAIN.Titolo Like '*rosa*'". An empty text stands for a missing one too.
std::optional<QString> frmTrova::sCriterio() {
    const tCampo &field = aCampi[raccolta()][cboCampo->value().toInt()];
    const Confronto &comparison = confronti(field.kind)[cboCondizione->value().toInt()];
    const auto value = value_->valore(comparison);
    if (!value) return {};
    const QString column = sqlColumn(raccolta(), field);
    const bool empty = field.kind == "TXTSTR" && *value == "''";
    return column + comparison.sql + *value + (empty ? " or " + column + " Is Null " : "");
}

bool frmTrova::event(QEvent *event) {
    // Meant for the text, wherever the keys are: the main window would show the videos, or the music.
    if (event->type() == QEvent::ShortcutOverride) {
        auto *key = static_cast<QKeyEvent *>(event);
        key->setAccepted(key->matches(QKeySequence::Paste) || key->matches(QKeySequence::SelectAll));
        return true;
    }
    // Whoever comes back to it may have added voices meanwhile.
    if (event->type() == QEvent::WindowActivate && session().dbArchivio) {
        try {
            value_->ricaricaVoci();
        } catch (const archive::Error &) {
            // Another program is writing just now: the former ones will do.
        }
    }
    return Dialog::event(event);
}

void frmTrova::keyPressEvent(QKeyEvent *event) {
    const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (!enter || qobject_cast<QPushButton *>(focusWidget())) return Dialog::keyPressEvent(event);
    Cerca(nuova_ ? Recordset::First : Recordset::Next);
}

void frmTrova::Cerca(Recordset::Find kind) {
    const auto criterion = sCriterio();
    if (!criterion || !mainWindow()->Salva()) return;
    qlonglong subRow = 0;
    Esegui("frmTrova!Cerca", [&] {
        const forms::Hourglass waiting;
        const auto list = mainWindow()->list();
        if (!list || list->count() == 0) return forms::beep(); // the collection may not have been loaded
        const bool inSub = optSubRac->isChecked();
        const auto finds = [&](Recordset::Find from) {
            if (inSub) subRow = cercaSotto(from, *criterion);
            return inSub ? subRow != 0 : list->find(from, *criterion);
        };
        // What is looked for anew may stand above the current record.
        if (finds(kind) || (nuova_ && kind == Recordset::Next && finds(Recordset::First)))
            nuova_ = false;
        else if (!inSub)
            forms::beep();
    });
    if (subRow == 0) return;
    mainWindow()->MostraSottoraccolta(subRow);
    activateWindow(); // the next text typed is one to look for, and not for the main window's record
}

// Goes from item to item of the list, and from row to row of their sub-collections. The list moves to the
// item of the row found; the answer is the row's number, or 0.
qlonglong frmTrova::cercaSotto(Recordset::Find kind, const QString &criterion) {
    const bool forward = kind == Recordset::First || kind == Recordset::Next;
    const auto item = mainWindow()->list()->clone(); // the list stays where it is until a row is found
    // An item that was searched last time is searched further first.
    const bool further = kind == Recordset::Next || kind == Recordset::Previous;
    if (!further || source_.isEmpty() || !item->hasCurrent() || !trovaRiga(*item, forward, criterion)) {
        source_.clear();
        const tRaccolta &sub = aRaccolte[raccolta()];
        const QString items = QStringLiteral("EXISTS (SELECT 1 FROM %1 WHERE %2 = %3 AND (")
                                  .arg(sub.table, sub.subLink, archive::bracketed(sub.masterKey)) +
                              criterion + "))";
        if (!item->find(kind, items) || !trovaRiga(*item, forward, criterion)) return 0;
    }
    mainWindow()->list()->moveTo(item->row());
    return rows_->field("ID").toLongLong();
}

// The next row of an item, from the last one found there if there is one.
bool frmTrova::trovaRiga(const Recordset &item, bool forward, const QString &criterion) {
    const tRaccolta &sub = aRaccolte[raccolta()];
    const QString source =
        "SELECT * FROM " + sub.query + " WHERE " + sub.subLink + "=" + item.field(sub.masterKey).toString();
    if (source == source_) return rows_->find(forward ? Recordset::Next : Recordset::Previous, criterion);
    rows_ = session().dbArchivio->dynaset(source);
    source_ = source;
    connect(rows_.get(), &Recordset::closed, this, [this] { source_.clear(); }); // with its archive
    return rows_->find(forward ? Recordset::First : Recordset::Last, criterion);
}

QPointer<frmTrova> trova;

} // namespace

void MostraTrova() {
    const forms::Hourglass waiting;
    if (!trova) trova = new frmTrova(mainWindow()->window());
    if (!Esegui("frmTrova!Carica", [] { trova->inizia(); })) return;
    trova->show();
    trova->activateWindow();
}

void AggiornaTrova() {
    if (trova && trova->isVisible()) Esegui("frmTrova!Carica", [] { trova->Carica(false); });
}

} // namespace catalogue
