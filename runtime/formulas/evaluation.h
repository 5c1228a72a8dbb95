// One evaluation: its stack of values, and what every function does with them.
#pragma once

#include "runtime/formulas/code.h"

namespace formulas {

// Where a value comes from decides whether a formula has a result at all.
enum Validity : uint8_t {
    Empty,
    Valid,    // from data
    Constant, // from constants alone
    Invalid,
    Marker,   // of a list of arguments
    Argument, // a field itself: its key is the text
};

struct Entry {
    double number = 0;
    Text text;
    bool isText = false; // else the number holds; a container's text is its item's key
    uint8_t type = 0;    // as DataType; 0: a number without a type
    Validity validity = Empty;
    Document *home = nullptr; // whose formats and items these are

    bool hasValue() const { return validity == Valid || validity == Constant; }
    bool isContainer() const { return type == ContainerType; }
};

constexpr size_t LongestText = 64000;

struct Evaluation {
    Document &document;
    Values &values;
    const Wanted &wanted;
    const IntlFormats &formats;
    std::vector<Entry> stack;
    // Fields read so far, by their key in the code: most formulas ask for them more than once.
    std::vector<std::pair<std::string_view, Entry>> known = {};
    Failure failure = {};
    bool stopped = false; // there will be no result

    Entry &top(size_t below = 0) { return stack[stack.size() - 1 - below]; }
    Entry &push(uint8_t type, Validity validity);
    void pop() { stack.pop_back(); }
    Validity merged(Validity a, Validity b) const; // of what is made of two values
    // The top entry goes; the one below it takes both validities.
    void mergeDown();
    void endTooLong(); // a text would pass the longest one
    // The place of the marker before a list of arguments. Damaged code may have none: it stops the
    // evaluation.
    size_t listStart();

    // The entry as a number or a text from now on.
    double &number(Entry &entry);
    Text &text(Entry &entry);
    bool test(Entry &entry); // true unless nearly zero
    int32_t integer(Entry &entry);

    void setNumber(Entry &entry, double number, uint8_t type = NumberType);
    void setText(Entry &entry, Text text, uint8_t type = TextType);
    // A field's value; absent becomes invalid.
    void setValue(Entry &entry, const Answer<FieldValue> &value);
    bool read(Entry &entry, const FieldValue &value); // false when it is not of its type
};

bool isNearlyZero(double number);
double asSeen(double number); // to 15 digits: 2.05 * 3600 is 7380, not a little less
// As compareItems(); an empty container equals another empty one only.
int compareContainers(const Entry &a, const Entry &b);

// What an opcode does. `arguments` stand on the stack, the first one deepest; functions of lists have the
// marker of the list, or a field argument, among them and look for it.
struct Operation {
    int arguments = 0;
    void (*run)(Evaluation &) = nullptr; // null: nothing can do that
    bool list = false;
};
using Operations = std::array<Operation, OpcodeCount>;
void addOperators(Operations &operations);
void addMathematics(Operations &operations);
void addTexts(Operations &operations);
void addDates(Operations &operations);
void addAggregates(Operations &operations);
void addProgram(Operations &operations); // status, design functions, plug-ins

} // namespace formulas
