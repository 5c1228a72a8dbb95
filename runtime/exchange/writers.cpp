#include "runtime/exchange/outfile.h"

#include <algorithm>

namespace exchange {
namespace {

const struct Format {
    std::string_view type;
    MakeWriter *make;
} Formats[] = {
    {"TABS", tabWriter},  {"COMS", commaWriter},     {"SYLK", sylkWriter},  {"DBF ", dbfWriter},
    {"DIF ", difWriter},  {"WKS ", worksheetWriter}, {"BASC", basicWriter}, {"MRGE", mergeWriter},
    {"HTML", htmlWriter}, {"TBPR", solutionWriter},
};

} // namespace

std::unique_ptr<RowWriter> newWriter(std::string_view type, const WriterOptions &options) {
    const auto *format = std::ranges::find(Formats, type, &Format::type);
    return format == std::end(Formats) ? nullptr : format->make(options);
}

} // namespace exchange
