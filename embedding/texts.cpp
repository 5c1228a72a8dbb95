#include "embedding/texts.h"

#include "embedding/application.h"
#include "embedding/object.h"

#include <QMainWindow>
#include <QPushButton>
#include <map>

namespace embedding {
namespace {

const std::map<Texts, const char *> texts = {
    {Texts::PasteSpecialTitle, "Incolla speciale"},
    {Texts::UnknownKind, "tipo sconosciuto"},
    {Texts::GeneralError, "%1 non può completare l’operazione sull’oggetto. %2"},
    {Texts::Note, "Nota"},
    {Texts::Package, "File incorporato"},
    {Texts::PackageShort, "File"},
    {Texts::Link, "File collegato"},
    {Texts::LinkShort, "Collegamento"},
    {Texts::UntitledFile, "Documento"},
    {Texts::Open, "&Apri"},
    {Texts::Edit, "&Modifica"},
    {Texts::OpenOwn, "&Apri in una finestra"},
    {Texts::NoteMenu, "&Nota"},
    {Texts::Bold, "&Grassetto"},
    {Texts::Italic, "&Corsivo"},
    {Texts::Underline, "&Sottolineato"},
    {Texts::Larger, "&Più grande"},
    {Texts::Smaller, "Più p&iccolo"},
    {Texts::List, "&Elenco puntato"},
    {Texts::Black, "&Nero"},
    {Texts::Red, "&Rosso"},
    {Texts::Blue, "&Blu"},
    {Texts::Green, "&Verde"},
    {Texts::SourceMissing, "%1 non trova l’origine del collegamento:\n%2"},
    {Texts::NoProgram,
     "Nessun programma apre “%1”. Scegline uno nelle impostazioni del sistema, poi riprova."},
    {Texts::NoServer, "%1 non può aprire questo oggetto (%2): manca il programma che l’ha creato."},
    {Texts::MayRun,
     "“%1” può contenere comandi che il computer esegue. Aprilo solo se sai da dove viene.\n\nAprirlo?"},
    {Texts::NoSuchFile, "Il file “%1” non esiste."},
    {Texts::BreakAsk, "Interrompere il collegamento? Nel campo resta solo l’immagine."},
    {Texts::CannotConvert, "L’oggetto non si può convertire in “%1”."},
    {Texts::Cancel, "Annulla"},
    {Texts::Links, "&Collegamenti..."},
    {Texts::Convert, "&Converti..."},
    {Texts::Browse, "&Sfoglia..."},
    {Texts::Close, "Chiudi"},
    {Texts::InsertTitle, "Inserisci oggetto"},
    {Texts::InsertNew, "Crea &nuovo:"},
    {Texts::InsertFile, "Crea da &file:"},
    {Texts::InsertLink, "&Collega al file, senza copiarlo"},
    {Texts::AsIcon, "&Mostra come icona"},
    {Texts::Paste, "&Incolla"},
    {Texts::PasteLink, "Incolla c&ollegamento"},
    {Texts::LinksTitle, "Collegamenti"},
    {Texts::LinkSource, "Origine"},
    {Texts::LinkWay, "Aggiornamento"},
    {Texts::LinkState, "Stato"},
    {Texts::Automatic, "Automatico"},
    {Texts::Manual, "Manuale"},
    {Texts::Unavailable, "Non disponibile"},
    {Texts::UpToDate, "Aggiornato"},
    {Texts::OutOfDate, "Da aggiornare"},
    {Texts::UpdateNow, "A&ggiorna ora"},
    {Texts::OpenSource, "Apri &origine"},
    {Texts::ChangeSource, "Cambia o&rigine..."},
    {Texts::BreakLink, "&Interrompi..."},
    {Texts::ConvertTitle, "Converti"},
    {Texts::ConvertKind, "Tipo attuale: %1"},
    {Texts::ConvertTo, "&Converti in:"},
};

} // namespace

QString textOf(Texts text) {
    const TbOleHost &host = application().host;
    if (host.text && text >= Texts::PasteSpecialTitle) {
        if (const char *own = host.text(int32_t(text)); own && *own) return QString::fromUtf8(own);
    }
    return QString::fromUtf8(texts.at(text));
}

bool offer(QWidget *owner, const QString &text, const QString &button) {
    QMessageBox box(QMessageBox::Warning, application().name, text, QMessageBox::Ok, owner);
    box.setTextFormat(Qt::PlainText); // names may be anybody's
    QPushButton *more = button.isEmpty() ? nullptr : box.addButton(button, QMessageBox::ActionRole);
    box.exec();
    return more && box.clickedButton() == more;
}

bool confirm(QWidget *owner, const QString &text, const QString &button) {
    QMessageBox box(QMessageBox::Warning, application().name, text, QMessageBox::NoButton, owner);
    box.setTextFormat(Qt::PlainText);
    QPushButton *agree = box.addButton(button, QMessageBox::AcceptRole);
    box.setDefaultButton(box.addButton(textOf(Texts::Cancel), QMessageBox::RejectRole));
    box.exec();
    return box.clickedButton() == agree;
}

bool askToOpen(QWidget *owner, const QString &name) {
    return confirm(owner, textOf(Texts::MayRun).arg(name), textOf(Texts::Open));
}

void report(Error error, TbOleObject *object, bool offerConvert) {
    if (object->silent) return;
    QWidget *owner = object->window();
    const QString &name = application().name;
    const QString title = object->server ? object->server->title() : QString();
    switch (error) {
    case Error::None:
    case Error::Cancelled:
        break;
    case Error::SourceMissing: {
        const QString source = object->link() ? object->link()->source() : title;
        const bool links = offerConvert && object->link();
        if (offer(owner, textOf(Texts::SourceMissing).arg(name, source),
                  links ? textOf(Texts::Links) : QString()))
            object->tell(TbOleMsgShowLinks);
        break;
    }
    case Error::NoProgram:
        offer(owner, textOf(Texts::NoProgram).arg(title));
        break;
    case Error::UnknownKind: {
        const TbOleConvertRequest request{application().frame.window, nullptr};
        const bool converts = offerConvert && object->server;
        if (offer(owner, textOf(Texts::NoServer).arg(name, object->kind()),
                  converts ? textOf(Texts::Convert) : QString()))
            TbOleConvertObjDlg(object, &request, 1);
        break;
    }
    case Error::Failed:
        offer(owner, textOf(Texts::GeneralError).arg(name, title));
        break;
    }
}

} // namespace embedding
