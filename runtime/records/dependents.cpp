#include "runtime/documents/sight.h"
#include "runtime/records/column.h"
#include "runtime/records/matches.h"
#include "runtime/records/recalculation.h"
#include "runtime/records/serials.h"
#include "runtime/records/state.h"

#include <algorithm>
#include <map>

namespace records {
namespace {

using Entered = Answer<FieldValue>; // absent: the field stays as it is

FieldValue textValue(const Held &held, Text text) {
    FieldValue value{DataType(held.info->definition.dataType), {}, 0, &held.document()};
    value.text.text = std::move(text);
    return value;
}

// ---- Values that the program enters when a record is made or changed

Entered stamp(const Held &held, const AutoEnter &options) {
    Document &document = held.document();
    switch (options.kind) {
    case 0:
    case 2:
        return textValue(held, CurrentDateTimeText(DateType, document.formats()));
    case 1:
    case 3:
        return textValue(held, CurrentDateTimeText(TimeType, document.formats()));
    case 4:
    case 5:
        return textValue(held, document.userName());
    }
    return {};
}

// A new row of a portal begins as the first row of the record that its window showed last.
Entered lastVisited(const Held &held) {
    const RecordCursor *master = held.cursor.master();
    Document &document = master ? *master->document() : held.document();
    RecordCursor last(document, AllRecords);
    if (!last.goTo(stateOf(document).visited)) return {};
    return getValue(last, {held.cursor.relationship(), held.field.field, held.field.repetition});
}

Entered eventValue(const Held &held) {
    const int options = held.info->definition.options;
    const Bytes &field = held.field.field;
    if (options & EntersSerial) {
        const Answer<Text> serial = nextSerial(held.document(), field);
        return serial ? Entered(textValue(held, *serial)) : Entered(serial.failure());
    }
    const AutoEnter entered = autoEnterOf(held.document(), field);
    if (options & EntersMoment) return stamp(held, entered);
    if (options & EntersData) return textValue(held, entered.data);
    if (options & EntersLastRecord) return lastVisited(held);
    return {};
}

// ---- Lookups

// Records can be written without the file then.
bool isKnownToBeMissing(Document &document, const Bytes &relationship) {
    const Answer<Document *> file = relatedDocument(document, relationship);
    return !file && !file.failed();
}

// What is worked out without a hidden value is not what the lookup means.
Failure hiddenIn(Document &document, const CatalogKey &field) {
    Failure failure = checkSight(document, field, ReadBy::File);
    return failure.code == Fail::FieldHidden ? failure : Failure();
}

Answer<RecordCursor> lookedUp(const Held &held, const Lookup &lookup) {
    Document &document = held.document();
    const auto &known = stateOf(document).definitions().relationships;
    const auto at = known.find(lookup.relationship);
    const Failure undefined{Fail::WrongRelationship, {lookup.relationship, lookup.field}};
    if (at == known.end()) return undefined;
    const Answer<Held> master = holderOf(held.cursor, {{}, at->second.masterField, held.field.repetition});
    if (!master) return undefined;
    if (Failure hidden = hiddenIn(document, {{}, at->second.masterField})) return hidden;
    const bool repeats = master->info->repetitions() > 1;
    if (!(lookup.options & 3) && (held.field.repetition == 1 || !repeats)) {
        return RecordCursor::related(held.cursor, lookup.relationship);
    }
    const Answer<FieldValue> value = valueOf(*master);
    if (!value || value->isEmpty()) return value.failure();
    const Answer<Document *> other = relatedDocument(document, lookup.relationship);
    if (!other) return other.failure();
    const FieldInfo *match = stateOf(**other).definitions().field(at->second.relatedField);
    if (match && !mayRead(**other, *match))
        return Failure{Fail::FieldHidden, {lookup.relationship, at->second.relatedField}};
    const Nearest nearest = lookup.options & 1   ? Nearest::Lower
                            : lookup.options & 2 ? Nearest::Higher
                                                 : Nearest::No;
    const Answer<Bytes> record = matchFor(**other, at->second.relatedField, inFile(*value, **other), nearest);
    if (!record) return record.failure();
    RecordCursor cursor(**other, AllRecords);
    cursor.place(*record);
    return cursor;
}

int matchRepetitions(const Held &held, const Lookup &lookup) {
    const Definitions &definitions = stateOf(held.document()).definitions();
    const FieldInfo *master =
        definitions.field(definitions.relationships.at(lookup.relationship).masterField);
    return std::max(1, master ? master->repetitions() : 1);
}

Entered lookUp(const Held &held) {
    enum { OtherwiseText = 4, EmptyToo = 8 };
    const Lookup lookup = lookupOf(held.document(), held.field.field);
    const bool container = held.info->definition.dataType == ContainerType;
    if (isKnownToBeMissing(held.document(), lookup.relationship)) { // but not with what was right before
        const Answer<FieldValue> former = storedValue(held);
        if (former && former->isEmpty()) return {};
        return former ? missingFile(held.document(), lookup.relationship) : former.failure();
    }
    const Answer<RecordCursor> from = lookedUp(held, lookup);
    if (from.failed()) return from.failure();
    if (!from) {
        // Repetitions beyond those of the field that is matched have nothing to be looked up by.
        if (!(lookup.options & OtherwiseText) || held.field.repetition > matchRepetitions(held, lookup))
            return {};
        return textValue(held, container ? Text() : lookup.otherwise);
    }
    if (Failure hidden = hiddenIn(held.document(), {lookup.relationship, lookup.field})) return hidden;
    const Answer<Held> source = holderOf(*from, {{}, lookup.field, held.field.repetition});
    if (!source) return Failure(Fail::WrongRelationship, {lookup.relationship, lookup.field});
    // Where each repetition finds a record of its own, all take that one's value.
    const bool takesFirst = source->info->repetitions() == 1 && matchRepetitions(held, lookup) > 1;
    if (held.field.repetition > source->info->repetitions() && !takesFirst) return {};
    if ((source->info->definition.dataType == ContainerType) != container)
        return Failure(Fail::NoField, held.field);
    const ToBeStored stored;
    Entered value = getValue(source->cursor, source->field);
    if (value && (value->isEmpty() || isLost(*value)) && !(lookup.options & EmptyToo)) return {};
    return value;
}

// ---- One dependent

Entered valueFor(const Held &held, bool event) {
    const int options = held.info->definition.options;
    if (event && held.field.repetition == 1) { // a copy keeps what the others have
        const Entered value = eventValue(held);
        if (value || value.failed()) return value;
    }
    if (options & LooksUp) return lookUp(held);
    if (!(options & EntersFormula)) return {};
    const Answer<FieldValue> before = storedValue(held);
    if (before && !before->isEmpty()) return {};
    const Entered value = calculate(held.cursor, held.field, *held.info, held.info->code);
    const Failure failure = value.failure();
    if (failure.code == Fail::NoFile && isKnownToBeMissing(held.document(), failure.field.relationship))
        return {};
    return value;
}

// What the program enters or looks up.
Failure enter(Held held, const Dependent &dependent, int repetition, Lookups lookups) {
    const FieldInfo &info = *held.info;
    int first = repetition, last = repetition;
    if (dependent.whole || repetition == 0) {
        first = 1;
        last = dependent.event ? lastRepetition(held.cursor, info, held.field.field) : info.repetitions();
    }
    Failure worst;
    for (int at = first; at <= std::min(last, info.repetitions()); ++at) {
        held.field.repetition = at;
        if (lookups == Lookups::IntoEmpty && !isBlank(held)) continue;
        const Failure failure = putResult(held, valueFor(held, dependent.event));
        if (failure && !worst) worst = failure;
    }
    return worst;
}

using Changed = std::map<Bytes, std::set<int>>; // repetitions of calculations, by the key that others read

Failure updateOne(const Held &held, const Dependent &dependent, int repetition, Changed &changed,
                  Lookups lookups) {
    const FieldInfo &info = *held.info;
    const bool isCalculation = info.is(FieldDefinition::StoredCalculation),
               isData = info.is(FieldDefinition::Data);
    if (isData && NoAutomatic::isOn()) return {};
    if ((!isCalculation && !isData) || held.cursor.isRequest() || !isEdited(held.cursor)) {
        note(held.document(), Change::Field, held.cursor.record(),
             held.field); // shown anew; nothing is stored
        return {};
    }
    const OwnRights rights(held.document());
    if (isData) return enter(held, dependent, repetition, lookups);
    std::set due{dependent.whole ? 0 : repetition};
    for (const Bytes &read : info.repeats)
        if (const auto at = changed.find(read); at != changed.end())
            due.insert(at->second.begin(), at->second.end());
    std::set<int> followed;
    const Failure failure = recalculate(held, due, followed);
    if (!followed.empty()) changed[MakeCatalogKey({{}, held.field.field})] = std::move(followed);
    return failure;
}

// The lookup names what is gone: the field stays as it is, as when nothing is found. Where there is a value
// that the user may not see, what was right before would stand beside it.
bool isOutOfReach(const Held &held, const Failure &failure) {
    if (!held.info->is(FieldDefinition::Data) || !(held.info->definition.options & LooksUp)) return false;
    if (failure.code != Fail::FieldHidden)
        return failure.code == Fail::NoField || failure.code == Fail::WrongRelationship;
    const Answer<FieldValue> former = storedValue(held);
    return former && former->isEmpty();
}

int withoutAutomatic = 0;

} // namespace

Answer<FieldValue> lookedUpFor(const Held &held) {
    return lookUp(held);
}

Answer<FieldValue> stampOf(const Held &held) {
    return stamp(held, autoEnterOf(held.document(), held.field.field));
}

NoAutomatic::NoAutomatic() {
    ++withoutAutomatic;
}
NoAutomatic::~NoAutomatic() {
    --withoutAutomatic;
}
bool NoAutomatic::isOn() {
    return withoutAutomatic > 0;
}

// The list holds what follows indirectly too, so nothing is followed up here. A dependent that fails does not
// keep the others from being worked out; the first failure is reported.
Failure updateDependents(const RecordCursor &cursor, const std::vector<Dependent> &dependents, int repetition,
                         Lookups lookups) {
    Failure first;
    Changed changed;
    for (const Dependent &dependent : dependents) {
        const Answer<Held> held = holderOf(cursor, {{}, dependent.field});
        if (!held) continue;
        const Failure failure = updateOne(*held, dependent, repetition, changed, lookups);
        const bool counts = lookups == Lookups::Needed || !isOutOfReach(*held, failure);
        if (failure && counts && !first) first = failure;
    }
    return first;
}

Failure workOutAgain(RecordCursor &cursor, const std::vector<Dependent> &dependents) {
    if (Failure failure = beginEdit(cursor)) return failure;
    if (Failure failure = updateDependents(cursor, dependents, 0, Lookups::Needed)) return failure;
    return endEdit(cursor, {false, {}});
}

// ---- Serial numbers

namespace {

// Digit by digit: serial numbers may be longer than any number. As wide as before, or wider. Not below zero.
Text counted(Text digits, int64_t by) {
    const size_t length = digits.size();
    for (size_t at = digits.size(); by != 0;) {
        if (at == 0) {
            digits.insert(digits.begin(), '0');
            at = 1;
        }
        --at;
        const int64_t sum = digits[at] - '0' + by;
        int64_t carry = sum / 10, rest = sum % 10;
        if (rest < 0) rest += 10, --carry;
        digits[at] = char('0' + rest);
        by = carry;
    }
    const size_t zeros = std::min(digits.find_first_not_of('0'), digits.size() - 1);
    if (digits.size() > length) digits.erase(0, std::min(zeros, digits.size() - length));
    return digits;
}

// How far a step leads below zero; 0 when it does not.
int64_t belowZero(const Text &digits, int64_t by) {
    constexpr size_t Longest = 18; // of what surely fits; longer ones are larger than any step
    const size_t first = std::min(digits.find_first_not_of('0'), digits.size() - 1);
    return digits.size() - first > Longest ? 0 : std::max<int64_t>(0, -by - std::stoll(digits.substr(first)));
}

struct Serial {
    Text before, digits, after;

