// Records as layouts show them.
#include "runtime/layouts/layouts.h"

#include "runtime/records/showing.h"

#include <set>

namespace layouts {
namespace {

// Definitions of fields as a file's layouts name them, looked up once.
class KnownFields : public Observer {
public:
    explicit KnownFields(Document &document) : m_document(document) {}

    Answer<FieldDefinition> find(const CatalogKey &field, bool open) {
        const std::pair name(field.relationship, field.field);
        const auto known = m_known.find(name);
        if (known != m_known.end() && (known->second || !open)) return known->second;
        // A file that opens for it empties this memory.
        const Answer<FieldRef> found = resolveField(m_document, {field.relationship, field.field, 1}, open);
        return m_known[name] = found ? Answer(found->definition) : Answer<FieldDefinition>();
    }

    // Related files count too.
    void opened(Document &) override { m_known.clear(); }
    void closing(Document &) override { m_known.clear(); }
    void changed(const std::vector<Change> &changes) override {
        for (const Change &change : changes) {
            if (change.kind == Change::Items || change.kind == Change::TakenBack) return m_known.clear();
        }
    }

private:
    Document &m_document;
    std::map<std::pair<Bytes, Bytes>, Answer<FieldDefinition>> m_known;
};

// The same for value lists: those of fields read many records.
class KnownChoices : public Observer {
public:
    explicit KnownChoices(Document &document) : m_document(document) {}

    // What painting cannot have yet is asked for again.
    Answer<std::vector<Choice>> find(const Bytes &list, int options, DataType type) {
        const Name name(list, options, type, &m_document.formatsInUse());
        if (const auto known = m_known.find(name); known != m_known.end()) return known->second;
        Answer<std::vector<Choice>> choices =
            choicesOf(m_document, list, uint16_t(options), MostListed, type);
        if (choices) m_known[name] = choices;
        return choices;
    }
    void opened(Document &) override { m_known.clear(); }
    void closing(Document &) override { m_known.clear(); }
    void changed(const std::vector<Change> &) override { m_known.clear(); }

private:
    using Name = std::tuple<Bytes, int, DataType, const IntlFormats *>; // people may choose other formats
    Document &m_document;
    std::map<Name, Answer<std::vector<Choice>>> m_known;
};

class Painting {
public:
    explicit Painting(bool quiet) {
        if (quiet) m_quiet.emplace();
    }

private:
    const ForShowing m_showing;
    std::optional<Quiet> m_quiet;
};

class RecordSource : public Source {
public:
    RecordSource(const RecordCursor &cursor, bool quiet)
        : m_cursor(cursor), m_document(cursor.document()), m_quiet(quiet) {}

    Document *document() override { return m_document; }
    Answer<FieldDefinition> definition(const CatalogKey &field) override {
        if (!m_document) return {};
        const Answer<FieldDefinition> known = m_document->state<KnownFields>().find(field, !m_quiet);
        if (!known && m_quiet && !field.relationship.empty()) Quiet::miss(); // its file may only be closed
        return known;
    }
    Answer<FieldValue> value(const CatalogKey &field) override {
        const Painting painting(m_quiet);
        return getValue(m_cursor, field);
    }
    Answer<FieldValue> summary(const CatalogKey &field, const CatalogKey &breakField) override {
        const Painting painting(m_quiet);
        return getSummary(m_cursor, field, breakField);
    }
    Answer<std::vector<Choice>> choices(const Bytes &valueList, const LayoutObject &object) override {
        if (!m_document) return {};
        const Painting painting(m_quiet);
        const bool menu = object.displayStyle == PopupMenu;
        const Answer<FieldDefinition> field = definition({object.relationship, object.field});
        return m_document->state<KnownChoices>().find(
            valueList, object.fieldOptions & (menu ? OfferOther | OfferEdit : OfferOther),
            field ? DataType(field->dataType) : TextType);
    }
    int number() override { return m_cursor.number(); }
    int rows(const Bytes &relationship) override {
        const RecordCursor *first = related(relationship);
        return first ? first->count() : 0;
    }
    bool makesRows(const Bytes &key) override {
        related(key);
        const Painting painting(m_quiet);
        return m_document && !m_leftOut.contains(key) && takesNewRows(*m_document, key);
    }
    std::unique_ptr<Source> row(const Bytes &relationship, int row) override {
        const RecordCursor *first = related(relationship);
        if (!first) return nullptr;
        const Painting painting(m_quiet);
        RecordCursor cursor = *first;
        if (!cursor.goTo(row)) return nullptr;
        return std::make_unique<RecordSource>(cursor, m_quiet);
    }

private:
    const RecordCursor *related(const Bytes &relationship) {
        const auto [known, isNew] = m_related.try_emplace(relationship);
        if (isNew) {
            const Painting painting(m_quiet);
            const int misses = Quiet::misses();
            known->second = RecordCursor::inPortal(m_cursor, relationship);
            if (misses != Quiet::misses()) m_leftOut.insert(relationship);
        }
        return known->second ? &*known->second : nullptr;
    }

    RecordCursor m_cursor;
    Document *m_document;
    bool m_quiet;
    std::map<Bytes, Answer<RecordCursor>> m_related;
    std::set<Bytes>
        m_leftOut; // relationships whose rows are not known yet: an empty one would look like the only one
};

} // namespace

std::unique_ptr<Source> recordSource(const RecordCursor &cursor, bool quiet) {
    return std::make_unique<RecordSource>(cursor, quiet);
}

} // namespace layouts
