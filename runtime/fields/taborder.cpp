// From field to field, in the layout's order and through the rows of portals.
#include "runtime/fields/edit.h"

#include "runtime/layouts/taborder.h"

#include <algorithm>

namespace fields {

int portalRowCount(FieldHost &host, int portal) {
    if (host.findMode()) return 1;
    const Layout &layout = host.layout();
    const LayoutObject &object = layout.objects[size_t(portal)];
    const Answer<RecordCursor> related = RecordCursor::inPortal(host.cursor(), object.relationship);
    const int records = related ? related->count() : 0, shown = portalRows(layout, portal).count;
    if (records >= shown && !(object.portalFlags & Scrolls)) return shown;
    Document &document = *host.cursor().document();
    bool takesNew = host.access() == FullAccess && takesNewRows(document, object.relationship);
    if (!takesNew && isScriptRunning()) { // whoever runs it: else it would write into the last record
        const Answer<Relationship> through = relationship(document, object.relationship);
        takesNew = through && through->options & Relationship::CreatesRelated;
    }
    return records + (takesNew ? 1 : 0);
}

namespace {

class Walk {
public:
    Walk(FieldHost &host, const FieldPlace &from, bool forward)
        : m_host(host), m_layout(host.layout()), m_order(m_layout.derived.tabOrder), m_forward(forward),
          m_source(recordSource(host.cursor())), m_body(m_layout.isList() ? listMetrics(m_layout).body : -1) {
        std::vector<TabPlace> whole = wholeTabOrder(m_layout);
        if (whole.size() > m_order.size() && (host.findMode() || !canEnterAny())) m_order = std::move(whole);
        const TabPlace place{from.object, from.repetition};
        if (from.object >= 0 && std::ranges::find(m_order, place) == m_order.end()) takeIn(place);
    }

    int count() const { return int(m_order.size()); }
    int indexOf(const FieldPlace &place) const {
        const auto found = std::ranges::find(m_order, TabPlace{place.object, place.repetition});
        return found == m_order.end() ? (m_forward ? -1 : count()) : int(found - m_order.begin());
    }
    int step(int index) const { return (index + (m_forward ? 1 : -1) + count()) % count(); }
    int portalAt(int index) const { return m_layout.objects[size_t(m_order[size_t(index)].object)].portal; }
    bool canEnter(int index) {
        if (index == m_leftOut) return false;
        const LayoutObject &object = m_layout.objects[size_t(m_order[size_t(index)].object)];
        // Its file may not be open yet.
        if (!object.relationship.empty())
            resolveField(*m_host.cursor().document(), {object.relationship, object.field});
        return isEnterable(*m_source, object, m_host.findMode()) && hasRecord(object) &&
               (m_body < 0 || partAt(m_layout, object.rect.top) == m_body);
    }
    FieldPlace placeAt(int index, int row) const {
        return {m_order[size_t(index)].object, row, m_order[size_t(index)].repetition};
    }

    // From the last field of a portal's row to the first one of the next row. Absent: the order goes on.
    std::optional<FieldPlace> nextRow(int from, int portal, int row) {
        if (from < 0 || from >= count()) return {};
        const int near = m_forward ? 0 : count() - 1, far = count() - 1 - near;
        bool outside = false; // other fields than the portal's
        for (int i = far; i != from; i += m_forward ? -1 : 1) {
            if (!canEnter(i)) continue;
            if (portalAt(i) == portal) return {};
            outside = true;
        }
        int first = near;
        for (; first != from && (portalAt(first) != portal || !canEnter(first)); first += m_forward ? 1 : -1)
            outside = outside || canEnter(first);
        if (first == m_leftOut) return {};
        const int rows = portalRowCount(m_host, portal);
        row += m_forward ? 1 : -1;
        if (!outside) row = row < 1 ? rows : row > rows ? 1 : row;
        if (row < 1 || row > rows) return {};
        return placeAt(first, row);
    }

private:
    bool canEnterAny() {
        for (int i = 0; i < count(); ++i)
            if (canEnter(i)) return true;
        return false;
    }

