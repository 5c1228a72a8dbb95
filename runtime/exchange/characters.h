// Character sets of exchanged texts.
#pragma once

#include "platform/toolbox/texts.h"

#include <cstdint>

namespace exchange {
using namespace toolbox;

// The numbers are stored with the import and export settings of solution files.
enum CharacterSet : uint8_t { WindowsSet = 0, DosSet = 1, InternalSet = 2, WorksheetSet = 3, Utf8Set = 4 };

// Line ends within a value are the formats' own business: control characters pass unchanged.
Text fromSet(std::string_view bytes, CharacterSet set);
std::string toSet(std::string_view text, CharacterSet set);

constexpr std::string_view Utf8Mark = "\xEF\xBB\xBF"; // at the start of a file

// Whether bytes are meant as UTF-8: most of what lies beyond ASCII is valid. They may end within a character,
// and some programs cut one in half.
bool isUtf8Text(std::string_view bytes);

} // namespace exchange
