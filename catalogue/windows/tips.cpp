#include "catalogue/windows/tips.h"

#include "catalogue/core/ini.h"
#include "catalogue/core/util.h"
#include "catalogue/pictures/pictures.h"
#include "catalogue/windows/windows.h"

#include <QGridLayout>
#include <QPushButton>
#include <QRandomGenerator>

namespace catalogue {

static QPushButton *button(const char *name, const char *icon, const QString &tip) {
    auto *button = named(new QPushButton(picture(icon), {}), name);
    button->setToolTip(tip);
    button->setIconSize({20, 20});
    button->setFixedSize(44, 32);
    return button;
}

frmSin::frmSin(QWidget *owner) : Dialog("frmSin", "Suggerimenti...", owner) {
    setWindowFlags(Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint | Qt::WindowCloseButtonHint);
    auto *image = new QLabel;
    image->setPixmap(picture("tips").pixmap(32, 32));
    lblNumero_ = named(new QLabel, "lblNumero");
    lblNumero_->setStyleSheet("color: " + forms::ink("#000080"));
    txtNota_ = named(new QPlainTextEdit, "txtNota");
    txtNota_->setReadOnly(true);
    txtNota_->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    txtNota_->setStyleSheet("QPlainTextEdit { color: " + forms::ink("#c00000") + " }");
    txtNota_->setMinimumSize(340, 120);
    chkAvvio_ = named(new QCheckBox("Mostra suggerimenti all'avvio"), "chkAvvio");
    auto *previous = button("cmdIndietro", "previous", "Suggerimento precedente");
    auto *next = button("cmdAvanti", "next", "Suggerimento successivo");
    auto *close = button("cmdEsci", "exit", "Chiudi");
    close->setDefault(true);

    auto *grid = new QGridLayout(this);
    grid->addWidget(image, 0, 0);
    grid->addWidget(lblNumero_, 0, 1);
    grid->addWidget(txtNota_, 1, 0, 4, 2);
    grid->addWidget(previous, 1, 2);
    grid->addWidget(next, 2, 2);
    grid->addWidget(close, 3, 2);
    grid->addWidget(chkAvvio_, 5, 0, 1, 2);
    grid->setColumnStretch(1, 1);
    grid->setRowStretch(4, 1);
    grid->setSizeConstraint(QLayout::SetFixedSize);

    connect(previous, &QPushButton::clicked, this, [this] { step(-1); });
    connect(next, &QPushButton::clicked, this, [this] { step(1); });
    connect(close, &QPushButton::clicked, this, &QDialog::accept);
    connect(chkAvvio_, &QCheckBox::clicked, this,
            [](bool on) { bScriviStr(scfIni("Application"), "SuggAvvio", on ? "1" : "0"); });
    close->setFocus();
}

void frmSin::Carica(const QString &database, const QString &group) {
    int atStart = 0;
    if (bLeggiInt(scfIni("Application"), "SuggAvvio", &atStart)) chkAvvio_->setChecked(atStart == 1);
    const auto tips = archive::Database::open(database, true);
    tips_ = tips->snapshot("SELECT * FROM SIN where grp = " + archive::quoted(group));
    if (tips_->count() == 0) return;
    index_ = QRandomGenerator::global()->bounded(tips_->count());
    MostraSIN();
    showModal();
}

void frmSin::MostraSIN() {
    lblNumero_->setText(QString("Suggerimento nr. %1 di %2").arg(index_ + 1).arg(tips_->count()));
    txtNota_->setPlainText(tips_->fieldAt(index_, "note").toString());
}

void frmSin::step(int by) {
    index_ = qBound(0, index_ + by, tips_->count() - 1);
    MostraSIN();
}

void MostraSuggerimenti(const QString &group, QWidget *owner) {
    Esegui("frmSin!Carica", [&] { frmSin(owner).Carica(sPercorsoApp("SIN.SIN"), group); });
}

} // namespace catalogue
