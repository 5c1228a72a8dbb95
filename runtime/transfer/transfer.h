// What people and scripts do with files of other kinds: File > Import records, Export records, Save a copy,
// Recover.
#pragma once

#include "runtime/scripts/scripts.h"

namespace transfer {
using namespace scripts;

void addImportCommands();
void addExportCommands();
void addCopyCommands();
void addRecoverCommand();
// Makes a solution of a file of any kind that can be imported, and shows it.
Failure newSolutionFromFile(CommandCall &call);
// Saves what a damaged file holds, under its name, and tells a person what became of it.
Failure recoverAndTell(const std::string &path);

} // namespace transfer
