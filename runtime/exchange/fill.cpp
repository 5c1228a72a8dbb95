#include "runtime/exchange/infile.h"
#include "runtime/records/matches.h"
#include "runtime/records/serials.h"

#include <QRegularExpression>
#include <algorithm>
#include <cmath>

namespace exchange {
namespace {

constexpr int AtOnce = 1000, First = 100; // records in one action
constexpr size_t Samples = 20;

// The file cannot go on, whatever the values are.
bool isFatal(const Failure &failure) {
    return failure.code == Fail::Stopped || failure.code == Fail::NoFile || failure.code / 100 == 8 ||
           failure.code >= 4000;
}

// ---- One value

std::optional<Text> typed(DataType type, Text text, const IntlFormats &formats);

// Of "2024-12-31 12:33:11 +0100" a date field takes the one, a time field the other, as the clock showed it
// there. A dash between them is no sign; "10:30-12:30" has no time zone.
std::optional<Text> partOfMoment(DataType type, const Text &text, const IntlFormats &formats) {
    static const QRegularExpression zone(" ?(\\+\\d\\d:?\\d\\d|-\\d{4})$");
    const size_t end = text.find_first_of(" T");
    if (type == NumberType || end == text.npos) return {};
    const size_t start = std::min(text.find_first_not_of(" -", end + 1), text.size());
    const Text clock = toText(toQString(text.substr(start)).remove(zone));
    const std::optional<Text> date = typed(DateType, text.substr(0, end), formats),
                              time = typed(TimeType, clock, formats);
    if (!date || date->empty() || !time || time->empty()) return {};
    return type == DateType ? date : time;
}

// As the file stores it; absent when it is none of that type. Dates and times that are written in another way
// than the file's own are rewritten.
std::optional<Text> typed(DataType type, Text text, const IntlFormats &formats) {
    const size_t start = text.find_first_not_of(' ');
    if (start == text.npos) return Text();
    text = text.substr(start, text.find_last_not_of(' ') + 1 - start);
    if (type == NumberType && Intl_NumStrToNRec(text, formats).status == NumberRec::None) return {};
    if (CheckTypedValueText(type, formats, text) != 0) return partOfMoment(type, text, formats);
    const char separator = type == DateType ? formats.dateSeparator : formats.timeSeparator;
    int32_t value = 0;
    if (type == NumberType || text.find_first_not_of(Text("0123456789") + separator) == text.npos)
        return text;
    return Intl_StrToInt(type, text, formats, value) ? Intl_IntToStr(type, value, formats) : text;
}

// Sheets tell days by number, and times as parts of a day.
std::optional<Text> fromDays(const FieldValue &number, DataType type, int32_t dayZero) {
    constexpr double LastDay = 2958465; // of the year 9999
    double days = 0;
    if (!TextToNumber(number.text.text, days, SystemFormats()) || days < 0 || days > LastDay) return {};
    return Intl_IntToStr(type, type == DateType ? dayOf(days, dayZero) : secondsOf(days), SystemFormats());
}

void join(Filled &all, const Filled &more) {
    all.added += more.added;
    all.changed += more.changed;
    all.refusedValues += more.refusedValues;
    all.cutValues += more.cutValues;
    all.refusedRecords += more.refusedRecords;
    all.moreRows |= more.moreRows;
    all.stopped |= more.stopped;
    all.records.insert(all.records.end(), more.records.begin(), more.records.end());
    const size_t room = Samples - all.samples.size();
    all.samples.insert(all.samples.end(), more.samples.begin(),
                       more.samples.begin() + int64_t(std::min(room, more.samples.size())));
}

class Filler {
public:
    Filler(Document &document, RowReader &rows, const std::vector<Target> &targets,
           const FillOptions &options, Filled &filled)
        : m_document(document), m_rows(rows), m_options(options), m_filled(filled),
          m_dayZero(rows.dayZero()) {
        std::vector<bool> used;
        for (const Target &target : targets) {
            const Answer<FieldRef> found =
                target.field.field.empty() ? Answer<FieldRef>() : resolveField(document, target.field);
            const FieldDefinition field = found ? found->definition : FieldDefinition();
            const Column source =
                used.size() < rows.columns().size() ? rows.columns()[used.size()] : Column();
            if (found && !source.readable && !source.isHidden()) filled.unreadColumns.push_back(source.name);
            used.push_back(found && source.readable);
            m_columns.push_back({target.field, DataType(field.dataType), 0});
            if (used.back()) m_columns.back().repetitions = field.options & Repeating ? field.repetitions : 1;
        }
        rows.use(used);
    }

