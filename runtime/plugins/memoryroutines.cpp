// Memory and texts that go between plug-ins and the program.
#include "runtime/plugins/host.h"

#include <cstdlib>
#include <cstring>

namespace plugins {
namespace {

constexpr int16_t NoMemory = -108, NoHandle = -109;
constexpr int32_t Largest = 256 << 20;

std::map<TBHandle, std::string> handles;
int16_t memoryError = 0;

bool isSize(int32_t size) {
    memoryError = size < 0 || size > Largest ? NoMemory : int16_t(0);
    return memoryError == 0;
}

} // namespace

TBHandle newHandle(std::string bytes) {
    static TBHandle last = 0; // never given twice
    handles.emplace(++last, std::move(bytes));
    return last;
}

std::string *handleBytes(TBHandle handle) {
    const auto found = handles.find(handle);
    memoryError = found == handles.end() ? NoHandle : int16_t(0);
    return found == handles.end() ? nullptr : &found->second;
}

void disposeHandle(TBHandle handle) {
    memoryError = handles.erase(handle) ? int16_t(0) : NoHandle;
}

TBRecord recordNumber(const Bytes &key) {
    TBRecord number = 0;
    for (size_t i = 1; i < key.size(); ++i)
        number = number << 8 | uint8_t(key[i]);
    return number;
}

// Longer keys begin with a byte that is not 0.
Bytes recordKey(TBRecord number) {
    Bytes key;
    do
        key.insert(key.begin(), char(number));
    while ((number = TBRecord(uint64_t(number) >> 8)) != 0);
    return char(key.size()) + key;
}

int32_t giveUtf8(const std::string &text, char *buffer, int32_t size) {
    if (buffer && size > 0) {
        size_t fits = std::min(text.size(), size_t(size - 1));
        if (fits < text.size())
            while (fits > 0 && (text[fits] & 0xC0) == 0x80)
                --fits; // no half character
        memcpy(buffer, text.data(), fits);
        buffer[fits] = 0;
    }
    return int32_t(text.size());
}

int32_t give(const Text &text, char *buffer, int32_t size) {
    return giveUtf8(toQString(text).toStdString(), buffer, size);
}

Text take(const char *text) {
    return text ? toText(QString::fromUtf8(text)) : Text();
}

void addMemoryRoutines(TBRoutines &all) {
    all.MacNewHandle = [](int32_t size) {
        return isSize(size) ? newHandle(std::string(size_t(size), '\0')) : 0;
    };
    all.MacSetHandleSize = [](TBHandle handle, int32_t size) {
        std::string *bytes = isSize(size) ? handleBytes(handle) : nullptr;
        if (bytes) bytes->resize(size_t(size));
        return memoryError;
    };
    all.MacGetHandleSize = [](TBHandle handle) {
        const std::string *bytes = handleBytes(handle);
        return bytes ? int32_t(bytes->size()) : 0;
    };
    all.MacDisposeHandle = disposeHandle;
    all.MacMoveHHi = [](TBHandle) {};
    all.MacHLock = [](TBHandle handle) {
        std::string *bytes = handleBytes(handle);
        return bytes ? bytes->data() : nullptr;
    };
    all.MacHUnlock = [](TBHandle) {};
    all.MacNewPtr = [](int32_t size) { return isSize(size) ? std::malloc(size_t(size)) : nullptr; };
    all.MacDisposePtr = [](void *memory) { std::free(memory); };
    all.MacMemError = [] { return memoryError; };
}

} // namespace plugins
