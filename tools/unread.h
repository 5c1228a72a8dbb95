// What a tool cannot read of a damaged file is told once, and the tool ends with an error, whatever else it
// made of it.
#pragma once

#include "runtime/documents/slots.h"

#include <cstdio>

class Unread {
public:
    explicit Unread(const char *tool) {
        documents::databaseServices().reportFileFailure = [this, tool](const std::string &path, int16_t) {
            if (!m_found)
                std::fprintf(stderr, "%s: %s is damaged, not all can be read\n", tool, path.c_str());
            m_found = true;
        };
    }
    ~Unread() { documents::databaseServices().reportFileFailure = nullptr; }
    Unread(const Unread &) = delete;
    Unread &operator=(const Unread &) = delete;
    int result(int otherwise) const { return m_found ? 1 : otherwise; }

private:
    bool m_found = false;
};
