// Writing definitions of fields, and what follows from them in the catalogue.
#include "runtime/documents/dependencies.h"
#include "runtime/documents/document_data.h"
#include "runtime/documents/fields.h"

#include <algorithm>
#include <map>

namespace documents {
namespace {

Bytes placeIn(const Bytes &field, const Bytes &element) {
    return at::Fields + field + element;
}
Bytes normalized(std::string_view name) {
    return engine::element(NormalizeNameKey(name));
}

} // namespace

int16_t checkFieldName(Document &document, std::string_view name, const Bytes &own) {
    if (NormalizeNameKey(name).empty() || name.size() > LongestFieldName || name.find("::") != name.npos)
        return Fail::WrongFieldName;
    const Bytes known = fieldKeyByName(document, name);
    return known.empty() || known == own ? 0 : Fail::FieldNameInUse;
}

// Names of users are texts; dates and times say when a record was made (0, 1) or changed (2, 3).
bool suitsMoment(DataType type, uint8_t kind) {
    return (type != DateType && type != TimeType) || (kind < 4 && kind % 2 == (type == TimeType));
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
        return remove(slot, setOf(definition) + field) &&
               (!container || remove(slot, at::ContainerFields + field));
    return DBPutKey(slot, setOf(definition) + field) &&
           (!container || DBPutKey(slot, at::ContainerFields + field));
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
            if (options & EntersMoment && !suitsMoment(DataType(definition.dataType), entry.autoEnter.kind))
                options &= Repeating;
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
    out.put(at::field::AutoEnter, toStored(record),
            data || definition.storageKind == FieldDefinition::Global);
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
    return DBPut(slot, placeIn(field, at::field::Name), name) &&
           DBPut(slot, at::FieldsByName + normalized(name), field);
}

// The old lists of dependent fields are wrong now; without them everybody sees that they have to be rebuilt.
bool dropDependencies(FileSlot &slot) {
    return remove(slot, at::Dependencies) && remove(slot, at::CheckedAtCommit);
}

} // namespace

Answer<Bytes> addField(Document &document, const FieldEntry &entry, Bytes field) {
    if (const int16_t wrong = checkFieldName(document, entry.name)) return Failure{wrong, {}, entry.name};
    FileSlot slot = document.write(), catalogue;
    if (!DBFindOrPutPtr(slot, at::FieldTree, catalogue) ||
        (field.empty() && !DBNewSerialKey(catalogue, field)) || !appendToOrder(slot, field) ||
        !addToCount(slot, 1)) {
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
                         remove(slot, at::FieldsByName + normalized(fieldName(document, {{}, field}))) &&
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

Failure dropIndex(Document &document, const Bytes &field) {
    FileSlot slot = document.write();
    return failureUnless(remove(slot, at::Indexes + field));
}

Failure completeFieldCatalogue(Document &document) {
    FileSlot slot = document.write(), entries;
    if (DBKeyExists(slot, at::FieldOrder) && DBKeyExists(slot, at::FieldCount) &&
        DBKeyExists(slot, at::FieldsByType))
        return {};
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
