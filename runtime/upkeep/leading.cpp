#include "runtime/upkeep/leading.h"

#include "runtime/upkeep/settings.h"
#include "runtime/upkeep/uses.h"

namespace upkeep {
namespace {

Failure missing(const Text &name, const Use &use) {
    return {3065, {}, name, userText(use)};
}

// Empty: there is none of that name. One that the former file lacked too stays as it is.
Bytes fieldThere(const Bytes &field, Document &former, Document &next) {
    FieldDefinition known;
    return GetFieldDefinition(former, field, known) ? fieldKeyByName(next, fieldName(former, {{}, field}))
                                                    : field;
}

} // namespace

Failure leadElsewhere(Document &document, const Bytes &relationship, Document &former, Document &next) {
    Failure lacks;
    for (const bool writes : {false, true}) {
        const Failure failure = eachUse(document, [&](const Use &use, Named kind, Bytes &key) {
            CatalogKey field = kind == Named::Field ? SplitCatalogKey(key) : CatalogKey();
            if (use.home != &document || field.relationship != relationship || field.field.empty()) return;
            const Bytes there = fieldThere(field.field, former, next);
            if (there.empty() && !lacks) lacks = missing(fieldName(former, {{}, field.field}), use);
            field.field = there;
            if (writes) key = MakeCatalogKey(field);
        });
        if (failure || lacks) return failure ? failure : lacks;
    }
    // What a person looked for last does without.
    for (const Bytes &home : OwnSettings) {
        const Failure failure = eachKept(document, home, [&](KeptField &kept) {
            if (kept.field.relationship == relationship)
                kept.field.field = fieldThere(kept.field.field, former, next);
            return !kept.field.field.empty();
        });
        if (failure) return failure;
    }
    // Layouts as they were, kept to take changes back, name the former file's fields.
    Action::current()->note({Change::Layout, document.id(), {}, {}});
    return {};
}

Failure followNames(SortOrder &order, const Text &relationship, Document &former, Document &next) {
    const Use use{Use::Relationship, Use::Order, {}, relationship};
    Failure lacks;
    std::erase_if(order, [&](SortField &field) {
        const Text name = fieldName(former, field.field),
                   list = itemName(former, ItemStore::ValueLists, field.valueList);
        if (!findFieldByName(former, name)) return true; // it orders nothing as it is
        const Answer<CatalogKey> there = findFieldByName(next, name);
        const Bytes listThere = itemByName(next, ItemStore::ValueLists, list);
        const bool isThere = there && (list.empty() || !listThere.empty());
        if (!isThere && !lacks) lacks = missing(there ? list : name, use);
        if (isThere) field.field = *there, field.valueList = listThere;
        return !isThere;
    });
    return lacks;
}

} // namespace upkeep
