// Cut, copy and paste: texts, and what containers hold, in the best form that both sides know.
#include "runtime/fields/edit.h"

#include "platform/toolbox/clipboard.h"
#include "platform/toolbox/fonts.h"
#include "platform/toolbox/pictures.h"
#include "runtime/documents/references.h"

#include <QBuffer>
#include <QFile>
#include <QMimeDatabase>
#include <QUrl>
#include <algorithm>

namespace fields {
namespace {

const std::string TextPart = "TEXT", StylePart = "styl", ParagraphPart = "para", OwnStylesPart = "TBST",
                  FieldFont = "FFNT", FieldStyle = "FSTY", FieldParagraph = "FPAR", FilePart = "OFN ",
                  SeveralFiles = "OFNS", AnyPicture = "BIT ";
constexpr int16_t OneFileOnly = 4210;
constexpr char ShortDash = '\xD0', LongDash = '\xD1', BetweenRepetitions = '\x1D';

// Embedded objects go with what belongs to them.
constexpr const char *ObjectParts[] = {"OLER", "EMBO", "OLEP"};

Bytes readFile(const std::string &path) {
    QFile file(QString::fromStdString(path));
    return file.open(QIODevice::ReadOnly) ? file.readAll().toStdString() : Bytes();
}

// How the field in edit shows a text without styles of its own. The text is the font's name: fonts have other
// numbers in another run of the program.
StyledText lookInEdit() {
    Edit &e = edit();
    const CharStyle style = charStyle(e.format().text, e.host->cursor().document(), 1);
    return {toText(fontName(style.text.font)), {{0, style}}, {{0, e.paragraph()}}};
}

// What the text has itself stays; where it looks as its former field, it does so in this one.
void adopt(StyledText &text, const StyledText &former) {
    const StyledText look = lookInEdit();
    const CharStyle &was = former.styles[0].style, &is = look.styles[0].style;
    for (StyleRun &run : text.styles) {
        TextStyle &style = run.style.text;
        if (style.font == fontNumber(toQString(former.text))) style.font = is.text.font;
        if (style.size == was.text.size) style.size = is.text.size;
        if (run.style.colour == was.colour) run.style.colour = is.colour;
        const int own = style.face ^ was.text.face;
        style.face = uint16_t((style.face & own) | (is.text.face & ~own));
    }
    for (ParaRun &run : text.paras)
        if (run.style == former.paras[0].style) run.style = look.paras[0].style;
}

Parts textParts() {
    Edit &e = edit();
    const auto [start, end] = e.kind == Edit::Typed ? e.text->QTEGetSelRange() : std::pair(0, EndOfText);
    StyledText text = e.text->QTECopyData(start, end);
    Parts parts;
    if (text.text.empty() || start == end) return parts;
    parts.put(TextPart, text.text);
    if (e.isText() && !text.styles.empty()) parts.put(StylePart, SwapStyleScrap(text.styles));
    if (parts.has(StylePart)) { // which looks differ from the field's
        const FieldValue own = fromEdit(text, e.format(), e.host->cursor().document());
        parts.put(OwnStylesPart, ByteWriter().u16(own.ownStyles & 0x0F).bytes());
        const StyledText look = lookInEdit();
        parts.put(FieldFont, look.text);
        parts.put(FieldStyle, SwapStyleScrap(look.styles));
        parts.put(FieldParagraph, QTESwapParaScrap(look.paras));
    }
    if (e.isText() && !text.paras.empty()) parts.put(ParagraphPart, QTESwapParaScrap(text.paras));
    return parts;
}

// Lines end differently elsewhere, and within the values of a copied record. A number or a date is one line;
// others write its minus sign as a dash, which alone is a word of its format, and blanks that no line ends
// at.
Text cleaned(Text text, bool lines) {
    ReplaceAll(text, "\r\n", "\r");
    for (const char end : {'\n', '\v'})
        std::ranges::replace(text, end, '\r');
    std::erase(text, '\0');
    std::ranges::replace(text, BetweenRepetitions, ' ');
    if (lines) return text;
    while (!text.empty() && text.back() == '\r')
        text.pop_back();
    const bool hasDigits = text.find_first_of("0123456789") != text.npos;
    for (char &c : text) {
        if (c == '\r' || c == HardBlank) c = ' ';
        if (hasDigits && (c == ShortDash || c == LongDash)) c = '-';
    }
    return text;
}

// ---- Containers

bool isObjectPart(const std::string &type) {
    return std::ranges::find(ObjectParts, type) != std::end(ObjectParts);
}

bool isOwnPart(const std::string &type) {
    return contentKind(type) || isObjectPart(type) || isReferencePart({type, {}});
}

const ContentKind *kindOfMedia(const std::string &type) { // null: not of a container
    const auto isKnownAs = [&](const ContentKind &kind) { return std::ranges::count(kind.media, type) > 0; };
    const auto found = std::ranges::find_if(contentKinds(), isKnownAs);
    return found == contentKinds().end() ? nullptr : &*found;
}

int16_t pasteContents(const Parts &parts, bool dotsFirst) {
    if (parts.has(SeveralFiles)) return OneFileOnly;
    if (parts.has(FilePart)) return ActiveEdit::insertFile(*parts.get(FilePart));
    const Contents contents = contentsIn(parts, dotsFirst);
    return contents.isEmpty() ? int16_t(Fail::NothingThere) : ActiveEdit::setContents(contents);
}

int16_t store(const Contents &contents, Document *home) {
    Edit &e = edit();
    Action action;
    RecordCursor record = e.record();
    const bool begins = isNewRow(record);
    Failure failure = storeInEdit(record, e.field, contentsValue(contents, home));
    if (!failure) failure = action.commit();
    if (failure) return failure.code;
    if (begins) keepBegun(record);
    e.host->redraw(e.host->area());
    return 0;
}

} // namespace

Parts containerParts(const Contents &stored, const Document *home) {
    const Contents contents = stored.in(nullptr, home);
    Parts parts;
    for (const ItemPart &part : contents.parts()) {
        parts.put(part.type, part.data);
        const ContentKind *kind = contentKind(part.type);
        if (!kind) continue;
        const bool isPicture = kind->form == ContentForm::Picture;
        if (isPicture && !parts.has(AnyPicture)) parts.put(AnyPicture, part.data);
        // The file itself; of pictures others get what all know, unless its bytes tell that it is of this
        // kind.
        if (!kind->media.empty() && (!isPicture || !kind->begins.empty()))
            parts.put(kind->media[0], part.data);
    }
    if (contents.part("PTFR"))
        parts.promise(AnyPicture, [path = contents.file(nullptr)] { return readFile(path); });
    return parts;
}

// What this program copied comes back whole. Others name their best form first: many make a poorer JPEG of
// every picture too.
Contents contentsIn(const Parts &parts, bool dotsFirst) {
    Item item;
    for (const std::string &type : parts.types()) {
        if (!isOwnPart(type)) continue;
        std::optional<Bytes> data = parts.get(type);
        if (data && (!data->empty() || isReferencePart({type, {}}))) item.push_back({type, std::move(*data)});
    }
    const bool known = std::ranges::any_of(item, [](const ItemPart &part) { return contentKind(part.type); });
    if (known) return Contents(std::move(item));
    for (const std::string &type : parts.types()) {
        const ContentKind *kind = kindOfMedia(type);
        if (!kind || (dotsFirst && std::string_view(kind->part) == "META" && parts.has(AnyPicture))) continue;
        if (Contents contents = Contents::ofKind(*kind, parts.get(type).value_or("")); !contents.isEmpty())
            return contents;
    }
    return Contents::picture(parts.get(AnyPicture).value_or(""));
}

bool fitsContainer(const Parts &parts) {
    return std::ranges::any_of(parts.types(), [](const std::string &type) {
        return type == AnyPicture || type == FilePart || contentKind(type) || kindOfMedia(type);
    });
}

Parts takenFrom(const Parts &parts, bool forContainer) {
    Parts taken;
    const auto take = [&](const std::string &type) {
        if (parts.has(type)) taken.put(type, parts.get(type).value_or(""));
    };
    if (!forContainer) {
        for (const std::string &type :
             {TextPart, StylePart, ParagraphPart, FieldFont, FieldStyle, FieldParagraph})
            take(type);
    } else if (parts.has(FilePart)) {
        for (const std::string &type : {FilePart, SeveralFiles})
            take(type);
    } else {
        const Contents contents = contentsIn(parts);
        for (const ItemPart &part : contents.parts())
            taken.put(part.type, part.data);
    }
    return taken;
}

StyledText textOf(const Parts &parts, bool withStyles) {
    Edit &e = edit();
    const Text text = parts.get(TextPart).value_or("");
    StyledText result{cleaned(text, e.isText()), {}, {}};
    // Styles stand at positions of the text as it came.
    if (!withStyles || !e.isText() || e.host->findMode() || result.text.size() != text.size()) return result;
    SwapStyleScrap(parts.get(StylePart).value_or(""), result.styles);
    QTESwapParaScrap(parts.get(ParagraphPart).value_or(""), result.paras);
    StyledText former{parts.get(FieldFont).value_or(""), {}, {}};
    SwapStyleScrap(parts.get(FieldStyle).value_or(""), former.styles);
    QTESwapParaScrap(parts.get(FieldParagraph).value_or(""), former.paras);
    if (!former.styles.empty() && !former.paras.empty()) adopt(result, former);
    return result;
}

Parts partsToDrag() {
    Parts parts = partsInEdit();
    const Answer<Contents> contents = edit().kind == Edit::Container ? contentsInEdit() : Answer<Contents>();
    if (!contents || contents->isEmpty()) return parts;
    for (const ContainerTools &tools : containerTools())
        if (tools.drag) tools.drag(*contents, parts);
    if (!contents->kind() || contents->form() == ContentForm::Object) return parts;
    const Answer<FieldValue> value = getValue(edit().record(), edit().field);
    if (const std::string path = contents->file(value ? value->home : nullptr); !path.empty()) {
        parts.put("text/uri-list",
                  QUrl::fromLocalFile(QString::fromStdString(path)).toEncoded().toStdString() + "\r\n");
        return parts;
    }
    const Bytes *program = contents->part("EPS "); // with a picture beside it
    QByteArray file = QByteArray::fromStdString(program ? *program : *contents->part(contents->kind()->part));
    if (contents->form() == ContentForm::Picture && !program &&
        !QMimeDatabase().mimeTypeForData(file).name().startsWith("image/")) {
        QBuffer png(&file); // a drawing of a former system
        DecodePicture(*contents->part(contents->kind()->part)).save(&png, "PNG");
    }
    const QString ending = QMimeDatabase().mimeTypeForData(file).preferredSuffix();
    const QString name = toQString(fieldName(*edit().record().document(), edit().field)).replace('/', '-');
    parts.put("FNAM", (ending.isEmpty() ? name : name + '.' + ending).toStdString());
    parts.put("FILE", file.toStdString());
    return parts;
}

Parts partsInEdit() {
    Edit &e = edit();
    if (e.kind != Edit::Container) return e.text ? textParts() : Parts();
    const Answer<Contents> contents = contentsInEdit();
    const Answer<FieldValue> value = getValue(e.record(), e.field);
    return contents && !contents->isEmpty() ? containerParts(*contents, value->home) : Parts();
}

int16_t putParts(const Parts &parts, bool withStyles) {
    if (edit().kind == Edit::Container) return pasteContents(parts, !withStyles);
    StyledText text = textOf(parts, withStyles);
    if (text.text.empty()) return Fail::NothingThere;
    for (StyleRun &run : text.styles) // white letters come from a coloured ground, which stays behind
        if (run.style.colour == toRgb(White)) run.style.colour = toRgb(edit().format().text.colour);
    changeSelection(Undo::Paste, [&] { edit().text->QTEInsert(text, false); });
    return 0;
}

int16_t ActiveEdit::setContents(const Contents &contents, Document *home) {
    Edit &e = edit();
    if (e.kind != Edit::Container || !e.writable) return Fail::FieldNotWritable;
    const Answer<Contents> before = contentsInEdit();
    if (before.failed()) return before.failure().code;
    if (const int16_t code = store(contents, home)) return code;
    e.undo.last = contents.isEmpty() ? Undo::Clearing : Undo::Paste;
    e.undo.done = false;
    e.undo.contents = before.valueOr({});
    return 0;
}

void undoContents() {
    Edit &e = edit();
    const Contents former = std::exchange(e.undo.contents, {});
    const Undo kind = e.undo.last;
    const bool again = !e.undo.done;
    if (const int16_t code = ActiveEdit::setContents(former, edit().home)) {
        e.undo.contents = former;
        return questions().report({code, {}, {}});
    }
    e.undo.last = kind;
    e.undo.done = again;
}

int16_t ActiveEdit::insertFile(const std::string &path, bool asLink) {
    if (edit().kind != Edit::Container || !edit().writable) return Fail::FieldNotWritable;
    for (const ContainerTools &tools : containerTools())
        if (const std::optional<int16_t> done = tools.file ? tools.file(path, asLink) : std::nullopt)
            return *done;
    return Fail::NothingThere;
}

namespace {

std::function<void(Parts &)> &description() {
    static std::function<void(Parts &)> all;
    return all;
}

} // namespace

void describeCopies(std::function<void(Parts &)> describe) {
    description() = std::move(describe);
}

void copyParts(Parts parts) {
    if (description()) description()(parts);
    PutScrap(parts);
}

int16_t ActiveEdit::copy() {
    const Parts parts = partsInEdit();
    if (parts.types().empty()) return Fail::NothingThere;
    copyParts(parts);
    const bool isLost = parts.has("PTFR") && parts.get(AnyPicture).value_or("").empty();
    return isLost ? int16_t(Fail::NoFile) : int16_t(0); // others would get nothing
}

int16_t ActiveEdit::cut() {
    Edit &e = edit();
    if (!isWritable()) return Fail::FieldNotWritable;
    const int16_t copied = copy();
    if (copied != 0 && copied != Fail::NoFile) return copied;
    if (e.kind == Edit::Container) {
        if (const int16_t code = setContents({})) return code;
        e.undo.last = Undo::Cut;
        return copied;
    }
    changeSelection(Undo::Cut, [&] { e.text->QTEDelete(false); });
    return 0;
}

int16_t ActiveEdit::paste(bool withStyles) {
    return isWritable() ? putParts(GetScrap(), withStyles) : int16_t(Fail::FieldNotWritable);
}

int16_t ActiveEdit::pasteOnly(const std::vector<std::string> &types) {
    if (!isWritable()) return Fail::FieldNotWritable;
    const Parts all = GetScrap();
    Parts parts;
    for (const std::string &type : types)
        if (std::optional<Bytes> data = all.get(type)) parts.put(type, std::move(*data));
    return putParts(parts, true);
}

bool ActiveEdit::canPaste() {
    if (!isWritable()) return false;
    const Parts parts = GetScrap();
    return edit().kind == Edit::Container ? fitsContainer(parts) : parts.has(TextPart);
}

} // namespace fields
