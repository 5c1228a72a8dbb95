// Every open document has a temporary file, which nobody else sees and nothing has to clean up.
#include "runtime/documents/document_data.h"

#include <filesystem>

namespace documents {

Failure createTemporary(DocumentData &data) {
    std::error_code error;
    const std::string usual = std::filesystem::temp_directory_path(error),
                      beside = std::filesystem::path(data.path).parent_path(); // where the others are full
    for (const std::string &folder : {documentSettings().temporaryFolder, usual, beside})
        if (!folder.empty() && DBCreateTemporary(data.temporary, folder)) return {};
    return {Fail::NoTemporaryFile, {}, titleOf(data.path)};
}

} // namespace documents
