#include "platform/forms/forms.h"

#include <QAbstractItemView>
#include <QAbstractListModel>
#include <QCoreApplication>
#include <QKeyEvent>
#include <QListView>
#include <QScopedValueRollback>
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

void DataCombo::showPopup() {
    if (!watched_) {
        if (auto *list = qobject_cast<QListView *>(view())) list->setUniformItemSizes(true);
        view()->installEventFilter(this);
        watched_ = true;
    }
    view()->setMinimumWidth(qMax(width(), pixels(3000)));
    QComboBox::showPopup();
}

void DataCombo::selectRow(int row) {
    setCurrentIndex(row);
    if (droppedDown()) view()->setCurrentIndex(rows_->index(row, modelColumn()));
}

// Letters typed one after the other look for the voice that begins with all of them.
bool DataCombo::findTyped(QKeyEvent *event) {
    constexpr int pause = 2000; // milliseconds that end a word
    if (event->modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier)) return false;
    if (!sinceTyped_.isValid() || sinceTyped_.elapsed() > pause) typed_.clear();
    if (event->key() == Qt::Key_Delete && count() > 0) {
        typed_.clear();
        selectRow(0);
        return true;
    }
    QString wanted = typed_;
    if (event->key() == Qt::Key_Backspace)
        wanted.chop(1);
    else if (!event->text().isEmpty() && event->text().at(0).isPrint() &&
             !(event->text() == " " && typed_.isEmpty()))
        wanted += event->text();
    else
        return false;
    sinceTyped_.start();
    const int row =
        rows_->find([&](const auto &voice) { return voice.first.startsWith(wanted, Qt::CaseInsensitive); });
    if (row < 0) return true; // the letter fits no voice: the choice stays
    typed_ = wanted;
    selectRow(row);
    return true;
}

void DataCombo::keyPressEvent(QKeyEvent *event) {
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) return event->ignore();
    if (!findTyped(event)) QComboBox::keyPressEvent(event);
}

// Scrolling a form must not change what a field says.
void DataCombo::wheelEvent(QWheelEvent *event) {
    event->ignore();
}

void DataCombo::focusInEvent(QFocusEvent *event) {
    if (event->reason() != Qt::PopupFocusReason) typed_.clear();
    QComboBox::focusInEvent(event);
}

// Keys pressed while the list is open.
bool DataCombo::eventFilter(QObject *object, QEvent *event) {
    if (event->type() != QEvent::KeyPress || !watched_ || object != view())
        return QComboBox::eventFilter(object, event);
    auto *key = static_cast<QKeyEvent *>(event);
    const bool enter = key->key() == Qt::Key_Return || key->key() == Qt::Key_Enter;
    const bool tab = key->key() == Qt::Key_Tab || key->key() == Qt::Key_Backtab;
    if (!enter && !tab) return findTyped(key) || QComboBox::eventFilter(object, event);

    if (view()->currentIndex().isValid()) setCurrentIndex(view()->currentIndex().row());
    hidePopup();
    if (tab || !dataField().isEmpty()) // on to the next field
        QCoreApplication::postEvent(
            this, new QKeyEvent(QEvent::KeyPress, key->key(), key->modifiers(), key->text()));
    return true;
}

} // namespace forms
