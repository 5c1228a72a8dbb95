// A fuzzer for opening and rebuilding: the input is what stands in a solution file behind its head.
// cmake/package.cmake tells how to build it. Start it with a folder for its inputs; without any it begins
// with a small sound file.

#include "platform/engine/engine.h"
#include "platform/engine/test_folder.h"
#include "platform/engine/vfs.h"

#include <cstring>
#include <fstream>

using namespace engine;

namespace {

constexpr size_t kLargest = 16 * kPageSize;

struct Files : TestFolder {
    std::string head, sound;

    Files() {
        Cursor file;
        create(*this / "sound", "", file);
        for (int i = 0; i < 60; ++i)
            file.put(codes({i % 8, i + 1}), Bytes(size_t(i * 9), 's'));
        file.putLarge(codes({1, 1}), Bytes(9000, 'L'));
        file.remove(codes({3}));
        file = Cursor();
        std::ifstream stream(*this / "sound", std::ios::binary);
        std::string bytes{std::istreambuf_iterator<char>(stream), {}};
        head = bytes.substr(0, kHeadSize);
        sound = bytes.substr(kHeadSize);
    }
};

Files &files() {
    static Files files;
    return files;
}

void walk(Cursor tree, int level) {
    Bytes key;
    Datum datum;
    Cursor below;
    while (tree.next(key, &datum)) {
        if (datum.large) tree.getLarge(key, datum.bytes);
        if (level < 10 && tree.enter(below)) walk(below, level + 1);
    }
    while (tree.prev(key, &datum)) {
    }
}

void use(const std::string &path, bool readOnly) {
    Cursor file;
    if (open(path, readOnly, file)) return;
    walk(file, 0);
    verify(file);
    if (readOnly) return;
    file.put(codes({2, 7}), "new");
    copy(file, codes({1}), file, codes({11}), true);
    file.remove(codes({4}));
    compress(file);
}

} // namespace

extern "C" size_t LLVMFuzzerMutate(uint8_t *data, size_t size, size_t most);

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t *data, size_t size, size_t most, unsigned) {
    const std::string &sound = files().sound;
    if (size < 512 && sound.size() <= most) {
        std::memcpy(data, sound.data(), sound.size());
        size = sound.size();
    }
    return LLVMFuzzerMutate(data, size, most);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
    std::string path = files() / "file", rebuilt = files() / "rebuilt";
    if (size > kLargest) return 0;
    std::ofstream(path, std::ios::binary | std::ios::trunc)
        << files().head << std::string(reinterpret_cast<const char *>(data), size);
    Saved saved;
    Cursor file;
    if (rebuild(path, rebuilt, "", saved) == kOk && (open(rebuilt, true, file) || verify(file))) abort();
    use(path, true);
    use(path, false);
    file = Cursor();
    removeFile(path);
    return 0;
}
