// Paste special: in which form the clipboard's data enters the field.
#include "platform/toolbox/clipboard.h"
#include "runtime/objects/live.h"
#include "runtime/windows/menucommands.h"

#include <algorithm>

namespace objects {
namespace {

constexpr int FormTexts = 58;
constexpr auto ObjectPart = "application/x-varelo-454d424f"; // "EMBO"

std::vector<PasteForm> &forms() {
    static std::vector<PasteForm> all;
    return all;
}

int16_t pasteFile(bool asIcon, TbOleInsert how) {
    const std::optional<Bytes> path = GetScrap().get("OFN ");
    return insertFile(path.value_or(""), how | (asIcon ? TbOleInsertAsIcon : 0));
}

// Shows it as the person wants it, once it is there.
int16_t pasteObject(bool asIcon) {
    if (const int16_t code = ActiveEdit::paste(true)) return code;
    LiveObject *live = asIcon ? loadAt(*placeInEdit(), ActiveEdit::host()->window().widget()) : nullptr;
    if (!live || TbOleGetDrawAspect(live->object) == TbOleIcon) return 0;
    ActiveEdit::undo(); // both are one step, which leads back to what was there before
    live->versions.clear();
    setActiveObject(live);
    TbOleSetDrawAspect(live->object, TbOleIcon, 0);
    return int16_t(live->store() ? 0 : 1);
}

// What other programs call the source of a copy.
void describe(Parts &parts) {
    if (!frontWindow() || parts.has(TbOleObjectDescriptor)) return;
    TbOleBlock block{};
    const QByteArray title = toQString(frontWindow()->document().title()).toUtf8();
    if (TbOleNewObjectDescriptor(nullptr, TbOleContent, 0, 0, "", title, &block))
        parts.put(TbOleObjectDescriptor, Bytes(reinterpret_cast<char *>(block.data), block.size));
    free(block.data);
}

// How the clipboard names the form; empty when it has none. Forms of contents are known by several names.
std::string offeredAs(const PasteForm &form) {
    const ContentKind *kind = contentKind(form.format);
    const std::vector<const char *> names = kind ? kind->media : std::vector{form.format};
    const auto found =
        std::ranges::find_if(names, [](const char *name) { return TbOleQueryGetData(nullptr, name); });
    return found == names.end() ? std::string() : *found;
}

int16_t pasteAs(const PasteForm &form, bool asIcon) {
    return form.paste ? form.paste(asIcon) : ActiveEdit::pasteOnly({form.format, offeredAs(form)});
}

bool fits(const PasteForm &form) {
    return form.forText ? ActiveEdit::text() != nullptr : ActiveEdit::isContainer();
}

const PasteForm *offeredLink() { // null: the clipboard has nothing that can be linked to
    const auto found = std::ranges::find_if(
        forms(), [](const PasteForm &form) { return form.link && fits(form) && !offeredAs(form).empty(); });
    return found == forms().end() ? nullptr : &*found;
}

Failure pasteSpecial(CommandCall &) {
    std::vector<PasteForm> offered;
    std::ranges::copy_if(forms(), std::back_inserter(offered), fits);
    std::vector<std::string> texts, names;
    for (const PasteForm &form : offered) {
        names.push_back(offeredAs(form));
        for (const int item : {form.text, form.text + 1})
            texts.push_back(toQString(GetIndString(FormTexts, item)).toStdString());
    }
    std::vector<TbOlePasteEntry> entries;
    for (size_t i = 0; i < offered.size(); ++i) {
        const PasteForm &form = offered[i];
        entries.push_back(
            {names[i].c_str(), texts[2 * i].c_str(), texts[2 * i + 1].c_str(), form.asIcon, form.link});
    }
    if (TbOleSetupPasteFmts(entries.data(), int32_t(entries.size())) < 0) return Fail::NothingThere;
    TbOleDoc *document = TbOleNewDoc(ActiveEdit::host()->window().widget(), "");
    TbOlePasteRequest request{};
    // A solution inside another one could not be used: it is only linked to.
    request.onlyLink = toQString(GetScrap().get("OFN ").value_or("")).endsWith(".TB3", Qt::CaseInsensitive);
    request.flags = request.onlyLink ? TbOlePasteLinkChoice : TbOlePasteChoice;
    const bool chosen = TbOlePasteSpecial(document, &request);
    TbOleDeleteDoc(document);
    if (!chosen || !ActiveEdit::isWritable()) return Fail::Stopped;
    return {pasteAs(offered[size_t(request.entry)], request.asIcon), {}, {}};
}

} // namespace

void addPasteForms(std::span<const PasteForm> added) {
    forms().insert(forms().end(), added.begin(), added.end());
}

void addPasteCommand() {
    static const CommandRow rows[] = {
        {Do::PasteSpecial, Needs::Window | Needs::Browse | Needs::Find | Needs::Field, Leave::Stay,
         [](const CommandCall &) {
             return ActiveEdit::isWritable() && std::ranges::any_of(forms(), [](const PasteForm &form) {
                        return fits(form) && !offeredAs(form).empty();
                    });
         },
         pasteSpecial, nullptr},
        {Do::PasteLink, Needs::Window | Needs::Browse | Needs::Field, Leave::Stay,
         [](const CommandCall &) { return ActiveEdit::isWritable() && offeredLink(); },
         [](CommandCall &) { return Failure(pasteAs(*offeredLink(), false)); }, nullptr},
    };
    addCommands(rows);
    describeCopies(describe);
    static const PasteForm own[] = {
        {ObjectPart, 25, false, false, true, pasteObject},
        {TbOleFiles, 25, false, false, true, [](bool icon) { return pasteFile(icon, TbOleInsertFile); }},
        {TbOleFiles, 27, false, true, true, [](bool icon) { return pasteFile(icon, TbOleInsertLink); }},
        {"application/x-qt-image", 7, false, false, false,
         [](bool) { return ActiveEdit::pasteOnly({"PICT", "image/png", "BIT "}); }},
        {"META", 17},
        {"GIFf", 31},
        {"JPEG", 33},
        {"text/plain", 3, true, false, false, [](bool) { return ActiveEdit::paste(true); }},
        {"text/plain", 5, true, false, false, [](bool) { return ActiveEdit::paste(false); }},
    };
    forms().clear(); // of a frame before this one
    addPasteForms(own);
}

} // namespace objects