    explicit Serial(const Text &text) {
        const auto digit = [](char c) { return c >= '0' && c <= '9'; };
        size_t end = text.size();
        while (end > 0 && !digit(text[end - 1]))
            --end;
        size_t start = end;
        while (start > 0 && digit(text[start - 1]))
            --start;
        before = text.substr(0, start);
        digits = text.substr(start, end - start);
        after = text.substr(end);
    }
    bool isNumber() const { return after.empty() && (before.empty() || before == "-"); }
};

// Whether one that counts by such steps comes to the other, or past it.
bool leadsTo(const Text &from, const Text &number, int64_t by) {
    const Serial one(from), other(number);
    const bool numbers = one.isNumber() && other.isNumber();
    if (one.digits.empty() || other.digits.empty()) return from == number;
    if (!numbers && (one.before != other.before || one.after != other.after)) return false;
    const bool upwards = by >= 0;
    if (one.before != other.before) return other.before.empty() == upwards; // one of them is below 0
    const size_t width = std::max(one.digits.size(), other.digits.size());
    const auto filled = [&](const Text &digits) { return Text(width - digits.size(), '0') + digits; };
    const int order = filled(other.digits).compare(filled(one.digits));
    const bool isHigher = numbers && !one.before.empty() ? order < 0 : order > 0;
    return order == 0 || isHigher == upwards;
}

} // namespace

Answer<Text> advanceSerial(const Text &text, int64_t by) {
    Serial serial(text);
    auto &[before, digits, after] = serial;
    if (digits.empty()) return text;
    const bool isNumber = serial.isNumber();
    if (isNumber && !before.empty()) by = -by;
    if (const int64_t below = belowZero(digits, by)) {
        if (!isNumber) return Failure(Fail::WrongReplacement, {}, text);
        before = before.empty() ? "-" : "";
        digits = counted(Text(digits.size(), '0'), below);
    } else {
        digits = counted(digits, by);
    }
    if (isNumber && digits.find_first_not_of('0') == Text::npos) before.clear();
    Text advanced = before + digits + after;
    if (advanced.size() > 255) return Failure(Fail::WrongReplacement, {}, text);
    return advanced;
}

Answer<Text> nextSerial(Document &document, const Bytes &field) {
    const AutoEnter options = autoEnterOf(document, field);
    const Text next = advanceSerial(options.nextSerial, options.increment).valueOr(options.nextSerial);
    if (Failure failure = setNextSerial(document, field, next)) return failure;
    return options.nextSerial;
}

BroughtSerials::BroughtSerials(Document &document, const Bytes &field)
    : m_document(document), m_field(field) {
    const AutoEnter options = autoEnterOf(document, field);
    m_by = options.increment;
    m_furthest = options.nextSerial;
}

void BroughtSerials::add(const Text &number) {
    if (!leadsTo(m_furthest, number, m_by)) return;
    m_furthest = number;
    m_any = true;
}

Failure BroughtSerials::pass() const {
    if (!m_any || !leadsTo(autoEnterOf(m_document, m_field).nextSerial, m_furthest, m_by)) return {};
    return setNextSerial(m_document, m_field, advanceSerial(m_furthest, m_by).valueOr(m_furthest));
}

std::vector<Bytes> uniqueSerials(Document &document) {
    if (NoAutomatic::isOn() || document.readOnly()) return {};
    return stateOf(document).definitions().uniqueSerials;
}

Failure passNumbers(Document &document, const Bytes &field) {
    BroughtSerials taken(document, field);
    const auto use = [&](size_t, size_t, std::string_view text) { taken.add(Text(text)); };
    const Failure failure = readColumns(document, {field}, {}, use);
    return failure ? failure : taken.pass();
}

static Answer<bool> isTaken(Document &document, const Bytes &field, const Text &number) {
    const DataType type = DataType(stateOf(document).definitions().field(field)->definition.dataType);
    const Answer<std::vector<Bytes>> records =
        matches(document, field, {type, {number, {}, {}}, 0, &document});
    return records.failed() ? Answer<bool>(records.failure()) : Answer<bool>(records && !records->empty());
}

Failure passTakenNumbers(Document &document, const Bytes &field) {
    for (Text last;;) {
        const Text next = autoEnterOf(document, field).nextSerial;
        const Answer<bool> taken = isTaken(document, field, next);
        if (!taken || !*taken || next == last) return taken.failure(); // some counts end
        if (Failure failure = nextSerial(document, field).failure()) return failure;
        // "f-12" is none that "F-12" counts to: such ones are passed one by one.
        if (Failure failure = last.empty() ? passNumbers(document, field) : Failure()) return failure;
        last = next;
    }
}

// ---- Values that depend on today's date

namespace {

// As it is stored: month, day and year without leading zeros, the year in two digits.
Text todayText() {
    const DateRec today = Intl_DaysToDRec(SecondsToTypedValue(DateType, GetDateTime()));
    return std::to_string(today.month) + "/" + std::to_string(today.day) + "/" +
           std::to_string(today.year % 100);
}

} // namespace

Failure updateForToday(Document &document) {
    if (document.readOnly()) return {};
    completeCalculations(document);
    const Bytes key = at::Today;
    const std::vector<Dependent> dependents = stateOf(document).definitions().newDay;
    FileSlot slot = document.read();
    Text last;
    if (DBGet(slot, key, last) && last == todayText()) return {};
    if (!dependents.empty()) {
        const auto progress = questions().progress(522, recordsOf(document, AllRecords).size(), true);
        if (Failure failure = workOutAgain(document, dependents, *progress))
            return failure; // tried again at the next opening
    }
    Action action;
    slot = document.write();
    if (!DBPut(slot, key, todayText())) return engineFailure();
    return action.commit();
}

} // namespace records
