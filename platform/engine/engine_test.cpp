// What callers rely on, as a table of small stories: each line does one thing and, behind "->", tells what
// comes of it.

#include "platform/engine/file.h"
#include "platform/engine/overwritten.h"
#include "platform/engine/test_folder.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <fstream>
#include <sstream>
#include <sys/stat.h>
#include <unistd.h>

using namespace engine;

// Folders that VirtualBox shares rename nothing that is open.
int rename(const char *from, const char *to) noexcept {
    for (const auto &open : std::filesystem::directory_iterator("/proc/self/fd"))
        if (std::error_code none; read_symlink(open, none) == from) {
            errno = ETXTBSY;
            return -1;
        }
    return ::renameat(AT_FDCWD, from, AT_FDCWD, to);
}

namespace {

Bytes keyOf(const std::string &text) { // [2][0xFF00][]
    Bytes key;
    for (size_t at = 0; at < text.size();) {
        size_t end = text.find(']', at);
        std::string one = text.substr(at + 1, end - at - 1), bytes;
        if (one.starts_with("0x")) {
            for (size_t i = 2; i < one.size(); i += 2)
                bytes += char(std::stoi(one.substr(i, 2), nullptr, 16));
        } else if (!one.empty()) {
            bytes += char(std::stoi(one));
        }
        key += element(bytes);
        at = end + 1;
    }
    return key;
}

// Cursors are one letter; "a" stands at the root of the file when a story begins, "t" at that of another
// file.
struct Story {
    TestFolder folder;
    std::map<std::string, Cursor> cursors;

    Story() {
        EXPECT_EQ(create(folder / "a", "", cursors["a"]), kOk);
        EXPECT_EQ(create(folder / "t", "", cursors["t"]), kOk);
    }

    static std::string show(const Datum &datum) { return datum.large ? "large" : datum.bytes; }
    static std::string answer(bool good) { return good ? "yes" : "no"; }

