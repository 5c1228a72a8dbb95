#include "runtime/upkeep/uses.h"

#include "platform/resources/resources.h"
#include "runtime/exchange/export.h"
#include "runtime/formulas/formulas.h"
#include "runtime/records/sorting.h"
#include "runtime/upkeep/settings.h"

#include <algorithm>

namespace upkeep {
namespace {

// What a step works with that is stored beside it.
uint8_t keptFor(const Step &step) {
    static constexpr std::pair<uint8_t, KeptField::In> Steps[] = {{Step::FindMode, KeptField::Requests},
                                                                  {Step::PerformFind, KeptField::Requests},
                                                                  {Step::Sort, KeptField::Order},
                                                                  {Step::ImportRecords, KeptField::Import},
                                                                  {Step::ExportRecords, KeptField::Export}};
    const auto known = std::ranges::find(Steps, step.code, &std::pair<uint8_t, KeptField::In>::first);
    return known != std::end(Steps) && step.options & Step::RestoresSettings ? known->second : 0;
}

Use::As wayOf(KeptField::In in) {
    return in == KeptField::Requests ? Use::Requests
           : in == KeptField::Order  ? Use::Order
           : in == KeptField::Import ? Use::Import
                                     : Use::Export;
}

// Whoever takes all fields asks for none of them.
bool exportsAll(Document &document, const Bytes &home) {
    const exchange::ExportPlan plan = exchange::exportOrderIn(document.read(), home);
    return plan.groupsBy.empty() && std::ranges::all_of(fieldsInOrder(document), [&](const Bytes &key) {
               FieldDefinition field;
               return !GetFieldDefinition(document, key, field) || field.dataType == ContainerType ||
                      std::ranges::count(plan.fields, CatalogKey{{}, key}, &exchange::ExportField::field) > 0;
           });
}

class Walk {
public:
    Walk(Document &document, const EachUse &use) : m_document(document), m_each(use) {}

    Failure run() {
        for (const auto step :
             {&Walk::relationships, &Walk::fields, &Walk::valueLists, &Walk::scripts, &Walk::layouts})
            if (Failure failure = (this->*step)()) return failure;
        return {};
    }

private:
    void begin(Use::By by, const Bytes &user, const Text &name) {
        m_use = {by, Use::Value, user, name, &m_document};
        m_changed = false;
    }
    void tell(Named kind, Bytes &key) {
        if (key.empty()) return;
        const Bytes before = key;
        m_each(m_use, kind, key);
        m_changed = m_changed || key != before;
    }
    void tell(CatalogKey &field) {
        if (field.field.empty()) return;
        const Bytes before = MakeCatalogKey(field);
        Bytes key = before;
        tell(Named::Field, key);
        if (key != before) field = SplitCatalogKey(key);
    }
    void tellField(Bytes &field) {
        CatalogKey key{{}, field};
        tell(key);
        field = key.field;
    }
    void tell(StoredFormula &formula) {
        formulas::eachField(formula, [this](CatalogKey &field) { tell(field); });
    }

    Failure relationships() {
        for (documents::Relationship &one : documents::relationships(m_document)) {
            begin(Use::Relationship, one.key, one.name);
            m_use.as = Use::Match;
            tellField(one.masterField);
            m_use.home = relatedDocument(m_document, one, false).valueOr(nullptr);
            tellField(one.relatedField);
            m_use.as = Use::Order;
            records::SortOrder order = records::relatedOrder(one.sort);
            for (records::SortField &field : order) {
                tell(field.field);
                tell(Named::ValueList, field.valueList);
            }
            if (!m_changed) continue;
            one.sort = records::storedRelatedOrder(order);
            if (Failure failure = writeRelationship(m_document, one)) return failure;
        }
        return {};
    }

    Failure fields() {
        for (const Bytes &key : fieldsInOrder(m_document)) {
            Answer<FieldEntry> entry = readField(m_document, key);
            if (entry.failed()) return entry.failure();
            if (!entry) continue;
            begin(Use::Field, key, entry->name);
            const FieldDefinition &definition = entry->definition;
            const bool isData = definition.storageKind == FieldDefinition::Data;
            if (definition.isCalculation() || (isData && definition.options & EntersFormula))
                tell(entry->formula);
            if (isData && definition.options & LooksUp) {
                CatalogKey source{entry->lookup.relationship, entry->lookup.field};
                tell(source);
                entry->lookup.field = source.field;
            }
            if (definition.storageKind == FieldDefinition::Summary) {
                tell(entry->summary.field);
                tell(entry->summary.second);
            }
            if (definition.validation & ValidFormula) tell(entry->validationFormula);
            if (definition.validation & ValidInList) tell(Named::ValueList, entry->validation.valueList);
            if (!m_changed) continue;
            if (Failure failure = writeField(m_document, key, *entry)) return failure;
        }
        return {};
    }

    Failure valueLists() {
        for (documents::ValueList &list : documents::valueLists(m_document)) {
            if (!list.isFromField()) continue;
            begin(Use::ValueList, list.key, list.name);
            m_use.as = Use::Choices;
            if (!list.file.empty()) {
                const Answer<std::string> path = resolveFileReference(m_document, list.file);
                m_use.home = path ? documentAt(*path) : nullptr;
            }
            tell(list.field);
            tell(list.second);
            if (!m_changed) continue;
            if (Failure failure = writeValueList(m_document, list)) return failure;
        }
        return {};
    }

