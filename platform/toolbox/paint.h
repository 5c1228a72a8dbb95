// What shapes and texts are drawn with: colours and patterns, as they are stored.
#pragma once

#include <array>
#include <cstdint>

namespace toolbox {

using Colour = uint32_t; // 0x00BBGGRR, the form that is stored
constexpr Colour Black = 0, White = 0xFFFFFF;

// Eight rows of eight dots; a set bit takes the fore colour, a clear one the back colour.
using Pattern = std::array<uint8_t, 8>;
namespace Patterns {
constexpr Pattern Black{255, 255, 255, 255, 255, 255, 255, 255}, White{},
    DarkGray{0x77, 0xDD, 0x77, 0xDD, 0x77, 0xDD, 0x77, 0xDD},
    Gray{0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55},
    LightGray{0x88, 0x22, 0x88, 0x22, 0x88, 0x22, 0x88, 0x22};
}

} // namespace toolbox
