// Where the runtime meets a person: dialogs from their templates, alerts, progress and file dialogs.
//
//     Dialog dialog(5041, {name});
//     dialog.setText(2, name);
//     while (dialog.next() != 1) {}      // shows it; each answer is the item that the user hit
//     name = dialog.text(2);
//
// Whatever waits for the person ends the program inside an open Action. Progress may run there; a failure
// reported there is told once the action is over.
#pragma once

#include "platform/resources/resources.h"
#include "platform/toolbox/canvas.h"
#include "runtime/dialogs/lists.h"
#include "runtime/documents/questions.h"

#include <functional>
#include <memory>
#include <optional>

class QWidget;
namespace documents {
class Document;
}

namespace dialogs {
using namespace documents;
using namespace resources;

// Items have the numbers of the template; item 7 is the widget "item7". A call for an item that does not
// exist, or is of another kind, does nothing and answers nothing. Setting an item is no hit.
class Dialog {
public:
    // `texts` stand for ^0 to ^3 in every text of the template.
    explicit Dialog(int number, const std::vector<Text> &texts = {});
    explicit Dialog(const DialogTemplate *source, const std::vector<Text> &texts = {});
    ~Dialog(); // the newest dialog goes first
    Dialog(const Dialog &) = delete;
    Dialog &operator=(const Dialog &) = delete;

    // Shows the dialog and waits for the next hit: a button, a box toggled, a choice, a text changed, a click
    // in a list. Escape and the close box hit the cancel button, else item 1. A number out of its range gets
    // its alert first and holds back every button but cancel. Without such a template: 2.
    int next();
    void show();
    void setCancelItem(int item); // else the button with the text for it

    void setTexts(const std::vector<Text> &texts);
    void setTitle(const Text &title);

    // Any item with a text. "&" marks the access key of buttons, boxes and groups; others show it.
    Text text(int item) const;
    void setText(int item, const Text &text);
    void selectText(int item); // gives it the keys too
    void selectText(int item, int start, int end);
    // In place of what is selected. With a range, that part of the new text is selected then, else none.
    void insertText(int item, const Text &text, int from = -1, int to = -1);
    void setMaxLength(int item, int characters);
    void setReadOnly(int item, bool readOnly);
    bool changed(int item) const; // by the user, since it was set

    // A box, radio buttons, a pop-up, a palette or an edit item that stands for several things that differ:
    // it shows no value until the user gives it one. Then checked() is false, choice() 0 and text() empty.
    void setUndecided(int item); // of radio buttons any one
    bool isUndecided(int item) const;

    // Edit items for numbers; the values read lie within the range.
    void setRange(int item, int32_t least, int32_t most);
    int32_t number(int item) const;
    void setNumber(int item, int32_t value);
    void setRealRange(int item, double least, double most, int decimals);
    double real(int item) const; // decimals beyond the declared ones are cut off
    void setReal(int item, double value);

    bool checked(int item) const; // boxes and radio buttons
    void setChecked(int item, bool on = true);
    int radio(int first, int last) const;    // the one that is checked; 0 none
    void makeExclusive(int first, int last); // check boxes of which at most one is on

    // Pop-ups. The text "-" is a line.
    struct Choice {
        Choice(Text text, bool enabled = true, QImage picture = {})
            : text(std::move(text)), enabled(enabled), picture(std::move(picture)) {}
        Choice(const char *text) : Choice(Text(text)) {}
        Text text;
        bool enabled;
        QImage picture;
    };
    void setChoices(int item, const std::vector<Choice> &choices, int choice = 1);
    int choice(int item) const; // from 1; 0 none. Of palettes too
    void setChoice(int item, int choice);

    // Buttons that open a palette of pictures, read row by row.
    void setPalette(int item, const std::vector<QImage> &pictures, int columns, int choice = 1);
    void setColours(int item, Colour colour); // the program's palette; choice() is the position in it

    List *list(int item); // null for any other kind

    void setProgress(int item, int64_t done, int64_t total); // total 0: it only moves

    // Tabs: pages from 0. `mayLeave` false keeps the page; it may show alerts.
    int page(int item) const;
    void setPage(int item, int page);
    void setMayLeave(int item, const std::function<bool(int page)> &mayLeave);

    // User items are drawn by their owner, whenever needed; a click hits them.
    using Draw = std::function<void(Canvas &, const Rect16 &, bool enabled)>;
    void setDraw(int item, const Draw &draw);
    void redraw(int item);
    void setPicture(int item, const QImage &picture);

