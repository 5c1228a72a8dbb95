#include "runtime/records/remembered.h"

#include "runtime/records/filesread.h"

namespace records {
namespace {

struct Result {
    Answer<FieldValue> value;
    std::vector<FileRead> files;
    bool missed; // something that cannot be read yet
};
using Results = std::unordered_map<Bytes, Result>;

int readers = 0;
int64_t asked = 0; // how often so far
Results latest, earlier;
std::unordered_set<Bytes> begun;
std::unordered_map<Bytes, bool> ordering; // and whether the same ones were asked for meanwhile

void keep(const Bytes &name, Result result) {
    constexpr size_t MostKept = 100'000, Usual = 1000; // long texts count for several
    static size_t kept = 0;
    kept += 1 + (result.value ? result.value->text.text.size() / Usual : 0);
    if (kept > MostKept / 2) {
        earlier = std::exchange(latest, {});
        kept = 0;
    }
    latest.insert_or_assign(name, std::move(result));
}

const Result *find(const Bytes &name) {
    for (const Results *results : {&latest, &earlier})
        if (const auto at = results->find(name); at != results->end()) return &at->second;
    return nullptr;
}

} // namespace

ReadingMany::ReadingMany() {
    ++readers;
}

ReadingMany::~ReadingMany() {
    if (--readers == 0 && !latest.empty()) latest = earlier = {};
}

Answer<FieldValue> remembered(const Bytes &name, const CatalogKey &field,
                              const std::function<Answer<FieldValue>()> &workOut) {
    const int64_t before = ++asked;
    if (const Result *known = find(name)) {
        FilesRead::note(known->files);
        if (known->missed) Quiet::miss();
        return known->value;
    }
    if (!begun.insert(name).second) return Failure(Fail::NoMemory, field); // it follows from itself
    const ReadingMany reading;
    const FilesRead files;
    const int misses = Quiet::misses();
    Answer<FieldValue> value = workOut();
    begun.erase(name);
    // What follows from no other one is soon worked out again.
    if (asked != before) keep(name, {value, files.read(), misses != Quiet::misses()});
    return value;
}

PuttingInOrder::PuttingInOrder(Bytes name) : m_name(std::move(name)) {
    const auto [at, isNew] = ordering.try_emplace(m_name);
    m_isAgain = at->second = !isNew;
    if (isNew) begun.swap(m_begun);
}

size_t PuttingInOrder::underWay() {
    return ordering.size();
}

PuttingInOrder::~PuttingInOrder() {
    if (m_isAgain) return;
    begun.swap(m_begun);
    if (ordering.extract(m_name).mapped()) latest = earlier = {}; // some may follow from the order before
}

} // namespace records
