#include "runtime/objects/objects.h"

#include "runtime/objects/live.h"
#include "runtime/printing/printing.h"

#include <QMimeData>
#include <set>

namespace objects {
namespace {

// With its file an object ends. What its program saves later is offered when the file is opened again.
class Closing : public Observer {
public:
    std::set<int> offered; // files whose leftovers have been looked at

    void closing(Document &document) override {
        offered.erase(document.id());
        std::erase_if(liveObjects(), [&](const std::unique_ptr<LiveObject> &live) {
            if (live->place.document != document.id()) return false;
            if (activeObject() == live.get()) setActiveObject(nullptr);
            if (!live->isLost && live->writable && live->store()) noteStored(*live);
            return true;
        });
    }
};
std::unique_ptr<Closing> closing;

// As the library takes it from one document into another.
Bytes movedLink(const Bytes &object, const std::string &from, const std::string &to) {
    TbOleBlock descriptor, moved;
    QMimeData data;
    data.setData(TbOleEmbeddedObject, QByteArray::fromStdString(object));
    if (TbOleNewObjectDescriptor(nullptr, TbOleContent, 0, 0, "", from.c_str(), &descriptor))
        data.setData(TbOleObjectDescriptor, QByteArray::fromStdString(bytesOf(descriptor)));
    TbOleDoc *document = TbOleNewDoc(Frame::current(), to.c_str());
    TbOleObject *link = TbOleGetOleData(document, &data, TbOleEmbeddedObject, 0, nullptr);
    const Bytes result = TbOleGetObjectInMem(link, &moved) ? bytesOf(moved) : object;
    TbOleDeleteObject(link);
    TbOleDeleteDoc(document);
    return result;
}

} // namespace

void install(Frame &frame) {
    const TbOleHost host{[](TbOleMessage *message) { return heard(*message); }, nullptr};
    const Text name = GetString(10000);
    const TbOleRect space{0, 0, 0, 255}; // below: nothing moves under the mouse when a tool bar goes
    if (!TbOleInitialize(toQString(name).toUtf8(), folderForFiles().c_str(), &host) ||
        !TbOleInitFrame(&frame, nullptr, nullptr, &space, "Oggetti"))
        return;
    closing = std::make_unique<Closing>();
    moveLink = movedLink;
    addEditing();
    addInsertCommand();
    addLinkCommands();
    addLinkSteps();
    addPasteCommand();
    addVerbs();
    printing::beforePrinting(updateLinks);
}

void uninstall() {
    closing = nullptr;
    setActiveObject(nullptr);
    liveObjects().clear();
    TbOleUnInitialize();
}

void idle() {
    if (!closing || isBusy()) return;
    // Storing may tell something, and the list change meanwhile.
    std::vector<TbOleObject *> waiting;
    for (const auto &live : liveObjects()) {
        if (live->isWaiting && !live->isLost) waiting.push_back(live->object);
    }
    for (TbOleObject *object : waiting) {
        const auto found = std::ranges::find(liveObjects(), object, &LiveObject::object);
        if (found != liveObjects().end()) (*found)->store();
    }
    for (const auto &live : liveObjects())
        noteStored(*live);
    std::erase_if(liveObjects(), [](const auto &live) {
        return live.get() != activeObject() && !live->isOpen && !live->isWaiting;
    });
    followLinks();
    for (Document *document : openDocuments()) {
        const bool mayStore = !document->readOnly() && document->may(PrivilegeEditRecords);
        if (!mayStore || !closing->offered.insert(document->id()).second) continue;
        return offerLeftovers(*document); // the next file in the next round
    }
}

} // namespace objects
