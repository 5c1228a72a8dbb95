// Defining the lists of values that fields offer.
#include "runtime/commands/fieldrows.h"
#include "runtime/design/design.h"
#include "runtime/design/layoutmode.h"
#include "runtime/design/nameddialog.h"
#include "runtime/dialogs/names.h"
#include "runtime/documents/references.h"

namespace design {
namespace {

enum Item {
    Ok = 1,
    Cancel = 2,
    Name = 4,
    SecondBox = 5,
    First = 6,
    Second = 7,
    OwnValues = 8,
    Values = 9,
    OfField = 10,
    Files = 11
};
constexpr int Template = 8210, Texts = 8200;
constexpr size_t LongestName = 60;

bool isOffered(const FieldDefinition &field) {
    return field.dataType != ContainerType && (field.storageKind == FieldDefinition::Data ||
                                               field.storageKind == FieldDefinition::StoredCalculation);
}

class ValueListDialog {
public:
    ValueListDialog(Document &document, const ValueList &list)
        : m_document(document), m_list(list), m_files(document, list.file), m_dialog(Template) {
        m_dialog.setMaxLength(Name, LongestName);
        m_dialog.setText(Name, list.name);
        m_dialog.setText(Values, list.values);
        m_dialog.setChecked(list.isFromField() ? OfField : OwnValues);
        m_dialog.setChoices(Files, m_files.names(), m_files.choice());
        m_dialog.setChecked(SecondBox, !list.second.field.empty());
        if (list.isFromField()) showFields();
        m_dialog.focus(Name);
    }

    bool run() {
        for (;;) {
            const bool fromField = m_dialog.checked(OfField), second = m_dialog.checked(SecondBox);
            m_dialog.enable(Values, !fromField);
            for (const int item : {int(Files), int(First), int(SecondBox)})
                m_dialog.enable(item, fromField);
            m_dialog.enable(Second, fromField && second);
            m_dialog.enable(Ok, !m_dialog.text(Name).empty() &&
                                    (!fromField || (chosen(First) && (!second || chosen(Second)))));
            switch (m_dialog.next()) {
            case Ok:
                if (store()) return true;
                break;
            case Cancel:
                return false;
            case OfField:
                if (m_dialog.list(First)->count() == 0) showFields();
                break;
            case Files:
                if (m_files.choose(m_dialog.choice(Files))) showFields();
                m_dialog.setChoices(Files, m_files.names(), m_files.choice());
                break;
            }
        }
    }

private:
    bool chosen(int list) const {
        return const_cast<dialogs::Dialog &>(m_dialog).list(list)->selected() >= 0;
    }

    // Another file's fields have keys of their own: what is chosen stays so by its name.
    void showFields() {
        Document *file = m_files.document();
        for (const auto &[item, field] :
             {std::pair<int, Bytes>{First, m_list.field.field}, {Second, m_list.second.field}}) {
            dialogs::List &list = *m_dialog.list(item);
            const bool isStored = list.count() == 0 && file == m_files.first();
            const Text former = list.selected() < 0 ? Text() : list.row(list.selected()).cells[0].text;
            list.setRows(file ? fieldRows(*file, isOffered) : std::vector<Row>());
            list.select(list.find(isStored || !file ? field : fieldKeyByName(*file, former)));
        }
    }

    bool store() {
        const Text name = m_dialog.text(Name);
        const Bytes named = itemByName(m_document, ItemStore::ValueLists, name);
        if (!named.empty() && named != m_list.key) {
            questions().report({Fail::ListNameInUse, {}, name});
            m_dialog.selectText(Name);
            return false;
        }
        ValueList list;
        list.key = m_list.key;
        list.name = name;
        const bool fromField = m_dialog.checked(OfField);
        if (fromField) {
            list.field = {{}, m_dialog.list(First)->selectedKey()};
            if (m_dialog.checked(SecondBox)) list.second = {{}, m_dialog.list(Second)->selectedKey()};
        } else {
            list.values = m_dialog.text(Values);
        }
        const Failure failure = write(list, fromField);
        if (failure) questions().report(failure);
        return !failure;
    }

    Failure write(ValueList &list, bool fromField) {
        Action action;
        if (fromField) {
            const Answer<Bytes> file = m_files.reference();
            if (file.failed()) return file.failure();
            list.file = *file;
        }
        if (!m_list.file.empty())
            if (Failure failure = releaseItem(m_document, ItemStore::FileReferences, m_list.file))
                return failure;
        if (list.key.empty()) {
            const Answer<Bytes> key = addValueList(m_document, list);
            if (!key) return key.failure();
        } else if (Failure failure = writeValueList(m_document, list)) {
            return failure;
        }
        return action.commit();
    }

    Document &m_document;
    ValueList m_list;
    HomeFiles m_files;
    dialogs::Dialog m_dialog;
};

std::vector<Row> listRows(Document &document) {
    std::vector<Row> rows;
    for (const ValueList &list : valueLists(document)) {
        Text values = list.values;
        std::ranges::replace(values, '\r', ' ');
        if (list.isFromField()) {
            const Answer<std::string> path = list.file.empty() ? Answer<std::string>(document.path())
                                                               : resolveFileReference(document, list.file);
            const Answer<Document *> file =
                path ? openDocument(*path, {.origin = &document}) : Answer<Document *>();
            values = GetIndString(Texts, 3) +
                     (file ? (*file)->title() + "::" + fieldName(**file, list.field) : Text("?"));
        }
        rows.push_back({{list.name, values}, list.key});
    }
    return rows;
}

Failure duplicate(Document &document, const Bytes &key) {
    Answer<ValueList> copy = valueList(document, key);
    if (!copy) return copy.failure();
    copy->name = dialogs::uniqueName(copy->name, LongestName, [&](const Text &name) {
        return !itemByName(document, ItemStore::ValueLists, name).empty();
    });
    copy->key.clear();
    const Answer<Bytes> file = sameFile(document, copy->file);
    if (!file) return file.failure();
    copy->file = *file;
    return addValueList(document, *copy).failure();
}

Failure define(CommandCall &call) {
    endTextEdit(*call.window); // its layout may have other objects afterwards
    Document &document = call.window->document();
    NamedThings things;
    things.dialog = 8200;
    things.columns = {{GetIndString(Texts, 1), 24}, {GetIndString(Texts, 2), 0}};
    things.rows = [&] { return listRows(document); };
    things.edit = [&](const Bytes &key) {
        const Answer<ValueList> old = key.empty() ? Answer<ValueList>(ValueList()) : valueList(document, key);
        return old && ValueListDialog(document, *old).run();
    };
    things.duplicate = [&](const Bytes &key) { return duplicate(document, key); };
    defineNamed(document, things);
    call.window->refresh();
    return {};
}

bool mayDefine(const CommandCall &call) {
    return call.window->document().may(PrivilegeDefineValueLists);
}

} // namespace

void addValueListCommands() {
    static const CommandRow rows[] = {
        {Do::DefineValueLists, Needs::Window | Needs::Writable, Leave::Record, mayDefine, define, nullptr}};
    addCommands(rows);
}

} // namespace design
