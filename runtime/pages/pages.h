// From records to pages: the same for paper, for PDF and in preview.
//
//     Pages pages(document, layout, {.sheet = sheet});
//     while (pages.next()) pages.draw(canvas, pages.count());
//
// One page at a time is laid out; those before can be drawn at any time, in any order. Values and records
// that change meanwhile are not noticed: make new pages then.
#pragma once

#include "runtime/layouts/paper.h"
#include "runtime/records/walk.h"

#include <QSize>

namespace pages {
using namespace layouts;

enum Kind : uint8_t { Nothing = 0, FoundRecords = 1, CurrentRecord = 2, EmptyForm = 3 };
enum EmptyFields : uint8_t { AsShown = 1, Boxed = 2, WithBaselines = 3 };

struct Sheet { // in points
    int width = 595, height = 842;
    Rect16 margins{36, 36, 36, 36}; // left, top, right, bottom: that cannot be printed on, or shall not
    bool turned = false;            // the paper lies the other way in the printer
};

struct Options {
    Kind kind = FoundRecords;
    EmptyFields emptyFields = AsShown;
    Sheet sheet = {};
    int scale = 100;           // percent; smaller: more stands on a page
    int32_t firstNumber = 1;   // of the first page
    RecordCursor current = {}; // of the window
};

class Pages {
public:
    Pages(Document &document, const Layout &layout, const Options &options);
    ~Pages();

    // Why there is nothing to print: 203 no records, 601 no room between header and footer, 602 the columns
    // are too short for a record.
    Failure failure() const;
    bool next();          // lays out one more page; false behind the last one
    int count() const;    // so far
    bool isWhole() const; // there will be no more

    // The canvas's corner is the paper's, its units are points of the layout: size() of them.
    void draw(Canvas &canvas, int page) const;
    QSize size() const;
    Rect16 printable(int page) const; // within its margins
    Bytes recordOn(int page) const;   // of the found ones; empty where several stand there, or none

private:
    struct State;
    std::unique_ptr<State> d;
};

} // namespace pages
