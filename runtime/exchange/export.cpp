#include "runtime/exchange/export.h"

#include "platform/resources/resources.h"
#include "runtime/documents/replacingfile.h"
#include "runtime/exchange/filetypes.h"
#include "runtime/exchange/writers.h"
#include "runtime/layouts/layouts.h"
#include "runtime/records/walkvalues.h"

#include <algorithm>

namespace exchange {
namespace {

constexpr int WritingTitle = 1400, MeasuringTitle = 1410;
constexpr int16_t NoContainers = 3900;
constexpr std::string_view Worksheet = "WKS ";

struct Source { // of a column
    CatalogKey field, groupBy;
    DataType type = TextType;
    int repetitions = 1;
    bool summary = false;
    int sortedAt = 0;   // its place among the fields sorted by
    int groupAt = 0;    // that of the field whose groups it is worked out for
    size_t related = 0; // from 1: which relationship
    const FieldFormat *format = nullptr;
};

class Run {
public:
    Run(Document &document, const ExportRequest &request) : m_document(document), m_request(request) {}

    Failure prepare() {
        if (m_request.order.fields.empty()) return Fail::NothingToExport;
        for (const CatalogKey &field : m_request.order.groupsBy) {
            const int level = groupLevel(m_document, field);
            // Without such groups each of its summaries would be that of all records.
            if (level == 0) return fieldFailure(Fail::WrongSortOrder, m_document, field);
            m_groupLevel = std::max(m_groupLevel, level);
        }
        for (const ExportField &field : m_request.order.fields)
            if (Failure failure = addColumn(field)) return failure;
        return {};
    }

    Failure write(const std::string &path, std::vector<Failure> &remarks) {
        const WriterOptions options{path, m_request.settings.characterSet, m_document.title(),
                                    m_request.settings.formatted, m_looks};
        const std::unique_ptr<RowWriter> writer = newWriter(m_request.settings.type, options);
        if (!writer) return Fail::NoTranslator;
        if (writer->measures()) {
            const auto measure = [&](const Row &row) { return writer->measure(row), Failure(); };
            if (Failure failure = eachRow(MeasuringTitle, measure)) return failure;
        }
        Failure failure = writer->begin(m_columns, Walk(m_document).count());
        int64_t rows = 0;
        const auto use = [&](const Row &row) { return ++rows, writer->write(row); };
        if (!failure) failure = eachRow(WritingTitle, use);
        if (failure.code == Fail::TooManyRows) remarks.push_back(std::exchange(failure, {}));
        if (!failure && rows == 0) failure = Fail::NothingFound;
        if (!failure) failure = writer->finish();
        std::ranges::copy(writer->remarks(), std::back_inserter(remarks));
        return failure;
    }

private:
    Failure addColumn(const ExportField &wanted) {
        const Answer<FieldRef> field = resolveField(m_document, wanted.field); // opens its file
        const Text name = fieldName(m_document, wanted.field);
        if (!field) return field.failed() ? field.failure() : Failure{Fail::NoField, wanted.field, name};
        const FieldDefinition &definition = field->definition;
        const bool toSolution = m_request.settings.type == SolutionType;
        if (definition.dataType == ContainerType && !toSolution) return {NoContainers, wanted.field, name};

        Source source{wanted.field, wanted.groupBy, DataType(definition.dataType)};
        source.repetitions = definition.options & Repeating ? definition.repetitions : 1;
        source.summary = definition.storageKind == FieldDefinition::Summary;
        if (m_groupLevel > 0) {
            source.sortedAt = groupLevel(m_document, wanted.field);
            source.groupAt = groupLevel(m_document, wanted.groupBy);
        } else if (field->isRelated()) {
            source.related = relatedNumber(wanted.field.relationship);
        }
        const auto format = m_request.formats.find(MakeCatalogKey(wanted.field));
        if (format != m_request.formats.end()) source.format = &format->second;

        Column column{name, source.type, source.repetitions};
        if (toSolution && m_groupLevel > 0 && source.groupAt > 0)
            column.name += resources::GetIndString(600, 15) + fieldName(m_document, wanted.groupBy);
        m_sources.push_back(source);
        m_columns.push_back(column);
        m_looks.push_back({lookOf(source), definition.storageKind == FieldDefinition::Global});
        return {};
    }

    size_t relatedNumber(const Bytes &relationship) {
        auto known = std::ranges::find(m_relationships, relationship);
        if (known == m_relationships.end()) known = m_relationships.insert(known, relationship);
        return size_t(known - m_relationships.begin()) + 1;
    }

    // Only sheets have formats of their own; fields that are not on the layout look as new ones would.
    std::optional<FieldFormat> lookOf(const Source &source) {
        if (!m_request.settings.formatted || m_request.settings.type != Worksheet) return {};
        if (source.format) return *source.format;
        const DefaultTextFormat usual = layouts::defaultFormats(m_document);
        FieldFormat format;
        format.number = usual.number;
        format.date = usual.date;
        format.time = usual.time;
        return format;
    }

