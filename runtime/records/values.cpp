#include "platform/toolbox/stack.h"
#include "runtime/documents/sight.h"
#include "runtime/records/filesread.h"
#include "runtime/records/matches.h"
#include "runtime/records/remembered.h"
#include "runtime/records/showing.h"
#include "runtime/records/sorting.h"
#include "runtime/records/summaries.h"

#include <algorithm>

namespace records {
namespace {

LiveField *live = nullptr;
const Document *ownReader = nullptr; // the innermost OwnRights

// The record that a formula is worked out for.
class RecordValues : public formulas::Values {
public:
    // `result`: the field that it is for; without a key when a step stores it.
    RecordValues(const RecordCursor &cursor, const CatalogKey &result, const ReadAhead *ahead)
        : m_origin(cursor), m_repetition(result.repetition), m_isStep(result.field.empty()), m_ahead(ahead) {
        // Relationships in a formula are its own file's, however the cursor came there.
        if (!cursor.master()) {
            m_cursor = cursor;
        } else {
            m_cursor = RecordCursor(*cursor.document(), AllRecords);
            m_cursor.place(cursor.record());
        }
    }

    Answer<FieldValue> value(const CatalogKey &field) override {
        if (const std::optional<FieldValue> read = readAhead(field)) return *read;
        return getValue(m_cursor, field);
    }

    Answer<DataType> each(const CatalogKey &field,
                          const std::function<bool(const FieldValue &)> &use) override {
        if (const std::optional<FieldValue> read = readAhead(field)) {
            use(*read);
            return read->type;
        }
        if (field.relationship.empty()) return eachRepetition(m_cursor, field, use).type;
        Answer<RecordCursor> related = RecordCursor::related(m_cursor, field.relationship, 0);
        if (!related) return related.failure();
        const Answer<Records> rows = relatedRecords(m_cursor, field.relationship);
        if (!rows) return rows.failure();
        Read last;
        for (const Bytes &record : (*rows)->records) {
            related->place(record);
            last = eachRepetition(*related, {{}, field.field}, use);
            if (!last.type || !last.more) break;
        }
        return last.type;
    }

    Answer<FieldValue> summary(const CatalogKey &field, const CatalogKey &breakField) override {
        return getSummary(m_cursor, field, breakField);
    }

    int repetition() const override { return m_repetition; }
    // For a step, fields that end before the result's repetition give their first value, as those that do not
    // repeat.
    int repetitionOf(const CatalogKey &field) const override {
        if (!m_isStep || m_repetition == 1) return m_repetition;
        const Answer<Held> held = holderOf(m_cursor, field);
        const bool hasEnded = held && (held->info->single || held->info->repetitions() < m_repetition);
        return hasEnded ? 1 : m_repetition;
    }
    bool takesWholeFields() const override { return m_isStep || Values::takesWholeFields(); }
    const RecordCursor &origin() const { return m_origin; }

private:
    std::optional<FieldValue> readAhead(const CatalogKey &field) const {
        if (!m_ahead || !field.relationship.empty()) return {};
        const auto at = std::ranges::find(m_ahead->fields, field.field);
        if (at == m_ahead->fields.end()) return {};
        Document &document = *m_cursor.document();
        const FieldInfo *info = stateOf(document).definitions().field(field.field);
        return FieldValue{DataType(info->definition.dataType),
                          {m_ahead->texts[size_t(at - m_ahead->fields.begin())], {}, {}},
                          0,
                          &document};
    }
    struct Read {
        Answer<DataType> type;
        bool more = true;
    };
    static Read eachRepetition(const RecordCursor &cursor, const CatalogKey &field,
                               const std::function<bool(const FieldValue &)> &use) {
        const Answer<Held> held = holderOf(cursor, field);
        if (!held) return {held.failure()};
        Read read{DataType(held->info->definition.dataType)};
        for (int repetition = 1; read.more && repetition <= held->info->repetitions(); ++repetition) {
            const Answer<FieldValue> value = getValue(cursor, {{}, field.field, repetition});
            if (value.failed()) return {value.failure()};
            if (value && (repetition == 1 || !value->isEmpty())) read.more = use(*value);
        }
        return read;
    }

