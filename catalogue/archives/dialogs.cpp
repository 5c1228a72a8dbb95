#include "catalogue/archives/dialogs.h"

#include "catalogue/core/util.h"

#include <QBoxLayout>
#include <QLabel>
#include <QPushButton>

namespace catalogue {

void fixDialog(forms::Dialog *dialog, QBoxLayout *contents) {
    dialog->setWindowFlags(Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint);
    dialog->setLayout(contents);
    contents->setSizeConstraint(QLayout::SetFixedSize);
}

QBoxLayout *confirmButtons(forms::Dialog *dialog) {
    auto *row = new QHBoxLayout;
    auto *cmdConferma = named(new QPushButton("&Conferma"), "cmdConferma");
    auto *cmdAnnulla = named(new QPushButton("&Annulla"), "cmdAnnulla");
    cmdConferma->setDefault(true);
    row->addStretch();
    row->addWidget(cmdConferma);
    row->addWidget(cmdAnnulla);
    QObject::connect(cmdConferma, &QPushButton::clicked, dialog, &QDialog::accept);
    QObject::connect(cmdAnnulla, &QPushButton::clicked, dialog, &QDialog::reject);
    return row;
}

QLabel *yellowLabel(const char *name) {
    auto *label = named(new QLabel, name);
    label->setTextFormat(Qt::PlainText);
    label->setStyleSheet("background: #ffffc0; color: black; border: 1px solid #a0a0a0; padding: 3px");
    return label;
}

} // namespace catalogue
