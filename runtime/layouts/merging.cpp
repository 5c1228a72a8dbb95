#include "runtime/layouts/merging.h"
#include "runtime/layouts/shown.h"

#include <algorithm>

namespace layouts {
namespace {

constexpr size_t KeySize = 15;

// The text between "<<" and ">>", when it names a field by its key.
std::optional<CatalogKey> decode(std::string_view code) {
    Text key;
    if (!LetterPairsToBytes(code, key, KeySize) || key.empty() || size_t(uint8_t(key[0])) != key.size() - 1)
        return {};
    CatalogKey field = SplitCatalogKey(std::string_view(key).substr(1));
    if (field.field.empty()) return {};
    return field;
}

// Calls use(start, end, inner text) for whatever stands between "<<" and ">>".
template <class Use> void forEachToken(std::string_view text, Use use) {
    for (size_t at = text.find("<<"); at != Text::npos; at = text.find("<<", at)) {
        const size_t end = text.find(">>", at + 2);
        if (end == Text::npos) return;
        at = use(at, end + 2, text.substr(at + 2, end - at - 2)) ? end + 2 : at + 1;
    }
}

// A styled text made of pieces of another one.
class Pieces {
public:
    explicit Pieces(const StyledText &from) : m_from(from) {}

    void copy(size_t start, size_t end) {
        if (start >= end) return;
        runs(m_from.styles, m_to.styles, start, end);
        runs(m_from.paras, m_to.paras, start, end);
        m_to.text.append(m_from.text, start, end - start);
    }
    // In the style of the place that it comes to, or in its own.
    void insert(const StyledText &piece, size_t at) {
        if (piece.text.empty()) return;
        if (piece.styles.empty())
            runs(m_from.styles, m_to.styles, at, at + 1);
        else
            runs(piece.styles, m_to.styles, 0, piece.text.size());
        if (m_to.text.empty()) runs(m_from.paras, m_to.paras, at, at + 1);
        m_to.text += piece.text;
    }
    bool atLineStart() const { return m_to.text.empty() || m_to.text.back() == '\r'; }
    StyledText take() { return std::move(m_to); }

private:
    template <class Runs> void runs(const Runs &from, Runs &to, size_t start, size_t end) {
        const int shift = int(m_to.text.size()) - int(start);
        for (size_t i = 0; i < from.size() && from[i].start < int(end); ++i) {
            if (i + 1 < from.size() && from[i + 1].start <= int(start)) continue;
            const int at = std::max(from[i].start, int(start)) + shift;
            if (!to.empty() && to.back().style == from[i].style) continue;
            if (!to.empty() && to.back().start == at) to.pop_back();
            to.push_back({at, from[i].style});
        }
    }

    const StyledText &m_from;
    StyledText m_to;
};

// A pair behind ":" begins the rest of an address, unless a blank follows.
bool isAddress(std::string_view text, size_t at) {
    return at > 0 && text[at - 1] == ':' && at + 2 < text.size() && text[at + 2] != ' ';
}

template <class Replace> StyledText replaceTokens(const StyledText &text, Replace replace) {
    Pieces pieces(text);
    size_t copied = 0;
    forEachToken(text.text, [&](size_t start, size_t end, std::string_view inner) {
        const std::optional<Text> with = replace(inner);
        if (!with) return false;
        pieces.copy(copied, start);
        pieces.insert({*with, {}, {}}, start);
        copied = end;
        return true;
    });
    pieces.copy(copied, text.text.size());
    return pieces.take();
}

} // namespace

std::vector<MergedField> mergedFields(std::string_view text) {
    std::vector<MergedField> fields;
    forEachToken(text, [&](size_t start, size_t end, std::string_view inner) {
        const std::optional<CatalogKey> field = decode(inner);
        if (field) fields.push_back({start, end, *field});
        return field.has_value();
    });
    return fields;
}

Text mergeToken(const CatalogKey &field) {
    const Bytes key = MakeCatalogKey(field);
    return "<<" + BytesToLetterPairs(Bytes(1, char(key.size())) + key) + ">>";
}

StyledText withMergedNames(Document &document, const StyledText &stored) {
    return replaceTokens(stored, [&](std::string_view inner) -> std::optional<Text> {
        const std::optional<CatalogKey> field = decode(inner);
        if (!field || !resolveField(document, *field, false)) return {};
        return "<<" + fieldName(document, *field) + ">>";
    });
}

StyledText withMergedKeys(Document &document, const StyledText &typed) {
    return replaceTokens(typed, [&](std::string_view inner) -> std::optional<Text> {
        const Answer<CatalogKey> field = findFieldByName(document, inner);
        if (!field) return {};
        return mergeToken(*field);
    });
}

StyledText withMergedFields(const StyledText &stored, const std::function<void(CatalogKey &)> &use) {
    return replaceTokens(stored, [&](std::string_view inner) -> std::optional<Text> {
        std::optional<CatalogKey> field = decode(inner);
        if (!field) return {};
        use(*field);
        return mergeToken(*field);
    });
}

StyledText merged(const StyledText &text, const std::function<StyledText(const Symbol &)> &value) {
    const std::string_view all = text.text;
    Pieces pieces(text);
    size_t copied = 0;
    for (size_t at = 0; at + 1 < all.size();) {
        Symbol symbol{all[at], {}, at};
        size_t end = at + 2;
        bool found = all[at] == all[at + 1] && std::string_view("#@:/|<").find(all[at]) != Text::npos;
        if (found && symbol.code == '/') found = !isAddress(all, at);
        if (found && symbol.code == '<') {
            const size_t close = all.find(">>", at + 2);
            const std::optional<CatalogKey> field =
                close == Text::npos ? std::nullopt : decode(all.substr(at + 2, close - at - 2));
            found = field.has_value();
            if (found) symbol.field = *field, end = close + 2;
        }
        if (!found) {
            ++at;
            continue;
        }
        pieces.copy(copied, at);
        const StyledText with = value(symbol);
        pieces.insert(with, at);
        // A line that holds an empty value only goes altogether.
        if (with.text.empty() && pieces.atLineStart() && end < all.size() && all[end] == '\r') ++end;
        copied = at = end;
    }
    pieces.copy(copied, all.size());
    return pieces.take();
}

} // namespace layouts
