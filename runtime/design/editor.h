// The layout that is being drawn in a file's window, with what is selected in it and the way back. It lasts
// as long as the file is open: the window may make its contents anew at any time.
#pragma once

#include "runtime/design/editing.h"

namespace design {

enum class Tool : uint8_t {
    Arrow,
    Text,
    Line,
    Rectangle,
    RoundedRectangle,
    Oval,
    Button,
    Field,
    Portal,
    Part
};
constexpr bool isShape(Tool tool) {
    return tool >= Tool::Line && tool <= Tool::Oval;
}

class Editor : public Observer {
public:
    explicit Editor(Document &document) : m_document(document) {}

    // Takes up a layout; one that is being drawn already stays as it is, unless something else has changed
    // it.
    bool open(const Layout &shown);

    const Layout &layout() const { return m_layout; }
    const Selection &selection() const { return m_selection; }
    int part() const { return m_part; } // the selected one, -1 for none
    void select(Selection selection);
    void selectPart(int part);

    // One finished action: applied, stored, and undone as a whole. What cannot be stored is told and taken
    // back. Ask before it: nothing may wait inside. What changes nothing is no step to undo.
    bool change(const std::function<void(Layout &, Selection &)> &apply);
    // Asks whether the last part may grow, if it has to for something that ends there.
    bool mayReach(int bottom) const;
    // What is selected. A copy that was moved is copied again to the same distance; by default by a step of
    // the grid. `adapt`: what changes in each copy.
    bool moveBy(int dh, int dv);
    bool duplicateBy(std::optional<Place> by, const std::function<void(LaidObject &)> &adapt = {});
    // The selected object has just been made with a tool: what people do to its formats is meant for later
    // ones too.
    bool hasMade() const { return m_made; }
    void noteMade() { m_made = true; }
    bool canUndo() const { return m_before.has_value(); }
    int steps() const { return m_steps; } // how many there have been to undo
    bool undo();                          // and again: does it again
    bool hold(); // the layout, until another one is drawn or none; false: it may not be changed now, which
                 // was told
    void release() { m_lock.reset(); } // others may change the layout

    Tool tool = Tool::Arrow;
    bool keepsTool = false;
    std::optional<Place> clickedAt; // where the last click on this layout was, in points
    std::optional<Place> pasteAt;   // and the last one that was not beside the paper

    // Of the window that shows it: whoever sets them takes them back only if they are still its own.
    const void *shownBy = nullptr;
    std::function<void()> redraw;
    std::function<void()> finish; // stores a text that is being typed; before changes

private:
    struct State {
        Layout layout;
        Selection selection;
    };
    void changed(const std::vector<Change> &changes) override;
    bool store(State state, const std::function<void(Layout &, Selection &)> &apply = {});
    bool takeIds(const Layout &before); // false: it is another one now

    Document &m_document;
    Layout m_layout;
    Selection m_selection;
    std::optional<State> m_before;
    std::optional<KeyLock> m_lock;
    std::optional<Place> m_copyStep; // since the last copy
    bool m_made = false;
    int m_part = -1, m_steps = 0;
    bool m_storing = false, m_outdated = true;
    bool m_isNew = false; // the window does not know its key yet
};

inline Editor &editorOf(Document &document) {
    return document.state<Editor>();
}

} // namespace design
