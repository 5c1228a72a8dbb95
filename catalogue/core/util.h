// What every window of the catalogue uses: the error box, messages, paths, the focus highlight, and small
// operations on lists and dates.
#pragma once

#include "platform/archive/archive.h"
#include "platform/forms/forms.h"

#include <functional>

class QBoxLayout;
class QPushButton;

namespace catalogue {

// ---- Errors and messages

// Shows an error with the tag of the procedure it ended, such as "frmSub!Carica". A splash window goes first.
void MostraErrore(const std::exception &error, const QString &tag = {});
// Runs work; an error is shown with the tag, and the answer is false.
bool Esegui(const QString &tag, const std::function<void()> &work);

// mode 0: a warning; 2: a question with Yes and No; else a plain message. Answers 1 for Yes, 0 for No, -1 for
// OK.
int iMessaggio(const QString &text, int mode);
// A question before something is lost. Enter says No: the one that ended what came before may come twice.
bool bAccettaPerdita(const QString &question);
// Whether a file may be written as `name`, which got an extension: the file dialog asked about `typed`.
bool bAccettaNome(const QString &name, const QString &typed);
// After an edit that could not be written: whether the user leaves without it. An archive that takes no more
// changes would keep a window open for ever.
bool bPerdeModifica();
// Asks for a text in the window frmAsk; empty when the user gives up.
QString sChiedi(const QString &prompt, const QString &initial, int maxLength);

// ---- Archive

// False: it could not be closed, and the user has been told.
bool ChiudiDB(const archive::DatabasePtr &database);
// Replaces a stored query. False: it could not be written, and the user has been told.
bool bCreaQueryDef(const QString &name, const QString &sql, const archive::DatabasePtr &database);
bool bRecordCorrente(const archive::RecordsetPtr &rows);

// ---- Files and paths

// A path of the settings made whole: a relative one, with "/" or "\", starts at the program folder.
QString sPercorsoApp(const QString &name);
// How the settings note a whole path: what lies in the program folder as seen from there, so that a copy of
// that folder works on its own files.
QString sPercorsoIni(const QString &path);
QString sNomeFile(const QString &path); // what follows the last separator
// Whether both names lead to one existing file.
bool bStessoFile(const QString &path1, const QString &path2);

// ---- Dates

int iGiorniMese(int month, int year);
QString NomeMese(int month); // "Gennaio" for 1
void CaricaComboMesi(QComboBox *combo);
void CaricaComboAnni(QComboBox *combo); // 1900 to 2099

// ---- Windows and lists

// Controls are found by their names.
template <class Widget> Widget *named(Widget *widget, const QString &name) {
    widget->setObjectName(name);
    return widget;
}
// A button with a picture at the end of a row. Its window's Enter key presses it only if it is made the
// default.
QPushButton *addButton(QBoxLayout *row, const char *name, const char *caption, const char *icon,
                       const char *tip, const std::function<void()> &click);

// Blanks around the texts do not count; without such a text nothing is chosen.
void SelezionaVoce(QComboBox *list, const QString &text);
void SelezionaPrimaVoce(QComboBox *list);
// column 0: value is a voice's text; 1: its number. The first row when there is none such.
void ImpostaValoreCombo(forms::DataCombo *combo, int column, const QVariant &value);

// The focused field on pale yellow, if its name begins with "txt" or "cb".
void EvidenziaFocus(bool on);
// The same for all fields that the window has or will have, from now on.
void EvidenziaFocus(QWidget *window);

// What the help buttons do: as if F1 had been pressed in the window.
void PremiF1(QWidget *window);

} // namespace catalogue
