// What find and filter share: the fields to choose from, and the value that a field is compared with.
#pragma once

#include "platform/forms/forms.h"

#include <QStackedWidget>

#include <optional>

namespace catalogue {

// How a field is compared. A pattern has the texts before and after around what the user types.
struct Confronto {
    QString name; // as the user chooses it
    QString sql;  // " = "
    QString before, after;
    bool pattern() const { return sql == " Like "; }
};

// The fields of a collection but for times, by their captions; the numbers are their places in the field
// table.
QList<std::pair<QString, qlonglong>> CampiRicerca(int collection);

// The value controls of one condition, in one place; the one for the field's kind shows.
class ValueBox : public QStackedWidget {
public:
    // suffix: behind the controls' names, such as "(0)".
    explicit ValueBox(const QString &suffix = {}, QWidget *parent = nullptr);

    void mostra(int collection, int field); // empties the value
    void ricaricaVoci();                    // there may be new ones; the chosen one stays
    // The value as statements write it. When it is none for the field, the user is told and led there.
    std::optional<QString> valore(const Confronto &comparison);

private:
    std::optional<QString> rifiuta(const QString &message);
    std::optional<QString> testo(const Confronto &comparison);
    std::optional<QString> numero();
    std::optional<QString> data();

    int collection_ = -1, field_ = -1;
    forms::DataCombo *cboValore;
    forms::TextBox *txtValore;
    forms::DateEdit *txtDtaValore;
    forms::CheckBox *chkValore;
};

} // namespace catalogue
