#include "runtime/upkeep/settings.h"

#include "runtime/exchange/export.h"
#include "runtime/records/sorting.h"

namespace upkeep {
namespace {

class Kept {
public:
    Kept(Document &document, const Bytes &home, const EachKept &use)
        : m_document(document), m_home(home), m_use(use), m_slot(document.read()) {}

    Failure run() {
        for (const auto step : {&Kept::requests, &Kept::order, &Kept::imports, &Kept::exports})
            if (Failure failure = (this->*step)()) return failure;
        return {};
    }

private:
    // False: it is left out.
    bool use(KeptField &field) {
        const KeptField before = field;
        const bool stays = m_use(field);
        m_changed = m_changed || !stays || field != before;
        return stays;
    }
    bool use(KeptField::In in, CatalogKey &field) {
        KeptField kept{in, field};
        const bool stays = use(kept);
        field = kept.field;
        return stays;
    }

    Failure requests() {
        const Bytes all = m_home + at::Requests;
        for (const Bytes &request : DBKeysBelow(m_slot, all))
            if (Failure failure = criteria(all + request)) return failure;
        return {};
    }
    // Fields may change places with each other.
    Failure criteria(const Bytes &request) {
        std::vector<std::pair<Bytes, FieldValue>> moved;
        for (const Bytes &key : DBKeysBelow(m_slot, request)) {
            if (key == at::record::Omits) continue;
            CatalogKey field = SplitCatalogKey(key);
            m_changed = false;
            const bool stays = use(KeptField::Requests, field);
            if (!m_changed) continue;
            FileSlot slot = m_document.write();
            const Answer<FieldValue> value = readValue(m_document, slot, request + key, TextType);
            if (value.failed()) return value.failure();
            if (value && stays) moved.emplace_back(MakeCatalogKey(field), *value);
            if (DBDelete(slot, request + key).failed()) return engineFailure();
        }
        for (const auto &[key, value] : moved) {
            FileSlot slot = m_document.write();
            if (Failure failure = writeValue(slot, request + key, value)) return failure;
        }
        return {};
    }

    Failure order() {
        const Bytes place = m_home + at::SortFields;
        records::SortOrder order = records::readSortOrder(m_slot, place);
        m_changed = false;
        std::erase_if(order, [&](records::SortField &field) {
            KeptField kept{KeptField::Order, field.field, field.valueList};
            const bool stays = use(kept);
            field.field = kept.field;
            field.valueList = kept.valueList;
            return !stays;
        });
        if (!m_changed) return {};
        return m_home.empty() ? records::setSortOrder(m_document, order)
                              : records::writeSortOrder(m_document.write(), place, order);
    }

    // Each row stands for a column of the usual list. One that loses its field keeps its place, so that
    // neither those behind it nor a field that is made later takes that column.
    Failure imports() {
        const Bytes place = m_home + at::ImportFields;
        for (const Bytes &row : DBKeysBelow(m_slot, place)) {
            Text entry;
            if (!DBGet(m_slot, place + row, entry) || entry.size() < 2) continue;
            KeptField kept{KeptField::Import, {{}, entry.substr(1)}, {}, entry[0] != 0};
            m_changed = false;
            const bool stays = use(kept);
            if (!m_changed) continue;
            FileSlot slot = m_document.write();
            if (!DBPut(slot, place + row, stays ? char(kept.imports) + kept.field.field : Text(1, '\0')))
                return engineFailure();
        }
        return {};
    }

    Failure exports() {
        exchange::ExportPlan plan = exchange::exportOrderIn(m_slot, m_home);
        m_changed = false;
        const auto goes = [&](CatalogKey &field) { return !use(KeptField::Export, field); };
        std::erase_if(plan.fields, [&](exchange::ExportField &field) {
            return goes(field.field) || (!field.groupBy.field.empty() && goes(field.groupBy));
        });
        std::erase_if(plan.groupsBy, goes);
        return m_changed ? exchange::writeExportOrderIn(m_document.write(), m_home, plan) : Failure();
    }

    Document &m_document;
    const Bytes &m_home;
    const EachKept &m_use;
    FileSlot m_slot;
    bool m_changed = false;
};

} // namespace

Failure eachKept(Document &document, const Bytes &home, const EachKept &use) {
    return Kept(document, home, use).run();
}

Failure removeFromSettings(Document &document, const Bytes &field, const FieldDefinition *now) {
    const bool sums = now && now->storageKind == FieldDefinition::Summary;
    const auto removeFrom = [&](const Bytes &home, bool isScript) {
        return eachKept(document, home, [&](KeptField &kept) {
            if (!kept.field.relationship.empty() || kept.field.field != field) return true;
            if (now && kept.in == KeptField::Import) {
                kept.imports = false;
                return true;
            }
            // Groups go by summaries, and files take them.
            return sums && isScript && (kept.in == KeptField::Order || kept.in == KeptField::Export);
        });
    };
    for (const Bytes &home : OwnSettings)
        if (Failure failure = removeFrom(home, false)) return failure;
    for (const ScriptName &script : scriptNames(document))
        if (Failure failure = removeFrom(at::Scripts + script.key, true)) return failure;
    return {};
}

} // namespace upkeep
