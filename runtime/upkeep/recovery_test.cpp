#include "runtime/upkeep/recovery.h"

#include "runtime/documents/questions.h"
#include "runtime/documents/rights.h"
#include "runtime/documents/schema.h"
#include "runtime/documents/scripts.h"
#include "runtime/records/records.h"
#include "tools/tbmake/maker.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace upkeep {
namespace fs = std::filesystem;
namespace {

const char *const Design = R"(
    value list Stati
      Nuovo
      Pagato
    field Nome text
    field Importo number
    field Doppio number = Importo * 2
    field Foto container
    field Sconto global number
    field Somma summary total Importo
    relationship Altri
      match Nome = Nome
    layout Scheda
      body 100
        text "Scheda di <<Nome>>" 10 4 200 18
        field Nome 50 20 100 40
        portal Altri 10 40 200 90 rows 2
          field Altri::Importo 12 42 90 58
    layout Elenco
      body 20
        field Nome 1 1 100 18
    script Avanti
      go to record next or exit loop
    script Indietro
      go to record previous or exit loop
    global values
      Sconto: 10
    records 2000
      Nome: Persona {n} con un nome piuttosto lungo
      Importo: {n}
)";

class Recovery : public testing::Test {
protected:
    Recovery() {
        documentSettings().passwordRounds = 10;
        m_mistake = maker::make(Design, path("Prova.TB3"));
    }
    ~Recovery() override {
        while (!openDocuments().empty())
            closeDocument(*openDocuments().back(), true);
    }
    std::string path(const char *name) const { return folder.filePath(name).toStdString(); }
    static std::string described(const std::string &file) {
        Document *document = openDocument(file).valueOr(nullptr);
        if (!document) return "does not open";
        const std::string text = maker::describe(*document);
        closeDocument(*document);
        return text;
    }
    static Bytes read(const std::string &file) {
        std::ifstream in(file, std::ios::binary);
        return {std::istreambuf_iterator<char>(in), {}};
    }
    static void write(const std::string &file, const Bytes &bytes) {
        std::ofstream(file, std::ios::binary) << bytes;
    }

    QTemporaryDir folder;
    std::string m_mistake;
};

TEST_F(Recovery, GivesBackAWholeFileAsItWas) {
    ASSERT_EQ(m_mistake, "");
    const Bytes before = read(path("Prova.TB3"));
    const std::string whole = described(path("Prova.TB3"));
    const Answer<Recovered> recovered = recoverFile(path("Prova.TB3"));
    ASSERT_TRUE(recovered) << recovered.failure().code;
    EXPECT_EQ(toQString(reportOf(*recovered)).toStdString(), "Non mancava niente.");
    EXPECT_TRUE(described(path("Prova.TB3")) == whole);
    EXPECT_EQ(recovered->damaged, path("Prova danneggiato.TB3"));
    EXPECT_TRUE(described(recovered->damaged) == whole);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path().toStdString()), {}), 2);
}

// All that is asked for: it ends, the result opens and agrees with itself, and holds the records of all other
// pages.
TEST_F(Recovery, SavesTheRecordsOfAllOtherPages) {
    ASSERT_EQ(m_mistake, "");
    constexpr size_t Page = 4096;
    constexpr int Total = 2000, MostOnAPage = 100;
    const Bytes whole = read(path("Prova.TB3"));
    std::mt19937 random(7);
    const auto below = [&](size_t limit) { return size_t(random()) % limit; };
    const char *more = std::getenv("RECOVERY_ROUNDS");
    for (int round = 0; round < (more ? std::atoi(more) : 15); ++round) {
        Bytes bytes = whole;
        int pages = 1 + int(below(3));
        for (int i = 0; i < pages; ++i) {
            const size_t page = (1 + below(bytes.size() / Page - 1)) * Page;
            if (round % 3 == 0)
                std::generate_n(bytes.begin() + long(page), Page, [&] { return char(random()); });
            else if (round % 3 == 1)
                bytes[page + below(Page)] ^= char(1 << below(8));
            else
                bytes.replace(page, Page, Page, '\0');
        }
        if (round % 5 == 4) bytes.resize(bytes.size() - below(3 * Page)), pages += 3;
        const std::string file = path("Danno.TB3");
        write(file, bytes);
        const Answer<Recovered> recovered = recoverFile(file);
        ASSERT_TRUE(recovered) << "round " << round << ": " << recovered.failure().code;
        EXPECT_TRUE(read(recovered->damaged) == bytes);
        Document *document = openDocument(file).valueOr(nullptr);
        ASSERT_TRUE(document) << "round " << round;
        {
            FileSlot slot = document->read();
            EXPECT_TRUE(DBVerify(slot));
        }
        EXPECT_GE(document->recordCount(), Total - pages * MostOnAPage) << "round " << round;
        const std::vector<Bytes> all = records::recordsOf(*document, records::AllRecords);
        EXPECT_EQ(int(all.size()), document->recordCount());
        EXPECT_FALSE(fieldsInOrder(*document).empty());
        closeDocument(*document);
        fs::remove(recovered->damaged);
        Mended again; // what was mended once needs no mending
        ASSERT_FALSE(mendFile(file, again));
        EXPECT_EQ(again.records + again.values + again.entries + int(again.notes.size()), 0)
            << "round " << round << ": " << (again.notes.empty() ? "" : again.notes[0]);
    }
}

