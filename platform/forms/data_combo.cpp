#include "platform/forms/forms.h"
#include "platform/forms/keys.h"
#include "platform/keys/keys.h"

#include <QAbstractItemView>
#include <QAbstractListModel>
#include <QCoreApplication>
#include <QKeyEvent>
#include <QListView>
#include <QScopedValueRollback>
#include <QScreen>
#include <QToolTip>
#include <QWheelEvent>

namespace forms {

class DataCombo::Rows : public QAbstractListModel {
public:
    using QAbstractListModel::QAbstractListModel;
    QList<std::pair<QString, qlonglong>> rows;

    int rowCount(const QModelIndex &parent = {}) const override {
        return parent.isValid() ? 0 : int(rows.size());
    }
    QVariant data(const QModelIndex &index, int role) const override {
        return role == Qt::DisplayRole || role == Qt::EditRole ? rows.value(index.row()).first : QVariant();
    }
    void replace(const QList<std::pair<QString, qlonglong>> &newRows) {
        beginResetModel();
        rows = newRows;
        endResetModel();
    }
    void append(const QString &text, qlonglong number) {
        beginInsertRows({}, int(rows.size()), int(rows.size()));
        rows.append({text, number});
        endInsertRows();
    }
    template <class Match> int find(Match match) const {
        const auto found = std::find_if(rows.begin(), rows.end(), match);
        return found == rows.end() ? -1 : int(found - rows.begin());
    }
    int findNumber(qlonglong number) const {
        return find([&](const auto &row) { return row.second == number; });
    }
};

DataCombo::DataCombo(QWidget *parent) : QComboBox(parent), rows_(new Rows(this)) {
    setModel(rows_);
    setMaxVisibleItems(12);
    setFocusPolicy(Qt::StrongFocus); // the wheel scrolls the window, and letters still go where they went
    // The width never depends on the voices: no walk through thousands of them.
    setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    setMinimumContentsLength(4);
    QPalette white = palette(); // a field, not a button
    for (auto group : {QPalette::Active, QPalette::Inactive})
        white.setColor(group, QPalette::Button, white.color(group, QPalette::Base));
    setPalette(white);
    connect(this, &QComboBox::currentIndexChanged, this, [this](int row) {
        if (loading_ || row < 0) return;
        number_ = rows_->rows.at(row).second;
        markChanged();
    });
}

DataCombo::~DataCombo() = default;

QVariant DataCombo::value() const {
    return number_;
}

void DataCombo::setValue(const QVariant &value) {
    const qlonglong number = value.toLongLong();
    if (number != number_) markChanged();
    number_ = number;
    const QScopedValueRollback loading(loading_, true);
    setCurrentIndex(rows_->findNumber(number));
}

void DataCombo::removeAll() {
    const QScopedValueRollback loading(loading_, true);
    rows_->replace({});
    number_ = 0;
}

void DataCombo::addRow(const QString &text, qlonglong number) {
    const QScopedValueRollback loading(loading_, true);
    rows_->append(text, number);
    if (count() > 1) return;
    setCurrentIndex(0);
    number_ = number;
}

void DataCombo::setRows(const QList<std::pair<QString, qlonglong>> &rows) {
    const QScopedValueRollback loading(loading_, true);
    rows_->replace(rows);
    setCurrentIndex(rows_->findNumber(number_));
}

bool DataCombo::selectText(const QString &text) {
    const int row = text.isEmpty() ? -1 : rows_->find([&](const auto &voice) { return voice.first == text; });
    setCurrentIndex(row >= 0 || count() == 0 ? row : 0);
    return row >= 0;
}

bool DataCombo::droppedDown() const {
    return watched_ && view()->isVisible();
}

// Wide enough for its longest voice, as far as the screen allows.
int DataCombo::listWidth() const {
    const auto &voices = rows_->rows;
    const auto longest = std::max_element(voices.begin(), voices.end(), [](const auto &a, const auto &b) {
        return a.first.size() < b.first.size();
    });
    const int text = longest == voices.end() ? 0 : fontMetrics().horizontalAdvance(longest->first);
    const int needed = text + style()->pixelMetric(QStyle::PM_ScrollBarExtent) + pixels(300);
    return qMax(qMax(width(), pixels(3000)), qMin(needed, screen()->availableSize().width() * 2 / 3));
}

void DataCombo::showPopup() {
    if (!watched_) {
        if (auto *list = qobject_cast<QListView *>(view())) list->setUniformItemSizes(true);
        view()->installEventFilter(this);
        view()->viewport()->installEventFilter(this);
        view()->parentWidget()->installEventFilter(this); // the list's window
        window()->installEventFilter(this);
        watched_ = true;
    }
    typed_.clear();
    pressed_.reset();
    byKey_ = false;
    before_ = number_;
    changedBefore_ = changed();
    view()->setMinimumWidth(listWidth());
    QComboBox::showPopup();
    // Qt marks the first row where the field's voice is not in the list, or what was passed over before.
    view()->setCurrentIndex(rows_->index(currentIndex(), modelColumn()));
}

void DataCombo::selectRow(int row) {
    setCurrentIndex(row);
    if (droppedDown()) view()->setCurrentIndex(rows_->index(row, modelColumn()));
}

void DataCombo::takeBack() {
    setValue(before_);
    setChanged(changedBefore_);
    if (droppedDown()) view()->setCurrentIndex(rows_->index(currentIndex(), modelColumn()));
}

// Function keys and commands are the window's, but for those that open and close lists.
static bool leavesList(const QKeyEvent &event) {
    const int key = event.key();
    if (key == Qt::Key_F4 ||
        (event.modifiers() == Qt::AltModifier && (key == Qt::Key_Up || key == Qt::Key_Down)))
        return false;
    return (key >= Qt::Key_F1 && key <= Qt::Key_F35) || (isCommand(event) && !isModifier(event));
}

// However the list closes. What the mouse has marked on its way was not chosen: an unsteady click opens the
// list and passes over a voice.
void DataCombo::takeMarked() {
    const int row = byKey_ ? view()->currentIndex().row() : -1;
    if (row >= 0) setCurrentIndex(row);
}

// Asked before the key is looked for among the window's: with the list closed they are found.
bool DataCombo::leaveListBy(const QEvent &event) {
    if (event.type() != QEvent::ShortcutOverride || !droppedDown() ||
        !leavesList(static_cast<const QKeyEvent &>(event)))
        return false;
    hidePopup();
    return true;
}

// A closed list never changes its choice unseen.
bool DataCombo::opensList(const QKeyEvent &event) const {
    static const QList<int> moves{Qt::Key_Up,       Qt::Key_Down, Qt::Key_PageUp,
                                  Qt::Key_PageDown, Qt::Key_Home, Qt::Key_End};
    return !droppedDown() && moves.contains(event.key());
}

int DataCombo::typedRow() const {
    return typed_.isEmpty() ? -1 : rows_->find([typed = archive::asTyped(typed_)](const auto &voice) {
        return archive::asTyped(voice.first).startsWith(typed, Qt::CaseInsensitive);
    });
}

// Letters typed one after the other, however slowly, look for the voice that begins with all of them.
bool DataCombo::findTyped(QKeyEvent *event) {
    if (isCommand(*event)) return false;
    if (event->key() == Qt::Key_Delete && count() > 0) {
        typed_.clear();
        selectRow(0);
        return true;
    }
    // What was typed in a list that has closed may have been another record's.
    const bool back = event->key() == Qt::Key_Backspace && droppedDown();
    const bool letter = !event->text().isEmpty() && event->text().at(0).isPrint() &&
                        !(event->text() == " " && typed_.isEmpty());
    if (!back && !letter) return false;
    if (letter && !droppedDown()) showPopup();
    typed_ = back ? typed_.chopped(qMin(1, int(typed_.size()))) : typed_ + event->text();
    const int row = typedRow();
    QToolTip::hideText();
    if (row >= 0) {
        selectRow(row);
        return true;
    }
    takeBack();
    if (!typed_.isEmpty())
        QToolTip::showText(mapToGlobal(QPoint(0, -3 * height())),
                           "Nessuna voce comincia per \"" + typed_ + '"', this);
    return true;
}

void DataCombo::keyPressEvent(QKeyEvent *event) {
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) return event->ignore();
    if (opensList(*event)) return showPopup();
    if (!findTyped(event)) QComboBox::keyPressEvent(event);
}

