#include "platform/keys/keys.h"
#include "platform/profile/profile.h"
#include "spelling/messages.h"
#include "spelling/speller.h"
#include "spelling/spelling.h"
#include "spelling/windows_text.h"

#include <QApplication>
#include <QDialog>
#include <QFile>
#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QProgressDialog>
#include <QPushButton>
#include <QSaveFile>
#include <QStringListModel>
#include <algorithm>

namespace {

constexpr int entryLength = 50;
constexpr int examinedBytes = 48;

bool comesBefore(const QString &a, const QString &b) {
    int order = a.compare(b, Qt::CaseInsensitive);
    return order != 0 ? order < 0 : a < b;
}

bool isText(const QByteArray &bytes) {
    return std::all_of(bytes.begin(), bytes.begin() + std::min<qsizetype>(bytes.size(), examinedBytes),
                       [](char c) { return uchar(c) >= '\t'; });
}

bool separatesWords(QChar c) {
    return c <= u' ' || QStringView(u",:;\\").contains(c);
}

// Changes the open user dictionary in memory; the caller writes or restores it. The controls carry the
// numbers of the dialog's items as their names.
class UserDictionaryDialog : public QDialog {
public:
    explicit UserDictionaryDialog(QWidget *owner) : QDialog(owner), readOnly_(speller()->userReadOnly) {
        setObjectName("USERDLG");
        setWindowTitle("Dizionario utente");
        keys::watch();
        build();
        QStringList words = speller()->userWords;
        std::sort(words.begin(), words.end(), comesBefore);
        words_.setStringList(words);
        showTextFileSection();
        showState();
        entry_->setFocus();
    }

    void accept() override {
        if (changed_ && !speller()->save(before))
            SP_ErrorBox(this, 5204);
        else
            QDialog::accept();
    }

    void reject() override {
        if (!changed_ || showMessage(this, textOf(5409), textOf(5410), QMessageBox::Question,
                                     QMessageBox::Yes | QMessageBox::No) == QMessageBox::Yes)
            QDialog::reject();
    }

    const QStringList before = speller()->userWords;

protected:
    // Held down, Enter would delete the word that it has just added.
    void keyPressEvent(QKeyEvent *event) override {
        if (!keys::isRepeat(*event)) QDialog::keyPressEvent(event);
    }

private:
    template <class Action> QPushButton *button(int item, const QString &text, Action action) {
        auto *made = new QPushButton(text);
        made->setObjectName(QString::number(item));
        made->setAutoDefault(false);
        connect(made, &QPushButton::clicked, this, action);
        return made;
    }

    void build() {
        auto *path = new QLabel;
        path->setTextFormat(Qt::PlainText);
        path->setObjectName("201");
        path->setText(fontMetrics().elidedText(speller()->userPath, Qt::ElideMiddle,
                                               fontMetrics().averageCharWidth() * 55));
        path->setToolTip(speller()->userPath);
        list_ = new QListView;
        list_->setObjectName("202");
        list_->setUniformItemSizes(true);
        list_->setEditTriggers(QAbstractItemView::NoEditTriggers);
        list_->setModel(&words_);
        list_->setMinimumSize(fontMetrics().averageCharWidth() * 36, fontMetrics().height() * 11);
        entry_ = new QLineEdit;
        entry_->setObjectName("205");
        entry_->setMaxLength(entryLength);
        entry_->setValidator(new WindowsTextValidator(entry_));
        auto *label = new QLabel("&Voce:");
        label->setBuddy(entry_);

        add_ = button(203, "&Aggiungi", [this] { add(); });
        delete_ = button(204, "&Elimina", [this] { remove(); });
        ok_ = button(1, "OK", [this] { accept(); });
        auto *cancel = button(2, "Annulla", [this] { reject(); });
        textFile_ = button(206, {}, [this] {
            textFileShown = !textFileShown;
            showTextFileSection();
        });
        import_ = button(208, "&Importa...", [this] { import(); });
        export_ = button(207, "E&sporta...", [this] { exportWords(); });

        auto *grid = new QGridLayout(this);
        auto *top = new QHBoxLayout;
        top->addWidget(new QLabel("Dizionario utente:"));
        top->addWidget(path, 1);
        grid->addLayout(top, 0, 0, 1, 3);
        grid->addWidget(label, 1, 0);
        grid->addWidget(entry_, 1, 1);
        grid->addWidget(list_, 2, 0, 1, 2);
        auto *column = new QVBoxLayout;
        for (QPushButton *item : {add_, delete_})
            column->addWidget(item);
        column->addStretch();
        for (QPushButton *item : {ok_, cancel, textFile_})
            column->addWidget(item);
        grid->addLayout(column, 1, 2, 2, 1);
        auto *files = new QHBoxLayout;
        files->addStretch();
        files->addWidget(import_);
        files->addWidget(export_);
        grid->addLayout(files, 3, 0, 1, 3);
        grid->setSizeConstraint(QLayout::SetFixedSize);

        connect(entry_, &QLineEdit::textEdited, this, [this] {
            list_->clearSelection();
            showState();
        });
        connect(list_->selectionModel(), &QItemSelectionModel::selectionChanged, this, [this] {
            if (!selected().isEmpty()) entry_->setText(selected());
            showState();
        });
    }

    QString selected() const {
        QModelIndexList rows = list_->selectionModel()->selectedIndexes();
        return rows.isEmpty() ? QString() : rows.first().data().toString();
    }

    // Either the entry is a word of the list, to delete, or one to add.
    void showState() {
        bool listed = !selected().isEmpty(), any = !entry_->text().isEmpty();
        add_->setEnabled(!readOnly_ && !listed && any);
        delete_->setEnabled(!readOnly_ && listed);
        (delete_->isEnabled() ? delete_ : add_->isEnabled() ? add_ : ok_)->setDefault(true);
    }

