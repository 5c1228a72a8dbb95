// Saving what a damaged file still holds.
//
//     const Answer<Recovered> recovered = recoverFile("/home/anna/Bottega.TB3");
//
// The new file takes the damaged one's name, so that relationships lead to it; the damaged one stays beside
// it under another. A program that dies on the way leaves the damaged file, or both.
#pragma once

#include "runtime/documents/mending.h"

namespace upkeep {
using namespace documents;

struct Recovered {
    std::string damaged;    // where that file lies now
    int64_t unreadable = 0; // places in it
    Mended mended;          // what had to be put right, by name
};
// Not for open files (800). 807: nothing of a solution was found in it. 1: stopped; all is as it was then.
// Asks for no password: the file has its own ones again afterwards.
Answer<Recovered> recoverFile(const std::string &path);

// What a person is told of it.
Text reportOf(const Recovered &recovered);

} // namespace upkeep
