// The page of the program's preferences that lists the plug-ins.
#pragma once

#include "runtime/plugins/plugins.h"

namespace plugins {

class PluginPage {
public:
    explicit PluginPage(dialogs::Dialog &dialog);
    void hit(int item); // any item of the dialog
    bool save();        // false: it could not be written
    void cancel();      // those in use are as before

private:
    void show();

    dialogs::Dialog &m_dialog;
    std::vector<bool> m_before; // which were in use
};

} // namespace plugins
