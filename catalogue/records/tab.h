// The editor of one lookup list: its voices are added, renamed, deleted, and one is made the default of new
// records.
#pragma once

#include "platform/forms/forms.h"

class QPushButton;

namespace catalogue {

// CaricaTAB(), ValoreCorrente(), showModal(), IDScelto().
class frmTab : public forms::Dialog {
    Q_OBJECT
public:
    explicit frmTab(QWidget *owner);

    // The list of a lookup field, by its place in the field table.
    void CaricaTAB(int collection, int field);
    // The voice to start on, the field's own; with 0, none is current until the user chooses one.
    void ValoreCorrente(qlonglong id);
    qlonglong IDCorrente() const; // of the list, or 0
    // The voice for the field when the window has closed; 0: it keeps its own. Where the current one was only
    // corrected, made the default or found in use, it is the one added last.
    qlonglong IDScelto() const;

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
    qlonglong propria_ = 0, nuova_ = 0; // the field's own voice, and the one added last
    bool scelta_ = true;                // the current one, and not only for a change to it
    forms::DataControl dbTab_;
    forms::Grid *grd;
    QLineEdit *txtAdd;
    QPushButton *cmdAdd;
};

} // namespace catalogue