    RecordCursor m_origin, m_cursor;
    int m_repetition;
    bool m_isStep;
    const ReadAhead *m_ahead;
};

// Painting meets these all the time, and tells nobody.
Failure hidden(Document &document, const CatalogKey &field) {
    return Quiet::isOn() ? Failure(Fail::FieldHidden, field)
                         : fieldFailure(Fail::FieldHidden, document, field);
}

} // namespace

OwnRights::OwnRights(const Document &document) : m_before(std::exchange(ownReader, &document)) {}

OwnRights::~OwnRights() {
    ownReader = m_before;
}

bool mayRead(const Document &document, const FieldInfo &info) {
    return info.definition.state != 0 || ownReader == &document;
}

WithoutTyping::WithoutTyping() : m_typing(std::exchange(live, nullptr)) {}

WithoutTyping::~WithoutTyping() {
    live = m_typing;
}

const RecordCursor *cursorOf(const formulas::Values &values) {
    const auto *record = dynamic_cast<const RecordValues *>(&values);
    return record ? &record->origin() : nullptr;
}

void setLiveField(LiveField *field) {
    live = field;
}

static Answer<Records> findRelated(const RecordCursor &master, const Bytes &relationship, bool inOrder) {
    constexpr size_t MostKept = 1000;
    Document *home = master.document();
    if (!home) return {};
    const auto &known = stateOf(*home).definitions().relationships;
    const auto found = known.find(relationship);
    if (found == known.end()) return Fail::NoRelationship;
    const Relationship &through = found->second;
    const Answer<Document *> other = reach(*home, relationship);
    if (!other) return other.failure();
    const FieldInfo *matching = stateOf(**other).definitions().field(through.relatedField);
    if (matching && !mayRead(**other, *matching)) return hidden(*home, {relationship, through.relatedField});
    const Answer<FieldValue> value = getValue(master, {{}, through.masterField});
    if (!value) return value.failure();
    if (value->isEmpty()) return Records(std::make_shared<Order>());

    State &state = stateOf(**other);
    if (state.matches.size() > MostKept) state.matches.clear();
    const FieldValue match = inFile(*value, **other);
    const bool sorts = inOrder && through.options & Relationship::Sorted;
    const Bytes name = through.relatedField + (sorts ? through.sort : Bytes()) + match.text.text;
    const int misses = Quiet::misses();
    if (const auto held = state.matches.find(name);
        held != state.matches.end() && isAsRead(held->second.sortedBy)) {
        FilesRead::note(held->second.sortedBy);
        return held->second.records;
    }
    Answer<std::vector<Bytes>> rows = matchesOfLines(**other, through.relatedField, match);
    if (!rows) return rows.failure();
    const auto records = std::make_shared<Order>();
    const FilesRead sortedBy;
    if (const SortOrder order = relatedOrder(through.sort); sorts && !order.empty()) {
        const PuttingInOrder putting(std::to_string((*other)->id()) + ":" + name);
        if (putting.isAgain()) return Records(std::make_shared<Order>(Order{std::move(*rows), true, {}}));
        if (auto sortedRows = sorted(**other, *rows, order)) { // else they stay as they were made
            rows = std::move(sortedRows);
            records->byKey = false;
        }
    }
    records->records = std::move(*rows);
    if (misses == Quiet::misses()) state.matches[name] = {records, sortedBy.read()};
    return Records(records);
}

Answer<Records> relatedRecords(const RecordCursor &master, const Bytes &relationship) {
    return findRelated(master, relationship, true);
}

Answer<Records> relatedByKey(const RecordCursor &master, const Bytes &relationship) {
    return findRelated(master, relationship, false);
}

// A field that does not repeat has its one value wherever it is asked for; one that does is empty beyond its
// last.
static int repetitionIn(const FieldInfo &info, const CatalogKey &field) {
    return info.repetitions() == 1 ? 1 : field.repetition;
}

Answer<Held> holderOf(const RecordCursor &cursor, const CatalogKey &field, bool create) {
    Document *document = cursor.document();
    if (!document) return {};
    State &state = stateOf(*document);
    const bool own =
        field.relationship.empty() || (cursor.master() && cursor.relationship() == field.relationship);
    if (own) {
        const FieldInfo *info = state.definitions().field(field.field);
        if (!info || info->definition.storageKind == 0) return {};
        if (cursor.record().empty() && !create && !info->is(FieldDefinition::Global)) return {};
        // What the record's own fields work out does not follow the choice.
        return Held{cursor.withoutChoice(), {{}, field.field, repetitionIn(*info, field)}, info};
    }
    const auto &relationships = state.definitions().relationships;
    if (!relationships.contains(field.relationship)) return Failure(Fail::NoRelationship, field);
    const Answer<Document *> other = reach(*document, field.relationship);
    if (!other) return other.failure();
    const FieldInfo *info = stateOf(**other).definitions().field(field.field);
    if (!info) return {};
    if (info->is(FieldDefinition::Global)) {
        return Held{RecordCursor(**other, AllRecords), {{}, field.field, repetitionIn(*info, field)}, info};
    }
    if (cursor.isRequest())
        return Held{cursor, {field.relationship, field.field, repetitionIn(*info, field)}, info};
    if (const RecordCursor *chosen = cursor.chosen(field.relationship))
        return holderOf(*chosen, {{}, field.field, field.repetition}, create);
    Answer<RecordCursor> related = RecordCursor::related(cursor, field.relationship);
    if (!related && !related.failed() && create)
        related = RecordCursor::related(cursor, field.relationship, 0);
    if (!related) return related.failure();
    return holderOf(*related, {{}, field.field, field.repetition}, create);
}

Failure lacksRecord(Document &document, FileSlot &slot, const Bytes &place) {
    State &state = stateOf(document);
    if (place == state.found || !place.starts_with(at::Records)) return {};
    Found answer = DBKeyExists(slot, place);
    if (answer) {
        state.found = place;
        return {};
    }
    if (!answer.failed()) answer = DBKeyExists(slot, at::AllRecords + place.substr(at::Records.size()));
    if (answer.failed()) return engineFailure(document.title());
    if (!answer) return {}; // it was deleted meanwhile
    if (const auto &report = databaseServices().reportFileFailure) report(document.path(), engine::kDamaged);
    return {Fail::FileDamaged, {}, document.title()};
}

Answer<FieldValue> storedValue(const Held &held) {
    Document &document = held.document();
    const DataType type = DataType(held.info->definition.dataType);
    const bool global = held.info->is(FieldDefinition::Global);
    if (global) FilesRead::note(document, &State::globalChanges);
    const Bytes place = global ? at::GlobalValues : placeOf(held.cursor), dataKey = held.dataKey();
    if (const Edit *edit = stateOf(document).edit(place)) {
        if (const auto at = edit->values.find(dataKey); at != edit->values.end()) return at->second;
    }
    FileSlot slot = slotOf(document, place, false);
    Answer<FieldValue> value = readValue(document, slot, place + dataKey, type);
    if (value || value.failed()) return value;
    if (Failure failure = lacksRecord(document, slot, place)) return failure;
    return FieldValue{type, {}, 0, &document};
}

namespace {

Answer<FieldValue> evaluateFor(const RecordCursor &cursor, const CatalogKey &field,
                               const formulas::Wanted &wanted, std::string_view code,
                               const ReadAhead *ahead = nullptr) {
    if (!hasStackLeft()) return Failure(Fail::NoMemory, field);
    const ReadingMany reading;
    RecordValues values(cursor, field, ahead);
    const int misses = Quiet::misses();
    Answer<FieldValue> value = formulas::evaluate(code, *cursor.document(), values, wanted);
    // What a formula makes of values that are not known yet would pass for its result.
    if (misses != Quiet::misses()) return FieldValue{wanted.type, {}, 0, cursor.document()};
    return value;
}

} // namespace

Answer<FieldValue> calculate(const RecordCursor &cursor, const CatalogKey &field, const FieldInfo &info,
                             std::string_view code, const ReadAhead *ahead) {
    const OwnRights rights(*cursor.document());
    const formulas::Wanted wanted{.type = DataType(info.definition.dataType),
                                  .alwaysValid = bool(info.definition.options & AlwaysEvaluated)};
    Answer<FieldValue> value = evaluateFor(cursor, field, wanted, code, ahead);
    if (value.failure().code == Fail::TextTooLong)
        return FieldValue{wanted.type, {}, 0, cursor.document()}; // as without a result
    return value;
}

Answer<FieldValue> workOut(const RecordCursor &cursor, std::string_view code, DataType type, int repetition,
                           bool isCriterion) {
    if (!cursor.document()) return {};
    return evaluateFor(cursor, {{}, {}, repetition},
                       {.type = type, .alwaysValid = true, .isCriterion = isCriterion}, code);
}

Failure maySee(Document &document, std::string_view code) {
    const Reads reads = readsOf(code);
    for (const auto *all : {&reads.values, &reads.aggregates}) {
        for (const CatalogKey &key : *all) {
            const Failure failure = checkSight(document, key, ReadBy::User);
            if (failure.code == Fail::FieldHidden || failure.code == Fail::NoField) return failure;
        }
    }
    return {};
}

// Whether all repeating fields that a calculation reads have ended before this repetition.
static bool isBeyondSources(const Held &held) {
    int last = 1;
    for (const Bytes &key : held.info->repeats)
        if (const Answer<Held> read = holderOf(held.cursor, SplitCatalogKey(key)))
            last = std::max(last, read->info->repetitions());
    return last > 1 && held.field.repetition > last;
}

// All that a calculation's value follows from, but for what it reads: see remembered().
static Bytes nameOf(const Held &held) {
    const bool ways[] = {Quiet::isOn(), ForShowing::isOn(), OverAll::current() != nullptr};
    Bytes name;
    name.reserve(100);
    name += held.dataKey();
    const auto add = [&](const auto &part) {
        name.append(reinterpret_cast<const char *>(&part), sizeof part);
    };
    add(ways);
    add(live);
    add(State::changesAnywhere);
    for (const RecordCursor *at = &held.cursor; at && at->document(); at = at->master()) {
        add(at->document()->id());
        name.append(at->list()).append(at->record());
    }
    return name;
}

Answer<FieldValue> valueOf(const Held &held) {
    const FieldInfo &info = *held.info;
    if (info.is(FieldDefinition::Summary)) {
        if (held.cursor.isRequest()) return FieldValue{};
        return summaryOf(held, {});
    }
    if (held.field.repetition > info.repetitions())
        return FieldValue{DataType(info.definition.dataType), {}, 0, &held.document()};
    if (info.is(FieldDefinition::Calculation) && !held.cursor.isRequest()) {
        if (held.field.repetition > 1 && (info.single || isBeyondSources(held)))
            return FieldValue{DataType(info.definition.dataType), {}, 0, &held.document()};
        const auto workOut = [&] { return calculate(held.cursor, held.field, info, info.code); };
        // Only what calculations ask each other for is asked for again and again.
        return info.readsOthers && ownReader ? remembered(nameOf(held), held.field, workOut) : workOut();
    }
    return storedValue(held);
}

Answer<FieldValue> getValue(const RecordCursor &cursor, const CatalogKey &field) {
    const Answer<Held> held = holderOf(cursor, field);
    if (!held) return held.failure();
    if (!mayRead(held->document(), *held->info)) return hidden(*cursor.document(), field);
    if (live && live->holds(held->cursor, held->field)) return live->value();
    return valueOf(*held);
}

int lastRepetition(const RecordCursor &cursor, const FieldInfo &info, const Bytes &field) {
    if (info.single || info.repetitions() == 1) return 1;
    std::vector<Bytes> read = info.repeats;
    read.push_back(field); // what it has now may have to go
    int last = 1;
    for (const Bytes &key : read) {
        const Answer<Held> held = holderOf(cursor, SplitCatalogKey(key));
        if (!held) continue;
        for (int repetition = std::min(held->info->repetitions(), info.repetitions()); repetition > last;
             --repetition) {
            Held at = *held;
            at.field.repetition = repetition;
            const Answer<FieldValue> value = valueOf(at);
            if (value && !value->isEmpty()) last = repetition;
        }
    }
    return last;
}

Failure putValue(const Held &held, FieldValue value) {
    Document &document = held.document();
    State &state = stateOf(document);
    const Bytes dataKey = held.dataKey();
    if (held.info->is(FieldDefinition::Global)) { // every record may read it
        state.forgetSummaries();
        ++state.globalChanges;
    } else if (held.info->summarized) {
        touchSummaries(document, held.cursor.record());
    } else {
        state.valuesChange(held.cursor.record());
    }
    note(document, Change::Field, held.cursor.record(), held.field);
    if (held.info->is(FieldDefinition::Global)) {
        if (held.info->definition.dataType == ContainerType) {
            const Answer<FieldValue> former = storedValue(held);
            if (Failure failure = former ? releaseValue(document, *former) : former.failure()) return failure;
        }
        FileSlot slot = document.lists();
        return writeValue(slot, at::GlobalValues + dataKey, value);
    }
    const Bytes place = placeOf(held.cursor);
    Edit &edit = *state.edit(place);
    const size_t count = edit.values.size();
    FieldValue &now = edit.values[dataKey];
    const bool first = edit.values.size() > count;
    if (Failure failure = releaseValue(document, now)) return failure;
    if (!edit.beganHere()) {
        undo(document, [place, dataKey, first, former = now, modified = edit.modified,
                        counts = edit.counts](State &state) {
            Edit *edit = state.edit(place);
            if (!edit) return; // it began and ended in the action
            edit->values[dataKey] = former;
            if (first) edit->values.erase(dataKey);
            edit->modified = modified;
            edit->counts = counts;
            state.forgetSummaries();
        });
    }
    now = std::move(value);
    edit.modified = true;
    edit.counts |= !held.info->is(FieldDefinition::StoredCalculation);
    return {};
}

namespace {

// Whether a field takes values at all, whatever they are.
Failure refusal(const Held &held, const RecordCursor &cursor, const CatalogKey &field) {
    const FieldDefinition &definition = held.info->definition;
    const bool global = held.info->is(FieldDefinition::Global);
    const bool container = definition.dataType == ContainerType;
    if (definition.state == 0) return hidden(*cursor.document(), field);
    const Failure unchangeable{Fail::FieldNotWritable, field};
    if (held.field.repetition > held.info->repetitions()) return {Fail::NoField, field};
    if (held.cursor.isRequest() && !global) {
        const bool searched = !container && !held.info->is(FieldDefinition::Summary) && definition.state != 0;
        return searched ? Failure() : unchangeable;
    }
    const bool isAllowed = definition.state == 1 || ownReader == &held.document();
    if (!isAllowed || !(global || held.info->is(FieldDefinition::Data))) return unchangeable;
    return global && container && held.document().readOnly() ? unchangeable : Failure();
}

// A value that is back to what the file has needs no lookup that cannot be done: whoever tried another one
// gets out.
bool isAsBefore(const Held &held, const Failure &failure) {
    if (failure.code != Fail::NoFile && failure.code != Fail::FieldHidden) return false;
    if (held.info->is(FieldDefinition::Global)) return false;
    const Bytes place = placeOf(held.cursor);
    FileSlot slot = slotOf(held.document(), place, false);
    const Answer<FieldValue> stored =
        readValue(held.document(), slot, place + held.dataKey(), DataType(held.info->definition.dataType));
    const Answer<FieldValue> now = storedValue(held);
    return !stored.failed() && now && stored.valueOr({}).text.text == now->text.text;
}

// Into a record that is in edit; with all that follows from it.
Failure storeValue(const Held &held, const FieldValue &value, const Check &check) {
    const bool request = held.cursor.isRequest() && !held.info->is(FieldDefinition::Global);
    Answer<FieldValue> own = ownValue(value, held.document(), DataType(held.info->definition.dataType));
    if (!own) return own.failure();
    if (Failure failure = putValue(held, std::move(*own))) return failure;
    if (request) return {};
    const Failure failure = updateDependents(held.cursor, held.info->dependents, held.field.repetition,
                                             check.again ? Lookups::IntoEmpty : Lookups::Tried);
    if (failure && !isAsBefore(held, failure)) return failure;
    return check.options && !value.isEmpty() ? checkFormula(held, check) : Failure();
}

// Lookups and entered formulas may follow from a global value, in the record that it is changed at.
bool leadsToValues(const Held &held) {
    const RecordCursor &cursor = held.cursor;
    if (cursor.record().empty() || cursor.isRequest() || !mayEdit(cursor)) return false;
    const Definitions &definitions = stateOf(held.document()).definitions();
    return std::ranges::any_of(held.info->dependents, [&](const Dependent &dependent) {
        const FieldInfo *info = definitions.field(dependent.field);
        return info && info->is(FieldDefinition::Data);
    });
}

} // namespace

Failure mayChange(const RecordCursor &cursor, const CatalogKey &field) {
    const Answer<Held> held = holderOf(cursor, field, true);
    if (!held) return held.failed() ? held.failure() : Failure(Fail::FieldHidden, field);
    if (Failure failure = refusal(*held, cursor, field)) return failure;
    const bool record = !held->info->is(FieldDefinition::Global) && !held->cursor.isRequest();
    return record && !mayEdit(held->cursor) ? Failure(Fail::NoAccess, field) : Failure();
}

Failure setValue(RecordCursor &cursor, const CatalogKey &field, const FieldValue &value, const Check &check) {
    Answer<Held> held = holderOf(cursor, field, true);
    if (!held)
        return held.failed() ? held.failure()
                             : Failure(cursor.document() ? Fail::FieldHidden : Fail::NoRecord, field);
    if (Failure failure = refusal(*held, cursor, field)) return failure;
    if (LiveField *typed = live; typed && typed->holds(held->cursor, held->field)) {
        const WithoutTyping inRecord;
        const Failure failure = setValue(cursor, field, value, check);
        if (!failure) typed->stored();
        return failure;
    }

    const DataType type = DataType(held->info->definition.dataType);
    if ((value.type == ContainerType) != (type == ContainerType) && !value.isEmpty())
        return {Fail::NoField, field};
    FieldValue stored = value;
    stored.type = type;
    if (type != ContainerType)
        stored = inFile(stored, held->document()); // contents are copied when they are stored
    if (check.options) {
        if (Failure failure = checkValue(*held, stored, check)) return failure;
    }
    // A value that its formula refuses is taken back with all that followed from it.
    const bool mayBeRefused = check.options && held->info->definition.validation & ValidFormula;
    std::optional<Action> action;
    if (mayBeRefused || !Action::current()) action.emplace();
    const bool isNew = held->cursor.record().empty(), global = held->info->is(FieldDefinition::Global);
    const bool edits = !global || leadsToValues(*held);
    if (edits) {
        if (Failure failure = beginEdit(held->cursor)) return failure;
        if (!stateOf(held->document()).edit(placeOf(held->cursor))->mayChange) {
            endEdit(held->cursor, {false, {}});
            return {Fail::NoAccess, field};
        }
    }
    if (Failure failure = storeValue(*held, stored, check)) return failure;
    if (Failure failure = edits ? endEdit(held->cursor, global ? Check{false, {}} : check) : Failure())
        return failure;
    if (Failure failure = action ? action->commit() : Failure()) return failure;
    if (isNew && !global && held->cursor.list() == cursor.list()) cursor.place(held->cursor.record());
    return {};
}

} // namespace records
