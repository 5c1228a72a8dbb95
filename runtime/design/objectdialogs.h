// Making the objects of a layout, and asking what they show and do.
#pragma once

#include "runtime/commands/commands.h"
#include "runtime/design/editor.h"

namespace design {
using namespace commands;

// With the editor's tool, in points; a mere click gives the usual size. Asks what it shows, where that has to be known.
// The id of the new object, which is selected; 0 when it was given up.
int addDrawn(Editor &editor, Document &document, const Rect16 &rect);
// What a double click opens. `format`: its format in place of what it shows.
void openObject(Editor &editor, DocumentWindow &window, int id, bool format);
void removeSelected(Editor &editor); // objects, or the part
void showObjectMenu(Editor &editor, DocumentWindow &window, Point16 at);
void askPart(Editor &editor, Document &document); // the selected one's kind and how it breaks pages
void addNewPart(Editor &editor, Document &document);

// The clipboard: objects of this program, pictures and texts of others.
Failure copySelected(DocumentWindow &window);
Failure pasteIntoLayout(DocumentWindow &window);

// ---- The questions. False: given up.
struct ButtonStep { // what a button does
    Text title = {};
    uint16_t code = 0;
    uint32_t options = 0;
    Bytes parameters = {}, name = {}; // one of them at most
};
bool askButton(Document &document, ButtonStep &step);
bool askField(Document &document, CatalogKey &field, bool *label = nullptr);
bool askPortal(Document &document, LaidObject &portal);

void addDrawCommands();
void addObjectFormatCommands();
void formatObjectTexts(); // by the Format menu

} // namespace design