    void replace(std::vector<Bytes> records) {
        m_replaces = true;
        m_records = std::move(records);
    }

    Failure run() {
        std::optional<NoAutomatic> off;
        if (!m_options.automatic) off.emplace();
        if (Failure failure = m_options.namesFirst ? toFirstRecord() : Failure()) return failure;
        if (Failure failure = m_replaces ? Failure() : findSerials()) return failure;
        for (bool more = true; more;) {
            Action action;
            m_batch = {};
            if (Failure failure = batch(action, more)) return failure;
            if (Failure failure = action.commit()) return failure;
            join(m_filled, m_batch);
            if (Failure failure = more ? makeWay() : Failure()) return failure;
            // What a full disk does not take waits in memory: no more of it.
            if (!DBFlushBuffers()) return Fail::DiskFull;
        }
        return passTaken();
    }

private:
    struct TakenColumn {
        CatalogKey field;
        DataType type;
        int repetitions; // 0: goes nowhere
        bool numbers = false;
    };

    // ---- Numbers that new records get, or bring

    struct Serial {
        Bytes field;
        BroughtSerials coming;
        bool isPassed = false; // the count: all that there are and that come
    };

    Failure findSerials() {
        for (const Bytes &field : uniqueSerials(m_document))
            m_serials.push_back({field, BroughtSerials(m_document, field)});
        if (!m_options.looksAhead) return {};
        for (TakenColumn &column : m_columns) {
            FieldDefinition field;
            column.numbers = column.repetitions > 0 && column.field == CatalogKey{{}, column.field.field} &&
                             std::ranges::count(m_serials, column.field.field, &Serial::field) > 0 &&
                             GetFieldDefinition(m_document, column.field.field, field) &&
                             field.state == FullAccess;
        }
        return std::ranges::count(m_columns, true, &TakenColumn::numbers) > 0 ? lookAhead() : Failure();
    }

    // A row that cannot be read is told when its turn comes.
    Failure lookAhead() {
        while (!m_options.progress || m_options.progress->step(0)) {
            const Answer<Row> row = m_rows.next();
            if (!row) break;
            const OwnNumbers numbers = numbersOf(*row);
            for (Serial &serial : m_serials)
                if (const auto own = numbers.find(serial.field); own != numbers.end())
                    serial.coming.add(own->second.text.text);
        }
        return toFirstRecord();
    }

    Failure toFirstRecord() {
        const Failure failure = m_rows.rewind();
        return failure || !m_options.namesFirst ? failure : m_rows.next().failure();
    }

    OwnNumbers numbersOf(const Row &row) {
        OwnNumbers numbers;
        for (size_t i = 0; i < std::min(row.size(), m_columns.size()); ++i) {
            if (!m_columns[i].numbers || row[i].empty()) continue;
            const std::optional<FieldValue> value = converted(row[i][0], m_columns[i].type);
            if (value && !value->isEmpty()) numbers[m_columns[i].field.field] = *value;
        }
        return numbers;
    }

    // Before the first record that needs one: who brings all leaves the count as it is.
    Failure passFor(const OwnNumbers &own) {
        for (Serial &serial : m_serials) {
            if (serial.isPassed || own.contains(serial.field)) continue;
            if (Failure failure = passNumbers(m_document, serial.field)) return failure;
            if (Failure failure = serial.coming.pass()) return failure;
            serial.isPassed = true;
        }
        return {};
    }

    // Whoever sees the next number, as in "Sostituisci", may use it.
    Failure passTaken() {
        Action action;
        for (const Serial &serial : m_serials)
            if (Failure failure = serial.isPassed ? Failure() : passTakenNumbers(m_document, serial.field))
                return failure;
        return action.commit();
    }

    // Once it can be told how many records there will be.
    ManyAtOnce expected() const {
        ManyAtOnce many{m_records.size(), size_t(m_document.recordCount()), m_check.options};
        if (m_replaces) {
            for (const TakenColumn &column : m_columns)
                if (column.repetitions > 0) many.fields.push_back(column.field.field);
        } else {
            const size_t done = size_t(m_filled.added);
            many.changed = m_rows.done() > 0 ? size_t(double(done) / m_rows.done()) : done;
            many.all += many.changed - done;
        }
        return many;
    }

