#include "runtime/commands/formuladialog.h"

#include "runtime/commands/fieldrows.h"

namespace commands {
namespace {

enum Item { Accept = 1, Cancel = 2, Fields = 3, Functions = 5, Edited = 6, Files = 22, AddField = 25, AddFunction = 27 };
constexpr int FormulaTemplate = 5003;

std::vector<Row> functionRows() {
    std::vector<Row> rows;
    for (const formulas::FunctionInfo &function : formulas::functions()) rows.push_back({{function.template_}, function.template_});
    return rows;
}

} // namespace

bool askFormula(Document &document, formulas::Formula &formula) {
    Dialog dialog(FormulaTemplate);
    const FileChoices files(document);
    dialog.setChoices(Files, files.names());
    dialog.setText(Edited, formulas::formulaText(document, formula.text));
    dialog.list(Fields)->setDoubleClickItem(AddField);
    dialog.list(Functions)->setDoubleClickItem(AddFunction);
    dialog.list(Functions)->setRows(functionRows());
    const auto showFields = [&] {
        Document *home = files.document(dialog.choice(Files));
        dialog.list(Fields)->setRows(home ? fieldRows(*home, [](const FieldDefinition &) { return true; }) : std::vector<Row>());
    };
    showFields();
    dialog.focus(Edited);
    for (;;) {
        dialog.enable(Accept, !dialog.text(Edited).empty());
        dialog.enable(AddField, dialog.list(Fields)->selected() >= 0);
        dialog.enable(AddFunction, dialog.list(Functions)->selected() >= 0);
        switch (dialog.next()) {
        case Accept: {
            const formulas::SyntaxError error = formulas::compile(document, dialog.text(Edited), formula);
            if (!error) return true;
            questions().report({error.code, {}, {}});
            dialog.selectText(Edited, error.start, error.end);
            break;
        }
        case Cancel:
            return false;
        case Files:
            showFields();
            break;
        case AddField:
            dialog.insertText(Edited, fieldName(document, {files.relationship(dialog.choice(Files)), dialog.list(Fields)->selectedKey()}));
            break;
        case AddFunction:
            dialog.insertText(Edited, dialog.list(Functions)->selectedKey());
            break;
        }
    }
}

} // namespace commands
