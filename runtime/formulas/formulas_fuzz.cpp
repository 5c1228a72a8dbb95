#include "runtime/formulas/random_formulas.h"

// The first byte chooses between texts and code.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
    using namespace formulas;
    static TestFile file;
    static TestRecord record(file);
    if (size == 0) return 0;
    const std::string_view input(reinterpret_cast<const char *>(data) + 1, size - 1);
    data[0] % 2 ? tryText(record, input) : tryCode(record, input);
    return 0;
}
