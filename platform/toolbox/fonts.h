// Fonts by number. A number holds for this process only; what is stored goes through the document's font
// table.
#pragma once

#include <QString>
#include <QStringList>

namespace toolbox {

constexpr int16_t SystemFont = 0, ApplicationFont = 1;

// The number of a font, the same for every call with this name; names differing in case only are one font.
// A font that is not installed gets a number too and is drawn with a similar one.
int16_t fontNumber(const QString &name);
QString fontName(int16_t number); // empty for a number never given
// Has a font that is not installed drawn with that one, in place of what the desktop finds similar.
void substituteFont(int16_t missing, int16_t similar);
int16_t drawnFont(int16_t number); // the font itself, or what stands for it
bool isFontInstalled(int16_t number);
QStringList installedFonts(); // in alphabetical order, without the system's internal ones

} // namespace toolbox
