#include "platform/engine/file.h"

namespace engine {

bool Cursor::readOnly() const {
    return file_ && file_->readOnly();
}

uint32_t Cursor::identity() const {
    return file_ ? file_->identity() : 0;
}

std::string Cursor::path() const {
    return file_ ? file_->path() : std::string();
}

bool Cursor::operator==(const Cursor &other) const {
    return file_ == other.file_ && base_ == other.base_ && at_ == other.at_;
}

bool Cursor::hasFile() const {
    return file_ || fail(kMissing, "a cursor without a file") == kOk;
}

const Bytes *Cursor::reach(std::string_view key) {
    if (!hasFile()) return nullptr;
    if (!validKey(key)) {
        fail(kMissing, "a broken key");
        return nullptr;
    }
    if (key.empty()) return &base_;
    at_.assign(base_);
    while (!key.empty()) {
        parent_ = at_.size();
        std::string_view one = firstElement(key);
        appendPath(at_, one);
        key.remove_prefix(one.size());
    }
    return &at_;
}

bool Cursor::exists(std::string_view key) {
    const Bytes *path = reach(key);
    return path && (path->empty() || file_->get(*path, nullptr));
}

bool Cursor::get(std::string_view key, Datum &datum) {
    const Bytes *path = reach(key);
    return path && file_->get(*path, &datum);
}

bool Cursor::put(std::string_view key, std::string_view datum) {
    if (datum.size() > kMaxDatum) return fail(kTooLong, "a datum of more than 988 bytes") == kOk;
    const Bytes *path = reach(key);
    return path && !path->empty() && file_->put(*path, kPlain, datum);
}

bool Cursor::putMany(std::vector<KeyedDatum> records) {
    if (!hasFile()) return false;
    Bytes path;
    for (KeyedDatum &record : records) {
        if (record.datum.size() > kMaxDatum) return fail(kTooLong, "a datum of more than 988 bytes") == kOk;
        if (record.key.empty() || !validKey(record.key)) return fail(kMissing, "a broken key") == kOk;
        path.assign(base_);
        appendPath(path, record.key);
        record.key.swap(path);
    }
    return records.empty() || file_->putMany(records);
}

bool Cursor::remove(std::string_view key) {
    const Bytes *path = reach(key);
    return path && !path->empty() && file_->remove(*path) > 0;
}

bool Cursor::getLarge(std::string_view key, Bytes &data) {
    const Bytes *path = reach(key);
    return path && file_->getLarge(*path, data);
}

bool Cursor::putLarge(std::string_view key, std::string_view data) {
    const Bytes *path = reach(key);
    return path && !path->empty() && file_->put(*path, kLarge, data);
}

bool Cursor::next(Bytes &key, Datum *datum) {
    Row row;
    if (!hasFile() || !file_->step(true, at_, row)) return false;
    // A scan gives what lies below the place first; then the neighbour must be looked for.
    if (row.path.substr(0, at_.size()) == at_ && !file_->seek(true, behind(at_), row)) return false;
    if (row.path.substr(0, parent_) != std::string_view(at_).substr(0, parent_)) return false;
    key.clear();
    if (!appendElement(key, row.path, parent_)) return fail(kDamaged, "a broken record key") == kOk;
    if (datum) {
        datum->large = row.kind == kLarge;
        datum->bytes.assign(row.datum);
    }
    at_.assign(row.path.substr(0, elementEnd(row.path, parent_)));
    return true;
}

namespace {

Bytes behindAll(std::string_view base) {
    return base.empty() ? Bytes(256, '\xFF') : behind(base);
}

} // namespace

void Cursor::walk(std::string_view from, const Use &use) const {
    if (!hasFile()) return;
    if (!validKey(from)) {
        fail(kMissing, "a broken key");
        return;
    }
    Bytes first = base_, key;
    appendPath(first, from);
    if (from.empty()) first += '\0'; // not the sub-tree's own record
    file_->scan(first, behindAll(base_), [&](const Row &row) {
        key.clear();
        for (size_t at = base_.size(); at < row.path.size(); at = elementEnd(row.path, at))
            if (!appendElement(key, row.path, at)) return fail(kDamaged, "a broken record key") == kOk;
        return use(key, row.datum);
    });
}

void Cursor::columns(const std::vector<Bytes> &keys, const UseColumn &use, std::string_view from) const {
    if (!hasFile()) return;
    if (!validKey(from)) {
        fail(kMissing, "a broken key");
        return;
    }
    std::vector<Bytes> ends(keys.size());
    for (size_t at = 0; at < keys.size(); ++at) {
        appendPath(ends[at], keys[at]);
        if (ends[at].size() == 2) return; // the sub-tree itself
    }
    const auto isKey = [&](std::string_view path, std::string_view key) {
        const size_t end = path.size() - key.size();
        if (end >= path.size() + key.empty()) return false;
        // The last character, before the two that close each element, tells most of them apart.
        if (!key.empty() && path[path.size() - 3] != key[key.size() - 3]) return false;
        return path.ends_with(key) && end > base_.size() && elementEnd(path, base_.size()) == end;
    };
    Bytes first = base_, record;
    appendPath(first, from);
    if (from.empty()) first += '\0'; // not the sub-tree's own record
    file_->scan(first, behindAll(base_), [&](const Row &row) {
        for (size_t at = 0; at < ends.size(); ++at) {
            if (!isKey(row.path, ends[at])) continue;
            record.clear();
            if (!appendElement(record, row.path, base_.size()))
                return fail(kDamaged, "a broken record key") == kOk;
            return use(record, at, row.kind == kLarge ? std::nullopt : std::optional(row.datum));
        }
        return true;
    });
}

bool Cursor::prev(Bytes &key, Datum *datum) {
    Row row;
    if (!hasFile() || !file_->step(false, at_, row)) return false;
    if (row.path.size() <= parent_ || row.path.substr(0, parent_) != std::string_view(at_).substr(0, parent_))
        return false;
    Bytes found;
    if (!appendElement(found, row.path, parent_)) return fail(kDamaged, "a broken record key") == kOk;
    if (found.size() == 1) return false; // [] is no record to step to
    key = found;
    Bytes place(row.path.substr(0, elementEnd(row.path, parent_)));
    if (datum && place.size() < row.path.size()) { // the last record below the neighbour
        *datum = {};
        file_->get(place, datum);
    } else if (datum) {
        datum->large = row.kind == kLarge;
        datum->bytes.assign(row.datum);
    }
    at_ = std::move(place);
    return true;
}

void Cursor::seekFirst() {
    reach(codes({0}));
}

bool Cursor::enterPath(std::string_view path, Cursor &target) const {
    Bytes base(withoutMarker(path));
    target.file_ = file_;
    target.parent_ = base.size();
    target.at_.assign(base).append(2, '\0');
    target.base_ = std::move(base);
    return true;
}

bool Cursor::find(std::string_view key, Cursor &target) {
    const Bytes *path = reach(key);
    return path && file_->isSubTree(withoutMarker(*path)) && enterPath(*path, target);
}

bool Cursor::make(std::string_view key, Cursor &target) {
    const Bytes *path = reach(key);
    if (!path || withoutMarker(*path).empty()) return false;
    return file_->put(withoutMarker(*path), kSubTree, {}) && enterPath(*path, target);
}

bool Cursor::enter(Cursor &target) const {
    return file_ && enterPath(at_, target);
}

} // namespace engine
