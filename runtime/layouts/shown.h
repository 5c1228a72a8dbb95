// Values as texts for the screen: what drawing needs of it.
#pragma once

#include "runtime/layouts/layouts.h"

namespace layouts {

// The text of a number, date or time in an object's format. True: in the colour for negative numbers.
bool formatNumber(Text &text, const NumberFormat &format, const IntlFormats &from, const IntlFormats &to);
void formatDate(Text &text, const DateFormat &format, const IntlFormats &from, const IntlFormats &to,
                const IntlNames &names);
void formatTime(Text &text, const TimeFormat &format, const IntlFormats &from);

const IntlFormats &formatsOf(const Document *document);
const IntlNames &namesOf(const Document *document);

// A stored text in fonts of this machine and sizes for the zoom. What it does not have of its own comes from
// the format.
StyledText onScreen(const FieldValue &value, const TextFormat &format, Document *display, double zoom);

struct Symbol {
    char code = 0; // '<' a field, '#' the page, '@' the record's number, '/' today, ':' now, '|' the user
    CatalogKey field;
    size_t at = 0; // in the text
};
// The text with its merged values.
StyledText merged(const StyledText &text, const std::function<StyledText(const Symbol &)> &value);

} // namespace layouts
