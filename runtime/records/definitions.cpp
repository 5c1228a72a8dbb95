#include "runtime/records/definitions.h"

#include <algorithm>
#include <map>

namespace records {
namespace {

// Finds what follows from what, and in which order it must be worked out.
class Graph {
public:
    explicit Graph(Definitions &definitions) : m_definitions(definitions) {}

    void add(const Bytes &field, const Bytes &dependent, bool whole) {
        if (field != dependent) m_edges[field].push_back({dependent, whole});
    }
    // A value read through a relationship follows from the field that the relationship starts with.
    void add(const CatalogKey &read, const Bytes &dependent, bool whole) {
        if (read.relationship.empty()) return add(read.field, dependent, whole);
        const auto relationship = m_definitions.relationships.find(read.relationship);
        if (relationship != m_definitions.relationships.end())
            add(relationship->second.masterField, dependent, false);
    }

    void rank() {
        for (const auto &[field, info] : m_definitions.fields)
            rank(field);
    }

    std::vector<Dependent> follow(std::vector<Dependent> work) const {
        std::map<Bytes, Dependent> reached;
        while (!work.empty()) {
            const Dependent next = work.back();
            work.pop_back();
            const auto [at, first] = reached.try_emplace(next.field, next);
            if (!first) {
                const Dependent before = at->second;
                at->second.whole |= next.whole;
                at->second.event |= next.event;
                if (at->second.whole == before.whole) continue;
            }
            const auto edges = m_edges.find(next.field);
            if (edges == m_edges.end()) continue;
            for (const Dependent &edge : edges->second)
                work.push_back({edge.field, edge.whole || next.whole, false});
        }
        std::vector<Dependent> all;
        for (const auto &[field, dependent] : reached)
            all.push_back(dependent);
        std::ranges::stable_sort(all, std::greater<>(),
                                 [&](const Dependent &d) { return m_ranks.at(d.field); });
        return all;
    }
    std::vector<Dependent> dependentsOf(const Bytes &field) const {
        const auto edges = m_edges.find(field);
        return edges == m_edges.end() ? std::vector<Dependent>() : follow(edges->second);
    }

private:
    // What follows from a field gets a lower rank than the field itself. Fields that follow from each other,
    // as only a damaged file has them, end here.
    void rank(const Bytes &field) {
        if (!m_ranks.try_emplace(field, 0).second) return;
        if (const auto edges = m_edges.find(field); edges != m_edges.end()) {
            for (const Dependent &edge : edges->second)
                rank(edge.field);
        }
        m_ranks[field] = ++m_last;
    }

    Definitions &m_definitions;
    std::unordered_map<Bytes, std::vector<Dependent>> m_edges;
    std::unordered_map<Bytes, int> m_ranks;
    int m_last = 0;
};

void addUses(Definitions &definitions, Graph &graph, const Bytes &field, FieldInfo &info,
             const formulas::Uses &uses) {
    for (const formulas::Uses::Field &use : uses.fields) {
        graph.add(use.field, field, use.whole);
        if (!use.whole) info.repeats.push_back(MakeCatalogKey({use.field.relationship, use.field.field}));
    }
    if (uses.today) definitions.newDay.push_back({field, true});
}

void addCalculation(Definitions &definitions, Graph &graph, const Bytes &field, FieldInfo &info) {
    const formulas::Uses uses = formulas::usesOf(info.code);
    addUses(definitions, graph, field, info, uses);
    if (uses.fields.empty() || uses.emptyTest || info.definition.options & AlwaysEvaluated) {
        definitions.created.push_back({field, true});
    }
}

void addData(Document &document, Definitions &definitions, Graph &graph, const Bytes &field,
             FieldInfo &info) {
    const int options = info.definition.options, validation = info.definition.validation;
    if (options & LooksUp) {
        const Lookup lookup = lookupOf(document, field);
        graph.add({lookup.relationship, lookup.field}, field, false);
    } else if (options & EntersFormula) {
        addUses(definitions, graph, field, info, formulas::usesOf(info.code));
    }
    const int entered = EntersMoment | EntersSerial | EntersData | EntersLastRecord | EntersFormula;
    if (options & entered) definitions.created.push_back({field, false, true});
    if (options & EntersMoment) {
        const int kind = autoEnterOf(document, field).kind;
        if (kind == 2 || kind == 3 || kind == 5) definitions.modified.push_back({field, false, true});
    }
    const int atCommit = ValidFormula | ValidFormulaAtCommit;
    if (validation & ValidNotEmpty || (validation & atCommit) == atCommit) {
        definitions.checkedAtCommit.push_back(field);
    }
}

// Calculations that read nothing repetition by repetition have one result: constants, sums, and what is made
// of those.
void markSingle(std::unordered_map<Bytes, FieldInfo> &fields) {
    const auto calculated = [](const FieldInfo &info) {
        return info.is(FieldDefinition::StoredCalculation) || info.is(FieldDefinition::Calculation);
    };
    for (bool more = true; more;) {
        more = false;
        for (auto &[key, info] : fields) {
            if (info.single || !calculated(info)) continue;
            info.single = std::ranges::all_of(info.repeats, [&](const Bytes &read) {
                const auto at = fields.find(read);
                return at != fields.end() && at->second.single;
            });
            more |= info.single;
        }
    }
}

} // namespace

Definitions::Definitions(Document &document) {
    for (Relationship &found : documents::relationships(document))
        relationships.emplace(found.key, found);
    Graph graph(*this);
    for (const Bytes &key : fieldsInOrder(document)) {
        FieldInfo &info = fields[key];
        if (!GetFieldDefinition(document, key, info.definition)) continue;
        if (info.definition.dataType == ContainerType && info.is(FieldDefinition::Data))
            containers.push_back(key);
        if (info.is(FieldDefinition::Summary)) {
            const SummaryOptions summary = summaryOf(document, key);
            graph.add(summary.field, key, true);
            if (!summary.second.field.empty()) graph.add(summary.second, key, true);
            continue;
        }
        info.code = formulaOf(document, key).code;
        if (info.is(FieldDefinition::StoredCalculation) || info.is(FieldDefinition::Calculation)) {
            addCalculation(*this, graph, key, info);
        } else if (info.is(FieldDefinition::Data)) {
            addData(document, *this, graph, key, info);
        }
    }
    markSingle(fields);
    graph.rank();
    for (auto &[key, info] : fields) {
        info.dependents = graph.dependentsOf(key);
        info.summarized = std::ranges::any_of(info.dependents, [&](const Dependent &dependent) {
            const FieldInfo *follows = field(dependent.field);
            return follows && follows->is(FieldDefinition::Summary);
        });
    }
    for (std::vector<Dependent> *list : {&created, &modified, &newDay})
        *list = graph.follow(std::move(*list));
}

const FieldInfo *Definitions::field(const Bytes &key) const {
    const auto at = fields.find(key);
    return at == fields.end() ? nullptr : &at->second;
}

} // namespace records
