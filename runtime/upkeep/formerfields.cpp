// Fields had their own value lists and named the files of their lookups themselves.
#include "runtime/formulas/former.h"
#include "runtime/upkeep/former_data.h"

#include "platform/resources/resources.h"
#include "runtime/formulas/formulas.h"

#include <algorithm>

namespace upkeep {
namespace {

constexpr int Texts = 950; // 5, 6: around a field's name, for its value list
constexpr uint16_t KeptOptions = 0x0707, KeptChecks = 0x00F8, HasValueList = 0x0800;

const Bytes Values = Key({9}); // of the field's own list

// With a number behind it where it is taken.
template <class Test> Text freeName(const Text &wanted, Test isTaken) {
    Text name = wanted.substr(0, LongestFieldName);
    for (int number = 2; isTaken(name); ++number) {
        const Text end = std::to_string(number);
        name = wanted.substr(0, LongestFieldName - end.size()) + end;
    }
    return name;
}

class Converter {
public:
    Converter(Former &former, const Bytes &field) : m_former(former), m_field(field) {}

    Answer<FieldEntry> entry() {
        m_entry.name = nameOf(read(at::field::Name));
        const Bytes type = read(at::field::Definition);
        if (!type.empty()) convertType(uint8_t(type[0]));
        if (Failure failure = convertOptions()) return failure;
        if (Failure failure = convertLookup()) return failure;
        if (m_entry.definition.storageKind == FieldDefinition::Summary) convertSummary();
        return m_entry;
    }

private:
    Bytes read(const Bytes &element) const { return m_former.read(at::Fields + m_field + element); }

    // Names that there may not be today become others.
    Text nameOf(Text then) const {
        constexpr int Recovered = 517, NewField = 5;
        ReplaceAll(then, "::", ":");
        if (NormalizeNameKey(then).empty()) then = resources::GetIndString(Recovered, NewField);
        return freeName(then, [&](const Text &name) { return checkFieldName(m_former.document, name) != 0; });
    }

    void convertType(int code) {
        FieldDefinition &definition = m_entry.definition;
        constexpr int Types = 5, OfResults = 4;
        if (code < Types) {
            definition.dataType = uint8_t(1 + code);
            return;
        }
        const bool summary = code >= Types + OfResults;
        definition.storageKind = summary ? FieldDefinition::Summary : FieldDefinition::StoredCalculation;
        definition.dataType = uint8_t((code - Types) % OfResults + 1);
    }

    Failure convertOptions() {
        const Bytes stored = read(at::field::AutoEnter);
        if (stored.empty()) return {};
        ByteReader in(stored);
        in.skip(1);
        const uint16_t options = in.u16();
        FieldDefinition &definition = m_entry.definition;
        definition.options = options & KeptOptions;
        definition.validation = options & KeptChecks;
        m_entry.autoEnter.kind = in.u8();
        m_entry.validation.strictType = uint8_t(2 + std::min<int>(in.u8(), 2));
        m_entry.autoEnter.increment = in.i16();
        definition.repetitions = std::max<uint16_t>(in.u16(), 1);
        if (const Bytes next = read(at::field::NextSerial); !next.empty())
            m_entry.autoEnter.nextSerial = next;
        m_entry.autoEnter.data = read(at::field::Data);
        const Bytes bounds = read(at::field::Range);
        ByteReader range(bounds);
        m_entry.validation.options = range.u8();
        m_entry.validation.from = range.pstr(64);
        m_entry.validation.to = range.pstr(64);
        return options & HasValueList ? convertValueList() : Failure();
    }

    Failure convertValueList() {
        ValueList list;
        list.name =
            freeName(resources::GetIndString(Texts, 5) + m_entry.name + resources::GetIndString(Texts, 6),
                     [&](const Text &name) {
                         return !itemByName(m_former.document, ItemStore::ValueLists, name).empty();
                     });
        list.values = read(Values);
        const Answer<Bytes> key = addValueList(m_former.document, list);
        if (key) m_former.valueLists[m_field] = *key;
        return key.failure();
    }

