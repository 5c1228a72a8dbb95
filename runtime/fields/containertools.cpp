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

Answer<Contents> contentsInEdit() {
    const Answer<FieldValue> value = getValue(edit().record(), edit().field);
    if (value.failed()) return value.failure();
    return value && !value->isEmpty() ? contentsOf(*value) : Contents();
}

void ActiveEdit::openContents() {
    if (!isContainer() || edit().host->findMode()) return;
    const Answer<Contents> contents = contentsInEdit();
    if (!contents) return;
    for (const ContainerTools &tools : containerTools()) {
        if (tools.open && tools.open(*contents)) return;
    }
}

Text ActiveEdit::toolOfContents() {
    if (!isContainer() || edit().host->findMode()) return {};
    const Answer<Contents> contents = contentsInEdit();
    if (!contents) return {};
    for (const ContainerTools &tools : containerTools()) {
        if (const Text name = tools.name ? tools.name(*contents) : Text(); !name.empty()) return name;
    }
    return {};
}

} // namespace fields
