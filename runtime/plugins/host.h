// The libraries, and what a call lets them do. Private to this folder.
#pragma once

#include "runtime/plugins/plugins.h"

namespace plugins {

const TBRoutines &routines();

// Functions for formulas run in the midst of an action or of drawing: they only read. So does everyone while
// a person is being asked something.
class ReadingOnly {
public:
    ReadingOnly() { ++depth; }
    ~ReadingOnly() { --depth; }
    ReadingOnly(const ReadingOnly &) = delete;
    ReadingOnly &operator=(const ReadingOnly &) = delete;
    static bool isOn() { return depth > 0 || Action::current() || dialogs::isDialogUp(); }

private:
    static inline int depth = 0;
};

// Bytes that plug-ins share with the program.
TBHandle newHandle(std::string bytes = {});
std::string *handleBytes(TBHandle handle); // null: there is none
void disposeHandle(TBHandle handle);

// Keys of records as numbers, and back.
TBRecord recordNumber(const Bytes &key);
Bytes recordKey(TBRecord number);

int32_t give(const Text &text, char *buffer, int32_t size); // as TBRoutines tells it
int32_t giveUtf8(const std::string &text, char *buffer, int32_t size);
Text take(const char *text);

const Text &calledPlugin(); // its id
void addMenuItems();

// Each fills its part of the table.
void addMemoryRoutines(TBRoutines &all);
void addDocumentRoutines(TBRoutines &all);
void addRecordRoutines(TBRoutines &all);

} // namespace plugins
