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
    std::vector<exchange::Column> headings; // the columns; where they have no names, called by the first row
    bool isNamed = false;                   // by names of their own, or by what are names there
    bool followsScript = false;             // which may name other characters than the type has

    Failure open();        // also anew; no rows when it fails
    bool hasNames() const; // of their own
    const std::vector<exchange::Column> &columns() const { return isNamed ? headings : rows->columns(); }
    bool isSolution() const { return type == exchange::SolutionType; }
};

bool chooseFile(ImportSource &source); // false: cancelled
void recognize(ImportSource &source,
               exchange::CharacterSet usual); // its type, unless that is chosen, and characters
// What an import tells at its end: one of the texts, with a number; then what was left out or cut.
Text importText(int item, int count = 0);
Text lossesOf(Document &document, const exchange::Filled &filled);
// What a person may set right: a solution's columns without a field here, and values that other records have
// too where none may.
Text warningsOf(Document &document, const ImportSource &source, const exchange::ImportOrder &order,
                const std::vector<Bytes> &records);
inline constexpr int ImportTexts = 601;
void tellLosses(const Text &count, const Text &losses); // if there are any

// Lets the person pair columns with fields, beginning with an arrangement; afterwards it is the one that was
// taken. The last order is that of the script, if it keeps one. False: cancelled.
bool askImportOrder(Document &document, ImportSource &source, const Bytes &script,
                    exchange::Arrangement &arrangement, exchange::ImportSettings &settings,
                    exchange::ImportOrder &order);

} // namespace transfer
