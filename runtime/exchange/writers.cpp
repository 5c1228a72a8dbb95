#include "runtime/exchange/writers.h"

#include "runtime/exchange/filetypes.h"

namespace exchange {

std::unique_ptr<RowWriter> newWriter(std::string_view type, const WriterOptions &options) {
    const FileType *own = fileType(type);
    return own && own->write ? own->write(options) : nullptr;
}

} // namespace exchange
