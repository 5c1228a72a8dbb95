// Contents of containers with whatever parts a damaged file may hold: a byte for each part's type, two for
// its length.
#include "platform/toolbox/offscreen_fuzz.h"
#include "runtime/documents/contents.h"
#include "runtime/documents/references.h"

using namespace documents;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
    static constexpr const char *Types[] = {"META", "PICT", "GIFf", "JPEG", "PTFR", "snd ", "PATH",
                                            "moov", "EPS ", "EMBO", "OLER", "OLEP", "NAME", "MSPC",
                                            "WSPC", "FPTH", "SPAT", "RPTH", "SRPT", "Tali", "alis"};
    const std::string_view bytes(reinterpret_cast<const char *>(data), size);
    Item item;
    for (size_t at = 0; at + 3 <= size;) {
        const size_t length = data[at + 1] | data[at + 2] << 8;
        item.push_back({Types[data[at] % std::size(Types)], Bytes(bytes.substr(at + 3, length))});
        at += 3 + length;
    }
    const Contents contents(item);
    contents.naturalSize();
    contents.fileName();
    contents.file(nullptr);
    placeNamedBy(item);
    if (!contents.isEmpty()) contents.form();
    return 0;
}