    Failure makeWay() {
        const ManyAtOnce many = expected();
        if (m_hasWay || !outgrowsIndexes(many)) return {};
        m_hasWay = true;
        Action action;
        const Failure failure = dropIndexesFor(m_document, many);
        return failure ? failure : action.commit();
    }

    Failure batch(const Action &action, bool &more) {
        const int most = m_filled.added + m_filled.changed > 0 ? AtOnce : First;
        for (int done = 0; done < most && more && !action.isFull(); ++done) {
            const auto progress = int64_t(m_rows.done() * ProgressSteps);
            m_batch.stopped = m_options.progress && !m_options.progress->step(progress);
            if (m_batch.stopped) more = false;
            const Answer<Row> row = more ? m_rows.next() : Answer<Row>();
            if (row.failed()) return row.failure();
            m_batch.moreRows = row && m_replaces && m_next == m_records.size();
            more = row && !m_batch.moreRows;
            if (!more) break;
            if (m_replaces) ++m_next;
            if (Failure failure = store(*row)) return failure;
        }
        return {};
    }

    // What follows from the values may fail, as a lookup does without its file: then they come in without it.
    Failure store(const Row &row) {
        const OwnNumbers numbers = numbersOf(row);
        Failure failure = passFor(numbers);
        if (failure) return failure;
        failure = tryToStore(row, numbers);
        if (failure && m_options.strict) return failure;
        if (failure && !isFatal(failure) && failure.code != Fail::NoAccess) {
            const NoAutomatic off;
            failure = tryToStore(row, numbers);
        }
        if (isFatal(failure)) return failure;
        if (failure) {
            m_record = {};
            m_record.refusedRecords = 1;
        }
        join(m_batch, m_record);
        return {};
    }

    Failure tryToStore(const Row &row, const OwnNumbers &numbers) {
        m_record = {};
        Action action;
        RecordCursor cursor(m_document, AllRecords);
        if (m_replaces) cursor.place(m_records[m_next - 1]);
        if (Failure failure = m_replaces ? beginEdit(cursor) : addOneOfMany(cursor, numbers)) return failure;
        for (size_t i = 0; i < std::min(row.size(), m_columns.size()); ++i) {
            const size_t count =
                std::min(row[i].size(),
                         size_t(std::max(0, m_columns[i].repetitions + 1 - m_columns[i].field.repetition)));
            for (size_t repetition = 0; repetition < count; ++repetition) {
                if (Failure failure =
                        storeValue(cursor, m_columns[i], m_columns[i].field.repetition + int(repetition),
                                   row[i][repetition]))
                    return failure;
            }
        }
        if (Failure failure = endEdit(cursor, m_check)) return failure;
        if (Failure failure = action.commit()) return failure;
        ++(m_replaces ? m_record.changed : m_record.added);
        if (!m_replaces) m_record.records.push_back(cursor.record());
        return {};
    }

    Failure storeValue(RecordCursor &cursor, const TakenColumn &column, int repetition, const Cell &cell) {
        CatalogKey field = column.field;
        field.repetition = repetition;
        std::optional<FieldValue> value = converted(cell, column.type);
        if (value && value->isEmpty() && !m_replaces) return {}; // what new records begin with stays
        // A text that comes back as it was, out of a file without styles, keeps those that it has here.
        if (m_replaces && value && value->type == TextType && !cell.value.home)
            if (const Answer<FieldValue> present = getValue(cursor, field);
                present && present->text.text == value->text.text)
                value = *present;
        const Failure failure = value ? setValue(cursor, field, *value, m_check) : Failure(Fail::NoField);
        if (m_options.strict) return failure;
        if (failure.code != Fail::NoField && failure.code != Fail::FieldNotWritable &&
            failure.code != Fail::FieldHidden)
            return failure;
        ++m_record.refusedValues;
        if (m_record.samples.size() < Samples) m_record.samples.emplace_back(field, cell.shown);
        return {};
    }

