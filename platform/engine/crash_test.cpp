// What happens to a file when its writer is killed, the disk is full or its bytes are damaged.
// More rounds: ENGINE_TEST_ROUNDS=1000

#include "platform/engine/engine.h"
#include "platform/engine/test_folder.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstddef>
#include <fstream>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <random>
#include <span>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

using namespace engine;

namespace {

int rounds(int usual) {
    const char *wish = std::getenv("ENGINE_TEST_ROUNDS");
    return wish ? std::atoi(wish) : usual;
}

Bytes number(int value) {
    return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
}

std::string readFile(const std::string &path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

void writeFile(const std::string &path, const std::string &bytes) {
    std::ofstream(path, std::ios::binary | std::ios::trunc) << bytes;
}

// Runs a part of a test in a process of its own; it answers 0 when all went well.
template <class Work> pid_t inChild(Work work) {
    pid_t child = fork();
    if (child == 0) _exit(work());
    return child;
}

int resultOf(pid_t child) {
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

constexpr int kRecords = 300;

// Writes the same number into all records, again and again, and tells each number that a flush has saved.
int writeForEver(const std::string &path, int from, int pipe) {
    Cursor file;
    if (open(path, false, file)) return 1;
    for (int value = from;; ++value) {
        Transaction transaction(file);
        for (int i = 0; i < kRecords; ++i)
            file.put(codes({5, i % 250 + 1, i / 250 + 1}),
                     number(value) + Bytes(size_t(value * 7 % 900), 'x'));
        file.putLarge(codes({6}), number(value) + Bytes(size_t(value) * 977 % 50000, 'y'));
        if (!transaction.commit()) return 2;
        if (value % 3 != 0) continue;
        if (flush(file) || write(pipe, &value, sizeof value) != sizeof value) return 3;
    }
}

TEST(Crash, AKilledWriterLeavesTheLastFlush) {
    TestFolder folder;
    std::string path = folder / "a";
    Cursor file;
    ASSERT_EQ(create(path, "", file), kOk);
    file = Cursor();
    std::mt19937 random(5);
    int found = 0;
    for (int round = 0; round < rounds(60); ++round) {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        pid_t child = inChild([&] { return writeForEver(path, found + 1, ends[1]); });
        close(ends[1]);
        usleep(5000 + random() % 60000);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        int flushed = found;
        while (read(ends[0], &flushed, sizeof flushed) == sizeof flushed) {
        }
        close(ends[0]);

        if (round % 4 == 3) { // Recover may come first
            Saved saved;
            ASSERT_EQ(rebuild(path, folder / "rebuilt", "", saved), kOk) << lastMessage();
            ASSERT_EQ(saved.damaged, 0);
            ASSERT_EQ(removeFile(path), kOk);
            ASSERT_EQ(replaceFile(folder / "rebuilt", path), kOk);
        }
        ASSERT_EQ(open(path, round % 2, file), kOk) << lastMessage();
        ASSERT_EQ(verify(file), kOk) << lastMessage();
        Bytes large;
        Datum datum;
        if (!file.getLarge(codes({6}), large)) {
            ASSERT_EQ(flushed, 0);
            file = Cursor();
            continue;
        }
        for (int i = 0; i < kRecords; ++i) {
            ASSERT_TRUE(file.get(codes({5, i % 250 + 1, i / 250 + 1}), datum));
            ASSERT_EQ(datum.bytes.substr(0, 4), large.substr(0, 4)) << "half of a transaction";
        }
        found = 0;
        for (char c : large.substr(0, 4))
            found = found << 8 | uint8_t(c);
        ASSERT_GE(found, flushed);
        file = Cursor();
    }
    EXPECT_GT(found, 0);
}

// Updates a record and dies when half of the change is in the file.
void dieInFlush(const std::string &path, const Bytes &key) {
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    limit.rlim_cur = 100000; // enough for the journal; writing behind that ends the process
    Cursor file;
    if (open(path, false, file)) return;
    setrlimit(RLIMIT_FSIZE, &limit);
    file.put(codes({1, 1}), "half");
    file.put(key, "half");
    flush(file);
}

TEST(Crash, AHalfWrittenFlushIsTakenBackThroughALinkToo) {
    TestFolder folder;
    std::string path = folder / "a", linked = folder / "linked";
    std::filesystem::create_symlink("a", linked);
    const Bytes last = codes({200, 1});
    Cursor file;
    ASSERT_EQ(create(path, "", file), kOk);
    for (int i = 1; i <= 200; ++i)
        file.put(codes({i, 1}), Bytes(900, 'x'));
    for (bool rebuilt : {false, true}) {
        file = Cursor();
        resultOf(inChild([&] { return dieInFlush(path, last), 0; }));
        ASSERT_GT(std::filesystem::file_size(path + "-journal"), 0u);
        Saved saved;
        if (rebuilt) {
            ASSERT_EQ(rebuild(linked, folder / "rebuilt", "", saved), kOk) << lastMessage();
        }
        ASSERT_EQ(open(rebuilt ? folder / "rebuilt" : linked, true, file), kOk) << lastMessage();
        Datum datum;
        for (const Bytes &key : {codes({1, 1}), last}) {
            ASSERT_TRUE(file.get(key, datum)) << lastMessage();
            EXPECT_EQ(datum.bytes, Bytes(900, 'x'));
        }
    }
}

// What the killed writer had begun belongs to the old file, also when the exchange was cut short behind its
// one step.
TEST(Crash, AReplacedFileLeavesItsJournalBehind) {
    TestFolder folder;
    const std::string path = folder / "a";
    Cursor file;
    ASSERT_EQ(create(path, "", file), kOk);
    for (int i = 1; i <= 200; ++i)
        file.put(codes({i, 1}), Bytes(900, 'x'));
    file = Cursor();
    resultOf(inChild([&] { return dieInFlush(path, codes({200, 1})), 0; }));
    const std::string journal = readFile(path + "-journal");
    ASSERT_GT(journal.size(), 0u);
    ASSERT_EQ(create(folder / "new", "", file), kOk);
    for (int i = 1; i <= 250; ++i)
        file.put(codes({i, 1}), Bytes(900, 'n'));
    file = Cursor();
    ASSERT_EQ(replaceFile(folder / "new", path), kOk);
    EXPECT_FALSE(std::filesystem::exists(path + "-journal"));
    for (const bool readOnly : {false, true}) {
        writeFile(path + "-journal", journal);
        ASSERT_EQ(open(path, readOnly, file), kOk) << lastMessage();
        EXPECT_EQ(verify(file), kOk) << lastMessage();
        Datum datum;
        ASSERT_TRUE(file.get(codes({200, 1}), datum));
        EXPECT_EQ(datum.bytes, Bytes(900, 'n'));
        file = Cursor();
    }
}

// Several files

// Writes the same number into two files, again and again, and tells each one that both have.
int writePairs(const TestFolder &folder, int from, int pipe) {
    Cursor a, b;
    if (open(folder / "a", false, a) || open(folder / "b", false, b)) return 1;
    for (int value = from;; ++value) {
        Transaction transaction(a);
        transaction.join(b);
        for (int i = 1; i <= 60; ++i)
            if (!a.put(codes({1, i}), number(value)) ||
                !b.put(codes({2, i}), number(value) + Bytes(900, 'x')))
                return 2;
        if (!transaction.commit() || write(pipe, &value, sizeof value) != sizeof value) return 3;
    }
}

TEST(Crash, AKilledWriterLeavesBothFilesOrNone) {
    TestFolder folder;
    Cursor a, b;
    ASSERT_EQ(create(folder / "a", "", a), kOk);
    ASSERT_EQ(create(folder / "b", "", b), kOk);
    a.put(codes({1, 1}), number(0));
    b.put(codes({2, 1}), number(0));
    std::mt19937 random(7);
    int told = 0;
    for (int round = 0; round < rounds(60); ++round) {
        a = b = Cursor();
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        pid_t child = inChild([&] { return writePairs(folder, told + 1, ends[1]); });
        close(ends[1]);
        ASSERT_EQ(read(ends[0], &told, sizeof told), ssize_t(sizeof told)); // however slow the machine is
        usleep(random() % 20000);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        while (read(ends[0], &told, sizeof told) == sizeof told) {
        }
        close(ends[0]);
        // Either may be opened first, and alone.
        Cursor &first = round % 2 ? a : b, &second = round % 2 ? b : a;
        ASSERT_EQ(open(folder / (round % 2 ? "a" : "b"), round % 4 < 2, first), kOk) << lastMessage();
        ASSERT_EQ(open(folder / (round % 2 ? "b" : "a"), round % 4 < 2, second), kOk) << lastMessage();
        Datum inA, inB;
        ASSERT_TRUE(a.get(codes({1, 1}), inA) && b.get(codes({2, 1}), inB));
        ASSERT_EQ(inA.bytes, inB.bytes.substr(0, 4));
        ASSERT_GE(inA.bytes, number(told));
        ASSERT_EQ(verify(a), kOk) << lastMessage();
        ASSERT_EQ(verify(b), kOk) << lastMessage();
    }
    EXPECT_GE(told, rounds(60));
    a = b = Cursor(); // newer versions of SQLite leave a common file to the next opening
    ASSERT_EQ(open(folder / "a", false, a), kOk) << lastMessage();
    int files = 0;
    for ([[maybe_unused]] auto &file : std::filesystem::directory_iterator(folder / "."))
        ++files;
    EXPECT_LE(files, 4) << "common files stay behind";
}

// The second file refuses its last page when the first one has been written.
class TwoFiles : public testing::Test {
protected:
    TestFolder folder;
    const Bytes last = codes({200, 1});

    void SetUp() override {
        Cursor a, b;
        ASSERT_EQ(create(folder / "a", "", a), kOk);
        ASSERT_EQ(create(folder / "b", "", b), kOk);
        a.put(codes({1}), "old");
        for (int i = 1; i <= 200; ++i)
            b.put(codes({i, 1}), Bytes(900, 'x'));
    }
    static rlim_t allow(rlim_t size) {
        rlimit limit;
        getrlimit(RLIMIT_FSIZE, &limit);
        const rlim_t before = std::exchange(limit.rlim_cur, size);
        setrlimit(RLIMIT_FSIZE, &limit);
        return before;
    }
    bool change(Cursor &a, Cursor &b, bool much = false) { // so much that it would be flushed by itself
        Transaction transaction(a);
        transaction.join(b);
        for (int i = 0; much && i < 36000; ++i)
            a.put(codes({1}), Bytes(950, 'n'));
        return a.put(codes({1}), "new") && b.put(codes({1, 1}), "new") && b.put(last, "new") &&
               transaction.commit();
    }
    Bytes found(const Cursor &file, const Bytes &key) {
        Datum datum;
        return Cursor(file).get(key, datum) ? datum.bytes.substr(0, 3) : "none";
    }
};

TEST_F(TwoFiles, AWholeFlushIsTakenBackWithAHalfOne) {
    Cursor a, b;
    resultOf(inChild([&] {
        if (open(folder / "a", false, a) || open(folder / "b", false, b)) return 1;
        allow(100000); // writing behind that ends the process
        return change(a, b) ? 0 : 2;
    }));
    ASSERT_GT(std::filesystem::file_size(folder / "a-journal"), 0u);
    ASSERT_EQ(open(folder / "a", true, a), kOk);
    ASSERT_EQ(open(folder / "b", true, b), kOk);
    EXPECT_EQ(found(a, codes({1})), "old");
    EXPECT_EQ(found(b, codes({1, 1})), "xxx");
    EXPECT_EQ(found(b, last), "xxx");
}

// The program dies before the second journal counts: SQLite writes its begin last. Whichever file is opened
// first, nothing stays behind, and what dies next is taken back, too.
TEST_F(TwoFiles, AJournalThatBeginsWithZerosNeedsNoCommonFile) {
    const std::string untouched = readFile(folder / "b");
    for (const bool otherFirst : {false, true}) {
        resultOf(inChild([&] {
            Cursor a, b;
            if (open(folder / "a", false, a) || open(folder / "b", false, b)) return 1;
            allow(100000);
            return change(a, b) ? 0 : 2;
        }));
        writeFile(folder / "b", untouched);
        const std::string journal = readFile(folder / "b-journal");
        ASSERT_GT(journal.size(), 12u);
        writeFile(folder / "b-journal", std::string(12, '\0') + journal.substr(12));
        resultOf(inChild([&] {
            Cursor a, b;
            if (otherFirst && open(folder / "b", false, b)) return 1;
            if (open(folder / "a", false, a)) return 2;
            if (!otherFirst && open(folder / "b", false, b)) return 3;
            allow(100000);
            b.put(codes({1, 1}), "half");
            b.put(last, "half");
            return int(flush(b));
        }));
        ASSERT_GT(std::filesystem::file_size(folder / "b-journal"), 0u);
        Cursor a, b;
        ASSERT_EQ(open(folder / "a", true, a), kOk);
        ASSERT_EQ(open(folder / "b", true, b), kOk);
        EXPECT_EQ(found(a, codes({1})), "old");
        EXPECT_EQ(found(b, codes({1, 1})), "xxx") << otherFirst;
        EXPECT_EQ(found(b, last), "xxx") << otherFirst;
        for (auto &file : std::filesystem::directory_iterator(folder / "."))
            EXPECT_EQ(file.path().filename().string().find("-t"), std::string::npos) << file.path();
    }
}

// As it stays where another person's program died and the flush was taken back.
TEST_F(TwoFiles, AJournalThatCannotBeRemovedIsEmptied) {
    writeFile(folder / "a-journal", std::string(600, '\0'));
    for (const char *name : {"a", "a-journal"})
        chmod((folder / name).c_str(), 0666);
    chmod((folder / ".").c_str(), 0555);
    EXPECT_EQ(resultOf(inChild([&] {
                  Cursor a;
                  if (getuid() == 0 && setuid(65534) != 0) return 1; // root removes everything
                  return -open(folder / "a", false, a);
              })),
              0);
    chmod((folder / ".").c_str(), 0700);
    EXPECT_EQ(std::filesystem::file_size(folder / "a-journal"), 0u);
}

TEST_F(TwoFiles, AJournalOfGigabytesIsNotReadIntoMemory) {
    writeFile(folder / "a-journal", std::string(12, '\0') + "begun");
    std::filesystem::resize_file(folder / "a-journal", 1 << 30);
    EXPECT_EQ(resultOf(inChild([&] {
                  Cursor a;
                  if (open(folder / "a", false, a)) return 1;
                  rusage used;
                  getrusage(RUSAGE_SELF, &used);
                  return used.ru_maxrss < 1 << 19 ? 0 : 2; // in KB
              })),
              0);
}

// Both may write the one file; the other one lies in a folder that only its owner may look into.
TEST_F(TwoFiles, AnotherPersonTakesAFlushBackOnlyWhereItsCommonFileCanBeSeen) {
    const std::string own = folder / "own";
    std::filesystem::create_directory(own);
    std::filesystem::rename(folder / "a", own + "/a");
    for (const std::string &shared : {folder / ".", folder / "b"})
        chmod(shared.c_str(), 0777);
    resultOf(inChild([&] {
        Cursor a, b;
        if (open(own + "/a", false, a) || open(folder / "b", false, b)) return 1;
        allow(100000);
        return change(a, b) ? 0 : 2;
    }));
    for (const bool isSeen : {false, true}) {
        chmod(own.c_str(), isSeen ? 0755 : 0);
        EXPECT_EQ(resultOf(inChild([&] {
                      if (getuid() == 0 && setuid(65534) != 0) return 1; // root sees everything
                      Cursor b;
                      if (const Error error = open(folder / "b", false, b)) return -error;
                      return found(b, codes({1, 1})) == "xxx" ? 0 : 2;
                  })),
                  isSeen ? 0 : -kWriteProtected);
    }
}

// The program dies without a word once the first file is written: no other one may lack what it names.
TEST_F(TwoFiles, WhoeverWritesOneWritesTheOthersToo) {
    const std::function<bool(Cursor &, Cursor &)> ways[] = {
        [](Cursor &a, Cursor &) { return flush(a) == kOk; },
        [](Cursor &a, Cursor &other) {
            Transaction transaction(a);
            transaction.join(other);
            return a.put(codes({2})) && other.put(codes({2})) && transaction.commit();
        },
    };
    for (const auto &way : ways) {
        for (const bool full : {false, true}) {
            SCOPED_TRACE(full);
            const Bytes name = full ? "full" : "free";
            EXPECT_EQ(resultOf(inChild([&] {
                          signal(SIGXFSZ, SIG_IGN);
                          Cursor a, b, third, last;
                          if (open(folder / "a", false, a) || open(folder / "b", false, b) ||
                              create(folder / "third", "", third) || create(folder / "last", "", last))
                              return 1;
                          if (full) allow(100000); // b is larger
                          for (Cursor *file : {&a, &b, &last})
                              if (!file->put(codes({1}), name) || !file->put(codes({200, 1}), name)) return 2;
                          _exit(way(a, third) ? 0 : 3); // before the files close
                      })),
                      0);
            Cursor a, b, last;
            ASSERT_EQ(open(folder / "a", true, a), kOk);
            ASSERT_EQ(open(folder / "b", true, b), kOk);
            ASSERT_EQ(open(folder / "last", true, last), kOk);
            EXPECT_EQ(found(a, codes({1})), name.substr(0, 3));
            EXPECT_EQ(found(last, codes({1})), name.substr(0, 3));
            EXPECT_EQ(found(b, codes({1})), "fre") << "it stays as it was on a full disk";
        }
    }
}

TEST_F(TwoFiles, WhatComesAfterALossIsKept) {
    EXPECT_EQ(resultOf(inChild([&] {
                  signal(SIGXFSZ, SIG_IGN);
                  Cursor a, b;
                  if (open(folder / "a", false, a) || open(folder / "b", false, b)) return 1;
                  const rlim_t before = allow(100000);
                  if (!a.put(codes({1}), "new") || !b.put(last, "new") || flush(a)) return 2;
                  allow(before);
                  if (found(b, last) != "xxx") return 3;
                  return b.put(codes({1, 1}), "new") ? 0 : 4; // and closes
              })),
              0);
    Cursor b;
    ASSERT_EQ(open(folder / "b", true, b), kOk);
    EXPECT_EQ(found(b, codes({1, 1})), "new");
}

TEST_F(TwoFiles, OneThatCannotBeWrittenKeepsTheOtherAsItWas) {
    EXPECT_EQ(resultOf(inChild([&] {
                  signal(SIGXFSZ, SIG_IGN);
                  Cursor a, b;
                  if (open(folder / "a", false, a) || open(folder / "b", false, b)) return 1;
                  const rlim_t before = allow(100000);
                  for (const bool much : {false, true}) {
                      if (change(a, b, much)) return 2;
                      if (found(a, codes({1})) != "old" || found(b, codes({1, 1})) != "xxx") return 3;
                  }
                  const auto size = std::filesystem::file_size(folder / "a");
                  Transaction large(a);
                  large.join(b);
                  for (Cursor *file : {&a, &b})
                      if (!file->putLarge(codes({3}), Bytes(50000, 'n'))) return 4;
                  if (large.commit()) return 5;
                  if (std::filesystem::file_size(folder / "a") != size) return 6; // b may need that room
                  allow(before);
                  if (!change(a, b)) return 7;
                  if (found(a, codes({1})) != "new" || found(b, last) != "new") return 8;
                  return verify(a) || verify(b) ? 9 : 0;
              })),
              0);
}

TEST(Crash, AnotherProcessIsToldOfTheOpenFile) {
    TestFolder folder;
    Cursor file;
    ASSERT_EQ(create(folder / "a", "", file), kOk);
    auto tryOpen = [&](bool readOnly) {
        return resultOf(inChild([&] {
            Cursor other;
            return -open(folder / "a", readOnly, other);
        }));
    };
    EXPECT_EQ(tryOpen(false), 54);
    EXPECT_EQ(tryOpen(true), 54);
    readFile(folder / "a"); // reading it along the way must not open the lock
    EXPECT_EQ(tryOpen(false), 54);
    file = Cursor();
    ASSERT_EQ(open(folder / "a", true, file), kOk);
    EXPECT_EQ(tryOpen(true), 0);
    EXPECT_EQ(tryOpen(false), 54);
}

// A limit on file sizes stands in for a full disk.
int fillDisk(const std::string &path) {
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    auto allow = [&](rlim_t size) {
        limit.rlim_cur = size;
        setrlimit(RLIMIT_FSIZE, &limit);
    };
    Cursor file;
    if (create(path, "", file)) return 1;
    file.put(codes({1}), "flushed");
    if (flush(file)) return 2;
    allow(200000);
    for (int i = 0; i < 3000; ++i)
        if (!file.put(codes({2}) + element(number(i)), Bytes(300, 'x'))) return 3;
    for (int i = 0; i < 3; ++i)
        if (flush(file) != kDiskFull) return 4;
    Datum datum;
    if (!file.get(codes({2}) + element(number(2999)), datum)) return 5;
    if (readFile(path).size() > 200000) return 6;
    allow(limit.rlim_max); // somebody makes room
    if (flush(file)) return 7;
    file = Cursor();
    if (open(path, true, file) || verify(file)) return 8;
    for (int i = 0; i < 3000; ++i)
        if (!file.exists(codes({2}) + element(number(i)))) return 9;
    return file.exists(codes({1})) ? 0 : 10;
}

// As exFAT, NTFS and shares in the network do.
void reserveNothing() {
    sock_filter rules[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_fallocate, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EOPNOTSUPP),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog filter = {std::size(rules), rules};
    prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
    prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter);
}

int replaceOnFullDisk(const std::string &path) {
    signal(SIGXFSZ, SIG_IGN);
    Cursor file;
    if (create(path, "", file) || !file.put(codes({1}), "old")) return 1;
    file = Cursor();
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    limit.rlim_cur = 6000;
    setrlimit(RLIMIT_FSIZE, &limit);
    if (create(path, "", file) == kOk) return 2;
    return open(path, true, file) == kOk && file.exists(codes({1})) ? 0 : 3;
}

// Every page that is changed adds to the journal, which has no room from the beginning.
int changeMuchOnFullDisk(const std::string &path) {
    signal(SIGXFSZ, SIG_IGN);
    Cursor file;
    if (create(path, "", file)) return 1;
    const auto change = [&](char to) {
        Transaction transaction(file);
        for (int i = 0; i < 20000; ++i)
            file.put(codes({2}) + element(number(i)), Bytes(900, to));
        return transaction.commit();
    };
    if (!change('a') || flush(file)) return 2;
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    limit.rlim_cur = 10 << 20;
    setrlimit(RLIMIT_FSIZE, &limit);
    const auto written = [] {
        std::ifstream counts("/proc/self/io");
        std::string name;
        int64_t bytes = 0;
        while (counts >> name >> bytes && name != "wchar:") {
        }
        return bytes;
    };
    const int64_t before = written();
    if (!change('b')) return 3;
    return written() - before < 100 << 20 ? 0 : 4;
}

TEST(Crash, AFullDiskLosesNothing) {
    TestFolder folder;
    EXPECT_EQ(resultOf(inChild([&] { return fillDisk(folder / "a"); })), 0);
    EXPECT_EQ(resultOf(inChild([&] { return reserveNothing(), fillDisk(folder / "c"); })), 0);
    EXPECT_EQ(resultOf(inChild([&] { return replaceOnFullDisk(folder / "b"); })), 0);
    EXPECT_EQ(resultOf(inChild([&] { return changeMuchOnFullDisk(folder / "d"); })), 0);
}

// Damaged files

class Damaged : public testing::Test {
protected:
    TestFolder folder;
    std::string whole;
    std::map<Bytes, Bytes> records; // by key; none of them empty
    std::mt19937 random{3};

    void SetUp() override {
        Cursor file;
        ASSERT_EQ(create(folder / "whole", "", file), kOk);
        for (int i = 0; i < 4000; ++i) {
            Bytes key = codes({i % 7 + 1}) + element(number(i * 31 % 4001)) + codes({i % 3 + 1});
            Bytes datum = number(i) + Bytes(random() % 200, char('a' + i % 26));
            if (i % 100 == 0) datum += Bytes(random() % 20000, 'L');
            ASSERT_TRUE(i % 100 ? file.put(key, datum) : file.putLarge(key, datum));
            records[key] = datum;
        }
        for (int i = 0; i < 500; ++i) { // leave free pages with old records
            file.put(codes({9}) + element(number(i)), Bytes(900, 'd'));
            ASSERT_TRUE(i < 499 || flush(file) == kOk);
        }
        file.remove(codes({9}));
        file = Cursor();
        whole = readFile(folder / "whole");
    }

    int saved(Cursor file, int *wrong = nullptr) {
        int count = 0;
        Bytes datum;
        for (auto &[key, expected] : records) {
            if (!file.getLarge(key, datum)) continue;
            count += datum == expected;
            if (wrong) *wrong += datum != expected;
        }
        return count;
    }
    size_t anyPage() { return 4096 * (1 + random() % (whole.size() / 4096 - 1)); }
};

// Calls of all kinds; only that they come back matters.
void useAll(Cursor file, std::mt19937 &random) {
    Bytes key;
    Datum datum;
    Cursor other = file;
    for (int i = 0; i < 60; ++i) {
        for (int steps = 0; steps < 30 && file.next(key, &datum); ++steps) {
        }
        for (int steps = 0; steps < 10 && file.prev(key, &datum); ++steps) {
        }
        file.enter(other);
        other.next(key);
        key = codes({int(random() % 8)}) + element(number(int(random() % 4001)));
        file.getLarge(key + codes({1}), datum.bytes);
        if (i % 3 == 0) file.put(key, "new");
        if (i % 7 == 0) file.remove(key);
        if (i % 20 == 0) copy(file, codes({1}), file, codes({11}), true);
        if (i % 20 == 10) flush(file);
    }
    verify(file);
    compress(file);
}

TEST_F(Damaged, AnyOperationEndsInAnAnswerAndRebuildSavesTheRest) {
    for (int round = 0; round < rounds(20); ++round) {
        SCOPED_TRACE(round);
        std::string bytes = whole;
        int pages = 0; // that may have lost records
        switch (round % 4) {
        case 0:
            for (int i = 0; i < 20; ++i, ++pages)
                bytes[anyPage() + random() % 4096] ^= char(1 << random() % 8);
            break;
        case 1:
            bytes.replace(anyPage(), 4096, 4096, '\0');
            pages = 1;
            break;
        case 2:
            for (char &c : std::span(bytes).subspan(anyPage(), 4096))
                c = char(random());
            pages = 1;
            break;
        default:
            bytes.resize(bytes.size() - random() % (bytes.size() / 2));
            pages = int((whole.size() - bytes.size()) / 4096 + 1);
        }
        std::string path = folder / "damaged";
        writeFile(path, bytes);
        Saved result;
        Cursor file;
        ASSERT_EQ(rebuild(path, folder / "rebuilt", "", result), kOk) << lastMessage();
        EXPECT_EQ(readFile(path), bytes);
        ASSERT_EQ(open(folder / "rebuilt", false, file), kOk) << lastMessage();
        EXPECT_EQ(verify(file), kOk) << lastMessage();
        // A page holds some forty records. Flipped bits and zeros may also change some unnoticed.
        int wrong = 0;
        EXPECT_GE(saved(file, &wrong), int(records.size()) - pages * 60);
        EXPECT_LE(wrong, round % 4 < 2 ? pages : 0);
        EXPECT_FALSE(file.exists(codes({9, 1})));

        if (open(path, false, file) == kOk) useAll(file, random);
        file = Cursor();
        removeFile(path);
    }
}

TEST_F(Damaged, NoSolutionFileGivesNone) {
    Saved result;
    writeFile(folder / "text", std::string(9000, 't'));
    Cursor file;
    EXPECT_EQ(open(folder / "text", false, file), kNotOurs);
    EXPECT_EQ(rebuild(folder / "text", folder / "none", "", result), kNotOurs);
    EXPECT_FALSE(std::filesystem::exists(folder / "none"));
}

TEST_F(Damaged, StrangeBytesOpenNothing) {
    // A small file, and mostly right, so that the damage gets far.
    Cursor small;
    ASSERT_EQ(create(folder / "small", "", small), kOk);
    for (int i = 0; i < 100; ++i)
        small.put(codes({i % 8, i + 1}), Bytes(size_t(i * 3), 's'));
    small.putLarge(codes({1, 1}), Bytes(9000, 'L'));
    small = Cursor();
    whole = readFile(folder / "small");
    int opened = 0;
    for (int round = 0; round < rounds(120); ++round) {
        std::string bytes = whole;
        int count = 1 + int(random() % 30);
        for (int i = 0; i < count; ++i) {
            size_t at = random() % 20 ? 8192 + random() % (bytes.size() - 8192) : random() % 8192;
            bytes[at] = char(random() % 4 ? random() : -int(random() % 2));
        }
        writeFile(folder / "strange", bytes);
        writeFile(folder / "strange-journal",
                  random() % 4 ? "" : bytes.substr(random() % 4096, random() % 9000));
        Cursor file;
        Saved result;
        if (random() % 2) rebuild(folder / "strange", folder / "out", "", result);
        if (open(folder / "strange", random() % 2, file) == kOk) {
            useAll(file, random);
            ++opened;
        }

        std::string key(random() % 12, ' ');
        for (char &c : key)
            c = char(random() % 5);
        keyText(key);
        file.get(key, *std::make_unique<Datum>());
        file.put(key);
        nextSerial(key);
    }
    EXPECT_GT(opened, 20);
}

} // namespace
