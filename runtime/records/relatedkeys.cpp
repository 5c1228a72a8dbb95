#include "runtime/records/column.h"
#include "runtime/records/indexes.h"
#include "runtime/records/sortkeys.h"

#include <algorithm>

namespace records {
namespace {

// The sort keys of related records by what they are matched with: of each value the first record's.
class Matches {
public:
    Matches(Document &document, const Relationship &through, DataType type, const SortKeys &keys)
        : m_document(document), m_through(through), m_type(type), m_keys(keys) {}

    Failure read(const Bytes &field) {
        const std::vector<Bytes> records = recordsByKey(m_document);
        m_keyAt.assign(records.size(), m_keys.ofText({}));
        Failure failure =
            readColumns(m_document, {field}, records, [&](size_t place, size_t, std::string_view text) {
                m_keyAt[place] = m_keys.ofText(text, m_document);
            });
        const auto add = [&](size_t place, size_t, std::string_view text) {
            eachLineEntry({m_type, {Text(text), {}, {}}, 0, &m_document}, m_type, [&](const Bytes &entry) {
                const auto [known, isNew] = m_first.try_emplace(entry, place);
                known->second = std::min(known->second, place);
            });
        };
        if (!failure) failure = readColumns(m_document, {m_through.relatedField}, records, add);
        return failure;
    }

    // The key for a master with this value.
    const Bytes &of(std::string_view text, DataType type, Document &home) {
        const auto [known, isNew] = m_known.try_emplace(Text(text));
        if (!isNew) return known->second;
        size_t best = m_keyAt.size();
        const FieldValue value{type, {Text(text), {}, {}}, 0, &home};
        eachLineEntry(inFile(value, m_document), m_type, [&](const Bytes &entry) {
            const auto at = m_first.find(entry);
            if (at != m_first.end()) best = std::min(best, at->second);
        });
        return known->second = best < m_keyAt.size() ? m_keyAt[best] : m_keys.ofText({});
    }

private:
    Document &m_document;
    const Relationship &m_through;
    DataType m_type;
    const SortKeys &m_keys;
    std::vector<Bytes> m_keyAt;                // by the place of the related record
    std::unordered_map<Bytes, size_t> m_first; // the place for each entry; several may have the same
    std::unordered_map<Text, Bytes> m_known;
};

} // namespace

Answer<bool> SortKeys::ofRelated(const std::vector<Bytes> &records, std::vector<Bytes> &keys,
                                 Progress *progress) {
    if (!m_isSortable) {
        std::ranges::fill(keys, ofText({}));
        return true;
    }
    const Definitions &definitions = stateOf(m_document).definitions();
    const auto through = definitions.relationships.find(m_field.field.relationship);
    if (through == definitions.relationships.end() || through->second.options & Relationship::Sorted)
        return false;
    const Answer<Document *> other = reach(m_document, through->first);
    if (!other) return other.failed() ? Answer<bool>(other.failure()) : false;
    const Definitions &there = stateOf(**other).definitions();
    const FieldInfo *master = definitions.field(through->second.masterField),
                    *match = there.field(through->second.relatedField),
                    *field = there.field(m_field.field.field);
    if (!master || !match || !field || !Column::suits(*master) || !Column::suits(*match) ||
        !Column::suits(*field) || !mayRead(m_document, *master) || !mayRead(**other, *match) ||
        !mayRead(**other, *field))
        return false;
    Matches matches(**other, through->second, DataType(match->definition.dataType), *this);
    if (Failure failure = matches.read(m_field.field.field)) return failure;
    std::ranges::fill(keys, ofText({}));
    const Failure failure =
        readColumns(m_document, {through->second.masterField}, records,
                    [&](size_t place, size_t, std::string_view text) {
                        keys[place] = matches.of(text, DataType(master->definition.dataType), m_document);
                    },
                    {progress});
    return failure ? Answer<bool>(failure) : true;
}

} // namespace records
