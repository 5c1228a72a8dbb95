#include "catalogue/search/valuebox.h"

#include "catalogue/core/tables.h"
#include "catalogue/core/util.h"
#include "catalogue/records/binding.h"

namespace catalogue {

QList<std::pair<QString, qlonglong>> CampiRicerca(int collection) {
    QList<std::pair<QString, qlonglong>> fields;
    for (int i = 0; i < aCampi[collection].size(); ++i)
        if (aCampi[collection][i].kind != "TXTTIM") fields.append({aCampi[collection][i].caption, i});
    return fields;
}

ValueBox::ValueBox(const QString &suffix, QWidget *parent)
    : QStackedWidget(parent), cboValore(new forms::DataCombo), txtValore(new forms::TextBox),
      txtDtaValore(new forms::DateEdit), chkValore(new forms::CheckBox({})) {
    const auto add = [&](QWidget *control, const char *name) {
        control->setObjectName(name + suffix);
        control->setAccessibleName("Valore");
        addWidget(control);
    };
    add(cboValore, "cboValore");
    add(txtValore, "txtValore");
    add(txtDtaValore, "txtDtaValore");
    add(chkValore, "chkValore");
    chkValore->setLayoutDirection(Qt::LeftToRight); // below its heading, as the others
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void ValueBox::mostra(int collection, int field) {
    collection_ = collection;
    field_ = field;
    const QString kind = aCampi[collection][field].kind;
    cboValore->removeAll();
    txtValore->clear();
    txtDtaValore->setValue({});
    chkValore->setValue(0);
    ricaricaVoci();
    const QHash<QString, QWidget *> controls{
        {"CBO", cboValore}, {"TXTDTA", txtDtaValore}, {"CHK", chkValore}};
    setCurrentWidget(controls.value(kind, txtValore));
    setFocusProxy(currentWidget());
}

void ValueBox::ricaricaVoci() {
    if (field_ < 0 || aCampi[collection_][field_].kind != "CBO") return;
    {
        const QSignalBlocker quiet(cboValore); // the same is looked for
        CaricaComboVoci(collection_, field_, cboValore);
    }
    if (cboValore->currentIndex() < 0) cboValore->setValue(0); // the chosen one was deleted
}

std::optional<QString> ValueBox::valore(const Confronto &comparison) {
    const QString kind = aCampi[collection_][field_].kind;
    if (kind == "CBO") return cboValore->value().toString();
    if (kind == "CHK") return chkValore->value().toString();
    if (kind == "TXTDTA") return data();
    return kind == "TXTNUM" ? numero() : testo(comparison);
}

std::optional<QString> ValueBox::rifiuta(const QString &message) {
    iMessaggio(message, 0);
    currentWidget()->setFocus();
    return {};
}

std::optional<QString> ValueBox::testo(const Confronto &comparison) {
    const QString text = txtValore->value().toString();
    if (text.isEmpty() && comparison.pattern())
        return rifiuta("Non e' possibile usare un valore vuoto per la condizione '" + comparison.name + "'!");
    return archive::quoted(comparison.before + text + comparison.after);
}

// The statement gets the digits that SQL knows, however the number was typed.
std::optional<QString> ValueBox::numero() {
    bool ok = false;
    const double number = forms::typedNumber(txtValore->text(), &ok);
    if (!ok)
        return rifiuta("Specificare un valore numerico per il campo " + aCampi[collection_][field_].caption);
    return QString::number(number, 'f', QLocale::FloatingPointShortest);
}

std::optional<QString> ValueBox::data() {
    const QDate date = txtDtaValore->date();
    if (!date.isValid())
        return rifiuta("Specificare una data valida per il campo " + aCampi[collection_][field_].caption);
    return QString::number(archive::daysFromDate(date));
}

} // namespace catalogue
