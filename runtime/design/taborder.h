// The order in which the tab key goes through a layout's fields, while a person numbers them by clicks.
#pragma once

#include "runtime/design/editing.h"

namespace design {

class TabNumbers {
public:
    explicit TabNumbers(const Layout &layout); // those that have a number of their own begin with it

    struct Place { // a repetition of a field
        int id = 0, repetition = 1;
        int number = 0; // 0 for none
        bool operator==(const Place &) const = default;
    };
    const std::vector<Place> &places() const { return m_places; } // as people read
    int last() const { return m_last; }                           // the highest number given
    bool isWhole() const;                                         // all have numbers

    // Gives the next number, or takes back the one given last. False: that would leave a gap. Of a field that
    // repeats the first click chooses it: what is numbered until it is clicked again goes on through all
    // repetitions, first all second ones, then all third ones.
    bool click(int place);
    int chosen() const { return m_chosen; }   // -1 for none
    int current() const { return m_current; } // clicked last
    // Typed for the current one: whoever had that number takes its own. 0 takes it away.
    bool setNumber(int number);

    void numberAll();  // by their places
    void numberRest(); // after those that have numbers
    void clear();
    // Without gaps. What has no number is left out: the tab key passes it by.
    void store(Layout &layout);

private:
    bool give(int place);
    bool hasOthers(int place) const; // other repetitions with a number
    void closeUp();
    void goThroughRepetitions();

    std::vector<Place> m_places;
    std::vector<int> m_block; // fields numbered since one was chosen
    int m_last = 0, m_chosen = -1, m_current = -1;
};

} // namespace design
