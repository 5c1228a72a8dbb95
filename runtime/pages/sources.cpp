#include "runtime/pages/sources.h"

#include <limits>

namespace pages {
namespace {

constexpr uint8_t BaselinesShown = 0x40, Solid = 2;
constexpr int8_t Hairline = -1;

class Numbered : public Source {
public:
    Numbered(const RecordCursor &cursor, int number)
        : m_record(recordSource(cursor, false)), m_number(number) {}

    Document *document() override { return m_record->document(); }
    Answer<FieldDefinition> definition(const CatalogKey &field) override {
        return m_record->definition(field);
    }
    Answer<FieldValue> value(const CatalogKey &field) override { return m_record->value(field); }
    Answer<FieldValue> summary(const CatalogKey &field, const CatalogKey &breakField) override {
        return m_record->summary(field, breakField);
    }
    Answer<std::vector<Choice>> choices(const Bytes &valueList, const LayoutObject &object) override {
        return m_record->choices(valueList, object);
    }
    int number() override { return m_number; }
    int rows(const Bytes &relationship) override { return m_record->rows(relationship); }
    std::unique_ptr<Source> row(const Bytes &relationship, int row) override {
        return m_record->row(relationship, row);
    }

private:
    std::unique_ptr<Source> m_record;
    int m_number;
};

class Walked : public Numbered {
public:
    Walked(const Walk &walk, int number) : Numbered(walk.cursor(), number), m_walk(walk) {}

    Answer<FieldValue> summary(const CatalogKey &field, const CatalogKey &breakField) override {
        return m_walk.summary(field, breakField);
    }

private:
    const Walk &m_walk;
};

class Empty : public Numbered {
public:
    Empty(Document &document, bool hasRows)
        : Numbered(RecordCursor(document, AllRecords), 0), m_hasRows(hasRows) {}

    Answer<FieldValue> value(const CatalogKey &) override { return {}; }
    Answer<FieldValue> summary(const CatalogKey &, const CatalogKey &) override { return {}; }
    int rows(const Bytes &) override { return m_hasRows ? std::numeric_limits<int16_t>::max() : 0; }
    std::unique_ptr<Source> row(const Bytes &, int) override {
        return std::make_unique<Empty>(*document(), false);
    }

private:
    const bool m_hasRows;
};

} // namespace

std::unique_ptr<Source> walkSource(const Walk &walk, int number) {
    return std::make_unique<Walked>(walk, number);
}

std::unique_ptr<Source> singleSource(const RecordCursor &cursor) {
    return std::make_unique<Numbered>(cursor, 1);
}

std::unique_ptr<Source> emptySource(Document &document, bool hasRows) {
    return std::make_unique<Empty>(document, hasRows);
}

void prepareForm(Layout &layout, EmptyFields style) {
    for (LayoutPart &part : layout.parts)
        part.flags &= uint16_t(~Slides); // empty fields would go
    if (style == AsShown) return;
    for (size_t i = 0; i < layout.objects.size(); ++i) {
        if (layout.objects[i].kind != LayoutObject::Field) continue;
        FieldFormat &format = layout.objects[i].data.field;
        format.box.fillPattern = 1;
        if (style == Boxed) {
            format.borders = Box | BetweenRepetitions;
            format.box.penPattern = Solid;
            format.box.penWidth = Hairline;
            format.box.penColour = Black;
        } else {
            format.borders = BaselinesShown;
            format.baselinePattern = Solid;
            format.baselineWidth = Hairline;
            format.baselineColour = Black;
        }
    }
}

} // namespace pages
