#include "runtime/documents/items.h"
#include "runtime/records/finding.h"
#include "runtime/records/sorting.h"
#include "runtime/records/sortkeys.h"
#include "runtime/records/test_solution.h"
#include "runtime/records/walkvalues.h"

#include <QFile>
#include <gtest/gtest.h>

#include <numeric>
#include <random>

using namespace records;

namespace {

struct Quietly : Progress {
    int64_t stopAt = -1;
    bool step(int64_t done) override { return done != stopAt; }
};

struct Numbers : Solution {
    explicit Numbers(int count) : value(data("Valore", NumberType)), group(data("Gruppo")) {
        for (int at = 1; at <= count; ++at) {
            records.push_back(record({{value, std::to_string(at)}, {group, at % 2 ? "a" : "b"}}).record());
        }
    }
    std::string shown() const {
        std::string all;
        RecordCursor cursor(*document, shownList(*document));
        for (bool more = cursor.goTo(1); more; more = cursor.step(1))
            all += get(cursor, value);
        return all;
    }
    // The order that sorting by one field leaves: a page with an entry for each value.
    void sortByGroup() {
        Action action;
        FileSlot slot = document->lists();
        const Bytes page = Key({SortedList, 1});
        DBPut(slot, page + at::EndKey, {});
        for (size_t at = 0; at < records.size(); ++at)
            DBPutKey(slot, page + Key({at % 2 ? 11 : 10}) + records[at]);
        const Bytes entry = ByteWriter().u8(0).u8(1).pstr(group.field, 6).pstr("", 6).pstr("").bytes();
        DBPut(slot, at::SortFields + IdKey(1), entry);
        must(setSortState(*document, SortState::Sorted));
        must(action.commit());
    }
    CatalogKey value, group;
    std::vector<Bytes> records;
};

int act(const std::function<Failure()> &what) {
    Action action;
    if (const Failure failure = what()) return failure.code;
    must(action.commit());
    return 0;
}

} // namespace

TEST(Lists, FoundSetsOutlastTheirFile) {
    Numbers file(6);
    EXPECT_EQ(act([&] { return showFoundSet(*file, {file.records[4], file.records[0], file.records[2]}); }),
              0);
    EXPECT_EQ(file.shown(), "135");
    file.reopen();
    EXPECT_EQ(file.shown(), "135");
    EXPECT_EQ(act([&] { return showOmitted(*file); }), 0);
    EXPECT_EQ(file.shown(), "246");

    RecordCursor cursor(*file, shownList(*file));
    cursor.goTo(3);
    EXPECT_EQ(act([&] { return omitRecords(cursor, 2); }), 0);
    EXPECT_EQ(file.shown(), "2") << "from the last one it goes backwards";
    EXPECT_EQ(file.get(cursor, file.value), "2");
    EXPECT_EQ(act([&] { return addRecord(cursor); }), 0);
    EXPECT_EQ(cursor.number(), 2) << "a new record is shown";
    EXPECT_EQ(act([&] { return showAllRecords(*file); }), 0);
    EXPECT_EQ(file.shown(), "123456");
}

