#include "runtime/upkeep/copies.h"

#include "runtime/documents/questions.h"
#include "runtime/records/sorting.h"
#include "tools/tbmake/maker.h"

#include <QFile>
#include <QTemporaryDir>
#include <gtest/gtest.h>

#include <csignal>
#include <sys/resource.h>

namespace upkeep {
namespace {

const std::string Design = R"(
    value list Stati
      Nuovo
    field Nome text
      indexed
    field Foto container
    field Sconto global number
    field Somma number = Sconto + 1
    relationship Amici
      match Nome = Nome
    layout Scheda
      body 100
        picture logo.png 10 10 20 20
        field Nome 50 10 100 20
        portal Amici 10 40 200 50 rows 2
          field Amici::Nome 12 42 90 18
    script Avanti
      go to record next or exit loop
    password capo full access default
)",
                  Records = R"(
    global values
      Sconto: 10
    table Nome
      Anna
      Bruno
      Carla
    record
      Nome: Dario
      Foto: logo.png
)";

struct Copies : testing::Test {
    Copies() {
        documentSettings().passwordRounds = 10;
        QImage logo(8, 8, QImage::Format_RGB32);
        logo.fill(Qt::red);
        logo.save(folder.filePath("logo.png"));
        document = make("Prova.TB3", Design + Records);
    }
    ~Copies() override {
        while (!openDocuments().empty())
            closeDocument(*openDocuments().back());
    }
    std::string path(const char *name) const { return folder.filePath(name).toStdString(); }
    Document *make(const char *name, const std::string &source) const {
        EXPECT_EQ(maker::make(source, path(name), folder.path().toStdString()), "");
        return openDocument(path(name)).valueOr(nullptr);
    }
    std::string described(const char *name) const {
        const Answer<Document *> file = openDocument(path(name));
        return file ? maker::describe(**file) : "does not open";
    }

    QTemporaryDir folder;
    Answers answers;
    Document *document;
};

TEST_F(Copies, HoldTheFileAsItIsNow) {
    records::RecordCursor cursor(*document, records::AllRecords);
    ASSERT_TRUE(cursor.goTo(2));
    {
        Action action; // the disk has not seen this yet
        ASSERT_FALSE(setValue(cursor, {{}, fieldKeyByName(*document, "Nome")},
                              {TextType, {"Berta", {}, {}}, 0, document}));
        ASSERT_FALSE(action.commit());
    }
    const std::string text = maker::describe(*document);
    ASSERT_NE(text.find("Berta"), text.npos);
    for (const CopyKind kind : {CopyKind::AsItIs, CopyKind::Compacted}) {
        ASSERT_FALSE(saveCopy(*document, path("Copia.TB3"), kind));
        EXPECT_EQ(described("Copia.TB3"), text) << int(kind);
        Document &copy = *documentAt(path("Copia.TB3"));
        EXPECT_EQ(copy.recordCount(), 4);
        closeDocument(copy);
    }
}

TEST_F(Copies, KeepTheOrder) {
    using namespace records;
    const SortOrder order{{{{}, fieldKeyByName(*document, "Nome")}, SortField::Down, {}, false, {}}};
    for (const CopyKind kind : {CopyKind::AsItIs, CopyKind::Compacted}) {
        ASSERT_FALSE(sortRecords(*document, order));
        ASSERT_FALSE(saveCopy(*document, path("Copia.TB3"), kind));
        Document &copy = **openDocument(path("Copia.TB3"));
        EXPECT_EQ(sortState(copy), SortState::Sorted);
        EXPECT_EQ(recordsOf(copy, AllRecords), recordsOf(*document, AllRecords));
        closeDocument(copy);
    }
}

TEST_F(Copies, LeaveOutUnusedSpaceUnlessStopped) {
    {
        Action action;
        FileSlot slot = document->write();
        for (int i = 0; i < 40'000; ++i)
            ASSERT_TRUE(DBPut(slot, Key({201, i / 250, i % 250}), "x"));
        ASSERT_TRUE(DBBigPut(slot, Key({200}), Bytes(4'000'000, 'x')));
        ASSERT_FALSE(action.commit());
    }
    ASSERT_TRUE(DBFlushBuffers());
    {
        Action action;
        FileSlot slot = document->write();
        ASSERT_TRUE(DBDelete(slot, Key({200})));
        ASSERT_FALSE(action.commit());
    }
    ASSERT_TRUE(DBFlushBuffers());
    const int64_t size = QFileInfo(folder.filePath("Prova.TB3")).size();
    const QStringList files = QDir(folder.path()).entryList(QDir::Files | QDir::Hidden);
    answers.stopAt = size / 4096 + 10; // while it is compressed
    EXPECT_EQ(saveCopy(*document, path("Copia.TB3"), CopyKind::AsItIs).code, 1);
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files | QDir::Hidden), files);
    answers.stopAt = -1;
    const std::string text = maker::describe(*document);
    ASSERT_FALSE(saveCopy(*document, path("Copia.TB3"), CopyKind::AsItIs));
    EXPECT_LT(QFileInfo(folder.filePath("Copia.TB3")).size(), size / 2);
    EXPECT_EQ(described("Copia.TB3"), text);
}

