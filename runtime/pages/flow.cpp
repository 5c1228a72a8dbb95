#include "runtime/pages/flow.h"

namespace pages {

Groups groupsOf(Document &document, const Layout &layout) {
    Groups groups;
    if (sortState(document) == SortState::Unsorted) return groups;
    for (const SortField &field : sortOrder(document)) {
        if (field.isSummary) continue;
        int leading = -1, trailing = -1;
        for (size_t i = 0; i < layout.parts.size(); ++i) {
            const LayoutPart &part = layout.parts[i];
            if (part.breakField.empty()) continue;
            const CatalogKey by = SplitCatalogKey(part.breakField);
            if (by.relationship != field.field.relationship || by.field != field.field.field) continue;
            (part.kind == LeadingSummary ? leading : trailing) = int(i);
        }
        groups.leading.push_back(leading);
        groups.trailing.push_back(trailing);
        if (leading >= 0 || trailing >= 0) groups.deepest = int(groups.leading.size()) - 1;
    }
    return groups;
}

Flow::Flow(Document &document, const Layout &layout, const Walk *walk) : m_layout(layout) {
    if (!walk) return;
    m_walk = *walk;
    m_groups = groupsOf(document, layout);
}

void Flow::add(int part, const Piece &record, bool opensBody) {
    if (part >= 0 && m_layout.parts[size_t(part)].height > 0)
        m_pieces.push_back({part, record.position, record.number, opensBody});
}

// On to the next record: what ends with the one before it, what begins with it, and its body.
void Flow::fill() {
    const Piece before = m_current;
    const bool isFirst = before.number == 0;
    const bool more = m_walk ? m_walk->next() : isFirst;
    const int changed = more && m_walk ? m_walk->group() : more ? 0 : 1; // sort field, the outermost
    if (!isFirst && changed > 0)
        for (int field = m_groups.deepest; field >= changed; --field)
            add(m_groups.trailing[size_t(field)], before);
    if (!more) {
        m_ended = true;
        if (!isFirst) add(partOfKind(m_layout, TrailingGrandSummary), before);
        return;
    }
    m_current = {-1, m_walk ? m_walk->position() : 0, before.number + 1, false};
    if (isFirst) add(partOfKind(m_layout, LeadingGrandSummary), m_current);
    if (changed > 0)
        for (int field = changed; field <= m_groups.deepest; ++field)
            add(m_groups.leading[size_t(field)], m_current, field == m_groups.deepest);
    add(partOfKind(m_layout, Body), m_current);
}

const Piece *Flow::peek(size_t ahead) {
    while (m_pieces.size() <= ahead && !m_ended)
        fill();
    return ahead < m_pieces.size() ? &m_pieces[ahead] : nullptr;
}

} // namespace pages
