#include "runtime/documents/fields.h"

#include "platform/resources/resources.h"
#include "runtime/documents/relationships.h"

#include <algorithm>
#include <map>

namespace documents {
namespace {

constexpr size_t MaxNameLength = 60;
constexpr uint16_t MostRepetitions = 1000; // a damaged definition may tell more
constexpr int16_t BadName = 3053, NameInUse = 3054;

const Bytes Catalogue = Key({FieldCatalogue}), NamesKey = Key({FieldCatalogue, 1}),
            SetsKey = Key({FieldCatalogue, 2}), OrderKey = Key({FieldCatalogue, 3}),
            CountKey = Key({FieldCatalogue, 4}), EntriesKey = Key({FieldCatalogue, 5}),
            ContainersKey = Key({FieldCatalogue, 15});

// What stands below a field's entry.
enum Element {
    NameElement = 1,
    DefinitionElement = 2,
    FormulaElement = 5, // of a summary field: its options
    CodeElement = 6,
    AutoEnterElement = 7,
    LookupElement = 8,
    RangeElement = 10,
    LookupTextElement = 11,
    SerialElement = 12,
    DataElement = 13,
    MessageElement = 24,
    ValidationElement = 25,
    ValidationCodeElement = 26,
    ChangesElement = 252
};

Bytes bare(Bytes field) {
    ShortenKey(field);
    return field;
}
Bytes at(const Bytes &field, Element element) {
    return EntriesKey + field + Key({element});
}
Bytes normalized(std::string_view name) {
    return engine::element(NormalizeNameKey(name));
}

// Definitions are read for every value: they are kept until something changes them.
class Definitions : public Observer {
public:
    explicit Definitions(Document &document) : m_document(document), m_id(document.id()) {}

    void changed(const std::vector<Change> &changes) override {
        for (const Change &change : changes) {
            if (change.document == m_id && (change.kind == Change::TakenBack || change.kind == Change::Items))
                m_known.clear();
        }
    }
    bool find(const Bytes &field, FieldDefinition &definition) {
        const auto [known, isNew] = m_known.try_emplace(field);
        if (isNew) read(field, known->second);
        definition = known->second;
        if (const auto access = m_access.find(field); access != m_access.end())
            definition.state = access->second;
        return definition.storageKind != 0;
    }
    void forget(const Bytes &field) { m_known.erase(field); }
    void setAccess(const Bytes &field, uint8_t access) { m_access[field] = access; }

private:
    void read(const Bytes &field, FieldDefinition &definition) {
        FileSlot slot = m_document.read();
        if (!field.empty() && DBGetRecord(slot, at(field, DefinitionElement), definition)) {
            definition.state = 1;
            definition.repetitions = std::min(definition.repetitions, MostRepetitions);
            return;
        }
        definition = {};
        definition.storageKind = definition.dataType = 0;
        definition.indexLanguage = m_document.formats().language;
        definition.codeSet = m_document.formats().codeSet;
    }

