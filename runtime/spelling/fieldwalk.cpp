#include "runtime/spelling/fieldwalk.h"

#include <algorithm>

namespace spelling {
namespace {

constexpr int CheckProgress = 25008;

// Values of a list are chosen, not written.
bool isWritten(const LayoutObject &object) {
    return object.displayStyle != CheckBoxes && object.displayStyle != RadioButtons &&
           object.displayStyle != PopupMenu;
}

bool isCorrected(const FieldDefinition &field) {
    return !field.isCalculation() && !(field.options & NotModifiable) && field.state == FullAccess;
}

} // namespace

FieldWalk::FieldWalk(DocumentWindow &window, bool allRecords)
    : m_window(window), m_record(window.cursor()), m_allRecords(allRecords) {
    const Layout &layout = window.layout();
    for (int i = 0; i < int(layout.objects.size()); ++i) {
        const LayoutObject &object = layout.objects[size_t(i)];
        if (object.kind != LayoutObject::Field || !isWritten(object)) continue;
        if (layout.isList() && partAt(layout, object.rect.top) != listMetrics(layout).body) continue;
        const CatalogKey key{object.relationship, object.field, 1};
        const Answer<FieldRef> field = resolveField(window.document(), key);
        if (!field || field->definition.state == 0 ||
            field->definition.storageKind == FieldDefinition::Summary)
            continue;
        if (field->definition.dataType != TextType && field->definition.dataType != NumberType) continue;
        const bool inPortal = object.portal >= 0 && !object.relationship.empty() &&
                              layout.objects[size_t(object.portal)].relationship == object.relationship;
        m_targets.push_back({i, key, inPortal, shownRepetitions(object),
                             !ActiveEdit::mayEnter(window, i) || !isCorrected(field->definition)});
    }
    // Last those whose words can only be ignored, which then holds for all fields.
    std::ranges::stable_sort(m_targets, {}, &Target::isOnlyRead);
    if (allRecords) m_record.goTo(1);
}

Answer<RecordCursor> FieldWalk::home(const Target &target) const {
    return target.inPortal ? RecordCursor::inPortal(m_record, target.field.relationship, m_place.row)
                           : Answer<RecordCursor>(m_record);
}

// The next repetition, row or field of this record.
bool FieldWalk::nextPlace() {
    if (m_target >= m_targets.size()) return false;
    const Target &target = m_targets[m_target];
    if (m_place.repetition < target.repetitions) {
        ++m_place.repetition;
        return true;
    }
    m_place.repetition = 1;
    if (target.inPortal) {
        ++m_place.row;
        if (home(target)) return true;
    }
    m_place.row = 1;
    return ++m_target < m_targets.size();
}

bool FieldWalk::nextRecord() {
    if (!m_allRecords || m_targets.empty()) return false;
    if (!m_progress) m_progress = questions().progress(CheckProgress, m_record.count(), true);
    if (!m_progress->step(m_record.number()) || !m_record.step(1)) return false;
    m_target = 0;
    m_place = {-1, 1, 1};
    return true;
}

bool FieldWalk::next() {
    // Calculations have the corrected word too, then.
    if (ActiveEdit::host() == &m_window && !ActiveEdit::leave(Leave::Stay)) return false;
    while (nextPlace() || nextRecord()) {
        const Target &target = m_targets[m_target];
        m_place.object = target.object;
        CatalogKey field = target.field;
        field.repetition = m_place.repetition;
        const Answer<RecordCursor> record = home(target);
        if (!record) continue;
        if (target.inPortal) field.relationship.clear();
        const Answer<FieldValue> value = getValue(*record, field);
        if (!value || value->isEmpty()) continue;
        m_home = *record;
        m_text = value->text.text;
        return true;
    }
    return false;
}

bool FieldWalk::show() {
    const bool isThere =
        m_window.cursor().record() == m_record.record() || m_window.goToRecord(m_record.record());
    return isThere && ActiveEdit::enterFor(m_window, m_place, m_home);
}

void FieldWalk::insert(const Text &word) {
    ActiveEdit::insert({TextType, {word, {}, {}}, 0, &m_window.document()});
}

} // namespace spelling