    Failure scripts() {
        for (const ScriptName &name : scriptNames(m_document)) {
            Answer<documents::Script> script = loadScript(m_document, name.key);
            if (script.failed()) return script.failure();
            if (!script) continue;
            begin(Use::Script, name.key, name.name);
            unsigned kept = 0;
            for (Step &step : script->steps) {
                eachStepKey(step, m_keys);
                kept |= keptFor(step);
            }
            if (m_changed)
                if (Failure failure = saveScript(m_document, *script)) return failure;
            const Bytes home = at::Scripts + name.key;
            const bool takesAll = kept & KeptField::Export && exportsAll(m_document, home);
            const EachKept use = [&](KeptField &field) {
                if (field.in == KeptField::Export && takesAll && field.field.relationship.empty())
                    return true;
                if (!(field.in & kept) || (field.in == KeptField::Import && !field.imports)) return true;
                m_use.as = wayOf(field.in);
                tell(field.field);
                tell(Named::ValueList, field.valueList);
                return true;
            };
            if (Failure failure = eachKept(m_document, home, use)) return failure;
        }
        return {};
    }

    Failure layouts() {
        for (const LayoutName &name : layoutNames(m_document)) {
            Answer<layouts::Layout> layout = loadLayout(m_document, name.key);
            if (layout.failed()) return layout.failure();
            if (!layout) continue;
            begin(Use::Layout, name.key, name.name);
            m_use.as = Use::Shown;
            for (LaidObject &object : layout->objects)
                tell(object);
            for (LayoutPart &part : layout->parts)
                tell(Named::Field, part.breakField);
            if (!m_changed) continue;
            if (Failure failure = saveLayout(m_document, *layout)) return failure;
        }
        return {};
    }
    void tell(LaidObject &object) {
        if (object.kind == LayoutObject::GroupEnd && object.stepCode) {
            m_use.as = Use::Value;
            eachStepKey(object, m_keys);
        }
        m_use.as = Use::Shown;
        eachKey(object, m_keys);
        if (object.kind == LayoutObject::TextObject && object.textFlags & Merges)
            object.data.text = withMergedFields(object.data.text, [this](CatalogKey &field) { tell(field); });
    }

    // A formula is told by its fields.
    const EachKey m_keys = [this](Named kind, Bytes &key) {
        StepFormula step;
        if (kind != Named::Formula) {
            tell(kind, key);
        } else if (fromParameters(key, step)) {
            StoredFormula formula{step.text, step.code};
            tell(formula);
            key = toParameters({step.type, formula.text, formula.code});
        }
        return true;
    };

    Document &m_document;
    const EachUse &m_each;
    Use m_use;
    bool m_changed = false;
};

Document *homeOf(const Use &use, const Bytes &relationship) {
    return use.home && !relationship.empty()
               ? relatedDocument(*use.home, relationship, false).valueOr(nullptr)
               : use.home;
}

// Whether what is used, or what it is read through, is the one.
bool isOf(Document &document, Named kind, const Bytes &wanted, const Use &use, Named named,
          const Bytes &key) {
    if (named != Named::Field) return named == kind && use.home == &document && key == wanted;
    const CatalogKey field = SplitCatalogKey(key);
    if (kind == Named::Relationship) return use.home == &document && field.relationship == wanted;
    return kind == Named::Field && field.field == wanted && homeOf(use, field.relationship) == &document;
}

// What can be deleted, and the refusal.
struct Thing {
    Named kind;
    Use::By by; // what is itself deleted keeps nothing
    int16_t refusal;
};
constexpr Thing Things[] = {{Named::Field, Use::Field, 3060},
                            {Named::Relationship, Use::Relationship, 3061},
                            {Named::ValueList, Use::ValueList, 3062},
                            {Named::Layout, Use::Layout, 3063}};
const Thing &thingOf(Named kind) {
    return *std::ranges::find(Things, kind, &Thing::kind);
}

Text nameOf(Document &document, Named kind, const Bytes &key) {
    if (kind == Named::Field) return fieldName(document, {{}, key});
    if (kind != Named::Layout)
        return itemName(document,
                        kind == Named::Relationship ? ItemStore::Relationships : ItemStore::ValueLists, key);
    const std::vector<LayoutName> names = layoutNames(document);
    const auto layout = std::ranges::find(names, key, &LayoutName::key);
    return layout == names.end() ? Text() : layout->name;
}

} // namespace

Failure eachUse(Document &document, const EachUse &use) {
    return Walk(document, use).run();
}

std::vector<Use> usesOf(Document &document, Named kind, const Bytes &key) {
    std::vector<Use> uses;
    for (Document *file : std::vector<Document *>(openDocuments())) {
        const bool isOwn = file == &document;
        eachUse(*file, [&](const Use &use, Named named, const Bytes &name) {
            if (use.as == Use::Shown || !isOf(document, kind, key, use, named, name)) return;
            if (isOwn && use.by == thingOf(kind).by && use.user == key) return;
            uses.push_back(use);
            if (!isOwn) uses.back().name = file->title() + "::" + use.name;
        });
    }
    return uses;
}

Text userText(const Use &use) {
    constexpr int Users = 8114;
    return resources::GetIndString(Users, use.as == Use::Shown ? Use::Layout + 1 : use.by, {use.name});
}

Failure mayDelete(Document &document, Named kind, const Bytes &key) {
    const std::vector<Use> uses = usesOf(document, kind, key);
    if (uses.empty()) return {};
    const Use &first = uses.front();
    const Text name = nameOf(document, kind, key);
    const CatalogKey field = kind == Named::Field ? CatalogKey{{}, key} : CatalogKey();
    constexpr std::pair<Use::By, int16_t> ByName[] = {
        {Use::Field, 3050}, {Use::Script, 3051}, {Use::Relationship, 3052}};
    for (const auto &[by, code] : ByName)
        if (kind == Named::Field && first.by == by) return {code, field, name, first.name};
    return {thingOf(kind).refusal, field, name, userText(first)};
}

} // namespace upkeep
