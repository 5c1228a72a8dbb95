#include "runtime/design/fieldoptions.h"

#include "runtime/commands/fieldrows.h"
#include "runtime/commands/formuladialog.h"
#include "runtime/design/nameddialog.h"
#include "runtime/documents/dependencies.h"

namespace design {
namespace {

constexpr int OkButton = 1, CancelButton = 2;
constexpr int MostRepetitions = 1000;

bool followsOthers(const FieldDefinition &definition) { // its value changes without the record
    return definition.storageKind == FieldDefinition::Global ||
           definition.storageKind == FieldDefinition::Summary ||
           definition.storageKind == FieldDefinition::Calculation;
}

// Why a result would not follow what it is worked out from, if it were kept.
Failure whyUnstored(Document &document, const formulas::Formula &formula) {
    constexpr int16_t DependsOn = 3118, ReadsOthers = 3119;
    Reads reads = readsOf(formula.code);
    std::ranges::move(reads.aggregates, std::back_inserter(reads.values));
    for (const CatalogKey &field : reads.values) {
        FieldDefinition definition;
        if (!field.relationship.empty() ||
            (GetFieldDefinition(document, field.field, definition) && followsOthers(definition)))
            return {DependsOn, {}, {}, fieldName(document, field)};
    }
    return reads.isVolatile ? Failure(ReadsOthers) : Failure();
}

std::vector<dialogs::Dialog::Choice> typeNames(int last) {
    std::vector<dialogs::Dialog::Choice> names;
    for (int type = TextType; type <= last; ++type)
        names.emplace_back(GetIndString(2, type));
    return names;
}

void setRepetitions(FieldDefinition &definition, bool repeats, int count) {
    definition.options = uint16_t(repeats ? definition.options | Repeating : definition.options & ~Repeating);
    definition.repetitions = uint16_t(repeats ? count : 1);
}

} // namespace

bool askStorage(FieldEntry &entry, const Failure &unstored) {
    enum Item { Indexed = 3, NotIndexed = 4, WhenNeeded = 5, Unstored = 6 };
    FieldDefinition &definition = entry.definition;
    dialogs::Dialog dialog(definition.isCalculation() ? 8101 : 8102, {entry.name});
    dialog.setChecked(definition.indexFlags & 1 ? Indexed : NotIndexed);
    dialog.setChecked(WhenNeeded, !(definition.indexFlags & 2));
    dialog.setChecked(Unstored, unstored || definition.storageKind == FieldDefinition::Calculation);
    for (;;) {
        const bool stored = !dialog.checked(Unstored) && definition.dataType != ContainerType;
        for (const Item item : {Indexed, NotIndexed, WhenNeeded})
            dialog.enable(item, stored);
        switch (dialog.next()) {
        case OkButton:
            if (definition.isCalculation())
                definition.storageKind = dialog.checked(Unstored) ? FieldDefinition::Calculation
                                                                  : FieldDefinition::StoredCalculation;
            definition.indexFlags =
                uint8_t((stored && dialog.checked(Indexed) ? 1 : 0) | (dialog.checked(WhenNeeded) ? 0 : 2));
            return true;
        case CancelButton:
            return false;
        case Unstored:
            if (!unstored || dialog.checked(Unstored)) break;
            questions().report(unstored);
            dialog.setChecked(Unstored);
            break;
        }
    }
}

bool askCalculation(Document &document, const Bytes &field, FieldEntry &entry) {
    FieldEntry changed = entry;
    formulas::Formula formula{entry.formula.text, entry.formula.code};
    FormulaUse use{FormulaUse::Definition, entry.name, field, DataType(entry.definition.dataType),
                   &changed.definition,    {}};
    use.askStorage = [&](const formulas::Formula &compiled) {
        askStorage(changed, whyUnstored(document, compiled));
    };
    if (!askFormula(document, formula, use)) return false;
    if (whyUnstored(document, formula)) {
        changed.definition.storageKind = FieldDefinition::Calculation;
        changed.definition.indexFlags = 0;
    }
    changed.formula = {formula.text, formula.code};
    entry = std::move(changed);
    return true;
}

bool askGlobalOptions(FieldEntry &entry) {
    enum Item { Type = 3, Repeats = 4, Repetitions = 5 };
    dialogs::Dialog dialog(20640, {entry.name});
    dialog.setChoices(Type, typeNames(ContainerType), entry.definition.dataType);
    dialog.setRange(Repetitions, 2, MostRepetitions);
    dialog.setChecked(Repeats, entry.definition.options & Repeating);
    dialog.setNumber(Repetitions, std::max<int>(2, entry.definition.repetitions));
    for (;;) {
        dialog.enable(Repetitions, dialog.checked(Repeats));
        const int item = dialog.next();
        if (item == CancelButton) return false;
        if (item != OkButton) continue;
        entry.definition.dataType = uint8_t(dialog.choice(Type));
        setRepetitions(entry.definition, dialog.checked(Repeats), dialog.number(Repetitions));
        return true;
    }
}

bool askLookup(Document &document, FieldEntry &entry) {
    enum Item { Through = 3, Source = 5, Nothing = 8, Otherwise = 11, OtherValue = 12, NotEmpty = 13 };
    const std::vector<Relationship> all = relationshipsToOffer(document);
    if (all.empty()) return false;
    dialogs::Dialog dialog(5513, {entry.name});
    std::vector<dialogs::Dialog::Choice> names;
    int chosen = entry.lookup.relationship.empty() ? 1 : 0; // one that is gone is no other
    for (const Relationship &one : all) {
        names.emplace_back(one.name);
        if (one.key == entry.lookup.relationship) chosen = int(names.size());
    }
    dialog.setChoices(Through, names, chosen);
    const auto showFields = [&] {
        if (!dialog.choice(Through)) return;
        const Answer<Document *> file =
            relatedDocument(document, all[size_t(dialog.choice(Through) - 1)].key);
        if (!file) questions().report(file.failed() ? file.failure() : Failure(Fail::NoFile));
        dialog.list(Source)->setRows(file
                                         ? fieldRows(**file,
                                                     [](const FieldDefinition &field) {
                                                         return field.storageKind != FieldDefinition::Summary;
                                                     })
                                         : std::vector<Row>());
    };
    showFields();
    dialog.list(Source)->select(dialog.list(Source)->find(entry.lookup.field));
    const int kind = entry.lookup.options & 4 ? 3 : entry.lookup.options & 3;
    dialog.setChecked(Nothing + kind);
    dialog.setMaxLength(OtherValue, LongestOption);
    dialog.setText(OtherValue, entry.lookup.otherwise);
    dialog.setChecked(NotEmpty, !(entry.lookup.options & 8));
    for (;;) {
        dialog.enable(OkButton, dialog.list(Source)->selected() >= 0);
        dialog.enable(OtherValue, dialog.checked(Otherwise));
        const int item = dialog.next();
        if (item == CancelButton) return false;
        if (item == Through) showFields();
        if (item == Otherwise) {
            dialog.enable(OtherValue);
            dialog.selectText(OtherValue);
        }
        if (item != OkButton) continue;
        const int way = dialog.radio(Nothing, Otherwise) - Nothing;
        entry.lookup.options = uint8_t((way == 3 ? 4 : way) | (dialog.checked(NotEmpty) ? 0 : 8));
        entry.lookup.relationship = all[size_t(dialog.choice(Through) - 1)].key;
        entry.lookup.field = dialog.list(Source)->selectedKey();
        entry.lookup.otherwise = way == 3 ? dialog.text(OtherValue) : Text();
        return true;
    }
}

bool askFieldOptions(Document &document, const Bytes &field, FieldEntry &entry) {
    switch (entry.definition.storageKind) {
    case FieldDefinition::StoredCalculation:
    case FieldDefinition::Calculation:
        return askCalculation(document, field, entry);
    case FieldDefinition::Summary:
        return askSummary(document, entry);
    case FieldDefinition::Global:
        return askGlobalOptions(entry);
    default:
        return askEntryOptions(document, field, entry);
    }
}

} // namespace design
