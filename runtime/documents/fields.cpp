#include "runtime/documents/fields.h"

#include "platform/resources/resources.h"
#include "runtime/documents/document_data.h"
#include "runtime/documents/relationships.h"

#include <algorithm>
#include <map>

namespace documents {
namespace {

constexpr uint16_t MostRepetitions = 1000; // a damaged definition may tell more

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
    if (DBBigGet(slot, placeIn(field, code), formula.code))
        DBBigGet(slot, placeIn(field, text), formula.text);
    return formula;
}

Text nameIn(Document &holder, const Bytes &field) {
    const Text name = readText(holder, bare(field), at::field::Name);
    return name.empty() ? resources::GetIndString(4, 16) : name;
}

// Fields of another file are still called as they were when it was closed.
class NamesElsewhere : public Observer {
public:
    explicit NamesElsewhere(Document &document) : m_document(document) {}

    Text find(const Relationship &through, const Bytes &field) {
        const std::pair place(through.file, field);
        if (const Answer<Document *> file = relatedDocument(m_document, through, false))
            return (m_known[place] = {(*file)->id(), nameIn(**file, field)}).name;
        const auto known = m_known.find(place);
        return known == m_known.end() ? resources::GetIndString(16, 17) : known->second.name;
    }
    void closing(Document &file) override {
        for (auto &[place, known] : m_known)
            if (known.file == file.id())
                known.name = readText(file, bare(place.second), at::field::Name, known.name.c_str());
    }

private:
    struct Known {
        int file;
        Text name;
    };
    Document &m_document;
    std::map<std::pair<Bytes, Bytes>, Known> m_known; // by file reference and field
};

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
    if (wanted.empty() || wanted.size() > LongestFieldName ||
        !DBGet(slot, at::FieldsByName + normalized(name), field))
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
    Text name;
    if (key.relationship.empty()) {
        name = nameIn(document, key.field);
    } else {
        const Answer<Relationship> through = relationship(document, key.relationship);
        name = through ? through->name : resources::GetIndString(4, 17);
        const Text field = through ? document.state<NamesElsewhere>().find(*through, key.field)
                                   : resources::GetIndString(16, 17);
        if (name.size() + field.size() < 254) name += "::" + field;
    }
    return key.repetition > 1 ? name + "-" + std::to_string(key.repetition) : name;
}

Failure fieldFailure(int16_t code, Document &document, const CatalogKey &key) {
    return {code, key, fieldName(document, key)};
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
    FieldDefinition summed;
    if (summary.kind == SummaryOptions::Count || summary.kind == SummaryOptions::Deviation ||
        summary.kind == SummaryOptions::Fraction)
        return NumberType;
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

void noteDefinitions(Document &document, const Bytes &field) {
    document.state<Definitions>().forget(field);
    Action::current()->note({Change::Items, document.id(), field, {}});
}

Failure markIndexed(Document &document, const Bytes &field) {
    FileSlot slot = document.write();
    FieldDefinition definition;
    if (!DBGetRecord(slot, placeIn(field, at::field::Definition), definition))
        return {Fail::CannotBeIndexed, {{}, field}};
    definition.indexFlags |= 1;
    document.state<Definitions>().forget(field);
    return failureUnless(DBPutRecord(slot, placeIn(field, at::field::Definition), definition));
}

} // namespace documents
