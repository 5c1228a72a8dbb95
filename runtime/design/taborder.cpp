#include "runtime/design/taborder.h"

#include <algorithm>

namespace design {

TabNumbers::TabNumbers(const Layout &layout) {
    for (const TabPlace &place : layout.derived.tabOrder) { // the numbered ones first
        const LaidObject &object = layout.objects[size_t(place.object)];
        const std::vector<uint16_t> &numbers = object.data.tabOrder;
        const bool numbered =
            size_t(place.repetition) <= numbers.size() && int16_t(numbers[size_t(place.repetition) - 1]) > 0;
        m_places.push_back({object.id, place.repetition, numbered ? ++m_last : 0});
    }
    // Those that the tab key leaves out can be numbered too.
    for (int i = 0; i < int(layout.objects.size()); ++i) {
        const LaidObject &object = layout.objects[size_t(i)];
        if (object.kind != LayoutObject::Field || object.storageKind == FieldDefinition::Summary) continue;
        for (int r = 1; r <= shownRepetitions(object); ++r)
            if (std::ranges::none_of(m_places, [&](const Place &place) {
                    return place.id == object.id && place.repetition == r;
                }))
                m_places.push_back({object.id, r, 0});
    }
    std::ranges::stable_sort(m_places, {}, [&](const Place &place) {
        const int index = indexOf(layout, place.id);
        const Rect16 box = repetitionRect(layout, index, place.repetition, true);
        return std::tuple(box.top, box.left, index);
    });
}

bool TabNumbers::isWhole() const {
    return std::ranges::all_of(m_places, [](const Place &place) { return place.number > 0; });
}

bool TabNumbers::hasOthers(int place) const {
    const Place &at = m_places[size_t(place)];
    return std::ranges::any_of(m_places, [&](const Place &other) {
        return other.id == at.id && other.repetition != at.repetition && other.number > 0;
    });
}

bool TabNumbers::give(int place) {
    Place &at = m_places[size_t(place)];
    if (at.number == 0)
        at.number = ++m_last;
    else if (at.number == m_last)
        at.number = 0, --m_last;
    else
        return false;
    m_current = place;
    return true;
}

bool TabNumbers::click(int place) {
    Place &at = m_places[size_t(place)];
    const bool repeats = std::ranges::count(m_places, at.id, &Place::id) > 1, others = hasOthers(place);
    const bool fresh = at.repetition == 1 && at.number == 0 && !others;
    if (m_chosen < 0) {
        if (!repeats || !fresh) return give(place);
        m_chosen = m_current = place;
        m_block.clear();
        return true;
    }
    if (fresh) {
        m_block.push_back(at.id);
        return give(place);
    }
    if (place == m_chosen && at.number > 0) {
        goThroughRepetitions();
        m_chosen = -1;
        return true;
    }
    if (at.number > 0 || (at.repetition > 1 && others)) return false;
    m_chosen = -1;
    return give(place);
}

void TabNumbers::goThroughRepetitions() {
    int most = 1;
    for (const Place &place : m_places)
        most = std::max(most, place.repetition);
    for (int repetition = 2; repetition <= most; ++repetition)
        for (const int id : m_block)
            for (Place &place : m_places)
                if (place.id == id && place.repetition == repetition && place.number == 0)
                    place.number = ++m_last;
}

void TabNumbers::closeUp() {
    std::vector<Place *> numbered;
    for (Place &place : m_places)
        if (place.number > 0) numbered.push_back(&place);
    std::ranges::sort(numbered, {}, &Place::number);
    m_last = 0;
    for (Place *place : numbered)
        place->number = ++m_last;
}

bool TabNumbers::setNumber(int number) {
    if (m_current < 0 || number < 0 || number > int(m_places.size())) return false;
    Place &at = m_places[size_t(m_current)];
    const auto holder = std::ranges::find(m_places, number, &Place::number);
    if (number > 0 && holder != m_places.end())
        std::swap(holder->number, at.number);
    else
        at.number = number;
    m_last = std::ranges::max(m_places, {}, &Place::number).number;
    return true;
}

void TabNumbers::numberAll() {
    clear();
    numberRest();
}

void TabNumbers::numberRest() {
    closeUp();
    for (Place &place : m_places)
        if (place.number == 0) place.number = ++m_last;
    m_chosen = -1;
}

void TabNumbers::clear() {
    for (Place &place : m_places)
        place.number = 0;
    m_last = 0;
    m_chosen = m_current = -1;
}

void TabNumbers::store(Layout &layout) {
    closeUp();
    for (LaidObject &object : layout.objects)
        if (object.kind == LayoutObject::Field && object.storageKind != FieldDefinition::Summary)
            object.data.tabOrder.assign(size_t(shownRepetitions(object)), 0);
    for (const Place &place : m_places)
        if (const int index = indexOf(layout, place.id); index >= 0) {
            std::vector<uint16_t> &numbers = layout.objects[size_t(index)].data.tabOrder;
            if (size_t(place.repetition) <= numbers.size())
                numbers[size_t(place.repetition) - 1] = uint16_t(place.number);
        }
}

} // namespace design
