// Another solution: the records that it shows.
#include "runtime/documents/missing.h"
#include "runtime/exchange/infile.h"

namespace exchange {
namespace {

class SolutionReader : public RowReader {
public:
    // With the files that its calculations have read, unless others need them by now.
    ~SolutionReader() override {
        const std::set<int> needed = withNeeded(m_openBefore);
        for (const int id : withNeeded({m_document}))
            if (Document *file = documentById(id); file && !needed.contains(id)) closeDocument(*file, true);
    }

    Failure open(const ReaderOptions &options) {
        for (const Document *document : openDocuments())
            m_openBefore.insert(document->id());
        const Answer<Document *> opened = openDocument(options.path, {.origin = options.target});
        if (!opened) return opened.failure();
        Document &document = **opened;
        m_document = document.id();
        if (&document == options.target) return {Fail::FileInUse, {}, document.title()};
        if (!document.may(PrivilegeExport)) return {Fail::NoAccess, {}, document.title()};
        for (const Bytes &field : fieldsInOrder(document))
            addColumn(document, field);
        if (m_fields.empty()) return {Fail::NoFieldsToImport, {}, document.title()};
        m_wanted.assign(m_fields.size(), true);
        m_records = recordsOf(document, shownList(document));
        return {};
    }

    const std::vector<Column> &columns() const override { return m_columns; }
    int64_t count() const override { return int64_t(m_records.size()); }
    double done() const override { return m_records.empty() ? 1 : double(m_next) / double(m_records.size()); }
    void use(const std::vector<bool> &columns) override {
        m_wanted = columns;
        m_wanted.resize(m_fields.size());
    }
    Failure rewind() override {
        m_next = 0;
        return {};
    }

    Answer<Row> next() override {
        Document *document = documentById(m_document);
        if (!document) return Fail::NoFile;
        if (m_next == m_records.size()) return {};
        RecordCursor cursor(*document, AllRecords);
        cursor.place(m_records[m_next++]);
        Row row(m_fields.size());
        for (size_t column = 0; column < row.size(); ++column) {
            if (!m_wanted[column] || !m_columns[column].readable) continue;
            for (int repetition = 1; repetition <= m_columns[column].repetitions; ++repetition) {
                const Answer<FieldValue> value = getValue(cursor, {{}, m_fields[column], repetition});
                if (value.failed() && value.failure().code != Fail::FieldHidden)
                    return value.failure(); // else it would come in as empty
                row[column].push_back(value ? Cell{*value, value->text.text} : Cell());
            }
        }
        return row;
    }

private:
    void addColumn(Document &document, const Bytes &field) {
        FieldDefinition definition;
        if (!GetFieldDefinition(document, field, definition)) return;
        Column column;
        column.isField = true;
        column.readable = definition.state != NoAccess;
        if (column.readable) {
            column.name = fieldName(document, {{}, field});
            column.type = DataType(definition.dataType);
            column.summary = definition.storageKind == FieldDefinition::Summary;
            if (definition.options & Repeating) column.repetitions = definition.repetitions;
        }
        m_columns.push_back(column);
        m_fields.push_back(field);
    }

    int m_document = 0;
    std::set<int> m_openBefore;
    std::vector<Column> m_columns;
    std::vector<Bytes> m_fields, m_records;
    std::vector<bool> m_wanted;
    size_t m_next = 0;
};

} // namespace

Answer<std::unique_ptr<RowReader>> openSolution(const ReaderOptions &options) {
    auto reader = std::make_unique<SolutionReader>();
    if (Failure failure = reader->open(options)) return failure;
    return std::unique_ptr<RowReader>(std::move(reader));
}

} // namespace exchange