    Failure convertLookup() {
        const Bytes stored = read(at::field::Lookup);
        if (stored.empty() || !(m_entry.definition.options & LooksUp)) return {};
        ByteReader in(stored);
        const uint8_t options = in.u8();
        constexpr uint8_t Kinds[] = {0, 1, 2, 4};
        m_entry.lookup.options = uint8_t(Kinds[options & 3] | (options >= 4 ? 8 : 0));
        m_entry.lookup.field = in.pstr(8);
        m_entry.lookup.otherwise = read(at::field::LookupText);
        Relationship relationship;
        relationship.masterField = in.pstr(8);
        relationship.relatedField = in.pstr(8);
        const std::string_view reference =
            std::string_view(stored).substr(std::min<size_t>(25, stored.size()));
        const Text file = reference.size() > 6 ? ByteReader(reference.substr(6)).pstr() : Text();
        const Text own = toText(QString::fromStdString(m_former.path.substr(m_former.path.rfind('/') + 1)));
        if (!EqualString(file, own)) relationship.file = relatedFile(file, reference);
        const Answer<Bytes> key = relate(relationship, file.substr(0, file.rfind('.')));
        if (key) m_entry.lookup.relationship = *key;
        return key.failure();
    }

    // Lookups from files of one name share its reference.
    Bytes relatedFile(const Text &name, std::string_view reference) {
        const auto known = m_former.files.find(name);
        if (known != m_former.files.end())
            return shareItem(m_former.document, ItemStore::FileReferences, known->second).valueOr({});
        const Bytes key = convertReference(m_former, reference);
        if (!key.empty()) m_former.files[name] = key;
        return key;
    }

    // One relationship serves all lookups that match the same fields of the same file.
    Answer<Bytes> relate(Relationship &wanted, const Text &file) {
        Document &document = m_former.document;
        for (const Relationship &known : relationships(document))
            if (known.masterField == wanted.masterField && known.relatedField == wanted.relatedField &&
                known.file == wanted.file)
                return known.key;
        wanted.name =
            freeName(file, [&](const Text &name) { return bool(relationshipByName(document, name)); });
        return addRelationship(document, wanted);
    }

    void convertSummary() {
        const Bytes stored = read(at::field::Formula);
        ByteReader in(stored);
        SummaryOptions &summary = m_entry.summary;
        summary.option = in.u8();
        summary.kind = in.u8();
        if (summary.kind == 6) summary.option = 1;
        in.skip(1);
        summary.field = SplitCatalogKey(in.pstr(8));
        summary.second = SplitCatalogKey(in.pstr());
    }

    Former &m_former;
    const Bytes &m_field;
    FieldEntry m_entry;
};

// One that is not understood any more leaves the field without a result, and its text in it.
Failure convertFormula(Former &former, const Bytes &field) {
    Answer<FieldEntry> entry = readField(former.document, field);
    if (!entry || !entry->definition.isCalculation()) return entry.failure();
    const Bytes typed = former.read(at::Fields + field + at::field::Formula);
    const formulas::FormerFormula today = formulas::formulaToday(typed, former.document.formats());
    if (today.isUnstored) entry->definition.storageKind = FieldDefinition::Calculation;
    formulas::Formula formula;
    if (formulas::compile(former.document, today.text, formula, field, formulas::Names::Former))
        formula = {today.text, Bytes("\5\0", 2)};
    entry->formula = {formula.text, formula.code};
    return writeField(former.document, field, *entry);
}

} // namespace

Failure convertFields(Former &former) {
    const std::vector<Bytes> fields = former.serialsBelow(at::Fields);
    for (const Bytes &field : fields) {
        const Answer<FieldEntry> entry = Converter(former, field).entry();
        if (!entry) return entry.failure();
        if (!continueAt(former.document, at::FieldTree, field)) return engineFailure();
        const Answer<Bytes> added = addField(former.document, *entry);
        if (!added) return added.failure();
        former.converted();
    }
    for (const Bytes &field : fields)
        if (Failure failure = convertFormula(former, field)) return failure;
    return {};
}

} // namespace upkeep
