#include "runtime/records/portalrows.h"

#include "runtime/records/state.h"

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

// Those of `kept` that the file still has, then what is new among the related ones.
Records merged(Document &file, const Order &kept, const Records &related) {
    if (kept.records == related->records) return related;
    std::unordered_set<std::string_view> others(related->records.begin(), related->records.end());
    const auto rows = std::make_shared<Order>();
    rows->byKey = false;
    FileSlot slot = file.read();
    for (const Bytes &record : kept.records)
        if (others.erase(record) || DBKeyExists(slot, at::Records + record)) rows->records.push_back(record);
    for (const Bytes &record : related->records)
        if (others.contains(record)) rows->records.push_back(record);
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
    const Answer<Records> related = relatedRecords(master, relationship);
    if (!related || !keptOf(master, relationship)) return related;
    Document &home = *master.document();
    const Bytes field = stateOf(home).definitions().relationships.at(relationship).masterField;
    const Text match = getValue(master, {{}, field}).valueOr({}).text.text;
    const Answer<Document *> file = reach(home, relationship);

    KeptRows &kept = *keptOf(master, relationship);
    if (!file || misses != Quiet::misses()) return kept.rows ? kept.rows : *related;
    if (!kept.rows || kept.match != match)
        kept = {match, *related, *related};
    else if (kept.related != *related)
        kept = {match, merged(**file, *kept.rows, *related), *related};
    return kept.rows;
}

} // namespace records