    // The order leaves this one out, but the person is there: it goes on with what stands behind it, in a
    // portal with the rest of its row.
    void takeIn(const TabPlace &place) {
        const auto portalOf = [&](const TabPlace &tab) {
            return m_layout.objects[size_t(tab.object)].portal;
        };
        const auto where = [&](const TabPlace &tab) {
            const Rect16 box = repetitionRect(m_layout, tab.object, tab.repetition, true);
            return std::tuple(box.top, box.left, tab.object, tab.repetition);
        };
        const int portal = portalOf(place);
        const bool inRow = portal >= 0 && std::ranges::count(m_order, portal, portalOf) > 0;
        int next = -1, end = 0;
        for (int i = 0; i < count(); ++i) {
            const TabPlace &tab = m_order[size_t(i)];
            if (inRow && portalOf(tab) != portal) continue;
            end = i + 1;
            if (where(tab) > where(place) && (next < 0 || where(tab) < where(m_order[size_t(next)])))
                next = i;
        }
        m_leftOut = next < 0 ? end : next;
        m_order.insert(m_order.begin() + m_leftOut, place);
    }

    // Where no related record belongs to this one, its fields are passed over; the rows of portals are
    // counted.
    bool hasRecord(const LayoutObject &object) {
        const bool isAny = !m_host.cursor().record().empty(); // else only global fields are entered
        const bool isRow =
            object.portal >= 0 && m_layout.objects[size_t(object.portal)].relationship == object.relationship;
        if (isAny && (object.relationship.empty() || m_host.findMode() || isRow)) return true;
        const Answer<FieldRef> field =
            resolveField(*m_host.cursor().document(), {object.relationship, object.field});
        if (field && field->definition.storageKind == FieldDefinition::Global) return true;
        return isAny && (RecordCursor::related(m_host.cursor(), object.relationship) ||
                         takesNewRows(*m_host.cursor().document(), object.relationship));
    }

    FieldHost &m_host;
    const Layout &m_layout;
    std::vector<TabPlace> m_order;
    int m_leftOut = -1; // among them, of the field that the person is in
    bool m_forward;
    std::unique_ptr<Source> m_source;
    int m_body;
};

} // namespace

bool ActiveEdit::enterNext(FieldHost &host, bool forward) {
    Edit &e = edit();
    closeList();
    // What is stored may give the portal one more row.
    if (e.host == &host && !storeTyped()) return false;
    const FieldPlace from = e.host == &host && e.kind != Edit::Row ? e.place : FieldPlace();
    const int portal = from.object < 0 ? -1 : e.object().portal;
    Walk walk(host, from, forward);
    if (walk.count() == 0) return false;

    const auto isThere = [&](const FieldPlace &place) {
        if (!enter(host, place)) return false;
        // Nobody goes into find mode to choose from its first field's list.
        const bool isGoing = from.object >= 0 || !host.findMode();
        if (place != from && isGoing && !dialogs::isStepRunning()) openSoon();
        return true;
    };
    const auto stays = [&] { return from.object >= 0 && e.host == &host && e.place == from; };
    int at = walk.indexOf(from);
    if (portal >= 0 && !host.findMode()) {
        if (const auto place = walk.nextRow(at, portal, from.row)) return isThere(*place);
    }
    for (int tried = 0; tried < walk.count(); ++tried) {
        at = walk.step(at);
        if (!walk.canEnter(at)) continue;
        const int into = walk.portalAt(at),
                  rows = into >= 0 && into != portal ? portalRowCount(host, into) : from.row;
        if (into >= 0 && rows < 1) continue;
        const int row = into < 0 ? 1 : into == portal || !forward ? rows : 1;
        if (isThere(walk.placeAt(at, row))) return true;
        if (stays()) return false; // its record may not be left
    }
    return false;
}

} // namespace fields
