// Fields within the texts of text objects.
#pragma once

#include "runtime/layouts/layouts.h"

namespace layouts {

struct MergedField {
    size_t start = 0, end = 0; // from "<<" to behind ">>"
    CatalogKey field;
};
std::vector<MergedField> mergedFields(std::string_view text);
Text mergeToken(const CatalogKey &field);

} // namespace layouts
