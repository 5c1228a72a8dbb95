// Defining the fields of a file. Every button changes the file at once: formulas need the keys of new fields.
#include "platform/profile/profile.h"
#include "runtime/commands/fieldrows.h"
#include "runtime/design/design.h"
#include "runtime/design/fieldoptions.h"
#include "runtime/design/layoutmode.h"
#include "runtime/dialogs/names.h"
#include "runtime/layouts/newfields.h"
#include "runtime/shell/preferences.h"
#include "runtime/upkeep/definitions.h"
#include "runtime/upkeep/needs.h"

namespace design {
namespace {

enum Item {
    Create = 1,
    Done = 2,
    Delete = 3,
    Options = 4,
    Save = 5,
    Duplicate = 6,
    Fields = 7,
    Name = 9,
    FirstType = 10,
    CalculationType = 15,
    SummaryType = 16,
    GlobalType = 17,
    OrderMenu = 29,
    JoinLayout = 30
};
constexpr int FieldTemplate = 6000, Texts = 8112;
constexpr int LongestName = 60, CustomOrder = 3, JoinSetting = 10008, ConfirmDelete = 3200,
              SaveChanges = 3501;

uint8_t resultType = NumberType; // of new calculations: the one that was chosen last

struct Type {
    uint8_t kind, dataType;
};
// What a radio button stands for; calculations and globals choose the type of their values among their
// options.
Type typeOf(int radio) {
    switch (radio) {
    case CalculationType:
        return {FieldDefinition::StoredCalculation, resultType};
    case SummaryType:
        return {FieldDefinition::Summary, NumberType};
    case GlobalType:
        return {FieldDefinition::Global, TextType};
    default:
        return {FieldDefinition::Data, uint8_t(radio - FirstType + TextType)};
    }
}
int radioOf(const FieldDefinition &definition) {
    if (definition.isCalculation()) return CalculationType;
    if (definition.storageKind == FieldDefinition::Summary) return SummaryType;
    if (definition.storageKind == FieldDefinition::Global) return GlobalType;
    return FirstType + definition.dataType - TextType;
}

class FieldDialog {
public:
    FieldDialog(Document &document, bool joins)
        : m_document(document), m_dialog(FieldTemplate), m_joined(joins) {
        std::vector<dialogs::Dialog::Choice> orders;
        for (int i = 1; i <= 4; ++i)
            orders.emplace_back(GetIndString(Texts, i));
        m_dialog.setChoices(OrderMenu, orders,
                            std::min<int>(windowState(document).fieldOrder, CustomOrder) + 1);
        list().setColumns(
            {{GetIndString(Texts, 5), 24}, {GetIndString(Texts, 6), 20}, {GetIndString(Texts, 7), 0}});
        list().setDoubleClickItem(Options);
        list().setDeleteItem(Delete);
        m_dialog.setMaxLength(Name, LongestName);
        m_dialog.setChecked(FirstType);
        m_dialog.setChecked(JoinLayout, joins);
        m_dialog.setCancelItem(Done);
        showFields({});
        m_dialog.focus(Name);
    }

    // The fields that were made, if they are to join the layout.
    std::vector<Bytes> run() {
        for (;;) {
            update();
            const int item = m_dialog.next();
            if (item == Done) {
                if (!leaveField() && !dialogs::nobodyThere) continue;
                const bool joins = m_dialog.checked(JoinLayout);
                if (joins != m_joined) // so it stays for the next time
                    Profile::varelo().write(shell::settingsSection(), toQString(GetString(JoinSetting)),
                                            QString::number(joins));
                return joins ? m_made : std::vector<Bytes>();
            }
            handle(item);
        }
    }

private:
    List &list() { return *m_dialog.list(Fields); }
    Text typedName() const { return m_dialog.text(Name); }
    int typedRadio() const { return m_dialog.radio(FirstType, GlobalType); }
    bool isChanged() const {
        return !m_field.empty() &&
               (typedName() != m_entry.name || typedRadio() != radioOf(m_entry.definition));
    }

    void update() {
        const bool chosen = !m_field.empty(), named = !typedName().empty(), changed = isChanged();
        const bool isNew = named && (!chosen || typedName() != m_entry.name);
        m_dialog.enable(Create, isNew);
        m_dialog.enable(Save, changed && named);
        for (const Item item : {Options, Duplicate, Delete})
            m_dialog.enable(item, chosen);
        m_dialog.setDefault(isNew && !chosen ? Create : changed && named ? Save : chosen ? Options : Done);
        list().setReorder(m_dialog.choice(OrderMenu) == CustomOrder + 1);
    }

