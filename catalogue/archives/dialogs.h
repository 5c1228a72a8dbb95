// The windows of this folder, as they call each other.
#pragma once

#include "platform/archive/archive.h"
#include "platform/forms/forms.h"

class QBoxLayout;
class QLabel;

namespace catalogue {

// The archive manager, frmManArc: the path of the archive to open, or an empty text.
QString ScegliArchivio();

// Tells why an archive did not open, and offers to repair it where that can help (frmRecupero). The next
// start will ask for an archive, if the settings can be written. True: the user wants to choose one now.
bool MostraRecupero(const archive::Error &error, const QString &path);
void ChiediAlProssimoAvvio();

// Copies an archive with the messages that go with it. A target "A:name" or "B:name" lies in the folder that
// the settings give for that drive. Unless the user has chosen the target, nothing but a copy of this archive
// is replaced unasked.
void EseguiCopiaSicur(const QString &source, QString target, bool chosen = false);
// Lets the user choose a backup copy and puts it into the folder; its name there, or an empty text when
// nothing was copied.
QString RecuperaCopia(const QString &folder);

// frmManArcCfg
void MostraImpostazioniArchivi(QWidget *owner);
inline bool bCartellaNuova = false; // the default folder was changed there, and the manager shows it next
// frmSceltaDir: the folder chosen, ending in "/"; the given one when the user gives up.
QString ScegliDirectory(const QString &folder, QWidget *owner);

// ---- Their common parts

// A text with "&" in it, for a caption that takes "&" as the mark of a key.
inline QString plainCaption(QString text) {
    return text.replace('&', "&&");
}
// A fixed dialog without a close box: the window takes the size of its contents.
void fixDialog(forms::Dialog *dialog, QBoxLayout *contents);
// "Conferma" and "Annulla", the first one default; they accept and reject the dialog.
QBoxLayout *confirmButtons(forms::Dialog *dialog);
// A line of text on light yellow.
QLabel *yellowLabel(const char *name);

} // namespace catalogue
