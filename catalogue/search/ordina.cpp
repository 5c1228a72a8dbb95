#include "catalogue/search/search.h"

#include "catalogue/core/session.h"
#include "catalogue/core/util.h"
#include "catalogue/pictures/pictures.h"
#include "catalogue/windows/windows.h"

#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>

namespace catalogue {

namespace {

class frmOrdina : public forms::Dialog {
public:
    explicit frmOrdina(QWidget *owner);

private:
    QString clausola() const;
    void ordina();

    std::array<forms::DataCombo *, 3> cboCampo;
    QRadioButton *optCresc, *optDecr;
};

frmOrdina::frmOrdina(QWidget *owner) : Dialog("frmOrdina", "Ordine elenco", owner) {
    auto *grid = new QGridLayout(this);
    grid->setColumnMinimumWidth(1, 220);
    grid->setColumnStretch(1, 1);

    // The columns of the list; their numbers count from 1, and 0 is none.
    QList<std::pair<QString, qlonglong>> columns{{QString(), 0}};
    const forms::Grid *list = mainWindow()->grid();
    for (int i = 0; i < list->columnCount(); ++i)
        columns.append({list->title(i), i + 1});
    const char *labels[] = {"Ordinare l'elenco per:", "poi per:", "poi per:"};
    for (int i = 0; i < 3; ++i) {
        auto *combo = cboCampo[size_t(i)] = new forms::DataCombo;
        combo->setObjectName(QStringLiteral("cboCampo(%1)").arg(i));
        combo->setRows(columns);
        grid->addWidget(new QLabel(labels[i]), i, 0);
        grid->addWidget(combo, i, 1);
    }
    optCresc = named(new QRadioButton("Crescente"), "optCresc");
    optCresc->setChecked(true);
    optDecr = named(new QRadioButton("Decrescente"), "optDecr");
    grid->addWidget(new QLabel("In modo"), 3, 0);
    grid->addWidget(optCresc, 3, 1);
    grid->addWidget(optDecr, 4, 1);
    grid->setRowStretch(5, 1);

    const auto button = [&](int row, const char *name, const char *caption, const char *icon, const char *tip,
                            auto click) {
        auto *made = named(new QPushButton(picture(icon), caption), name);
        made->setToolTip(tip);
        connect(made, &QPushButton::clicked, this, click);
        grid->addWidget(made, row, 2);
        return made;
    };
    button(0, "cmdElabora", "&Ordina   ", "lists", "", [this] { ordina(); })->setDefault(true);
    button(1, "cmdEsci", "&Esci", "exit", "", [this] { reject(); });
    button(3, "cmdIdea", "", "tips", "Suggerimenti...", [this] { MostraSuggerimenti("ORDINE", this); });
    button(4, "cmdAiuto", "", "help", "Guida in linea", [this] { PremiF1(this); });
    EvidenziaFocus(this);
}

QString frmOrdina::clausola() const {
    const QStringList known = mainWindow()->list()->columns();
    QString clause;
    for (const forms::DataCombo *combo : cboCampo) {
        const int column = combo->value().toInt() - 1;
        const QString field = column < 0 ? QString() : mainWindow()->grid()->dataField(column);
        // The layout comes from the archive file: only what names a column may get into the statement.
        if (!known.contains(field, Qt::CaseInsensitive)) continue;
        clause += (clause.isEmpty() ? " ORDER BY " : ", ") + archive::bracketed(field);
        if (optDecr->isChecked()) clause += " DESC ";
    }
    return clause;
}

void frmOrdina::ordina() {
    const forms::Hourglass waiting;
    mainWindow()->OrdinaPer(clausola());
    accept();
}

} // namespace

void MostraOrdina() {
    MostraDialogo<frmOrdina>();
}

} // namespace catalogue
