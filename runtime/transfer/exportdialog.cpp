#include "runtime/transfer/exporting.h"

#include "runtime/commands/fieldrows.h"
#include "runtime/exchange/filetypes.h"
#include "runtime/records/sorting.h"
#include "runtime/transfer/transfer.h"

#include <algorithm>

namespace transfer {
using exchange::ExportField;
using exchange::ExportPlan;
using exchange::ExportSettings;

namespace {

enum Item {
    ExportButton = 1,
    CancelButton = 2,
    StoredRadio = 3,
    FormattedRadio = 4,
    FieldList = 5,
    OrderList = 6,
    MoveButton = 7,
    GroupsButton = 8,
    FileMenu = 9,
    MoveAllButton = 10,
    ClearButton = 12,
    CharacterMenu = 13,
    CharacterLabel = 14,
    GroupNames = 15
};
constexpr int OrderTemplate = 5040, GroupsTemplate = 5043, DialogTexts = 600, CharacterSets = 44;
constexpr int GroupsGone = 3352;

bool isSummary(Document &document, const ExportField &entry) {
    FieldDefinition field;
    return entry.field.relationship.empty() && GetFieldDefinition(document, entry.field.field, field) &&
           field.storageKind == FieldDefinition::Summary;
}

std::vector<CatalogKey> sortedBy(Document &document) {
    std::vector<CatalogKey> fields;
    if (sortState(document) != SortState::Unsorted)
        for (const SortField &sorted : sortOrder(document))
            if (!sorted.isSummary) fields.push_back(sorted.field);
    return fields;
}

// Summaries come once for each of the groups, below their own row.
void followGroups(Document &document, ExportPlan &plan) {
    std::vector<CatalogKey> grouped;
    std::erase_if(plan.fields, [&](const ExportField &entry) {
        if (entry.groupBy.field.empty()) return false;
        const bool gone = std::ranges::count(plan.groupsBy, entry.groupBy) == 0;
        if (!gone) grouped.push_back(entry.field);
        return gone;
    });
    std::vector<ExportField> fields;
    for (const ExportField &entry : plan.fields) {
        fields.push_back(entry);
        const bool own = entry.groupBy.field.empty() && isSummary(document, entry);
        if (!own || std::ranges::count(grouped, entry.field) > 0) continue;
        for (const CatalogKey &group : plan.groupsBy)
            fields.push_back({entry.field, group});
    }
    plan.fields = std::move(fields);
}

void askGroups(Document &document, ExportPlan &plan) {
    enum { OK = 1, Cancel = 2, Fields = 3 };
    const std::vector<CatalogKey> sorted = sortedBy(document);
    dialogs::Dialog dialog(GroupsTemplate);
    std::vector<Row> rows;
    for (const CatalogKey &field : sorted) {
        Row row{{fieldName(document, field)}};
        row.mark = std::ranges::count(plan.groupsBy, field) > 0;
        rows.push_back(std::move(row));
    }
    if (sorted.empty()) {
        Row row{{GetIndString(DialogTexts, 14)}};
        row.disabled = true;
        rows.push_back(std::move(row));
    } else {
        dialog.list(Fields)->setColumns({{}});
        dialog.list(Fields)->setCheckMarks();
    }
    dialog.list(Fields)->setRows(std::move(rows));
    if (!sorted.empty()) dialog.list(Fields)->select(0); // for the space bar
    dialog.focus(Fields);
    for (int hit = 0; hit != OK;)
        if ((hit = dialog.next()) == Cancel) return;
    plan.groupsBy.clear();
    for (size_t i = 0; i < sorted.size(); ++i)
        if (dialog.list(Fields)->row(int(i)).mark) plan.groupsBy.push_back(sorted[i]);
    followGroups(document, plan);
}

class OrderDialog {
public:
    OrderDialog(Document &document, ExportPlan &plan, ExportSettings &settings)
        : m_document(document), m_plan(plan), m_settings(settings), m_files(document) {
        for (const ExportField &entry : plan.fields)
            resolveField(document, entry.field); // its file opens, so that it has a name
        if (const exchange::FileType *type = exchange::fileType(settings.type)) m_type = *type;
        m_dialog.setCancelItem(CancelButton);
        m_dialog.setChoices(FileMenu, m_files.names());
        std::vector<dialogs::Dialog::Choice> sets;
        for (int i = 1; i <= CountIndStrings(CharacterSets); ++i)
            sets.emplace_back(GetIndString(CharacterSets, i));
        m_dialog.setChoices(CharacterMenu, sets, settings.characterSet + 1);
        for (const int item : {CharacterMenu, CharacterLabel})
            m_dialog.enable(item, m_type.asksCharacters);
        m_dialog.setChecked(settings.formatted && m_type.asksFormats ? FormattedRadio : StoredRadio);
        m_dialog.enable(FormattedRadio, m_type.asksFormats);
        order().setReorder(true);
        order().setDeleteItem(MoveButton);
        for (List *list : {&fields(), &order()})
            list->setDoubleClickItem(MoveButton);
        showFields();
        showOrder(-1);
        m_dialog.focus(FieldList);
    }

    bool run() {
        for (;;) {
            update();
            const int item = m_dialog.next();
            if (item == CancelButton) return false;
            if (item == ExportButton && m_plan.fields.empty())
                questions().report(Fail::NothingToExport);
            else if (item == ExportButton)
                break;
            else
                handle(item);
        }
        m_settings.formatted = m_dialog.checked(FormattedRadio);
        m_settings.characterSet = exchange::CharacterSet(m_dialog.choice(CharacterMenu) - 1);
        return true;
    }

private:
    List &fields() { return *m_dialog.list(FieldList); }
    List &order() { return *m_dialog.list(OrderList); }

