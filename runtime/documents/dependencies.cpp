#include "runtime/documents/dependencies.h"

#include "runtime/documents/fields.h"
#include "runtime/documents/relationships.h"

#include <algorithm>
#include <functional>
#include <map>
#include <set>

namespace documents {

Reads readsOf(std::string_view code) {
    enum Opcode {
        Constant = 5,
        Number = 6,
        Field = 7,
        Aggregate = 8,
        Selector = 9,
        Volatile = 48,
        EmptyTest = 52,
        Random = 78,
        Status = 87,
        Today = 98,
        External = 124 // and above
    };
    Reads reads;
    ByteReader in(code);
    while (in.ok() && !in.atEnd()) {
        switch (const int opcode = in.u8()) {
        case Constant:
            in.pstr();
            break;
        case Number:
            in.skip(8);
            break;
        case Selector:
            reads.status.push_back(uint8_t(in.u8()));
            break;
        case Field:
        case Aggregate: {
            const CatalogKey key = SplitCatalogKey(engine::element(in.pstr()));
            if (in.ok()) (opcode == Field ? reads.values : reads.aggregates).push_back(key);
            break;
        }
        case Volatile:
            reads.isVolatile = true;
            break;
        case EmptyTest:
            reads.emptyTest = true;
            break;
        case Today:
            reads.newDay = true;
            break;
        default:
            reads.outside = reads.outside || opcode == Random || opcode == Status || opcode >= External;
            break;
        }
    }
    return reads;
}

namespace {

using Entry = DependencyEntry;
using Entries = std::vector<Entry>;

// Two ways from one field to another, side by side and one after the other.
uint8_t either(uint8_t a, uint8_t b) {
    if (a == Entry::MatchField || b == Entry::MatchField) return Entry::MatchField;
    if (a == Entry::Whole || b == Entry::Whole) return a == b ? Entry::Whole : Entry::AllRepetitions;
    return std::max(a, b);
}
uint8_t chained(uint8_t first, uint8_t second) {
    if (first == Entry::MatchField || second == Entry::MatchField) return Entry::MatchField;
    if (second == Entry::Whole || (first == Entry::Whole && second == Entry::SameRepetition))
        return Entry::Whole;
    return first == second && first == Entry::SameRepetition ? Entry::SameRepetition : Entry::AllRepetitions;
}

// Answers whether it tells anything new.
bool add(Entries &entries, uint8_t kind, const Bytes &dependent) {
    const bool match = kind == Entry::MatchField;
    const auto known = std::ranges::find_if(entries, [&](const Entry &entry) {
        return entry.dependent == dependent && (entry.kind == Entry::MatchField) == match;
    });
    if (known == entries.end()) {
        entries.push_back({kind, dependent});
        return true;
    }
    return std::exchange(known->kind, either(known->kind, kind)) != known->kind;
}

// The whole of a file's fields, read from their definitions.
class Graph {
public:
    explicit Graph(Document &document) : m_document(document) {
        for (const Relationship &each : relationships(document)) {
            m_masterFields[each.key] = each.masterField;
            add(lists[each.masterField], Entry::MatchField, each.key);
        }
        for (const Bytes &field : fieldsInOrder(document))
            GetFieldDefinition(document, field, fields[field]);
        for (const auto &[field, definition] : fields)
            read(field, definition);
    }

    // Lists become complete, in the order of evaluation. What follows from unstored calculations is unstored
    // too.
    void close() {
        for (auto field = fields.rbegin(); field != fields.rend(); ++field)
            rank(field->first); // ties: oldest first
        std::map<Bytes, Entries> closed;
        for (const auto &[field, entries] : lists)
            closed[field] = follow(field, entries);
        for (const Bytes &field : std::set<Bytes>(unstored)) {
            for (const Entry &entry : closed[field]) {
                if (entry.kind != Entry::MatchField && definitionOf(entry.dependent).isCalculation())
                    unstored.insert(entry.dependent);
            }
        }
        std::erase_if(closed, [](const auto &list) { return list.second.empty(); });
        lists = std::move(closed);
        classify();
    }
    bool reaches(const Bytes &from, const Bytes &wanted) {
        if (from == wanted) return true;
        const auto entries = lists.find(from);
        if (entries == lists.end()) return false;
        // A relationship may have the same key as a field.
        return std::ranges::any_of(follow(from, entries->second), [&](const Entry &entry) {
            return entry.dependent == wanted && entry.kind != Entry::MatchField;
        });
    }
    FieldDefinition definitionOf(const Bytes &field) const { // of none: a kind that fits nothing
        const auto found = fields.find(field);
        if (found != fields.end()) return found->second;
        FieldDefinition none;
        none.storageKind = 0;
        return none;
    }
    Bytes masterField(const Bytes &relationship) const {
        const auto found = m_masterFields.find(relationship);
        return found == m_masterFields.end() ? Bytes() : found->second;
    }