// Scrolling a form must not change what a field says.
void DataCombo::wheelEvent(QWheelEvent *event) {
    event->ignore();
}

bool DataCombo::event(QEvent *event) {
    leaveListBy(*event);
    return QComboBox::event(event);
}

// Qt ignores a click soon after the one that opened the list, unless the mouse has moved since.
void DataCombo::tellMoved(const QMouseEvent &press) {
    QMouseEvent move(QEvent::MouseMove, press.position(), press.globalPosition(), Qt::NoButton,
                     press.buttons(), press.modifiers());
    QObject *list = view()->parentWidget();
    list->eventFilter(view()->viewport(), &move);
}

// A click beside the open list closes it, and goes to what was clicked: people type on there.
bool DataCombo::clicksBeside(const QMouseEvent &event) {
    if (event.type() == QEvent::MouseButtonPress) {
        pressed_.reset();
        const QWidget &list = *view()->parentWidget();
        if (!list.rect().contains(list.mapFromGlobal(event.globalPosition().toPoint())))
            pressed_ = event.globalPosition();
        return pressed_.has_value();
    }
    // It has opened the list, however long that took, or chooses there.
    if (!pressed_) return rect().contains(mapFromGlobal(event.globalPosition().toPoint()));
    const QPointF pressed = *std::exchange(pressed_, {});
    hidePopup();
    if (!rect().contains(mapFromGlobal(pressed.toPoint()))) keys::passClick(pressed, event);
    return true;
}

