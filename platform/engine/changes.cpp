// What is written to a file, for another one like it. A change is a byte for what it is, the kind of the
// record, and its path and its datum with four bytes each before them that tell how long they are.
#include "platform/engine/file.h"
#include "platform/engine/pages.h"

#include <utility>

namespace engine {

namespace {

void append(Bytes &changes, File::What what, const Row &row) {
    const auto counted = [&](std::string_view bytes) {
        for (int shift = 24; shift >= 0; shift -= 8)
            changes += char(bytes.size() >> shift);
        changes.append(bytes);
    };
    changes += char(what);
    changes += char(row.kind);
    counted(row.path);
    counted(row.datum);
}

struct Change {
    File::What what;
    Row row;
};

// Throws Broken for what no file would have noted.
Change next(Reader &in) {
    const uint32_t what = in.number(1), kind = in.number(1);
    const std::string_view path = in.take(in.number(4)), datum = in.take(in.number(4));
    const bool removes = what > uint32_t(File::What::kRow);
    if (what > uint32_t(File::What::kEmptied) || kind > kLarge) throw Broken();
    if (!validPath(path) && !(removes && path.empty())) throw Broken(); // that is the whole file
    if (removes ? !datum.empty() : kind != kLarge && datum.size() > kMaxDatum) throw Broken();
    return {File::What(what), {path, datum, Kind(kind)}};
}

bool make(File &file, const Change &change) {
    switch (change.what) {
    case File::What::kStored:
        return file.put(change.row.path, kPlain, change.row.datum);
    case File::What::kRow:
        return file.putParents(change.row.path) && file.putRow(change.row);
    case File::What::kRemoved:
    case File::What::kEmptied:
        return file.remove(change.row.path, change.what == File::What::kRemoved) >= 0;
    }
    return false;
}

template <class Use> Error each(std::string_view changes, Use use) {
    Reader in{changes};
    try {
        while (in.at < changes.size()) {
            const size_t begin = in.at;
            const Change change = next(in);
            if (!use(change, changes.substr(begin, in.at - begin))) return lastError();
        }
    } catch (const Broken &) {
        return fail(kDamaged, "broken changes");
    }
    return kOk;
}

} // namespace

void File::keepChanges(bool keep) {
    keepsChanges_ = keep;
    if (!keep) changes_.clear();
}

Bytes File::takeChanges() {
    for (size_t &before : changesBefore_)
        before = 0;
    return std::exchange(changes_, {});
}

void File::note(What what, const Row &row) {
    append(changes_, what, row);
}

void keepChanges(const Cursor &cursor, bool keep) {
    if (cursor.isOpen()) cursor.file()->keepChanges(keep);
}

Bytes takeChanges(const Cursor &cursor) {
    return cursor.isOpen() ? cursor.file()->takeChanges() : Bytes();
}

Error makeChanges(const Cursor &target, std::string_view changes) {
    if (!target.isOpen() || target.readOnly()) return fail(kWriteProtected, target.path());
    fail(kOk);
    Transaction transaction(target);
    const Error error =
        each(changes, [&](const Change &change, std::string_view) { return make(*target.file(), change); });
    return error || transaction.commit() ? error : lastError();
}

Error chooseChanges(std::string_view changes, const std::function<bool(const OneChange &)> &use,
                    Bytes *chosen) {
    OneChange one;
    return each(changes, [&](const Change &change, std::string_view whole) {
        one.removes = change.what > File::What::kRow;
        one.datum = change.row.datum;
        one.key.clear();
        for (size_t at = 0; at < change.row.path.size(); at = elementEnd(change.row.path, at))
            appendElement(one.key, change.row.path, at);
        if (use(one) && chosen) chosen->append(whole);
        return true;
    });
}

Error readOn(const Cursor &source, Bytes &place, size_t size, Bytes &changes) {
    if (!source.isOpen()) return fail(kMissing, "a cursor without a file");
    fail(kOk);
    changes.clear();
    File &file = *source.file();
    Row row;
    Bytes path, large;
    for (bool more = file.seek(true, place, row); more; more = file.step(true, path, row)) {
        path.assign(row.path);
        if (changes.size() >= size) {
            place = path;
            return kOk;
        }
        if (row.kind != kLarge) {
            append(changes, File::What::kRow, row);
        } else if (file.getLarge(path, large)) {
            append(changes, File::What::kRow, {path, large, kLarge});
        }
    }
    place.clear();
    return lastError();
}

} // namespace engine
