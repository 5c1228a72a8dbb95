// Values and keys that are a single number.
#include "runtime/documents/keys.h"
#include "runtime/documents/storedrecords.h"

namespace documents {

Found DBGetLongValue(FileSlot &slot, std::string_view key, uint32_t &value) {
    Bytes datum;
    const Found found = DBGetNumber(slot, key, datum, 5);
    if (!found) return found;
    ByteReader in(datum);
    in.skip(1);
    value = in.u32();
    return found;
}

Found DBPutLongValue(FileSlot &slot, std::string_view key, uint32_t value) {
    return DBPut(slot, key, MakeLongKey(value));
}

Found DBGetWordValue(FileSlot &slot, std::string_view key, uint16_t &value) {
    Bytes datum;
    const Found found = DBGetNumber(slot, key, datum, 3);
    if (!found) return found;
    ByteReader in(datum);
    in.skip(1);
    value = in.u16();
    return found;
}

Found DBPutWordValue(FileSlot &slot, std::string_view key, uint16_t value) {
    return DBPut(slot, key, IdKey(value));
}

namespace {

bool idOf(std::string_view key, uint16_t &id) {
    ByteReader in(key);
    if (in.u8() != 2) return false;
    id = in.u16();
    return in.ok();
}

} // namespace

Found DBNextIdKey(FileSlot &slot, uint16_t &id) {
    Bytes key;
    const Found found = DBNextKey(slot, key);
    return found && !idOf(key, id) ? Found() : found;
}

Found DBPrevIdKey(FileSlot &slot, uint16_t &id) {
    Bytes key;
    const Found found = DBPrevKey(slot, key);
    return found && !idOf(key, id) ? Found() : found;
}

} // namespace documents
