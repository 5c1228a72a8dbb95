// The program's palette, and the colours that stored formats and drawing ask for.
#pragma once

#include "platform/toolbox/canvas.h"

#include <vector>

namespace toolbox {

// The palette: 88 colours in rows of 11. Positions count from 1, as menus show them.
constexpr int PaletteColours = 88, PaletteColumns = 11;
Colour PaletteColourAt(int position);    // a dark gray beyond the end
int PaletteIndexOfColour(Colour colour); // 2 for a colour that is not in the palette
std::vector<QImage> PaletteSwatches(int side); // a square of each, for menus

Colour LightenColour(Colour colour, int amount); // each component, by up to 255
Colour DarkenColour(Colour colour, int amount);
bool IsDarkColour(Colour colour); // black is nearer than white to the eye

// Sets the fore colour, and a back colour that stands out, for a stored colour and the pattern it is drawn
// with. False when nothing would be seen, on paper without colours: then draw with the white pattern.
bool SetDrawColor(Canvas &canvas, Colour colour, int pattern);
bool SetForeColourWithContrast(Canvas &canvas, Colour colour, int pattern);

} // namespace toolbox
