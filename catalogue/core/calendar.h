// The month calendar beside the date fields, for the years 1900 to 2099.
#pragma once

#include "platform/forms/forms.h"

class QLabel;

namespace catalogue {

// Opens the calendar below a date field, on its date or else on today, and writes the chosen date into it.
// Escape leaves the field as it is.
void ApriCalendario(forms::DateEdit *field);

class frmCalendario : public forms::Dialog {
    Q_OBJECT
public:
    explicit frmCalendario(QWidget *owner = nullptr);

    // Years before 1900 become 1900, years after 2099 become 2000.
    void ImpostaData(QDate date);
    QDate data() const { return date_; } // the chosen one, when result() is Accepted

protected:
    bool eventFilter(QObject *object, QEvent *event) override; // clicks on the days

private:
    void AggiornaMeseAnno();
    void DisegnaMese();
    void vai(int months);

    QDate date_;
    QComboBox *cboMese, *cboAnno;
    QList<QLabel *> cmdGiorno;
};

} // namespace catalogue
