#include "runtime/plugins/pluginpage.h"

namespace plugins {
namespace {

enum Item { Listed = 60, Description, Configure };
constexpr int Refused = 760;

} // namespace

PluginPage::PluginPage(dialogs::Dialog &dialog) : m_dialog(dialog) {
    for (const Plugin &plugin : all())
        m_before.push_back(plugin.enabled);
    dialog.list(Listed)->setCheckMarks();
    show();
}

void PluginPage::show() {
    dialogs::List &list = *m_dialog.list(Listed);
    const int selected = list.selected();
    std::vector<dialogs::Row> rows;
    for (const Plugin &plugin : all())
        rows.push_back({.cells = {plugin.name}, .mark = plugin.enabled});
    list.setRows(std::move(rows));
    list.select(selected);
    const Plugin *plugin = selected < 0 ? nullptr : &all()[size_t(selected)];
    m_dialog.setText(Description, plugin ? plugin->description : Text());
    m_dialog.enable(Configure, plugin && plugin->enabled && plugin->canConfigure);
}

void PluginPage::hit(int item) {
    const dialogs::List &list = *m_dialog.list(Listed);
    if (item == Configure && list.selected() >= 0)
        configure(size_t(list.selected()), frontWindow() ? &frontWindow()->document() : nullptr);
    if (item != Listed) return;
    const std::vector<dialogs::Row> rows = list.rows();
    for (size_t i = 0; i < rows.size(); ++i)
        if (!enable(i, rows[i].mark != 0)) dialogs::alert(Refused, {all()[i].name});
    show();
}

void PluginPage::cancel() {
    for (size_t i = 0; i < m_before.size(); ++i)
        if (all()[i].enabled != m_before[i]) enable(i, m_before[i]);
}

bool PluginPage::save() {
    return std::ranges::equal(all(), m_before, {}, &Plugin::enabled) || saveEnabled();
}

} // namespace plugins