// The list of the file's records, changed while the file is closed.
TEST(Lists, OneThatIsDamagedIsNotShownAsIfItWereWhole) {
    constexpr int Many = 1500;
    TestDocument file;
    const std::string path = file.path();
    {
        Action action;
        FileSlot slot = file->write();
        for (int at = 0; at < Many; ++at) {
            Bytes record;
            ASSERT_TRUE(DBNewSerialKey(slot, record));
            ASSERT_TRUE(DBPutKey(slot, at::Records + record));
            ASSERT_TRUE(DBPutKey(slot, AllRecords + record));
            action.note({Change::Added, file->id(), record, {}});
        }
        must(action.commit());
    }
    const Bytes last = recordsOf(*file, AllRecords).back();
    must(closeDocument(*file));
    QFile whole(QString::fromStdString(path));
    ASSERT_TRUE(whole.open(QFile::ReadOnly));
    const QByteArray good = whole.readAll();
    whole.close();
    const auto write = [&](const QByteArray &bytes) {
        ASSERT_TRUE(whole.open(QFile::WriteOnly | QFile::Truncate));
        whole.write(bytes);
        whole.close();
    };
    const auto change = [&](const std::function<void(FileSlot &)> &how) {
        FileSlot slot;
        write(good);
        ASSERT_TRUE(DBOpenFile(slot, path, false));
        how(slot);
    };

    // As the file has the last entry: each element ends with two zeros.
    const QByteArray zeros(2, '\0'), entry = QByteArray::fromStdString(AllRecords.substr(1)) + zeros +
                                             QByteArray::fromStdString(last.substr(1)) + zeros;
    const auto place = good.lastIndexOf(entry);
    ASSERT_GT(place, 0);
    constexpr int Page = 4096;
    QByteArray withoutPage = good, withOtherKey = good;
    withoutPage.replace(place / Page * Page, Page, QByteArray(Page, '\0'));
    withOtherKey[place + entry.size() - 3] ^= 4;

    const auto refused = [&](const char *what) {
        for (const bool readOnly : {true, false}) {
            const int16_t code = openDocument(path, {readOnly}).failure().code;
            EXPECT_TRUE(code == Fail::FileDamaged || code == Fail::NoSolution) << what << code;
        }
    };
    write(withOtherKey);
    refused("a key ");
    change([&](FileSlot &slot) { DBDelete(slot, AllRecords + last); });
    refused("the count ");
    change([&](FileSlot &slot) {
        DBDelete(slot, AllRecords);
        DBDelete(slot, at::Records + last);
    });
    refused("a record without a list ");
    write(withoutPage);
    refused("a page ");
    for (const int page : {2, 3}) { // where the version is looked for
        QByteArray withoutStart = good;
        write(withoutStart.replace(page * Page, Page, QByteArray(Page, '\0')));
        refused("a page at its start ");
    }

    // Damaged while it is open: whoever asks again each time something is taken back comes to an end.
    struct Asks : Observer {
        explicit Asks(Document &document) : document(document) {}
        void changed(const std::vector<Change> &) override {
            counts.push_back(RecordCursor(document, AllRecords).count());
        }
        Document &document;
        std::vector<int> counts;
    };
    write(good);
    Document *open = openDocument(path, {true}).valueOr(nullptr);
    ASSERT_TRUE(open);
    ASSERT_TRUE(whole.open(QFile::ReadWrite));
    whole.write(withoutPage);
    whole.close();
    listChanged(*open, AllRecords);
    {
        Asks window(*open);
        {
            Action action;
            open->temporary();
        }
        EXPECT_EQ(window.counts, std::vector<int>{0});
    }
    closeDocument(*open, true);

    // None at all: some programs keep none.
    for (const bool readOnly : {true, false, true}) {
        if (readOnly) change([&](FileSlot &slot) { DBDelete(slot, AllRecords); });
        open = openDocument(path, {readOnly}).valueOr(nullptr);
        ASSERT_TRUE(open);
        EXPECT_EQ(RecordCursor(*open, AllRecords).count(), Many);
        must(closeDocument(*open));
    }
    EXPECT_TRUE(openDocument(path));
    closeDocument(*openDocuments().back());
}

TEST(Lists, ARecordThatTheFileHasLostIsNoEmptyOne) {
    Numbers file(4);
    RecordCursor lost(*file, AllRecords), deleted = lost, empty = lost;
    lost.place(file.records[0]);
    deleted.place(file.records[1]);
    RecordCursor second = deleted;
    EXPECT_EQ(act([&] { return deleteRecord(second); }), 0);
    EXPECT_EQ(act([&] { return addRecord(empty); }), 0);
    {
        Action action;
        FileSlot slot = file->write();
        ASSERT_TRUE(DBDelete(slot, at::Records + lost.record()));
        must(action.commit());
    }
    std::string told;
    databaseServices().reportFileFailure = [&](const std::string &path, int16_t) { told += path; };
    EXPECT_TRUE(must(getValue(empty, file.value)).isEmpty());
    EXPECT_TRUE(must(getValue(deleted, file.value)).isEmpty());
    EXPECT_EQ(told, "");
    EXPECT_EQ(getValue(lost, file.value).failure().code, Fail::FileDamaged);
    EXPECT_EQ(told, file->path());

    WalkValues values(*file, {file.value});
    std::vector<int16_t> codes;
    for (Walk walk(*file); walk.next();)
        codes.push_back(values.get(walk, 0).failure().code);
    EXPECT_EQ(codes, (std::vector<int16_t>{Fail::FileDamaged, 0, 0, 0}));
    databaseServices() = {};
}

