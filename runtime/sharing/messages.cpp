#include "runtime/sharing/messages.h"

#include "runtime/records/follow.h"

#include <QFileInfo>

#include <algorithm>

namespace sharing {
namespace {

constexpr size_t MostNotes = 5000; // beyond them all is read anew

} // namespace

void write(Message &out, const Failure &failure) {
    out.u16(uint16_t(failure.code)).pstr(failure.field.relationship).pstr(failure.field.field);
    out.pstr(failure.about);
}

Failure readFailure(ByteReader &in) {
    Failure failure;
    failure.code = in.i16();
    failure.field.relationship = in.pstr();
    failure.field.field = in.pstr();
    failure.about = in.pstr();
    return failure;
}

void write(Message &out, const std::vector<Change> &notes) {
    out.u32(uint32_t(notes.size()));
    for (const Change &note : notes) {
        out.u8(note.kind).pstr(note.key).pstr(note.field.relationship).pstr(note.field.field);
        out.u16(unsigned(note.field.repetition));
    }
}

std::vector<Change> readNotes(ByteReader &in, int document) {
    std::vector<Change> notes;
    for (uint32_t count = in.u32(); count > 0 && in.ok(); --count) {
        Change note;
        const unsigned kind = in.u8();
        if (kind > Change::Elsewhere) {
            in.fail();
            break;
        }
        note.kind = Change::Kind(kind);
        note.document = document;
        note.key = in.pstr();
        note.field.relationship = in.pstr();
        note.field.field = in.pstr();
        note.field.repetition = in.u16();
        notes.push_back(std::move(note));
    }
    return notes;
}

void write(Message &out, const std::vector<Bytes> &keys) {
    out.u32(uint32_t(keys.size()));
    for (const Bytes &key : keys)
        out.pstr(key);
}

std::vector<Bytes> readKeys(ByteReader &in) {
    std::vector<Bytes> keys;
    for (uint32_t count = in.u32(); count > 0 && in.ok(); --count)
        keys.push_back(in.pstr());
    return keys;
}

Text nameOf(const Document &document) {
    return toText(QFileInfo(QString::fromStdString(document.path())).fileName());
}

bool isOwn(std::string_view key) {
    static const Bytes own[] = {at::RequestTree, at::Found, at::Sorted, at::SortFields, at::GlobalValues,
                                at::LastLayout, at::RecordCount, at::WindowState, at::LastRecord,
                                at::ViewLeftBy,
                                // Made by the host, who alone knows all passwords.
                                at::PasswordsAgain, at::PasswordCheck};
    return std::ranges::any_of(own, [&](const Bytes &one) { return key.starts_with(one); });
}

Bytes withoutOwn(const Bytes &changes, bool *onlyRecords) {
    Bytes kept;
    engine::chooseChanges(
        changes,
        [&](const engine::OneChange &change) {
            if (isOwn(change.key)) return false;
            const bool ofRecords =
                std::ranges::any_of(std::initializer_list<std::string_view>{at::LastKey, at::Records,
                                                                            at::AllRecords, at::Indexes},
                                    [&](std::string_view one) { return change.key.starts_with(one); });
            if (onlyRecords && !ofRecords) *onlyRecords = false;
            return true;
        },
        &kept);
    return kept;
}

std::vector<Bytes> ownLocks(Document &document) {
    std::vector<Bytes> keys = heldKeys(document), edited = records::editedRecords(document);
    std::ranges::move(edited, std::back_inserter(keys));
    std::ranges::sort(keys);
    return keys;
}

static int following = 0;

bool isFollowing() {
    return following > 0;
}

void follow(Document &document, std::vector<Change> notes, bool onlyRecords) {
    struct Scope {
        Scope() { ++following; }
        ~Scope() { --following; }
    } const scope;
    const int id = document.id();
    std::vector<Change> told;
    if (!onlyRecords || notes.size() > MostNotes) told.push_back({Change::TakenBack, id, {}, {}});
    told.push_back({Change::Elsewhere, id, {}, {}});
    std::ranges::move(notes, std::back_inserter(told));
    if (Failure failure = records::followOthers(document, told)) questions().report(failure);
    tellChanged(told);
}

} // namespace sharing