// What is done once for files of older versions keeps no damaged one from opening: people look what is left.
TEST_F(Recovery, OlderFilesOpenAsFarAsNewOnes) {
    constexpr size_t Page = 4096;
    ASSERT_EQ(m_mistake, "");
    const std::string made = path("Prova.TB3"), older = path("Vecchio.TB3");
    fs::copy_file(made, older);
    {
        FileSlot file;
        ASSERT_TRUE(DBOpenFile(file, older, false) && DBDelete(file, at::Level));
    }
    const Bytes whole[] = {read(made), read(older)};
    int open = 0;
    for (size_t page = Page; page < whole[0].size(); page += page < 8 * Page ? Page : 7 * Page) {
        bool opens[2];
        for (const int old : {0, 1}) {
            Bytes bytes = whole[old];
            const std::string file = path("Danno.TB3");
            write(file, bytes.replace(page, Page, Page, '\0'));
            Document *document = openDocument(file).valueOr(nullptr);
            opens[old] = document;
            if (document) closeDocument(*document, true);
        }
        EXPECT_EQ(opens[0], opens[1]) << page / Page;
        open += opens[0];
    }
    EXPECT_GT(open, 0);
}

TEST_F(Recovery, NamesAFieldWhoseDefinitionIsLost) {
    ASSERT_EQ(m_mistake, "");
    {
        FileSlot file;
        ASSERT_TRUE(DBOpenFile(file, path("Prova.TB3"), false));
        const Bytes field = DBKeysBelow(file, at::Fields)[1];
        ASSERT_TRUE(DBDelete(file, at::Fields + field + at::field::Definition));
    }
    const Answer<Recovered> recovered = recoverFile(path("Prova.TB3"));
    ASSERT_TRUE(recovered);
    EXPECT_NE(toQString(reportOf(*recovered)).indexOf("“Importo”"), -1);
}

TEST_F(Recovery, LeavesWhatItCannotSave) {
    write(path("Testo.TB3"), "Non è una soluzione.");
    const Bytes before = read(path("Testo.TB3"));
    EXPECT_TRUE(recoverFile(path("Testo.TB3")).failed());
    EXPECT_EQ(read(path("Testo.TB3")), before);
    EXPECT_EQ(recoverFile(path("Niente.TB3")).failure().code, Fail::NoFile);
    Document *open = openDocument(path("Prova.TB3")).valueOr(nullptr);
    ASSERT_TRUE(open);
    EXPECT_EQ(recoverFile(path("Prova.TB3")).failure().code, Fail::CannotCreateFile);
    closeDocument(*open);

    Answers stops;
    stops.stopAt = 0;
    const QuestionsScope scope(stops);
    EXPECT_EQ(recoverFile(path("Prova.TB3")).failure().code, Fail::Stopped);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path().toStdString()), {}), 2);
}

TEST_F(Recovery, LeavesFilesOfLaterVersions) {
    FileSlot file;
    ASSERT_TRUE(DBOpenFile(file, path("Prova.TB3"), false));
    ASSERT_TRUE(DBPut(file, at::Version, "Rud 4.0"));
    ASSERT_TRUE(DBFlushBuffers());
    file = {};
    const Bytes before = read(path("Prova.TB3"));
    EXPECT_EQ(recoverFile(path("Prova.TB3")).failure().code, Fail::NotRecoverable);
    EXPECT_EQ(read(path("Prova.TB3")), before);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path().toStdString()), {}), 1);
}

