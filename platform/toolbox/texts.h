// The runtime's texts: what is stored in a solution file, and what layouts, formulas and scripts work on.
//
// A Text holds one byte a character, in the internal character set. Positions in a text, and the style runs
// and paragraphs that refer to them, count these bytes. Lines end with CR (13). Texts become QStrings only at
// the screen, at the clipboard and outside a file name.
#pragma once

#include <QString>

#include <cstddef>
#include <string>
#include <string_view>
#include <utility>

namespace toolbox {

using Text = std::string;

// Characters of the internal set that have a meaning to the program.
constexpr char NotEqualSign = '\xAD', LessOrEqualSign = '\xB2', GreaterOrEqualSign = '\xB3';
constexpr char CheckMark = '\xC3', Ellipsis = '\xC9', HardBlank = '\xCA', TypedReturn = '\xA6';
constexpr char LeftQuote = '\xD2', RightQuote = '\xD3', LeftApostrophe = '\xD4', RightApostrophe = '\xD5';

// Every character becomes exactly one QChar, CR becomes '\n'; so positions stay the same.
QString toQString(std::string_view text);
// Line ends of any kind become CR. A character the internal set lacks becomes its nearest form ("½" -> "1/2",
// "ć" -> "c"), else "?"; an invisible one is left out; only such characters can change the length.
Text toText(QStringView text);

// Other character sets, byte for byte (no change of line ends). Codes below 128 are the same in all of them.
enum TextMapping {
    ToWindows = 0,
    FromWindows = 1,
    ToSpreadsheet = 2,
    FromSpreadsheet = 3,
    ToDos = 4,
    FromDos = 5,
};
Text MapText(std::string_view text, TextMapping mapping);

// Upper, lower, or the first letter of each word upper and the rest lower. Accents are kept.
enum LetterCase { UpperCase = 0, LowerCase = 1, TitleCase = 2 };
Text VIUChangeCase(std::string_view text, LetterCase letterCase);
Text UpperString(std::string_view text);

// Order of texts for people: letters before accents before case. One order serves lists, formulas, sorting
// and indexes. The plain bytes of two keys compare as the texts do. Round apostrophes, as other programs
// write them, are the same as the one that keyboards have.
Text CollationKey(std::string_view text);
int IUMagString(std::string_view a, std::string_view b); // below 0, 0, above 0
// Names: case ignored, all else significant.
bool EqualString(std::string_view a, std::string_view b);
// Values: 0 when equal but for case and the form of apostrophes, else 1.
int IUMagIDString(std::string_view a, std::string_view b);
// Without the blanks and returns at its end. Values that look the same then are the same, wherever they are
// searched, matched, listed or grouped.
std::string_view visible(std::string_view text);

// The form in which names of fields, layouts, scripts, value lists and relationships are compared: case
// folded, runs of blanks made one, a blank at the end removed. A leading blank stays.
Text NormalizeNameKey(std::string_view name);

// The word that holds the character at `position`, or the next one after it: its start and end. An empty
// range at the end of the text when no word follows.
std::pair<size_t, size_t> VIUFindWordEx(std::string_view text, size_t position);

// A text longer than `maximum` becomes its beginning and "...", `maximum` characters in all.
Text PStrTruncateEllipsis(std::string_view text, size_t maximum);
void PStrTrimTrailingBlanks(Text &text);
void ReplaceAll(Text &text, std::string_view pattern, std::string_view replacement);

// Lines, as value lists and fields with several chosen values use them.
size_t CountTextLines(std::string_view text); // a CR at the very end starts no further line
// Walks lines: n of 1 and more counts from the line at `position`, 0 reads the line before it again, -1 the
// one before that. `position` comes to stand behind the line. Reading on at the end of the text answers false
// and makes it EndOfLines, from which 0 gives the last line.
constexpr size_t EndOfLines = Text::npos;
bool GetTextLine(std::string_view text, int n, size_t &position, Text &line);
struct FoundLine {
    size_t start = Text::npos; // npos when no line equals the text
    int number = 0;            // from 1
};
// The first line that looks like `line` but for case; with `remove` it is taken out, its CR included.
FoundLine FindLine(std::string_view line, Text &text, bool remove = false);

// Bytes written as pairs of the letters A to P behind a marker, for places that hold only printable texts.
Text BytesToLetterPairs(std::string_view bytes);
// False, and `bytes` unchanged, for a text that is no such writing or holds more than `size` bytes.
bool LetterPairsToBytes(std::string_view text, Text &bytes, size_t size);

} // namespace toolbox
