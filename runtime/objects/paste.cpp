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
    if (!live) return 0;
    setActiveObject(live);
    TbOleSetDrawAspect(live->object, TbOleIcon, 0);
    return int16_t(live->store() ? 0 : 1);
}

bool fits(const PasteForm &form) {
    return form.forText ? ActiveEdit::text() != nullptr : ActiveEdit::isContainer();
}

Failure pasteSpecial(CommandCall &) {
    std::vector<PasteForm> offered;
    std::ranges::copy_if(forms(), std::back_inserter(offered), fits);
    std::vector<std::string> texts;
    for (const PasteForm &form : offered) {
        for (const int item : {form.text, form.text + 1})
            texts.push_back(toQString(GetIndString(FormTexts, item)).toStdString());
    }
    std::vector<TbOlePasteEntry> entries;
    for (size_t i = 0; i < offered.size(); ++i) {
        const PasteForm &form = offered[i];
        entries.push_back(
            {form.format, texts[2 * i].c_str(), texts[2 * i + 1].c_str(), form.asIcon, form.link});
    }
    if (TbOleSetupPasteFmts(entries.data(), int32_t(entries.size())) < 0) return Fail::NothingThere;
    TbOleDoc *document = TbOleNewDoc(ActiveEdit::host()->window().widget(), "");
    TbOlePasteRequest request{};
    request.flags = TbOlePasteChoice;
    const bool chosen = TbOlePasteSpecial(document, &request);
    TbOleDeleteDoc(document);
    if (!chosen || !ActiveEdit::isWritable()) return Fail::Stopped;
    return {offered[size_t(request.entry)].paste(request.asIcon), {}, {}};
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
                        return fits(form) && TbOleQueryGetData(nullptr, form.format);
                    });
         },
         pasteSpecial, nullptr},
    };
    addCommands(rows);
    static const PasteForm own[] = {
        {ObjectPart, 25, false, false, true, pasteObject},
        {TbOleFiles, 25, false, false, true, [](bool icon) { return pasteFile(icon, TbOleInsertFile); }},
        {TbOleFiles, 27, false, true, true, [](bool icon) { return pasteFile(icon, TbOleInsertLink); }},
        {"application/x-qt-image", 7, false, false, false,
         [](bool) { return ActiveEdit::pasteOnly({"GIFf", "JPEG", "META", "PICT", "BIT "}); }},
        {"text/plain", 3, true, false, false, [](bool) { return ActiveEdit::paste(true); }},
        {"text/plain", 5, true, false, false, [](bool) { return ActiveEdit::paste(false); }},
    };
    forms().clear(); // of a frame before this one
    addPasteForms(own);
}

} // namespace objects