// Keys pressed while the list is open. The mouse chooses by its button: what it only passes over on its way
// elsewhere is not marked.
bool DataCombo::eventFilter(QObject *object, QEvent *event) {
    if (object == window()) {
        if (event->type() == QEvent::Close) hidePopup(); // before the record is written
        return false;
    }
    if (event->type() == QEvent::MouseMove && static_cast<QMouseEvent *>(event)->buttons() == Qt::NoButton)
        return true;
    if (event->type() == QEvent::Hide && watched_ && object == view()->parentWidget()) takeMarked();
    const bool isButton =
        event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonRelease;
    if (isButton && watched_ && object == view()->parentWidget())
        return clicksBeside(static_cast<QMouseEvent &>(*event));
    if (event->type() == QEvent::MouseButtonPress && watched_ && object == view()->viewport()) {
        byKey_ = false;
        tellMoved(*static_cast<QMouseEvent *>(event));
    }
    if (watched_ && object == view() && leaveListBy(*event)) {
        event->ignore();
        QCoreApplication::sendEvent(this, event); // the field's window may have a use for the key itself
        return true;
    }
    if (event->type() != QEvent::KeyPress || !watched_ || object != view())
        return QComboBox::eventFilter(object, event);
    byKey_ = true;
    auto *key = static_cast<QKeyEvent *>(event);
    const bool enter = key->key() == Qt::Key_Return || key->key() == Qt::Key_Enter;
    const bool tab = key->key() == Qt::Key_Tab || key->key() == Qt::Key_Backtab;
    if (key->key() == Qt::Key_Escape) takeBack();
    key->accept(); // else the popup gets it too, and moves the focus once more
    if (!enter && !tab) return findTyped(key) || QComboBox::eventFilter(object, event);

    hidePopup();
    // What is typed next would be taken for a part of the voice that still stands here.
    const bool isMissing = !typed_.isEmpty() && typedRow() < 0;
    if (isMissing && number_ != 0 && number_ == before_)
        beep();
    else if (tab || !dataField().isEmpty()) // on to the next field
        QCoreApplication::postEvent(
            this, new QKeyEvent(QEvent::KeyPress, key->key(), key->modifiers(), key->text()));
    return true;
}

} // namespace forms
