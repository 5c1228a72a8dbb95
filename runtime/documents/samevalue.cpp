#include "runtime/documents/samevalue.h"

namespace documents {

using namespace toolbox;

namespace {

// One text for all ways to write a value.
Text plain(DataType type, const IntlFormats &formats, const Text &text) {
    int32_t value = 0;
    if (type == NumberType) {
        const NumberRec number = Intl_NumStrToNRec(text, formats);
        return number.status == NumberRec::Good ? number.text : text;
    }
    return Intl_StrToInt(type, text, formats, value) ? std::to_string(value) : text;
}

} // namespace

FoundLine findValue(DataType type, const IntlFormats &formats, const Text &choice, Text &values,
                    bool remove) {
    if (type != DateType && type != TimeType && type != NumberType) return FindLine(choice, values, remove);
    const Text wanted = plain(type, formats, choice);
    Text line;
    for (size_t at = 0; GetTextLine(values, 1, at, line);)
        if (plain(type, formats, line) == wanted) return FindLine(line, values, remove);
    return {};
}

} // namespace documents
