// Changing the objects and parts of a layout, as a value: whoever calls keeps the layout before for undo, and stores
// the new one.
//
// People deal with blocks: an object that stands alone, or an outermost group with all its members. What is selected
// are the lasting ids of blocks, a group's being that of its end.
#pragma once

#include "runtime/layouts/layouts.h"

#include <set>

namespace design {
using namespace layouts;

using Selection = std::set<int>;

struct Block {
    int first = 0, last = 0; // indexes of objects, the same for one that stands alone
};
std::vector<Block> blocksOf(const Layout &layout); // from back to front
std::vector<Block> selectedBlocks(const Layout &layout, const Selection &selection);
int idOf(const Layout &layout, const Block &block);
int indexOf(const Layout &layout, int id); // -1 when it is gone
bool isLocked(const Layout &layout, const Block &block);
// Of all selected ones; `locked`: only those that are, or are not. Empty for none.
Rect16 boundsOf(const Layout &layout, const Selection &selection, std::optional<bool> locked = {});

constexpr int WidestLayout = 8000, HighestLayout = 8000;

// ---- Objects. Locked ones stay as they are.
void moveBy(Layout &layout, const Selection &selection, int dh, int dv);
// From one rectangle around all of them into another; a side dragged over the opposite one mirrors lines.
void resize(Document &document, Layout &layout, const Selection &selection, const Rect16 &from, const Rect16 &to,
            bool mirrorsH = false, bool mirrorsV = false);
void remove(Layout &layout, const Selection &selection);
Selection duplicate(Layout &layout, const Selection &selection, int dh, int dv); // in front; what is selected then
void setLocked(Layout &layout, const Selection &selection, bool locked);
// In front of, or behind, all others; or one step, past the next one that they overlap.
void restack(Layout &layout, const Selection &selection, bool forward, bool oneStep);
Selection group(Layout &layout, const Selection &selection);
// Groups with a step are buttons: they stay unless `buttons`. The members are selected then.
Selection ungroup(Layout &layout, const Selection &selection, bool buttons = false);

enum class Align : uint8_t { None, Start, Middle, End, Spread };
// To the locked ones among them, if there are any, else to the bounds of all.
void align(Layout &layout, const Selection &selection, Align across, Align down);

// ---- Parts
void setPartHeight(Layout &layout, int part, int height); // what lies below it moves along
// In its place among the others by its kind; what lies below it moves down.
void insertPart(Layout &layout, const LayoutPart &part);
void changePart(Layout &layout, int index, const LayoutPart &part); // with its objects, where its kind moves it
// With its objects, or its room given to the one below.
void removePart(Layout &layout, int part, bool withObjects);

// ---- Places
Point16 snap(Point16 point, int grid); // to its nearest crossing
// The move of a range, a side of what is dragged, towards a guide: 0 when it is too far away.
int snapToGuide(int low, int high, int guide);
// Where something new goes: with its corner or its middle at a point, else where it says itself. `growth`: how much
// the last part has to grow before.
struct Room {
    Rect16 rect;
    int growth = 0;
};
Room roomFor(const Layout &layout, const Rect16 &rect, std::optional<Place> at = {}, bool centred = false);
void growLastPart(Layout &layout, int growth);
void keepInside(const Layout &layout, const Rect16 &bounds, int &dh, int &dv); // a move that leads out is cut short

} // namespace design
