// The words of formulas, from the program's resources.
#pragma once

#include "runtime/formulas/formulas.h"

#include <array>

namespace formulas {

struct Template {
    Text name;
    Text text; // "Arrotonda (numero, decimali)"
    uint8_t opcode = 0;
    int separators = 0; // between the arguments that there must be
    bool parentheses = false;
    bool list = false; // takes any number of further arguments
};

struct Selector {
    Text name;
    uint8_t code = 0;
};

struct Vocabulary {
    std::vector<Template> functions; // as listed, in alphabetical order
    std::array<Text, 4> operators;   // and, or, exclusive or, not
    std::vector<Selector> selectors; // what the status function can be asked for
    Text unknown;                    // in place of a name that there is not

    // Case and blanks do not count.
    const Template *function(std::string_view name, bool parentheses) const;
    const Selector *selector(std::string_view name) const;
    const Template *function(uint8_t opcode) const;
    const Selector *selector(uint8_t code) const;
};
const Vocabulary &vocabulary(Names names);

} // namespace formulas
