#include "runtime/design/formatitems.h"

#include "platform/toolbox/colours.h"

#include <algorithm>

namespace design {

template <class Value>
void FormatItems::add(int item, Fits fits, const Get<Value> &get, const Set<Value> &set,
                      const std::function<void(Value)> &show, const std::function<Value()> &read) {
    if (!fits) fits = m_fits;
    std::optional<Value> first;
    bool differ = false;
    eachFormat(m_editor, m_document, fits, [&](const LaidObject &object) {
        const Value its = get(object);
        if (!first) first = its;
        differ = differ || its != *first;
    });
    if (!first) return;
    show(*first);
    if (differ) m_dialog.setUndecided(item);
    // What cannot be shown as it is stays as it is too.
    m_items.push_back({fits,
                       [this, item, differ, read, shown = read()] {
                           return differ ? !m_dialog.isUndecided(item) : read() != shown;
                       },
                       [set, read](LaidObject &object) { set(object, read()); }});
}

void FormatItems::box(int item, const Get<bool> &get, const Set<bool> &set, Fits fits) {
    add<bool>(
        item, fits, get, set, [this, item](bool on) { m_dialog.setChecked(item, on); },
        [this, item] { return m_dialog.checked(item); });
}

void FormatItems::radio(int first, int last, const Get<int> &get, const Set<int> &set) {
    add<int>(
        first, nullptr, get, set, [this](int item) { m_dialog.setChecked(item); },
        [this, first, last] { return m_dialog.radio(first, last); });
}

void FormatItems::choice(int item, const Get<int> &get, const Set<int> &set, Fits fits) {
    add<int>(
        item, fits, get, set, [this, item](int choice) { m_dialog.setChoice(item, choice); },
        [this, item] { return m_dialog.choice(item); });
}

void FormatItems::number(int item, const Get<int> &get, const Set<int> &set, Fits fits) {
    add<int>(
        item, fits, get, set, [this, item](int number) { m_dialog.setNumber(item, number); },
        [this, item] { return int(m_dialog.number(item)); });
}

void FormatItems::colour(int item, const Get<Colour> &get, const Set<Colour> &set, Fits fits) {
    add<Colour>(
        item, fits, get, set, [this, item](Colour colour) { m_dialog.setColours(item, colour); },
        [this, item] { return m_dialog.choice(item) ? PaletteColourAt(m_dialog.choice(item)) : Black; });
}

void FormatItems::text(int item, const Get<Text> &get, const Set<Text> &set, Fits fits) {
    add<Text>(
        item, fits, get, set, [this, item](const Text &text) { m_dialog.setText(item, text); },
        [this, item] { return m_dialog.text(item); });
}

void FormatItems::take(LaidObject &object) const {
    for (const Item &item : m_items)
        if (item.fits(object) && item.changed()) item.take(object);
}

LaidObject FormatItems::sample() const {
    LaidObject object = formatsOf(m_editor, m_document, m_fits).value_or(LaidObject());
    take(object);
    return object;
}

bool FormatItems::store() {
    if (std::ranges::any_of(m_items, [](const Item &item) { return item.changed(); }))
        changeFormats(m_editor, m_document, m_fits, [this](LaidObject &object) { take(object); });
    return true;
}

} // namespace design
