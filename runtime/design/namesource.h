// In layout mode fields show their names in place of values.
#pragma once

#include "runtime/layouts/layouts.h"

namespace design {
using namespace layouts;

class NameSource : public Source {
public:
    explicit NameSource(Document &document) : m_document(document) {}

    Document *document() override { return &m_document; }
    Answer<FieldDefinition> definition(const CatalogKey &field) override {
        const Answer<FieldRef> found = resolveField(m_document, field, false);
        FieldDefinition definition = found ? found->definition : FieldDefinition();
        definition.dataType = TextType; // whatever it is, its name is shown
        return definition;
    }
    Answer<FieldValue> value(const CatalogKey &field) override {
        if (field.repetition > 1) return {};
        return FieldValue{TextType, {fieldName(m_document, field), {}, {}}, 0, &m_document};
    }
    Answer<FieldValue> summary(const CatalogKey &field, const CatalogKey &) override { return value(field); }
    Answer<std::vector<Choice>> choices(const Bytes &, const LayoutObject &) override { return {}; }
    int number() override { return 0; }
    int rows(const Bytes &) override { return 1; }
    std::unique_ptr<Source> row(const Bytes &, int row) override {
        return row == 1 ? std::make_unique<NameSource>(m_document) : nullptr;
    }

private:
    Document &m_document;
};

} // namespace design
