// A file with a few fields, and one record of it, for tests of formulas.
#pragma once

#include "runtime/documents/test_document.h"
#include "runtime/formulas/formulas.h"

#include <map>
#include <stdexcept>

namespace formulas {

inline Text operator""_t(const char *text, size_t size) {
    return toText(QString::fromUtf8(text, qsizetype(size)));
}

inline FieldValue valueOf(Document &home, DataType type, const Text &text) {
    FieldValue value;
    value.type = type;
    value.text.text = text;
    value.home = &home;
    return value;
}

struct TestFile {
    TestDocument holder;
    Document &document = *holder;

    TestFile() {
        add("Prezzo", NumberType);
        add("Quantità"_t, NumberType);
        add("Sconto", NumberType);
        add("Nome", TextType);
        add("Appunti", TextType);
        add("Data di nascita", DateType);
        add("Arrivo", TimeType);
        add("Foto", ContainerType);
        add("Misure", NumberType, FieldDefinition::Data, 5);
        add("Totale", NumberType, FieldDefinition::Summary);
        add("Media mobile", NumberType, FieldDefinition::Summary);
        add("Valuta", TextType, FieldDefinition::Global);
    }

    void add(const Text &name, DataType type, uint8_t kind = FieldDefinition::Data,
             uint16_t repetitions = 1) {
        FieldEntry entry;
        entry.name = name;
        entry.definition.storageKind = kind;
        entry.definition.dataType = type;
        entry.definition.repetitions = repetitions;
        if (repetitions > 1) entry.definition.options = Repeating;
        Action action;
        if (!addField(document, entry) || action.commit()) throw std::runtime_error("no field " + name);
    }

    // The key of a picture in the file's store.
    Bytes addPicture(const Bytes &data) {
        Action action;
        const Answer<Bytes> key = addItem(document, ItemStore::ContainerValues, {{"PICT", data}});
        if (!key || action.commit()) throw std::runtime_error("no picture");
        return *key;
    }

    Bytes code(const Text &typed) {
        Formula formula;
        if (const SyntaxError error = compile(document, typed, formula))
            throw std::runtime_error(typed + " has error " + std::to_string(error.code));
        return formula.code;
    }
};

struct TestRecord : Values {
    TestFile &file;
    std::map<std::pair<Bytes, int>, Text> values; // by field and repetition
    std::map<Bytes, Failure> failures;
    int at = 1; // repetition of the result

    explicit TestRecord(TestFile &file) : file(file) {
        set("Prezzo", "12,5");
        set("Quantità"_t, "4");
        set("Nome", "Maria Rossi");
        set("Data di nascita", "31/01/2000");
        set("Arrivo", "08:30:15");
        set("Foto", file.addPicture("mare"));
        set("Misure", "3");
        set("Misure", "5", 3);
        set("Misure", "4", 4);
    }

    Bytes key(const Text &name) const { return fieldKeyByName(file.document, name); }
    void set(const Text &name, const Text &value, int repetition = 1) {
        values[{key(name), repetition}] = value;
    }

    FieldValue stored(const CatalogKey &field, int repetition) const {
        FieldDefinition definition;
        GetFieldDefinition(file.document, field.field, definition);
        const auto found = values.find({field.field, repetition});
        return valueOf(file.document, DataType(definition.dataType),
                       found == values.end() ? Text() : found->second);
    }
    Answer<FieldValue> value(const CatalogKey &field) override {
        const auto failure = failures.find(field.field);
        if (failure != failures.end())
            return failure->second.code ? Answer<FieldValue>(failure->second) : Answer<FieldValue>();
        return stored(field, field.repetition);
    }
    Answer<DataType> each(const CatalogKey &field,
                          const std::function<bool(const FieldValue &)> &use) override {
        bool more = use(stored(field, 1));
        for (int i = 2; i <= 5 && more; ++i)
            if (const FieldValue next = stored(field, i); !next.isEmpty()) more = use(next);
        return stored(field, 1).type;
    }
    Answer<FieldValue> summary(const CatalogKey &field, const CatalogKey &breakField) override {
        return valueOf(file.document, NumberType, field == breakField ? "1000" : "250");
    }
    int repetition() const override { return at; }

    Text result(const Text &typed, const Wanted &wanted = {}) {
        const Answer<FieldValue> value = evaluate(file.code(typed), file.document, *this, wanted);
        return value ? value->text.text : "failed " + std::to_string(value.failure().code);
    }
};

} // namespace formulas
