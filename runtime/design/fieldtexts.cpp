// Definitions of fields as people read them: in the list of all fields, and on paper.
#include "runtime/design/design.h"
#include "runtime/documents/valuelists.h"
#include "runtime/formulas/formulas.h"
#include "runtime/layouts/layouts.h"
#include "runtime/records/indexlist.h"

namespace design {
namespace {

constexpr int ListTexts = 8112, TypeNames = 2, SummaryNames = 8113, MomentNames = 8111, Rules = 8321;
enum ListText { Indexed = 8, Automatic = 9, Checked = 10, Repetitions = 11 };

class Phrases {
public:
    void add(const Text &phrase) {
        if (!phrase.empty()) m_text += (m_text.empty() ? "" : ", ") + phrase;
    }
    void add(int list, int item, const std::vector<Text> &with = {}) { add(GetIndString(list, item, with)); }
    Text text() {
        std::ranges::replace(m_text, '\r', ' ');
        return m_text;
    }

private:
    Text m_text;
};

Text formula(Document &document, const StoredFormula &stored) {
    return formulas::formulaText(document, stored.text);
}

void addKind(Phrases &phrases, Document &document, const Bytes &field, const FieldDefinition &definition) {
    if (definition.isCalculation()) phrases.add("= " + formula(document, formulaOf(document, field)));
    if (definition.storageKind != FieldDefinition::Summary) return;
    const SummaryOptions summary = summaryOf(document, field);
    phrases.add(GetIndString(SummaryNames, summary.kind) + ' ' + fieldName(document, summary.field));
}

void addStorage(Phrases &phrases, const FieldDefinition &definition) {
    if (definition.indexFlags & 1) phrases.add(ListTexts, Indexed);
    if (definition.options & Repeating)
        phrases.add(ListTexts, Repetitions, {std::to_string(definition.repetitions)});
}

void addEntered(Phrases &phrases, Document &document, const FieldEntry &entry) {
    enum { Serial = 1, Data, Formula, Last, Related, Lower, Higher, Otherwise, EvenEmpty, Protected };
    const int options = entry.definition.options;
    const AutoEnter &enter = entry.autoEnter;
    if (options & EntersMoment) phrases.add(MomentNames, enter.kind + 1);
    if (options & EntersSerial)
        phrases.add(Rules, Serial, {enter.nextSerial, std::to_string(enter.increment)});
    if (options & EntersData) phrases.add(Rules, Data, {enter.data});
    if (options & EntersFormula) phrases.add(Rules, Formula, {formula(document, entry.formula)});
    if (options & EntersLastRecord) phrases.add(Rules, Last);
    if (options & LooksUp) {
        const Lookup &lookup = entry.lookup;
        phrases.add(Rules, Related, {fieldName(document, {lookup.relationship, lookup.field})});
        for (const auto &[bit, text] : {std::pair(1, Lower), {2, Higher}, {4, Otherwise}, {8, EvenEmpty}})
            if (lookup.options & bit) phrases.add(Rules, text, {lookup.otherwise});
    }
    if (options & NotModifiable) phrases.add(Rules, Protected);
}

void addChecks(Phrases &phrases, Document &document, const FieldEntry &entry) {
    enum { OnlyType = 11, NotEmpty, Unique, Existing, InList, Range, Formula, Message, Strict, OfField = 24 };
    const Validation &check = entry.validation;
    const int wanted = entry.definition.validation;
    const auto add = [&](int option, int text, const std::vector<Text> &with = {}) {
        if (wanted & option) phrases.add(Rules, text, with);
    };
    add(ValidType, OnlyType, {GetIndString(TypeNames, check.strictType)});
    add(ValidNotEmpty, NotEmpty);
    add(ValidUnique, Unique);
    add(ValidExisting, Existing);
    if (wanted & ValidInList) {
        const ValueList list = valueList(document, check.valueList).valueOr({});
        const Answer<Document *> file = sourceOf(document, list);
        Text offered = !list.isFromField() ? list.values
                       : file
                           ? GetIndString(Rules, OfField, {fieldName(**file, list.field), (*file)->title()})
                           : whyNoChoices(Fail::NoFile);
        ReplaceAll(offered, "\r", ", ");
        add(ValidInList, InList, {list.name, offered});
    }
    add(ValidRange, Range, {check.from, check.to});
    if (wanted & ValidFormula) add(ValidFormula, Formula, {formula(document, entry.validationFormula)});
    add(ValidMessage, Message, {check.message});
    add(ValidStrict, Strict);
}

} // namespace

Text fieldTypeText(const FieldDefinition &definition) {
    enum { Calculation = 6, Summary = 7, Global = 9 };
    const Text type = GetIndString(TypeNames, definition.dataType);
    const int kind = definition.isCalculation()                           ? Calculation
                     : definition.storageKind == FieldDefinition::Summary ? Summary
                     : definition.storageKind == FieldDefinition::Global  ? Global
                                                                          : 0;
    return kind ? GetIndString(TypeNames, kind) + " (" + type + ')' : type;
}

Text fieldOptionText(Document &document, const Bytes &field, const FieldDefinition &definition) {
    constexpr int Enters =
        EntersMoment | EntersSerial | EntersData | EntersFormula | EntersLastRecord | LooksUp;
    Phrases phrases;
    addKind(phrases, document, field, definition);
    if (definition.options & Enters && !definition.isCalculation()) phrases.add(ListTexts, Automatic);
    if (definition.validation) phrases.add(ListTexts, Checked);
    addStorage(phrases, definition);
    return phrases.text();
}

Text fieldRulesText(Document &document, const Bytes &field) {
    enum { Second = 20, Running, Population, Unstored };
    const Answer<FieldEntry> entry = readField(document, field);
    if (!entry) return {};
    Phrases phrases;
    addKind(phrases, document, field, entry->definition);
    if (entry->definition.storageKind == FieldDefinition::Summary && !entry->summary.second.field.empty())
        phrases.add(Rules, Second, {fieldName(document, entry->summary.second)});
    else if (entry->definition.storageKind == FieldDefinition::Summary && entry->summary.option)
        phrases.add(Rules, entry->summary.kind == SummaryOptions::Deviation ? Population : Running);
    if (entry->definition.storageKind == FieldDefinition::Calculation) phrases.add(Rules, Unstored);
    if (entry->definition.storageKind == FieldDefinition::Data) {
        addEntered(phrases, document, *entry);
        addChecks(phrases, document, *entry);
    }
    addStorage(phrases, entry->definition);
    return phrases.text();
}

} // namespace design
