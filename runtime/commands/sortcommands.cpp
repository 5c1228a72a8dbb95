// Sorting the records of a window, and the dialog that asks how.
#include "runtime/commands/commands.h"
#include "runtime/commands/fieldrows.h"
#include "runtime/documents/scripts.h"
#include "runtime/records/sorting.h"

#include <algorithm>

namespace commands {
namespace {

// Its items, by their numbers in the template.
enum Item {
    SortButton = 1,
    CloseButton = 2,
    MoveButton = 3,
    UnsortButton = 4,
    ClearButton = 5,
    FieldList = 6,
    OrderList = 7,
    UpRadio = 8,
    ListRadio = 10,
    FileMenu = 11,
    SummaryBox = 14,
    ValueListMenu = 15
};
constexpr int SortTemplate = 5022, ButtonTexts = 12, FirstOrderPicture = 560;

class SortDialog {
public:
    enum Use { SortsNow, SetsOrder }; // for later: then an empty order is one too
    SortDialog(Document &document, SortOrder &order, Use use = SortsNow)
        : m_document(document), m_order(order), m_setsOrder(use == SetsOrder), m_files(document),
          m_lists(valueLists(document)) {
        for (const SortField &field : order)
            resolveField(document, field.field); // its file opens, so that it has a name
        if (m_setsOrder) {
            m_dialog.setText(SortButton, GetIndString(ButtonTexts, 5));
            m_dialog.setText(CloseButton, GetIndString(ButtonTexts, 6));
            m_dialog.setVisible(UnsortButton, false);
            m_dialog.setVisible(SummaryBox, false);
        }
        m_dialog.setCancelItem(CloseButton);
        m_dialog.setChoices(FileMenu, m_files.names());
        std::vector<dialogs::Dialog::Choice> lists;
        for (const ValueList &list : m_lists)
            lists.emplace_back(list.name);
        m_dialog.setChoices(ValueListMenu, lists);
        m_dialog.setChecked(UpRadio);
        m_dialog.setChecked(SummaryBox, std::ranges::count(m_order, true, &SortField::isSummary) > 0);
        orders().setColumns({{{}, 0}, {{}, 3}});
        orders().setReorder(true);
        orders().setDeleteItem(MoveButton);
        for (List *list : {&fields(), &orders()})
            list->setDoubleClickItem(MoveButton);
        showFields();
        showOrder(-1);
        m_dialog.focus(FieldList);
    }

    int run() { // SortButton, UnsortButton or CloseButton
        for (;;) {
            update();
            const int item = m_dialog.next();
            if (item == CloseButton || item == UnsortButton) return item;
            if (item == SortButton) {
                const Failure failure = checkSortOrder(m_document, m_order);
                if (!failure) return item;
                questions().report(failure);
            }
            handle(item);
        }
    }

private:
    List &fields() { return *m_dialog.list(FieldList); }
    List &orders() { return *m_dialog.list(OrderList); }
    SortField *chosen() {
        const int row = orders().selected();
        return row < 0 ? nullptr : &m_order[size_t(row)];
    }

    void handle(int item) {
        switch (item) {
        case MoveButton:
            chosen() ? remove() : add();
            fields().select(-1);
            m_dialog.focus(OrderList);
            break;
        case ClearButton:
            m_order.clear();
            showOrder(-1);
            m_dialog.focus(FieldList);
            break;
        case FieldList:
            if (fields().selected() >= 0) orders().select(-1);
            break;
        case OrderList:
            if (orders().lastAction() == List::Moved) followRows();
            if (orders().selected() >= 0) fields().select(-1);
            showEntry();
            break;
        case FileMenu:
            showFields();
            break;
        case SummaryBox:
            if (!m_dialog.checked(SummaryBox))
                std::erase_if(m_order, [](const SortField &field) { return field.isSummary; });
            showFields();
            showOrder(-1);
            break;
        case UpRadio:
        case UpRadio + 1:
        case ListRadio:
        case ValueListMenu:
            if (SortField *entry = chosen()) {
                setDirection(*entry);
                showOrder(orders().selected());
            }
            break;
        }
    }

    void setDirection(SortField &entry) {
        const int place = m_dialog.radio(UpRadio, ListRadio) - UpRadio;
        entry.order = SortField::Order(1 << std::max(0, place));
        const int list = m_dialog.choice(ValueListMenu);
        if (entry.order == SortField::ByList && (list < 1 || entry.isSummary)) entry.order = SortField::Up;
        entry.valueList = entry.order == SortField::ByList ? m_lists[size_t(list - 1)].key : Bytes();
    }

    void add() {
        const Bytes field = fields().selectedKey();
        if (field.empty()) return;
        SortField entry;
        entry.field = {m_files.relationship(m_dialog.choice(FileMenu)), field};
        const Failure failure = checkSortField(m_document, m_order, entry.field);
        if (failure) {
            questions().report(failure);
            return;
        }
        const Answer<FieldRef> known = resolveField(m_document, entry.field);
        entry.isSummary = known && known->definition.storageKind == FieldDefinition::Summary;
        setDirection(entry);
        // Summaries stand behind the fields that they follow.
        const auto behind =
            entry.isSummary ? m_order.end() : std::ranges::find(m_order, true, &SortField::isSummary);
        m_order.insert(behind, entry);
        showOrder(-1);
    }

    void remove() {
        const int row = orders().selected();
        m_order.erase(m_order.begin() + row);
        showOrder(std::min(row, int(m_order.size()) - 1));
    }

