#include "runtime/records/state.h"

namespace records {
namespace {

// One record of a run: what it fails at is taken back, and the run goes on.
Failure runOne(RecordCursor &cursor, const std::function<Failure(RecordCursor &)> &use) {
    Action action;
    if (Failure failure = use(cursor)) return failure;
    return action.commit();
}

} // namespace

Answer<int> forEachRecord(Document &document, const Bytes &list, Progress &progress,
                          const std::function<Failure(RecordCursor &)> &use) {
    constexpr size_t AtOnce = 200;
    const std::vector<Bytes> all = recordsOf(document, list);
    RecordCursor cursor(document, list);
    Failure last;
    int done = 0;
    for (size_t at = 0; at < all.size();) {
        Action action;
        bool stopped = false;
        const size_t end = std::min(at + AtOnce, all.size());
        for (; at < end && !stopped && !action.isFull(); ++at) {
            stopped = !progress.step(int64_t(at));
            if (stopped) break;
            cursor.place(all[at], int(at));
            const Failure failure = runOne(cursor, use);
            stopped = failure.code == Fail::Stopped;
            if (failure)
                last = failure;
            else
                ++done;
        }
        if (Failure failure = action.commit()) return failure;
        if (stopped) return Fail::Stopped;
    }
    return last ? Answer<int>(last) : Answer<int>(done);
}

} // namespace records
