// In layout mode fields show their names in place of values.
#pragma once

#include "platform/resources/resources.h"
#include "runtime/layouts/layouts.h"

namespace design {
using namespace layouts;

class NameSource : public Source {
public:
    // `portal`: the relationship whose rows it stands for.
    explicit NameSource(Document &document, Bytes portal = {})
        : m_document(document), m_portal(std::move(portal)) {}

    Document *document() override { return &m_document; }
    Answer<FieldDefinition> definition(const CatalogKey &field) override {
        const Answer<FieldRef> found = resolveField(m_document, fromHere(field), false);
        FieldDefinition definition = found ? found->definition : FieldDefinition();
        definition.dataType = TextType; // whatever it is, its name is shown
        return definition;
    }
    Answer<FieldValue> value(const CatalogKey &field) override {
        if (field.repetition > 1) return {};
        Text name = fieldName(m_document, fromHere(field));
        if (name.empty()) name = resources::GetString(NoField); // pasted from a file that has another one
        const size_t mark =
            m_portal.empty() ? Text::npos : name.find("::"); // the portal tells whose they are
        return FieldValue{TextType, {mark == Text::npos ? name : name.substr(mark), {}, {}}, 0, &m_document};
    }
    Answer<FieldValue> summary(const CatalogKey &field, const CatalogKey &) override { return value(field); }
    // Of check boxes and radio buttons, as they are offered later: without what changes the list.
    Answer<std::vector<Choice>> choices(const Bytes &valueList, const LayoutObject &object) override {
        return choicesOf(m_document, valueList, object.fieldOptions & OfferOther, MostListed);
    }
    int number() override { return 0; }
    int rows(const Bytes &) override { return 1; }
    std::unique_ptr<Source> row(const Bytes &relationship, int row) override {
        return row == 1 ? std::make_unique<NameSource>(m_document, relationship) : nullptr;
    }

private:
    static constexpr int NoField = 8341;
    CatalogKey fromHere(CatalogKey field) const {
        if (field.relationship.empty()) field.relationship = m_portal;
        return field;
    }

    Document &m_document;
    Bytes m_portal;
};

} // namespace design
