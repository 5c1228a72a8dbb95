// Insert object: a new one, a copy of a file or a link to it, in the container that is being edited. What was
// there before goes once the new object is stored.
#include "runtime/objects/live.h"
#include "runtime/windows/menucommands.h"

#include <algorithm>

namespace objects {
namespace {

// The choice of a script's step: flags and kind; its file is the step's own.
bool readChoice(const CommandCall &call, TbOleInsertRequest &request) {
    ByteReader reader(call.settings);
    const int32_t flags = int32_t(reader.u32());
    const std::string_view type = reader.raw(sizeof request.type);
    if (!reader.ok() || call.file.size() >= sizeof request.file) return false;
    request.flags = flags;
    std::ranges::copy(type, request.type.bytes);
    std::ranges::copy(call.file, request.file);
    return true;
}

Failure insertObject(CommandCall &call) {
    TbOleInsertRequest request{};
    request.owner = ActiveEdit::host()->window().widget();
    request.flags = TbOleInsertNew;
    const bool chosen = !showsDialog(call) && readChoice(call, request);
    if (!chosen && !TbOleInsertObjectDlg(nullptr, &request)) return Fail::Stopped;
    return insert(request);
}

std::optional<MadeObject> make(DocumentWindow &window, const TbOleInsertRequest &request) {
    LiveObject object({window.document().id(), {}, {}, 1}, window.window().widget());
    object.isLost = true; // lies nowhere yet: nothing is stored
    if (!TbOleCreateObject(object.object, &request)) return {};
    return MadeObject{object.contents(),
                      request.flags & TbOleInsertNew && !(request.flags & TbOleInsertAsIcon)};
}

} // namespace

std::optional<MadeObject> askObject(DocumentWindow &window) {
    TbOleInsertRequest request{};
    request.owner = window.window().widget();
    request.flags = TbOleInsertNew;
    if (!TbOleInsertObjectDlg(nullptr, &request)) return {};
    return make(window, request);
}

std::optional<MadeObject> objectOfFile(DocumentWindow &window, const std::string &path) {
    TbOleInsertRequest request{};
    if (path.empty() || path.size() >= sizeof request.file) return {};
    std::ranges::copy(path, request.file);
    request.flags = TbOleInsertFile;
    return make(window, request);
}

Failure insert(const TbOleInsertRequest &request) {
    if (!placeInEdit() || !leaveActive()) return Fail::Stopped;
    FieldHost &host = *ActiveEdit::host();
    auto made = std::make_unique<LiveObject>(*placeInEdit(), host.window().widget());
    if (!TbOleCreateObject(made->object, &request)) return Fail::Stopped; // told already
    LiveObject *live = made.get();
    liveObjects().push_back(std::move(made));
    setActiveObject(live);
    if (!(request.flags & TbOleInsertNew) || request.flags & TbOleInsertAsIcon) {
        if (live->store()) return {};
        forget(live);
        return Fail::Stopped;
    }
    const Rect16 frame = host.placeOf(ActiveEdit::place());
    const double zoom = host.drawing().zoom;
    TbOleSetExtentPixels(live->object, int(frame.width() / zoom), int(frame.height() / zoom));
    openActive(TbOleShow);
    return {};
}

int16_t insertFile(const std::string &path, int flags) {
    TbOleInsertRequest request{};
    if (path.empty() || path.size() >= sizeof request.file) return Fail::NoFile;
    std::ranges::copy(path, request.file);
    request.flags = flags;
    return insert(request).code;
}

void addInsertCommand() {
    static const CommandRow rows[] = {
        {Do::InsertObject, Needs::Window | Needs::Browse | Needs::Field | Needs::Writable, Leave::Stay,
         [](const CommandCall &) { return ActiveEdit::isContainer() && ActiveEdit::isWritable(); },
         insertObject, nullptr},
    };
    addCommands(rows);
}

} // namespace objects
