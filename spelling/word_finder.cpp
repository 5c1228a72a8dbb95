#include "platform/profile/profile.h"
#include "platform/thesaurus/thesaurus.h"
#include "spelling/messages.h"
#include "spelling/settings.h"
#include "spelling/spelling.h"
#include "spelling/windows_text.h"

#include <QApplication>
#include <QDialog>
#include <QFile>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QScreen>
#include <QTextBlock>
#include <QTextBrowser>

namespace {

std::unique_ptr<Thesaurus> thesaurus;
QStringList history; // the oldest first

constexpr int longestWord = 50, rememberedWords = 10;
constexpr int nearColumns = 3, nearRows = 6;
constexpr int gap = 10;
constexpr char usualThesaurus[] = "Italiano.mth";
enum Result { Good = 0, Failed = 1, Unknown = 4, NoThesaurus = 5 };

bool openThesaurus(const QString &name) {
    QString path = findFile(name);
    thesaurus = path.isEmpty() ? nullptr : Thesaurus::open(path);
    return thesaurus != nullptr;
}

// The longer abbreviations first; nouns and adjectives come with their gender and number.
char digitOf(const QString &kind) {
    static const std::pair<const char *, char> digits[] = {
        {"art.", '0'}, {"agg.", '1'},  {"avv.", '2'},  {"v.tr.", '3'}, {"v.intr.", 'A'}, {"s.", '4'},
        {"v.", '5'},   {"prep.", '6'}, {"pron.", '7'}, {"num.", '8'},  {"inter.", '9'},  {"cong.", 'B'}};
    for (const auto &[abbreviation, digit] : digits)
        if (kind.startsWith(abbreviation)) return digit;
    return 'E';
}

QString wordFrom(const char *word, int32_t length) {
    return fromWindowsText(QByteArray(word, qstrnlen(word, size_t(std::max(length, 0)))))
        .left(longestWord)
        .trimmed();
}

QPushButton *addButton(QBoxLayout *layout, int item, const QString &text) {
    auto *button = new QPushButton(text);
    button->setObjectName(QString::number(item));
    button->setAutoDefault(false);
    layout->addWidget(button);
    return button;
}

// Lets the user choose one of the words looked up before; empty when he does not.
QString askPreviousWord(QWidget *owner) {
    QDialog dialog(owner);
    dialog.setObjectName("2001");
    dialog.setWindowTitle("Parola precedente...");
    auto *list = new QListWidget;
    list->setObjectName("101");
    list->addItems(history);
    list->setCurrentRow(list->count() - 1);
    auto *layout = new QVBoxLayout(&dialog);
    layout->addWidget(list);
    auto *buttons = new QHBoxLayout;
    buttons->addStretch();
    QPushButton *search = addButton(buttons, 1, "&Cerca");
    search->setDefault(true);
    QObject::connect(search, &QPushButton::clicked, &dialog, &QDialog::accept);
    QObject::connect(addButton(buttons, 2, "Annulla"), &QPushButton::clicked, &dialog, &QDialog::reject);
    QObject::connect(list, &QListWidget::itemDoubleClicked, &dialog, &QDialog::accept);
    layout->addLayout(buttons);
    return dialog.exec() == QDialog::Accepted && list->currentItem() ? list->currentItem()->text()
                                                                     : QString();
}

// The controls carry the numbers of the dialog's items as their names.
class WordFinder : public QDialog {
public:
    WordFinder(QWidget *owner, const QString &word) : QDialog(owner) {
        setObjectName("2000");
        setWindowTitle("Thesaurus");
        build();
        find_->setText(word);
        showState();
        if (!word.isEmpty()) lookUp();
    }

