// The first bytes of a solution file, in front of its database.
#pragma once

#include "platform/engine/engine.h"
#include "platform/engine/vfs.h"

#include <array>

namespace engine {

struct Head {
    // 0: two zero bytes and the number of the format; 525: the signature by which import knows the file, then
    // the version text behind its length byte; 1024: the hosting record. All else is zero.
    static constexpr size_t kFormat = 2, kSignature = 525, kVersion = 529, kHosting = 1024;

    std::array<char, kHeadSize> bytes = {};

    explicit Head(const std::string &version = {});
    Error read(int fd);        // kNotOurs when it is none
    Error write(int fd) const; // and to disk
    std::string version() const;
};

} // namespace engine
