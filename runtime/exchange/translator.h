// What a translator library offers: a shared object SYSTEM/*.IMP beside the program that reads a type of file
// which the program does not know itself. It needs nothing of the program but this header.
//
//     extern "C" const char TranslatorDescription[] = "dBASE;DBF ,dbf";
//     extern "C" void TranslatorEntry(TranslatorBlock *block) { ... }
//
// The description is a name, a type of four characters and the endings of such files.
// One conversation goes on at a time: open, measure, fields, then values and rewinds in any order, close.
// Texts are UTF-8 and belong to whoever made them, until the next call.
#pragma once

#include <cstdint>

extern "C" {

struct TranslatorValue {
    // Counted from 1. The translator moves them on from the value before; all are 0 when it has to begin.
    int32_t record, field, repetition;
    uint8_t dataType; // 1 text, 2 number with a decimal point, 3 date, 4 time
    int16_t parts[3]; // of a date: month, day, year; of a time: hours, minutes, seconds
    const char *text; // as a person sees it, also of dates and times
    int32_t length;   // in bytes; 0 for an empty value
};

struct TranslatorSource {
    int32_t fields, records; // 0 records: not known
};

struct TranslatorField {
    uint8_t dataType, storageKind; // 1: a field with data; 0: one that the translator cannot read
    const char *name;              // ends with a zero
};

struct TranslatorBlock {
    int16_t code;      // what is wanted; the answer replaces it: 0 done, else as below
    int16_t message;   // number of an alert of the program; 1: the user has cancelled; 0: none
    int16_t fileError; // 0: none; -43: not found
    const char *path;  // in UTF-8, while the file opens; an answer with an error may name another one
    TranslatorValue value;
    TranslatorSource source;
    TranslatorField field;
};

enum TranslatorRequest : int16_t {
    TranslatorOpen = 200,
    TranslatorNextField = 201, // answers 304 with a field, 303 behind the last one, 350 to stop
    TranslatorNextValue = 202, // answers other than 0 behind the last one
    TranslatorClose = 203,
    TranslatorMeasure = 250,
    TranslatorRewind = 260
};
enum TranslatorAnswer : int16_t {
    TranslatorNoMoreFields = 303,
    TranslatorHasField = 304,
    TranslatorStops = 350
};

using TranslatorEntryPoint = void(TranslatorBlock *);
}