    void handle(int item) {
        switch (item) {
        case Create:
            return create(typedName());
        case Duplicate:
            return duplicate();
        case Delete:
            return remove();
        case Options:
            return askOptions();
        case Save:
            if (save()) showField({}); // a name that is typed next is another field's
            return;
        case OrderMenu:
            return setOrder();
        case Fields:
            if (list().lastAction() == List::Moved) storeOrder();
            if (list().selectedKey() == m_field) return;
            const bool byKeys = list().lastAction() == List::None;
            const Bytes next = list().selectedKey();
            const bool left = leaveField();
            if (left) showField(next);
            list().select(list().find(m_field));
            if (left && byKeys) m_dialog.focus(Fields); // they go on there
            return;
        }
    }

    // Another field, or none: what was typed for this one is saved, given up, or goes on. False: it goes on.
    bool leaveField() {
        if (!isChanged()) return true;
        const int choice =
            currentModifiers() & ShiftKey ? 1 : questions().choose(SaveChanges, {{}, m_entry.name});
        return choice == 2 || (choice == 1 && save());
    }

    void showRows() {
        std::vector<Row> rows = fieldRows(m_document, [](const FieldDefinition &) { return true; });
        for (Row &row : rows) {
            FieldDefinition definition;
            GetFieldDefinition(m_document, row.key, definition);
            row.cells.push_back({fieldTypeText(definition)});
            row.cells.push_back({fieldOptionText(m_document, row.key, definition)});
        }
        list().setRows(std::move(rows));
    }

    void showFields(const Bytes &chosen) {
        showRows();
        showField(chosen);
    }

    void showField(const Bytes &field) {
        const Answer<FieldEntry> entry = field.empty() ? Answer<FieldEntry>() : readField(m_document, field);
        m_field = entry ? field : Bytes();
        m_entry = entry.valueOr({});
        list().select(list().find(m_field));
        m_dialog.setText(Name, m_entry.name);
        if (entry) m_dialog.setChecked(radioOf(m_entry.definition));
        m_dialog.selectText(Name);
    }

    // Another type may be of no use to others, or cost values that are there.
    bool isAgreed(const upkeep::DefinitionChange &change) {
        if (change.field.empty() || !change.entry) return true;
        if (const Failure failure = upkeep::mayChange(m_document, change)) {
            questions().report(failure);
            return false;
        }
        const int16_t question = m_document.recordCount() > 0
                                     ? upkeep::questionFor(m_entry.definition, change.entry->definition)
                                     : int16_t(0);
        return question == 0 || questions().confirm(question, {m_entry.name});
    }

    // All of a change, or nothing. The layouts follow. What the list shows is on the disk.
    bool change(const upkeep::DefinitionChange &change) {
        if (!isAgreed(change)) return false;
        const Answer<std::vector<Bytes>> done = upkeep::changeFields(m_document, {change});
        if (!done) {
            if (done.failure().code != Fail::Stopped) questions().report(done.failure());
            return false;
        }
        DBFlushBuffers();
        showFields(change.entry ? done->front() : Bytes());
        return true;
    }

    bool isGoodName(const Text &name, const Bytes &own) {
        const bool isKept = !own.empty() && name == m_entry.name;
        int16_t code = isKept ? int16_t(0) : upkeep::checkNewName(m_document, name, own);
        if (code == Fail::NameMisread && questions().confirm(Fail::NameMisread))
            code = 0;
        else if (code && code != Fail::NameMisread)
            questions().report({code, {}, name});
        if (code) m_dialog.selectText(Name);
        return !code;
    }

    void create(const Text &name) {
        if (!isGoodName(name, {})) return;
        const Type type = typeOf(typedRadio());
        FieldEntry entry;
        entry.name = name;
        entry.definition.storageKind = type.kind;
        entry.definition.dataType = type.dataType;
        entry.definition.indexLanguage = m_document.formats().language;
        // A calculation or summary is nothing without what it works out.
        if (type.kind == FieldDefinition::Data ? !change({{}, entry}) : !askAndChange({}, entry)) return;
        m_made.push_back(fieldKeyByName(m_document, name));
        showField({}); // ready for the next one
        list().select(list().count() - 1);
        list().select(-1);
    }

    bool save() {
        if (!isGoodName(typedName(), m_field)) return false;
        FieldEntry entry = m_entry;
        entry.name = typedName();
        const Type type = typeOf(typedRadio());
        if (typedRadio() != radioOf(m_entry.definition)) {
            const bool calculates = type.kind == FieldDefinition::StoredCalculation;
            entry.definition.storageKind = type.kind;
            // Its values go on to be found and grouped as they were, until the options say otherwise.
            if (!calculates && type.kind != FieldDefinition::Global)
                entry.definition.dataType = type.dataType;
            if (calculates || type.kind == FieldDefinition::Summary) return askAndChange(m_field, entry);
        }
        return change({m_field, entry});
    }