TEST(Lists, ASortedWindowIsWalkedInItsOrder) {
    Numbers file(5);
    const CatalogKey sum = file.summary("Somma", 1, file.value), share = file.summary("Parte", 7, file.value);
    file.sortByGroup();
    EXPECT_EQ(file.shown(), "13524");
    RecordCursor cursor(*file, AllRecords);
    cursor.goTo(4);
    EXPECT_EQ(file.get(cursor, file.value), "2");
    EXPECT_EQ(file.get(cursor, sum), "15");
    EXPECT_EQ(must(getSummary(cursor, sum, file.group)).text.text, "6");
    EXPECT_EQ(must(getSummary(cursor, share, file.group)).text.text, ",4");
    EXPECT_EQ(must(getSummary(cursor, sum, file.value)).text.text, "") << "not sorted by it";
    EXPECT_EQ(act([&] { return writeRequests(*file, {Request()}); }), 0);
    RecordCursor request(*file, RequestList);
    request.goTo(1);
    EXPECT_EQ(must(getSummary(request, sum, {})).text.text, "") << "nor has a find request a sum";

    RecordCursor gone = cursor;
    EXPECT_EQ(act([&] { return deleteRecord(gone); }), 0);
    EXPECT_EQ(file.get(gone, file.value), "4");
    EXPECT_EQ(must(getSummary(gone, sum, file.group)).text.text, "4");
    EXPECT_EQ(act([&] { return addRecord(gone); }), 0);
    EXPECT_EQ(gone.number(), 5) << "last, until it is sorted again";
    EXPECT_EQ(sortState(*file), SortState::Changed);
    file.reopen();
    EXPECT_EQ(file.shown(), "1354");
    EXPECT_EQ(act([&] { return setSortState(*file, SortState::Unsorted); }), 0);
    EXPECT_EQ(file.shown(), "1345");
}

TEST(Lists, NewRecordsStandBehindTheOneShownInASortedWindow) {
    Numbers file(6);
    const CatalogKey running = file.summary("Fin qui", 1, file.value, 1);
    must(sortRecords(
        *file, {{file.group, SortField::Up, {}, false, {}}, {file.value, SortField::Down, {}, false, {}}}));
    EXPECT_EQ(file.shown(), "531642");
    RecordCursor cursor(*file, AllRecords);
    ASSERT_TRUE(cursor.goTo(6));
    EXPECT_EQ(file.get(cursor, running), "21");
    ASSERT_TRUE(cursor.goTo(2));
    const auto add = [&](Failure (*make)(RecordCursor &), const Text &number) {
        return act([&] {
            if (Failure failure = make(cursor)) return failure;
            if (Failure failure = setValue(cursor, file.value, file.Solution::value(number))) return failure;
            return endEdit(cursor);
        });
    };
    EXPECT_EQ(add(addRecord, "7"), 0);
    EXPECT_EQ(cursor.number(), 3);
    EXPECT_EQ(add(duplicateRecord, "8"), 0) << "the one before has other values now than its neighbours";
    EXPECT_EQ(file.shown(), "53781642");
    {
        Action givenUp;
        must(addRecord(cursor));
        EXPECT_EQ(cursor.number(), 5);
    }
    EXPECT_EQ(file.shown(), "53781642");
    RecordCursor last(*file, AllRecords);
    last.goTo(8);
    EXPECT_EQ(file.get(last, running), "36");
    EXPECT_EQ(sortState(*file), SortState::Changed);
    file.reopen();
    EXPECT_EQ(file.shown(), "53781642") << "the stored order is the same";
    cursor = RecordCursor(*file, AllRecords);
    cursor.goTo(4);
    EXPECT_EQ(add(addRecord, "9"), 0) << "found by the neighbour that is where it was";
    EXPECT_EQ(file.shown(), "537891642");
}

