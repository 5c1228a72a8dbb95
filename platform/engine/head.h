// The first bytes of a solution file, in front of its database.
#pragma once

#include "platform/engine/engine.h"
#include "platform/engine/vfs.h"

#include <array>

namespace engine {

struct Head {
    // 0: two zero bytes and the number of the format; 525: the signature by which import knows the file, then
    // the version text behind its length byte; 1024: the hosting record; 2048: how a journal
    // begins that belongs to the file that this one has replaced. All else is zero.
    static constexpr size_t kFormat = 2, kSignature = 525, kVersion = 529, kHosting = 1024,
                            kForeignJournal = 2048, kJournalBegin = 512;

    std::array<char, kHeadSize> bytes = {};

    explicit Head(const std::string &version = {});
    Error read(int fd);        // kNotOurs when it is none
    Error write(int fd) const; // and to disk
    std::string version() const;
    Bytes foreignJournal() const;
    void setForeignJournal(const Bytes &begin);
};

Error dropForeignJournal(const Head &head, const std::string &journal);

} // namespace engine
