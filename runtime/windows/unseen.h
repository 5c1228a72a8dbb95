// Files that a person or a script has closed, and that are open again only for what other windows show of
// them.
#pragma once

#include "runtime/documents/document.h"

namespace windows {

// Before such a file is replaced, or behind another program that has done so; the other windows fetch what
// they lack afterwards. `anyway` as in closeDocument(). False: it is none, or in use again.
bool closeUnseen(const std::string &path, bool anyway = false);
// Closes a file with all that no other window leads to: others may use them now, move or replace them.
documents::Failure closeWithUnseen(documents::Document &document);

} // namespace windows
