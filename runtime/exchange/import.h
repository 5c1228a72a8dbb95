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

// One for each column of the source, in its order.
struct ImportRow {
    Bytes field; // empty: none
    bool imports = false;

    bool operator==(const ImportRow &) const = default;
};
using ImportOrder = std::vector<ImportRow>;
bool hasImportOrder(Document &document, const Bytes &script); // of its own
// Whether the last list that a person took had these columns, by their names and their number.
bool isLastList(Document &document, const std::vector<Column> &columns);
// Where each column went when it last came. A script's own order goes by their places.
ImportOrder lastOrder(Document &document, const std::vector<Column> &columns, const Bytes &script = {});
Failure writeImportOrder(Document &document, const ImportOrder &order, const std::vector<Column> &columns,
                         bool isTaken = true); // in an Action

// ---- Pairing

bool haveNames(const std::vector<Column> &columns); // one at least
// What a source's columns are called: where they have no names, by the values of its first row.
Answer<std::vector<Column>> headingsOf(RowReader &rows);
bool mayBeNames(const std::vector<Column> &headings);
// Whether one at least is called as a field, or as a column that has come before.
bool areNames(Document &document, const std::vector<Column> &headings);

enum class Arrangement { MatchingNames = 1, LastOrder, Creation, Names, Types, Custom };
// What can be imported into a field at all: contents of containers only from another solution.
bool isImportable(Document &document, const Bytes &field, bool fromSolution);
// In the last order columns that are new go to the fields of their names. Fields without a column follow
// behind the last one.
ImportOrder arranged(Document &document, const std::vector<Column> &columns, Arrangement arrangement,
                     bool fromSolution, const Bytes &script = {});

std::vector<Target> targetsOf(Document &document, const ImportOrder &order,
                              const std::vector<Column> &columns, bool fromSolution);

} // namespace exchange
