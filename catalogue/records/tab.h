#pragma once
#include "platform/forms/forms.h"
namespace catalogue {
class frmTab : public forms::Dialog {
public:
    explicit frmTab(QWidget *o) : Dialog("frmTab", "", o) {}
    void CaricaTAB(int, int) {}
    void ValoreCorrente(qlonglong) {}
    qlonglong IDCorrente() { return 0; }
};
} // namespace catalogue
