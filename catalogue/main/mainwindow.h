// The main window: the record list beside the record form of the current collection.
#pragma once

#include "catalogue/archives/archives.h"
#include "catalogue/core/session.h"

#include <QMainWindow>

#include <array>

class QAction;
class QHBoxLayout;
class QLabel;
class QPushButton;
class QToolButton;

namespace catalogue {

class RecordForm;
class RecordList;

class frmMain : public QMainWindow, public MainWindowServices {
    Q_OBJECT
public:
    frmMain();
    ~frmMain() override;

    // Opens an archive and binds the windows to it; false: none is open, and the user knows why.
    bool bApriDB(Apertura mode, const QString &path, bool askCode);

    // Places and shows the window with the start collection.
    void Avvia();

    QWidget *window() override { return this; }
    FormContext &recordForm() override;
    archive::RecordsetPtr list() override;
    forms::Grid *grid() override;
    bool Salva() override;
    void DBRefresh() override;
    void OrdinaPer(const QString &clause) override;
    void RicordaRecord() override;
    void TornaAlRecord() override;
    void AggiornaStatoElenco() override;
    void AbilitazionePannello() override;
    void InizializzaTab() override;
    int SelezionaRaccolta(int index) override;
    void MostraSottoraccolta(qlonglong subId) override;
    // Closes the archive, runs work on the files, lets the user choose an archive if he is to, and reloads
    // the collection. Without a choice the former archive comes back, else the program ends.
    void ConArchivioChiuso(const std::function<void()> &work, bool choose);

    void TastoAddNew();
    void TastoDuplica();
    void TastoCancella();
    void CancellaMultiplo();
    void SalvaDisposizione();
    void CopieSicurezza(); // of the open archive, which is closed meanwhile
    bool Chiudi();         // saves, closes the archive and ends the program; false: it goes on
    void ScriviTutto();    // what was typed in any window, without a word: nobody may be there to answer

signals:
    void ended(); // the window has closed, and the archive with it

protected:
    void closeEvent(QCloseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override; // Enter presses the button in use

private:
    struct Command {
        const char *name, *caption, *shortcut;
        std::function<void()> run;
    };
    void createMenus();
    QMenu *addMenu(const QString &caption, const QList<Command> &commands);
    QWidget *createToolbar();
    QWidget *createRecordBar();
    void placeWindow();
    void CaricaFinestra();
    void mostraOrdine(); // the arrow in the heading of the column that orders the list
    void PermettiInput(bool allowed);
    // Without a list only a collection or an archive can be chosen.
    void PermettiElenco(bool loaded);
    void enablePanel(bool enabled);
    void Espandi(bool normalExtent);
    void CreaNuovo(bool duplicate);
    QString CancellaRecord(const QVariant &item); // what was missing of it
    void nonSalvato(const std::exception &error, bool later = false);
    void afterDeletion(int row);
    void ricordaArchivio();
    void seguiAltri(); // shows what other users have changed

    QHash<QString, QAction *> actions_;
    QList<QMenu *> menus_;
    QWidget *panBar_, *panCrea_;
    QHBoxLayout *area_; // list and record form
    QLabel *panTitolo_, *lblStatus_;
    QToolButton *cmdEspandi_;
    QPushButton *cmdAddNew_, *cmdCancella_, *cmdDuplica_, *cmdSubRac_;
    RecordList *list_;
    std::unique_ptr<RecordForm> form_;
    std::array<int, 8> aPaginaRecord{}; // the page each record form showed last
    std::array<QVariant, 8> aRecord;    // and its record: what is typed on that page is meant for it
    QRect placed_;                      // where it came back, with its frame; null where it is always centred
    bool closing_ = false;
    bool ricordato_ = false; // the open archive, as the one used last
};

} // namespace catalogue