    std::map<Bytes, FieldDefinition> fields;
    std::map<Bytes, Entries> lists; // by field, and by the special keys
    std::set<Bytes> unstored, singlePass, checkedAtCommit;
    std::map<Bytes, std::map<Bytes, std::set<Bytes>>> related; // relationship, field read there, who reads it

private:
    // `field` reads the other one.
    void tie(const Bytes &field, const CatalogKey &read, uint8_t kind) {
        if (read.relationship.empty()) {
            if (read.field != field) add(lists[read.field], kind, field);
            return;
        }
        related[read.relationship][read.field].insert(field);
        const Bytes master = masterField(read.relationship);
        if (!master.empty() && master != field) add(lists[master], Entry::SameRepetition, field);
    }
    void read(const Bytes &field, const FieldDefinition &definition) {
        if (definition.isCalculation()) {
            readCalculation(field, definition);
        } else if (definition.storageKind == FieldDefinition::Summary) {
            const SummaryOptions summary = summaryOf(m_document, field);
            for (const CatalogKey &key : {summary.field, summary.second}) {
                if (!key.field.empty()) tie(field, key, Entry::Whole);
            }
        } else if (definition.storageKind == FieldDefinition::Data) {
            readData(field, definition);
        }
    }
    Reads readFormula(const Bytes &field) {
        Reads reads = readsOf(formulaOf(m_document, field).code);
        for (const CatalogKey &key : reads.values)
            tie(field, key, Entry::SameRepetition);
        for (const CatalogKey &key : reads.aggregates)
            tie(field, key, Entry::Whole);
        return reads;
    }
    void readCalculation(const Bytes &field, const FieldDefinition &definition) {
        const Reads reads = readFormula(field);
        if (reads.newDay) add(lists[OfNewDays], Entry::Whole, field);
        const bool constant = reads.values.empty() && reads.aggregates.empty();
        if (constant) {
            add(lists[OfNewRecords], Entry::Whole, field);
        } else if (reads.emptyTest || definition.options & AlwaysEvaluated) {
            add(lists[OfNewRecords], Entry::SameRepetition, field);
        }
        const auto elsewhere = [&](const CatalogKey &key) {
            const auto source = fields.find(key.field);
            return !key.relationship.empty() ||
                   (source != fields.end() && (source->second.storageKind == FieldDefinition::Summary ||
                                               source->second.storageKind == FieldDefinition::Global));
        };
        if (reads.isVolatile || std::ranges::any_of(reads.values, elsewhere) ||
            std::ranges::any_of(reads.aggregates, elsewhere) ||
            definition.storageKind == FieldDefinition::Calculation) {
            unstored.insert(field);
        }
        m_plainReads[field] = reads.values;
        add(lists[OfAll], Entry::SameRepetition, field);
    }
    void readData(const Bytes &field, const FieldDefinition &definition) {
        const uint16_t options = definition.options, validation = definition.validation;
        if (options & LooksUp) {
            const Bytes master = masterField(lookupOf(m_document, field).relationship);
            const bool all = options & Repeating && !(definitionOf(master).options & Repeating);
            const uint8_t kind = all ? Entry::AllRepetitions : Entry::SameRepetition;
            if (!master.empty() && master != field) {
                add(lists[master], kind, field);
                add(lists[OfAll], kind, field);
            }
        } else if (options & EntersFormula) {
            readFormula(field);
            add(lists[OfAll], Entry::SameRepetition, field);
        }
        if (options & (EntersMoment | EntersSerial | EntersData | EntersFormula | EntersLastRecord))
            add(lists[OfNewRecords], Entry::SameRepetition, field);
        const uint8_t moment = autoEnterOf(m_document, field).kind;
        if (options & EntersMoment && (moment == 2 || moment == 3 || moment == 5))
            add(lists[OfChangedRecords], Entry::SameRepetition, field);
        const uint16_t late = ValidFormula | ValidFormulaAtCommit;
        if (validation & ValidNotEmpty || (validation & late) == late) checkedAtCommit.insert(field);
    }

    // A field gets its rank after all that follow from it: higher ranks are worked out first.
    void rank(const Bytes &field) {
        if (!m_ranks.try_emplace(field, 0).second) return;
        if (const auto list = lists.find(field); list != lists.end()) {
            for (const Entry &entry : list->second) {
                if (entry.kind != Entry::MatchField) rank(entry.dependent);
            }
        }
        m_ranks[field] = ++m_lastRank;
    }
    // What was entered or looked up on one day stays as it is on the next.
    Entries follow(const Bytes &target, const Entries &direct) {
        Entries reached = direct;
        for (std::vector<Entry> work = direct; !work.empty();) {
            const Entry next = work.back();
            work.pop_back();
            const auto list = lists.find(next.dependent);
            if (next.kind == Entry::MatchField || next.dependent == target || list == lists.end()) continue;
            for (const Entry &entry : list->second) {
                if (target == OfNewDays && definitionOf(entry.dependent).storageKind == FieldDefinition::Data)
                    continue;
                const uint8_t kind = chained(next.kind, entry.kind);
                if (add(reached, kind, entry.dependent)) work.push_back({kind, entry.dependent});
            }
        }
        std::ranges::stable_sort(reached, std::greater<>(), [&](const Entry &entry) {
            return entry.kind == Entry::MatchField ? 0 : m_ranks[entry.dependent];
        });
        return reached;
    }

