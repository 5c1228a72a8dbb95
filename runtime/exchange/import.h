// What a solution remembers of its last import, and which columns of a source its fields take.
#pragma once

#include "runtime/exchange/characters.h"
#include "runtime/exchange/filetypes.h"
#include "runtime/exchange/rows.h"

namespace exchange {

// ---- What a file remembers. The places are those of its lists; a script may keep copies of its own. These
// come before the file's where `script` says below which place they lie.

struct ImportSettings {
    bool replaces = false; // the records found, in place of adding new ones
    Text type = Text(AnyType);
    bool splits = false;    // repetitions of another solution's fields become records
    bool automatic = false; // with lookups and values that the program enters
    CharacterSet characterSet = Utf8Set;
    bool byNames =
        false; // of a script's step: fields take the columns of their names, whatever was paired before

    bool operator==(const ImportSettings &) const = default;
};
ImportSettings importSettings(Document &document, const Bytes &script = {});
Failure writeImportSettings(Document &document, const ImportSettings &settings); // in an Action

// One for each column of the source, in its order. Fields that are made later follow behind them.
struct ImportRow {
    Bytes field; // empty: none
    bool imports = false;

    bool operator==(const ImportRow &) const = default;
};
using ImportOrder = std::vector<ImportRow>;
bool hasImportOrder(Document &document);
bool hasImportOrder(Document &document, const Bytes &script); // of its own
bool tellsColumns(Document &document); // whether the last order knows which ones its list had
// All fields by name until one is stored.
ImportOrder importOrder(Document &document, const Bytes &script = {});
// In an Action. `columns`: as they are called, of the list that it was made for.
Failure writeImportOrder(Document &document, const ImportOrder &order,
                         const std::vector<Column> &columns = {});

// ---- Pairing

// What a source's columns are called: where they have no names, by the values of its first row.
Answer<std::vector<Column>> headingsOf(RowReader &rows);
bool mayBeNames(const std::vector<Column> &headings);
bool nameFields(Document &document, const std::vector<Column> &headings); // one at least
// Whether values of a first row name the columns: fields, or all those that the last order takes. After an
// import that replaced records by a list with names, others may be names too.
bool areNames(Document &document, const std::vector<Column> &headings);

enum class Arrangement { MatchingNames = 1, LastOrder, Creation, Names, Types, Custom };
// The first one that an import offers, and the one of an import that asks nothing. An order that a script has
// holds, whatever the columns are called; the last one where those that it takes are called as they were
// then. `named`: whether the headings are names.
// The last order takes columns, too, that are new in such a list, or whose fields were made since.
Arrangement usualArrangement(Document &document, const ImportSettings &settings,
                             const std::vector<Column> &headings, bool named, const Bytes &script = {});
// What can be imported into a field at all: contents of containers only from another solution.
bool isImportable(Document &document, const Bytes &field, bool fromSolution);
// `overwrites`: the last order, for records that nobody sees before they are replaced, takes only those
// columns that somebody has taken.
ImportOrder arranged(Document &document, const std::vector<Column> &columns, Arrangement arrangement,
                     bool fromSolution, const Bytes &script = {}, bool overwrites = false);

std::vector<Target> targetsOf(Document &document, const ImportOrder &order,
                              const std::vector<Column> &columns, bool fromSolution);

} // namespace exchange
