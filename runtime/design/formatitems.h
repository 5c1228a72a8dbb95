// Items of a dialog that show formats of the selected objects, or of new ones.
//
//     FormatItems items(editor, document, isField, dialog);
//     items.flag(8, [](auto &object) -> auto & { return object.fieldOptions; }, NoEntry);
//     return confirmed(dialog) && items.store();
//
// Where the objects differ an item is undecided. Only what the person has changed is taken over, by all
// objects.
#pragma once

#include "runtime/design/selectedobjects.h"

namespace design {

class FormatItems {
public:
    FormatItems(Editor &editor, Document &document, Fits fits, dialogs::Dialog &dialog)
        : m_editor(editor), m_document(document), m_fits(fits), m_dialog(dialog) {}

    // What an item shows of an object, and how an object takes it over: in the order in which they are added.
    // Texts, ranges and choices have been set before. `fits`: the objects that have such a thing, if not all.
    template <class Value> using Get = std::function<Value(const LaidObject &)>;
    template <class Value> using Set = std::function<void(LaidObject &, Value)>;
    void box(int item, const Get<bool> &get, const Set<bool> &set, Fits fits = nullptr);
    void radio(int first, int last, const Get<int> &get, const Set<int> &set); // the items
    void choice(int item, const Get<int> &get, const Set<int> &set, Fits fits = nullptr);
    void number(int item, const Get<int> &get, const Set<int> &set, Fits fits = nullptr);
    void colour(int item, const Get<Colour> &get, const Set<Colour> &set, Fits fits = nullptr);
    void text(int item, const Get<Text> &get, const Set<Text> &set, Fits fits = nullptr);

    // A bit of a word; `part` answers the word of an object.
    template <class Part>
    void flag(int item, Part part, unsigned bit, bool whenOff = false, Fits fits = nullptr) {
        using Word = std::remove_reference_t<decltype(part(std::declval<LaidObject &>()))>;
        box(
            item, [=](const LaidObject &object) { return bool(part(object) & bit) != whenOff; },
            [=](LaidObject &object, bool on) {
                Word &word = part(object);
                word = Word(on != whenOff ? word | bit : word & ~bit);
            },
            fits);
    }

    void take(LaidObject &object) const; // what has been changed so far
    LaidObject sample() const;           // the first object, so changed
    bool store();                        // true: for the dialog's end

private:
    struct Item {
        Fits fits;
        std::function<bool()> changed;
        std::function<void(LaidObject &)> take;
    };
    template <class Value>
    void add(int item, Fits fits, const Get<Value> &get, const Set<Value> &set,
             const std::function<void(Value)> &show, const std::function<Value()> &read);

    Editor &m_editor;
    Document &m_document;
    Fits m_fits;
    dialogs::Dialog &m_dialog;
    std::vector<Item> m_items;
};

} // namespace design
