// The editor of one lookup list: its voices are added, renamed, deleted, and one is made the default of new
// records.
#pragma once

#include "platform/forms/forms.h"

class QPushButton;

namespace catalogue {

// CaricaTAB(), ValoreCorrente(), showModal(), IDCorrente().
class frmTab : public forms::Dialog {
    Q_OBJECT
public:
    explicit frmTab(QWidget *owner);

    // The list of a lookup field, by its place in the field table.
    void CaricaTAB(int collection, int field);
    // The voice to start on; with 0, none is chosen until the user does.
    void ValoreCorrente(qlonglong id);
    // The voice chosen when the window closed, or 0.
    qlonglong IDCorrente() const;

protected:
    bool cancelled() override; // closing: not while a changed text is refused
    void showEvent(QShowEvent *event) override;

private:
    void aggiungi();
    void elimina();
    void impostaPredefinito(qlonglong id); // 0: the list has none
    void controlla(int column, const QString &text, bool *cancel);
    bool bEsisteGia(const QString &text, qlonglong except = 0) const;
    bool inUso(qlonglong id) const;
    void mostra(qlonglong id); // reads the list again

    QString list_;
    int owner_ = -1;
    forms::DataControl dbTab_;
    forms::Grid *grd;
    QLineEdit *txtAdd;
    QPushButton *cmdAdd;
};

} // namespace catalogue
