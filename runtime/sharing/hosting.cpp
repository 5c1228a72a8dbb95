// The name in an area of 256 bytes; then addresses of 33, each with the number of its kind of network behind
// it. One of kind 0 ends them.
#include "runtime/sharing/sharing.h"

namespace sharing {
namespace {

constexpr size_t NameArea = 256, AddressArea = 33, MostAddresses = 6;
constexpr uint8_t ThisNetwork = 1;

} // namespace

Bytes hostingRecord(const Text &name, const std::string &address) {
    ByteWriter out;
    out.pstr(name.substr(0, LongestHosted), NameArea).pstr(address, AddressArea).u8(ThisNetwork);
    return out.zeros(engine::kHostingSize - out.size()).bytes();
}

std::string hostedPlace(std::string_view record) {
    ByteReader in(record);
    const Text name = in.pstr(NameArea);
    if (name.empty() || name.size() > LongestHosted) return {};
    for (size_t at = 0; at < MostAddresses; ++at) {
        const std::string address = in.pstr(AddressArea);
        const uint8_t network = in.u8();
        if (!in.ok() || network == 0) return {};
        if (network == ThisNetwork)
            return std::string(HostScheme) + address + "/" + toQString(name).toStdString();
    }
    return {};
}

} // namespace sharing
