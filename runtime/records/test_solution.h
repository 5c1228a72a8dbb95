// Files with fields, formulas and relationships in a line each, for tests.
#pragma once

#include "runtime/documents/test_document.h"
#include "runtime/records/records.h"

#include <stdexcept>

namespace records {

inline void must(const Failure &failure) {
    if (failure) throw std::runtime_error("failure " + std::to_string(failure.code) + " " + failure.about);
}
template <class T> T must(Answer<T> answer) {
    must(answer.failure());
    if (!answer) throw std::runtime_error("nothing found");
    return std::move(*answer);
}

struct Solution : TestDocument {
    using TestDocument::TestDocument;

    CatalogKey add(const FieldEntry &entry) {
        Action action;
        const Bytes key = must(addField(*document, entry));
        action.note({Change::Items, document->id(), {}, {}});
        must(action.commit());
        return {{}, key};
    }
    void change(const CatalogKey &field, const FieldEntry &entry) {
        Action action;
        must(writeField(*document, field.field, entry));
        action.note({Change::Items, document->id(), {}, {}});
        must(action.commit());
    }
    CatalogKey data(const char *name, DataType type = TextType, int options = 0, int repetitions = 1) {
        return add(entry(name, FieldDefinition::Data, type, options, repetitions));
    }
    CatalogKey calculation(const char *name, const char *formula, DataType type = NumberType,
                           FieldDefinition::StorageKind kind = FieldDefinition::StoredCalculation,
                           int repetitions = 1) {
        FieldEntry made = entry(name, kind, type, 0, repetitions);
        made.formula = compiled(formula);
        return add(made);
    }
    CatalogKey unstored(const char *name, const char *formula) { // a number
        return calculation(name, formula, NumberType, FieldDefinition::Calculation);
    }
    CatalogKey summary(const char *name, int kind, const CatalogKey &field, int option = 0,
                       const CatalogKey &second = {}) {
        FieldEntry made = entry(name, FieldDefinition::Summary, NumberType);
        made.summary = {uint8_t(kind), uint8_t(option), field, second};
        return add(made);
    }
    static FieldEntry entry(const char *name, FieldDefinition::StorageKind kind, DataType type,
                            int options = 0, int repetitions = 1) {
        FieldEntry made;
        made.name = name;
        made.definition.storageKind = kind;
        made.definition.dataType = type;
        made.definition.options = uint16_t(options | (repetitions > 1 ? Repeating : 0));
        made.definition.repetitions = uint16_t(repetitions);
        return made;
    }
    StoredFormula compiled(const char *text) {
        formulas::Formula formula;
        if (const formulas::SyntaxError error = formulas::compile(*document, text, formula)) {
            throw std::runtime_error(std::string(text) + ": error " + std::to_string(error.code));
        }
        return {formula.text, formula.code};
    }
    // `file`: where the other field is, when it is not this one.
    Bytes relate(const char *name, const CatalogKey &own, const CatalogKey &other, int options = 0,
                 Document *file = nullptr) {
        Relationship made;
        made.name = name;
        made.masterField = own.field;
        made.relatedField = other.field;
        made.options = uint16_t(options);
        Action action;
        if (file) made.file = must(addFileReference(*document, file->path()));
        const Bytes key = must(addRelationship(*document, made));
        action.note({Change::Items, document->id(), {}, {}});
        must(action.commit());
        return key;
    }
    void sortRelated(const Bytes &key, const Bytes &order) {
        Relationship sorted = must(relationship(*document, key));
        sorted.options |= Relationship::Sorted;
        sorted.sort = order;
        Action action;
        must(writeRelationship(*document, sorted));
        action.note({Change::Items, document->id(), {}, {}});
        must(action.commit());
    }

    // A new record with these values, written.
    RecordCursor record(const std::vector<std::pair<CatalogKey, Text>> &values = {}) {
        RecordCursor cursor(*document, AllRecords);
        Action action;
        must(addRecord(cursor));
        for (const auto &[field, text] : values)
            must(setValue(cursor, field, value(text)));
        must(endEdit(cursor));
        must(action.commit());
        return cursor;
    }
    FieldValue value(const Text &text) const {
        FieldValue made{TextType, {}, 0, document};
        made.text.text = text;
        return made;
    }
    Text get(const RecordCursor &cursor, const CatalogKey &field) const {
        const Answer<FieldValue> found = getValue(cursor, field);
        if (found.failed()) return "failure " + std::to_string(found.failure().code);
        return found ? found->text.text : "absent";
    }
    int set(RecordCursor &cursor, const CatalogKey &field, const Text &text, const Check &check = {}) {
        Action action;
        if (const Failure failure = setValue(cursor, field, value(text), check)) return failure.code;
        must(action.commit());
        return 0;
    }
};

} // namespace records
