// What all windows of the catalogue share: the open archive, the current collection, and the services of the
// main window that other windows call.
#pragma once

#include "platform/archive/archive.h"
#include "platform/forms/forms.h"

#include <array>
#include <functional>

namespace catalogue {

// The set of controls that show one collection: a record form, or one panel of the sub-collection window.
// The generic services (binding, defaults, duplication, lookup lists) work on one of these.
struct FormContext {
    int collection = -1;                // index in the collection and field tables
    QWidget *window = nullptr;          // holds the controls, found by their names
    forms::DataControl *data = nullptr; // shows the current row in them
    std::function<bool()> Salva;        // commits the pending edit, as the main window's does

    forms::Field *field(int index) const; // control of a field of the field table
    QString shownText(int index) const;   // of a text or lookup field
};

struct Session {
    archive::DatabasePtr dbArchivio;
    QString sArchivioCorrente;
    int iVersioneArchivio = 0;
    int iRacCorrente = 0; // 8 to 10 while the sub-collection window is open

    // Clauses of the list of each collection: empty, or beginning " WHERE " and " ORDER BY ".
    struct Clauses {
        QString filter, order;
    };
    std::array<Clauses, 11> clauses;

    // "SELECT * FROM Q_LIB" with the clauses of the collection.
    QString listSource(int collection) const;
};
Session &session();

// The main window as the other windows see it.
class MainWindowServices {
public:
    virtual ~MainWindowServices() = default;
    virtual QWidget *window() = 0;
    // Controls of the current collection's record form.
    virtual FormContext &recordForm() = 0;
    // The list's recordset, shared with the record form. Null while no collection could be loaded; the
    // commands are disabled then.
    virtual archive::RecordsetPtr list() = 0;
    virtual forms::Grid *grid() = 0;

    // Commits the pending edit. False: it could not be written, the user has been told, and the caller
    // must not leave the record.
    virtual bool Salva() = 0;
    virtual void DBRefresh() = 0;                      // rebuilds the list from its source
    virtual void OrdinaPer(const QString &clause) = 0; // and goes to its first record
    // Before and after the list is built anew: what is typed next is meant for the same record.
    virtual void RicordaRecord() = 0;
    virtual void TornaAlRecord() = 0;
    virtual void AggiornaStatoElenco() = 0;
    virtual void AbilitazionePannello() = 0;      // by the list's record count
    virtual void InizializzaTab() = 0;            // loads the collection of the selected tab
    virtual int SelezionaRaccolta(int index) = 0; // negative: tells the selected one
    // Opens the sub-collection window of the current record, at the given row number when it is not 0.
    virtual void MostraSottoraccolta(qlonglong subId) = 0;
};
MainWindowServices *mainWindow();
void setMainWindow(MainWindowServices *window);

// Saves the pending edit, then shows a dialog of the main window until it is closed.
template <class Dialog> void MostraDialogo() {
    if (!mainWindow()->Salva()) return;
    Dialog dialog(mainWindow()->window());
    dialog.showModal();
}

} // namespace catalogue
