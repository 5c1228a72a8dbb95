#include "runtime/records/walkvalues.h"

#include "runtime/records/column.h"
#include "runtime/records/summaries.h"

#include <algorithm>

namespace records {

constexpr uint32_t ByItself = UINT32_MAX; // too large to be kept

WalkValues::WalkValues(Document &document, std::vector<CatalogKey> fields, bool styled)
    : m_document(document) {
    for (CatalogKey &key : fields) {
        const FieldInfo *info =
            key.relationship.empty() ? stateOf(document).definitions().field(key.field) : nullptr;
        Field field{std::move(key)};
        if (info && mayRead(document, *info) && field.key.repetition == 1) {
            field.type = DataType(info->definition.dataType);
            if (info->is(FieldDefinition::Summary) && isSameForAll(info->summary)) {
                field.way = Way::Same;
            } else if (Column::suits(*info) && field.type != ContainerType &&
                       !(styled && field.type == TextType)) {
                field.way = Way::Column;
                // Who reads them answers each only once.
                const auto known = std::ranges::find(m_columns, field.key.field);
                field.column = size_t(known - m_columns.begin());
                if (known == m_columns.end()) m_columns.push_back(field.key.field);
            }
        }
        m_fields.push_back(std::move(field));
    }
}

Answer<FieldValue> WalkValues::get(const Walk &walk, size_t at) {
    Field &field = m_fields[at];
    if (field.way == Way::Same) {
        if (!field.same) field.same = getValue(walk.cursor(), field.key);
        return *field.same;
    }
    if (field.way == Way::Column) {
        if (walk.position() < m_first || walk.position() >= m_last) read(walk);
        const Place place = m_places[size_t(walk.position() - m_first) * m_columns.size() + field.column];
        if (place.size != ByItself)
            return FieldValue{field.type, {m_texts.substr(place.from, place.size), {}, {}}, 0, &m_document};
    }
    return getValue(walk.cursor(), field.key);
}

// So many that it pays to go through the file once for them, in whatever order they come.
void WalkValues::read(const Walk &walk) {
    constexpr size_t MostKept = 64 << 20;
    const int most = std::max(manyRecords, m_document.recordCount() / 4 + 1);
    m_first = walk.position();
    m_last = std::min(m_first + most, walk.count() + 1);
    std::vector<std::pair<Bytes, size_t>> places;
    for (int position = m_first; position < m_last; ++position)
        places.emplace_back(walk.recordAt(position), size_t(position - m_first));
    std::ranges::sort(places, KeyOrder(), [](const auto &each) -> const Bytes & { return each.first; });
    std::vector<Bytes> records;
    for (auto &[record, place] : places)
        records.push_back(std::move(record));

    m_texts.clear();
    m_places.assign(records.size() * m_columns.size(), {});
    const auto keep = [&](size_t at, size_t column, std::string_view text) {
        Place &place = m_places[places[at].second * m_columns.size() + column];
        place = {uint32_t(m_texts.size()), uint32_t(text.size())};
        if (m_texts.size() + text.size() > MostKept)
            place.size = ByItself;
        else
            m_texts.append(text);
    };
    const bool failed = bool(readColumns(m_document, m_columns, records, keep));
    const size_t width = m_columns.size();
    FileSlot slot = m_document.read();
    for (size_t each = 0; each < records.size(); ++each) {
        const std::span<Place> row = std::span(m_places).subspan(places[each].second * width, width);
        const auto isLost = [&] {
            return std::ranges::all_of(row, [](const Place &place) { return place.size == 0; }) &&
                   lacksRecord(m_document, slot, at::Records + records[each]);
        };
        // What cannot be read tells why when it is asked for by itself.
        if (failed || isLost()) std::ranges::fill(row, Place{0, ByItself});
    }
}

} // namespace records