// Their order stays until they are sorted again.
TEST(Lists, NewRecordsFindTheirPlaceInFilesThatWereSortedByTheirFirstLetters) {
    Numbers file(3);
    const SortField by{file.group, SortField::Up, {}, false, {}};
    for (size_t at = 0; at < 3; ++at) {
        RecordCursor cursor(*file, AllRecords);
        cursor.place(file.records[at]);
        file.set(cursor, file.group, at < 2 ? Text(80, 'a') + char('z' - at) : "b");
    }
    {
        Action action;
        must(setSortOrder(*file, {by}));
        FileSlot slot = file->lists();
        const Bytes page = Key({SortedList, 1});
        DBPut(slot, page + at::EndKey, {});
        for (const Bytes &record : file.records)
            DBPutKey(slot, page + engine::element(SortKeys(*file, by).of(record)->substr(0, 60)) + record);
        must(setSortState(*file, SortState::Sorted));
        must(action.commit());
    }
    file.reopen();
    EXPECT_EQ(file.shown(), "123");
    RecordCursor cursor(*file, AllRecords);
    cursor.goTo(1);
    EXPECT_EQ(act([&] { return duplicateRecord(cursor); }), 0);
    EXPECT_EQ(file.shown(), "1213");
}

TEST(Lists, ASortedOrderIsTheSameInMemoryAndInTheFile) {
    Numbers file(12);
    const CatalogKey running = file.summary("Fin qui", 1, file.value, 1),
                     sum = file.summary("Somma", 1, file.value),
                     name = file.calculation("Nome", "Gruppo & 1", TextType, FieldDefinition::Calculation);
    CatalogKey by = file.group;
    std::mt19937 random(7);
    const auto any = [&](int below) { return int(random() % unsigned(below)); };
    const auto change = [&](RecordCursor &cursor) {
        switch (any(7)) {
        case 0:
            return addRecord(cursor);
        case 6: // from another file
            cursor = RecordCursor(*file, shownList(*file));
            return addRecord(cursor);
        case 1:
            return duplicateRecord(cursor);
        case 2:
            return cursor.count() > 6 ? deleteRecord(cursor) : Failure();
        case 3:
            return cursor.count() > 6 ? omitRecords(cursor, 1 + any(2)) : Failure();
        case 4:
            return setValue(cursor, file.group, file.Solution::value(Text(1, char('a' + any(4)))));
        default:
            return setValue(cursor, file.value, file.Solution::value(std::to_string(any(10))));
        }
    };
    for (int round = 0; round < 40; ++round) {
        if (any(4) == 0) {
            by = by == file.group ? name : file.group;
            must(sortRecords(
                *file, {{by, SortField::Up, {}, false, {}}, {file.value, SortField::Down, {}, false, {}}}));
        }
        for (int step = 0; step < 8; ++step) {
            RecordCursor cursor(*file, shownList(*file));
            cursor.goTo(1 + any(cursor.count()));
            file.get(cursor, running);
            must(getSummary(cursor, sum, by)); // its groups follow what changes
            Action action;
            must(change(cursor));
            must(endEdit(cursor));
            if (any(5) > 0) must(action.commit());
        }
        const auto sums = [&] {
            std::string all = file.shown() + ":";
            RecordCursor cursor(*file, shownList(*file));
            for (bool more = cursor.goTo(1); more; more = cursor.step(1))
                all += file.get(cursor, running) + "/" + must(getSummary(cursor, sum, by)).text.text + ",";
            return all;
        };
        const std::string before = sums();
        file.reopen();
        ASSERT_EQ(sums(), before) << round;
    }
}