    template <class Use> Failure eachRow(int title, const Use &use) {
        Walk walk(m_document);
        std::vector<CatalogKey> fields;
        for (const Source &source : m_sources)
            fields.push_back(source.field);
        WalkValues values(m_document, std::move(fields), m_request.settings.type == SolutionType);
        const auto progress = questions().progress(title, walk.count(), true);
        const ReadingMany reading;
        Row row(m_sources.size());
        while (walk.next()) {
            if (!progress->step(walk.position())) return Fail::Stopped;
            if (Failure failure =
                    m_groupLevel > 0 ? groupRow(walk, row, use) : recordRows(walk, values, row, use))
                return failure;
        }
        return {};
    }

    // The first record of a group stands for it. What the row above says already is left out.
    template <class Use> Failure groupRow(const Walk &walk, Row &row, const Use &use) {
        const int group = walk.group();
        if (group == 0 || group > m_groupLevel) return {};
        const int level = walk.position() == 1 ? 0 : group;
        for (size_t i = 0; i < row.size(); ++i) {
            const Source &source = m_sources[i];
            row[i].clear();
            if (source.summary ? source.groupAt < level : source.sortedAt > 0 && source.sortedAt < level)
                continue;
            const Failure failure = source.summary && source.groupAt > 0
                                        ? add(row[i], source, walk.summary(source.field, source.groupBy))
                                        : read(row[i], source, walk.cursor());
            if (failure) return failure;
        }
        return use(row);
    }

    // One for the record, and further ones until all related records of all relationships have been there.
    template <class Use> Failure recordRows(const Walk &walk, WalkValues &values, Row &row, const Use &use) {
        const RecordCursor &record = walk.cursor();
        std::vector<Answer<RecordCursor>> related;
        int rows = 1;
        for (const Bytes &relationship : m_relationships) {
            related.push_back(RecordCursor::related(record, relationship));
            if (related.back()) rows = std::max(rows, related.back()->count());
        }
        for (int number = 1; number <= rows; ++number) {
            if (number > 1)
                for (Answer<RecordCursor> &cursor : related)
                    if (cursor && !cursor->step(1)) cursor = {};
            for (size_t i = 0; i < row.size(); ++i) {
                row[i].clear();
                size_t through = m_sources[i].related;
                // A file has its global values also for who has no record there.
                if (through > 0 && !related[through - 1] && m_looks[i].global) through = 0;
                if (through == 0 ? number > 1 : !related[through - 1]) continue;
                const bool isOne = through == 0 && m_sources[i].repetitions == 1;
                if (Failure failure =
                        isOne ? add(row[i], m_sources[i], values.get(walk, i))
                              : read(row[i], m_sources[i], through == 0 ? record : *related[through - 1]))
                    return failure;
                trim(row[i]);
            }
            if (Failure failure = use(row)) return failure;
        }
        return {};
    }

    Failure read(std::vector<Cell> &cells, const Source &source, const RecordCursor &cursor) {
        CatalogKey field = source.field;
        for (field.repetition = 1; field.repetition <= source.repetitions; ++field.repetition)
            if (Failure failure = add(cells, source, getValue(cursor, field))) return failure;
        trim(cells);
        return {};
    }

    static void trim(std::vector<Cell> &cells) {
        while (!cells.empty() && cells.back().isEmpty())
            cells.pop_back();
    }

    Failure add(std::vector<Cell> &cells, const Source &source, Answer<FieldValue> value) {
        if (value.failed() && value.failure().code != Fail::FieldHidden) return value.failure();
        Cell &cell = cells.emplace_back();
        if (!value) return {};
        cell.value = std::move(*value);
        if (!m_request.settings.formatted) return {};
        cell.shown = source.format ? layouts::show(cell.value, *source.format, &m_document, 1).text.text
                                   : cell.value.text.text;
        return {};
    }

    Document &m_document;
    const ExportRequest &m_request;
    int m_groupLevel = 0; // 0: a row for each record
    std::vector<Source> m_sources;
    std::vector<Column> m_columns;
    std::vector<ColumnLook> m_looks;
    std::vector<Bytes> m_relationships;
};

} // namespace

int groupLevel(Document &document, const CatalogKey &field) {
    if (field.field.empty() || sortState(document) == SortState::Unsorted) return 0;
    int level = 0;
    for (const SortField &sorted : sortOrder(document)) {
        if (!sorted.isSummary) ++level;
        if (sorted.field == field) return sorted.isSummary ? 0 : level;
    }
    return 0;
}

Failure exportRecords(Document &document, const ExportRequest &request, std::vector<Failure> &remarks) {
    if (RecordCursor(document, shownList(document)).count() == 0) return Fail::NothingFound;
    Run run(document, request);
    if (Failure failure = run.prepare()) return failure;
    ReplacingFile file(request.path);
    if (Failure failure = file.begin()) return failure;
    if (const Failure failure = run.write(file.path(), remarks)) return file.named(failure);
    return file.commit();
}

} // namespace exchange
