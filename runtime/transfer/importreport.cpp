// What an import tells at its end.
#include "runtime/records/finding.h"
#include "runtime/transfer/importing.h"

#include <algorithm>
#include <unordered_set>

namespace transfer {

namespace {

Text samplesOf(Document &document, const exchange::Filled &filled) {
    constexpr size_t Shown = 5, Longest = 40;
    Text text;
    for (size_t i = 0; i < std::min(Shown, filled.samples.size()); ++i) {
        const auto &[field, value] = filled.samples[i];
        text += "\r    " + fieldName(document, field) + ": " + PStrTruncateEllipsis(value, Longest);
    }
    return text;
}

void addColumns(Text &text, int item, const std::vector<Text> &columns) {
    constexpr size_t Longest = 250; // the message is to fit on the screen
    Text names;
    for (const Text &column : columns)
        names += (names.empty() ? "" : ", ") + column;
    if (!names.empty())
        text += "\r\r" + GetIndString(ImportTexts, item, {PStrTruncateEllipsis(names, Longest)});
}

// Copies of a solution have the same fields, until one is renamed in one of them. Most of another solution's
// have nothing to do with those here.
std::vector<Text> columnsWithoutField(const ImportSource &source, const exchange::ImportOrder &order) {
    std::vector<Text> names;
    const std::vector<exchange::Column> &columns = source.rows->columns();
    for (size_t i = 0; source.isSolution() && i < std::min(order.size(), columns.size()); ++i)
        if (order[i].field.empty() && !columns[i].summary && !columns[i].name.empty())
            names.push_back(columns[i].name);
    if (names.size() * 2 > columns.size()) names.clear();
    return names;
}

// They also give their new records the same numbers: what is related to one would show with both.
exchange::Filled sharedValues(Document &document, const exchange::ImportOrder &order,
                              const std::vector<Bytes> &records) {
    exchange::Filled shared;
    RecordCursor cursor(document, AllRecords);
    for (const auto &[field, imports] : order) {
        FieldDefinition definition;
        if (!imports || !GetFieldDefinition(document, field, definition) ||
            !(definition.validation & ValidUnique))
            continue;
        const Answer<std::vector<Bytes>> found = findRecords(document, {{{{{{}, field}, "!"}}}});
        if (!found) continue;
        const std::unordered_set<Bytes> alike(found->begin(), found->end());
        for (const Bytes &record : records) {
            if (!alike.contains(record)) continue;
            cursor.place(record);
            const Text value = getValue(cursor, {{}, field}).valueOr({}).text.text;
            if (value.find('\r') != value.npos) continue; // alike in one of its lines
            ++shared.refusedValues;
            if (shared.samples.size() < 5) shared.samples.emplace_back(CatalogKey{{}, field}, value);
        }
    }
    return shared;
}

} // namespace

void tellLosses(const Text &count, const Text &losses) {
    constexpr int Report = 1523;
    if (!losses.empty()) questions().choose(Report, {count + losses});
}

Text importText(int item, int count) {
    return GetIndString(ImportTexts, item, {std::to_string(count)});
}

Text lossesOf(Document &document, const exchange::Filled &filled) {
    Text text;
    const auto add = [&](bool tells, int item, int count = 0) {
        if (tells) text += "\r\r" + importText(item, count);
    };
    add(filled.stopped, 47);
    add(filled.refusedValues > 0, 42, filled.refusedValues);
    text += samplesOf(document, filled);
    add(filled.cutValues > 0, 43, filled.cutValues);
    addColumns(text, 48, filled.unreadColumns);
    return text;
}

Text warningsOf(Document &document, const ImportSource &source, const exchange::ImportOrder &order,
                const std::vector<Bytes> &records) {
    Text text;
    addColumns(text, 49, columnsWithoutField(source, order));
    const exchange::Filled shared = sharedValues(document, order, records);
    if (shared.refusedValues > 0) text += "\r\r" + importText(50, shared.refusedValues);
    return text + samplesOf(document, shared);
}

} // namespace transfer
