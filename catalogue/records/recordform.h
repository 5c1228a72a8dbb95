// The record form of a collection: three pages of fields on the current row of the record list.
#pragma once

#include "catalogue/core/session.h"

class QTabWidget;

namespace catalogue {

class RecordForm : public QWidget {
    Q_OBJECT
public:
    // All record forms have this width, unless the window is narrow; then their pages scroll.
    static constexpr int designWidth = 7200; // twips

    explicit RecordForm(int collection);

    FormContext &context() { return context_; }
    QTabWidget *panRecord() { return panRecord_; }
    QSize sizeHint() const override;

protected:
    bool focusNextPrevChild(bool next) override;

private:
    void entraInPagina(int page);
    FormContext context_;
    forms::DataControl dbCurr_{this};
    QTabWidget *panRecord_;
};

} // namespace catalogue
