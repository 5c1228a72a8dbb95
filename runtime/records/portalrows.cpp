#include "runtime/records/portalrows.h"

#include "runtime/records/indexes.h"

#include <algorithm>
#include <span>
#include <unordered_set>

namespace records {
namespace {

Edit *editOf(const RecordCursor &master) {
    Document *document = master.document();
    return document ? stateOf(*document).edit(placeOf(master)) : nullptr;
}

KeptRows *keptOf(const RecordCursor &master, const Bytes &relationship) {
    Edit *edit = editOf(master);
    return edit && edit->rows.contains(relationship) ? &edit->rows[relationship] : nullptr;
}

using Part = std::span<const Bytes>;

// Most of the time a single record has come, gone or moved: without what both have at their ends.
std::pair<Part, Part> differing(Part before, Part now) {
    const auto first = std::ranges::mismatch(before, now);
    before = {first.in1, before.end()};
    now = {first.in2, now.end()};
    while (!before.empty() && !now.empty() && before.back() == now.back()) {
        before = before.first(before.size() - 1);
        now = now.first(now.size() - 1);
    }
    return {before, now};
}

// The kept ones that the file still has, then what is new among the related ones.
Records caughtUp(Document &file, const KeptRows &kept, const Order &related) {
    const auto [before, now] = differing(kept.related->records, related.records);
    std::unordered_set<std::string_view> come(now.begin(), now.end());
    for (const Bytes &record : before)
        come.erase(record);
    const bool hasLost = kept.deletions != stateOf(file).deletions;
    if (come.empty() && !hasLost) return kept.rows;

    const auto rows = std::make_shared<Order>(*kept.rows);
    rows->byKey = false;
    if (hasLost) {
        const std::unordered_set<std::string_view> there(related.records.begin(), related.records.end());
        FileSlot slot = file.read();
        std::erase_if(rows->records, [&](const Bytes &record) {
            return !there.contains(record) && !DBKeyExists(slot, at::Records + record);
        });
    }
    if (!come.empty())
        for (const Bytes &record : rows->records)
            come.erase(record); // it was given away, and is back
    for (const Bytes &record : now)
        if (come.contains(record)) rows->records.push_back(record);
    return rows;
}

const Relationship *throughOf(const RecordCursor &row) {
    Document *home = row.master() ? row.master()->document() : nullptr;
    if (!home || !row.document()) return nullptr;
    const auto &known = stateOf(*home).definitions().relationships;
    const auto at = known.find(row.relationship());
    return at == known.end() ? nullptr : &at->second;
}

} // namespace

void keepRows(const RecordCursor &master, const Bytes &relationship) {
    if (Edit *edit = editOf(master)) edit->rows.try_emplace(relationship);
    updateKeptRows(master, relationship);
}

void releaseRows(const RecordCursor &master) {
    if (Edit *edit = editOf(master)) edit->rows.clear();
}

void updateKeptRows(const RecordCursor &master, const Bytes &relationship) {
    if (keptOf(master, relationship)) portalRecords(master, relationship);
}

Answer<Records> portalRecords(const RecordCursor &master, const Bytes &relationship) {
    const WithoutTyping stored; // else the rows would be others than those that were drawn
    const int misses = Quiet::misses();
    if (!keptOf(master, relationship)) return relatedRecords(master, relationship);
    const Answer<Records> related = relatedByKey(master, relationship);
    if (!related) return related;
    Document &home = *master.document();
    const Bytes field = stateOf(home).definitions().relationships.at(relationship).masterField;
    const Text match = getValue(master, {{}, field}).valueOr({}).text.text;
    const Answer<Document *> file = reach(home, relationship);

    KeptRows &kept = *keptOf(master, relationship);
    const bool isKnown = file && misses == Quiet::misses();
    if (!isKnown && kept.rows) return kept.rows;
    // Who changes the master's value in its own row goes on typing there, and then in the rows that follow.
    if (kept.rows && kept.match != match && *file == &home && kept.rows->find(master.record()) >= 0) {
        kept.match = match;
        kept.related = *related;
    }
    if (!kept.rows || kept.match != match) {
        const Answer<Records> rows = relatedRecords(master, relationship);
        if (!rows || !isKnown || misses != Quiet::misses()) return rows;
        kept = {match, *rows, *related, stateOf(**file).deletions};
    }
    const int64_t deletions = stateOf(**file).deletions;
    if (kept.related != *related || kept.deletions != deletions)
        kept = {match, caughtUp(**file, kept, **related), *related, deletions};
    return kept.rows;
}

bool isMasters(const RecordCursor &row) {
    const Relationship *through = throughOf(row);
    const FieldInfo *info =
        through ? stateOf(*row.document()).definitions().field(through->relatedField) : nullptr;
    if (!info) return true;
    const DataType type = DataType(info->definition.dataType);
    const Answer<FieldValue> own = getValue(*row.master(), {{}, through->masterField});
    if (!own) return true; // nobody can tell
    std::set<Bytes> wanted;
    eachLineEntry(inFile(*own, *row.document()), type, [&](const Bytes &entry) { wanted.insert(entry); });
    bool isOne = false;
    for (int repetition = 1; !isOne && repetition <= info->repetitions(); ++repetition) {
        const Answer<FieldValue> value = getValue(row, {{}, through->relatedField, repetition});
        if (!value) return true;
        eachLineEntry(*value, type, [&](const Bytes &entry) { isOne |= wanted.contains(entry); });
    }
    return isOne;
}

Failure saveMatch(RecordCursor &row) {
    const Relationship *through = throughOf(row);
    const Edit *edit = through ? stateOf(*row.document()).edit(placeOf(row)) : nullptr;
    if (!edit || !edit->values.contains(through->relatedField)) return {};
    if (edit->isNew) return saveEdit(row);
    return checkRecord(row, {}) ? Failure() : writeAhead(row);
}

} // namespace records
