// Choosing which records a window shows: finding, omitting, showing all.
#include "runtime/commands/commands.h"
#include "runtime/documents/scripts.h"
#include "runtime/records/finding.h"

namespace commands {
namespace {

constexpr int OmitDialog = 515;


Failure inAction(const std::function<Failure()> &change) {
    Action action;
    if (Failure failure = change()) return failure;
    return action.commit();
}

// Shows what a change of the list has left.
Failure showing(CommandCall &call, const std::function<Failure()> &change) {
    const Failure failure = inAction(change);
    call.window->recordsChanged();
    return failure;
}

// ---- Find mode

// Where people were typing, or the first field.
Failure enterRequests(DocumentWindow &window, const FieldPlace &place) {
    if (!window.setMode(Find)) return Fail::Stopped;
    window.recordsChanged();
    if (place.object < 0 || !ActiveEdit::enter(window, place)) ActiveEdit::enterNext(window, true);
    return {};
}

FieldPlace placeIn(const DocumentWindow &window) {
    return ActiveEdit::host() == &window ? ActiveEdit::place() : FieldPlace();
}

Failure findMode(CommandCall &call) {
    DocumentWindow &window = *call.window;
    const FieldPlace place = placeIn(window);
    if (!ActiveEdit::leave()) return Fail::Stopped;
    // A script may have put its own requests there.
    if (!(call.options & Step::RestoresSettings))
        if (Failure failure = inAction([&] { return resetRequests(window.document()); })) return failure;
    if (window.mode() == Find) window.cursor().goTo(1);
    return enterRequests(window, place);
}

// People are not led there for nothing.
bool mayFind(const CommandCall &call) {
    return call.step != 0 || call.window->document().recordCount() > 0;
}

bool mayFindAll(const CommandCall &call) {
    return call.step != 0 || call.window->findMode() || shownList(call.window->document()) != AllRecords;
}

bool hasRequests(const CommandCall &call) {
    return hasCriteria(call.window->document());
}

Failure modifyLastFind(CommandCall &call) {
    const FieldPlace place = placeIn(*call.window);
    return ActiveEdit::leave() ? enterRequests(*call.window, place) : Fail::Stopped;
}

bool isFindMode(const CommandCall &call) {
    return call.window->mode() == Find;
}

// ---- Finding

// Nothing was found, or nothing was asked: what then.
Failure findFailed(CommandCall &call, int16_t code) {
    DocumentWindow &window = *call.window;
    const dialogs::FindFailed answer = dialogs::askFindFailed(code);
    if (answer != dialogs::FindFailed::Continue) {
        if (Failure failure = inAction([&] { return showAllRecords(window.document()); })) return failure;
    } else if (code == Fail::NothingFound) { // a script that goes on sees that there are none
        if (Failure failure = inAction([&] { return showFoundSet(window.document(), {}); })) return failure;
    }
    if (answer == dialogs::FindFailed::Change) return enterRequests(window, {});
    if (!window.setMode(windows::Browse)) return Fail::Stopped;
    window.recordsChanged();
    return {};
}

Failure performFind(CommandCall &call) {
    DocumentWindow &window = *call.window;
    Document &document = window.document();
    if (document.recordCount() == 0) return window.setMode(windows::Browse) ? Failure() : Fail::Stopped;
    const Answer<std::vector<Bytes>> found = findRecords(document, requestsOf(document));
    if (!found) {
        const int16_t code = found.failure().code;
        if (code == Fail::NoCriteria) return findFailed(call, code);
        if (isFindMode(call)) enterRequests(window, {}); // what was typed is still there to be corrected
        return found.failure();
    }
    if (found->empty()) return findFailed(call, 401);
    if (Failure failure = inAction([&] { return showFoundSet(document, *found); })) return failure;
    if (!window.setMode(windows::Browse)) return Fail::Stopped;
    window.recordsChanged();
    window.goToRecord(1);
    return {};
}

Failure findAll(CommandCall &call) {
    if (!call.window->setMode(windows::Browse)) return Fail::Stopped;
    return showing(call, [&] { return showAllRecords(call.window->document()); });
}

Failure findOmitted(CommandCall &call) {
    return showing(call, [&] { return showOmitted(call.window->document()); });
}

// ---- Omitting

Failure omit(CommandCall &call) {
    return showing(call, [&] { return omitRecords(call.window->cursor(), 1); });
}

Failure omitSeveral(CommandCall &call) {
    const RecordCursor &cursor = call.window->cursor();
    const int most = cursor.count() - cursor.number() + 1;
    int count = 1;
    if (call.settings.size() >= 4) count = ByteReader(call.settings).i32();
    if (showsDialog(call)) {
        dialogs::Dialog dialog(OmitDialog);
        dialog.setRange(3, 0, INT32_MAX);
        dialog.setNumber(3, count);
        for (;;) {
            dialog.selectText(3);
            if (!dialogs::confirmed(dialog)) return Fail::Stopped;
            count = dialog.number(3);
            if (count <= most) break;
            questions().report({Fail::NotSoManyRecords, {}, std::to_string(most)});
            dialog.setNumber(3, most);
        }
    }
    if (count <= 0) return {};
    return showing(call, [&] { return omitRecords(call.window->cursor(), std::min(count, most)); });
}

Failure toggleOmit(CommandCall &call) {
    const RecordCursor &request = call.window->cursor();
    return inAction([&] { return setOmits(request, !omits(request)); });
}

bool isOmitting(const CommandCall &call) {
    return isFindMode(call) && omits(call.window->cursor());
}

} // namespace

void addFindCommands() {
    using namespace Needs;
    constexpr uint32_t Shown = Needs::Window, Records = Shown | Needs::Browse;
    static const CommandRow rows[] = {
        {Do::FindMode, Shown, {}, mayFind, findMode, isFindMode},
        {Do::FindAll, Shown, Leave::Record, mayFindAll, findAll, nullptr},
        {Do::FindOmitted, Records, Leave::Record, nullptr, findOmitted, nullptr},
        {Do::ModifyLastFind, Shown, {}, hasRequests, modifyLastFind, nullptr},
        {Do::PerformFind, Shown, Leave::Record, nullptr, performFind, nullptr},
        {Do::Omit, Records | Record, Leave::Record, nullptr, omit, nullptr},
        {Do::OmitSeveral, Records | Record, Leave::Record, nullptr, omitSeveral, nullptr},
        {Do::ToggleOmit, Shown | Needs::Find, Leave::Stay, nullptr, toggleOmit, isOmitting},
    };
    addCommands(rows);
}

} // namespace commands
