#include "platform/forms/forms.h"
#include "platform/forms/keys.h"

#include <QApplication>
#include <QDeadlineTimer>
#include <QDialogButtonBox>
#include <QDir>
#include <QElapsedTimer>
#include <QFileDialog>
#include <QKeyEvent>
#include <QMessageBox>
#include <QPointer>
#include <QPrintDialog>
#include <QPrinter>
#include <QPushButton>
#include <QStandardPaths>

namespace forms {

namespace {

// Questions are answered with the normal pointer, also in the midst of long work.
class ArrowPointer {
public:
    ArrowPointer() { QApplication::setOverrideCursor(Qt::ArrowCursor); }
    ~ArrowPointer() { QApplication::restoreOverrideCursor(); }
};

// Who types on has not seen the question: a letter answers with Alt only, and from then on Enter says No. Not
// after "S" or "SI", which is what a question may have asked for. A message with only "OK" stays when Enter
// comes right behind a letter or as the second of two: what is typed next would replace the value that it
// refuses.
class Question : public QMessageBox {
public:
    using QMessageBox::QMessageBox;

protected:
    void showEvent(QShowEvent *event) override {
        QMessageBox::showEvent(event);
        if (escapeButton()) return;
        typesOn_.setRemainingTime(300);
        if (focusWidget()) focusWidget()->clearFocus(); // since version 6.8 Qt gives the keys to the button
    }
    void keyPressEvent(QKeyEvent *event) override {
        const QString typed = event->text();
        if (!escapeButton() && (typed == "\r" || typed == " ")) {
            if (typesOn_.hasExpired()) accept();
            return;
        }
        if (isCommand(*event) || typed.isEmpty() || !typed[0].isPrint() || typed[0].isSpace())
            return QMessageBox::keyPressEvent(event);
        if (escapeButton() && QString("SIÌ").contains(typed.toUpper())) return;
        if (escapeButton()) escapeButton()->setFocus();
        typesOn_.setRemainingTime(1000);
    }
    // A Tab right behind a letter is typed on, too: it would lead from No to Yes.
    bool focusNextPrevChild(bool next) override {
        return !typesOn_.hasExpired() || QMessageBox::focusNextPrevChild(next);
    }

private:
    QDeadlineTimer typesOn_;
};

QDir documentsFolder() {
    const QDir folder(QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation));
    return folder.exists() ? folder : QDir::home();
}

// What is printed into a file lies in the user's documents, also by a name alone.
void printIntoDocuments(QPrintDialog &dialog) {
    auto *file = dialog.findChild<QLineEdit *>("filename");
    const auto *buttons = dialog.findChild<QDialogButtonBox *>();
    if (!file || !buttons) return;
    file->setText(documentsFolder().filePath("stampa.pdf"));
    // Before the dialog asks whether to replace a file of that name.
    QObject::connect(buttons, &QDialogButtonBox::clicked, file,
                     [file] { file->setText(documentsFolder().absoluteFilePath(file->text())); });
}

class RealQuestions : public Questions {
public:
    Answer message(const QString &title, const QString &text, Icon icon, bool yesNo) override {
        const ArrowPointer arrow;
        static const QMessageBox::Icon icons[] = {QMessageBox::NoIcon, QMessageBox::Warning,
                                                  QMessageBox::Question, QMessageBox::Critical};
        const QPointer<QWidget> owner = activeOwner();
        Question box(icons[int(icon)], title, text, QMessageBox::NoButton, owner);
        box.setTextFormat(Qt::PlainText);
        // Some window managers give the keys to the main window instead of the one that asked.
        QObject::connect(&box, &QDialog::finished, &box, [owner] {
            if (owner) owner->activateWindow();
        });
        if (!yesNo) {
            box.addButton("OK", QMessageBox::AcceptRole)->setFocusPolicy(Qt::NoFocus); // the box has the keys
            box.exec();
            return Answer::Ok;
        }
        auto *yes = box.addButton("&Sì", QMessageBox::YesRole);
        auto *no = box.addButton("&No", QMessageBox::NoRole);
        box.setDefaultButton(icon == Icon::Exclamation ? no : yes);
        box.setEscapeButton(no);
        box.exec();
        return box.clickedButton() == yes ? Answer::Yes : Answer::No;
    }
    QString openFile(QWidget *owner, const QString &title, const QString &folder,
                     const QString &filter) override {
        const ArrowPointer arrow;
        return QFileDialog::getOpenFileName(owner, title, folder, filter);
    }
    QString saveFile(QWidget *owner, const QString &title, const QString &proposed,
                     const QString &filter) override {
        const ArrowPointer arrow;
        return QFileDialog::getSaveFileName(owner, title, documentsFolder().filePath(proposed), filter);
    }
    bool choosePrinter(QWidget *owner, QPrinter &printer) override {
        const ArrowPointer arrow;
        static QString chosen;
        if (!chosen.isEmpty()) printer.setPrinterName(chosen);
        QPrintDialog dialog(&printer, owner);
        dialog.setWindowTitle("Selezione stampante");
        printIntoDocuments(dialog);
        if (dialog.exec() != QDialog::Accepted) return false;
        if (printer.outputFormat() == QPrinter::NativeFormat) chosen = printer.printerName();
        return true;
    }
};

Questions *current = nullptr;

} // namespace

Questions &questions() {
    static RealQuestions real;
    return current ? *current : real;
}

Questions *setQuestions(Questions *service) {
    return std::exchange(current, service);
}

Hourglass::Hourglass() {
    QApplication::setOverrideCursor(Qt::WaitCursor);
}
Hourglass::~Hourglass() {
    QApplication::restoreOverrideCursor();
}

void letEventsThrough() {
    QApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
}

namespace {

// Keeps every key and click from its window, and the windows from being closed.
class EscapeWatcher : public QObject {
public:
    bool pressed = false;

protected:
    bool eventFilter(QObject *, QEvent *event) override {
        switch (event->type()) {
        case QEvent::KeyPress:
        case QEvent::ShortcutOverride:
            pressed = pressed || static_cast<QKeyEvent *>(event)->key() == Qt::Key_Escape;
            return true;
        case QEvent::KeyRelease:
        case QEvent::Shortcut:
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonRelease:
        case QEvent::MouseButtonDblClick:
        case QEvent::Wheel:
        case QEvent::ContextMenu:
        case QEvent::Drop:
            return true;
        case QEvent::Close:
            event->ignore();
            return true;
        default:
            return false;
        }
    }
};

} // namespace

bool escapePressed() {
    constexpr int Pause = 100; // milliseconds
    static QElapsedTimer last;
    if (last.isValid() && last.elapsed() < Pause) return false;
    EscapeWatcher watcher;
    qApp->installEventFilter(&watcher);
    QApplication::processEvents(QEventLoop::ExcludeSocketNotifiers); // who ends the program waits
    last.start();
    return watcher.pressed;
}

void beep() {
    QApplication::beep();
}

} // namespace forms