    std::string run(const std::string &line) {
        std::istringstream words(line);
        std::string name, verb, keyWord, third;
        words >> name >> verb >> keyWord >> third;
        Cursor &c = cursors.at(name);
        Bytes key = keyWord.starts_with('[') ? keyOf(keyWord) : Bytes(), data;
        Datum datum;
        if (verb == "get") return c.get(key, datum) ? show(datum) : "no";
        if (verb == "exists") return answer(c.exists(key));
        if (verb == "put") return answer(c.put(key, third));
        if (verb == "large") return answer(c.putLarge(key, third));
        if (verb == "read") return c.getLarge(key, data) ? data : "no";
        if (verb == "remove") return answer(c.remove(key));
        if (verb == "next") return c.next(key, &datum) ? keyText(key) + show(datum) : "end";
        if (verb == "prev") return c.prev(key, &datum) ? keyText(key) + show(datum) : "end";
        if (verb == "first") return c.seekFirst(), "";
        if (verb == "find") return answer(c.find(key, cursors[third]));
        if (verb == "make") return answer(c.make(key, cursors[third]));
        if (verb == "enter") return answer(c.enter(cursors[keyWord]));
        if (verb == "copy" || verb == "replace") { // a copy [1] t [2]
            std::string targetKey;
            words >> targetKey;
            return std::to_string(copy(c, key, cursors.at(third), keyOf(targetKey), verb == "replace"));
        }
        return "what is " + verb + "?";
    }
};

const struct {
    const char *what;
    std::vector<const char *> lines;
} kStories[] = {
    {"Elements sort as unsigned bytes, shorter ones first, whatever their length",
     {"a put [2]", "a put [0x0200]", "a put [0x01FF]", "a put [255]", "a put [0xFF00]",
      "a put [0x80000000000000]", "a put [0]", "a put [0x0000]", "a first", "a next -> [0x0000]",
      "a next -> [0x01FF]", "a next -> [2]", "a next -> [0x0200]", "a next -> [0x80000000000000]",
      "a next -> [255]", "a next -> [0xFF00]", "a next -> end", "a prev -> [255]"}},
    {"A deep record makes its parents, and they stay when it goes",
     {"a put [5][1][7] x", "a exists [5] -> yes", "a get [5][1] -> ", "a remove [5][1][7] -> yes",
      "a exists [5][1] -> yes", "a remove [5][1][7] -> no"}},
    {"A record may hold a datum and others below it",
     {"a put [14] list", "a put [14][1] x", "a get [14] -> list", "a put [14] new", "a get [14][1] -> x",
      "a remove [14] -> yes", "a exists [14][1] -> no"}},
    {"Steps give one level, with parents that have no datum",
     {"a put [5][1][7] x", "a put [5][1][8] x", "a put [5][2] y", "a put [6] z", "a find [5] b -> yes",
      "b next -> [1]", "b next -> [2]y", "b next -> end", "b prev -> [1]", "b prev -> end",
      "b next -> [2]y"}},
    {"Steps go on from where an absent key would be",
     {"a put [1]", "a put [5] x", "a exists [3] -> no", "a next -> [5]x", "a exists [3] -> no",
      "a prev -> [1]", "a exists [255] -> no", "a prev -> [5]x"}},
    {"A step after a key of several elements stays on the level of the last one",
     {"a put [5][1] x", "a put [5][2] y", "a put [6]", "a get [5][1] -> x", "a next -> [2]y", "a next -> end",
      "a get [5][1] -> x", "a exists [5] -> yes", "a next -> [6]"}},
    {"The marker [] makes an empty sub-tree, and no step gives it",
     {"a put [5][]", "a find [5] b -> yes", "b next -> end", "a put [5][1]", "a exists [5][255] -> no",
      "a prev -> [1]", "a prev -> end", "a find [5] b -> yes", "b next -> [1]", "a find [5][] b -> yes",
      "b next -> [1]"}},
    {"A found sub-tree starts before the counter, seekFirst behind it",
     {"a put [3][0] 9", "a put [3][1] x", "a find [3] b", "b next -> [0]9", "b first", "b next -> [1]x"}},
    {"Only sub-trees are found; a failed search leaves the target",
     {"a put [1] x", "a find [1] b -> no", "a find [2] b -> no", "a make [3] b -> yes", "b put [7]",
      "a find [2] b -> no", "b next -> end", "b prev -> end", "a exists [3][7] -> yes",
      "a remove [3][7] -> yes", "a find [3] b -> yes", "a large [4] text", "a find [4] b -> yes",
      "b read -> text"}},
    {"make replaces what is there",
     {"a put [1][2] x", "a make [1] b -> yes", "b get [2] -> no", "a make [8][9] b -> yes",
      "a exists [8][9] -> yes", "a find [8][9] a -> yes", "a put [1]", "a next -> end"}},
    {"enter goes below the place, be there something or not",
     {"a put [5][1][9] x", "a find [5] b", "b next -> [1]", "b enter c", "c next -> [9]x",
      "b exists [4] -> no", "b enter c", "c next -> end", "c put [1] y", "a get [5][4][1] -> y"}},
    {"Large data read as such; new ones take what lies below, a short one leaves it",
     {"a large [5] text", "a get [5] -> large", "a read [5] -> text", "a put [5][0xFF00] styles", "a first",
      "a next -> [5]large", "a large [5] longer", "a exists [5][0xFF00] -> no", "a put [5][0xFF00] styles",
      "a put [5] short", "a get [5] -> short", "a read [5] -> short", "a get [5][0xFF00] -> styles"}},
    {"A copy takes all below, to another place or file",
     {"a put [5][1] x", "a put [5][2][3] y", "a large [5][4] z", "a put [6] 6", "t put [7][9] old",
      "a copy [5] t [7] -> 0", "t get [7][2][3] -> y", "t read [7][4] -> z", "t get [7][4] -> large",
      "t get [7][9] -> old", "a replace [5] t [7] -> 0", "t exists [7][9] -> no", "t get [7][1] -> x",
      "t exists [6] -> no", "a copy [9] t [7] -> -43", "t get [7][1] -> x", "a copy [5] t [7][8][] -> 0",
      "t get [7][8][1] -> x"}},
    {"A copy may lie within what it copies, and the other way round",
     {"a put [5][1] x", "a replace [5] a [5][2] -> 0", "a get [5][2][1] -> x", "a exists [5][2][2] -> no",
      "a replace [5][2] a [5] -> 0", "a get [5][1] -> x", "a exists [5][2] -> no"}},
    {"An empty key copies the cursor's sub-tree",
     {"a put [5][1] x", "a put [6] y", "a copy [] t -> 0", "t get [5][1] -> x", "t get [6] -> y",
      "a find [5] b", "b copy [] t [8] -> 0", "t get [8][1] -> x"}},
};

TEST(Engine, KeepsWhatCallersRelyOn) {
    for (auto &row : kStories) {
        SCOPED_TRACE(row.what);
        Story story;
        for (std::string line : row.lines) {
            size_t arrow = line.find(" ->");
            std::string expected = arrow == line.npos ? "" : line.substr(std::min(arrow + 4, line.size()));
            std::string got = story.run(line.substr(0, arrow));
            EXPECT_TRUE(arrow == line.npos || got == expected) << line << " (" << got << ")";
        }
        EXPECT_EQ(verify(story.cursors["a"]), kOk) << lastMessage();
        EXPECT_EQ(verify(story.cursors["t"]), kOk) << lastMessage();
    }
}

TEST(Engine, SerialKeysKeepTheirOrderThroughAllLengths) {
    const struct {
        const char *key, *next;
    } table[] = {{"", "[1]"},
                 {"[127]", "[0x8000]"},
                 {"[0x80FF]", "[0x8100]"},
                 {"[0xBFFF]", "[0xC00000]"},
                 {"[0xDFFFFF]", "[0xE0000000]"},
                 {"[0xFBFFFFFFFFFF]", "[0xFC000000000000]"},
                 {"[0xFDFFFFFFFFFFFF]", "[0xFE00000000000000]"}};
    for (auto &row : table) {
        Bytes key = keyOf(row.key);
        EXPECT_TRUE(nextSerial(key));
        EXPECT_EQ(keyText(key), row.next);
    }
    Bytes last = keyOf("[0xFEFFFFFFFFFFFFFF]"), same = last;
    EXPECT_FALSE(nextSerial(last));
    EXPECT_EQ(last, same);
}

TEST(Engine, RefusesWhatItCannotKeep) {
    TestFolder folder;
    Cursor file, none;
    ASSERT_EQ(create(folder / "a", "", file), kOk);
    EXPECT_TRUE(file.put(codes({1}), Bytes(988, 'x')));
    EXPECT_FALSE(file.put(codes({1}), Bytes(989, 'y')));
    EXPECT_EQ(lastError(), kTooLong);
    Datum datum;
    EXPECT_TRUE(file.get(codes({1}), datum));
    EXPECT_EQ(datum.bytes, Bytes(988, 'x'));
    EXPECT_FALSE(file.put("\5ab", "cut short"));
    EXPECT_FALSE(none.put(codes({1})));
    EXPECT_FALSE(none.next(datum.bytes));

    file = Cursor();
    ASSERT_EQ(open(folder / "a", true, file), kOk);
    EXPECT_TRUE(file.readOnly());
    EXPECT_FALSE(file.put(codes({2})));
    EXPECT_FALSE(file.remove(codes({1})));
    EXPECT_EQ(lastError(), kWriteProtected);
    EXPECT_TRUE(file.exists(codes({1})));
}

TEST(Engine, TransactionsCommitOrComeBackWhole) {
    TestFolder folder;
    Cursor file;
    ASSERT_EQ(create(folder / "a", "", file), kOk);
    file.put(codes({1}), "kept");
    {
        Transaction outer(file);
        file.put(codes({2, 1}), "kept too");
        {
            Transaction inner(file);
            file.put(codes({3, 1}), "gone");
            file.remove(codes({1}));
        }
        file.put(codes({3, 2}), "kept too"); // its parent went with the inner transaction
        EXPECT_EQ(flush(file), kOk);         // waits for the end
        EXPECT_TRUE(outer.commit());
    }
    {
        Transaction lost(file);
        file.remove(codes({2}));
    }
    file = Cursor();
    ASSERT_EQ(open(folder / "a", false, file), kOk);
    EXPECT_TRUE(file.exists(codes({1})));
    EXPECT_TRUE(file.exists(codes({2, 1})));
    EXPECT_FALSE(file.exists(codes({3, 1})));
    EXPECT_TRUE(file.exists(codes({3, 2})));
    EXPECT_EQ(verify(file), kOk) << lastMessage();
}

TEST(Engine, TransactionsOfSeveralFilesNest) {
    TestFolder folder;
    Cursor a, b, temporary;
    ASSERT_EQ(create(folder / "a", "", a), kOk);
    ASSERT_EQ(create(folder / "b", "", b), kOk);
    ASSERT_EQ(createTemporary(folder / ".", temporary), kOk);
    EXPECT_FALSE(std::filesystem::exists(temporary.path()));
    int kept = 0;
    for (const auto &entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        struct stat open;
        std::error_code gone;
        const std::string name = std::filesystem::path(temporary.path()).filename();
        if (std::filesystem::read_symlink(entry, gone).string().find(name) == name.npos) continue;
        ASSERT_EQ(stat(entry.path().c_str(), &open), 0);
        EXPECT_EQ(open.st_mode & 0777, 0600u);
        ++kept;
    }
    EXPECT_GT(kept, 0);
    {
        Transaction outer(a);
        outer.join(b);
        outer.join(temporary);
        a.put(codes({1}), "kept");
        {
            Transaction inner(b);
            inner.join(temporary);
            b.put(codes({1}), "gone");
            temporary.put(codes({1}), "gone");
        }
        temporary.put(codes({2}), "kept");
        b.put(codes({2}), "kept");
        EXPECT_TRUE(outer.commit());
    }
    EXPECT_TRUE(a.exists(codes({1})) && b.exists(codes({2})) && temporary.exists(codes({2})));
    EXPECT_FALSE(b.exists(codes({1})) || temporary.exists(codes({1})));
}

TEST(EngineDeathTest, ATransactionThatEndsBeforeItsInnerOneStopsTheProgram) {
    TestFolder folder;
    Cursor file;
    ASSERT_EQ(create(folder / "a", "", file), kOk);
    EXPECT_DEATH(
        {
            auto outer = std::make_unique<Transaction>(file);
            Transaction inner(file);
            outer.reset();
        },
        "ended before the one inside it");
}

TEST(Engine, AFileIsKnownByItsHead) {
    TestFolder folder;
    Cursor file;
    std::string path = folder / "a", version;
    ASSERT_EQ(create(path, "Version 3", file), kOk);
    EXPECT_EQ(check(path, &version), kOpenElsewhere);
    EXPECT_EQ(version, "Version 3");
    EXPECT_EQ(writeHosting(file, "\4host"), kOk);
    file.put(codes({1}), "x");
    file = Cursor();
    EXPECT_EQ(check(path), kOk);
    Bytes host;
    EXPECT_EQ(readHosting(path, host), kOk);
    EXPECT_EQ(host, Bytes("\4host").append(455, '\0'));
    char head[530];
    int fd = ::open(path.c_str(), O_RDONLY);
    ASSERT_EQ(read(fd, head, sizeof head), ssize_t(sizeof head));
    close(fd);
    EXPECT_EQ(Bytes(head, 2), Bytes(2, '\0'));
    EXPECT_EQ(Bytes(head + 525, 4), "HBAM"); // import tells a solution file by these

    EXPECT_EQ(check(folder / "none"), kMissing);
    EXPECT_EQ(open(folder / "none", false, file), kMissing);
    EXPECT_EQ(replaceFile(path, folder / "b"), kOk);
    ASSERT_EQ(open(folder / "b", false, file), kOk);
    EXPECT_TRUE(file.exists(codes({1})));
    EXPECT_EQ(open(folder / "b", true, file), kOpenElsewhere);
    EXPECT_EQ(create(folder / "b", "", file), kOpenElsewhere);
}

TEST(Engine, CompressGivesUnusedSpaceBack) {
    TestFolder folder;
    Cursor file;
    ASSERT_EQ(create(folder / "a", "", file), kOk);
    file.putLarge(codes({1}), Bytes(3000000, 'x'));
    file.put(codes({2}), "stays");
    EXPECT_EQ(flush(file), kOk);
    EXPECT_GT(std::filesystem::file_size(folder / "a"), 3000000u);
    for (int i = 0; i < 60000; ++i)
        file.put(codes({3, i / 250, i % 250}), "x");
    file.remove(codes({1}));
    EXPECT_EQ(flush(file), kOk);
    EXPECT_TRUE(isWorthCompressing(file));
    std::vector<int64_t> told;
    const auto stop = [&](int64_t done, int64_t total) {
        told.push_back(done * 100 / total);
        return told.back() < 50;
    };
    const std::string to = folder / "b";
    EXPECT_EQ(compressTo(file, to, stop), kCancelled);
    EXPECT_TRUE(std::is_sorted(told.begin(), told.end()));
    EXPECT_LT(told.back(), 100);
    EXPECT_EQ(compressTo(file, to), kOk) << lastMessage();
    {
        Cursor other;
        ASSERT_EQ(open(to, false, other), kOk) << lastMessage();
        EXPECT_TRUE(other.exists(codes({3, 239, 249})));
        EXPECT_TRUE(other.put(codes({4})));
        EXPECT_EQ(verify(other), kOk) << lastMessage();
        EXPECT_FALSE(isWorthCompressing(other));
    }
    EXPECT_TRUE(isWorthCompressing(file)) << "it is as it was";
    EXPECT_TRUE(file.remove(codes({3})));
    EXPECT_EQ(compress(file), kOk) << lastMessage();
    EXPECT_FALSE(isWorthCompressing(file));
    EXPECT_LT(std::filesystem::file_size(folder / "a"), 50000u);
    EXPECT_TRUE(file.exists(codes({2})));
    EXPECT_TRUE(file.put(codes({3})));
    EXPECT_EQ(verify(file), kOk) << lastMessage();
}

// As another file that is flushed meanwhile, on a full disk.
TEST(Engine, ACopyDoesNotFailByWhatFailsBesideIt) {
    TestFolder folder;
    Cursor from, to, none;
    ASSERT_EQ(create(folder / "a", "", from), kOk);
    ASSERT_EQ(create(folder / "b", "", to), kOk);
    for (int i = 0; i < 300; ++i)
        from.put(codes({i / 250, i % 250}));
    const auto fails = [&](int64_t, int64_t) { return open(folder / "none", true, none) == kMissing; };
    EXPECT_EQ(copy(from, {}, to, {}, false, fails), kOk);

    const auto loses = [&](int64_t, int64_t) { // as a flush that the disk breaks off
        return sqlite3_exec(to.file()->db(), "ROLLBACK; BEGIN", nullptr, nullptr, nullptr) == SQLITE_OK;
    };
    EXPECT_EQ(copy(from, {}, to, {}, true, loses), kInputOutput);
}

TEST(Engine, DataBeyondWhatTheDatabaseTakesAreRefused) {
    TestFolder folder;
    Cursor file;
    ASSERT_EQ(create(folder / "a", "", file), kOk);
    file.putLarge(codes({1}), "kept");
    sqlite3_limit(file.file()->db(), SQLITE_LIMIT_LENGTH, 5000); // usually a thousand million
    EXPECT_FALSE(file.putLarge(codes({1}), Bytes(6000, 'x')));
    EXPECT_EQ(lastError(), kTooLong);
    Bytes data;
    EXPECT_TRUE(file.getLarge(codes({1}), data));
    EXPECT_EQ(data, "kept");
}

TEST(Engine, AFileMeetsNoJournalButItsOwn) {
    TestFolder folder;
    Cursor file;
    for (const mode_t mode : {0600, 0660}) {
        ASSERT_EQ(create(folder / "a", "", file), kOk);
        chmod((folder / "a").c_str(), mode);
        file.put(codes({1}), "x");
        EXPECT_EQ(flush(file), kOk);
        file.put(codes({1}), "y");
        EXPECT_EQ(flush(file), kOk);
        struct stat info;
        ASSERT_EQ(stat((folder / "a-journal").c_str(), &info), 0);
        EXPECT_EQ(info.st_mode & 0777, mode); // it holds the same data
        file = Cursor();
    }
    // Of a file that crashed and was then deleted by hand.
    std::ofstream(folder / "b-journal") << "left";
    EXPECT_EQ(replaceFile(folder / "a", folder / "b"), kOk);
    EXPECT_FALSE(std::filesystem::exists(folder / "b-journal"));
}

std::string bytesOf(const std::string &path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST(Engine, AFileThatWasMadeInTheSameWayIsAnotherOne) {
    TestFolder folder;
    Cursor file;
    for (const char *name : {"a", "b"}) {
        ASSERT_EQ(create(folder / name, "", file), kOk);
        for (int i = 1; i < 200; ++i)
            file.put(codes({i}), std::string(100, *name));
        file = Cursor();
    }
    ASSERT_EQ(open(folder / "a", false, file), kOk);
    EXPECT_TRUE(file.exists(codes({5})));
    std::ofstream(folder / "a", std::ios::binary | std::ios::trunc) << bytesOf(folder / "b");
    EXPECT_TRUE(isOverwritten(file));
}

// On two computers, say.
TEST(Engine, ACopyThatWasOpenedAsOftenIsAnotherOne) {
    TestFolder folder;
    Cursor file;
    ASSERT_EQ(create(folder / "a", "", file), kOk);
    for (int i = 1; i < 200; ++i)
        file.put(codes({i}), std::string(100, 'x'));
    file = Cursor();
    std::ofstream(folder / "b", std::ios::binary) << bytesOf(folder / "a");
    for (const char *name : {"b", "a"}) {
        ASSERT_EQ(open(folder / name, false, file), kOk);
        file.put(codes({5}), std::string(100, *name));
        file.put(codes({199}), "oggi"); // the last thing that is written is the same
        ASSERT_EQ(flush(file), kOk);
    }
    EXPECT_FALSE(isOverwritten(file));
    std::ofstream(folder / "a", std::ios::binary | std::ios::trunc) << bytesOf(folder / "b");
    EXPECT_TRUE(isOverwritten(file));
}

TEST(Engine, AFileThatWasOverwrittenIsLeftAsItIs) {
    TestFolder folder;
    Cursor file, other;
    ASSERT_EQ(create(folder / "a", "", file), kOk);
    ASSERT_EQ(create(folder / "b", "", other), kOk);
    for (int i = 1; i < 200; ++i)
        file.putLarge(codes({1, i}), Bytes(3000, char(i)));
    file = Cursor();
    const std::string backup = bytesOf(folder / "a");
    const auto restore = [&] { std::ofstream(folder / "a", std::ios::binary | std::ios::trunc) << backup; };
    ASSERT_EQ(open(folder / "a", false, file), kOk);
    restore();
    EXPECT_FALSE(isOverwritten(file)) << "the same contents do no harm";

    file.put(codes({2}), "uno");
    EXPECT_EQ(flush(file), kOk);
    file.remove(codes({1}));
    EXPECT_EQ(flush(file), kOk);
    EXPECT_EQ(compress(file), kOk);
    file.put(codes({2}), "due");
    EXPECT_FALSE(isOverwritten(file));
    restore();
    EXPECT_TRUE(isOverwritten(file));
    {
        Transaction both(file);
        both.join(other);
        file.put(codes({4}), "quattro");
        other.put(codes({4}), "quattro");
        EXPECT_TRUE(both.commit());
    }
    EXPECT_EQ(flush(file), kOk);
    EXPECT_NE(compressTo(file, folder / "c"), kOk);
    Datum datum;
    EXPECT_TRUE(file.get(codes({2}), datum) && datum.bytes == "due");
    file = Cursor();
    EXPECT_EQ(bytesOf(folder / "a"), backup);
    EXPECT_FALSE(std::filesystem::exists(folder / "a-journal"));
    EXPECT_TRUE(other.exists(codes({4})));
}

} // namespace
