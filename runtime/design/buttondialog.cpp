// What a button does: a script, a layout or related records to go to, or a step that needs nothing else.
#include "runtime/design/objectdialogs.h"
#include "runtime/documents/scripts.h"

namespace design {
namespace {

enum Item { Ok = 1, Cancel = 2, Actions = 3, Title = 4, WithoutDialog = 5 };
constexpr int Texts = 8302;

// Each works as a button by itself.
constexpr uint8_t PlainSteps[] = {Step::BrowseMode,
                                  Step::FindMode,
                                  Step::PreviewMode,
                                  Step::NewRecord,
                                  Step::DuplicateRecord,
                                  Step::DeleteRecord,
                                  Step::FindAll,
                                  Step::FindOmitted,
                                  Step::PerformFind,
                                  Step::ModifyLastFind,
                                  Step::Omit,
                                  Step::Print,
                                  Step::PageSetup,
                                  Step::ShowStatusArea,
                                  Step::Undo,
                                  Step::Cut,
                                  Step::Copy,
                                  Step::Paste,
                                  Step::InsertDate,
                                  Step::InsertTime,
                                  Step::InsertUser,
                                  Step::CopyRecord,
                                  Step::Beep,
                                  Step::Help};

struct Action {
    ButtonStep step;
    Text text;
};

std::vector<Action> actionsOf(Document &document) {
    std::vector<Action> actions;
    for (const ScriptName &script : scriptNames(document))
        if (script.name != "-") // a line in the menu
            actions.push_back(
                {{script.name, Step::PerformScript, Step::HasName | Step::PerformsOthers, {}, script.key},
                 GetIndString(Texts, 1) + script.name});
    for (const LayoutName &layout : layoutNames(document))
        actions.push_back({{layout.name, Step::GoToLayout, Step::HasName, {}, layout.key},
                           GetIndString(Texts, 2) + layout.name});
    for (const Relationship &other : relationships(document))
        for (const uint32_t only : {0u, uint32_t(Step::OnlyRelated)})
            actions.push_back({{other.name, Step::GoToRelated, Step::HasName | only, {}, other.key},
                               GetIndString(Texts, only ? 4 : 3) + other.name});
    for (const uint8_t code : PlainSteps)
        actions.push_back({{stepName(code), code, 0, {}, {}}, stepName(code)});
    return actions;
}

} // namespace

bool askButton(Document &document, ButtonStep &step, bool titled) {
    std::vector<Action> actions = actionsOf(document);
    dialogs::Dialog dialog(5017);
    std::vector<dialogs::Row> rows;
    int chosen = -1;
    for (const Action &action : actions) {
        rows.push_back({{action.text}, std::to_string(rows.size() + 1)});
        const uint32_t telling =
            Step::InField | (step.code == Step::GoToRelated ? uint32_t(Step::OnlyRelated) : 0);
        const bool isSame = !((action.step.options ^ step.options) & telling);
        if (action.step.code == step.code && action.step.name == step.name && isSame)
            chosen = int(rows.size()) - 1;
    }
    // A step with more to it than can be chosen here stays as it is.
    if (step.code && chosen < 0) {
        actions.push_back({step, stepName(uint8_t(step.code))});
        rows.push_back({{actions.back().text}, std::to_string(rows.size() + 1)});
        chosen = int(rows.size()) - 1;
    }
    const Text own = chosen < 0 ? Text() : actions[size_t(chosen)].step.title;
    dialog.list(Actions)->setRows(rows);
    dialog.list(Actions)->select(chosen);
    dialog.list(Actions)->setDoubleClickItem(Ok);
    dialog.focus(Actions);
    dialog.setChecked(WithoutDialog, step.options & Step::WithoutDialog);
    dialog.setVisible(Title, titled);
    dialog.setVisible(6, titled);
    dialog.setText(Title, step.title);
    bool named = !step.title.empty() && step.title != own; // else it goes with what the button does
    for (;;) {
        const int row = dialog.list(Actions)->selected();
        dialog.enable(Ok, row >= 0);
        const int item = dialog.next();
        const int now = dialog.list(Actions)->selected();
        if (item == Cancel) return false;
        if (item == Title) named = true;
        if (item == Actions && now >= 0 && !named) dialog.setText(Title, actions[size_t(now)].step.title);
        if (item != Ok || now < 0) continue;
        if (now != chosen) step = actions[size_t(now)].step; // else with options that nobody asks for here
        step.options = dialog.checked(WithoutDialog) ? step.options | Step::WithoutDialog
                                                     : step.options & ~uint32_t(Step::WithoutDialog);
        step.title = titled ? dialog.text(Title) : Text();
        return true;
    }
}

} // namespace design