    // Calculations that read nothing repetition by repetition have one result; the others are worked out for
    // all.
    void classify() {
        for (Entry &entry : lists[OfAll]) {
            const FieldDefinition definition = definitionOf(entry.dependent);
            if (definition.storageKind == FieldDefinition::Summary) entry.kind = Entry::SummaryField;
            if (!definition.isCalculation()) continue;
            const bool single =
                std::ranges::all_of(m_plainReads[entry.dependent], [&](const CatalogKey &key) {
                    return key.relationship.empty() && singlePass.contains(key.field);
                });
            if (single) singlePass.insert(entry.dependent);
            entry.kind = single ? Entry::Whole : Entry::AllRepetitions;
        }
        for (auto &[field, entries] : lists) {
            for (Entry &entry : entries) {
                if (field != OfAll && entry.kind == Entry::Whole && !singlePass.contains(entry.dependent))
                    entry.kind = Entry::AllRepetitions;
            }
        }
    }

    Document &m_document;
    std::map<Bytes, Bytes> m_masterFields; // by relationship
    std::map<Bytes, std::vector<CatalogKey>> m_plainReads;
    std::map<Bytes, int> m_ranks;
    int m_lastRank = 0;
};

// Writes below keys; the first failure ends it.
struct Output {
    FileSlot slot;
    bool ok = true;

    void put(const Bytes &key, std::string_view datum = {}) { ok = ok && DBPut(slot, key, datum); }
    void putSet(const Bytes &key, const std::set<Bytes> &members) {
        put(key + Bytes(1, '\0'));
        for (const Bytes &member : members)
            put(key + member);
    }
};

void writeRelated(Output &out, Graph &graph) {
    for (const auto &[relationship, readFields] : graph.related) {
        for (const auto &[read, readers] : readFields) {
            std::set<Bytes> all = readers;
            for (const Bytes &reader : readers) {
                for (const Entry &entry : graph.lists[reader]) {
                    if (entry.kind != Entry::MatchField) all.insert(entry.dependent);
                }
            }
            for (const Bytes &field : all) {
                const Bytes kind(1, char(graph.definitionOf(field).storageKind));
                out.put(at::ReadByOthers + relationship + read + field, kind);
                out.put(at::ReadByOthers + relationship + Key({255}) + field, kind);
            }
        }
    }
}

} // namespace

std::vector<DependencyEntry> dependencies(Document &document, const Bytes &field) {
    Entries entries;
    FileSlot slot = document.read(), list;
    if (!DBFindPtr(slot, at::Dependencies + field, list)) return entries;
    Text datum;
    for (Bytes id; DBNext(list, id, datum);) {
        ByteReader in(datum);
        Entry entry{in.u8(), in.pstr()};
        if (in.ok()) entries.push_back(std::move(entry));
    }
    return entries;
}

Failure rebuildDependencies(Document &document, std::vector<Bytes> *unstored) {
    Graph graph(document);
    graph.close();
    Output out{document.write()};
    for (const Bytes &key : {at::Dependencies, at::CheckedAtCommit}) {
        if (DBKeyExists(out.slot, key)) out.ok = out.ok && DBDelete(out.slot, key);
    }
    std::set<Bytes> summaries;
    for (const auto &[field, entries] : graph.lists) {
        uint16_t id = 0;
        const bool summary = graph.definitionOf(field).storageKind == FieldDefinition::Summary;
        if (summary) summaries.insert(field);
        for (const Entry &entry : entries) {
            out.put(at::Dependencies + field + IdKey(++id),
                    ByteWriter().u8(entry.kind).pstr(entry.dependent).bytes());
            if (summary && entry.kind != Entry::MatchField) summaries.insert(entry.dependent);
        }
    }
    for (const auto &[field, definition] : graph.fields) {
        if (definition.storageKind == FieldDefinition::Summary) summaries.insert(field);
    }
    out.putSet(at::SingleResults, graph.singlePass);
    out.putSet(at::CheckedAtCommit, graph.checkedAtCommit);
    writeRelated(out, graph);
    if (!out.ok) return engineFailure();

    for (const Bytes &field : graph.unstored) {
        if (graph.definitionOf(field).storageKind != FieldDefinition::StoredCalculation) continue;
        if (Failure failure = makeUnstored(document, field)) return failure;
        if (unstored) unstored->push_back(field);
    }
    out.putSet(at::WholeDependencies, summaries); // last: its presence tells that the lists are whole
    return failureUnless(out.ok);
}

bool isCircular(Document &document, const Bytes &field, std::string_view code) {
    Graph graph(document);
    const Reads reads = readsOf(code);
    const auto leadsBack = [&](const CatalogKey &key) {
        return graph.reaches(field,
                             key.relationship.empty() ? key.field : graph.masterField(key.relationship));
    };
    return std::ranges::any_of(reads.values, leadsBack) || std::ranges::any_of(reads.aggregates, leadsBack);
}

} // namespace documents
