#include "runtime/plugins/filesettings.h"

#include "platform/toolbox/bytes.h"
#include "runtime/commands/fieldrows.h"

namespace plugins {
namespace {

constexpr size_t KeyWidth = 6;

class SettingsDialog {
public:
    SettingsDialog(Document &document, size_t plugin)
        : m_document(document), m_plugin(plugin), m_dialog(750, {document.title(), all()[plugin].name}),
          m_layouts(layoutNames(document)), m_settings(fileSettings(document)),
          m_order(fileSortOrder(document)) {
        std::vector<Dialog::Choice> choices{GetIndString(751, 2), "-"};
        for (const LayoutName &layout : m_layouts)
            choices.emplace_back(layout.name);
        for (int page = 0; page < LayoutPages; ++page) {
            const auto at = std::ranges::find(m_layouts, m_settings.layouts[size_t(page)], &LayoutName::key);
            m_dialog.setChoices(FirstLayout + page, choices,
                                at == m_layouts.end() ? 1 : int(at - m_layouts.begin()) + BeforeLayouts + 1);
            showFields(page);
        }
        m_dialog.setChecked(NoSort + int(m_settings.sort));
        m_dialog.enable(Configure, all()[plugin].enabled && all()[plugin].canConfigure);
        showOrder();
    }

    Failure run() {
        for (int hit = 0; (hit = m_dialog.next()) != OK;) {
            if (hit == Cancel) return Fail::Stopped;
            if (hit == Configure) configure(m_plugin, &m_document);
            if (hit >= FirstLayout && hit < FirstLayout + LayoutPages) showFields(hit - FirstLayout);
            if (hit >= NoSort && hit <= NoSort + 2) chooseSort();
            if (hit == ChangeOrder) askSortOrder(m_document, m_order);
            showOrder();
        }
        return write();
    }

private:
    using Dialog = dialogs::Dialog;
    enum Item {
        OK = 1,
        Cancel = 2,
        Configure = 4,
        NoSort = 8,
        Order = 14,
        ChangeOrder = 18,
        FirstLayout = 21,
        FirstFields = 31
    };
    static constexpr int LayoutPages = 3, BeforeLayouts = 2;

    Bytes layoutOf(int page) {
        const int choice = m_dialog.choice(FirstLayout + page) - BeforeLayouts;
        return choice > 0 ? m_layouts[size_t(choice) - 1].key : Bytes();
    }
    void showFields(int page) {
        std::vector<dialogs::Row> rows;
        const Bytes key = layoutOf(page);
        const Answer<Layout> layout = key.empty() ? Answer<Layout>() : loadLayout(m_document, key);
        if (layout)
            for (const LayoutObject &object : layout->objects)
                if (object.kind == LayoutObject::Field)
                    rows.push_back({{fieldName(m_document, {object.relationship, object.field, 1})}});
        m_dialog.list(FirstFields + page)->setRows(std::move(rows));
    }
    void chooseSort() {
        if (m_dialog.checked(NoSort))
            m_order.clear();
        else if (m_order.empty())
            askSortOrder(m_document, m_order);
    }
    void showOrder() {
        std::vector<dialogs::Row> rows;
        for (const SortField &each : m_order)
            rows.push_back({{fieldName(m_document, each.field)}});
        m_dialog.list(Order)->setRows(std::move(rows));
        m_dialog.enable(Order, !m_dialog.checked(NoSort));
        m_dialog.enable(ChangeOrder, !m_dialog.checked(NoSort));
    }
    Failure write() {
        for (int page = 0; page < LayoutPages; ++page)
            m_settings.layouts[size_t(page)] = layoutOf(page);
        m_settings.sort = FileSettings::Sort(m_dialog.radio(NoSort, NoSort + 2) - NoSort);
        Action action;
        FileSlot slot = m_document.lists();
        if (!DBPut(slot, at::PluginPages, toStored(m_settings))) return engineFailure();
        if (const Failure failure = writeSortOrder(slot, at::PluginOrder, m_order)) return failure;
        return action.commit();
    }

    Document &m_document;
    size_t m_plugin;
    Dialog m_dialog;
    std::vector<LayoutName> m_layouts;
    FileSettings m_settings;
    SortOrder m_order;
};

} // namespace

Bytes toStored(const FileSettings &settings) {
    constexpr unsigned Rest = 21; // bytes behind the first one
    ByteWriter out;
    out.u8(Rest).u8(0).u8(settings.sort).u8(0);
    for (const Bytes &layout : settings.layouts)
        out.pstr(layout, KeyWidth);
    return out.bytes();
}

bool fromStored(std::string_view stored, FileSettings &settings) {
    ByteReader in(stored);
    FileSettings read;
    in.skip(2);
    read.sort = FileSettings::Sort(std::min<uint8_t>(in.u8(), FileSettings::Plain));
    in.skip(1);
    for (Bytes &layout : read.layouts)
        layout = in.pstr(KeyWidth);
    if (in.ok()) settings = std::move(read);
    return in.ok();
}

FileSettings fileSettings(Document &document) {
    FileSettings settings;
    for (FileSlot slot : {document.lists(), document.read()}) {
        Bytes stored;
        if (DBGet(slot, at::PluginPages, stored) && fromStored(stored, settings)) break;
    }
    return settings;
}

SortOrder fileSortOrder(Document &document) {
    const SortOrder own = readSortOrder(document.lists(), at::PluginOrder);
    return own.empty() ? readSortOrder(document.read(), at::PluginOrder) : own;
}

Failure askFileSettings(Document &document, size_t plugin) {
    return SettingsDialog(document, plugin).run();
}

bool hasSettingsFor(Document &document, const Text &id) {
    constexpr char Kind = 4;
    if (id.empty() || !document.may(PrivilegeExport)) return false;
    FileSlot slot = document.read();
    return bool(DBKeyExists(slot, at::PluginOptions + char(id.size() + 1) + Kind + id));
}

} // namespace plugins
