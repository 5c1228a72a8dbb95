// Where pages go: a printer, or a PDF file.
#pragma once

#include "runtime/pages/pages.h"

#include <climits>

namespace pages {

// Without end() nothing is printed: what was sent so far is taken back.
class Output {
public:
    virtual ~Output() = default;
    // Failures: 809 the disk is full, 2010 no such printer, 800 and so on for the file.
    virtual Failure begin(const Text &title, const Sheet &sheet, int scale) = 0;
    // Makes copies of what it gets once. False: it wants the pages of each.
    virtual bool copies(int /*count*/, bool /*collated*/) { return false; }
    virtual Canvas *page() = 0; // a new one; null when it failed
    virtual Failure end() = 0;
    virtual Failure failure() const = 0;
};
std::unique_ptr<Output> toPdf(const std::string &path);
std::unique_ptr<Output> toPrinter(const Text &name); // empty: the computer's own choice
bool hasPrinter(const Text &name);

// The user's printer: the one that a person chose last for all files. Empty: none yet.
Text usualPrinter();
void setUsualPrinter(const Text &name); // empty: the computer's own choice of today
Text usualOrOwn();                      // the computer's own, as empty, where the usual one is not to be had

struct Range {
    int first = 1, last = INT_MAX;
    int copies = 1;
    bool collated = true;
};
// Failures: those of the pages and of the output; 1 when it was stopped; 604 when the range holds no page.
Failure print(Pages &pages, Output &output, const Text &title, const Options &options, const Range &range,
              Progress *progress = nullptr);

} // namespace pages