    Document &m_document;
    int m_id;
    std::map<Bytes, FieldDefinition> m_known;
    std::map<Bytes, uint8_t> m_access;
};

Text readText(Document &document, const Bytes &field, Element element, const char *otherwise = "") {
    FileSlot slot = document.read();
    Text text;
    return DBGet(slot, at(field, element), text) ? text : Text(otherwise);
}

StoredFormula readFormula(Document &document, const Bytes &field, Element text, Element code) {
    FileSlot slot = document.read();
    StoredFormula formula;
    if (DBBigGet(slot, at(field, code), formula.code)) DBBigGet(slot, at(field, text), formula.text);
    return formula;
}

FieldOptionRecord optionRecord(Document &document, const Bytes &field) {
    FileSlot slot = document.read();
    FieldOptionRecord record;
    DBGetRecord(slot, at(field, AutoEnterElement), record);
    return record;
}

} // namespace

// Reading --------------------------------------------------------------------------------------------------

bool GetFieldDefinition(Document &document, const Bytes &field, FieldDefinition &definition) {
    return document.state<Definitions>().find(bare(field), definition);
}

void setFieldAccess(Document &document, const Bytes &field, uint8_t access) {
    document.state<Definitions>().setAccess(bare(field), access);
}

Answer<FieldRef> resolveField(Document &document, const CatalogKey &key, bool open) {
    FieldRef field{&document, &document, key, {}};
    if (field.isRelated()) {
        Answer<Document *> related = relatedDocument(document, key.relationship, open);
        if (!related) return related.failure();
        field.document = *related;
    }
    if (!GetFieldDefinition(*field.document, key.field, field.definition)) return {};
    if (!(field.definition.options & Repeating)) field.definition.repetitions = 1;
    if (key.repetition > field.definition.repetitions) return {};
    return field;
}

Bytes fieldKeyByName(Document &document, std::string_view name) {
    const Text wanted = NormalizeNameKey(name);
    FileSlot slot = document.read();
    Text field;
    if (wanted.empty() || wanted.size() > MaxNameLength || !DBGet(slot, NamesKey + normalized(name), field))
        return {};
    return field;
}

namespace {

// "Prezzo", else "Prezzo-3": a field's own name may end in a number.
bool findHere(Document &document, std::string_view name, CatalogKey &key) {
    key.field = fieldKeyByName(document, name);
    const size_t dash = name.rfind('-');
    if (!key.field.empty() || dash == name.npos) return !key.field.empty();
    const std::string_view digits = name.substr(dash + 1);
    if (digits.empty() || digits.size() > 5 ||
        !std::ranges::all_of(digits, [](char c) { return c >= '0' && c <= '9'; }))
        return false;
    key.repetition = std::stoi(std::string(digits));
    key.field = fieldKeyByName(document, name.substr(0, dash));
    FieldDefinition definition;
    return GetFieldDefinition(document, key.field, definition) && key.repetition >= 1 &&
           key.repetition <= (definition.options & Repeating ? definition.repetitions : 1);
}

} // namespace

Answer<CatalogKey> findFieldByName(Document &document, std::string_view name) {
    CatalogKey key;
    Document *holder = &document;
    if (const size_t colons = name.find("::"); colons != name.npos) {
        const Answer<Relationship> through = relationshipByName(document, name.substr(0, colons));
        if (!through) return through.failure();
        const Answer<Document *> related = relatedDocument(document, through->key);
        if (!related) return related.failure();
        key.relationship = through->key;
        holder = *related;
        name.remove_prefix(colons + 2);
    }
    if (!findHere(*holder, name, key)) return {};
    return key;
}

Text fieldName(Document &document, const CatalogKey &key) {
    const auto nameIn = [&](Document &holder) {
        const Text name = readText(holder, bare(key.field), NameElement);
        return name.empty() ? resources::GetIndString(4, 16) : name;
    };
    Text name;
    if (key.relationship.empty()) {
        name = nameIn(document);
    } else {
        const Answer<Relationship> through = relationship(document, key.relationship);
        const Answer<Document *> related = relatedDocument(document, key.relationship, false);
        name = through ? through->name : resources::GetIndString(4, 17);
        const Text field = related ? nameIn(**related) : resources::GetIndString(16, 17);
        if (name.size() + field.size() < 254) name += "::" + field;
    }
    return key.repetition > 1 ? name + "-" + std::to_string(key.repetition) : name;
}

std::vector<Bytes> fieldsInOrder(Document &document) {
    std::vector<Bytes> fields;
    FileSlot slot = document.read(), order;
    if (!DBFindPtr(slot, OrderKey, order)) return fields;
    Text field;
    for (Bytes id; DBNext(order, id, field);)
        fields.push_back(field);
    return fields;
}

AutoEnter autoEnterOf(Document &document, const Bytes &field) {
    const FieldOptionRecord record = optionRecord(document, field);
    return {record.valueKind, record.increment, readText(document, field, SerialElement, "1"),
            readText(document, field, DataElement)};
}

Lookup lookupOf(Document &document, const Bytes &field) {
    FileSlot slot = document.read();
    Lookup lookup;
    Datum datum;
    if (DBGetAt(slot, at(field, LookupElement), datum)) {
        ByteReader in(datum.bytes);
        lookup.options = in.u8();
        lookup.field = in.pstr(6);
        lookup.relationship = in.pstr(6);
        if (!in.ok()) lookup = {};
    }
    lookup.otherwise = readText(document, field, LookupTextElement);
    return lookup;
}

Validation validationOf(Document &document, const Bytes &field) {
    FileSlot slot = document.read();
    const FieldOptionRecord record = optionRecord(document, field);
    Validation validation;
    Datum datum;
    if (DBGetAt(slot, at(field, RangeElement), datum)) {
        ByteReader in(datum.bytes);
        validation.options = in.u8();
        validation.from = in.pstr(64);
        validation.to = in.pstr(64);
        if (!in.ok()) validation = {};
    }
    validation.strictType = record.dataType;
    validation.valueList = record.valueList;
    validation.message = readText(document, field, MessageElement);
    return validation;
}

SummaryOptions summaryOf(Document &document, const Bytes &field) {
    FileSlot slot = document.read();
    SummaryOptions summary;
    Datum datum;
    if (!DBGetAt(slot, at(field, FormulaElement), datum)) return summary;
    datum.bytes.resize(34); // what follows the second field's key is not stored
    ByteReader in(datum.bytes);
    summary.kind = in.u8();
    summary.option = in.u8();
    summary.field = SplitCatalogKey(in.pstr(16));
    summary.second = SplitCatalogKey(in.pstr(16));
    return in.ok() ? summary : SummaryOptions();
}

DataType summaryType(Document &document, const SummaryOptions &summary) {
    enum Kind { Count = 3, Deviation = 6, Fraction = 7 };
    FieldDefinition summed;
    if (summary.kind == Count || summary.kind == Deviation || summary.kind == Fraction) return NumberType;
    return GetFieldDefinition(document, summary.field.field, summed) ? DataType(summed.dataType) : NumberType;
}

StoredFormula formulaOf(Document &document, const Bytes &field) {
    return readFormula(document, field, FormulaElement, CodeElement);
}

StoredFormula validationFormulaOf(Document &document, const Bytes &field) {
    return readFormula(document, field, ValidationElement, ValidationCodeElement);
}

Answer<FieldEntry> readField(Document &document, const Bytes &field) {
    FieldEntry entry;
    if (!GetFieldDefinition(document, field, entry.definition)) return {};
    entry.definition.state = 1;
    entry.name = readText(document, field, NameElement);
    entry.autoEnter = autoEnterOf(document, field);
    entry.lookup = lookupOf(document, field);
    entry.validation = validationOf(document, field);
    if (entry.definition.storageKind == FieldDefinition::Summary) {
        entry.summary = summaryOf(document, field);
    } else {
        entry.formula = formulaOf(document, field);
    }
    entry.validationFormula = validationFormulaOf(document, field);
    return entry;
}

FieldChanges fieldChanges(Document &document, const Bytes &field) {
    FileSlot slot = document.read();
    Datum datum;
    if (!DBGetAt(slot, at(bare(field), ChangesElement), datum)) return {};
    ByteReader in(datum.bytes);
    in.skip(1);
    FieldChanges changes{in.i16(), in.i16()};
    return in.ok() ? changes : FieldChanges();
}

// Writing --------------------------------------------------------------------------------------------------

int16_t checkFieldName(Document &document, std::string_view name, const Bytes &own) {
    if (NormalizeNameKey(name).empty() || name.size() > MaxNameLength || name.find("::") != name.npos)
        return BadName;
    const Bytes known = fieldKeyByName(document, name);
    return known.empty() || known == own ? 0 : NameInUse;
}

namespace {

Bytes setOf(const FieldDefinition &definition) {
    switch (definition.storageKind) {
    case FieldDefinition::Data:
        return SetsKey + Key({definition.dataType});
    case FieldDefinition::Summary:
        return SetsKey + Key({7});
    case FieldDefinition::Global:
        return SetsKey + Key({8});
    default:
        return SetsKey + Key({6});
    }
}

Found remove(FileSlot &slot, const Bytes &key) {
    const Found gone = DBDelete(slot, key);
    return gone.failed() ? gone : Found(true);
}

bool keepInSets(FileSlot &slot, const Bytes &field, const FieldDefinition &definition, bool member) {
    const bool container = definition.dataType == ContainerType;
    if (!member)
        return remove(slot, setOf(definition) + field) && (!container || remove(slot, ContainersKey + field));
    return DBPutKey(slot, setOf(definition) + field) && (!container || DBPutKey(slot, ContainersKey + field));
}

bool appendToOrder(FileSlot &slot, const Bytes &field) {
    FileSlot order;
    if (!DBFindOrPutPtr(slot, OrderKey, order)) return false;
    DBKeyExists(order, Key({LastCode})); // behind the last one
    uint16_t last = 0;
    if (!DBPrevIdKey(order, last)) last = 0;
    return DBPut(order, IdKey(uint16_t(last + 1)), field);
}

bool removeFromOrder(FileSlot &slot, const Bytes &field) {
    FileSlot order;
    if (!DBFindPtr(slot, OrderKey, order)) return true;
    Text found;
    for (Bytes id; DBNext(order, id, found);) {
        if (found == field) return DBDelete(slot, OrderKey + id);
    }
    return true;
}

bool addToCount(FileSlot &slot, int by) {
    uint32_t count = 0;
    DBGetLongValue(slot, CountKey, count);
    return DBPutLongValue(slot, CountKey, uint32_t(int(count) + by));
}

// Leaves out what a field of this type cannot have.
FieldEntry suitable(Document &document, FieldEntry entry) {
    FieldDefinition &definition = entry.definition;
    uint16_t &options = definition.options, &validation = definition.validation;
    definition.codeSet = document.formats().codeSet;
    definition.state = 1;
    if (definition.storageKind == FieldDefinition::Data) {
        if (definition.dataType == ContainerType) {
            options &=
                EntersFormula | EntersLastRecord | AlwaysEvaluated | NotModifiable | Repeating | LooksUp;
            if (!(options & (EntersFormula | EntersLastRecord | LooksUp))) options &= ~NotModifiable;
            validation &= ValidFormula | ValidStrict | ValidNotEmpty | ValidMessage | ValidFormulaAtCommit;
        }
        if (definition.dataType == DateType || definition.dataType == TimeType) {
            options &= ~EntersSerial;
            if (entry.validation.strictType != definition.dataType) validation &= ~ValidType;
        }
        if (!(options & EntersFormula)) options &= ~AlwaysEvaluated;
    } else if (definition.isCalculation()) {
        options &= AlwaysEvaluated | Repeating;
        validation = 0;
    } else if (definition.storageKind == FieldDefinition::Summary) {
        options = validation = 0;
        definition.dataType = summaryType(document, entry.summary);
    }
    if (!(options & Repeating)) definition.repetitions = 1;
    return entry;
}

// Writes elements where they are wanted, and takes them out where they are not.
class EntryWriter {
public:
    EntryWriter(FileSlot slot, const Bytes &field) : m_slot(std::move(slot)), m_field(field) {}

