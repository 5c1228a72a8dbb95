// How a file's layouts are printed: what Page setup and Print have been told last.
#pragma once

#include "runtime/pages/pages.h"

namespace pages {

struct Setup {
    PrintSettings print;            // what, which pages, copies, scale, which way round
    int width = 595, height = 842;  // of the paper as it lies in the printer, in points
    Rect16 margins{36, 36, 36, 36}; // left, top, right, bottom, whichever way round
    bool updatesLinks = false;      // linked objects, before records are printed
    Text printer;                   // its name; empty: the computer's
    bool hasPaper = true;           // a script's step may name none: then it prints on the file's

    void takePaper(const Setup &from); // size, direction, margins, scale: all that layouts are drawn for
    Sheet sheet() const;               // turned as it is printed
    // For all found records. Labels lie on their stickers, whatever the file's other pages are like.
    Options options(const Layout &layout) const;
    bool operator==(const Setup &) const = default;
};

Setup setupOf(Document &document);
// Kept with the file, unless that is read-only. Makes an action of its own.
Failure setSetup(Document &document, const Setup &setup);
// A step's, with the file's paper and printer where it names none.
Setup completed(Document &document, Setup step);
// Stored under any key, as scripts keep it; absent when there is none.
Answer<Setup> readSetup(FileSlot slot, const Bytes &key);
Failure writeSetup(FileSlot slot, const Bytes &key, const Setup &setup); // in an Action

// What can be printed: the kind that was chosen, or Nothing where the file has no records for it.
Kind possibleKind(Document &document, int kind);

} // namespace pages
