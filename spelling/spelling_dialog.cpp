#include "platform/keys/keys.h"
#include "platform/profile/profile.h"
#include "spelling/messages.h"
#include "spelling/speller.h"
#include "spelling/spelling.h"
#include "spelling/windows_text.h"

#include <QApplication>
#include <QDialog>
#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPainter>
#include <QPushButton>
#include <QScreen>
#include <QTimer>
#include <QToolButton>
#include <algorithm>
#include <map>

namespace {

constexpr int automaticPosition = 9, customPosition = 10;
constexpr int gapBelow = 10;
constexpr int pickButtons = 7;

// What was replaced, by what: as the host gave it.
using ChangeAllList = std::map<QByteArray, QByteArray>;

QString plural(int one, int many, long count) {
    return textOf(count == 1 ? one : many).replace("%ld", QString::number(count));
}

// Shows the line around the word, which stands out and stays in view.
class ContextStrip : public QWidget {
public:
    void show(const QByteArray &context, qsizetype offset, qsizetype length) {
        QString text = fromWindowsText(context);
        offset = std::clamp<qsizetype>(offset, 0, text.size());
        before_ = clean(text.left(offset));
        word_ = text.mid(offset, length);
        after_ = clean(text.mid(offset + length));
        update();
    }

protected:
    void paintEvent(QPaintEvent *) override {
        QPainter painter(this);
        painter.fillRect(rect(), palette().base());
        painter.setPen(palette().text().color());
        if (word_.isEmpty()) return;

        QFont plain = font(), marked = font();
        marked.setBold(true);
        marked.setUnderline(true);
        QFontMetrics metrics(plain);
        int wordWidth = QFontMetrics(marked).horizontalAdvance(word_),
            margin = metrics.horizontalAdvance(' ');
        int room = width() - 2 * margin - wordWidth, ellipsis = metrics.horizontalAdvance(textOf(5607));
        QString before = before_, after = after_;
        auto tooWide = [&] { return metrics.horizontalAdvance(before + after) + 2 * ellipsis > room; };
        while (tooWide() && !(before.isEmpty() && after.isEmpty())) // the longer side gives way
            after.size() >= before.size() ? after.chop(1) : void(before.remove(0, 1));
        if (before.size() < before_.size()) before = textOf(5607) + before;
        if (after.size() < after_.size()) after += textOf(5607);

        int x = margin;
        auto draw = [&](const QString &text, const QFont &font) {
            painter.setFont(font);
            painter.drawText(QRect(x, 0, width(), height()), Qt::AlignVCenter | Qt::TextSingleLine, text);
            x += QFontMetrics(font).horizontalAdvance(text);
        };
        draw(before, plain);
        draw(word_, marked);
        draw(after, plain);
    }

private:
    // Line ends and tabs become one blank, other control characters go.
    static QString clean(const QString &text) {
        QString cleaned;
        for (QChar c : text) {
            if (c == u'\r' || c == u'\n' || c == u'\t') c = u' ';
            if (c >= u' ' && !(c == u' ' && cleaned.endsWith(u' '))) cleaned += c;
        }
        return cleaned;
    }

    QString before_, word_, after_;
};

// The controls carry the numbers of the dialog's items as their names.
class SpellingDialog : public QDialog {
public:
    SpellingDialog(SPDialogRecord *record, QWidget *owner) : QDialog(owner), record_(record), host_(*record) {
        setObjectName("SPELLINGDLG");
        setWindowTitle("Controllo ortografico");
        build();
        setStrip(record->showContext);
        showCounts(0);
        place();
        keys::watch();
        qApp->installEventFilter(this);
    }

protected:
    void showEvent(QShowEvent *event) override {
        QDialog::showEvent(event);
        if (started_) return;
        started_ = true;
        QTimer::singleShot(0, this, [this] { next(); }); // the host shows each word in its own window
    }

    void done(int result) override {
        record_->showContext = !strip_->isHidden();
        QRect frame = frameGeometry();
        record_->savedRectangle = {frame.left(), frame.top(), frame.left() + frame.width(),
                                   frame.top() + frame.height()};
        record_->wordCount = host_.wordCount;
        record_->uncertainCount = host_.uncertainCount;
        QDialog::done(result);
    }

