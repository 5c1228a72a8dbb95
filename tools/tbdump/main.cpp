// tbdump FILE: lists what a solution file stores, one key a line, what it is for and what stands under it.
// tbdump --records FILE [PASSWORD]: its fields, definitions and records as people know them, in the form that
// tbmake reads.

#include "platform/engine/engine.h"
#include "runtime/documents/schema.h"
#include "tools/tbmake/maker.h"
#include "tools/unread.h"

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

void list(Cursor tree, const std::string &above, const Bytes &place = {}, int level = 1) {
    Bytes key;
    Datum datum;
    if (tree.exists(element(""))) std::printf("%s[]\n", above.c_str());
    while (tree.next(key, &datum)) { // on from []
        std::string path = above + keyText(key);
        if (datum.large) tree.getLarge(key, datum.bytes);
        const documents::StoredPlace *known = documents::placeOf(place + key);
        std::printf("%s%s%s%s%s\n", path.c_str(), known ? "  # " : "", known ? known->name : "",
                    datum.large           ? "  large "
                    : datum.bytes.empty() ? ""
                                          : "  ",
                    datum.bytes.empty() ? "" : shown(datum.bytes).c_str());
        Cursor below;
        if (level < kDeepest && tree.enter(below)) list(below, path, place + key, level + 1);
    }
}

int listKeys(const char *path) {
    std::string version;
    check(path, &version);
    Cursor root;
    if (Error error = open(path, true, root)) {
        std::fprintf(stderr, "tbdump: error %d: %s\n", error, lastMessage().c_str());
        return 1;
    }
    std::printf("%s: %s\n", path, version.c_str());
    list(root, "");
    if (!lastError()) return 0;
    std::fprintf(stderr, "tbdump: the list is not whole: %s\n", lastMessage().c_str());
    return 1;
}

struct OpenFile { // read only, with the files that it opens
    explicit OpenFile(const char *path, const char *password = nullptr) {
        documents::OpenOptions options{.readOnly = true};
        if (password) options.password = toolbox::toText(QString::fromLocal8Bit(password));
        const documents::Answer<documents::Document *> file = documents::openDocument(path, options);
        if (file) document = *file;
        if (!file) std::fprintf(stderr, "tbdump: %s does not open (error %d)\n", path, file.failure().code);
    }
    ~OpenFile() {
        while (!documents::openDocuments().empty())
            documents::closeDocument(*documents::openDocuments().back(), true);
    }
    documents::Document *document = nullptr;
};

int listRecords(const char *path, const char *password) {
    const Unread unread("tbdump");
    const OpenFile file(path, password);
    if (!file.document) return 1;
    const std::string text = maker::describe(*file.document);
    std::fwrite(text.data(), 1, text.size(), stdout); // values may hold zero bytes
    return unread.result(0);
}

} // namespace

int main(int count, char **arguments) {
    const std::string_view option = count > 1 ? arguments[1] : "";
    if (option == "--records" && (count == 3 || count == 4))
        return listRecords(arguments[2], count == 4 ? arguments[3] : nullptr);
    if (!option.starts_with("--") && count == 2) return listKeys(arguments[1]);
    std::fputs("usage: tbdump FILE\n       tbdump --records FILE [PASSWORD]\n", stderr);
    return 2;
}