    void showTextFileSection() {
        textFile_->setText(textOf(textFileShown ? 5504 : 5503));
        for (QPushButton *item : {import_, export_}) {
            item->setVisible(textFileShown);
            item->setEnabled(textFileShown && !(item == import_ && readOnly_));
        }
    }

    void select(const QString &word) {
        qsizetype row = words_.stringList().indexOf(word);
        if (row >= 0) list_->setCurrentIndex(words_.index(int(row)));
    }

    void add() {
        QString word = plainApostrophes(entry_->text());
        if (int error = speller()->add(word)) {
            SP_ErrorBox(this, int16_t(error));
        } else {
            changed_ = true;
            QStringList words = words_.stringList();
            int row = int(std::lower_bound(words.begin(), words.end(), word, comesBefore) - words.begin());
            words_.insertRow(row);
            words_.setData(words_.index(row), word);
            select(word);
        }
        entry_->setFocus();
        entry_->selectAll();
    }

    void remove() {
        QString word = selected(); // the entry cuts long ones
        if (int error = speller()->remove(word)) {
            SP_ErrorBox(this, int16_t(error));
        } else {
            changed_ = true;
            int row = int(words_.stringList().indexOf(word));
            list_->clearSelection();
            words_.removeRow(row);
            list_->clearSelection();
            entry_->setText(word);
        }
        entry_->setFocus();
        entry_->selectAll();
        showState();
    }

    void import() {
        QString name = askOpenFile(this, textOf(5421), {}, "File di testo (*.txt);;Tutti i file (*)");
        if (name.isEmpty()) return;
        QFile file(name);
        if (!file.open(QIODevice::ReadOnly)) {
            SP_ErrorBox(this, 5405);
            return;
        }
        QByteArray bytes = file.readAll();
        if (!isText(bytes)) {
            SP_ErrorBox(this, 5418);
            return;
        }
        bool whole = importWords(plainApostrophes(fromAnyText(bytes)));
        QStringList words = speller()->userWords;
        std::sort(words.begin(), words.end(), comesBefore);
        words_.setStringList(words);
        showState();
        showMessage(this, textOf(whole ? 5420 : 5430), textOf(5421), QMessageBox::Information);
    }

    // False when the user stopped it; the words so far stay.
    bool importWords(const QString &text) {
        QProgressDialog progress(textOf(5421) + "...", "Annulla", 0, int(text.size()), this);
        progress.setWindowTitle(textOf(5421));
        progress.setWindowModality(Qt::WindowModal);
        progress.setMinimumDuration(500);
        for (qsizetype start = 0, end = 0, count = 0; start < text.size(); start = end + 1) {
            end = start;
            while (end < text.size() && !separatesWords(text[end]))
                ++end;
            if (end > start && speller()->add(text.mid(start, end - start)) == 0) changed_ = true;
            if (++count % 100 == 0) progress.setValue(int(end));
            if (progress.wasCanceled()) return false;
        }
        return true;
    }

    void exportWords() {
        QFileDialog dialog(this, textOf(5423), {}, "File di testo (*.txt);;Tutti i file (*)");
        prepareFileDialog(dialog);
        dialog.setAcceptMode(QFileDialog::AcceptSave);
        dialog.setDefaultSuffix("txt");
        if (dialog.exec() != QDialog::Accepted) return;
        QSaveFile file(dialog.selectedFiles().value(0));
        if (!file.open(QIODevice::WriteOnly)) {
            SP_ErrorBox(this, 5406);
            return;
        }
        QString text;
        for (const QString &word : words_.stringList())
            text += word + "\r\n";
        bool whole = true;
        QByteArray bytes = toWindowsText(text, &whole);
        if (!whole) bytes = text.toUtf8(); // which an import understands too
        if (file.write(bytes) != bytes.size() || !file.flush() || !file.commit())
            SP_ErrorBox(this, file.error() == QFileDevice::ResourceError ? 5416 : 5415);
        else
            showMessage(this, textOf(5422), textOf(5423), QMessageBox::Information);
    }

    static inline bool textFileShown = false; // until the program ends

    bool readOnly_, changed_ = false;
    QStringListModel words_;
    QListView *list_ = nullptr;
    QLineEdit *entry_ = nullptr;
    QPushButton *add_ = nullptr, *delete_ = nullptr, *ok_ = nullptr, *textFile_ = nullptr, *import_ = nullptr,
                *export_ = nullptr;
};

} // namespace

int16_t SP_EditUserDictionary(const char *mainPath, const char *userPath, int32_t first, int32_t second,
                              uint8_t *mainOpen, uint8_t *userOpen, uint8_t notOpen, void *more) {
    useItalianTexts();
    // Opened anew in any case, so that the file is what the user sees.
    if (!notOpen) SP_UnloadSpell(mainOpen, userOpen);
    *mainOpen = *userOpen = 1;
    if (int16_t error = SP_LoadSpell(mainPath, userPath, first, second, mainOpen, userOpen, more))
        return error;
    if (speller()->userOpen) {
        if (speller()->userReadOnly) SP_ErrorBox(nullptr, 5214);
        speller()->saveAtOnce = false;
        UserDictionaryDialog dialog(QApplication::activeWindow());
        if (dialog.exec() != QDialog::Accepted) speller()->setUserWords(dialog.before);
        speller()->saveAtOnce = true;
    }
    if (notOpen) SP_UnloadSpell(mainOpen, userOpen);
    return 0;
}