// Nobody gets more rights by the loss of some.
TEST_F(Recovery, KeepsPasswordsOrStaysClosed) {
    const Bytes First = at::PasswordTree, Second = at::PasswordsAgain, Entries = Key({5}), Check = Key({2});
    const auto damaged = [&](const std::function<void(FileSlot &)> &damage) {
        fs::remove(path("Chiavi.TB3"));
        EXPECT_EQ(maker::make("field Nome text\nlayout Scheda\n  body 20\n", path("Chiavi.TB3")), "");
        Document *document = openDocument(path("Chiavi.TB3")).valueOr(nullptr);
        Action action;
        const bool made = addPassword(*document, "capo", PrivilegeFullAccess) &&
                          addPassword(*document, "ospite", PrivilegeOpen);
        EXPECT_TRUE(made && !action.commit());
        EXPECT_FALSE(closeDocument(*document));
        {
            FileSlot file;
            EXPECT_TRUE(DBOpenFile(file, path("Chiavi.TB3"), false));
            damage(file);
        }
        const Answer<Recovered> recovered = recoverFile(path("Chiavi.TB3"));
        EXPECT_TRUE(recovered);
        return recovered.valueOr({}).mended.notes;
    };
    const auto rights = [&](const char *password) {
        Answers answers;
        const QuestionsScope scope(answers);
        Document *document = openDocument(path("Chiavi.TB3"), {.password = password}).valueOr(nullptr);
        const int privileges = document ? document->privileges() : 0;
        if (document) closeDocument(*document);
        return privileges;
    };
    const Bytes one = Key({1}), two = Key({2}), record = Key({1});
    const auto spoil = [&](FileSlot &file, const Bytes &place, const Bytes &key) {
        DBPut(file, place + Entries + key + record, "?");
    };

    EXPECT_EQ(damaged([&](FileSlot &file) { DBDelete(file, First); }), std::vector<Text>());
    EXPECT_EQ(rights("capo"), PrivilegeFullAccess);
    EXPECT_EQ(rights("ospite"), PrivilegeOpen);
    EXPECT_EQ(rights(""), 0);

    // Of either place something is gone.
    EXPECT_EQ(damaged([&](FileSlot &file) { spoil(file, First, one), spoil(file, Second, two); }).size(), 1u);
    EXPECT_EQ(rights("capo"), PrivilegeFullAccess);
    EXPECT_EQ(rights("ospite"), PrivilegeOpen);

    // More rights than the other place tells of.
    damaged([&](FileSlot &file) {
        PasswordEntry entry;
        EXPECT_TRUE(DBGetRecord(file, First + Entries + two + record, entry));
        entry.privileges = AllPrivileges;
        DBPutRecord(file, First + Entries + two + record, entry);
        DBDelete(file, Second + Check);
    });
    EXPECT_EQ(rights("ospite"), PrivilegeOpen);

    // All are gone.
    EXPECT_EQ(damaged([&](FileSlot &file) {
                  for (const Bytes &place : {First, Second})
                      spoil(file, place, one), spoil(file, place, two);
              }).size(),
              1u);
    for (const char *password : {"capo", "ospite", ""})
        EXPECT_EQ(rights(password), 0) << password;

    // Nothing tells that there were any: the person is asked to look.
    EXPECT_EQ(damaged([&](FileSlot &file) { DBDelete(file, First), DBDelete(file, Second); }).size(), 1u);
}

// Dies when a part of its changes is in the file.
void dieInFlush(const std::string &path) {
    FileSlot file;
    if (!DBOpenFile(file, path, false)) return;
    DBPut(file, at::Today, "half");
    const std::vector<Bytes> records = DBKeysBelow(file, at::Records);
    DBPut(file, at::Records + records.back() + Key({1}), "half");
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    limit.rlim_cur = 60000; // enough for the journal
    setrlimit(RLIMIT_FSIZE, &limit);
    engine::flush(file.cursor);
}

// Killed anywhere, also after a program that was killed while it wrote the file: under both names there is
// the old file or the whole new one, and nothing is lost.
TEST_F(Recovery, MayBeKilled) {
    ASSERT_EQ(m_mistake, "");
    const std::string file = path("Prova.TB3"), damaged = path("Prova danneggiato.TB3");
    const std::string expected = described(file);
    if (const pid_t child = fork(); child == 0) {
        dieInFlush(file);
        _exit(0);
    } else {
        waitpid(child, nullptr, 0);
    }
    const Bytes whole = read(file), journal = read(file + "-journal");
    ASSERT_GT(journal.size(), 4096u);
    const char *more = std::getenv("RECOVERY_ROUNDS");
    std::mt19937 random(3);
    for (int round = 0; round < (more ? std::atoi(more) : 8); ++round) {
        SCOPED_TRACE(round);
        for (const std::string &one : {file, damaged})
            fs::remove(one), fs::remove(one + "-journal");
        write(file, whole);
        write(file + "-journal", journal);
        const pid_t child = fork();
        if (child == 0) {
            recoverFile(file);
            _exit(0);
        }
        usleep(useconds_t(random() % 900) * 1000);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        // Either may be opened first.
        for (const std::string &one : round % 2 ? std::vector{file, damaged} : std::vector{damaged, file})
            EXPECT_TRUE((one == damaged && !fs::exists(one)) || described(one) == expected) << one;
    }
}

} // namespace
} // namespace upkeep
