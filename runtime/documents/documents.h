// The documents of the runtime: solution files, and what is kept in them.
//
//   slots.h      places in a file, and every keyed operation on them
//   keys.h       how keys are made, and what lies under which
//   records.h    the stored records, field by field
//   keylists.h   sorted lists of record keys, walked item by item
//
// Nothing here knows a window.
#pragma once

#include "runtime/documents/keylists.h"
#include "runtime/documents/keys.h"
#include "runtime/documents/records.h"
#include "runtime/documents/slots.h"
