// Making the objects of a layout, and asking what they show and do.
#pragma once

#include "runtime/commands/commands.h"
#include "runtime/design/editor.h"
#include "runtime/objects/objects.h"

namespace design {
using namespace commands;
using namespace objects;

// With the editor's tool, in points; a mere click gives the usual size. Asks what it shows, where that has to
// be known. The id of the new object, which is selected; 0 when it was given up.
int addDrawn(Editor &editor, Document &document, Point16 from, Point16 to);
// What a double click opens. `format`: its format in place of what it shows.
void openObject(Editor &editor, DocumentWindow &window, int id, bool format);
void makeButton(Editor &editor, Document &document); // of the selected object
// Asks which field the copy of a single one shows. By a distance, else as Editor::duplicateBy().
void duplicateSelected(Editor &editor, Document &document, std::optional<Place> by);
void removeSelected(Editor &editor,
                    bool keepsObjects); // objects; or the part, that one with what stands in it
void showObjectMenu(Editor &editor, DocumentWindow &window, Point16 at);

// The clipboard and drags: objects of this program, and what becomes one.
Failure copySelected(DocumentWindow &window);
Failure pasteIntoLayout(DocumentWindow &window);
bool takesParts(const Parts &parts);                                  // that are dragged over a layout
void dropParts(DocumentWindow &window, const Parts &parts, Place at); // in points; refusals are told
// The mouse has left the window with the selected objects: others get copies. Where it let them go, if that
// was in their own window after all.
std::optional<Place> dragSelected(DocumentWindow &window);

// A picture, a sound, an embedded object: at a point, else where the last click was, else in the body. It
// comes no larger than its part and the paper allow.
Failure addContents(DocumentWindow &window, const Contents &contents, std::optional<Place> at = {});
Failure addFile(DocumentWindow &window, const std::string &path, std::optional<Place> at = {});

// Embedded objects
void addEmbeddedCommands();
std::vector<Command> objectVerbs(); // what the selected one can do; none, when nothing such is selected

// ---- The questions. False: given up.
struct ButtonStep { // what a button does
    Text title = {};
    uint16_t code = 0;
    uint32_t options = 0;
    Bytes parameters = {}, name = {}; // one of them at most
};
bool askButton(Document &document, ButtonStep &step, bool titled = true); // its title too, if it has one
bool askField(Document &document, CatalogKey &field, bool *label = nullptr);
bool askPortal(Document &document, LaidObject &portal);

inline constexpr Command DuplicateObjects{23, 1};
void addDrawCommands();
void addObjectFormatCommands();
void formatObjectTexts(); // by the Format menu
void addCheckCommands();  // of the spelling
// What all that is selected in a text has in common becomes its object's own format.
void takeFormat(Document &document, EditRecord &text, documents::TextFormat &format);

} // namespace design
