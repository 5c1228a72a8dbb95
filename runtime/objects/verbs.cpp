// The Object menu offers what the object in edit can do: "Apri File".
#include "platform/toolbox/menus.h"
#include "runtime/documents/storedrecords.h"
#include "runtime/objects/live.h"
#include "runtime/windows/menucommands.h"

namespace objects {
namespace {

constexpr int LastOwnItem = Do::ConvertObject.item, VerbTexts = 72;

struct Verbs {
    Bytes value; // whose they are
    std::vector<Text> texts;
};

// An object that cannot be loaded has none; nothing is told of that here.
Verbs verbsOf(const ContentPlace &place, const FieldValue &value) {
    Verbs found{value.text.text, {}};
    const Answer<Contents> contents = contentsOf(value);
    LiveObject live(place, Frame::current(), true);
    char kind[80];
    int32_t count = 0;
    TbOleBlock verbs{};
    if (!contents || !live.load(*contents) || !TbOleGetObjectVerbs(live.object, kind, &count, &verbs))
        return found;
    const int text = TbOleIsLink(live.object) ? 2 : 1;
    const char *at = reinterpret_cast<const char *>(verbs.data);
    for (int32_t i = 0; i < count; ++i) {
        const Text name = toText(QString::fromUtf8(at + 1));
        at += 1 + strlen(at + 1) + 1;
        found.texts.push_back(GetIndString(VerbTexts, text, {name, toText(QString::fromUtf8(kind))}));
    }
    free(verbs.data);
    return found;
}

void adjust() {
    static Verbs shown;
    Menu *menu = Menus::GetMHandle(Do::ObjectMenu);
    if (!menu) return;
    const std::optional<ContentPlace> place = placeInEdit();
    const Answer<FieldValue> value =
        place && findAt(*place) != Found::Nothing ? valueAt(*place) : Answer<FieldValue>();
    const Bytes key = value ? value->text.text : Bytes();
    if (key != shown.value) shown = value ? verbsOf(*place, *value) : Verbs();
    for (const int item : menu->items()) {
        if (item > LastOwnItem) menu->removeItem(item);
    }
    for (size_t i = 0; i < shown.texts.size(); ++i)
        menu->append(toQString(shown.texts[i]), LastOwnItem + 1 + int(i));
}

Failure doVerb(CommandCall &call) {
    openActive(call.item - LastOwnItem - 1); // what fails is told by the library
    return {};
}

bool framesShown(const CommandCall &call) {
    return windowState(call.window->document()).flags & WindowStateRecord::ObjectFrames;
}

Failure toggleFrames(CommandCall &call) {
    Document &document = call.window->document();
    WindowStateRecord state = windowState(document);
    state.flags ^= WindowStateRecord::ObjectFrames;
    Action action;
    if (const Failure failure = writeWindowState(document, state)) return failure;
    call.window->refresh();
    return action.commit();
}

} // namespace

void addVerbs() {
    static const CommandRow rows[] = {
        {{Do::ObjectMenu, 0},
         Needs::Window | Needs::Browse | Needs::Field,
         Leave::Stay,
         [](const CommandCall &call) { return call.item > LastOwnItem && placeInEdit(); },
         doVerb,
         nullptr},
        {Do::ShowObjectFrames, Needs::Window | Needs::Writable, {}, nullptr, toggleFrames, framesShown},
    };
    addCommands(rows);
    onAdjust(adjust);
}

} // namespace objects
