// For the files of this folder.
#pragma once

#include "platform/network/network.h"

namespace network {

Bytes randomBytes(size_t count);
Bytes keyOf(std::string_view password, const Bytes &salt);
int connectTo(const std::string &address, int milliseconds, std::string *why); // below 0: see there

} // namespace network
