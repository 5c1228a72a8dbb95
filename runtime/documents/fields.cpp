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


Bytes bare(Bytes field) {
    ShortenKey(field);
    return field;
}
Bytes placeIn(const Bytes &field, const Bytes &element) {
    return at::Fields + field + element;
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
        if (!field.empty() && DBGetRecord(slot, placeIn(field, at::field::Definition), definition)) {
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

Text readText(Document &document, const Bytes &field, const Bytes &element, const char *otherwise = "") {
    FileSlot slot = document.read();
    Text text;
    return DBGet(slot, placeIn(field, element), text) ? text : Text(otherwise);
}

StoredFormula readFormula(Document &document, const Bytes &field, const Bytes &text, const Bytes &code) {
    FileSlot slot = document.read();
    StoredFormula formula;
    if (DBBigGet(slot, placeIn(field, code), formula.code)) DBBigGet(slot, placeIn(field, text), formula.text);
    return formula;
}

FieldOptionRecord optionRecord(Document &document, const Bytes &field) {
    FileSlot slot = document.read();
    FieldOptionRecord record;
    DBGetRecord(slot, placeIn(field, at::field::AutoEnter), record);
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
    if (wanted.empty() || wanted.size() > MaxNameLength || !DBGet(slot, at::FieldsByName + normalized(name), field))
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
        const Text name = readText(holder, bare(key.field), at::field::Name);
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
    if (!DBFindPtr(slot, at::FieldOrder, order)) return fields;
    Text field;
    for (Bytes id; DBNext(order, id, field);)
        fields.push_back(field);
    return fields;
}

AutoEnter autoEnterOf(Document &document, const Bytes &field) {
    const FieldOptionRecord record = optionRecord(document, field);
    return {record.valueKind, record.increment, readText(document, field, at::field::NextSerial, "1"),
            readText(document, field, at::field::Data)};
}

Lookup lookupOf(Document &document, const Bytes &field) {
    FileSlot slot = document.read();
    Lookup lookup;
    Datum datum;
    if (DBGetAt(slot, placeIn(field, at::field::Lookup), datum)) {
        ByteReader in(datum.bytes);
        lookup.options = in.u8();
        lookup.field = in.pstr(6);
        lookup.relationship = in.pstr(6);
        if (!in.ok()) lookup = {};
    }
    lookup.otherwise = readText(document, field, at::field::LookupText);
    return lookup;
}

Validation validationOf(Document &document, const Bytes &field) {
    FileSlot slot = document.read();
    const FieldOptionRecord record = optionRecord(document, field);
    Validation validation;
    Datum datum;
    if (DBGetAt(slot, placeIn(field, at::field::Range), datum)) {
        ByteReader in(datum.bytes);
        validation.options = in.u8();
        validation.from = in.pstr(64);
        validation.to = in.pstr(64);
        if (!in.ok()) validation = {};
    }
    validation.strictType = record.dataType;
    validation.valueList = record.valueList;
    validation.message = readText(document, field, at::field::Message);
    return validation;
}

SummaryOptions summaryOf(Document &document, const Bytes &field) {
    FileSlot slot = document.read();
    SummaryOptions summary;
    Datum datum;
    if (!DBGetAt(slot, placeIn(field, at::field::Formula), datum)) return summary;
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
    return readFormula(document, field, at::field::Formula, at::field::Code);
}

StoredFormula validationFormulaOf(Document &document, const Bytes &field) {
    return readFormula(document, field, at::field::Rule, at::field::RuleCode);
}

Answer<FieldEntry> readField(Document &document, const Bytes &field) {
    FieldEntry entry;
    if (!GetFieldDefinition(document, field, entry.definition)) return {};
    entry.definition.state = 1;
    entry.name = readText(document, field, at::field::Name);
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
    if (!DBGetAt(slot, placeIn(bare(field), at::field::Changes), datum)) return {};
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
    enum { Calculations = 6, Summaries, Globals }; // behind the types of data
    switch (definition.storageKind) {
    case FieldDefinition::Data:
        return at::FieldsByType + Key({definition.dataType});
    case FieldDefinition::Summary:
        return at::FieldsByType + Key({Summaries});
    case FieldDefinition::Global:
        return at::FieldsByType + Key({Globals});
    default:
        return at::FieldsByType + Key({Calculations});
    }
}

Found remove(FileSlot &slot, const Bytes &key) {
    const Found gone = DBDelete(slot, key);
    return gone.failed() ? gone : Found(true);
}

bool keepInSets(FileSlot &slot, const Bytes &field, const FieldDefinition &definition, bool member) {
    const bool container = definition.dataType == ContainerType;
    if (!member)
        return remove(slot, setOf(definition) + field) && (!container || remove(slot, at::ContainerFields + field));
    return DBPutKey(slot, setOf(definition) + field) && (!container || DBPutKey(slot, at::ContainerFields + field));
}

bool appendToOrder(FileSlot &slot, const Bytes &field) {
    FileSlot order;
    if (!DBFindOrPutPtr(slot, at::FieldOrder, order)) return false;
    DBKeyExists(order, at::EndKey); // behind the last one
    uint16_t last = 0;
    if (!DBPrevIdKey(order, last)) last = 0;
    return DBPut(order, IdKey(uint16_t(last + 1)), field);
}

bool removeFromOrder(FileSlot &slot, const Bytes &field) {
    FileSlot order;
    if (!DBFindPtr(slot, at::FieldOrder, order)) return true;
    Text found;
    for (Bytes id; DBNext(order, id, found);) {
        if (found == field) return DBDelete(slot, at::FieldOrder + id);
    }
    return true;
}

bool addToCount(FileSlot &slot, int by) {
    uint32_t count = 0;
    DBGetLongValue(slot, at::FieldCount, count);
    return DBPutLongValue(slot, at::FieldCount, uint32_t(int(count) + by));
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
    void put(const Bytes &element, std::string_view datum, bool wanted) {
        const Bytes key = placeIn(m_field, element);
        m_ok = m_ok && (wanted ? DBPut(m_slot, key, datum) : remove(m_slot, key));
    }
    void putFormula(const Bytes &text, const Bytes &code, const StoredFormula &formula, bool wanted) {
        for (const auto &[element, data] : {std::pair(text, &formula.text), std::pair(code, &formula.code)}) {
            const Bytes key = placeIn(m_field, element);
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
    out.put(at::field::AutoEnter, toStored(record), data || definition.storageKind == FieldDefinition::Global);
    out.put(at::field::NextSerial, entry.autoEnter.nextSerial.empty() ? "1" : entry.autoEnter.nextSerial,
            enters(EntersSerial));
    out.put(at::field::Data, entry.autoEnter.data, enters(EntersData));

    const Lookup &lookup = entry.lookup;
    out.put(at::field::Lookup,
            ByteWriter().u8(lookup.options).pstr(lookup.field, 6).pstr(lookup.relationship, 6).bytes(),
            enters(LooksUp));
    out.put(at::field::LookupText, lookup.otherwise, enters(LooksUp) && !lookup.otherwise.empty());

    const Validation &validation = entry.validation;
    out.put(at::field::Range,
            ByteWriter().u8(validation.options).pstr(validation.from, 64).pstr(validation.to, 64).bytes(),
            checks(ValidRange));
    out.put(at::field::Message, validation.message, checks(ValidMessage));
    out.putFormula(at::field::Rule, at::field::RuleCode, entry.validationFormula, checks(ValidFormula));

    out.putFormula(at::field::Formula, at::field::Code, entry.formula,
                   definition.isCalculation() || enters(EntersFormula));
    if (summary) {
        const Bytes second =
            entry.summary.second.field.empty() ? Bytes() : MakeCatalogKey(entry.summary.second);
        out.put(at::field::Formula,
                ByteWriter()
                    .u8(entry.summary.kind)
                    .u8(entry.summary.option)
                    .pstr(MakeCatalogKey(entry.summary.field), 16)
                    .pstr(second)
                    .bytes(),
                true);
    }
    out.put(at::field::Definition, toStored(definition), true);
    return out.ok();
}

bool writeName(FileSlot &slot, const Bytes &field, const Text &name) {
    Text old;
    if (DBGet(slot, placeIn(field, at::field::Name), old)) {
        if (old == name) return true;
        if (!remove(slot, at::FieldsByName + normalized(old))) return false;
    }
    return DBPut(slot, placeIn(field, at::field::Name), name) && DBPut(slot, at::FieldsByName + normalized(name), field);
}

// The old lists of dependent fields are wrong now; without them everybody sees that they have to be rebuilt.
bool dropDependencies(FileSlot &slot) {
    return remove(slot, at::Dependencies) && remove(slot, at::CheckedAtCommit);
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
    if (!DBFindOrPutPtr(slot, at::FieldTree, catalogue) || !DBNewSerialKey(catalogue, field) ||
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
    const bool known = DBGetRecord(slot, placeIn(field, at::field::Definition), old);
    const bool written = (!known || keepInSets(slot, field, old, false)) &&
                         writeName(slot, field, entry.name) && writeOptions(slot, field, entry) &&
                         keepInSets(slot, field, entry.definition, true) && dropDependencies(slot);
    noteDefinitions(document, field);
    return failureUnless(written);
}

Failure deleteField(Document &document, const Bytes &field) {
    FileSlot slot = document.write();
    FieldDefinition old;
    if (!DBGetRecord(slot, placeIn(field, at::field::Definition), old)) return {};
    const bool written = keepInSets(slot, field, old, false) && removeFromOrder(slot, field) &&
                         addToCount(slot, -1) &&
                         remove(slot, at::FieldsByName + normalized(readText(document, field, at::field::Name))) &&
                         remove(slot, at::Fields + field) && dropDependencies(slot);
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
    return failureUnless(DBPut(slot, placeIn(field, at::field::Changes), datum));
}

Failure makeUnstored(Document &document, const Bytes &field) {
    FileSlot slot = document.write();
    FieldDefinition definition;
    if (!DBGetRecord(slot, placeIn(field, at::field::Definition), definition)) return {};
    definition.storageKind = FieldDefinition::Calculation;
    definition.indexFlags = 0;
    const bool written = DBPutRecord(slot, placeIn(field, at::field::Definition), definition);
    noteDefinitions(document, field);
    return written ? dropIndex(document, field) : engineFailure();
}

Failure setNextSerial(Document &document, const Bytes &field, const Text &text) {
    FileSlot slot = document.write();
    return failureUnless(DBPut(slot, placeIn(field, at::field::NextSerial), text.empty() ? "1" : text));
}

Failure markIndexed(Document &document, const Bytes &field) {
    FileSlot slot = document.write();
    FieldDefinition definition;
    if (!DBGetRecord(slot, placeIn(field, at::field::Definition), definition)) return {Fail::CannotBeIndexed, {{}, field}};
    definition.indexFlags |= 1;
    document.state<Definitions>().forget(field);
    return failureUnless(DBPutRecord(slot, placeIn(field, at::field::Definition), definition));
}

Failure dropIndex(Document &document, const Bytes &field) {
    FileSlot slot = document.write();
    return failureUnless(remove(slot, at::Indexes + field));
}

Failure completeFieldCatalogue(Document &document) {
    FileSlot slot = document.write(), entries;
    if (DBKeyExists(slot, at::FieldOrder) && DBKeyExists(slot, at::FieldCount) && DBKeyExists(slot, at::FieldsByType)) return {};
    bool ok = remove(slot, at::ContainerFields) && remove(slot, at::FieldsByType);
    const std::vector<Bytes> ordered = fieldsInOrder(document);
    for (const Bytes &field : ordered) {
        if (!DBKeyExists(slot, at::Fields + field)) ok = ok && removeFromOrder(slot, field);
    }
    uint32_t count = 0;
    if (DBFindPtr(slot, at::Fields, entries)) {
        for (Bytes field; ok && DBNextKey(entries, field); ++count) {
            FieldDefinition definition;
            if (!std::ranges::count(ordered, field)) ok = appendToOrder(slot, field);
            if (DBGetRecord(slot, placeIn(field, at::field::Definition), definition))
                ok = ok && keepInSets(slot, field, definition, true);
        }
    }
    return failureUnless(ok && DBPutKey(slot, at::FieldsByType) && DBPutKey(slot, at::FieldOrder) &&
                         DBPutLongValue(slot, at::FieldCount, count));
}

} // namespace documents
