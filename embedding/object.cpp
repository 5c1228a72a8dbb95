#include "embedding/object.h"

#include "embedding/look.h"
#include "embedding/texts.h"

#include <limits>

using namespace embedding;

QString TbOleDoc::newStorageName() {
    const QString name = "TB" + QString::number(nextStorage);
    nextStorage = nextStorage == std::numeric_limits<int32_t>::max() ? 0 : nextStorage + 1;
    return name;
}

TbOleObject::TbOleObject(TbOleDoc &document, void *refCon, void *userData, bool silent)
    : document(document), refCon(refCon), userData(userData), silent(silent) {
    ++document.objects;
}

TbOleObject::~TbOleObject() {
    place = nullptr; // before the server that owns the editor
    server = nullptr;
    document.storages.erase(storageName);
    --document.objects;
}

TbOleClass TbOleObject::type() const {
    const auto found = document.storages.find(storageName);
    return found == document.storages.end() ? TbOleClass{} : found->second.type;
}

QString TbOleObject::kind() const {
    const ServerRow *row = serverRow(type());
    return row ? row->name : server ? server->title() : textOf(Texts::UnknownKind);
}

bool TbOleObject::begin(std::unique_ptr<Server> made) {
    if (!made) return false;
    server = std::move(made);
    if (storageName.isEmpty()) storageName = document.newStorageName();
    return true;
}

void TbOleObject::saveIfDirty() {
    if (!server || !server->isDirty()) return;
    storage() = server->save();
    needsStore = true;
}

bool TbOleObject::store() {
    saveIfDirty();
    refreshExtent();
    if (needsStore && !silent) needsStore = !tell(TbOleMsgObjectSaved);
    return !needsStore;
}

void TbOleObject::refreshExtent(bool force) {
    if (!server || !(force || extentStale)) return;
    extentStale = false;
    extent = aspect == TbOleIcon ? extentOf(picture()) : server->extent();
}

void TbOleObject::setAvailable(bool reached) {
    if (unavailable == !reached) return;
    unavailable = !reached;
    tell(TbOleMsgLinkState, reached);
}

int32_t TbOleObject::tell(TbOleMsg message, int32_t value) {
    if (silent) return 0;
    TbOleMessage told{};
    told.message = message;
    told.window = document.window;
    told.object = this;
    told.value = value;
    return tellHost(told);
}

void TbOleObject::tellChanged(int32_t reason) {
    if (silent) return;
    TbOleMessage told{};
    told.message = TbOleMsgObjectChanged;
    told.window = document.window;
    told.object = this;
    told.value = reason;
    told.needsStore = needsStore || (server && server->isDirty());
    tellHost(told);
}

QImage TbOleObject::picture() {
    return aspect == TbOleIcon ? iconWithTitle(server->icon(48), server->title()) : server->picture();
}

void TbOleObject::changed() {
    extentStale = true;
    tell(TbOleMsgViewChanged);
    if (aspect == TbOleIcon) tell(TbOleMsgDataChanged);
    tellChanged(0);
}

void TbOleObject::shown(bool open, const QString &folder) {
    const QByteArray text = folder.toUtf8();
    TbOleMessage told{};
    told.message = TbOleMsgShowWindow;
    told.window = document.window;
    told.object = this;
    told.value = open;
    told.text = text.constData();
    if (!silent) tellHost(told);
}

void TbOleObject::failed(Error error) {
    report(error, this, true);
}
