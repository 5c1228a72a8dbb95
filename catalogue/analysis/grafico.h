// The chart window.
#pragma once

#include "platform/forms/forms.h"

namespace catalogue {

class ChartView;

class frmGrafico : public forms::Dialog {
public:
    explicit frmGrafico(QWidget *owner);

    // One part for each row; those whose value is 0 only on demand. False: there was nothing to draw, and the
    // window must not be shown.
    bool bDisegnaGrafico(const QString &title, const archive::RecordsetPtr &rows, const QString &labelColumn,
                         const QString &valueColumn, bool keepZero);

private:
    void CambiaTipoGrafico(bool bars);
    void Stampa();

    ChartView *grf;
    QCheckBox *opt3D;
};

} // namespace catalogue
