// Every reader, on any bytes: the first one chooses which.
#include "runtime/exchange/readers.h"

#include <sys/mman.h>
#include <unistd.h>

using namespace exchange;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
    constexpr std::string_view Types[] = {"TABS", "COMS", "MRGE", "SYLK", "DIF ", "WKS ", "DBF "};
    if (size == 0) return 0;
    static const int file = memfd_create("input", 0);
    const std::string path = "/proc/self/fd/" + std::to_string(file);
    if (ftruncate(file, 0) != 0 || pwrite(file, data + 1, size - 1, 0) != ssize_t(size - 1)) return 0;
    recognizedType(path);
    const auto rows = openRows(Types[data[0] % std::size(Types)],
                               {.path = path, .characters = CharacterSet(data[0] / 8 % 5)});
    while (rows && (*rows)->next()) {
    }
    return 0;
}
