// Page setup and Print: their commands, steps and dialogs.
#pragma once

#include "runtime/pages/output.h"
#include "runtime/pages/setup.h"
#include "runtime/scripts/scripts.h"
#include "runtime/scripts/steps.h"

namespace printing {
using namespace scripts;
using pages::Setup;

void install(); // behind the menus and the scripts

// Called before a record is printed, or all that are shown when it is empty, to bring up to date what lies
// elsewhere; not in an Action.
using Refresh = std::function<void(DocumentWindow &, const Bytes &record)>;
void beforePrinting(Refresh refresh);

// As the Print command does, with its dialog; for files that are opened only to be printed. Stores nothing.
Failure printFile(Document &document);

} // namespace printing
