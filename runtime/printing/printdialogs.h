// What people choose for paper. Private to this folder.
#pragma once

#include "runtime/printing/printing.h"

namespace printing {

bool askPaper(Setup &setup); // false: cancelled, nothing changed
// Which kinds are possible is told by the file. With a file to print to, its name is asked for too.
bool askPrint(DocumentWindow &window, Setup &setup, Bytes &pdf);

} // namespace printing
