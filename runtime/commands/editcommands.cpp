// The Edit menu: the clipboard, undoing, and what can be inserted.
#include "runtime/commands/commands.h"
#include "runtime/commands/recordtext.h"

#include <QBuffer>
#include <algorithm>

namespace commands {
namespace {

// Nothing to copy or paste is no mistake to be told.
Failure told(int16_t code) {
    return {code == Fail::NothingThere ? int16_t(0) : code, {}, {}};
}

// Of a picture whose file is gone the reference is copied: scripts paste it here, and a person is told that
// others get nothing. Nor does a script paste the former record's value where this one's field is empty.
Failure copied(const CommandCall &call, int16_t code) {
    if (call.step != 0 && code == Fail::NothingThere) ZeroScrap();
    return call.step != 0 && code == Fail::NoFile ? Failure() : told(code);
}

Failure undo(CommandCall &) {
    ActiveEdit::undo();
    for (const Document *each : openDocuments()) // the value may stand in any window
        if (DocumentWindow *window = windowOf(*each)) window->refresh();
    return {};
}
bool canUndo(const CommandCall &) {
    return ActiveEdit::canUndo();
}

// Steps may find nothing to do; people see it before.
bool hasSelection(const CommandCall &call) {
    if (call.step != 0 || !ActiveEdit::isInField(call.window)) return true;
    if (const EditRecord *text = ActiveEdit::text()) return text->QTEIsSelected();
    const Answer<FieldValue> value = getValue(*ActiveEdit::record(), ActiveEdit::field());
    return value && !value->isEmpty();
}

Failure cut(CommandCall &call) {
    return copied(call, ActiveEdit::cut());
}
bool canCut(const CommandCall &call) {
    return ActiveEdit::isWritable() && hasSelection(call);
}

Failure copyRecords(CommandCall &call, bool all) {
    const Answer<Text> text = recordsAsText(*call.window, all);
    if (!text) return text.failure();
    Parts parts;
    parts.put("TEXT", *text);
    copyParts(parts);
    return {};
}

Failure copyPage(CommandCall &call) {
    if (call.window->access() == NoAccess) return Fail::NoAccess;
    const QImage page = call.window->pagePicture();
    if (page.isNull()) return Fail::NothingThere;
    QBuffer file;
    page.save(&file, "PNG");
    Parts parts;
    parts.put("BIT ", file.data().toStdString());
    copyParts(parts);
    return {};
}

Failure copy(CommandCall &call) {
    if (call.window->mode() == Preview) return copyPage(call);
    if (ActiveEdit::isInField(call.window)) return copied(call, ActiveEdit::copy());
    return copyRecords(call, call.step == 0 && !call.ask); // with Shift all of them
}
// Global fields have a value without any record.
bool canCopy(const CommandCall &call) {
    return (ActiveEdit::isInField(call.window) || meets(Needs::Record, call)) && hasSelection(call);
}
Failure copyAll(CommandCall &call) {
    return copyRecords(call, true);
}

Failure paste(CommandCall &) {
    return told(ActiveEdit::paste(true));
}
Failure pastePlain(CommandCall &) {
    return told(ActiveEdit::paste(false));
}
bool canPaste(const CommandCall &) {
    return ActiveEdit::canPaste();
}

Failure clear(CommandCall &) {
    return told(ActiveEdit::clearSelection());
}

Failure selectAll(CommandCall &) {
    ActiveEdit::selectAll();
    return {};
}

// ---- Inserting

template <DataType type> Failure insertNow(CommandCall &) {
    Document *document = ActiveEdit::record()->document();
    const Text now = CurrentDateTimeText(type, document->formats());
    return {ActiveEdit::insert({type, {now, {}, {}}, 0, document}), {}, {}};
}

bool canType(const CommandCall &) {
    return ActiveEdit::isWritable() && !ActiveEdit::isContainer();
}

Failure insertUser(CommandCall &call) {
    return {ActiveEdit::insert({TextType, {call.window->document().userName(), {}, {}}}), {}, {}};
}

// By the order in which it is offered; the number of its text.
int pastedIntoContainer() {
    enum { Picture = 3, Sound, Film, Object, File };
    const Parts parts = GetScrap();
    if (parts.has("OFN ")) return File;
    for (const std::string &type : parts.types())
        for (const ContentKind &kind : contentKinds()) {
            if (kind.part != type && std::ranges::count(kind.media, type) == 0) continue;
            return kind.form == ContentForm::Sound    ? Sound
                   : kind.form == ContentForm::Film   ? Film
                   : kind.form == ContentForm::Object ? Object
                                                      : Picture;
        }
    return Picture;
}

// The menu tells what is undone, or done again, and what is pasted.
void nameCommands() {
    constexpr int UndoTexts = 20, PasteTexts = 57;
    Menu *menu = Menus::GetMHandle(Do::EditMenu);
    if (!menu) return;
    const int kind = ActiveEdit::undoKind();
    const Text undone = GetIndString(UndoTexts, kind > 0 && ActiveEdit::isUndone() ? 2 : 1);
    menu->setItemText(Do::Undo.item,
                      toQString(undone + (kind > 0 ? GetIndString(UndoTexts, 3 + kind) : Text())));
    const int pasted = !ActiveEdit::canPaste() ? 1 : ActiveEdit::isContainer() ? pastedIntoContainer() : 2;
    menu->setItemText(Do::Paste.item, toQString(GetIndString(PasteTexts, pasted)));
}

} // namespace

void addEditCommands() {
    using namespace Needs;
    constexpr uint32_t Shown = Needs::Window, InField = Shown | Field,
                       Both = Shown | Needs::Browse | Needs::Find;
    static const CommandRow rows[] = {
        {Do::Undo, InField, {}, canUndo, undo, nullptr},
        {Do::Cut, InField, {}, canCut, cut, nullptr},
        {Do::Copy, Needs::Window, {}, canCopy, copy, nullptr},
        {Do::CopyAllRecords, Both | Record, Leave::Field, nullptr, copyAll, nullptr},
        {Do::Paste, InField, {}, canPaste, paste, nullptr},
        {Do::PastePlain, InField, {}, canPaste, pastePlain, nullptr},
        {Do::Clear, InField, {}, canCut, clear, nullptr},
        {Do::SelectAll, InField | Needs::Text, {}, nullptr, selectAll, nullptr},
        {Do::SelectWholeText, InField | Needs::Text, {}, nullptr, selectAll, nullptr},
        {Do::InsertDate, InField, {}, canType, insertNow<DateType>, nullptr},
        {Do::InsertTime, InField, {}, canType, insertNow<TimeType>, nullptr},
        {Do::InsertUser, InField, {}, canType, insertUser, nullptr},
    };
    addCommands(rows);
    onAdjust(nameCommands);
}

} // namespace commands
