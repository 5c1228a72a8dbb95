#include "platform/forms/forms.h"

#include <QScopedValueRollback>
#include <QTimer>

namespace forms {

Field::~Field() {
    setDataSource(nullptr);
}

void Field::setDataSource(DataControl *source) {
    if (source_) source_->fields_.removeOne(this);
    source_ = source;
    if (source_) source_->fields_.append(this);
}

DataControl::DataControl(QObject *parent) : QObject(parent) {}

DataControl::~DataControl() {
    for (Field *field : std::as_const(fields_))
        field->source_ = nullptr;
}

void DataControl::setRecordset(archive::RecordsetPtr recordset) {
    if (recordset != recordset_) {
        if (recordset_) recordset_->disconnect(this);
        recordset_ = std::move(recordset);
        if (auto *rows = recordset_.get()) {
            const auto show = [this] {
                if (!writing_) updateControls();
            };
            // The list may be read again while a row is being edited.
            const auto showOther = [this, show] {
                if (!dirty() || !showsCurrent()) show();
            };
            connect(rows, &archive::Recordset::aboutToMove, this, &DataControl::leaveRow);
            connect(rows, &archive::Recordset::moved, this, show);
            connect(rows, &archive::Recordset::rowsReset, this, showOther);
            connect(rows, &archive::Recordset::rowChanged, this, [this](int row) {
                if (!writing_ && !dirty() && row == recordset_->row()) updateControls();
            });
            connect(rows, &archive::Recordset::closed, this, [this] { setRecordset(nullptr); });
        }
        emit recordsetChanged();
    }
    updateControls();
}

void DataControl::refresh() {
    if (database_) setRecordset(database_->dynaset(recordSource_));
}

void DataControl::updateControls() {
    const bool hasValues = recordset_ && recordset_->hasCurrent() && !recordset_->adding();
    const QVariant former = std::exchange(shown_, hasValues ? recordset_->bookmark() : QVariant());
    const auto show = [&](bool values) {
        for (Field *field : std::as_const(fields_)) {
            const QVariant value =
                values && !field->column_.isEmpty() ? recordset_->field(field->column_) : QVariant();
            // An equal value of the same row is not set again: the caret stays where the user has it.
            if (shown_ != former || !field->isValid() || field->value() != value) field->setValue(value);
            field->changed_ = false;
        }
    };
    try {
        show(hasValues);
    } catch (...) {
        show(false); // the former row's values would be taken for this one's
        throw;
    }
}

bool DataControl::dirty() const {
    return std::any_of(fields_.begin(), fields_.end(),
                       [](const Field *field) { return field->changed_ && !field->column_.isEmpty(); });
}

void DataControl::addNew(const std::function<void()> &fill) {
    updateRecord();
    const auto rows = recordset_;
    rows->addNew();
    try {
        updateControls();
        fill();
        updateRecord();
    } catch (...) {
        rows->cancel();
        updateControls();
        throw;
    }
}

void DataControl::updateRecord() {
    if (writing_ || !recordset_) return;
    const bool adding = recordset_->adding();
    if (!adding && !recordset_->editing() && !(dirty() && recordset_->hasCurrent())) return;

    const auto rows = recordset_; // a slot may replace the recordset
    const auto write = [&] {
        QScopedValueRollback writing(writing_, true);
        for (Field *field : std::as_const(fields_))
            field->mend();
        emit beforeUpdate();
        for (const Field *field : std::as_const(fields_))
            if (field->changed_ && !field->column_.isEmpty() && !field->isValid())
                throw archive::Error(archive::Error::Invalid, 3000 + archive::Error::Invalid,
                                     "Valore non valido per il campo " + field->column_);
        if (!adding && !rows->editing()) rows->edit();
        for (const Field *field : std::as_const(fields_))
            if (!field->column_.isEmpty() && (adding || field->changed_))
                rows->setField(field->column_, field->value());
        rows->update();
        if (adding) rows->setBookmark(rows->lastModified());
    };
    try {
        write();
    } catch (...) {
        rows->cancel();
        // The row was deleted by another program: its edit must not reach the one in its place.
        if (!adding && !showsCurrent()) updateControls();
        throw;
    }
    updateControls();
}

bool DataControl::showsCurrent() const {
    return recordset_ && recordset_->hasCurrent() && recordset_->bookmark() == shown_;
}

void DataControl::leaveRow() {
    const QVariant left = shown_;
    try {
        updateRecord();
    } catch (const archive::Error &error) {
        if (shown_ == left) throw;
        // Nothing is left to be mended here, so the move goes on. The user is told when it is over.
        QTimer::singleShot(0, this, [this, error] { emit failed(error); });
    }
}

} // namespace forms