    void enable(int item, bool on = true);
    bool isEnabled(int item) const;
    void setVisible(int item, bool visible = true);
    void focus(int item);
    int focused() const; // 0 none
    void setDefault(int item);

    QWidget *widget() const; // the owner for dialogs of other libraries; null without a template

private:
    struct State;
    std::unique_ptr<State> d;
};

// Colours that the palette has not, where solutions are designed: the last item of colour menus asks for one.
void offerOtherColour(Menu &menu);
// What a choice in a menu or palette of colours stands for. Nothing: the person gave up.
std::optional<Colour> chosenColour(int choice);

// Waits until the person confirms (item 1) or gives up (item 2). `update`, with the item hit last, 0 at
// first, runs before each wait.
bool confirmed(Dialog &dialog, const std::function<void(int item)> &update = {});

// While the program is made to end: dialogs answer cancel without being shown.
extern bool nobodyThere;
bool isDialogUp(); // also file dialogs and alerts: commands and outside requests have to wait
struct Up {        // counts as a dialog while it lives: for those of other libraries
    Up();
    ~Up();
    Up(const Up &) = delete;
    Up &operator=(const Up &) = delete;
};

// The button chosen, from 1; Escape chooses the one that the template names as the default, else the cancel
// button, else the first. 0: there is no such alert.
int alert(int number, const std::vector<Text> &texts = {});

// How errors are told while a script runs. The script engine has one, which the dialogs follow while it
// lives.
struct ScriptErrors {
    ScriptErrors();
    ~ScriptErrors();
    ScriptErrors(const ScriptErrors &) = delete;
    ScriptErrors &operator=(const ScriptErrors &) = delete;

    bool running = false;
    bool paused = false;    // until the person goes on
    bool loops = false;     // also while it is paused there
    bool captured = false;  // only what nobody may miss is shown
    bool mayStop = true;    // Escape ends long work
    int step = 0;           // code of the present one, be it a button's; 0 between them
    bool asks = true;       // the step shows its dialog
    int16_t alwaysTold = 0; // a failure of this step that is shown as long as it asks
    int16_t last = 0;       // in the numbers that scripts see
    bool ended = false;     // the person wants no more of the script
};
bool isScriptRunning(); // nobody waits for what the program could ask by itself
bool isScriptPaused();
bool isScriptInLoop();        // from record to record, perhaps: they keep their order
bool isTyping();              // just now: an alert that comes up by itself would be answered unseen
bool isStepRunning();         // of a script or a button
bool mayStopScript();         // the person, or there is none
bool doesScriptHearErrors();  // in place of the person
void hideErrors(bool hidden); // plug-ins may ask for it during a call
void noteError(int code);     // while a script runs
void tellUnsaved();           // what a person has finished could not be written: said once for each record

// A value broke its field's rules: what the user wants. `failure` is that of the record layer, 500 to 509.
struct Refusal {
    Failure failure;
    Text field, from, to, message; // message: the field's own, if it has one
    bool mayAccept = false, mayRevert = false;
    bool isOutOfReach = false; // the person cannot get to the field: told, and accepted
};
enum class Refused { Accept, Edit, Revert };
Refused askRefused(const Refusal &refusal);
Refusal refusalOf(Document &home, const Failure &failure); // with what its field's rules say
Text textOf(const Refusal &refusal);                       // what is wrong with the value

// A find found nothing (401) or had nothing to look for (400). Change: the user wants to edit the requests; a
// running script waits for that and finds again. Cancel: a running script ends.
enum class FindFailed { Change, Cancel, Continue };
FindFailed askFindFailed(int code);

// Questions and failures of all folders, answered by the person at the screen while this lives.
class People : public Questions {
public:
    People(); // files that cannot be written are told from now on
    ~People() override;
    void report(const Failure &failure) override;
    bool confirm(int code, const std::vector<Text> &texts) override;
    int choose(int alert, const std::vector<Text> &texts) override;
    std::optional<Text> ask(int dialog, const Text &proposed, const std::vector<Text> &texts) override;
    std::unique_ptr<Progress> progress(int title, int64_t total, bool mayStop) override;
    bool file(FileRequest &request) override;

private:
    QuestionsScope m_scope{*this};
};

// Called when the user ends the program because a file cannot be written: has to close what can be closed.
extern std::function<void()> quitAfterFailure;

// Whose window the person sees, told by the frame: file dialogs begin beside it. May be null.
extern Document *(*documentInFront)();

} // namespace dialogs
