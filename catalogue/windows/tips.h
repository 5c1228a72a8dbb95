#pragma once

#include "platform/archive/archive.h"
#include "platform/forms/forms.h"

#include <QLabel>

namespace catalogue {

class frmSin : public forms::Dialog {
    Q_OBJECT
public:
    explicit frmSin(QWidget *owner);
    void Carica(const QString &database, const QString &group);

private:
    void MostraSIN(); // the tip at the index
    void step(int by);

    archive::RecordsetPtr tips_;
    int index_ = 0;
    QLabel *lblNumero_;
    QPlainTextEdit *txtNota_;
    QCheckBox *chkAvvio_;
};

} // namespace catalogue