    void handle(int item) {
        switch (item) {
        case FieldList:
            if (fields().selected() >= 0) order().select(-1);
            break;
        case OrderList:
            if (order().lastAction() == List::Moved) followRows();
            if (order().selected() >= 0) fields().select(-1);
            break;
        case MoveButton:
            order().selected() >= 0 ? remove() : add(fields().selectedKey());
            break;
        case MoveAllButton:
            for (const Row &row : fields().rows())
                if (!row.disabled) add(row.key);
            fields().select(-1);
            break;
        case ClearButton:
            m_plan.fields.clear();
            showOrder(-1);
            break;
        case GroupsButton:
            askGroups(m_document, m_plan);
            showOrder(-1);
            break;
        case FileMenu:
            showFields();
            break;
        }
    }

    void add(const Bytes &field) {
        const ExportField entry{{m_files.relationship(m_dialog.choice(FileMenu)), field}};
        if (field.empty() || std::ranges::count(m_plan.fields, entry) > 0) return;
        ExportPlan added{{entry}, m_plan.groupsBy};
        followGroups(m_document, added);
        for (const ExportField &one : added.fields)
            if (std::ranges::count(m_plan.fields, one) == 0) m_plan.fields.push_back(one);
        showOrder(-1);
    }

    void remove() {
        const int row = order().selected();
        m_plan.fields.erase(m_plan.fields.begin() + row);
        showOrder(std::min(row, int(m_plan.fields.size()) - 1));
    }

    // The user has moved a row: its key is where it stood before.
    void followRows() {
        std::vector<ExportField> moved;
        for (const Row &row : order().rows())
            moved.push_back(m_plan.fields[std::stoul(row.key)]);
        m_plan.fields = std::move(moved);
        showOrder(order().selected());
    }

    void showFields() {
        Document *home = m_files.document(m_dialog.choice(FileMenu));
        const bool contents = m_settings.type == exchange::SolutionType;
        const auto isOffered = [&](const FieldDefinition &field) {
            return contents || field.dataType != ContainerType;
        };
        fields().setRows(home ? fieldRows(*home, isOffered) : std::vector<Row>());
    }

    void showOrder(int selected) {
        std::vector<Row> rows;
        for (const ExportField &entry : m_plan.fields) {
            Text name = fieldName(m_document, entry.field);
            if (!entry.groupBy.field.empty())
                name = "   " + name + GetIndString(DialogTexts, 15) + fieldName(m_document, entry.groupBy);
            rows.push_back({{name}, std::to_string(rows.size())});
        }
        order().setRows(std::move(rows));
        if (selected >= 0) order().select(selected);
        if (m_plan.fields.empty()) m_dialog.focus(FieldList); // and no button that is still there
        Text groups = GetIndString(DialogTexts, 16);
        if (!m_plan.groupsBy.empty())
            groups = GetIndString(DialogTexts, 17) + fieldName(m_document, m_plan.groupsBy[0]);
        m_dialog.setText(GroupNames, groups + (m_plan.groupsBy.size() > 1 ? "..." : ""));
    }

    void update() {
        const bool chosen = order().selected() >= 0;
        m_dialog.setText(MoveButton, GetIndString(DialogTexts, chosen ? 32 : 33));
        m_dialog.enable(MoveButton, chosen || fields().selected() >= 0);
        m_dialog.enable(MoveAllButton, fields().count() > 0);
        m_dialog.enable(ClearButton, !m_plan.fields.empty());
        m_dialog.enable(GroupsButton, !m_plan.fields.empty());
    }

    Document &m_document;
    ExportPlan &m_plan;
    ExportSettings &m_settings;
    exchange::FileType m_type; // an unknown one asks for all
    FileChoices m_files;
    dialogs::Dialog m_dialog{OrderTemplate};
};

// What definitions, rights and the file's type leave of a stored order.
void dropWhatIsGone(Document &document, ExportPlan &plan, bool contents) {
    std::erase_if(plan.fields, [&](const ExportField &entry) {
        const Answer<FieldRef> field = resolveField(document, entry.field);
        if (!field || field->definition.state == NoAccess) return true;
        if (field->definition.dataType == ContainerType && !contents) return true;
        return !entry.groupBy.field.empty() &&
               (!isSummary(document, entry) || std::ranges::count(plan.groupsBy, entry.groupBy) == 0);
    });
}

// Groups follow the order of the records: false when the user wants to sort them first.
bool checkGroups(Document &document, ExportPlan &plan) {
    int level = 0;
    for (const CatalogKey &field : plan.groupsBy) {
        const int next = exchange::groupLevel(document, field);
        if (next > level) {
            level = next;
            continue;
        }
        if (!questions().confirm(GroupsGone)) return false;
        plan.groupsBy.clear();
        break;
    }
    return true;
}

} // namespace

bool askExportOrder(Document &document, ExportPlan &plan, ExportSettings &settings) {
    ExportPlan wanted = plan;
    if (!checkGroups(document, wanted)) return false;
    dropWhatIsGone(document, wanted, settings.type == exchange::SolutionType);
    if (!OrderDialog(document, wanted, settings).run()) return false;
    plan = std::move(wanted);
    return true;
}

} // namespace transfer
