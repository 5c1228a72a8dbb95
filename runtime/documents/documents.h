// The documents of the runtime: solution files, and what is kept in them.
//
//   schema.h     what lies where in a file
//   mending.h    a damaged file
//   slots.h      places in a file, and every keyed operation on them
//   keys.h       how keys are made, and what lies under which
//   storedrecords.h  records of the design and the settings, field by field
//   replacingfile.h  a new file that takes the place of another when it is whole
//   keylists.h   sorted lists of record keys, walked item by item
//   answer.h     found, absent or failed
//   action.h     one user action over all files that it touches; who hears of it
//   sharedfiles.h  files that several machines have open; locks
//   questions.h  asking a person, or a test in its place
//   document.h   open files
//   value.h      values of fields
//   fields.h     fields and their options
//   references.h files that a file names
//   dependencies.h  which fields follow from which
//   relationships.h, missing.h  ways to other files; those that are not there
//   valuelists.h, samevalue.h   what is offered, and whether a value is one of it
//   rights.h, sight.h  passwords, privileges and groups; what the user may see of values made of others
//   guestrights.h  the same for users of other machines
//   scripts.h    stored scripts
//   contents.h   what containers and graphics hold, as values
//   items.h      what a file keeps once and names by a key: contents of fields, graphics,
//                references, definitions
//
// Nothing here knows a window.
#pragma once

#include "runtime/documents/action.h"
#include "runtime/documents/answer.h"
#include "runtime/documents/contents.h"
#include "runtime/documents/dependencies.h"
#include "runtime/documents/document.h"
#include "runtime/documents/fields.h"
#include "runtime/documents/guestrights.h"
#include "runtime/documents/items.h"
#include "runtime/documents/keylists.h"
#include "runtime/documents/keys.h"
#include "runtime/documents/mending.h"
#include "runtime/documents/questions.h"
#include "runtime/documents/references.h"
#include "runtime/documents/relationships.h"
#include "runtime/documents/replacingfile.h"
#include "runtime/documents/rights.h"
#include "runtime/documents/schema.h"
#include "runtime/documents/scripts.h"
#include "runtime/documents/sharedfiles.h"
#include "runtime/documents/slots.h"
#include "runtime/documents/storedrecords.h"
#include "runtime/documents/value.h"
#include "runtime/documents/valuelists.h"
