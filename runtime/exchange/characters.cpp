#include "runtime/exchange/characters.h"

#include <QStringDecoder>
#include <algorithm>

namespace exchange {
namespace {

bool isAscii(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return uint8_t(c) < 0x80; });
}

// Line by line, as toText() would make every line end a CR.
Text fromUtf8(std::string_view bytes) {
    const QString text = QString::fromUtf8(bytes.data(), qsizetype(bytes.size()));
    Text result;
    qsizetype start = 0;
    for (qsizetype i = 0; i <= text.size(); ++i) {
        if (i < text.size() && text[i] != u'\n' && text[i] != u'\r') continue;
        result += toText(QStringView(text).sliced(start, i - start));
        if (i < text.size()) result += char(text[i].unicode());
        start = i + 1;
    }
    return result;
}

std::string toUtf8(std::string_view text) {
    std::string result;
    for (size_t start = 0; start <= text.size();) {
        const size_t end = std::min(text.find('\r', start), text.size());
        result += toQString(text.substr(start, end - start)).toStdString();
        if (end < text.size()) result += '\r';
        start = end + 1;
    }
    return result;
}

} // namespace

Text fromSet(std::string_view bytes, CharacterSet set) {
    if (isAscii(bytes)) return Text(bytes);
    switch (set) {
    case DosSet:
        return MapText(bytes, FromDos);
    case InternalSet:
        return Text(bytes);
    case WorksheetSet:
        return MapText(bytes, FromSpreadsheet);
    case Utf8Set:
        return fromUtf8(bytes);
    default:
        return MapText(bytes, FromWindows);
    }
}

std::string toSet(std::string_view text, CharacterSet set) {
    if (isAscii(text)) return std::string(text);
    switch (set) {
    case DosSet:
        return MapText(text, ToDos);
    case InternalSet:
        return std::string(text);
    case WorksheetSet:
        return MapText(text, ToSpreadsheet);
    case Utf8Set:
        return toUtf8(text);
    default:
        return MapText(text, ToWindows);
    }
}

bool isUtf8Text(std::string_view bytes) {
    QStringDecoder decoder(QStringDecoder::Utf8); // waits for the rest of a character that ends too early
    const QString text = decoder.decode(QByteArrayView(bytes.data(), qsizetype(bytes.size())));
    const auto beyondAscii = std::ranges::count_if(text, [](QChar c) { return c.unicode() >= 0x80; });
    return beyondAscii > 2 * text.count(QChar::ReplacementCharacter);
}

} // namespace exchange
