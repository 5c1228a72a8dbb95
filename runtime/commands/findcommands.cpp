// Choosing which records a window shows: finding, omitting, showing all.
#include "runtime/commands/requests.h"
#include "runtime/documents/scripts.h"
#include "runtime/records/finding.h"
#include "runtime/windows/clicks.h"

namespace commands {
namespace {

constexpr int OmitDialog = 515;

// Shows what a change of the list has left.
Failure showing(CommandCall &call, const std::function<Failure()> &change) {
    const Failure failure = inAction(change);
    call.window->recordsChanged();
    return failure;
}

// ---- Find mode

struct RequestHint {
    explicit RequestHint(Document &) {}
    bool isDue = false;
};

// Where people were typing, or the first field. A request has one row in each portal.
Failure enterRequests(DocumentWindow &window, FieldPlace place) {
    place.row = 1;
    if (window.mode() != Find) window.document().state<RequestHint>().isDue = true;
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

// Nothing was found, or nothing was asked that can be looked for: what then.
Failure findFailed(CommandCall &call, const Failure &why, const FieldPlace &place) {
    DocumentWindow &window = *call.window;
    Document &document = window.document();
    const dialogs::FindFailed answer = dialogs::askFindFailed(why.code);
    const bool hadCriteria = why.code == Fail::NothingFound || !why.field.field.empty();
    const Failure failure = answer == dialogs::FindFailed::Continue && hadCriteria
                                ? showNoRecords(document)
                                : inAction([&] { return showAllRecords(document); });
    if (failure) return failure;
    if (answer == dialogs::FindFailed::Change) return enterRequests(window, place); // to correct it
    if (!window.setMode(windows::Browse)) return Fail::Stopped;
    window.recordsChanged();
    return {};
}

// Who chooses "Pagato" from a list that has "Non pagato" too means the line that it is.
void meanChosen(DocumentWindow &window, Request::Wish &wish) {
    const Quiet quiet; // whoever looks for something opens no other file
    const Answer<FieldRef> field = resolveField(window.document(), wish.field, false);
    const bool isChecked = field && field->definition.validation & ValidInList;
    for (const int index : objectsShowing(window.layout(), {wish.field.relationship, wish.field.field})) {
        const LaidObject &object = window.layout().objects[size_t(index)];
        // Pop-up lists take free texts and parts of them, too.
        const bool offers =
            object.displayStyle == PopupList
                ? isChecked &&
                      !valueList(window.document(), object.data.field.valueList).valueOr({}).isFromField()
                : object.displayStyle >= PopupMenu && object.displayStyle <= RadioButtons;
        if (object.kind != LayoutObject::Field || object.dataType != TextType || !offers) continue;
        const auto choices = choicesOf(window.document(), object.data.field.valueList).valueOr({});
        if (!std::ranges::count(choices, wish.criterion, &Choice::value)) continue;
        const QString chosen = toQString(wish.criterion);
        const bool isPart = std::ranges::any_of(choices, [&](const Choice &other) {
            return other.value.size() > wish.criterion.size() &&
                   toQString(other.value).contains(chosen, Qt::CaseInsensitive);
        });
        if (!isPart) continue;
        std::ranges::replace_if(wish.criterion, isQuote, '@');
        wish.criterion.insert(0, "==");
    }
}

Failure performFind(CommandCall &call) {
    DocumentWindow &window = *call.window;
    Document &document = window.document();
    const FieldPlace place = placeIn(window);
    if (!ActiveEdit::leave()) return Fail::Stopped;
    if (document.recordCount() == 0) {
        dialogs::noteError(Fail::NothingFound); // people see it
        return window.setMode(windows::Browse) ? Failure() : Fail::Stopped;
    }
    std::vector<Request> requests = requestsOf(document);
    if (!(call.options & Step::RestoresSettings)) // who wrote the step's own requests knows the signs
        for (Request &request : requests)
            for (Request::Wish &wish : request.wishes)
                meanChosen(window, wish);
    const Answer<std::vector<Bytes>> found = findRecords(document, requests);
    if (!found) {
        if (found.failure().code == Fail::NoCriteria) return findFailed(call, found.failure(), place);
        if (dialogs::isScriptRunning()) {
            window.setMode(windows::Browse); // the requests are the script's: nobody corrects them
            window.recordsChanged();
        } else if (isFindMode(call)) {
            enterRequests(window, place); // what was typed is still there to be corrected
        }
        return found.failure();
    }
    if (found->empty()) return findFailed(call, Fail::NothingFound, place);
    if (Failure failure = inAction([&] { return showFoundSet(document, *found); })) return failure;
    if (!window.setMode(windows::Browse)) return Fail::Stopped;
    window.recordsChanged();
    window.goToRecord(1);
    return {};
}

Failure findAll(CommandCall &call) {
    if (call.window->mode() != Preview && !call.window->setMode(windows::Browse)) return Fail::Stopped;
    return showing(call, [&] { return showAllRecords(call.window->document()); });
}

Failure findOmitted(CommandCall &call) {
    const Failure failure = showing(call, [&] { return showOmitted(call.window->document()); });
    if (!failure) call.window->goToRecord(1);
    return failure;
}

// ---- Omitting

Failure omit(CommandCall &call) {
    windows::Clicks::one().forget(); // a second click on the button did not mean the next record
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

Failure showNoRecords(Document &document) {
    if (document.recordCount() == 0) return {};
    const Failure failure = inAction([&] { return showFoundSet(document, {}); });
    if (DocumentWindow *window = windowOf(document)) window->recordsChanged();
    return failure;
}

bool wantsAnotherRequest(DocumentWindow &window) {
    constexpr int AskAnother = 3304;
    constexpr size_t ManyRequests = 10, ManyCriteria = 5;
    bool &isDue = window.document().state<RequestHint>().isDue;
    if (window.mode() != Find || !isDue || dialogs::isScriptRunning() || dialogs::isScriptPaused())
        return true;
    const std::vector<Request> requests = requestsOf(window.document());
    const size_t current = size_t(window.cursor().number() - 1);
    const bool many = current < requests.size() && requests[current].wishes.size() >= ManyCriteria;
    if (requests.size() != ManyRequests && !many) return true;
    isDue = false;
    return questions().confirm(AskAnother);
}

void addFindCommands() {
    using namespace Needs;
    constexpr uint32_t Shown = Needs::Window, Records = Shown | Needs::Browse;
    static const CommandRow rows[] = {
        {Do::FindMode, Shown, {}, mayFind, findMode, isFindMode},
        {Do::FindAll, Shown, Leave::Record, mayFindAll, findAll, nullptr},
        {Do::FindOmitted, Records, Leave::Record, nullptr, findOmitted, nullptr},
        {Do::ModifyLastFind, Shown, {}, hasRequests, modifyLastFind, nullptr},
        {Do::PerformFind, Shown, {}, nullptr, performFind, nullptr},
        {Do::Omit, Records | Record, Leave::Record, nullptr, omit, nullptr},
        {Do::OmitSeveral, Records | Record, Leave::Record, nullptr, omitSeveral, nullptr},
        {Do::ToggleOmit, Shown | Needs::Find, Leave::Stay, nullptr, toggleOmit, isOmitting},
    };
    addCommands(rows);
}

} // namespace commands
