// Find, filter and sort the list of the current collection. All of them offer the fields of the field table
// and work on the main window's list.
#pragma once

namespace catalogue {

// The find window, frmTrova. It stays open while the user works in the main window.
void MostraTrova();
// The current collection changed: an open find window offers its fields.
void AggiornaTrova();

// The filter dialog, frmFiltro: up to five conditions, which become the collection's filter clause.
void MostraFiltro();
void EliminaFiltro();
// Another archive is open: conditions name voices of the former one. All filters go, and what the dialog
// kept.
void DimenticaFiltri();

// The sort dialog, frmOrdina: up to three columns of the list, which become its order clause.
void MostraOrdina();

} // namespace catalogue