TEST(Lists, TheRecordEnteredBeforeIsOneThatIsStillThere) {
    Numbers file(4);
    for (const int at : {0, 1, 2})
        setLastEntered(*file, file.records[size_t(at)]);
    const auto remove = [&](int at) {
        RecordCursor cursor(*file, AllRecords);
        cursor.place(file.records[size_t(at)]);
        return act([&] { return deleteRecord(cursor); });
    };
    EXPECT_EQ(remove(2), 0);
    setLastEntered(*file, file.records[3]);
    EXPECT_EQ(lastEntered(*file, true), file.records[1]);
    EXPECT_EQ(remove(1), 0);
    EXPECT_EQ(lastEntered(*file, true), "");
}

TEST(Lists, ARunGoesOnBehindARecordThatFails) {
    Numbers file(5);
    Quietly progress;
    const auto twice = [&](RecordCursor &cursor) -> Failure {
        const Text before = file.get(cursor, file.value);
        if (Failure failure = setValue(cursor, file.value, file.Solution::value(before + before)))
            return failure;
        return before == "3" ? Failure{507, {}, {}} : Failure();
    };
    const Answer<int> done = forEachRecord(*file, AllRecords, progress, twice);
    EXPECT_EQ(done.failure().code, 507);
    EXPECT_EQ(file.shown(), "112234455");
    progress.stopAt = 2;
    EXPECT_EQ(forEachRecord(*file, AllRecords, progress, twice).failure().code, 1);
    EXPECT_EQ(file.shown(), "1111222234455") << "what was done stays";
    progress.stopAt = -1;
    recordsAtOnce = 2;
    Deleted deleted;
    progress.stopAt = 3;
    EXPECT_EQ(deleteRecords(*file, AllRecords, progress, deleted).code, Fail::Stopped);
    EXPECT_EQ(deleted.count, 2);
    EXPECT_EQ(RecordCursor(*file, AllRecords).count(), 3);
    progress.stopAt = -1;
    must(deleteRecords(*file, AllRecords, progress, deleted));
    recordsAtOnce = 20'000;
    EXPECT_EQ(deleted.count, 5);
    EXPECT_EQ(file.shown(), "");
    EXPECT_EQ(file.record().record(), Key({6})) << "keys of deleted records do not come back";
}

TEST(Containers, AreKeptAsLongAsAValueNamesThem) {
    Solution file;
    const CatalogKey picture = file.data("Foto", ContainerType);
    Bytes key;
    {
        Action action;
        key = must(addItem(*file, ItemStore::ContainerValues, {{"PICT", "bytes"}}));
        must(action.commit());
    }
    const auto exists = [&] { return bool(readItem(*file, ItemStore::ContainerValues, key)); };
    const FieldValue content{ContainerType, {key, {}, {}}, 0, &*file}, nothing{ContainerType, {}, 0, &*file};
    RecordCursor cursor = file.record(), copy = cursor;
    EXPECT_EQ(act([&] { return setValue(cursor, picture, content); }), 0);
    EXPECT_EQ(act([&] { return releaseItem(*file, ItemStore::ContainerValues, key); }), 0);
    EXPECT_TRUE(exists());
    copy = cursor;
    EXPECT_EQ(act([&] {
                  Failure failure = duplicateRecord(copy);
                  return failure ? failure : endEdit(copy);
              }),
              0);
    EXPECT_EQ(act([&] { return deleteRecord(cursor); }), 0);
    EXPECT_TRUE(exists());
    EXPECT_EQ(act([&] { return beginEdit(copy); }), 0);
    EXPECT_EQ(act([&] { return setValue(copy, picture, nothing); }), 0);
    EXPECT_TRUE(exists()) << "the edit may still be given up";
    EXPECT_EQ(act([&] { return revertEdit(copy); }), 0);
    EXPECT_EQ(file.get(copy, picture), key);
    EXPECT_EQ(act([&] { return setValue(copy, picture, content); }), 0);
    EXPECT_TRUE(exists());
    EXPECT_EQ(act([&] { return setValue(copy, picture, nothing); }), 0);
    EXPECT_FALSE(exists());
    EXPECT_EQ(file.set(copy, picture, "testo"), 102);
}

