// The record form of a collection: three pages of fields on the current row of the record list.
#pragma once

#include "catalogue/core/session.h"

class QTabWidget;

namespace catalogue {

class RecordForm : public QWidget {
    Q_OBJECT
public:
    // All record forms have this width.
    static constexpr int designWidth = 7200; // twips

    RecordForm(int collection, QWidget *parent);

    FormContext &context() { return context_; }
    QTabWidget *panRecord() { return panRecord_; }

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    FormContext context_;
    forms::DataControl dbCurr_;
    QTabWidget *panRecord_;
};

} // namespace catalogue
