// The generic services between a record form and the archive: binding, lookup lists, defaults, duplication,
// the Enter key. They work from the field table, on the controls of one FormContext.
#pragma once

#include "catalogue/core/session.h"

namespace catalogue {

// The voices of one list, in Italian order, behind an empty row with number 0.
QList<std::pair<QString, qlonglong>> VociTAB(int owner, const QString &list);
void CaricaComboTAB(int owner, const QString &list, forms::DataCombo *combo);
void CaricaCombo(const FormContext &form);              // all lookup fields
void RicaricaCombo(const FormContext &form, int field); // one
// Another combo with the voices of a field's list, for find and filter.
void CaricaComboVoci(int collection, int field, forms::DataCombo *combo);

// Binds the fields to their columns, or unbinds them, and shows the current row.
void ImpostaDataField(const FormContext &form, bool bind);

// A new record: everything empty, lookup fields on their list's default voice.
void ImpostaValoriPredefiniti(const FormContext &form);

// The values of all fields, to be put back into a new record.
QVariantList CopiaRecordCorrente(const FormContext &form);
void IncollaRecord(const FormContext &form, const QVariantList &values);

// Tells the user of a field whose text is no number or date, and takes him back to it. False when there is
// none. onlyIfLeft: a field that has the focus is not told of.
bool SegnalaCampoNonValido(const FormContext &form, bool onlyIfLeft);

// The number of a voice, added to its list when it is new.
qlonglong lAggiungiVoce(const QString &list, int owner, const QString &text);

// Saves the pending edit, then shows the list editor for a lookup field; the voice chosen there goes into the
// field.
void ApriTabella(const FormContext &form, int field);

void VaiAlCampo(const FormContext &form, int field, Qt::FocusReason reason); // shows its page first
void RiscriviCampo(const FormContext &form, int field); // what is typed next replaces its text
void CampoSuccessivo(const FormContext &form);          // from the focused one

// Opens the list of the focused field, if it has one.
void ApriTendinaCombo(const FormContext &form);

// Lets the form see its fields' keys first: Enter goes on to the next one and opens its list. A field cannot
// be left with a text that is no number or date. The form must outlive its window.
void CollegaCampi(FormContext &form);

// The columns that the archive lays out for a collection's list.
void ConfiguraGriglia(int collection, forms::Grid *grid);
// Writes the grid's column widths back.
void SalvaLarghezze(int collection, const forms::Grid *grid);

// The next item number; call it in the transaction that uses it.
qlonglong lNewCont();

} // namespace catalogue
