// Values of all records of a walk, much faster than one by one: many records are read at once where the
// fields allow it.
//
//     WalkValues values(document, fields);
//     for (Walk walk(document); walk.next();) use(values.get(walk, 0));
//
// Nothing may change the records meanwhile.
#pragma once

#include "runtime/records/walk.h"

namespace records {

class WalkValues {
public:
    // Texts come without their styles, unless these are `styled`.
    WalkValues(Document &document, std::vector<CatalogKey> fields, bool styled = false);

    // The same as getValue() for the walk's record.
    Answer<FieldValue> get(const Walk &walk, size_t field);

private:
    enum class Way : uint8_t { Single, Column, Same };
    struct Field {
        CatalogKey key;
        Way way = Way::Single;
        DataType type = TextType;
        size_t column = 0; // among those that are read
        std::optional<Answer<FieldValue>> same = {};
    };
    struct Place { // in m_texts
        uint32_t from = 0, size = 0;
    };
    void read(const Walk &walk);

    Document &m_document;
    std::vector<Field> m_fields;
    std::vector<Bytes> m_columns;
    std::string m_texts;
    std::vector<Place> m_places; // of each record, of each column
    int m_first = 0, m_last = 0; // positions that have been read; one beyond
};

} // namespace records
