// Compiled formulas: operands first, then what is done with them.
#pragma once

#include "runtime/formulas/formulas.h"

namespace formulas {

// clang-format off
enum Opcode : uint8_t {
    Add, Subtract, Multiply, Divide, Negate,
    TextConstant,   // a length byte and the text
    NumberConstant, // 8 bytes
    FieldOperand,   // a field's key: one element
    FieldArgument,  // the same, for a function that takes the field and not its value
    ByteConstant,   // one byte
    ListMarker,     // before the arguments of a function that takes any number of them

    // Only on the compiler's stack of operators
    ArgumentSlot, Separator, Parenthesis, ClosingParenthesis, StackBottom, FormulaEnd,

    Equal, NotEqual, Greater, GreaterOrEqual, Less, LessOrEqual,
    And, Or, Not, ExclusiveOr, Power, Concatenate,

    Absolute, ArcTangent, Average, Case, Choose, Cosine, Count, Date, DateToText, Day, DayName, DayOfWeek,
    DayOfYear, Degrees, Exact, Exponential, First, FutureValue, Repetition,
    SummaryValue, // two field operands follow
    Hour, If, Integer, IsEmpty, IsValid, Last, Left, LeftWords, Length, Logarithm, Logarithm10, Lower, Maximum,
    Middle, MiddleWords, Minimum, Minute, Modulo, Month, MonthName, NetPresentValue, NumberToTextOf,
    PatternCount, Pi, Payment, Position, Proper, PresentValue, Radians, Random, Replace, Right, RightWords,
    Round, Second, Sign, Sine, SquareRoot, Status, Deviation, DeviationOfAll, Substitute, Sum, Tangent,
    TextToDateOf, TextToNumberOf, TextToTimeOf, Time, TimeToText, Today, Trim, Truncate, Upper, WeekOfYear,
    WeekOfYearFrom, WordCount, Year,

    External = 124, // the first of those that other folders add, see Asks
    OpcodeCount = 137
};
// clang-format on
static_assert(SummaryValue == 48 && Status == 87 && Year == 105);

struct Instruction {
    uint8_t opcode = 0;
    std::string_view operand; // the text, the number, or the key element of a field
    std::string_view second;  // the summary function's break field
};
// Takes the first instruction off the code. False at its end, and where it breaks off.
bool takeInstruction(std::string_view &code, Instruction &instruction);

} // namespace formulas
