// The program's palette, and the colours that stored formats and drawing ask for.
#pragma once

#include "platform/toolbox/canvas.h"

#include <vector>

namespace toolbox {

// The palette: 88 colours in rows of 11. Positions count from 1, as menus show them.
constexpr int PaletteColours = 88, PaletteColumns = 11;
Colour PaletteColourAt(int position);    // a dark gray for no place at all
int PaletteIndexOfColour(Colour colour); // 2 for a colour that is not in the palette
std::vector<QImage> PaletteSwatches(int side, bool withOwn = false); // a square of each, for menus
// Other colours get places behind the palette when they are met, so that showing one there does not change
// it.
int PlaceOfColour(Colour colour);

Colour LightenColour(Colour colour, int amount); // each component, by up to 255
Colour DarkenColour(Colour colour, int amount);
bool IsDarkColour(Colour colour); // black is nearer than white to the eye

// Sets the fore colour, and a back colour that stands out, for a stored colour and the pattern it is drawn
// with. False when nothing would be seen, on paper without colours: then draw with the white pattern.
bool SetDrawColor(Canvas &canvas, Colour colour, int pattern);
bool SetForeColourWithContrast(Canvas &canvas, Colour colour, int pattern);

} // namespace toolbox
