// The value of a field, in the one form that the runtime passes around: from the file, through formulas and
// the record layer, to the screen and back.
#pragma once

#include "platform/toolbox/locale.h"
#include "platform/toolbox/textstyles.h"
#include "runtime/documents/answer.h"
#include "runtime/documents/slots.h"

#include <memory>

namespace documents {

class Contents;
class Document;

// Always as its file stores it: numbers, dates and times in the file's formats, fonts by the file's numbers,
// sizes in points. A container's text is the key of its item, or it has its contents with it, which whoever
// stores it enters into the file: see contents.h.
struct FieldValue {
    DataType type = TextType;
    StyledText text;
    // What of its styles the text has of its own; the rest follows the format in which it is shown. The low
    // bits are those of StyleMask, the high byte stands for paragraphs.
    uint16_t ownStyles = 0xFF0F;
    Document *home = nullptr; // whose formats, fonts and items these are; null: the program's own formats
    std::shared_ptr<const Contents> contents = {}; // of a container, not in any file yet

    bool isEmpty() const { return text.text.empty() && !contents; }
};

// The value as another file stores it; fonts that are new there are entered, in an Action. Items are not
// copied: that needs an Action, see items.h.
FieldValue inFile(const FieldValue &value, Document &target);

// Stored below a data key of a record: the text, and its styles and paragraphs where it has some.
Answer<FieldValue> readValue(Document &home, FileSlot &slot, std::string_view dataKey, DataType type);
Failure writeValue(FileSlot &slot, std::string_view dataKey,
                   const FieldValue &value); // an empty one is removed

} // namespace documents
