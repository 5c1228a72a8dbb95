#include "runtime/documents/sight.h"

#include "runtime/documents/dependencies.h"
#include "runtime/documents/fields.h"
#include "runtime/documents/relationships.h"
#include "runtime/documents/rights.h"

#include <map>
#include <set>

namespace documents {
namespace {

class Sight {
public:
    Failure check(Document &document, const CatalogKey &field, ReadBy reader) {
        const Bytes &relationship = field.relationship;
        const Answer<Relationship> through =
            relationship.empty() ? Relationship() : documents::relationship(document, relationship);
        if (!through) return {Fail::NoRelationship, field};
        const Answer<Document *> other = relatedDocument(document, *through);
        if (!other) return other.failed() ? other.failure() : Failure(Fail::NoFile, field);
        const bool isOwn = reader == ReadBy::File && *other == &document;
        const auto hides = [&](const Bytes &key) {
            FieldDefinition definition;
            return !isOwn && GetFieldDefinition(**other, key, definition) && definition.state == NoAccess;
        };
        const auto lacks = [&](const Bytes &key) {
            FieldDefinition definition;
            return !GetFieldDefinition(**other, key, definition);
        };
        FieldDefinition definition;
        if (!GetFieldDefinition(**other, field.field, definition))
            return fieldFailure(Fail::NoField, document, field);
        if (hides(field.field)) return fieldFailure(Fail::FieldHidden, document, field);
        // Global values are there without a record that matches.
        if (!relationship.empty() && definition.storageKind != FieldDefinition::Global) {
            if (hides(through->relatedField))
                return fieldFailure(Fail::FieldHidden, document, {relationship, through->relatedField});
            if (lacks(through->relatedField))
                return fieldFailure(Fail::NoField, document, {relationship, through->relatedField});
            const Failure master = check(document, {{}, through->masterField}, reader);
            if (master.code == Fail::FieldHidden || master.code == Fail::NoField) return master;
        }
        return checkSources(**other, field.field, definition);
    }

private:
    Failure checkSources(Document &document, const Bytes &field, const FieldDefinition &definition) {
        std::vector<CatalogKey> sources;
        if (definition.storageKind == FieldDefinition::Summary) {
            const SummaryOptions summary = summaryOf(document, field);
            sources = {summary.field, summary.second};
        } else if (definition.storageKind == FieldDefinition::Calculation) {
            Reads reads = readsOf(formulaOf(document, field).code);
            sources = std::move(reads.values);
            sources.insert(sources.end(), reads.aggregates.begin(), reads.aggregates.end());
        }
        if (sources.empty() || !m_checked.emplace(document.id(), field).second) return {};
        Failure first;
        for (const CatalogKey &source : sources) {
            const Failure failure = source.field.empty() ? Failure() : check(document, source, ReadBy::File);
            if (failure.code == Fail::FieldHidden) return failure;
            if (!first) first = failure;
        }
        return first;
    }

    std::set<std::pair<int, Bytes>> m_checked;
};

// Lookups ask for every record.
class KnownSights : public Observer {
public:
    explicit KnownSights(Document &) {}
    std::map<Bytes, Failure> all; // by reader and field

private:
    void opened(Document &) override { all.clear(); }
    void closing(Document &) override { all.clear(); }
    void changed(const std::vector<Change> &changes) override {
        for (const Change &change : changes)
            if (change.kind == Change::Items || change.kind == Change::TakenBack) all.clear();
    }
};

int toBeStored = 0;

} // namespace

Failure checkSight(Document &document, const CatalogKey &field, ReadBy reader) {
    const CatalogKey key{field.relationship, field.field};
    const Bytes name = char(reader) + MakeCatalogKey(key);
    const auto &known = document.state<KnownSights>().all;
    if (const auto at = known.find(name); at != known.end()) return at->second;
    const Failure failure = Sight().check(document, key, reader);
    // Files that were missing may be there the next time.
    if (!failure || failure.code == Fail::FieldHidden) document.state<KnownSights>().all[name] = failure;
    return failure;
}

ToBeStored::ToBeStored(bool are) : m_are(are) {
    toBeStored += m_are;
}
ToBeStored::~ToBeStored() {
    toBeStored -= m_are;
}
bool ToBeStored::isOn() {
    return toBeStored > 0;
}

} // namespace documents
