// The dialog in which people write a formula.
#pragma once

#include "runtime/dialogs/dialogs.h"
#include "runtime/formulas/formulas.h"

namespace commands {

// What the formula is for, beyond its text.
struct FormulaUse {
    enum Kind { Value, Definition, Validation, AutoEnter } kind = Value;
    documents::Text field = {};  // its name, for the dialog's head
    documents::Bytes owner = {}; // the field that the formula works out: it must not read itself
    documents::DataType type = documents::TextType; // of the result
    // All but Value: options that are chosen beside the formula. Of a Definition also the result's type, its
    // repetitions and how it is stored.
    documents::FieldDefinition *definition = nullptr;
    // Opened by a button of a Definition, once the formula compiles.
    std::function<void(const formulas::Formula &)> askStorage = {};
};

// False when they gave it up: the formula, and the definition, are as before then. The formula compiles.
bool askFormula(documents::Document &document, formulas::Formula &formula, const FormulaUse &use = {});

// Functions of plug-ins: their names below that of the plug-in.
struct FunctionGroup {
    documents::Text name;
    std::vector<documents::Text> functions;
};
extern std::function<std::vector<FunctionGroup>()> pluginFunctions;

} // namespace commands
