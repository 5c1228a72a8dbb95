#include "runtime/records/portalrows.h"

#include "runtime/records/indexes.h"

#include <algorithm>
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

// The kept ones that the file still has, then what is new among the related ones.
Records caughtUp(Document &file, const KeptRows &kept, const Order &related) {
    const std::vector<Bytes> &before = kept.related->records;
    const bool hasLost = kept.deletions != stateOf(file).deletions;
    auto [gone, now] = std::ranges::mismatch(before, related.records);
    if (!hasLost && now == related.records.end()) return kept.rows;

    const auto rows = std::make_shared<Order>(*kept.rows);
    rows->byKey = false;
    if (hasLost) {
        const std::unordered_set<std::string_view> there(related.records.begin(), related.records.end());
        FileSlot slot = file.read();
        std::erase_if(rows->records, [&](const Bytes &record) {
            return !there.contains(record) && !DBKeyExists(slot, at::Records + record);
        });
    }
    const std::unordered_set<std::string_view> known(gone, before.end());
    for (; now != related.records.end(); ++now) // one that was given away may be back
        if (!known.contains(*now) && !std::ranges::count(rows->records, *now)) rows->records.push_back(*now);
    return rows;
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

static const Relationship *throughOf(const RecordCursor &row) {
    Document *home = row.master() ? row.master()->document() : nullptr;
    if (!home || !row.document()) return nullptr;
    const auto &known = stateOf(*home).definitions().relationships;
    const auto at = known.find(row.relationship());
    return at == known.end() ? nullptr : &at->second;
}

Failure saveMatch(RecordCursor row) {
    const Relationship *through = throughOf(row);
    const Edit *edit = through ? stateOf(*row.document()).edit(placeOf(row)) : nullptr;
    const bool hasChanged = edit && edit->values.contains(through->relatedField);
    return hasChanged && (edit->isNew || !checkRecord(row, {})) ? saveEdit(row) : Failure();
}

bool isGivenAway(const RecordCursor &row) {
    const Relationship *through = throughOf(row);
    const FieldInfo *info =
        through ? stateOf(*row.document()).definitions().field(through->relatedField) : nullptr;
    const Answer<FieldValue> masters =
        info ? getValue(*row.master(), {{}, through->masterField}) : Answer<FieldValue>();
    if (!masters) return false; // nobody can tell
    const DataType type = DataType(info->definition.dataType);
    std::set<Bytes> wanted;
    eachLineEntry(inFile(*masters, *row.document()), type, [&](const Bytes &entry) { wanted.insert(entry); });
    bool isOwn = false;
    for (int repetition = 1; !isOwn && repetition <= info->repetitions(); ++repetition)
        eachLineEntry(getValue(row, {{}, through->relatedField, repetition}).valueOr({}), type,
                      [&](const Bytes &entry) { isOwn |= wanted.contains(entry); });
    return !isOwn;
}

} // namespace records
