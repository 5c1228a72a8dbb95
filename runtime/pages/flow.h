// Which parts follow each other for which records.
#pragma once

#include "runtime/pages/pages.h"

#include <deque>

namespace pages {

struct Piece {
    int part = -1;
    int position = 0;       // of its record in the walk; 0: of the one record or empty form
    int number = 0;         // of the record as printed, from 1
    bool opensBody = false; // nothing but the body follows it
};

// Sub-summaries by the sort field, from 1, that they group by; -1 for none.
struct Groups {
    std::vector<int> leading{-1}, trailing{-1};
    int deepest = 0; // sort field that has a part
};
Groups groupsOf(Document &document, const Layout &layout);

class Flow {
public:
    // Without a walk: one record.
    Flow(Document &document, const Layout &layout, const Walk *walk);

    // The pieces to come; null behind the last one.
    const Piece *peek(size_t ahead = 0);
    void pop() { m_pieces.pop_front(); }
    // The record that comes next, and the one before: headers show the first, footers the second.
    const Piece &coming() const { return m_pieces.empty() ? m_current : m_pieces.front(); }

private:
    void fill();
    void add(int part, const Piece &record, bool opensBody = false);

    const Layout &m_layout;
    std::optional<Walk> m_walk;
    Groups m_groups;
    std::deque<Piece> m_pieces;
    Piece m_current;
    bool m_ended = false;
};

} // namespace pages
