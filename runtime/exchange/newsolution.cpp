#include "runtime/exchange/newsolution.h"

#include "platform/resources/resources.h"
#include "runtime/documents/replacingfile.h"
#include "runtime/exchange/filetypes.h"
#include "runtime/exchange/outfile.h"
#include "runtime/exchange/writers.h"

#include <algorithm>
#include <filesystem>
#include <set>

namespace exchange {
namespace {

constexpr int ExchangeTexts = 602, FieldText = 1;

// What formulas would take for signs of their own becomes "_".
Text nameFor(const Column &column, size_t number) {
    const Text signs = Text("+-*/^&=<>(,)\\") + NotEqualSign + LessOrEqualSign + GreaterOrEqualSign;
    Text name = column.name;
    std::ranges::replace_if(
        name, [&](char c) { return signs.find(c) != signs.npos || uint8_t(c) < ' '; }, '_');
    return name.find_first_not_of(' ') == name.npos
               ? resources::GetIndString(ExchangeTexts, FieldText) + ' ' + std::to_string(number)
               : name;
}

// Texts tell only row by row how many columns and repetitions there are.
Answer<std::vector<Column>> fieldsFor(RowReader &rows, bool namesFirst) {
    constexpr size_t MostRepetitions = 1000;
    std::vector<Column> fields = rows.columns();
    Answer<Row> row = rows.next();
    if (namesFirst && row) {
        fields.resize(std::max(fields.size(), row->size()));
        for (size_t i = 0; i < row->size(); ++i)
            fields[i].name = firstOf((*row)[i]).value.text.text;
        row = rows.next();
    }
    for (; row; row = rows.next()) {
        if (row->size() > fields.size()) fields.resize(row->size());
        for (size_t i = 0; i < row->size(); ++i)
            fields[i].repetitions =
                std::max(fields[i].repetitions, int(std::min((*row)[i].size(), MostRepetitions)));
    }
    if (row.failed()) return row.failure();
    const std::vector<Text> names = fieldNames(fields);
    for (size_t i = 0; i < fields.size(); ++i)
        fields[i].name = names[i];
    return fields;
}

Text titleOf(const std::string &path) {
    return toText(QString::fromStdString(std::filesystem::path(path).stem()));
}

Failure fill(Document &document, RowReader &rows, const FillOptions &options, Filled &filled) {
    std::vector<Target> targets;
    for (const Bytes &field : fieldsInOrder(document))
        targets.push_back({{{}, field}});
    return addRecords(document, rows, targets, options, filled);
}

} // namespace

std::vector<Text> fieldNames(const std::vector<Column> &columns) {
    std::vector<Text> names;
    std::set<Text> taken;
    for (const Column &column : columns)
        names.push_back(freeName(nameFor(column, names.size() + 1), [&](const Text &name) {
            return taken.insert(NormalizeNameKey(name)).second;
        }));
    return names;
}

Failure makeSolution(RowReader &rows, const std::string &path, const FillOptions &options, Filled &filled) {
    const Answer<std::vector<Column>> fields = fieldsFor(rows, options.namesFirst);
    if (!fields) return fields.failure();
    if (Failure failure = rows.rewind()) return failure;
    ReplacingFile file(path);
    if (Failure failure = file.begin()) return failure;
    const std::unique_ptr<RowWriter> empty =
        newWriter(SolutionType, {.path = file.path(), .title = titleOf(path)});
    if (Failure failure = empty->begin(*fields, 0)) return failure;
    if (Failure failure = empty->finish()) return failure;

    const Answer<Document *> document = openDocument(file.path());
    if (!document) return document.failure();
    const Failure failure = fill(**document, rows, options, filled);
    const Failure closed = closeDocument(**document, bool(failure));
    if (failure || closed) return failure ? failure : closed;
    return file.commit();
}

} // namespace exchange
