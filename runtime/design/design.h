// Designing solutions: what the program tbdesign has beyond the runtime.
//
//     design::install(shell.frame());   // after the shell has made its menus
//
// The runtime knows nothing of it. Items of menus that only belong here are marked "design" in their
// resources.
#pragma once

#include "runtime/shell/shell.h"

namespace design {
using namespace commands;

void install(Frame &frame);

// Each file's own rows of the table of commands.
void addFieldCommands();
void addRelationshipCommands();
void addValueListCommands();
void addReportCommands();
void addDrawCommands();
void addEmbeddedCommands();
void addVerticalCommands();
void addLayoutCommands();
void addObjectFormatCommands();
void formatObjectTexts();

// How people read a definition.
Text fieldTypeText(const FieldDefinition &definition);
Text fieldOptionText(Document &document, const Bytes &field,
                     const FieldDefinition &definition);                  // in a few words
Text fieldRulesText(Document &document, const Bytes &field);              // all of it
Text stepText(Document &document, const Bytes &script, const Step &step); // what it works on, and with

// A new solution without fields, ready for their definition, in place of a file that is there. The second one
// shows it.
Failure makeFile(const std::string &path);
Failure makeSolution(const std::string &path);

} // namespace design
