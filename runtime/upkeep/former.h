// Files of the former generation ("Rud 2"). They are never changed: what opens is a new file beside the old
// one, made from it once.
//
//     addFormerFiles();   // openDocument() and all that leads to it take such files from then on
#pragma once

#include "runtime/documents/document.h"

namespace upkeep {
using namespace documents;

void addFormerFiles();

// The file that an old one has become: made now, or found. 2001: it has field names that are too long.
Answer<std::string> convertFormer(const std::string &path);

// That file for one of the former generation, the path itself for others.
Answer<std::string> fileToOpen(const std::string &path);
bool isFormer(std::string_view version);

// "Clienti.TB" is "Clienti.TB3" today.
std::string nameToday(const std::string &name);

} // namespace upkeep
