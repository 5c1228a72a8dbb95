// Rows of values on their way in and out of solution files, whatever the format at the other end.
//
// A file format is a RowReader, a RowWriter, or both; each stands in a file of its own and knows neither
// windows nor other formats. Whoever fills a solution (import, tbmake) or empties it (export, tbquery) moves
// rows.
#pragma once

#include "runtime/records/records.h"

namespace exchange {
using namespace records;

// One value, typed where its source is: a number, date or time stands in `value` as the type's own text in
// the formats of value.home, without its digits being rounded. `shown` is what a person saw there.
struct Cell {
    FieldValue value;
    Text shown;

    bool isEmpty() const { return value.isEmpty() && shown.empty(); }
};
using Row = std::vector<std::vector<Cell>>; // for each column its repetitions; an empty column has none

struct Column {
    Text name; // empty where the source has none
    DataType type = TextType;
    int repetitions = 1;
    int width = 0;        // characters, where the format has fixed widths
    bool readable = true; // else its values stay out
    // Of fields of another solution:
    bool isField = false, summary = false;
    bool isHidden() const { return !readable && name.empty(); } // by a password
};

class RowReader {
public:
    virtual ~RowReader() = default;
    virtual const std::vector<Column> &columns() const = 0; // rows may be shorter, and longer
    virtual int64_t count() const { return 0; }             // of all rows; 0 where that is not known
    virtual void use(const std::vector<bool> &) {}          // which columns matter; the others may stay empty
    virtual Answer<Row> next() = 0;                         // absent behind the last one
    virtual Failure rewind() = 0;
    virtual double done() const = 0; // how much of the source is read, from 0 to 1
    // Sheets write dates as numbers of days: the day that a bare 0 stands for. Absent: numbers are no dates.
    virtual std::optional<int32_t> dayZero() const { return {}; }
};

class RowWriter {
public:
    virtual ~RowWriter() = default;
    // `count` is how many rows will come, related ones not counted; 0 where that is not known.
    virtual Failure begin(const std::vector<Column> &columns, int64_t count) = 0;
    virtual Failure write(const Row &row) = 0;
    virtual Failure finish() = 0;
    // A format that has to know all values before it begins (their widths) is shown each row first.
    virtual bool measures() const { return false; }
    virtual void measure(const Row &) {}
    // What the user has to know in spite of success: values that were cut, columns that found no room.
    virtual std::vector<Failure> remarks() const { return {}; }
};

// ---- Rows into the records of a solution

struct Target {       // where a column goes, from this repetition on
    CatalogKey field; // empty: nowhere
};
constexpr int ProgressSteps = 1000;
struct FillOptions {
    bool automatic = true; // lookups and values that the program enters; calculations are always worked out
    Progress *progress = nullptr; // of ProgressSteps
    bool strict = false;     // the first value that its field refuses, or its rules, ends it as a failure
    bool looksAhead = false; // reads the rows twice where they bring numbers of `unique` serial fields: those
                             // without one get none that another brings, and the others use none up
    bool namesFirst = false; // the first row is no record
};
struct Filled {
    int added = 0, changed = 0;
    std::vector<Text> unreadColumns; // names of those that fields would take
    int refusedValues = 0;           // unreadable as the field's type; the rest of the record stays
    std::vector<std::pair<CatalogKey, Text>> samples; // the first few of them
    int cutValues = 0;                                // longer than any field takes
    int refusedRecords = 0;     // that may not be changed, or that the file did not take
    bool moreRows = false;      // than records to replace
    bool stopped = false;       // by the person; whole records are there
    std::vector<Bytes> records; // the new ones
};
// In batches, so an action must not be open. A failure leaves a whole number of records, told in `filled`.
Failure addRecords(Document &document, RowReader &rows, const std::vector<Target> &targets,
                   const FillOptions &options, Filled &filled);
// Into the records of a list, in its order, row by row.
Failure replaceRecords(Document &document, const Bytes &list, RowReader &rows,
                       const std::vector<Target> &targets, const FillOptions &options, Filled &filled);

// What a number field is to keep for "(30,00)", "20,00-" and "1,5E+03", which it would read as other numbers.
// Absent: the text can stay as it is written.
std::optional<FieldValue> signedNumber(const Text &text, const IntlFormats &formats);

// Each repetition becomes a row of its own, with the values of the columns that do not repeat.
std::unique_ptr<RowReader> splitRepetitions(RowReader &rows);

} // namespace exchange