TEST(Containers, ComeEmptyFromAFileThatHasLostWhatTheyHeld) {
    Solution file, other("Altro.TB3");
    const CatalogKey code = file.data("Codice"), picture = file.data("Foto", ContainerType),
                     wanted = other.data("Codice");
    FieldEntry entry = Solution::entry("Foto", FieldDefinition::Data, ContainerType, LooksUp);
    entry.lookup = {0, picture.field, other.relate("Foto", wanted, code, 0, file.document), ""};
    const CatalogKey taken = other.add(entry);
    FieldValue value;
    for (const char *name : {"a", "b"}) {
        const RecordCursor cursor = file.record({{code, name}});
        ASSERT_FALSE(storeContents({file->id(), cursor.record(), picture.field, 1}, Contents::picture(name)));
        value = must(getValue(cursor, picture));
    }
    RecordCursor order = other.record({{wanted, "a"}});
    const auto remove = [&](const Bytes &part) {
        Action action;
        FileSlot slot = file->write();
        EXPECT_TRUE(DBDelete(slot, at::Graphics + at::store::Items + value.text.text + part));
        must(action.commit());
    };
    remove(itemPartKey("PICT"));
    EXPECT_NE(act([&] { return setValue(order, taken, value); }), 0) << "it cannot be read";
    remove({});
    EXPECT_EQ(other.set(order, wanted, "b"), 0);
    EXPECT_NE(other.get(order, taken), "") << "an empty value is not copied";
    EXPECT_EQ(act([&] { return setValue(order, taken, value); }), 0);
    EXPECT_EQ(other.get(order, taken), "");
}

TEST(Containers, GiveEmbeddedObjectsToEachRecordOfItsOwn) {
    Solution file, other("Altro.TB3");
    const CatalogKey field = file.data("Oggetto", ContainerType, 0, 2),
                     there = other.data("Oggetto", ContainerType);
    const auto object = [](const char *bytes) { return Contents({{"EMBO", bytes}, {"META", "shown"}}); };
    const auto bytes = [](const RecordCursor &cursor, const CatalogKey &field) {
        const Answer<Contents> contents = contentsOf(must(getValue(cursor, field)));
        return contents ? *contents->part("EMBO") : "none";
    };
    RecordCursor cursor = file.record(), copy = cursor, abroad = other.record();
    const ContentPlace place{file->id(), cursor.record(), field.field, 2};
    const CatalogKey second{{}, field.field, 2};
    ASSERT_FALSE(storeContents(place, object("first")));
    EXPECT_EQ(act([&] { return duplicateRecord(copy); }), 0);
    EXPECT_EQ(act([&] { return setValue(abroad, there, must(getValue(cursor, second))); }), 0);
    EXPECT_NE(file.get(copy, second), file.get(cursor, second));
    EXPECT_EQ(itemKeys(*file, ItemStore::ContainerValues).size(), 2u);

    // Whether the record is being edited or not.
    ASSERT_FALSE(storeContents(place, object("second")));
    ASSERT_FALSE(storeContents({file->id(), copy.record(), field.field, 2}, object("third")));
    EXPECT_EQ(act([&] { return endEdit(copy); }), 0);
    EXPECT_EQ(bytes(cursor, second), "second");
    EXPECT_EQ(bytes(copy, second), "third");
    EXPECT_EQ(bytes(abroad, there), "first");
    EXPECT_EQ(itemKeys(*file, ItemStore::ContainerValues).size(), 2u);

    EXPECT_EQ(act([&] { return deleteRecord(cursor); }), 0);
    EXPECT_EQ(storeContents(place, object("late")).code, 101);
    EXPECT_EQ(storeContents({-1, {}, field.field, 1}, object("late")).code, 101);
    EXPECT_EQ(itemKeys(*file, ItemStore::ContainerValues).size(), 1u);
}