    bool eventFilter(QObject *object, QEvent *event) override {
        auto *widget = qobject_cast<QWidget *>(object);
        if (widget == edit_ && event->type() == QEvent::FocusIn) {
            list_->clearSelection();
            replace_->setDefault(true);
        }
        // A word is not answered by the second click of two, nor by an Enter that was held down before it
        // came.
        if (widget && event->type() == QEvent::MouseButtonPress) wentOn_ = false;
        if (widget && widget->window() == this && isRepeated(*event)) return true;
        // What is typed goes into the word, wherever the focus is.
        if (event->type() == QEvent::KeyPress && widget && widget != edit_ && widget->window() == this) {
            auto *key = static_cast<QKeyEvent *>(event);
            bool command = key->modifiers() & (Qt::ControlModifier | Qt::AltModifier);
            if (!command && !key->text().isEmpty() && key->text()[0].isPrint() && key->text()[0] != u' ') {
                edit_->setFocus();
                edit_->selectAll();
                QCoreApplication::sendEvent(edit_, event);
                return true;
            }
        }
        return QDialog::eventFilter(object, event);
    }

private:
    bool isRepeated(const QEvent &event) const {
        if (event.type() == QEvent::MouseButtonDblClick) return wentOn_;
        if (event.type() != QEvent::KeyPress) return false;
        const auto &key = static_cast<const QKeyEvent &>(event);
        return (key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter) && keys::isRepeat(key);
    }
    template <class Widget> Widget *named(int item, Widget *widget) {
        widget->setObjectName(QString::number(item));
        return widget;
    }
    template <class Action> QPushButton *button(int item, const QString &text, Action action) {
        auto *made = named(item, new QPushButton(text));
        made->setAutoDefault(false);
        connect(made, &QPushButton::clicked, this, action);
        return made;
    }

    void build() {
        edit_ = named(11, new QLineEdit);
        edit_->setMaxLength(255);
        edit_->setValidator(new WindowsTextValidator(edit_));
        list_ = named(10, new QListWidget);
        list_->setUniformItemSizes(true);
        auto *wordLabel = new QLabel("&Parola:");
        wordLabel->setBuddy(edit_);

        // The seven buttons stand beside the first seven rows.
        auto *numbers = new QVBoxLayout;
        numbers->setSpacing(0);
        numbers->setContentsMargins(0, list_->frameWidth(), 0, 0);
        int row = fontMetrics().height() + 4;
        for (int i = 0; i < pickButtons; ++i) {
            auto *pick = named(12 + i, new QToolButton);
            pick->setText('&' + QString::number(i + 1));
            pick->setAutoRaise(true);
            pick->setFixedHeight(row);
            pick->setFocusPolicy(Qt::NoFocus);
            connect(pick, &QToolButton::clicked, this, [this, i] { this->pick(i); });
            numbers->addWidget(pick);
        }
        numbers->addStretch();
        list_->setStyleSheet(QString("QListWidget::item { height: %1px; }").arg(row));
        list_->setFixedHeight(pickButtons * row + 2 * list_->frameWidth());
        list_->setMinimumWidth(fontMetrics().averageCharWidth() * 40);

        replace_ = button(21, textOf(5500), [this] { replace(); });
        replace_->setDefault(true);
        check_ = button(20, "&Controlla", [this] { check(); });
        continue_ = button(22, "Continu&a", [this] { skip(); });
        add_ = button(23, "&Inserisci", [this] { add(); });
        cancel_ = button(31, "Annulla", [this] { reject(); });
        context_ = button(28, textOf(5505), [this] { toggleStrip(); });
        status_ = named(25, new QLabel);
        repetitions_ = named(30, new QLabel);
        words_ = named(26, new QLabel);
        uncertain_ = named(27, new QLabel);
        strip_ = named(19, new ContextStrip);
        strip_->setFixedHeight(fontMetrics().height() * 2);

        auto *grid = new QGridLayout(this);
        grid->addWidget(wordLabel, 0, 0);
        grid->addWidget(edit_, 0, 1);
        grid->addLayout(numbers, 1, 0, Qt::AlignRight);
        grid->addWidget(list_, 1, 1);
        auto *column = new QVBoxLayout;
        for (QPushButton *item : {replace_, check_, continue_, add_, cancel_})
            column->addWidget(item);
        column->addStretch();
        column->addWidget(context_);
        grid->addLayout(column, 0, 2, 4, 1);
        grid->addWidget(new QLabel("Stato:"), 2, 0);
        auto *line = new QHBoxLayout;
        line->addWidget(status_, 1);
        line->addWidget(repetitions_);
        grid->addLayout(line, 2, 1);
        auto *counts = new QHBoxLayout;
        counts->addWidget(words_, 1);
        counts->addWidget(uncertain_);
        grid->addLayout(counts, 3, 0, 1, 2);
        grid->addWidget(strip_, 4, 0, 1, 3);
        grid->setSizeConstraint(QLayout::SetFixedSize);

        setTabOrder(edit_, list_);
        setTabOrder(list_, replace_);
        connect(edit_, &QLineEdit::textEdited, this, [this] { wordEdited(); });
        connect(list_, &QListWidget::itemDoubleClicked, this, [this] { replace(); });
    }

