// A new solution: a field for each column, a record for each row.
#include "runtime/exchange/outfile.h"
#include "runtime/layouts/layouts.h"

#include <algorithm>

namespace exchange {
namespace {

constexpr size_t AtOnce = 1000; // records

class SolutionWriter : public RowWriter {
public:
    explicit SolutionWriter(const WriterOptions &options) : m_options(options) {}
    ~SolutionWriter() override {
        if (Document *document = documentById(m_document)) closeDocument(*document, true);
    }

    Failure begin(const std::vector<Column> &columns, int64_t) override {
        const Answer<Document *> made = createDocument(m_options.path);
        if (!made) return made.failure();
        Document &document = **made;
        m_document = document.id();
        Action action;
        for (size_t i = 0; i < columns.size(); ++i)
            if (Failure failure =
                    addColumn(document, columns[i], i < m_options.looks.size() && m_options.looks[i].global))
                return failure;
        if (Failure failure = rebuildDependencies(document)) return failure;
        layouts::Layout layout = layouts::defaultLayout(document, {}, true, m_options.title);
        if (Failure failure = layouts::saveLayout(document, layout)) return failure;
        action.note({Change::Items, m_document, {}, {}});
        if (Failure failure = action.commit()) return failure;
        m_cursor = RecordCursor(document, AllRecords);
        return {};
    }

    // In batches: whatever changes anywhere, summaries of the records that are read have to be worked out
    // anew.
    Failure write(const Row &row) override {
        m_waiting.push_back(row);
        return m_waiting.size() < AtOnce ? Failure() : store();
    }

    Failure finish() override {
        if (Failure failure = store()) return failure;
        m_cursor = RecordCursor();
        Document *document = documentById(m_document);
        return document ? closeDocument(*document) : Failure(Fail::NoFile);
    }

private:
    Failure store() {
        for (size_t at = 0; at < m_waiting.size();) {
            Action action;
            for (; at < m_waiting.size() && !action.isFull(); ++at)
                if (Failure failure = store(m_waiting[at])) return failure;
            const bool wasFull = action.isFull();
            if (Failure failure = action.commit()) return failure;
            // What a full disk does not take waits in memory: no more of it.
            const Document &document = *m_cursor.document();
            if (wasFull && engine::flush(document.read().cursor)) return engineFailure(document.title());
        }
        m_waiting.clear();
        return {};
    }

    Failure store(const Row &row) {
        if (Failure failure = addRecord(m_cursor)) return failure;
        for (size_t i = 0; i < row.size(); ++i) {
            CatalogKey field{{}, m_fields[i].key};
            for (const Cell &cell : row[i]) {
                if (field.repetition > m_fields[i].repetitions) break;
                if (!cell.value.isEmpty())
                    if (Failure failure = setValue(m_cursor, field, cell.value, {false, {}})) return failure;
                ++field.repetition;
            }
        }
        return endEdit(m_cursor, {false, {}});
    }

    Failure addColumn(Document &document, const Column &column, bool global) {
        FieldEntry entry;
        entry.name = freeName(column.name, [&](const Text &name) {
            const int wrong = checkFieldName(document, name);
            return wrong == 0 || wrong == Fail::NameMisread;
        });
        entry.definition.storageKind = global ? FieldDefinition::Global : FieldDefinition::Data;
        entry.definition.dataType = column.type;
        if (column.repetitions > 1) {
            entry.definition.options = Repeating;
            entry.definition.repetitions = uint16_t(column.repetitions);
        }
        const Answer<Bytes> field = addField(document, entry);
        if (field) m_fields.push_back({*field, column.repetitions});
        return field.failure();
    }

    struct Target {
        Bytes key;
        int repetitions;
    };
    WriterOptions m_options;
    std::vector<Target> m_fields;
    int m_document = 0;
    RecordCursor m_cursor;
    std::vector<Row> m_waiting;
};

} // namespace

Text freeName(Text name, const std::function<bool(const Text &)> &isFree) {
    constexpr size_t End = LongestFieldName / 2, Start = LongestFieldName - End - 1;
    if (const size_t colons = name.find("::"); colons != name.npos) name.erase(colons, 1);
    if (name.size() > LongestFieldName) name.replace(Start, name.size() - End - Start, 1, Ellipsis);
    Text tried = name;
    for (int number = 1; number <= 1000 && !isFree(tried); ++number) {
        const Text digits = std::to_string(number);
        tried = name.substr(0, name.size() - std::min(name.size(), digits.size())) + digits;
    }
    return tried;
}

std::unique_ptr<RowWriter> solutionWriter(const WriterOptions &options) {
    return std::make_unique<SolutionWriter>(options);
}

} // namespace exchange
