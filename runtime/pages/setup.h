// How a file's layouts are printed: what Page setup and Print have been told last.
#pragma once

#include "runtime/pages/pages.h"

namespace pages {

struct Setup {
    PrintSettings print; // what, which pages, copies, scale, which way round
    int width = 595,
        height = 842; // of the paper upright, in points; the locale's paper when nothing is stored
    Rect16 margins{36, 36, 36, 36}; // left, top, right, bottom, whichever way round
    bool updatesLinks = false;      // linked objects, before records are printed
    Text printer;                   // its name; empty: the computer's
    Bytes pdf;                      // the file that was printed to last; not kept by scripts

    // What a script's step says nothing of. Its values here are those that the file had when it was made.
    enum Part : uint8_t { Size = 1, Direction = 2, Margins = 4, Scale = 8, Printer = 16, Every = 31 };
    uint8_t unsaid = 0;
    Bytes own; // the file's paper, while that of a script's job stands in its place; empty: it has its own

    void takePaper(const Setup &from); // size, direction, margins, scale: all that layouts are drawn for
    Sheet sheet() const;               // turned as it is printed
    // For all found records. Labels lie on their stickers, whatever the file's other pages are like.
    Options options(const Layout &layout) const;
    bool operator==(const Setup &) const;
};

Setup setupOf(Document &document);
// Kept with the file, unless that is read-only. Makes an action of its own.
Failure setSetup(Document &document, const Setup &setup);
// Completes a step's setup with the file's own. Its paper stays for what people print afterwards.
Failure beginJob(Document &document, Setup &step);
// Stored under any key, as scripts keep it; absent when there is none.
Answer<Setup> readSetup(FileSlot slot, const Bytes &key);
Failure writeSetup(FileSlot slot, const Bytes &key, const Setup &setup); // in an Action

// What can be printed: the kind that was chosen, or Nothing where the file has no records for it.
Kind possibleKind(Document &document, int kind);

} // namespace pages
