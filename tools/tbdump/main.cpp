// tbdump FILE: lists the records of a solution file, one a line: the key and what is stored under it.

#include "platform/engine/engine.h"

#include <algorithm>
#include <cstdio>

using namespace engine;

namespace {

constexpr size_t kMostShown = 120; // bytes of a datum
constexpr int kDeepest = 100;      // level: only a damaged file has more

bool printable(char c) {
    return c >= ' ' && c < 127;
}

// Text as text, with escapes for some strange bytes; everything else in hexadecimal.
std::string shown(std::string_view data) {
    std::string_view part = data.substr(0, kMostShown);
    bool text = std::count_if(part.begin(), part.end(), printable) * 4 >= long(part.size()) * 3;
    std::string line = text ? "\"" : "";
    for (char c : part) {
        char code[5];
        std::snprintf(code, sizeof code, text ? "\\x%02X" : "%02X ", uint8_t(c));
        if (!text || !printable(c)) {
            line += code;
        } else {
            line += c == '"' || c == '\\' ? std::string{'\\', c} : std::string{c};
        }
    }
    text ? line += '"' : line.erase(line.find_last_not_of(' ') + 1);
    return part.size() < data.size() ? line + " ... " + std::to_string(data.size()) + " bytes" : line;
}

void list(Cursor tree, const std::string &above, int level = 1) {
    Bytes key;
    Datum datum;
    if (tree.exists(element(""))) std::printf("%s[]\n", above.c_str());
    while (tree.next(key, &datum)) { // on from []
        std::string path = above + keyText(key);
        if (datum.large) tree.getLarge(key, datum.bytes);
        std::printf("%s%s%s\n", path.c_str(),
                    datum.large           ? "  large "
                    : datum.bytes.empty() ? ""
                                          : "  ",
                    datum.bytes.empty() ? "" : shown(datum.bytes).c_str());
        Cursor below;
        if (level < kDeepest && tree.enter(below)) list(below, path, level + 1);
    }
}

} // namespace

int main(int count, char **arguments) {
    if (count != 2) {
        std::fprintf(stderr, "usage: tbdump FILE\n");
        return 2;
    }
    std::string version;
    check(arguments[1], &version);
    Cursor root;
    if (Error error = open(arguments[1], true, root)) {
        std::fprintf(stderr, "tbdump: error %d: %s\n", error, lastMessage().c_str());
        return 1;
    }
    std::printf("%s: %s\n", arguments[1], version.c_str());
    list(root, "");
    if (lastError()) {
        std::fprintf(stderr, "tbdump: the list is not whole: %s\n", lastMessage().c_str());
        return 1;
    }
}
