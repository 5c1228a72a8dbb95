// What a person changes in a step before it runs, for this time only.
#include "runtime/commands/fieldrows.h"
#include "runtime/services/ownservices.h"

namespace services {
namespace {

using dialogs::Dialog;

Text quoted(Document &document, const Bytes &field) {
    constexpr size_t Longest = 15;
    if (field.empty()) return {};
    return LeftQuote + PStrTruncateEllipsis(fieldName(document, SplitCatalogKey(field)), Longest) +
           RightQuote;
}

bool isOffered(const FieldDefinition &field) {
    return field.dataType != ContainerType;
}

// A field of the file or of one related to it. It stays as it was when the person cancels.
void askField(Document &document, Bytes &field) {
    enum { Choose = 1, Cancel = 2, Fields = 3, Repetition = 5, Files = 6 };
    CatalogKey key = SplitCatalogKey(field);
    const FileChoices files(document);
    Dialog dialog(502);
    dialog.setChoices(Files, files.names(), std::max(1, files.choiceOf(key.relationship)));
    dialog.setRange(Repetition, 1, 1000);
    dialog.setNumber(Repetition, std::max(1, key.repetition));
    dialogs::List &list = *dialog.list(Fields);
    list.setDoubleClickItem(Choose);
    const auto showFields = [&] {
        Document *home = files.document(dialog.choice(Files));
        list.setRows(home ? fieldRows(*home, isOffered) : std::vector<dialogs::Row>());
        list.select(std::max(0, list.find(key.field))); // the arrows go on from there
    };
    showFields();
    dialog.show();
    dialog.focus(Fields);
    for (;;) {
        dialog.enable(Choose, list.selected() >= 0);
        const int hit = dialog.next();
        if (hit == Cancel) return;
        if (hit == Files) showFields();
        if (hit != Choose || list.selected() < 0) continue;
        field = MakeCatalogKey(
            {files.relationship(dialog.choice(Files)), list.selectedKey(), dialog.number(Repetition)});
        return;
    }
}

enum Item {
    Accept = 1,
    Cancel = 2,
    FromField = 3,
    Own = 4,
    ChooseField = 5,
    FieldName = 6,
    Edited = 7,
    Prefixes = 8
};

bool ask(StepCall &call, Dialog &dialog, StepText &text) {
    constexpr int Longest = 255;
    Bytes field = text.field;
    dialog.setMaxLength(Edited, Longest);
    dialog.setText(Edited, text.text);
    dialog.setChecked(text.fromField ? FromField : Own);
    for (bool wasFromField = text.fromField;;) {
        const bool fromField = dialog.checked(FromField);
        if (fromField && !wasFromField) askField(call.document, field);
        if (!fromField && wasFromField) dialog.selectText(Edited);
        wasFromField = fromField;
        dialog.setText(FieldName, quoted(call.document, field));
        dialog.enable(ChooseField, fromField);
        dialog.enable(FieldName, fromField);
        dialog.enable(Edited, !fromField);
        dialog.enable(Accept, !fromField || !field.empty());
        switch (dialog.next()) {
        case Accept:
            text = fromField ? StepText{true, field, {}} : StepText{false, {}, dialog.text(Edited)};
            return true;
        case Cancel:
            return false;
        case ChooseField:
            askField(call.document, field);
            break;
        }
    }
}

} // namespace

bool askAddress(StepCall &call, AddressParameters &step) {
    Dialog dialog(5504);
    return ask(call, dialog, step.address);
}

bool askNumber(StepCall &call, DialParameters &step) {
    Dialog dialog(5502);
    dialog.setChecked(Prefixes, step.usesPrefixes);
    if (!ask(call, dialog, step.number)) return false;
    step.usesPrefixes = dialog.checked(Prefixes);
    return true;
}

} // namespace services
