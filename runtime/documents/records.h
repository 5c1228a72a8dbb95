#pragma once
#include "runtime/documents/storedrecords.h"
