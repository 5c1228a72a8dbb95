#include "runtime/objects/live.h"

#include "runtime/documents/storedrecords.h"

#include <QCryptographicHash>
#include <algorithm>

namespace objects {

Bytes bytesOf(const TbOleBlock &block) {
    const Bytes bytes(reinterpret_cast<const char *>(block.data), block.size);
    free(block.data);
    return bytes;
}

namespace {

// The library's record beside the bytes, least significant bytes first.
Bytes toPart(const TbOlePersistData &persist) {
    ByteWriter writer;
    for (const int32_t value : {persist.size, persist.pendingExtent, persist.width, persist.height})
        for (int shift = 0; shift < 32; shift += 8)
            writer.u8(uint8_t(uint32_t(value) >> shift));
    return writer.bytes();
}

TbOlePersistData fromPart(const Bytes &part) {
    int32_t values[4] = {};
    for (size_t i = 0; i < std::min<size_t>(part.size(), 16); ++i)
        values[i / 4] = int32_t(uint32_t(values[i / 4]) | uint32_t(uint8_t(part[i])) << (i % 4 * 8));
    return {values[0], values[1], values[2], values[3]};
}

OleRefRecord reference(const Bytes *part) {
    OleRefRecord record;
    if (part) fromStored(*part, record);
    return record;
}

} // namespace

bool isObject(const Contents &contents) {
    return contents.part("EMBO");
}

QString versionOf(const Contents &contents) {
    const Bytes *object = contents.part("EMBO");
    if (!object) return {};
    return QCryptographicHash::hash(QByteArrayView(object->data(), qsizetype(object->size())),
                                    QCryptographicHash::Sha256)
        .toHex();
}

QString versionIn(const Answer<FieldValue> &value) {
    const Answer<Contents> contents = value ? contentsOf(*value) : Answer<Contents>();
    return contents ? versionOf(*contents) : QString();
}

Found findAt(const ContentPlace &place) {
    if (!place.layout.empty()) {
        Document *document = documentById(place.document);
        const Answer<Bytes> part =
            document ? readItemPart(*document, ItemStore::LayoutGraphics, place.field, "OLER")
                     : Answer<Bytes>();
        return !part ? Found::Nothing : reference(&*part).link ? Found::Link : Found::Object;
    }
    const Answer<FieldValue> value = valueAt(place);
    if (!value || value->isEmpty() || !value->home) return Found::Nothing;
    const Answer<Bytes> part =
        readItemPart(*value->home, ItemStore::ContainerValues, value->text.text, "OLER");
    return !part ? Found::Nothing : reference(&*part).link ? Found::Link : Found::Object;
}

bool isBusy() {
    return Action::current() || dialogs::isDialogUp() || isOccupied();
}

Answer<FieldValue> valueAt(const ContentPlace &place) {
    Document *document = documentById(place.document);
    if (!document) return {};
    if (!place.layout.empty()) {
        Answer<Item> item = readItem(*document, ItemStore::LayoutGraphics, place.field);
        if (!item) return item.failure();
        FieldValue value = contentsValue(Contents(std::move(*item)));
        value.text.text = place.field;
        return value;
    }
    RecordCursor cursor(*document, AllRecords);
    if (!place.record.empty()) cursor.place(place.record);
    return getValue(cursor, {{}, place.field, place.repetition});
}

bool isInEdit(const ContentPlace &place) {
    Document *document = documentById(place.document);
    if (!document || !place.layout.empty() || place.record.empty()) return false;
    RecordCursor cursor(*document, AllRecords);
    cursor.place(place.record);
    return isEdited(cursor);
}

Failure storeAt(ContentPlace &place, const Contents &contents) {
    if (place.layout.empty()) return storeContents(place, contents);
    Document *document = documentById(place.document);
    if (!document) return Fail::NoRecord;
    Action action;
    const Answer<Bytes> item = replacePicture(*document, place.layout, place.field, contents);
    if (!item) return item.failed() ? item.failure() : Failure(Fail::NoRecord);
    if (Failure failure = action.commit()) return failure;
    place.field = *item;
    return {};
}

LiveObject::LiveObject(ContentPlace where, QWidget *window, bool silent) : place(std::move(where)) {
    const Document *file = home();
    document = TbOleNewDoc(window, file ? file->path().c_str() : "");
    object = TbOleNewObject(document, this, nullptr, silent);
}

LiveObject::~LiveObject() {
    TbOleDeleteObject(object);
    TbOleDeleteDoc(document);
}

bool LiveObject::load(const Contents &contents) {
    const Bytes *bytes = contents.part("EMBO"), *size = contents.part("OLEP");
    if (!bytes) return false;
    const TbOlePersistData persist = size ? fromPart(*size) : TbOlePersistData{};
    const OleRefRecord record = reference(contents.part("OLER"));
    reachable = !record.link || record.linkAvailable;
    return TbOleLoadFromMemory(object, reinterpret_cast<const uint8_t *>(bytes->data()), bytes->size(),
                               &persist, record.aspect);
}

Contents LiveObject::contents() {
    TbOleBlock bytes, picture;
    TbOlePersistData persist;
    if (!TbOleGetObjectInMem(object, &bytes) || !TbOleGetPersistData(object, &persist)) return {};
    OleRefRecord record;
    record.aspect = TbOleGetDrawAspect(object);
    record.link = TbOleIsLink(object);
    record.linkAvailable = TbOleCanUpdateLink(object);
    Item parts = {{"OLER", toStored(record)}, {"EMBO", bytesOf(bytes)}, {"OLEP", toPart(persist)}};
    if (TbOleCopyData(object, "image/png", nullptr, &picture)) parts.push_back({"PICT", bytesOf(picture)});
    return Contents(std::move(parts));
}

bool LiveObject::isInField() const {
    return versions.contains(versionIn(valueAt(place)));
}

Failure LiveObject::put() {
    const Contents now = contents();
    if (now.isEmpty()) return Fail::NoMemory;
    const bool inEdit = place.layout.empty() && activeObject() == this && placeInEdit();
    if (!inEdit || !versions.empty()) { // a new one takes the place of whatever is there
        const Answer<FieldValue> value = valueAt(place);
        if (value.failed()) return value.failure();
        if (!versions.contains(versionIn(value))) return Fail::NoRecord;
    }
    const Failure failure =
        inEdit ? Failure{ActiveEdit::setContents(now, home()), {}, {}} : storeAt(place, now);
    if (failure) return failure;
    if (inEdit) place = *placeInEdit(); // a new row begins with it
    DBFlushBuffers();                   // its own program has called it saved
    reachable = !TbOleIsLink(object) || TbOleCanUpdateLink(object);
    versions.append(versionOf(now));
    isNoted = false;
    noteStored(*this);
    return {};
}

std::vector<std::unique_ptr<LiveObject>> &liveObjects() {
    static std::vector<std::unique_ptr<LiveObject>> all;
    return all;
}

LiveObject *loadedAt(const ContentPlace &place, const QString &version) {
    for (const auto &live : liveObjects()) {
        const ContentPlace &at = live->place;
        if (at.document == place.document && at.record == place.record && at.field == place.field &&
            at.repetition == place.repetition && at.layout == place.layout && !live->versions.empty() &&
            live->versions.back() == version)
            return live.get();
    }
    return nullptr;
}

LiveObject *loadAt(const ContentPlace &place, QWidget *window) {
    const Answer<FieldValue> value = valueAt(place);
    const Answer<Contents> contents = value ? contentsOf(*value) : Answer<Contents>();
    if (!contents || !isObject(*contents)) return nullptr;
    if (LiveObject *live = loadedAt(place, versionOf(*contents))) return live;
    auto live = std::make_unique<LiveObject>(place, window);
    live->versions = {versionOf(*contents)};
    if (!live->load(*contents)) return nullptr;
    liveObjects().push_back(std::move(live));
    return liveObjects().back().get();
}

void forget(LiveObject *live) {
    if (activeObject() == live) setActiveObject(nullptr);
    std::erase_if(liveObjects(), [&](const auto &held) { return held.get() == live; });
}

} // namespace objects
