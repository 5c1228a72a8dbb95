// A fuzzer for the reader of stored records: the first byte tells the kind of record, the rest is one. What
// is accepted must stay the same when it is written and read again. cmake/package.cmake tells how to build
// it.

#include "runtime/documents/storedrecords.h"

#include <cstdlib>

using namespace documents;

namespace {

template <class... Records> void readOne(uint8_t kind, std::string_view stored) {
    auto check = [&]<class Record>(Record read) {
        Record again;
        if (!fromStored(stored, read)) return;
        const Bytes written = toStored(read);
        if (!fromStored(written, again) || toStored(again) != written) abort();
    };
    int index = 0;
    ((index++ == kind % int(sizeof...(Records)) ? check(Records()) : void()), ...);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
    if (size == 0) return 0;
    readOne<LayoutObjects, ItemHeader, PasswordEntry, FieldFormat, PortalFormat, DefaultTextFormat,
            LayoutHeader, LayoutPart, WordArray, FieldDefinition, FieldOptionRecord, WindowStateRecord,
            DocumentPrefs, FileInfoRecord, PrintSettings, RelationshipHead, OleRefRecord,
            StoredDictionarySettings, IntlFormats, IntlNames, StyleRuns, ParaRuns>(
        data[0], {reinterpret_cast<const char *>(data) + 1, size - 1});
    return 0;
}