    bool ok() const { return m_ok; }
    void put(Element element, std::string_view datum, bool wanted) {
        const Bytes key = at(m_field, element);
        m_ok = m_ok && (wanted ? DBPut(m_slot, key, datum) : remove(m_slot, key));
    }
    void putFormula(Element text, Element code, const StoredFormula &formula, bool wanted) {
        for (const auto &[element, data] : {std::pair(text, &formula.text), std::pair(code, &formula.code)}) {
            const Bytes key = at(m_field, element);
            m_ok = m_ok && (wanted ? DBBigPut(m_slot, key, *data) : remove(m_slot, key));
        }
    }

private:
    FileSlot m_slot;
    const Bytes &m_field;
    bool m_ok = true;
};

bool writeOptions(FileSlot slot, const Bytes &field, const FieldEntry &entry) {
    const FieldDefinition &definition = entry.definition;
    const bool data = definition.storageKind == FieldDefinition::Data,
               summary = definition.storageKind == FieldDefinition::Summary;
    const auto enters = [&](uint16_t option) { return data && definition.options & option; };
    const auto checks = [&](uint16_t option) { return data && definition.validation & option; };
    EntryWriter out(std::move(slot), field);

    FieldOptionRecord record;
    record.valueKind = entry.autoEnter.kind;
    record.dataType = entry.validation.strictType;
    record.increment = entry.autoEnter.increment;
    record.valueList = entry.validation.valueList;
    out.put(AutoEnterElement, toStored(record), data || definition.storageKind == FieldDefinition::Global);
    out.put(SerialElement, entry.autoEnter.nextSerial.empty() ? "1" : entry.autoEnter.nextSerial,
            enters(EntersSerial));
    out.put(DataElement, entry.autoEnter.data, enters(EntersData));

    const Lookup &lookup = entry.lookup;
    out.put(LookupElement,
            ByteWriter().u8(lookup.options).pstr(lookup.field, 6).pstr(lookup.relationship, 6).bytes(),
            enters(LooksUp));
    out.put(LookupTextElement, lookup.otherwise, enters(LooksUp) && !lookup.otherwise.empty());

    const Validation &validation = entry.validation;
    out.put(RangeElement,
            ByteWriter().u8(validation.options).pstr(validation.from, 64).pstr(validation.to, 64).bytes(),
            checks(ValidRange));
    out.put(MessageElement, validation.message, checks(ValidMessage));
    out.putFormula(ValidationElement, ValidationCodeElement, entry.validationFormula, checks(ValidFormula));

    out.putFormula(FormulaElement, CodeElement, entry.formula,
                   definition.isCalculation() || enters(EntersFormula));
    if (summary) {
        const Bytes second =
            entry.summary.second.field.empty() ? Bytes() : MakeCatalogKey(entry.summary.second);
        out.put(FormulaElement,
                ByteWriter()
                    .u8(entry.summary.kind)
                    .u8(entry.summary.option)
                    .pstr(MakeCatalogKey(entry.summary.field), 16)
                    .pstr(second)
                    .bytes(),
                true);
    }
    out.put(DefinitionElement, toStored(definition), true);
    return out.ok();
}

bool writeName(FileSlot &slot, const Bytes &field, const Text &name) {
    Text old;
    if (DBGet(slot, at(field, NameElement), old)) {
        if (old == name) return true;
        if (!remove(slot, NamesKey + normalized(old))) return false;
    }
    return DBPut(slot, at(field, NameElement), name) && DBPut(slot, NamesKey + normalized(name), field);
}

// The old lists of dependent fields are wrong now; without them everybody sees that they have to be rebuilt.
bool dropDependencies(FileSlot &slot) {
    return remove(slot, Key({FieldDependencies})) && remove(slot, Key({ValidationDependencies}));
}

void noteDefinitions(Document &document, const Bytes &field) {
    document.state<Definitions>().forget(field);
    Action::current()->note({Change::Items, document.id(), field, {}});
}

} // namespace

Answer<Bytes> addField(Document &document, const FieldEntry &entry) {
    if (const int16_t wrong = checkFieldName(document, entry.name)) return Failure{wrong, {}, entry.name};
    FileSlot slot = document.write(), catalogue;
    Bytes field;
    if (!DBFindOrPutPtr(slot, Catalogue, catalogue) || !DBNewSerialKey(catalogue, field) ||
        !appendToOrder(slot, field) || !addToCount(slot, 1)) {
        return engineFailure();
    }
    if (Failure failure = writeField(document, field, entry)) return failure;
    return field;
}

Failure writeField(Document &document, const Bytes &field, const FieldEntry &given) {
    if (const int16_t wrong = checkFieldName(document, given.name, field))
        return {wrong, {{}, field}, given.name};
    const FieldEntry entry = suitable(document, given);
    FileSlot slot = document.write();
    FieldDefinition old;
    const bool known = DBGetRecord(slot, at(field, DefinitionElement), old);
    const bool written = (!known || keepInSets(slot, field, old, false)) &&
                         writeName(slot, field, entry.name) && writeOptions(slot, field, entry) &&
                         keepInSets(slot, field, entry.definition, true) && dropDependencies(slot);
    noteDefinitions(document, field);
    return failureUnless(written);
}

Failure deleteField(Document &document, const Bytes &field) {
    FileSlot slot = document.write();
    FieldDefinition old;
    if (!DBGetRecord(slot, at(field, DefinitionElement), old)) return {};
    const bool written = keepInSets(slot, field, old, false) && removeFromOrder(slot, field) &&
                         addToCount(slot, -1) &&
                         remove(slot, NamesKey + normalized(readText(document, field, NameElement))) &&
                         remove(slot, EntriesKey + field) && dropDependencies(slot);
    noteDefinitions(document, field);
    return failureUnless(written);
}

Failure countFieldChange(Document &document, const Bytes &field, bool structure) {
    FileSlot slot = document.write();
    const FieldChanges changes = fieldChanges(document, field);
    const Bytes datum = ByteWriter()
                            .u8(0)
                            .u16(uint16_t(changes.structure + structure))
                            .u16(uint16_t(changes.all + 1))
                            .u16(0)
                            .bytes();
    return failureUnless(DBPut(slot, at(field, ChangesElement), datum));
}

Failure makeUnstored(Document &document, const Bytes &field) {
    FileSlot slot = document.write();
    FieldDefinition definition;
    if (!DBGetRecord(slot, at(field, DefinitionElement), definition)) return {};
    definition.storageKind = FieldDefinition::Calculation;
    definition.indexFlags = 0;
    const bool written = DBPutRecord(slot, at(field, DefinitionElement), definition);
    noteDefinitions(document, field);
    return written ? dropIndex(document, field) : engineFailure();
}

Failure setNextSerial(Document &document, const Bytes &field, const Text &text) {
    FileSlot slot = document.write();
    return failureUnless(DBPut(slot, at(field, SerialElement), text.empty() ? "1" : text));
}

Failure markIndexed(Document &document, const Bytes &field) {
    FileSlot slot = document.write();
    FieldDefinition definition;
    if (!DBGetRecord(slot, at(field, DefinitionElement), definition)) return {Fail::CannotBeIndexed, {{}, field}};
    definition.indexFlags |= 1;
    document.state<Definitions>().forget(field);
    return failureUnless(DBPutRecord(slot, at(field, DefinitionElement), definition));
}

Failure dropIndex(Document &document, const Bytes &field) {
    FileSlot slot = document.write();
    return failureUnless(remove(slot, Key({IndexKeys}) + field));
}

Failure completeFieldCatalogue(Document &document) {
    FileSlot slot = document.write(), entries;
    if (DBKeyExists(slot, OrderKey) && DBKeyExists(slot, CountKey) && DBKeyExists(slot, SetsKey)) return {};
    bool ok = remove(slot, ContainersKey) && remove(slot, SetsKey);
    const std::vector<Bytes> ordered = fieldsInOrder(document);
    for (const Bytes &field : ordered) {
        if (!DBKeyExists(slot, EntriesKey + field)) ok = ok && removeFromOrder(slot, field);
    }
    uint32_t count = 0;
    if (DBFindPtr(slot, EntriesKey, entries)) {
        for (Bytes field; ok && DBNextKey(entries, field); ++count) {
            FieldDefinition definition;
            if (!std::ranges::count(ordered, field)) ok = appendToOrder(slot, field);
            if (DBGetRecord(slot, at(field, DefinitionElement), definition))
                ok = ok && keepInSets(slot, field, definition, true);
        }
    }
    return failureUnless(ok && DBPutKey(slot, SetsKey) && DBPutKey(slot, OrderKey) &&
                         DBPutLongValue(slot, CountKey, count));
}

} // namespace documents
