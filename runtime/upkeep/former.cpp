#include "runtime/upkeep/former.h"

#include "runtime/documents/replacingfile.h"
#include "runtime/documents/schema.h"
#include "runtime/upkeep/former_data.h"

#include <algorithm>
#include <filesystem>

namespace upkeep {
namespace fs = std::filesystem;
namespace {

constexpr int ProgressTitle = 24001;

// Of which file it is the converted one; empty for any other. Absent: it is damaged, or in use by another
// program.
Answer<Text> convertedFrom(const std::string &path) {
    Document *open = openDocumentOf(path);
    FileSlot file = open ? open->read() : FileSlot();
    if (!open && !DBOpenFile(file, path, true))
        return EngineError() == engine::kNotOurs ? Answer<Text>(Text()) : Answer<Text>();
    Text name;
    DBGet(file, at::ConvertedFrom, name);
    return name;
}

// The file made from this one before, or a free name for it.
std::pair<std::string, bool> findConverted(const std::string &path) {
    const fs::path old(path), wanted = old.parent_path() / nameToday(old.filename());
    fs::path place = wanted;
    std::error_code error;
    for (int number = 2; fs::exists(place, error) || place == old; ++number) {
        // One that cannot be read may hold all that people have done since: never begin anew beside it.
        const Answer<Text> from = convertedFrom(place);
        if (!from || *from == old.filename().string()) return {place, true};
        place = old.parent_path() /
                (wanted.stem().string() + ' ' + std::to_string(number) + wanted.extension().string());
    }
    return {place, false};
}

bool hasLongNames(const Former &former) {
    return std::ranges::any_of(former.serialsBelow(at::Fields), [&](const Bytes &field) {
        return former.read(at::Fields + field + at::field::Name).size() > LongestFieldName;
    });
}

bool copyThere(Former &former, const Bytes &key) {
    FileSlot to = former.document.write();
    const auto goOn = [&](int64_t, int64_t) { return former.isBusy(), true; };
    return !DBKeyExists(former.old, key) ||
           engine::copy(former.old.cursor, key, to.cursor, key, true, goOn) == engine::kOk;
}

// Records, pictures and fonts are kept as they always were.
bool copyUnchanged(Former &former) {
    FileSlot to = former.document.write();
    for (const Bytes &key : {at::Records, at::Graphics, at::Fonts, at::LastKey, at::GroupTree, at::LastLayout,
                             at::WindowState, at::Use})
        if (!copyThere(former, key)) return false;
    WindowStateRecord window;
    if (!DBGetRecord(to, at::WindowState, window)) return true;
    window.flags |= 0x02000000;
    window.unused = 0;
    return bool(DBPutRecord(to, at::WindowState, window));
}

// Which groups may see what.
Failure copyRules(Former &former) {
    for (const Bytes &place : {at::Fields, at::Layouts})
        for (const Bytes &key : former.serialsBelow(place))
            if (!copyThere(former, place + key + at::field::Access))
                return engineFailure(former.document.title());
    return {};
}

// Old entries have the password itself, scrambled.
Text unscrambled(std::string_view scrambled) {
    constexpr uint32_t Secret = 0x52756432;
    uint8_t before = 0x5A;
    Text text;
    for (size_t i = 1; i <= scrambled.size(); ++i) {
        const auto here = uint8_t(scrambled[i - 1]);
        text += char(before ^ here ^ uint8_t(Secret >> (i % 32)));
        before = here;
    }
    return text;
}

struct FormerPassword {
    Bytes key;
    uint16_t privileges = 0;
    Text password;
};

Answer<std::vector<FormerPassword>> readPasswords(Former &former) {
    std::vector<FormerPassword> all;
    for (const Bytes &key : former.serialsBelow(at::Passwords)) {
        const Bytes stored = former.read(at::Passwords + key + at::password::Entry);
        ByteReader in(stored);
        in.skip(1);
        FormerPassword one{key, in.u16(), {}};
        one.password = unscrambled(in.pstr());
        if (!in.ok()) return Failure(Fail::RightsDamaged, {}, former.document.title());
        if (one.privileges & PrivilegePrint) one.privileges |= PrivilegeExport;
        if (one.privileges & PrivilegeDesignLayouts) one.privileges |= PrivilegeDefineValueLists;
        all.push_back(std::move(one));
    }
    return all;
}

Failure convertPasswords(Former &former) {
    const Answer<std::vector<FormerPassword>> all = readPasswords(former);
    if (!all) return all.failure();
    const Bytes usual = former.read(at::DefaultPassword);
    for (const FormerPassword &one : *all) {
        const std::vector<Bytes> groups = former.serialsBelow(at::Passwords + one.key + at::password::Groups);
        const Answer<Bytes> added = keepPassword(former.document, one.password, one.privileges, groups);
        const bool isSecond = added.failure().code == Fail::PasswordsDiffer; // the first one counted
        if (!added && !isSecond) return added.failure();
        if (added && one.key == usual)
            if (Failure failure = setDefaultPassword(former.document, *added)) return failure;
        former.converted();
    }
    return {};
}

Failure convert(Former &former) {
    Action action;
    if (!copyUnchanged(former)) return engineFailure(former.document.title());
    using Convert = Failure (*)(Former &);
    for (const Convert step :
         {convertFields, convertLayouts, convertScripts, copyRules, convertPasswords, convertDictionaries})
        if (Failure failure = step(former)) return failure;
    if (Failure failure = convertSettings(former, {})) return failure;
    FileSlot to = former.document.write();
    if (!DBPut(to, at::ConvertedFrom, fs::path(former.path).filename().string())) return engineFailure();
    if (Failure failure = rebuildDependencies(former.document)) return failure;
    return action.commit();
}

// They count from the opening of a file on, and formulas are read with them.
Answer<Document *> createWithFormats(const std::string &path, const IntlFormats &formats) {
    const Answer<Document *> empty = createDocument(path);
    if (!empty) return empty;
    if (Failure failure = closeDocument(**empty, true)) return failure;
    {
        FileSlot file;
        if (!DBOpenFile(file, path, false) || !DBPutRecord(file, at::Formats, formats))
            return engineFailure();
    }
    return openUnasked(path);
}

// A document counts the records that are added while it is open. What came with these is seen to when it
// opens next.
Failure countRecords(const std::string &path, size_t count) {
    FileSlot file;
    if (!DBOpenFile(file, path, false) || !DBPutLongValue(file, at::RecordCount, uint32_t(count)) ||
        DBDelete(file, at::Level).failed())
        return engineFailure();
    return failureUnless(engine::flush(file.cursor) == engine::kOk);
}

} // namespace

std::vector<Bytes> Former::keysBelow(const Bytes &place) const {
    return DBKeysBelow(old, place);
}

std::vector<Bytes> Former::serialsBelow(const Bytes &place) const {
    std::vector<Bytes> keys = DBKeysBelow(old, place);
    std::erase_if(keys, [](const Bytes &key) { return !IsValidKey(key); }); // of a damaged file
    return keys;
}

Bytes Former::read(const Bytes &key) const {
    Bytes data;
    DBBigGet(old, key, data);
    return data;
}

bool continueAt(Document &document, const Bytes &tree, const Bytes &key) {
    FileSlot file = document.write(), place;
    Bytes before = key.substr(1), last;
    for (size_t i = before.size(); i > 0 && before[i - 1]-- == 0;)
        --i;
    before = engine::element(before);
    ShortenKey(before);
    DBGet(file, tree + at::LastKey, last);
    return DBFindOrPutPtr(file, tree, place) &&
           (before.substr(1) <= last.substr(std::min<size_t>(1, last.size())) ||
            DBPut(file, tree + at::LastKey, before));
}

bool isFormer(std::string_view version) {
    return version.starts_with("Rud 2.");
}

std::string nameToday(const std::string &name) {
    const size_t size = name.size();
    const bool former =
        size > 3 && name[size - 3] == '.' && (name[size - 2] | 32) == 't' && (name[size - 1] | 32) == 'b';
    return former ? name + '3' : name;
}

Answer<std::string> convertFormer(const std::string &path) {
    const auto [place, isThere] = findConverted(path);
    if (isThere) return place;
    const Text title = toText(QString::fromStdString(fs::path(path).stem()));
    FileSlot old;
    if (!DBOpenFile(old, path, true)) return engineFailure(title);
    ReplacingFile file(place);
    if (Failure failure = file.begin()) return failure;
    const Answer<Document *> made = createWithFormats(file.path(), formatsToday(old));
    if (!made) return file.named(made.failure());
    Former former{old, **made, path};
    int64_t total = 0, done = 0;
    for (const Bytes &place : {at::Fields, at::Layouts, at::Scripts, at::Passwords})
        total += int64_t(former.keysBelow(place).size());
    const std::unique_ptr<Progress> progress = questions().progress(ProgressTitle, total, false);
    former.converted = [&] { progress->step(++done); };
    former.isBusy = [&] { progress->step(done); };
    Failure failure = hasLongNames(former) ? Failure(Fail::Number(2001), {}, title) : convert(former);
    const Failure closing = closeDocument(**made, true);
    if (!failure) failure = closing;
    if (!failure) failure = countRecords(file.path(), former.keysBelow(at::Records).size());
    if (!failure) failure = file.commit();
    if (failure) return file.named(failure);
    return place;
}

Answer<std::string> fileToOpen(const std::string &path) {
    std::string version;
    const bool known = engine::check(path, &version) == engine::kOk;
    return known && isFormer(version) ? convertFormer(path) : Answer<std::string>(path);
}

void addFormerFiles() {
    formerFiles() = convertFormer;
}

} // namespace upkeep
