#include "runtime/documents/missing.h"
#include "runtime/records/filesread.h"
#include "runtime/records/showing.h"

namespace records {
namespace {

// Drops what no longer holds after definitions changed, or after an action was taken back.
class Watch : public Observer {
public:
    // What was shown without it is worked out again.
    void opened(Document &) override { ++State::changesAnywhere; }
    void closing(Document &document) override {
        if (document.readOnly()) return;
        Action action;
        Failure failure = writeSortedOrder(document);
        if (!failure) failure = action.commit();
        if (failure) questions().report(failure);
    }
    void changed(const std::vector<Change> &changes) override {
        for (const Change &change : changes) {
            Document *document = documentById(change.document);
            if (!document) continue;
            if (change.kind == Change::Items || change.kind == Change::TakenBack)
                stateOf(*document).forget(change.kind);
        }
    }
};

int showing = 0;
int quiet = 0;
int allMisses = 0;

} // namespace

ForShowing::ForShowing() {
    ++showing;
}

ForShowing::~ForShowing() {
    --showing;
}

bool ForShowing::isOn() {
    return showing && !Action::current();
}

Quiet::Quiet() {
    ++quiet;
}

Quiet::~Quiet() {
    if (--quiet == 0) allMisses = m_before; // who reads meanwhile has missed nothing
}

bool Quiet::isOn() {
    return quiet > 0;
}

bool Quiet::missed() const {
    return allMisses != m_before;
}

void Quiet::miss() {
    ++allMisses;
}

int Quiet::misses() {
    return allMisses;
}

Answer<Document *> reach(Document &document, const Bytes &relationship) {
    const Relationship &through = stateOf(document).definitions().relationships.at(relationship);
    const Answer<Document *> other = relatedDocument(document, through, !Quiet::isOn());
    if (other) FilesRead::note(**other);
    if (other || other.failed()) return other;
    if (ForShowing::isOn() && isMissing(document, through.file)) {
        FilesRead::noteMissing();
        return {};
    }
    if (!Quiet::isOn()) return missingFile(document, relationship);
    Quiet::miss();
    return {};
}

State::State(Document &document) : document(document) {
    static Watch watch;
    static const bool added = (addFormulaFunctions(), true);
    (void)added;
    if (document.hasOwnLists()) copyLists();
}

// What is changed in a file that cannot be written lies beside it: it begins with what the file has.
void State::copyLists() {
    FileSlot source = document.read(), target = document.lists();
    for (const Bytes &key : {FoundSetList, at::Sorted, at::SortFields, at::GlobalValues, at::LastRecord}) {
        DBCopyRange(source, target, key);
    }
    withdrawView(document, target); // a failure is that of the temporary file: it shows with the next list
    undo(document, [](State &state) { state.copyLists(); });
}

void State::forget(Change::Kind why) {
    // Callers that had something taken back within their work go on with the definitions they have.
    if (why != Change::TakenBack) {
        m_definitions.reset();
        stopMaker(*this);
    } else {
        ++deletions; // of what the action had added
    }
    indexed.reset();
    matches.clear();
    forgetSummaries();
}

void State::valuesChange(const Bytes &record) {
    constexpr size_t MostFollowed = 200; // after so many it is quicker to begin anew
    valuesChange();
    if (!groups.now || groups.changesHere != changesHere - 1 || groups.records.size() >= MostFollowed) return;
    groups.changesHere = changesHere;
    if (groups.changesAnywhere == changesAnywhere - 1) groups.changesAnywhere = changesAnywhere;
    groups.records.insert(record);
}

const Definitions &State::definitions() {
    if (!m_definitions) {
        m_definitions = std::make_shared<Definitions>(document);
        undo(document, [](State &state) { state.m_definitions.reset(); }); // they may be those of the action
    }
    return *m_definitions;
}

Edit *State::edit(const Bytes &place) {
    if (edits.empty()) return nullptr;
    const auto at = edits.find(place);
    return at == edits.end() ? nullptr : &at->second;
}

void undo(Document &document, std::function<void(State &)> back) {
    Action *action = Action::current();
    if (!action) return;
    action->whenTakenBack([id = document.id(), back = std::move(back)] {
        if (Document *open = documentById(id)) back(stateOf(*open));
    });
}

void note(Document &document, Change::Kind kind, const Bytes &key, const CatalogKey &field) {
    if (Action *action = Action::current()) action->note({kind, document.id(), key, field});
}

Bytes placeOf(const RecordCursor &cursor) {
    return (cursor.isRequest() ? cursor.list() : at::Records) + cursor.record();
}

FileSlot slotOf(Document &document, const Bytes &place, bool write) {
    if (!place.starts_with(at::Records)) return document.lists();
    return write ? document.write() : document.read();
}

} // namespace records