    // The user has moved a row.
    void followRows() {
        SortOrder moved;
        for (const Row &row : orders().rows())
            for (const SortField &field : m_order)
                if (MakeCatalogKey(field.field) == row.key) moved.push_back(field);
        m_order = std::move(moved);
    }

    void showFields() {
        Document *home = m_files.document(m_dialog.choice(FileMenu));
        const bool summaries = m_dialog.checked(SummaryBox);
        fields().setRows(home ? fieldRows(*home,
                                          [&](const FieldDefinition &field) {
                                              if (field.storageKind == FieldDefinition::Summary)
                                                  return summaries;
                                              return field.dataType != ContainerType &&
                                                     field.storageKind != FieldDefinition::Global;
                                          })
                              : std::vector<Row>());
    }

    void showOrder(int selected) {
        std::vector<Row> rows;
        for (const SortField &field : m_order) {
            const int picture = field.order == SortField::Up ? 0 : field.order == SortField::Down ? 1 : 2;
            Row row{{fieldName(m_document, field.field), GetPicture(FirstOrderPicture + picture, 2)},
                    MakeCatalogKey(field.field)};
            row.fixed = field.isSummary;
            rows.push_back(std::move(row));
        }
        orders().setRows(std::move(rows));
        if (selected >= 0) orders().select(selected);
        showEntry();
    }

    void showEntry() {
        const SortField *entry = chosen();
        if (!entry) return;
        const int radio = entry->order == SortField::Up ? 0 : entry->order == SortField::Down ? 1 : 2;
        m_dialog.setChecked(UpRadio + radio);
        const auto list = std::ranges::find(m_lists, entry->valueList, &ValueList::key);
        if (radio == 2 && list != m_lists.end())
            m_dialog.setChoice(ValueListMenu, int(list - m_lists.begin()) + 1);
    }

    void update() {
        const SortField *entry = chosen();
        const bool any = entry || fields().selected() >= 0;
        m_dialog.setText(MoveButton, GetIndString(ButtonTexts, entry ? 4 : 3));
        m_dialog.enable(MoveButton, any);
        m_dialog.enable(SortButton, m_setsOrder || !m_order.empty());
        m_dialog.enable(ClearButton, !m_order.empty());
        m_dialog.enable(UnsortButton, sortState(m_document) != SortState::Unsorted);
        const bool byList = any && !m_lists.empty() && !(entry && entry->isSummary);
        m_dialog.enable(UpRadio, any);
        m_dialog.enable(UpRadio + 1, any);
        m_dialog.enable(ListRadio, byList);
        m_dialog.enable(ValueListMenu, byList && m_dialog.checked(ListRadio));
        m_dialog.setDefault(m_order.empty() && !m_setsOrder ? CloseButton : SortButton);
    }

    Document &m_document;
    SortOrder &m_order;
    const bool m_setsOrder;
    FileChoices m_files;
    std::vector<ValueList> m_lists;
    dialogs::Dialog m_dialog{SortTemplate};
};

Failure keep(Document &document, const SortOrder &order) {
    Action action;
    if (Failure failure = setSortOrder(document, order)) return failure;
    return action.commit();
}

Failure sortCommand(CommandCall &call) {
    Document &document = call.window->document();
    SortOrder order = sortOrder(document);
    int chosen = call.step == Step::Unsort ? UnsortButton : SortButton;
    if (showsDialog(call)) {
        if (const Failure failure = checkSortOrder(document, order)) questions().report(failure);
        chosen = SortDialog(document, order).run();
        // Sorting keeps the order itself, once it is done.
        if (chosen != SortButton)
            if (Failure failure = keep(document, order)) return failure;
    }
    Failure failure;
    if (chosen == SortButton) failure = sortRecords(document, order);
    if (chosen == UnsortButton) failure = unsortRecords(document);
    if (chosen == CloseButton) return {};
    call.window->recordsChanged();
    if (chosen == SortButton && !failure) call.window->goToRecord(1);
    if (!failure) call.window->goToPage(1); // in preview
    return failure;
}

} // namespace

Failure gatherGroups(DocumentWindow &window, bool exportsGroups) {
    Document &document = window.document();
    const Layout &layout = window.layout();
    const bool hasGroups =
        exportsGroups || partOfKind(layout, LeadingSummary) >= 0 || partOfKind(layout, TrailingSummary) >= 0;
    if (!hasGroups || !mayDiffer(document) || dialogs::isScriptInLoop()) return {};
    SortOrder order = sortOrder(document);
    if (checkSortOrder(document, order)) return {}; // what is left of it would tear others apart
    const Failure failure = sortRecords(document, order);
    if (!failure) window.recordsChanged();
    return failure.code == Fail::Stopped ? failure : Failure();
}

bool askSortOrder(Document &document, SortOrder &order) {
    SortOrder changed = order;
    if (SortDialog(document, changed, SortDialog::SetsOrder).run() != SortButton) return false;
    order = changed;
    return true;
}

namespace {

bool showsRecords(const CommandCall &call) {
    return call.window->mode() != Find && (call.step != 0 || call.window->cursor().count() > 0);
}

} // namespace

void addSortCommands() {
    static const CommandRow rows[] = {
        {Do::Sort, Needs::Window, Leave::Record, showsRecords, sortCommand, nullptr}};
    addCommands(rows);
}

} // namespace commands
