// Defining how records of other files belong to those of this one.
#include "runtime/commands/fieldrows.h"
#include "runtime/design/design.h"
#include "runtime/design/layoutmode.h"
#include "runtime/design/nameddialog.h"
#include "runtime/dialogs/names.h"
#include "runtime/upkeep/leading.h"
#include "runtime/upkeep/needs.h"

namespace design {
namespace {

enum Item {
    Ok = 1,
    Cancel = 2,
    Name = 4,
    Files = 5,
    Own = 6,
    Related = 7,
    Order = 8,
    DeletesBox = 13,
    CreatesBox = 15,
    SortsBox = 17
};
constexpr int Template = 8009, Texts = 8005;
constexpr size_t LongestName = 60;
constexpr int16_t WrongName = 3150, NameInUse = 3156, TypesDiffer = 3207, AlreadyThere = 3210;

class RelationshipDialog {
public:
    RelationshipDialog(Document &document, const Relationship &through)
        : m_document(document), m_through(through), m_files(document, through.file),
          m_order(relatedOrder(through.sort)), m_dialog(Template, {document.title()}) {
        m_dialog.setMaxLength(Name, LongestName);
        m_dialog.setText(Name, through.name);
        m_dialog.setChoices(Files, m_files.names(), m_files.choice());
        m_dialog.setChecked(DeletesBox, through.options & Relationship::DeletesRelated);
        m_dialog.setChecked(CreatesBox, through.options & Relationship::CreatesRelated);
        m_dialog.setChecked(SortsBox, through.options & Relationship::Sorted);
        own().setRows(fieldRows(document, upkeep::canMatch));
        own().select(own().find(through.masterField));
        showRelated();
    }

    bool run() {
        for (;;) {
            m_dialog.enable(Ok, own().selected() >= 0 && related().selected() >= 0);
            m_dialog.enable(Order, m_dialog.checked(SortsBox));
            switch (m_dialog.next()) {
            case Ok:
                if (isGood() && store()) return true;
                break;
            case Cancel:
                return false;
            case Files:
                if (m_files.choose(m_dialog.choice(Files))) showRelated();
                m_dialog.setChoices(Files, m_files.names(), m_files.choice());
                break;
            case SortsBox:
                if (m_dialog.checked(SortsBox) && m_order.empty()) askOrder();
                break;
            case Order:
                askOrder();
                break;
            }
        }
    }

private:
    List &own() { return *m_dialog.list(Own); }
    List &related() { return *m_dialog.list(Related); }

    void showRelated() {
        Document *file = m_files.document();
        related().setRows(file ? fieldRows(*file, upkeep::canBeMatched) : std::vector<Row>());
        related().select(file == m_files.first() ? related().find(m_through.relatedField) : -1);
        // A new one is named after it, until the person says otherwise.
        if (!file || !m_through.key.empty() ||
            (!m_dialog.text(Name).empty() && m_dialog.text(Name) != m_proposed))
            return;
        m_proposed = file->title();
        for (int number = 2; !itemByName(m_document, ItemStore::Relationships, m_proposed).empty(); ++number)
            m_proposed = file->title() + ' ' + std::to_string(number);
        m_dialog.setText(Name, m_proposed);
    }

    void askOrder() {
        Document *file = m_files.document();
        SortOrder order = m_order;
        if (file) followOrder(order, *file);
        if (file && askSortOrder(*file, order)) {
            m_order = std::move(order);
            m_orderOf = file->id();
        }
        m_dialog.setChecked(SortsBox, !m_order.empty());
    }

    // It was chosen among the fields of another file, perhaps.
    Failure followOrder(SortOrder &order, Document &file) {
        Document *former = m_orderOf ? documentById(m_orderOf) : m_files.first();
        return former && former != &file ? upkeep::followNames(order, m_dialog.text(Name), *former, file)
                                         : Failure();
    }

    bool isGood() {
        const Text name = m_dialog.text(Name);
        const Bytes named = itemByName(m_document, ItemStore::Relationships, name);
        const int16_t wrong = name.empty() || name.size() > LongestName || name.find(':') != Text::npos
                                  ? WrongName
                              : !named.empty() && named != m_through.key ? NameInUse
                                                                         : int16_t(Fail::None);
        if (wrong) {
            questions().report({wrong, {}, name});
            m_dialog.selectText(Name);
            return false;
        }
        Document *file = m_files.document();
        if (!file) return false;
        FieldDefinition master, other;
        GetFieldDefinition(m_document, own().selectedKey(), master);
        GetFieldDefinition(*file, related().selectedKey(), other);
        if (master.dataType != other.dataType && !questions().confirm(TypesDiffer)) return false;
        for (const Relationship &one : relationships(m_document)) {
            const bool same = one.key != m_through.key && one.masterField == own().selectedKey() &&
                              one.relatedField == related().selectedKey() &&
                              relatedDocument(m_document, one, false).valueOr(nullptr) == file;
            if (same) return questions().confirm(AlreadyThere, {{}, one.name});
        }
        return true;
    }

