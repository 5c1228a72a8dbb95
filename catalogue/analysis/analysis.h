// Reports and analyses of the collections. Each call saves the pending edit, shows its window and returns
// when the user has closed it.
#pragma once

namespace catalogue {

// frmReport: the reports of the current collection, over the list as it is filtered and sorted.
void MostraStampe();

// frmGruppi: how many items of the current collection each voice of a field has, and what they are worth;
// from there the chart, frmGrafico.
void MostraRaggruppamenti();

// frmInfoAcc: the items of several collections by owner, state, place of purchase or position.
void MostraElenchiMultipli();

} // namespace catalogue
