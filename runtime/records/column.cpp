#include "runtime/records/column.h"

namespace records {

Column::Column(Document &document, const Bytes &field, bool asStored)
    : m_document(document), m_slot(document.read()), m_field(field), m_asStored(asStored) {}

std::string_view Column::at(const Bytes &record) {
    static const Bytes data = at::Records;
    m_key.assign(data).append(record);
    if (const Edit *edit = m_asStored ? nullptr : stateOf(m_document).edit(m_key)) {
        if (const auto changed = edit->values.find(m_field); changed != edit->values.end())
            return changed->second.text.text;
    }
    m_key.append(m_field);
    Found found = DBGetAt(m_slot, m_key, m_datum);
    if (found && m_datum.large) found = DBBigGet(m_slot, m_key, m_datum.bytes);
    if (found.failed()) m_failure = engineFailure(m_document.title());
    if (!found && !m_failure) {
        m_key.resize(m_key.size() - m_field.size());
        m_failure = lacksRecord(m_document, m_slot, m_key);
    }
    return found ? std::string_view(m_datum.bytes) : std::string_view();
}

namespace {

// Those in edit, by key: what the file has of them does not count.
std::vector<Bytes> editedRecords(Document &document) {
    std::vector<Bytes> records;
    const Bytes data = at::Records;
    for (const auto &[place, edit] : stateOf(document).edits)
        if (place.starts_with(data)) records.push_back(place.substr(data.size()));
    sortByKey(records);
    return records;
}

// What is asked for of single records, in a column each.
class Texts {
public:
    Texts(Document &document, const std::vector<Bytes> &fields, bool asStored) {
        for (const Bytes &field : fields)
            m_columns.emplace_back(document, field, asStored);
    }
    Failure read(const Bytes &record, size_t place, size_t field, const UseText &use) {
        if (const std::string_view text = m_columns[field].at(record); !text.empty()) use(place, field, text);
        return m_columns[field].failure();
    }
    Failure read(const Bytes &record, size_t place, const UseText &use) {
        Failure failure;
        for (size_t field = 0; field < m_columns.size() && !failure; ++field)
            failure = read(record, place, field, use);
        return failure;
    }

private:
    std::vector<Column> m_columns;
};

} // namespace

Failure readColumns(Document &document, const std::vector<Bytes> &fields, SomeRecords wanted,
                    const UseText &use, const Reading &reading) {
    const std::span<const Bytes> records = wanted.value_or(std::span<const Bytes>());
    constexpr size_t FewOfThem = 4;
    Progress *progress = reading.progress;
    Texts texts(document, fields, reading.asStored);
    Failure failure;
    if (wanted && records.empty()) return {};
    if (wanted && !reading.neighbours && records.size() * FewOfThem < size_t(document.recordCount())) {
        for (size_t place = 0; place < records.size() && !failure; ++place) {
            if (progress && !progress->step(int64_t(place) + 1)) return Fail::Stopped;
            failure = texts.read(records[place], place, use);
        }
        return failure;
    }
    const KeyOrder before;
    const std::vector<Bytes> edited = reading.asStored ? std::vector<Bytes>() : editedRecords(document);
    struct Large {
        Bytes record;
        size_t place, field;
    };
    std::vector<Large> large; // read afterwards
    size_t place = 0, told = 0;
    bool stopped = false;
    FileSlot slot = document.read(), data;
    if (!DBFindPtr(slot, at::Records, data)) return {};
    if (!reading.neighbours && document.recordCount() > manyRecords) settleOnDisk(data);
    const auto take = [&](std::string_view record, size_t field, std::optional<std::string_view> text) {
        while (place < records.size() && before(records[place], record))
            ++place;
        if (wanted && place == records.size()) return false;
        if (wanted && records[place] != record) return true;
        if (progress && place >= told && !progress->step(int64_t(told = place + 1))) return !(stopped = true);
        if (!edited.empty() && std::ranges::binary_search(edited, Bytes(record), before)) return true;
        if (!text)
            large.push_back({Bytes(record), place, field});
        else if (!text->empty())
            use(place, field, *text);
        return true;
    };
    const Found read =
        DBColumns(data, fields, take, wanted ? std::string_view(records.front()) : std::string_view());
    if (stopped) return Fail::Stopped;
    if (read.failed()) return engineFailure(document.title());
    for (const auto &[record, place, field] : large)
        if (!failure) failure = texts.read(record, place, field, use);
    for (const Bytes &record : edited) {
        const auto at = std::ranges::lower_bound(records, record, before);
        if (!failure && (!wanted || (at != records.end() && *at == record)))
            failure = texts.read(record, size_t(at - records.begin()), use);
    }
    return failure;
}

} // namespace records