TEST_F(Copies, AClonesRecordsAreItsOwn) {
    ASSERT_FALSE(saveCopy(*document, path("Clone.TB3"), CopyKind::Clone));
    make("Vuoto.TB3", Design);
    Document *reading =
        openDocument(path("Clone.TB3"), {.readOnly = true}).valueOr(nullptr); // nobody has opened it yet
    ASSERT_TRUE(reading);
    EXPECT_TRUE(reading->readOnly());
    EXPECT_FALSE(closeDocument(*reading));
    EXPECT_EQ(described("Clone.TB3"), described("Vuoto.TB3"));

    Document &clone = *documentAt(path("Clone.TB3"));
    EXPECT_EQ(clone.recordCount(), 0);
    EXPECT_EQ(itemKeys(clone, ItemStore::LayoutGraphics).size(), 1u); // the layout's picture
    const records::CatalogKey name{{}, fieldKeyByName(clone, "Nome")};
    Action action;
    records::RecordCursor cursor(clone, records::AllRecords);
    ASSERT_FALSE(addRecord(cursor));
    ASSERT_FALSE(setValue(cursor, name, {TextType, {"Zoe", {}, {}}, 0, &clone}));
    ASSERT_FALSE(endEdit(cursor));
    ASSERT_FALSE(action.commit());
    const Answer<records::RecordCursor> friends =
        records::RecordCursor::related(cursor, relationships(clone)[0].key);
    ASSERT_TRUE(friends); // by an index that the clone makes for itself
    EXPECT_EQ(friends->count(), 1);
}

TEST_F(Copies, TheyHaveWhatIsOpenNotWhatAnotherProgramPutInItsPlace) {
    const std::string text = maker::describe(*document);
    make("Altro.TB3", Design);
    QFile own(folder.filePath("Prova.TB3")), other(folder.filePath("Altro.TB3"));
    ASSERT_TRUE(other.open(QFile::ReadOnly) && own.open(QFile::WriteOnly));
    own.write(other.readAll());
    own.close();
    ASSERT_FALSE(saveCopy(*document, path("Copia.TB3"), CopyKind::AsItIs));
    EXPECT_EQ(described("Copia.TB3"), text);
}

TEST_F(Copies, ADamagedFileTakesNotThePlaceOfTheLastGoodOne) {
    {
        Action action;
        FileSlot slot = document->write();
        for (int i = 0; i < 5000; ++i)
            ASSERT_TRUE(DBPut(slot, Key({201, i / 250, i % 250}), Bytes(100, 'x')));
        ASSERT_FALSE(action.commit());
    }
    ASSERT_FALSE(saveCopy(*document, path("Copia.TB3"), CopyKind::AsItIs));
    const std::string good = described("Copia.TB3");
    closeDocument(*documentAt(path("Copia.TB3")));
    QFile file(folder.filePath("Prova.TB3"));
    ASSERT_TRUE(file.open(QFile::ReadWrite) && file.seek(file.size() / 2));
    file.write(QByteArray(20'000, 'x'));
    file.close();
    EXPECT_EQ(saveCopy(*document, path("Copia.TB3"), CopyKind::AsItIs).code, Fail::FileDamaged);
    EXPECT_EQ(described("Copia.TB3"), good);
}

TEST_F(Copies, HoldWhatTheFilesOwnDiskHasNoRoomFor) {
    const auto replace = [&](int old, int by) {
        Action action;
        FileSlot slot = document->write();
        return DBBigPut(slot, Key({by}), Bytes(2'000'000, 'x')) && !DBDelete(slot, Key({old})).failed() &&
               !action.commit() && DBFlushBuffers();
    };
    ASSERT_TRUE(replace(200, 201));
    rlimit former;
    getrlimit(RLIMIT_FSIZE, &former);
    const auto ignored = signal(SIGXFSZ, SIG_IGN);
    const rlimit full{3'000'000, former.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    const bool isSaved = replace(201, 202);
    const Failure failure = saveCopy(*document, path("Copia.TB3"), CopyKind::AsItIs);
    setrlimit(RLIMIT_FSIZE, &former);
    signal(SIGXFSZ, ignored);
    EXPECT_FALSE(isSaved);
    ASSERT_FALSE(failure);
    FileSlot copy = openDocument(path("Copia.TB3")).valueOr(document)->read();
    EXPECT_TRUE(DBKeyExists(copy, Key({202})));
}

TEST_F(Copies, WhatStandsThereStaysUntilTheCopyIsWhole) {
    QFile old(folder.filePath("Altro.TB3"));
    ASSERT_TRUE(old.open(QFile::WriteOnly));
    old.write("vecchio");
    old.close();
    const QStringList files = QDir(folder.path()).entryList(QDir::Files | QDir::Hidden);
    answers.stopAt = 2;
    EXPECT_EQ(saveCopy(*document, path("Altro.TB3"), CopyKind::AsItIs).code, 1);
    EXPECT_EQ(saveCopy(*document, path("Prova.TB3"), CopyKind::Clone).code, 800);
    EXPECT_NE(saveCopy(*document, path("niente/Altro.TB3"), CopyKind::Clone).code, 0);
    ASSERT_TRUE(old.open(QFile::ReadOnly));
    EXPECT_EQ(old.readAll(), "vecchio");
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files | QDir::Hidden), files);
}

} // namespace
} // namespace upkeep