    QString word() const { return find_->text(); }

private:
    void build() {
        status_ = new QLabel;
        status_->setTextFormat(Qt::PlainText);
        status_->setObjectName("106");
        find_ = new QLineEdit;
        find_->setObjectName("103");
        find_->setMaxLength(longestWord);
        find_->setValidator(new WindowsTextValidator(find_));
        auto *label = new QLabel("&Trova:");
        label->setBuddy(find_);
        meanings_ = new QTextBrowser;
        meanings_->setObjectName("104");
        meanings_->setOpenLinks(false);
        meanings_->setMinimumSize(fontMetrics().averageCharWidth() * 62, fontMetrics().height() * 13);
        meanings_->document()->setDefaultStyleSheet(
            QString("a { color: %1; text-decoration: none; }").arg(palette().text().color().name()));

        auto *column = new QVBoxLayout;
        lookUp_ = addButton(column, 1, "&Cerca");
        previous_ = addButton(column, 101, "&Parola precedente...");
        replace_ = addButton(column, 102, "&Sostituisci");
        connect(addButton(column, 2, "Annulla"), &QPushButton::clicked, this, &QDialog::reject);
        column->addStretch();
        auto *grid = new QGridLayout(this);
        grid->addWidget(label, 0, 0);
        grid->addWidget(find_, 0, 1);
        grid->addWidget(status_, 1, 0, 1, 2);
        grid->addWidget(meanings_, 2, 0, 1, 2);
        grid->addLayout(column, 0, 2, 3, 1);
        grid->setSizeConstraint(QLayout::SetFixedSize);

        lookUp_->setDefault(true);
        connect(lookUp_, &QPushButton::clicked, this, [this] { lookUp(); });
        connect(previous_, &QPushButton::clicked, this, [this] {
            if (QString word = askPreviousWord(this); !word.isEmpty()) {
                find_->setText(word);
                lookUp();
            }
        });
        connect(replace_, &QPushButton::clicked, this, &QDialog::accept);
        connect(find_, &QLineEdit::textChanged, this, [this] { showState(); });
        connect(meanings_, &QTextBrowser::anchorClicked, this,
                [this](const QUrl &link) { choose(link.toString()); });
    }

    void showState() {
        bool any = !find_->text().trimmed().isEmpty();
        lookUp_->setEnabled(any);
        replace_->setEnabled(any);
        previous_->setEnabled(history.size() >= 2);
    }

    void lookUp() {
        QString word = find_->text().trimmed();
        if (!history.contains(word)) history += word;
        if (history.size() > rememberedWords) history.removeFirst();
        links_.clear();
        auto found = thesaurus->find(word);
        status_->setText(found.empty() ? textOf(5021) : word + ':');
        meanings_->setHtml(found.empty() ? nearWords(word) : meaningsOf(found));
        meanings_->setExtraSelections({});
        showState();
        awaitWord();
    }

    // Enter looks it up, and typing begins another one.
    void awaitWord() {
        find_->setFocus();
        find_->selectAll();
    }

    // Links carry the number of their word.
    QString link(const QString &word) {
        links_ += word;
        return QString("<a href='%1'>%2</a>").arg(links_.size() - 1).arg(word.toHtmlEscaped());
    }

    QString meaningsOf(const std::vector<Thesaurus::Meaning> &meanings) {
        QString html = "<table cellpadding='2'>";
        for (const Thesaurus::Meaning &meaning : meanings) {
            QStringList words;
            for (const QString &word : meaning.words)
                words += words.isEmpty() ? "<b>" + link(word) + "</b>" : link(word);
            html += "<tr><td align='right'><i>" + meaning.kind.toHtmlEscaped() + "</i></td><td>" +
                    words.join(", ") + "</td></tr>";
        }
        return html + "</table>";
    }

    QString nearWords(const QString &word) {
        QStringList words = thesaurus->near(word, nearColumns * nearRows);
        QString html = "<table width='100%' cellpadding='2'>";
        for (int row = 0; row < nearRows; ++row) {
            html += "<tr>";
            for (int column = 0; column < nearColumns; ++column)
                html += "<td>" + link(words.value(column * nearRows + row)) + "</td>";
            html += "</tr>";
        }
        return html + "</table>";
    }

