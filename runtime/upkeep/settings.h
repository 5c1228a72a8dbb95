// What a file, its scripts and its plug-ins keep to find, sort, import and export by.
#pragma once

#include "runtime/documents/documents.h"

namespace upkeep {
using namespace documents;

struct KeptField {
    enum In : uint8_t { Requests = 1, Order = 2, Import = 4, Export = 8 };
    In in = Requests;
    CatalogKey field;
    Bytes valueList = {}; // that an order goes by
    bool imports = false; // else the list of an import only names it

    bool operator==(const KeptField &) const = default;
};
// `home`: the script's place, or none for the file's own. `use` may change what is named; then it is stored,
// in an Action. False: it is left out.
using EachKept = std::function<bool(KeptField &)>;
Failure eachKept(Document &document, const Bytes &home, const EachKept &use);

// Those of the person and of plug-ins. The others are the scripts'.
inline const Bytes OwnSettings[] = {{}, at::PluginSettings};

// Takes out what names a field that is gone, or that cannot be there as it is now.
Failure removeFromSettings(Document &document, const Bytes &field, const FieldDefinition *now);

} // namespace upkeep
