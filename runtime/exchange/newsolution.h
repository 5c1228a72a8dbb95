// A new solution of whatever can be imported: a field for each column, a layout, and the records.
#pragma once

#include "runtime/exchange/readers.h"

namespace exchange {

// Fields have the columns' names, or those in the first row if the options say that they are there; else
// numbers. What stood at `path` is replaced once the new file is whole.
Failure makeSolution(RowReader &rows, const std::string &path, const FillOptions &options, Filled &filled);

// What the fields for these columns are called there. All differ.
std::vector<Text> fieldNames(const std::vector<Column> &columns);

} // namespace exchange
