// Formats of the selected objects; with nothing selected those that new objects will get.
#pragma once

#include "runtime/design/editor.h"
#include "runtime/dialogs/dialogs.h"

namespace design {

using Fits = bool (*)(const LaidObject &);
bool isField(const LaidObject &object);
// Somebody has made a text's box larger than it needs: the bar of a title, say. It only grows.
bool isRoomy(Document &document, const LaidObject &text);

// Of the first one that fits, members of groups too; absent when none does.
std::optional<LaidObject> formatsOf(const Editor &editor, Document &document, Fits fits);
void eachFormat(const Editor &editor, Document &document, Fits fits,
                const std::function<void(const LaidObject &)> &use);
// One action. Locked ones stay as they are, which is told. Texts take the room that they need then. What
// is done to an object that has just been made is done for later ones too.
void changeFormats(Editor &editor, Document &document, Fits fits,
                   const std::function<void(LaidObject &)> &use);

void changeDefaults(Document &document, const std::function<void(DefaultTextFormat &)> &change);

void nameFor(const Editor &editor,
             dialogs::Dialog &dialog); // that changes formats: says so when it is for new objects

bool hasLine(const GraphicAttributes &box);
Colour lineColour(const GraphicAttributes &box); // that it has, or would get: a new line is seen
void giveLine(GraphicAttributes &box);           // one that has a line keeps it

// Lines and fills chosen from palettes: of objects, fills also of the selected part.
enum class Look : uint8_t { LineWidth, LineColour, LinePattern, FillColour, FillPattern };
constexpr int LineWidths[] = {0, -1, 1, 2, 3, 4, 6, 8}; // as their menu has them: none, the thinnest, points
void setLook(Editor &editor, Document &document, Look look, int choice); // from 1, as in the palettes
int lookOf(const Editor &editor, Document &document, Look look);         // 0: none of them

} // namespace design
