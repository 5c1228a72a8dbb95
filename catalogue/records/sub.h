// The window of the sub-collections: articles of a magazine, tracks of an audio item, contacts with a person.
#pragma once

#include "catalogue/core/session.h"

#include <array>
#include <map>
#include <memory>

class QPushButton;

namespace catalogue {

class frmSub : public forms::Dialog {
    Q_OBJECT
public:
    // Shows the rows of a sub-collection (8 to 10) that belong to the main list's current record, on the row
    // with the given number if it is not 0. While the window is open the sub-collection is the current one.
    static void Mostra(int collection, qlonglong row);

protected:
    bool cancelled() override; // closing saves first

private:
    explicit frmSub(QWidget *owner);
    void createPanels();
    void Carica(int collection);
    void AbilitazionePannello(bool enabled);
    void AbilitazionePannello();
    void CreaNuovo(bool duplicate);
    bool Salva();
    void nonSalvato(const std::exception &error, bool later = false);
    void cancella();
    void completaCampi();
    void riempiListePrincipale(int owner);
    FormContext &panel() { return panels_.at(size_t(loaded_ - 8)); }

    int loaded_ = -1;
    QVariant master_; // the number of the item whose rows these are, wherever the main list goes meanwhile
    forms::DataControl dbSubCurr_{this};
    forms::Grid *grdSub_;
    std::map<int, QByteArray> columns_; // by sub-collection, as the user has left them
    std::array<FormContext, 3> panels_;
    QPushButton *cmdAddNew_, *cmdDuplica_, *cmdCancella_;
};

} // namespace catalogue
