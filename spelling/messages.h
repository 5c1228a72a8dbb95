// The library's texts, and the one place that shows messages and questions.
#pragma once

#include <QFileDialog>
#include <QMessageBox>
#include <QString>

// The text with this number; empty when there is none.
QString textOf(int number);

// Gives the button pressed. `buttons` are OK, or Yes and No with No as the default.
QMessageBox::StandardButton showMessage(QWidget *owner, const QString &text, const QString &caption,
                                        QMessageBox::Icon icon,
                                        QMessageBox::StandardButtons buttons = QMessageBox::Ok);

// Called before a dialog is made: Qt's own texts are to be Italian too, whatever the host did.
void useItalianTexts();

// Qt's own file dialog, which looks the same everywhere, with room for its column titles.
void prepareFileDialog(QFileDialog &dialog);

// Lets the user choose a file that exists; empty when he does not.
QString askOpenFile(QWidget *owner, const QString &title, const QString &folder, const QString &filters);
