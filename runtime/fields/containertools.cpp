// What other folders do with the container that is being edited.
#include "runtime/fields/edit.h"

namespace fields {

std::vector<ContainerTools> &containerTools() {
    static std::vector<ContainerTools> all;
    return all;
}

void addContainerTools(ContainerTools tools) {
    containerTools().push_back(std::move(tools));
}

void openContents() {
    const Answer<FieldValue> value = getValue(edit().record(), edit().field);
    const Answer<Contents> contents = value ? contentsOf(*value) : Answer<Contents>();
    if (!contents) return;
    for (const ContainerTools &tools : containerTools()) {
        if (tools.open && tools.open(*contents)) return;
    }
}

} // namespace fields
