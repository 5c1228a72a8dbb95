#include "runtime/pages/pages.h"

#include "platform/toolbox/canvas.h"
#include "runtime/pages/flow.h"
#include "runtime/pages/sources.h"

#include <algorithm>

namespace pages {
namespace {

constexpr int LeastRoom = 18; // points: lower bodies print nothing

struct Placed {
    Piece piece;
    int16_t left, top, width; // on the sheet
    PartSlice slice;
};
struct Page {
    int32_t number;
    std::vector<Placed> parts;
};
struct Area {
    int top, bottom;
    int height() const { return bottom - top; }
};

} // namespace

struct Pages::State {
    State(Document &document, const Layout &shown, const Options &options);

    // Parts of every page.
    int header(bool first) const { return firstOf(first ? TitleHeader : Header, Header); }
    int footer(bool first) const { return firstOf(first ? TitleFooter : Footer, Footer); }
    int firstOf(PartKind kind, PartKind other) const {
        const int part = partOfKind(layout, kind);
        return part >= 0 ? part : partOfKind(layout, other);
    }
    int heightOf(int part) const { return part < 0 ? 0 : layout.parts[size_t(part)].height; }
    Area bodyArea(bool first) const {
        return {printable.top + heightOf(header(first)), printable.bottom - heightOf(footer(first))};
    }
    bool has(uint16_t flag) const { return layout.header.flags & flag; }
    Failure check() const;

    std::unique_ptr<Source> source(const Piece &piece, Walk *at) const;
    DrawSettings settings(int32_t number) const;
    bool isInColumns(const LayoutPart &part) const;
    bool losesObjects(int column) const;
    int column() const { return has(InColumns) ? std::max(0, columnNow - 1) * columnWidth : 0; }

    // Laying out
    void layOut();
    void fillBody();
    void place(const Piece &piece, const PartSlice &slice, bool inColumn);
    bool startsHere(const Piece &piece);
    bool nextColumn();
    void endRow();
    void placeWhole(const Piece &piece);
    bool placeRest(const Piece &piece);
    bool breaksAfter(int part);
    int measure(const Piece &piece, PartShape &measured) const;

    Document &document;
    Layout layout;
    const Options options;
    Rect16 printable; // of odd pages, in points of the layout
    int width, height, mirrored = 0, columnWidth = 0, columns = 1;
    int aside(int page) const { return page % 2 == 0 ? mirrored : 0; }
    int64_t clock = GetDateTime();
    std::optional<Walk> walk;
    mutable std::optional<Walk> drawn; // where drawing is
    std::unique_ptr<Flow> flow;
    Failure failure;

