// Every open document has a temporary file, which nobody else sees and nothing has to clean up.
#include "runtime/documents/document_data.h"

#include <filesystem>

namespace documents {

Failure createTemporary(DocumentData &data) {
    const std::string &wanted = documentSettings().temporaryFolder;
    if (!wanted.empty() && DBCreateTemporary(data.temporary, wanted)) return {};
    std::error_code error;
    const std::string usual = std::filesystem::temp_directory_path(error);
    if (!error && DBCreateTemporary(data.temporary, usual)) return {};
    return {Fail::NoTemporaryFile, {}, titleOf(data.path)};
}

} // namespace documents