    void choose(const QString &link) {
        find_->setText(links_.value(link.toInt()));
        lookUp_->setDefault(true);
        for (QTextBlock block = meanings_->document()->begin(); block.isValid(); block = block.next())
            for (auto part = block.begin(); !part.atEnd(); ++part)
                if (part.fragment().charFormat().anchorHref() == link) mark(part.fragment());
        awaitWord();
    }

    void mark(const QTextFragment &word) {
        QTextEdit::ExtraSelection selection;
        selection.cursor = QTextCursor(meanings_->document());
        selection.cursor.setPosition(word.position());
        selection.cursor.setPosition(word.position() + word.length(), QTextCursor::KeepAnchor);
        selection.format.setBackground(palette().highlight());
        selection.format.setForeground(palette().highlightedText());
        meanings_->setExtraSelections({selection});
    }

    QStringList links_;
    QLabel *status_ = nullptr;
    QLineEdit *find_ = nullptr;
    QTextBrowser *meanings_ = nullptr;
    QPushButton *lookUp_ = nullptr, *previous_ = nullptr, *replace_ = nullptr;
};

// Leaves a line on the screen free: above it if there is room, else below.
void placeBeside(QWidget *window, int line) {
    QRect area = window->screen()->availableGeometry();
    int height = window->sizeHint().height(), top = line - gap - height;
    window->move(area.center().x() - window->sizeHint().width() / 2, top >= area.top() ? top : line + gap);
}

} // namespace

int16_t OpenWordFinder(const char *path, int32_t, int32_t) {
    if (openThesaurus(QFile::decodeName(path))) return Good;
    showMessage(nullptr, textOf(5020), textOf(5122), QMessageBox::Information);
    return Failed;
}

int16_t CloseWordFinder() {
    thesaurus.reset();
    history.clear();
    return Good;
}

int16_t WordFinderSynonyms(const char *word, int32_t length, char *result, int32_t *size) {
    if (!thesaurus && !openThesaurus(usualThesaurus)) return NoThesaurus;
    QString text = wordFrom(word, length), found;
    auto meanings = thesaurus->find(text);
    for (const Thesaurus::Meaning &meaning : meanings)
        found += QChar(digitOf(meaning.kind)) + QString(QChar(4)) + meaning.words.join(", ") + ';';
    if (meanings.empty()) found = thesaurus->near(text, nearColumns * nearRows).join(", ");
    if (*size > 0) {
        qstrncpy(result, toWindowsText(found).constData(), size_t(*size));
        *size = int32_t(strlen(result));
    }
    return meanings.empty() ? Unknown : Good;
}

int16_t WordFinderDialog(const char *word, int32_t length, char *result, int32_t *resultLength,
                         int16_t positionMode, intptr_t position, int32_t, int32_t, int32_t) {
    useItalianTexts();
    if (!thesaurus && OpenWordFinder(usualThesaurus, 0, 0) != Good) return 0;
    WordFinder dialog(QApplication::activeWindow(), wordFrom(word, length));
    if (positionMode == 2 && position) {
        auto *corner = reinterpret_cast<const int32_t *>(position);
        dialog.move(corner[0], corner[1]);
    } else if (positionMode == 4) {
        placeBeside(&dialog, int(position));
    }
    if (dialog.exec() != QDialog::Accepted) return 0;
    QByteArray chosen = toWindowsText(dialog.word());
    qstrncpy(result, chosen.constData(), longestWord + 1);
    *resultLength = int32_t(chosen.size());
    return 1;
}

int16_t InstallThesaurus(char *path) {
    useItalianTexts();
    QString name =
        askOpenFile(QApplication::activeWindow(), textOf(5023), sharedFolder(), textOf(5122) + " (*.mth)");
    if (name.isEmpty()) return 0;
    if (copyPath(name, path, SPPathSize)) return 1;
    SP_ErrorBox(nullptr, 5431);
    return 0;
}
