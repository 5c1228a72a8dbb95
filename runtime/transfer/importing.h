// The parts of an import. Private to this folder.
#pragma once

#include "runtime/exchange/import.h"
#include "runtime/exchange/readers.h"
#include "runtime/transfer/transfer.h"

namespace transfer {
using namespace dialogs;

struct ImportSource {
    std::string type;
    exchange::ReaderOptions options;
    std::unique_ptr<exchange::RowReader> rows;

    Failure open(); // anew, after a change of the characters
    bool isSolution() const { return type == exchange::SolutionType; }
};

// Lets the person pair columns with fields. False: cancelled.
bool askImportOrder(Document &document, ImportSource &source, exchange::ImportSettings &settings,
                    exchange::ImportOrder &order);

} // namespace transfer