    // Before the window is shown: only then does its place include the title bar, as the saved one does.
    void place() {
        adjustSize();
        QRect area = screen()->availableGeometry(), frame = geometry();
        frame.setHeight(frame.height() + style()->pixelMetric(QStyle::PM_TitleBarHeight));
        SPRect saved = record_->savedRectangle;
        QPoint corner(area.center().x() - frame.width() / 2, area.bottom() - gapBelow - frame.height());
        if (record_->positionMode == customPosition && saved.left != -1) corner = {saved.left, saved.top};
        // The screen may have become smaller since.
        corner.setX(std::max(area.left(), std::min(corner.x(), area.right() - frame.width())));
        corner.setY(std::max(area.top(), std::min(corner.y(), area.bottom() - frame.height())));
        move(corner);
    }

    ChangeAllList *changes() { return static_cast<ChangeAllList *>(record_->changeAllList); }

    // Asks the host until it gives a word that the user has not decided on yet.
    bool fetch() {
        for (;;) {
            char word[256] = {}, context[256] = {};
            int32_t offset = 0, repetitions = 0;
            if (!host_.nextWord || host_.nextWord(word, context, &offset, &repetitions, &host_) <= 0)
                return false;
            word[255] = context[255] = 0;
            if (changes() && changes()->count(word) && !host_.noReplace) {
                host_.replaceWord(changes()->at(word).constData());
                continue;
            }
            memcpy(host_.currentWord, word, sizeof word);
            memcpy(host_.context, context, sizeof context);
            host_.contextOffset = offset;
            host_.repetitions = repetitions;
            return true;
        }
    }

    void next() {
        wentOn_ = true;
        list_->clear();
        edit_->clear();
        if (!finished_) {
            QApplication::setOverrideCursor(Qt::WaitCursor);
            finished_ = !fetch();
            QApplication::restoreOverrideCursor();
        }
        if (finished_) {
            finish();
            return;
        }
        QString word = fromWindowsText(host_.currentWord);
        if (host_.countUncertain) ++uncertainCount_;
        edit_->setText(QString(word).replace(u'“', u'"').replace(u'”', u'"'));
        strip_->show(host_.context, host_.contextOffset, qsizetype(strlen(host_.currentWord)));
        status_->setText(textOf(5600));
        showCounts(host_.repetitions);
        enableForWord();
        suggest(word);
    }

    void finish() {
        host_.currentWord[0] = host_.context[0] = 0;
        strip_->show({}, 0, 0);
        status_->setText(fromWindowsText(host_.endMessage));
        showCounts(0);
        replace_->setText(textOf(5501));
        replace_->setEnabled(true);
        replace_->setDefault(true);
        for (QPushButton *item : {continue_, cancel_, check_, add_})
            item->setEnabled(false);
        edit_->setFocus();
    }

    void enableForWord() {
        replace_->setText(textOf(5500));
        replace_->setEnabled(host_.replaceWord && !host_.noReplace);
        check_->setEnabled(true);
        add_->setEnabled(host_.canAdd);
    }

    void wordEdited() {
        bool any = !edit_->text().isEmpty();
        check_->setEnabled(any);
        add_->setEnabled(any && host_.canAdd);
    }

    void showCounts(long repetitions) {
        repetitions_->setText(repetitions > 0 ? plural(5603, 5604, repetitions) : QString());
        words_->setText(textOf(5610).arg(host_.wordCount).arg(fromWindowsText(host_.unitText)));
        uncertain_->setText(
            plural(5605, 5606, host_.countUncertain ? uncertainCount_ : host_.uncertainCount));
    }

    void suggest(const QString &word) {
        list_->clear();
        QStringList words = speller() ? speller()->proofing->suggestions(word) : QStringList();
        words.removeIf([](const QString &suggestion) {
            bool whole = true;
            toWindowsText(suggestion, &whole);
            return !whole;
        });
        list_->addItems(words);
        if (list_->count()) {
            list_->setFocus();
            list_->setCurrentRow(0);
        } else {
            edit_->setFocus();
            edit_->selectAll();
        }
    }

    void replace() {
        if (finished_) {
            accept();
            return;
        }
        if (!replace_->isEnabled()) {
            QApplication::beep();
            return;
        }
        QList<QListWidgetItem *> chosen = list_->selectedItems();
        QByteArray text = toWindowsText(chosen.isEmpty() ? edit_->text() : chosen.first()->text());
        host_.replaceWord(text.constData());
        if (changes()) changes()->emplace(host_.currentWord, text);
        goOn();
    }

