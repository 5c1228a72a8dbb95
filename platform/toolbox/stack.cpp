#include "platform/toolbox/stack.h"

#include <algorithm>
#include <cstddef>
#include <pthread.h>
#include <sys/resource.h>

namespace toolbox {
namespace {

// The system goes by today's limit whenever the main thread's stack grows.
void widenStack() {
    constexpr rlim_t Wanted = 64 << 20;
    rlimit limit;
    if (getrlimit(RLIMIT_STACK, &limit) || limit.rlim_cur >= Wanted) return;
    limit.rlim_cur = std::min(Wanted, limit.rlim_max);
    setrlimit(RLIMIT_STACK, &limit);
}

const std::byte *here() {
    return static_cast<const std::byte *>(__builtin_frame_address(0));
}

// An eighth is for those that do not ask.
const std::byte *lowest() {
    constexpr size_t Surely = 4 << 20;
    static const bool widened = (widenStack(), true);
    (void)widened;
    pthread_attr_t attributes;
    void *end = nullptr;
    size_t size = 0;
    if (pthread_getattr_np(pthread_self(), &attributes)) return here() - Surely; // there is no /proc
    pthread_attr_getstack(&attributes, &end, &size);
    pthread_attr_destroy(&attributes);
    return static_cast<const std::byte *>(end) + size / 8;
}

} // namespace

bool hasStackLeft() {
    thread_local const std::byte *const end = lowest();
    return here() > end;
}

} // namespace toolbox