    std::optional<FieldValue> converted(const Cell &cell, DataType type) {
        const bool container = cell.value.type == ContainerType;
        if (cell.isEmpty()) return FieldValue{type, {}, 0, &m_document};
        if (container != (type == ContainerType)) return {};
        if (cell.value.type == type) return type == TextType ? cut(cell.value) : cell.value;
        if (type == TextType) return cut(FieldValue{TextType, {shownHere(cell), {}, {}}, 0, &m_document});
        if (cell.value.type == NumberType && type != NumberType && m_dayZero) {
            const std::optional<Text> text = fromDays(cell.value, type, *m_dayZero);
            return text ? std::optional(FieldValue{type, {*text, {}, {}}}) : std::nullopt;
        }
        const Text shown = shownHere(cell);
        if (type == NumberType)
            if (std::optional<FieldValue> number = signedNumber(shown, m_document.formats())) return number;
        const std::optional<Text> text = typed(type, shown, m_document.formats());
        return text ? std::optional(FieldValue{type, {*text, {}, {}}, 0, &m_document}) : std::nullopt;
    }

    // Values of other solutions are shown in this one's formats.
    Text shownHere(const Cell &cell) const {
        const FieldValue &value = cell.value;
        if (!value.home || value.type == TextType) return cell.shown;
        return Intl_XlatString(value.type, value.home->formats(), m_document.formats(), value.text.text);
    }

    FieldValue cut(FieldValue value) {
        if (value.text.text.size() <= LongestValue) return value;
        ++m_record.cutValues;
        value.text = {value.text.text.substr(0, LongestValue), {}, {}};
        return value;
    }

    Document &m_document;
    RowReader &m_rows;
    const FillOptions &m_options;
    const Check m_check{m_options.strict, {}};
    Filled &m_filled, m_batch, m_record; // of all, of the action, of the record that is being stored
    std::optional<int32_t> m_dayZero;
    std::vector<TakenColumn> m_columns;
    std::vector<Serial> m_serials; // whose values are all to differ
    bool m_replaces = false, m_hasWay = false;
    std::vector<Bytes> m_records; // to replace
    size_t m_next = 0;
};

class SplitReader : public RowReader {
public:
    explicit SplitReader(RowReader &rows) : m_rows(rows) {}

    const std::vector<exchange::Column> &columns() const override { return m_rows.columns(); }
    std::optional<int32_t> dayZero() const override { return m_rows.dayZero(); }
    double done() const override { return m_rows.done(); }
    void use(const std::vector<bool> &columns) override { m_rows.use(columns); }
    Failure rewind() override {
        m_repetition = m_most = 0;
        return m_rows.rewind();
    }

    Answer<Row> next() override {
        for (;;) {
            if (m_repetition == m_most) {
                Answer<Row> row = m_rows.next();
                if (!row) return row;
                m_whole = std::move(*row);
                m_repetition = m_most = 0;
                for (const std::vector<Cell> &column : m_whole)
                    m_most = std::max(m_most, column.size());
                if (m_most == 0) continue;
            }
            if (std::optional<Row> row = part(m_repetition++)) return *row;
        }
    }

private:
    // Absent when only columns that do not repeat have a value there.
    std::optional<Row> part(size_t repetition) const {
        Row row(m_whole.size());
        bool counts = false;
        for (size_t i = 0; i < row.size(); ++i) {
            const bool repeats = i < columns().size() && columns()[i].repetitions > 1;
            const size_t from = repeats ? repetition : 0;
            if (from >= m_whole[i].size() || m_whole[i][from].isEmpty()) continue;
            row[i] = {m_whole[i][from]};
            counts |= repeats || repetition == 0;
        }
        return counts ? std::optional(row) : std::nullopt;
    }

    RowReader &m_rows;
    Row m_whole;
    size_t m_repetition = 0, m_most = 0;
};

} // namespace

Failure addRecords(Document &document, RowReader &rows, const std::vector<Target> &targets,
                   const FillOptions &options, Filled &filled) {
    return Filler(document, rows, targets, options, filled).run();
}

Failure replaceRecords(Document &document, const Bytes &list, RowReader &rows,
                       const std::vector<Target> &targets, const FillOptions &options, Filled &filled) {
    Filler filler(document, rows, targets, options, filled);
    filler.replace(recordsOf(document, list));
    return filler.run();
}

std::unique_ptr<RowReader> splitRepetitions(RowReader &rows) {
    return std::make_unique<SplitReader>(rows);
}

} // namespace exchange
