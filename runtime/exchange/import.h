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
bool hasImportOrder(Document &document, const Bytes &script); // of its own
// Whether these columns are called as those that the last order was made for.
bool isLastList(Document &document, const std::vector<Column> &columns);
// All fields by name until one is stored.
ImportOrder importOrder(Document &document, const Bytes &script = {});
// In an Action. `columns`: as they are called, of the list that it was made for.
Failure writeImportOrder(Document &document, const ImportOrder &order,
                         const std::vector<Column> &columns = {});

// ---- Pairing

// What a source's columns are called: where they have no names, by the values of its first row.
Answer<std::vector<Column>> headingsOf(RowReader &rows);
bool mayBeNames(const std::vector<Column> &headings);
// Whether one at least is called as a field, or as a column of the last list.
bool areNames(Document &document, const std::vector<Column> &headings);

enum class Arrangement { MatchingNames = 1, LastOrder, Creation, Names, Types, Custom };
// What can be imported into a field at all: contents of containers only from another solution.
bool isImportable(Document &document, const Bytes &field, bool fromSolution);
// In the last order each column goes where the one of its name went, or without names the one in its place;
// what is new goes to the field of its name.
ImportOrder arranged(Document &document, const std::vector<Column> &columns, Arrangement arrangement,
                     bool fromSolution, const Bytes &script = {});

std::vector<Target> targetsOf(Document &document, const ImportOrder &order,
                              const std::vector<Column> &columns, bool fromSolution);

} // namespace exchange
