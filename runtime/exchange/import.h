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
    bool tookNames = false;         // a person has left it at that with the last list
    bool tookSolutionNames = false; // the same with another solution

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
bool hasImportOrder(Document &document, const Bytes &script = {});
// All fields by name until one is stored.
ImportOrder importOrder(Document &document, const Bytes &script = {});
// In an Action. `columns`: of the list that it was made for.
Failure writeImportOrder(Document &document, const ImportOrder &order,
                         const std::vector<Column> &columns = {});

// ---- Pairing

enum class Arrangement { MatchingNames = 1, LastOrder, Creation, Names, Types, Custom };
// The first one that an import offers, and the one of an import that asks nothing. The last order goes by the
// places of the columns: it gives way where these hold other fields than then. That of a script means the
// places, whatever the columns are called.
Arrangement usualArrangement(Document &document, const ImportSettings &settings,
                             const std::vector<Column> &columns, bool fromSolution, const Bytes &script = {});
// Whether the last order would give fields the values of other columns than then: one that they took is
// elsewhere now, or none has its name. Not known of lists without names.
bool hasOtherColumns(Document &document, const std::vector<Column> &columns, bool fromSolution,
                     const Bytes &script = {});
// What can be imported into a field at all: contents of containers only from another solution.
bool isImportable(Document &document, const Bytes &field, bool fromSolution);
ImportOrder arranged(Document &document, const std::vector<Column> &columns, Arrangement arrangement,
                     bool fromSolution, const Bytes &script = {});

std::vector<Target> targetsOf(Document &document, const ImportOrder &order,
                              const std::vector<Column> &columns, bool fromSolution);

} // namespace exchange
