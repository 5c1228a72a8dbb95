// Builds a page of fields from a readable description, so that all record forms look alike.
//
// One text a row, cells separated by '|', a cell being "label:control:size":
//   "Titolo:txtTitolo:100"              text box of at most 100 characters
//   "Anno:txtAnno:#4"                   number of at most 4 digits; "#,12" groups them by
//                                       thousands, "#4_" shows four places while empty
//   "Note:txtNote:*3"                   several lines; takes three shares of the height that is left
//   "Dimens.:txtDim:#5|:cboTipoDim"     a cell without label follows the one before
//   "Durata:txtAudDurata:disc"          time of a disc or "track"; without size, of a film
//   "-"                                 a separator line;   ""  a gap
// Lookup, date, time and check-box fields need no size: their kind stands in the field table. Lookup fields
// get their list button, date fields their calendar button.
#pragma once

#include "catalogue/core/session.h"

namespace catalogue {

void CreaPagina(QWidget *page, const FormContext &form, const QStringList &rows);

// The Tab key visits the fields in the order of the field table, each button behind its field.
void OrdinaTabulazione(const FormContext &form);
QList<QWidget *> OrdineTabulazione(const FormContext &form);

} // namespace catalogue