    bool store() {
        Relationship through = m_through;
        through.name = m_dialog.text(Name);
        through.masterField = own().selectedKey();
        through.relatedField = related().selectedKey();
        const bool sorts = m_dialog.checked(SortsBox) && !m_order.empty();
        through.options = uint16_t((m_dialog.checked(DeletesBox) ? Relationship::DeletesRelated : 0) |
                                   (m_dialog.checked(CreatesBox) ? Relationship::CreatesRelated : 0) |
                                   (sorts ? Relationship::Sorted : 0));
        SortOrder order = sorts ? m_order : SortOrder();
        Document *file = m_files.document();
        Failure failure = file ? followOrder(order, *file) : Failure(Fail::NoFile);
        through.sort = storedRelatedOrder(order);
        if (!failure) failure = write(through, *file);
        if (failure) questions().report(failure);
        return !failure;
    }

    // Or to the same records in another order: the first one counts.
    bool leadsElsewhere(const Relationship &through, const Document &next) {
        return !m_through.key.empty() &&
               (m_files.first() != &next || through.masterField != m_through.masterField ||
                through.relatedField != m_through.relatedField || through.sort != m_through.sort);
    }

    Failure write(Relationship &through, Document &next) {
        Action action;
        if (Document *former = m_files.first(); !through.key.empty() && former && former != &next)
            if (Failure failure = upkeep::leadElsewhere(m_document, through.key, *former, next))
                return failure;
        const Answer<Bytes> file = m_files.reference();
        if (file.failed()) return file.failure();
        if (!m_through.file.empty())
            if (Failure failure = releaseItem(m_document, ItemStore::FileReferences, m_through.file))
                return failure;
        through.file = *file;
        if (through.key.empty()) {
            const Answer<Bytes> key = addRelationship(m_document, through);
            if (!key) return key.failure();
        } else if (Failure failure = writeRelationship(m_document, through)) {
            return failure;
        }
        if (Failure failure = settle(m_document)) return failure;
        const std::vector<DependencyEntry> followers = dependencies(m_document, through.masterField);
        const auto isOther = [&](Document &file, const CatalogKey &field) {
            return &file == &m_document &&
                   (field.relationship == through.key ||
                    (field.relationship.empty() &&
                     std::ranges::count(followers, field.field, &DependencyEntry::dependent) > 0));
        };
        if (leadsElsewhere(through, next))
            if (Failure failure = noteOtherValues(isOther)) return failure;
        return action.commit();
    }

    Document &m_document;
    Relationship m_through;
    HomeFiles m_files;
    SortOrder m_order;
    int m_orderOf = 0; // the file whose fields it names; 0: where the relationship leads so far
    Text m_proposed;
    dialogs::Dialog m_dialog;
};

std::vector<Row> relationshipRows(Document &document) {
    std::vector<Row> rows;
    for (const Relationship &one : relationships(document)) {
        const Answer<Document *> file = relatedDocument(document, one);
        const Text other = relatedTitle(document, one.key) +
                           "::" + (file ? fieldName(**file, {{}, one.relatedField}) : Text("?"));
        rows.push_back({{one.name, fieldName(document, {{}, one.masterField}), other}, one.key});
    }
    return rows;
}

Failure duplicate(Document &document, const Bytes &key) {
    Answer<Relationship> copy = relationship(document, key);
    if (!copy) return copy.failure();
    copy->name = dialogs::uniqueName(copy->name, LongestName, [&](const Text &name) {
        return !itemByName(document, ItemStore::Relationships, name).empty();
    });
    copy->key.clear();
    const Answer<Bytes> file = sameFile(document, copy->file);
    if (!file) return file.failure();
    copy->file = *file;
    const Answer<Bytes> made = addRelationship(document, *copy);
    return made ? settle(document) : made.failure();
}

Failure define(CommandCall &call) {
    endTextEdit(*call.window); // its layout may have other objects afterwards
    Document &document = call.window->document();
    NamedThings things;
    things.dialog = 8005;
    things.store = ItemStore::Relationships;
    things.columns = {
        {GetIndString(Texts, 1), 22}, {GetIndString(Texts, 2), 24}, {GetIndString(Texts, 3), 0}};
    things.rows = [&] { return relationshipRows(document); };
    things.edit = [&](const Bytes &key) {
        const Answer<Relationship> old =
            key.empty() ? Answer<Relationship>(Relationship()) : relationship(document, key);
        return old && RelationshipDialog(document, *old).run();
    };
    things.duplicate = [&](const Bytes &key) { return duplicate(document, key); };
    defineNamed(document, things);
    call.window->refresh();
    return {};
}

bool mayDefine(const CommandCall &call) {
    return call.window->document().may(PrivilegeFullAccess);
}

} // namespace

std::vector<Relationship> relationshipsToOffer(Document &document) {
    constexpr int16_t NoneYet = 3157;
    std::vector<Relationship> all = relationships(document);
    if (all.empty()) questions().report(NoneYet);
    return all;
}

void addRelationshipCommands() {
    static const CommandRow rows[] = {{Do::DefineRelationships, Needs::Window | Needs::Writable,
                                       Leave::Record, mayDefine, define, nullptr}};
    addCommands(rows);
}

} // namespace design