    // What is refused is asked again, with what was typed.
    bool askAndChange(const Bytes &field, FieldEntry entry) {
        const uint8_t proposed = entry.definition.dataType;
        do
            if (!askFieldOptions(m_document, field, entry)) return false;
        while (!change({field, entry}));
        const uint8_t chosen = entry.definition.dataType;
        if (entry.definition.isCalculation() && chosen != proposed) resultType = chosen;
        return true;
    }

    void askOptions() {
        const uint8_t kind = m_entry.definition.storageKind;
        if (!leaveField()) return;
        // One that has just become a calculation or a summary was asked for them already.
        const FieldDefinition &now = m_entry.definition;
        const bool asked =
            now.storageKind != kind && (now.isCalculation() || now.storageKind == FieldDefinition::Summary);
        if (!asked) askAndChange(m_field, m_entry);
        showField({});
    }

    void duplicate() {
        if (!leaveField()) return;
        FieldEntry entry = m_entry;
        entry.name = dialogs::uniqueName(
            entry.name, LongestName, [&](const Text &name) { return checkFieldName(m_document, name) != 0; });
        if (change({{}, entry, m_field})) m_made.push_back(m_field);
    }

    void remove() {
        if (m_field.empty()) return;
        const int row = list().selected();
        const bool byKey = m_dialog.focused() == Fields && list().lastAction() == List::Deleted;
        m_dialog.focus(Fields); // who answers No and hits Enter twice would delete it after all
        if (const Failure failure = upkeep::mayChange(m_document, {m_field, {}}))
            return questions().report(failure);
        if (!questions().confirm(ConfirmDelete, {m_entry.name})) return;
        if (!change({m_field, {}}) || !byKey || list().count() == 0) return; // a new name can be typed
        showField(list().row(std::min(row, list().count() - 1)).key);
        m_dialog.focus(Fields);
    }

    void setOrder() {
        WindowStateRecord state = windowState(m_document);
        state.fieldOrder = uint8_t(m_dialog.choice(OrderMenu) - 1);
        if (const Failure failure = keepWindowState(m_document, state)) questions().report(failure);
        showRows(); // name and type stay as they are typed
        list().select(list().find(m_field));
        m_dialog.selectText(Name);
    }

    void storeOrder() { // as its author has moved the rows
        std::vector<Bytes> fields;
        for (const Row &row : list().rows())
            fields.push_back(row.key);
        Action action;
        Failure failure = arrangeFields(m_document, fields);
        if (!failure) failure = action.commit();
        if (failure) return questions().report(failure);
        DBFlushBuffers();
    }

    Document &m_document;
    dialogs::Dialog m_dialog;
    const bool m_joined; // at first: what is made then joins the layout
    Bytes m_field;       // the one that name and type belong to; empty: a new one
    FieldEntry m_entry;
    std::vector<Bytes> m_made;
};

Failure defineFields(CommandCall &call) {
    endTextEdit(*call.window); // its layout may have other objects afterwards
    Document &document = call.window->document();
    // What is added to a label would stand on the next one.
    const bool joins = !hasLabels(call.window->layout()) && shell::isOn(Profile::varelo(), JoinSetting, true);
    std::vector<Bytes> made = FieldDialog(document, joins).run();
    std::erase_if(made, [&](const Bytes &field) {
        FieldDefinition definition;
        return !GetFieldDefinition(document, field, definition);
    });
    call.window->refresh();
    const Bytes shown = call.window->layout().key;
    if (made.empty()) return {};
    // A file without a layout of its own shows all its fields anyway.
    Answer<Layout> layout = shown.empty() ? Answer<Layout>(defaultLayout(document, document.title(), true))
                                          : loadLayout(document, shown);
    if (!layout) return layout.failure();
    if (Failure failure = mayDesign(document, *layout)) return failure;
    if (!shown.empty()) appendFields(document, *layout, made);
    Action action;
    if (Failure failure = saveLayout(document, *layout)) return failure;
    if (Failure failure = action.commit()) return failure;
    call.window->goToLayout(Bytes(layout->key));
    return {};
}

bool mayDefine(const CommandCall &call) {
    return call.window->document().may(PrivilegeFullAccess);
}

} // namespace

void addFieldCommands() {
    static const CommandRow rows[] = {
        {Do::DefineFields, Needs::Window | Needs::Writable, Leave::Record, mayDefine, defineFields, nullptr},
    };
    addCommands(rows);
}

} // namespace design
