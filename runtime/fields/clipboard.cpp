// Cut, copy and paste; what containers hold.
#include "runtime/fields/edit.h"

#include "platform/toolbox/clipboard.h"

#include <algorithm>

namespace fields {
namespace {

constexpr const char *Pictures[] = {"GIFf", "JPEG", "PICT", "BIT "};
const std::string TextPart = "TEXT", StylePart = "styl", ParagraphPart = "para";

int16_t copyText() {
    Edit &e = edit();
    const auto [start, end] = e.kind == Edit::Typed ? e.text->QTEGetSelRange() : std::pair(0, EndOfText);
    StyledText text = e.text->QTECopyData(start, end);
    if (text.text.empty() || start == end) return NothingThere;
    Parts parts;
    parts.put(TextPart, text.text);
    if (e.isText() && !text.styles.empty()) parts.put(StylePart, SwapStyleScrap(text.styles));
    if (e.isText() && !text.paras.empty()) parts.put(ParagraphPart, QTESwapParaScrap(text.paras));
    PutScrap(parts);
    return 0;
}

// Lines end differently elsewhere. A number or a date is one line.
Text cleaned(Text text, bool lines) {
    ReplaceAll(text, "\r\n", "\r");
    std::ranges::replace(text, '\n', '\r');
    std::erase(text, '\0');
    if (lines) return text;
    while (!text.empty() && text.back() == '\r') text.pop_back();
    std::ranges::replace(text, '\r', ' ');
    return text;
}

StyledText pasted(const Parts &parts, bool withStyles) {
    Edit &e = edit();
    StyledText text{cleaned(parts.get(TextPart).value_or(""), e.isText()), {}, {}};
    if (!withStyles || !e.isText() || e.host->findMode()) return text;
    SwapStyleScrap(parts.get(StylePart).value_or(""), text.styles);
    QTESwapParaScrap(parts.get(ParagraphPart).value_or(""), text.paras);
    return text;
}

// ---- Containers

int16_t copyContents() {
    Edit &e = edit();
    const Answer<FieldValue> value = getValue(e.record(), e.field);
    if (!value || value->isEmpty()) return NothingThere;
    const Answer<Contents> contents = contentsOf(*value);
    if (!contents) return contents.failed() ? contents.failure().code : NothingThere;
    Parts parts;
    for (const ItemPart &part : contents->parts()) parts.put(part.type, part.data);
    PutScrap(parts);
    return 0;
}

// Embedded objects go with what belongs to them.
constexpr const char *ObjectParts[] = {"OLER", "EMBO", "OLEP", "PICT"};

int16_t pasteContents(const Parts &parts) {
    if (parts.has("EMBO")) {
        Item item;
        for (const char *type : ObjectParts)
            if (std::optional<Bytes> data = parts.get(type)) item.push_back({type, std::move(*data)});
        return ActiveEdit::setContents(Contents(std::move(item)));
    }
    for (const char *type : Pictures) {
        const std::optional<Bytes> data = parts.get(type);
        if (!data || data->empty()) continue;
        const bool file = type == Pictures[3];
        return ActiveEdit::setContents(file ? Contents::picture(*data) : Contents({{type, *data}}));
    }
    return NothingThere;
}

} // namespace

int16_t ActiveEdit::setContents(const Contents &contents) {
    Edit &e = edit();
    if (e.kind != Edit::Container || !e.writable) return NotWritable;
    Action action;
    Failure failure;
    RecordCursor record = e.record();
    const bool begins = record.record().empty() && record.master();
    if (begins) failure = beginEdit(record);
    if (!failure) failure = setValue(record, e.field, contentsValue(contents));
    if (!failure) failure = action.commit();
    if (failure) return failure.code;
    if (begins) e.records.back() = {record, true};
    e.host->redraw(e.host->area());
    return 0;
}

int16_t ActiveEdit::copy() {
    Edit &e = edit();
    if (e.kind == Edit::Container) return copyContents();
    return e.text ? copyText() : NothingThere;
}

int16_t ActiveEdit::cut() {
    Edit &e = edit();
    if (!isWritable()) return NotWritable;
    if (const int16_t code = copy()) return code;
    if (e.kind == Edit::Container) return setContents({});
    changeSelection(Undo::Cut, [&] { e.text->QTEDelete(false); });
    return 0;
}

int16_t ActiveEdit::paste(bool withStyles) {
    Edit &e = edit();
    if (!isWritable()) return NotWritable;
    const Parts parts = GetScrap();
    if (e.kind == Edit::Container) return pasteContents(parts);
    const StyledText text = pasted(parts, withStyles);
    if (text.text.empty()) return NothingThere;
    changeSelection(Undo::Paste, [&] { e.text->QTEInsert(text, false); });
    return 0;
}

bool ActiveEdit::canPaste() {
    if (!isWritable()) return false;
    const Parts parts = GetScrap();
    if (edit().kind != Edit::Container) return parts.has(TextPart);
    return std::ranges::any_of(Pictures, [&](const char *type) { return parts.has(type); });
}

} // namespace fields
