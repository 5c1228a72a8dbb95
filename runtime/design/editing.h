// Changing the objects and parts of a layout, as a value: whoever calls keeps the layout before for undo, and
// stores the new one.
//
// People deal with blocks: an object that stands alone, or an outermost group with all its members. What is
// selected are the lasting ids of blocks, a group's being that of its end.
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
Block blockWith(const Layout &layout, int index); // the one that this object stands in, or is
// Of all selected ones; `locked`: only those that are, or are not. Empty for none.
Rect16 boundsOf(const Layout &layout, const Selection &selection, std::optional<bool> locked = {});

constexpr int WidestLayout = 8000, HighestLayout = 8000;

void moveBlock(Layout &layout, const Block &block, int dh, int dv); // locked or not

// ---- Objects. Locked ones stay as they are.
void moveBy(Layout &layout, const Selection &selection, int dh, int dv);
// What stands in a portal's row goes where that was moved since `before`, locked or not. Left behind, its
// fields would show the first related record only, and a new row would replace it.
void followPortals(const Layout &before, Layout &layout);
// From one rectangle around all of them into another; a side dragged over the opposite one mirrors lines.
void resize(Document &document, Layout &layout, const Selection &selection, const Rect16 &from,
            const Rect16 &to, bool mirrorsH = false, bool mirrorsV = false);
// Clockwise about each one's middle, by 900, 1800 or 2700 tenths of a degree; shapes turn by quarters only.
void turn(Layout &layout, const Selection &selection, int tenths);
void remove(Layout &layout, const Selection &selection);
Selection duplicate(Layout &layout, const Selection &selection, int dh,
                    int dv); // in front; what is selected then
void setLocked(Layout &layout, const Selection &selection, bool locked);
// In front of, or behind, all others; or one step, past the next one that they overlap.
void restack(Layout &layout, const Selection &selection, bool forward, bool oneStep);
Selection group(Layout &layout, const Selection &selection);
// Groups with a step are buttons: they stay unless `buttons`. The members are selected then.
Selection ungroup(Layout &layout, const Selection &selection, bool buttons = false);

// Groups are as large as their members; those that group nothing any more are dissolved.
void fitGroups(Layout &layout);

enum class Align : uint8_t { None, Start, Middle, End, Spread };
// To the locked ones among them, if there are any, else to the bounds of all.
void align(Layout &layout, const Selection &selection, Align across, Align down);

// ---- Parts. Objects belong to the part in which their top lies, and go where it goes.
// What lies below moves along; or, `shared`, the next part gives or takes the room and no object moves.
void setPartHeight(Layout &layout, int part, int height, bool shared = false);
int leastPartHeight(const Layout &layout, int part);     // that holds its objects
int placeForPart(const Layout &layout, int kind);        // its index among the others
void insertPart(Layout &layout, const LayoutPart &part); // there; what lies below it moves down
// Takes the upper part of the one at `place`, down to `bottom`, or all down to there below the last one.
void splitPart(Layout &layout, const LayoutPart &part, int place, int bottom);
void changePart(Layout &layout, int index, const LayoutPart &part);
// Among summaries and the body. Summaries then lead or trail by their place. False: two would be the same,
// nothing has changed.
bool movePart(Layout &layout, int from, int to);
bool mayMovePart(const Layout &layout, int from, int to);
// With its objects, or its room given to the one below.
void removePart(Layout &layout, int part, bool withObjects);

// ---- Places, in points
Point16 onLayout(Place place); // or the nearest place that is
Rect16 rectOf(Point16 a, Point16 b);
// With Shift: a point that makes a square with `from`, or, when it is nearer, a level or upright line.
Point16 straightened(Point16 from, Point16 to, bool orLevel);

struct LineShape {
    Rect16 rect;
    uint8_t kind = 0; // rising or falling
};
bool isLine(const LayoutObject &object);
LineShape lineBetween(Point16 a, Point16 b, int penWidth);
Rect16 strokeOf(const LayoutObject &line); // its middle, from end to end

GraphicAttributes &boxOf(LaidObject &object); // its line and fill
inline const GraphicAttributes &boxOf(const LaidObject &object) {
    return boxOf(const_cast<LaidObject &>(object));
}
// What stands within a line keeps its place and size when the line has changed: a portal's frame grows
// outwards, a field with its repetitions; strokes keep their direction.
void followLine(Layout &layout, int index, const LaidObject &before);

int roomForLines(
    const LaidObject &field); // from the first line's top to the last one's end, in one repetition
// Each repetition stays as large as it was; as many as a layout has room for.
void showRepetitions(LaidObject &object, int count, bool across);

Point16 leastSize(const LaidObject &object); // width and height that it can still be seen and used with
Point16 keptLarge(Point16 anchor, Point16 to, Point16 least);

Point16 snap(Point16 point, int grid); // to its nearest crossing
// Where a top stays that the grid has moved `from` elsewhere: it lifts nothing into the part above, and
// leaves nothing so little above an edge that it seems to stand at it.
int besideEdges(const Layout &layout, int from, int top, int height, int grid);
constexpr int LineHeight = 12; // about, of what is as high as its text
// The top of what a click begins: just above an edge, and reaching over it, it begins at that edge.
int beginningAt(const Layout &layout, int top, int height);
// The move of a range, a side of what is dragged, towards a guide: 0 when it is too far away.
int snapToGuide(int low, int high, int guide);
// Where something new goes: with its corner at a point, else where it says itself. `growth`:
// how much the last part has to grow before: what is put into it, and is taller, is not lifted into the part
// above.
struct Room {
    Rect16 rect;
    int growth = 0;
};
Room roomFor(const Layout &layout, const Rect16 &rect, std::optional<Place> at = {});
void growLastPart(Layout &layout, int growth); // if it has to
// For what has become higher. Labels keep their height: it is that of the paper's.
void growFor(Layout &layout, const Rect16 &higher);
// A move that leads out is cut short. Down into a last part that is too low for it, it may end below that
// one: whoever moves it there lets the part grow.
void keepInside(const Layout &layout, const Rect16 &bounds, int &dh, int &dv);

} // namespace design
