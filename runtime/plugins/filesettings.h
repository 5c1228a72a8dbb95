// What a file keeps for plug-ins: three layouts and an order of records. Private to this folder.
#pragma once

#include "runtime/plugins/plugins.h"

namespace plugins {

struct FileSettings {
    enum Sort : uint8_t { None = 0, WithSummaries = 1, Plain = 2 };
    Sort sort = None;
    std::array<Bytes, 3> layouts; // keys; empty: none
};
Bytes toStored(const FileSettings &settings);
bool fromStored(std::string_view stored, FileSettings &settings);

FileSettings fileSettings(Document &document); // without any where it has none
SortOrder fileSortOrder(Document &document);
Failure askFileSettings(Document &document, size_t plugin);

// Settings of its own, which a file may have by the plug-in's id. Who may not export does not see them.
bool hasSettingsFor(Document &document, const Text &id);

} // namespace plugins