    void skip() {
        if (changes() && speller())
            speller()->proofing->ignored += plainApostrophes(fromWindowsText(host_.currentWord));
        goOn();
    }

    void add() {
        int error = SP_AddUserWord(toWindowsText(edit_->text()).constData());
        if (error) SP_ErrorBox(this, int16_t(error));
        next();
    }

    void goOn() {
        if (host_.singleWord)
            accept();
        else
            next();
    }

    void check() {
        QString text = edit_->text().trimmed();
        QByteArray bytes = toWindowsText(text);
        list_->clear();
        if (SP_FindLastWord(bytes.constData(), int32_t(bytes.size()), 0) != 0) {
            SP_ErrorBox(this, 26);
        } else if (SP_VerifyWord(bytes.constData())) {
            status_->setText(textOf(5600));
            suggest(text);
        } else {
            status_->setText(textOf(5601));
        }
    }

    void pick(int button) {
        QListWidgetItem *top = list_->itemAt(1, 1);
        int row = top ? list_->row(top) + button : -1;
        if (row < 0 || row >= list_->count()) {
            QApplication::beep();
            return;
        }
        list_->setCurrentRow(row);
        replace();
    }

    void setStrip(bool shown) {
        strip_->setVisible(shown);
        context_->setText(textOf(shown ? 5506 : 5505));
    }

    void toggleStrip() {
        setStrip(strip_->isHidden());
        layout()->activate();
        QRect area = screen()->availableGeometry(), frame = frameGeometry();
        if (frame.bottom() > area.bottom()) move(frame.left(), area.bottom() - gapBelow - frame.height());
    }

    SPDialogRecord *record_; // the host's
    SPDialogRecord host_;    // the copy that its callbacks see
    bool started_ = false, finished_ = false, wentOn_ = false;
    long uncertainCount_ = record_->uncertainCount;
    QLineEdit *edit_ = nullptr;
    QListWidget *list_ = nullptr;
    QPushButton *replace_ = nullptr, *check_ = nullptr, *continue_ = nullptr, *add_ = nullptr,
                *cancel_ = nullptr, *context_ = nullptr;
    QLabel *status_ = nullptr, *repetitions_ = nullptr, *words_ = nullptr, *uncertain_ = nullptr;
    ContextStrip *strip_ = nullptr;
};

} // namespace

SPDialogRecord *SP_OpenSpellDialog(SPDialogRecord **record, uint8_t canAdd, uint8_t automatic,
                                   uint8_t showContext, const SPRect *rectangle) {
    auto *made = new SPDialogRecord{};
    made->showContext = showContext != 0;
    made->canAdd = canAdd && speller() && speller()->userOpen && !speller()->userReadOnly;
    made->positionMode = automatic ? automaticPosition : customPosition;
    made->savedRectangle = rectangle ? *rectangle : SPRect{-1, -1, -1, -1};
    return *record = made;
}

int16_t SP_DoSpellDialog(SPDialogRecord *record, const char *unitText, const char *endMessage,
                         int32_t wordCount, int32_t uncertainCount, uint8_t hostCounts, uint8_t changeAll,
                         void *owner) {
    if (!record) return 0;
    useItalianTexts();
    QByteArray end = endMessage && *endMessage ? QByteArray(endMessage) : toWindowsText(textOf(5550));
    qstrncpy(record->unitText, unitText ? unitText : "", sizeof record->unitText);
    qstrncpy(record->endMessage, end.constData(), sizeof record->endMessage);
    record->wordCount = wordCount;
    record->uncertainCount = uncertainCount - (uncertainCount && !changeAll);
    record->singleWord = wordCount == 1;
    record->countUncertain = !hostCounts;
    if (changeAll && !record->changeAllList) record->changeAllList = new ChangeAllList;
    SpellingDialog(record, static_cast<QWidget *>(owner)).exec();
    return 0;
}

int16_t SP_DoSpellDialogWithScript(SPDialogRecord *record, const char *unitText, const char *endMessage,
                                   int32_t wordCount, int32_t uncertainCount, uint8_t hostCounts,
                                   uint8_t changeAll, void *owner, int16_t) {
    return SP_DoSpellDialog(record, unitText, endMessage, wordCount, uncertainCount, hostCounts, changeAll,
                            owner);
}

void SP_CloseSpellDialog(SPDialogRecord *record, uint8_t *contextShown, SPRect *rectangle) {
    if (!record) return;
    if (contextShown) *contextShown = uint8_t(record->showContext);
    if (rectangle) *rectangle = record->savedRectangle;
    if (speller()) speller()->proofing->ignored.clear();
    delete static_cast<ChangeAllList *>(record->changeAllList);
    delete record;
}