    std::vector<Page> pages;
    bool ended = false, restarts = false;
    // Of the page that is being laid out.
    Area body{};
    int position = 0, columnNow = 0, rowBottom = 0;
    std::optional<PartSlice> rest; // of the part that goes on
    PartShape shape;               // of the next piece
    std::map<int, int> since;      // a break, by part
};

Pages::State::State(Document &document, const Layout &shown, const Options &options)
    : document(document), layout(shown), options(options) {
    const int scale = std::clamp(options.scale, 1, 1000);
    const auto scaled = [&](int points) { return int16_t(std::clamp(points * 100 / scale, 0, 32767)); };
    const Sheet &sheet = options.sheet;
    width = scaled(sheet.width);
    height = scaled(sheet.height);
    const Rect16 margins = has(FixedMargins) ? layout.header.margins : sheet.margins;
    printable = {scaled(margins.left), scaled(margins.top), scaled(sheet.width - margins.right),
                 scaled(sheet.height - margins.bottom)};
    if (has(FixedMargins) && has(FacingPages)) mirrored = scaled(margins.right) - scaled(margins.left);
    columns = std::max<int>(1, layout.header.columns);
    columnWidth = layout.header.columnWidth > 0 ? layout.header.columnWidth : printable.width() / columns;
    while (columns > 1 && losesObjects(columns))
        --columns;

    if (options.kind == EmptyForm) prepareForm(layout, options.emptyFields);
    if (options.kind == FoundRecords) {
        WalkOptions order;
        order.groupLevel = groupsOf(document, layout).deepest;
        for (const SortField &field : sortOrder(document))
            if (field.isSummary && order.groupLevel > 0) order.groupsBy = field;
        walk.emplace(document, order);
        drawn = walk;
    }
    failure = check();
    if (!failure) flow = std::make_unique<Flow>(document, layout, walk ? &*walk : nullptr);
}

bool Pages::State::isInColumns(const LayoutPart &part) const {
    const bool everyPage = part.kind <= Header || part.kind >= Footer;
    return has(InColumns) && (part.kind == Body || (has(ColumnsDown) && !everyPage));
}

// Whether something that the first column shows would lie wholly beyond the paper.
bool Pages::State::losesObjects(int column) const {
    const int room = printable.width() - (column - 1) * columnWidth;
    const auto isLost = [&](int index) {
        const LaidObject &object = layout.objects[size_t(index)];
        const bool draws = object.kind != LayoutObject::GroupBegin && object.kind != LayoutObject::GroupEnd &&
                           !(object.options & NotPrinted);
        return draws && object.rect.left >= room &&
               object.rect.left < std::min<int>(columnWidth, printable.width());
    };
    if (room <= 0) return true;
    for (size_t i = 0; i < layout.parts.size(); ++i)
        if (isInColumns(layout.parts[i]) && std::ranges::any_of(layout.derived.ofPart[i], isLost))
            return true;
    return false;
}

Failure Pages::State::check() const {
    const bool none = options.kind == Nothing || (walk && walk->count() == 0) ||
                      (options.kind == CurrentRecord && options.current.record().empty());
    if (none) return Fail::MayNotPrint;
    const Area later = bodyArea(false);
    if (has(InColumns) && later.height() < heightOf(partOfKind(layout, Body))) return Fail::ColumnsTooShort;
    if (later.height() <= LeastRoom) return Fail::NoRoomOnPage;
    return {};
}

std::unique_ptr<Source> Pages::State::source(const Piece &piece, Walk *at) const {
    if (options.kind == EmptyForm) return emptySource(document, options.emptyFields != AsShown);
    if (options.kind == CurrentRecord) return singleSource(options.current);
    if (at->position() != piece.position && !at->goTo(piece.position)) return emptySource(document);
    return walkSource(*at, piece.number);
}

DrawSettings Pages::State::settings(int32_t number) const {
    DrawSettings settings;
    settings.printing = true;
    settings.page = number;
    settings.clock = clock;
    return settings;
}

// ---- Laying out

int Pages::State::measure(const Piece &piece, PartShape &measured) const {
    const LayoutPart &part = layout.parts[size_t(piece.part)];
    measured = {part.height, {}};
    if (part.flags & Slides)
        measured = measurePart(layout, piece.part, *source(piece, drawn ? &*drawn : nullptr),
                               settings(pages.back().number));
    return measured.height;
}

void Pages::State::place(const Piece &piece, const PartSlice &slice, bool inColumn) {
    const int left = inColumn ? column() : 0;
    const int wide =
        inColumn && has(InColumns) ? std::min(columnWidth, printable.width() - left) : printable.width();
    pages.back().parts.push_back(
        {piece, int16_t(printable.left + left), int16_t(position), int16_t(std::max(0, wide)), slice});
}

void Pages::State::layOut() {
    const bool first = pages.empty();
    const int32_t number =
        first || std::exchange(restarts, false) ? options.firstNumber : pages.back().number + 1;
    pages.push_back({number, {}});
    body = bodyArea(first);
    flow->peek();

    Piece around = flow->coming();
    if (around.part = header(first); around.part >= 0) {
        position = printable.top;
        place(around, {0, 0, heightOf(around.part)}, false);
        restarts = layout.parts[size_t(around.part)].flags & RestartsNumbers;
    }
    fillBody();

    around = ended || pages.back().parts.empty() ? flow->coming() : pages.back().parts.back().piece;
    if (around.part = footer(first); around.part >= 0) {
        position = body.bottom;
        place(around, {0, 0, heightOf(around.part)}, false);
        restarts = restarts || layout.parts[size_t(around.part)].flags & RestartsNumbers;
    }
}

void Pages::State::fillBody() {
    position = body.top;
    rowBottom = 0;
    columnNow = has(InColumns) && has(ColumnsDown) ? 1 : 0;
    while (const Piece *next = flow->peek()) {
        const Piece piece = *next;
        if (rest) {
            if (!placeRest(piece)) return;
        } else {
            if (!startsHere(piece)) return;
            if (rest) continue;
            placeWhole(piece);
        }
        flow->pop();
        // The last total stays with what it sums up.
        const Piece *after = flow->peek();
        const bool isTotal = after && layout.parts[size_t(after->part)].kind == TrailingGrandSummary;
        if (breaksAfter(piece.part) && !isTotal && !nextColumn()) break;
    }
    ended = flow->peek() == nullptr;
}

// Full columns go on with the next one.
bool Pages::State::nextColumn() {
    if (!has(InColumns) || !has(ColumnsDown) || columnNow >= columns) return false;
    ++columnNow;
    position = body.top;
    return true;
}

// False: it waits for the next page. Sets `rest` when it begins here and goes on there.
bool Pages::State::startsHere(const Piece &piece) {
    const LayoutPart &part = layout.parts[size_t(piece.part)];
    const bool drops = part.flags & DropsRest, keeps = !(part.flags & MaySplit), isBody = part.kind == Body;
    const bool inColumns = has(InColumns), down = inColumns && has(ColumnsDown);
    if (inColumns && !down && !isBody) endRow();
    if (part.flags & BreaksBefore) {
        if (position != body.top) return nextColumn() && startsHere(piece);
        if (part.flags & RestartsNumbers) {
            if (columnNow > 1) // the page has begun with others
                restarts = true;
            else
                pages.back().number = options.firstNumber;
        }
    }
    const int high = measure(piece, shape), room = body.bottom - position;
    if (position != body.top) {
        bool waits = inColumns && drops && room < 0;
        if (high > room) waits = waits || keeps || (down && !drops) || room < LeastRoom;
        if (!waits && piece.opensBody && flow->peek(1)) {
            PartShape after;
            waits = high + measure(*flow->peek(1), after) > room;
        }
        if (waits) return nextColumn() && startsHere(piece);
    }
    // What fits the pages behind the first is not cut for a high title.
    const bool later =
        inColumns ? position == body.top && high <= bodyArea(false).height() : body.height() < LeastRoom;
    if (high > room && later && pages.size() == 1) return false;
    if (high > room && !(inColumns && drops)) {
        if (columnNow > 0 && !down) { // it goes on across the whole page
            endRow();
            return startsHere(piece);
        }
        rest = PartSlice{};
        rest->room = bodyArea(false).height();
    }
    return true;
}

// What follows begins below the records beside each other.
void Pages::State::endRow() {
    position = std::max(position, rowBottom);
    rowBottom = columnNow = 0;
}

void Pages::State::placeWhole(const Piece &piece) {
    const bool isBody = layout.parts[size_t(piece.part)].kind == Body;
    const bool across = has(InColumns) && !has(ColumnsDown) && isBody;
    if (across) ++columnNow;
    place(piece, {0, 0, shape.height}, across || has(ColumnsDown));
    if (!across) {
        position += shape.height;
        return;
    }
    rowBottom = std::max(rowBottom, position + shape.height);
    if (columnNow >= columns) endRow();
}

// False: it goes on on the next page.
bool Pages::State::placeRest(const Piece &piece) {
    const std::unique_ptr<Source> shown = source(piece, drawn ? &*drawn : nullptr);
    const PartSlice slice = nextSlice(layout, piece.part, *shown, settings(pages.back().number), shape, *rest,
                                      body.bottom - position);
    place(piece, slice, has(ColumnsDown));
    position += slice.height();
    const bool ends = slice.to >= shape.height || layout.parts[size_t(piece.part)].flags & DropsRest;
    rest = ends ? std::nullopt : std::optional(slice);
    return ends;
}

bool Pages::State::breaksAfter(int index) {
    const LayoutPart &part = layout.parts[size_t(index)];
    if (part.flags & RestartsNumbers && !(part.flags & BreaksBefore))
        restarts = true; // else its own page did
    if (!(part.flags & BreaksAfter) || part.flags & BreaksBefore || ++since[index] < part.everyCount)
        return false;
    since.clear(); // all count anew
    return true;
}

// ---- For callers

Pages::Pages(Document &document, const Layout &layout, const Options &options)
    : d(std::make_unique<State>(document, layout, options)) {}

Pages::~Pages() = default;

Failure Pages::failure() const {
    return d->failure;
}

bool Pages::next() {
    if (d->failure || d->ended) return false;
    const ReadingMany reading;
    d->layOut();
    return true;
}

int Pages::count() const {
    return int(d->pages.size());
}

bool Pages::isWhole() const {
    return d->ended || d->failure;
}

QSize Pages::size() const {
    return {d->width, d->height};
}

Rect16 Pages::printable(int page) const {
    return offsetRect(d->printable, d->aside(page), 0);
}

Bytes Pages::recordOn(int page) const {
    int position = 0;
    for (const Placed &placed : d->pages.at(size_t(page) - 1).parts) {
        const Piece &piece = placed.piece;
        if (d->layout.parts[size_t(piece.part)].kind != Body || piece.position == position) continue;
        if (position > 0) return {};
        position = piece.position;
    }
    return position > 0 ? d->walk->recordAt(position) : Bytes();
}

void Pages::draw(Canvas &canvas, int page) const {
    const ReadingMany reading;
    const Page &drawn = d->pages.at(size_t(page) - 1);
    DrawSettings settings = d->settings(drawn.number);
    const int aside = d->aside(page);
    for (const Placed &placed : drawn.parts) {
        const std::unique_ptr<Source> source = d->source(placed.piece, d->drawn ? &*d->drawn : nullptr);
        PartShape shape{d->layout.parts[size_t(placed.piece.part)].height, {}};
        if (d->layout.parts[size_t(placed.piece.part)].flags & Slides)
            shape = measurePart(d->layout, placed.piece.part, *source, settings);
        settings.at = {placed.left + aside, placed.top};
        Saver saver(canvas);
        // Objects may hang below their part.
        canvas.addClip(QRect(settings.at.h, d->printable.top, placed.width, d->printable.height()));
        drawPart(canvas, d->layout, placed.piece.part, *source, settings, shape, placed.slice);
    }
}

} // namespace pages
