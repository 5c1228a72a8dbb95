// What people type to look for records: in find mode, in scripts and for tbquery alike.
//
// Texts. Every word must be there, wherever it stands. Capitals and accents never count.
//     ros mar            a word that begins with "ros", and one that begins with "mar"
//     =rossi             the whole word; so is one in front of a comma: rossi, anna
//     ==mario rossi      the whole text, or a whole line of it
//     "san marco"        these characters one after the other, from the beginning of a word
//     r@ssi   *ini       @ is any one character, * any number of them; both stay within a word
// In quotes, signs have no meaning: "mario@rossi.it".
//
// Fields of every kind.
//     =                  no value
//     *                  any value
//     100                this number, date or time; 12/2024 and 2024 are dates with all their days
//     >100  >=100  <100  <=100       also with ≥ and ≤
//     1...10             from the first to the last, these included
//     !                  what another record has too
//     ?                  in a number, date or time field: something else
//     //                 in a date field today, also //...31/12/2030
// Comparisons look at whole lines of texts. What they compare with stands for all that begins like it: c is
// in a...c with "Carla", and so is all of 2024 in <=2024.
#pragma once

#include "runtime/documents/value.h"

#include <unordered_map>
#include <vector>

namespace records {
using namespace documents;

struct Piece { // one of several things that must all be true of a field
    enum Kind : uint8_t {
        Nothing, // nobody can have it: "abc" for a number
        Empty,
        NotEmpty,
        Duplicate,
        Invalid,
        Word,   // a word between `from` and `until`, as the index has them
        Value,  // the same of a line, a number, a date, a time
        Pattern // a text with `pattern` in it
    };
    Kind kind = Nothing;
    Bytes from = {}, until = {}; // the first one that counts, and the first behind them; empty: no end
    // In the weights of CollationKey, with \0 for @ and \1 for *. `from` and `until` are of its first word
    // then, if it begins with one.
    Bytes pattern = {};
    bool atStart = false; // only from the beginning of a word
    bool toEnd = false;   // only up to the end of one
    bool whole = false;   // only a whole line
    // What `from` alone tells too, where both ends come from one text: what begins with its weights, or has
    // just these.
    enum Like : uint8_t { Between, Begins, Equals } like = Between;
};
using Criterion = std::vector<Piece>; // of blanks alone: empty, it asks for nothing

// `formats`: those that the text is typed in. 500 no date, 501 no time, 502 no number; 508: // with something
// behind it.
Answer<Criterion> parseCriterion(std::string_view text, DataType type, const IntlFormats &formats);

bool isQuote(char c); // straight or curly

// Value lists offer texts such as "> 65 anni", which people choose to find them as they stand. The whole
// line, for a text that begins as a comparison; else empty.
Criterion lineCriterion(std::string_view text, DataType type);

// The same criterion as people with other formats type it: signs stay, what stands between them changes.
Text criterionInFormats(DataType type, const IntlFormats &from, const IntlFormats &to, std::string_view text);

// Whether a record with these values (the repetitions of a field) is one. Of a Duplicate only that it has a
// value.
bool holds(const Criterion &criterion, const std::vector<FieldValue> &values, DataType type);
bool holds(const Piece &piece, const std::vector<FieldValue> &values, DataType type);
// The first level of CollationKey, character by character: capitals and accents do not count.
const Bytes &weightOf(char c);

// The same for the stored texts of one field, record after record: it tells most of them at a glance.
class Sieve {
public:
    Sieve(Document &home, DataType type, const Criterion &criterion)
        : m_home(home), m_type(type), m_criterion(criterion) {}
    bool holds(std::string_view text);

private:
    bool holds(const Piece &piece, std::string_view text);

    Document &m_home;
    const DataType m_type;
    const Criterion &m_criterion;
    std::unordered_map<Text, bool> m_known; // texts that come again and again
    Text m_text;
};

} // namespace records
