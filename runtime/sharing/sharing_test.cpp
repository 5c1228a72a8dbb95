#include "runtime/sharing/messages.h"
#include "runtime/sharing/programs_test.h"

#include <gtest/gtest.h>

#include <set>
#include <thread>

using namespace sharing;
using namespace std::string_literals;

TEST(Sharing, EachSeesWhatTheOtherChanges) {
    Shared shared;
    shared.record({{shared.name, "Rossi"}, {shared.number, "21"}});
    Other other("Prova.TB3");
    EXPECT_EQ(other("get 1 Doppio 42"), "42");
    EXPECT_EQ(other("set 1 Numero 4"), "0");
    EXPECT_EQ(shared.user.get(1, "Doppio"), "8");
    EXPECT_FALSE(shared.user.set(1, "Nome", "Bianchi"));
    EXPECT_EQ(other("get 1 Nome Bianchi"), "Bianchi");
    EXPECT_EQ(other("add Numero 6"), "0");
    EXPECT_EQ(shared.user.count(), 2);
    EXPECT_EQ(shared->recordCount(), 2);
    EXPECT_EQ(shared.user.get(1, "Somma"), "10");
    EXPECT_FALSE(shared.user.remove(1));
    EXPECT_EQ(other("count 1"), "1");
    EXPECT_EQ(other("get 1 Somma 6"), "6");
}

TEST(Sharing, GuestsWorkOnManyRecordsAtOnce) {
    constexpr int Many = 2000; // more than the other program does at a time
    Shared shared;
    {
        Action action;
        FileSlot file = shared->write();
        std::vector<Bytes> all(Many);
        for (Bytes &record : all) {
            ASSERT_TRUE(DBNewSerialKey(file, record));
            action.note({Change::Added, shared->id(), record, {}});
            ASSERT_TRUE(DBPut(file, at::Records + record, Text()));
            ASSERT_TRUE(DBPut(file, at::Records + record + shared.name.field, Text("Rossi")));
        }
        must(writeList(*shared, AllRecords, all));
        must(action.commit());
    }
    Other other("Prova.TB3");
    EXPECT_EQ(other("index Nome"), "made");
    EXPECT_FALSE(shared.user.set(5, "Nome", "Verdi"));
    EXPECT_EQ(other("get 5 Nome Verdi"), "Verdi");
    EXPECT_EQ(other("having Nome Verdi"), "1");
    EXPECT_FALSE(shared.user.enter(3));
    EXPECT_EQ(other("replaceAll Numero 4"), "1999:301");
    EXPECT_EQ(shared.user.get(Many, "Doppio"), "8");
    EXPECT_EQ(shared.user.get(1, "Somma"), std::to_string(4 * (Many - 1)));
    EXPECT_EQ(other("removeAll"), "1999:1:0");
    EXPECT_EQ(shared.user.count(), 1);
    EXPECT_EQ(shared->recordCount(), 1);
    EXPECT_FALSE(shared.user.leave());
    EXPECT_EQ(other("having Nome Rossi"), "1");
}

TEST(Sharing, PicturesOfManyMegabytesTravelToo) {
    Shared shared;
    shared.data("Foto", ContainerType);
    for (const char *name : {"Rossi", "Verdi"})
        shared.record({{shared.name, name}});
    EXPECT_FALSE(shared.user.fill(1, "Foto", 3'000'000));
    Other other("Prova.TB3");
    EXPECT_EQ(other("size 1 Foto 3000000"), "3000000");
    EXPECT_EQ(other("fill 2 Foto 6000000"), "0");
    EXPECT_EQ(shared.user.sizeOf(2, "Foto"), 6'000'000);
    EXPECT_FALSE(shared.user.fill(1, "Foto", 5'000'000));
    EXPECT_EQ(other("size 1 Foto 5000000"), "5000000");
}

TEST(Sharing, ARecordInEditIsLockedForOthersUntilItsUserLeavesOrDies) {
    Shared shared;
    shared.record({{shared.name, "Rossi"}});
    shared.record({{shared.name, "Verdi"}});
    Other other("Prova.TB3");
    EXPECT_EQ(other("enter 1"), "0");
    const Failure refused = shared.user.set(1, "Nome", "Bianchi");
    EXPECT_EQ(refused.code, Fail::RecordInUse);
    EXPECT_EQ(refused.about, "Anna");
    EXPECT_EQ(shared.user.remove(1).code, Fail::RecordInUse);
    EXPECT_FALSE(shared.user.set(2, "Nome", "Bianchi"));
    EXPECT_EQ(other("leave"), "0");
    EXPECT_FALSE(shared.user.enter(1));
    EXPECT_EQ(other("set 1 Nome Neri").substr(0, 3), "301");
    EXPECT_FALSE(shared.user.leave());
    EXPECT_EQ(other("set 1 Nome Neri"), "0");
    const Bytes layout = at::Layouts + Key({1});
    EXPECT_EQ(other("lock"), "0");
    EXPECT_EQ(lockKey(*shared, layout, Fail::LayoutInUse).failure().about, "Anna");
    EXPECT_TRUE(lockKey(*shared, at::Layouts + Key({2}), Fail::LayoutInUse));
    EXPECT_EQ(other("unlock"), "0");
    {
        const Answer<KeyLock> lock = lockKey(*shared, layout, Fail::LayoutInUse);
        EXPECT_EQ(other("lock").substr(0, 4), "3401");
    }
    EXPECT_EQ(other("lock"), "0");
    EXPECT_EQ(other("enter 1"), "0");
    EXPECT_TRUE(shared.user.set(1, "Nome", "Bianchi"));
    other.kill();
    EXPECT_TRUE(soon([&] { return sharing::guestsOf(*shared).empty(); }));
    EXPECT_FALSE(shared.user.set(1, "Nome", "Bianchi"));
}

TEST(Sharing, WhenTheHostIsGoneTheEditStaysAndTheFileCanBeRead) {
    Shared shared;
    shared.record({{shared.name, "Rossi"}});
    Other other("Prova.TB3");
    EXPECT_EQ(other("enter 1"), "0");
    EXPECT_EQ(other("type Nome Verdi"), "0");
    sharing::share(*shared, false);
    EXPECT_EQ(other("leave"), "3952Prova");
    EXPECT_EQ(other("get 1 Nome Verdi"), "Verdi"); // still in edit
    EXPECT_EQ(other("revert"), "0");
    EXPECT_EQ(other("get 1 Nome Rossi"), "Rossi");
    EXPECT_EQ(other("set 1 Nome Neri"), "200");
    EXPECT_EQ(other("reports"), "3952");
    EXPECT_EQ(shared.user.get(1, "Nome"), "Rossi");
    EXPECT_FALSE(shared.user.set(1, "Nome", "Bianchi"));
    sharing::share(*shared, true);
    Other again("Prova.TB3");
    EXPECT_EQ(again("set 1 Nome Neri"), "0");
    sharing::stop();
    EXPECT_EQ(again("set 1 Nome Gialli"), "200"); // nothing can be written
    EXPECT_EQ(shared.user.get(1, "Nome"), "Neri");
}

TEST(Sharing, AFileInUseOpensFromItsHostWithTheFilesThatItNeeds) {
    Shared shared;
    Solution cities("Città.TB3");
    const CatalogKey code = cities.data("Codice"), city = cities.data("Nome");
    cities.record({{code, "Rossi"}, {city, "Torino"}});
    Relationship relation;
    relation.name = "Luoghi";
    relation.masterField = shared.name.field;
    relation.relatedField = code.field;
    {
        Action action;
        relation.file = must(addFileReference(*shared, cities->path()));
        must(addRelationship(*shared, relation));
        action.note({Change::Items, shared->id(), {}, {}});
        must(action.commit());
    }
    const CatalogKey place =
        shared.calculation("Luogo", "Luoghi::Nome", TextType, FieldDefinition::Calculation);
    shared.record({{shared.name, "Rossi"}});
    EXPECT_EQ(shared.get(shared.user.at(1), place), "Torino");
    sharing::share(*cities, true);
    EXPECT_EQ(sharing::hostedPlace(sharing::hostingRecord("Una soluzione dal nome molto lungo.TB3", "a:1")),
              "tb3://a:1/Una soluzione dal nome molto lu");
    EXPECT_EQ(sharing::hostedPlace(sharing::hostingRecord("", "a:1")), "");
    EXPECT_EQ(sharing::hostedPlace("\3abc"), "");

    Other other(shared->path());
    EXPECT_EQ(other("get 1 Luogo Torino"), "Torino");
    EXPECT_EQ(other("works Stato(ConteggioUtenti)&Stato(Multiutenza)"), "22");
    EXPECT_EQ(shared.works("Stato(ConteggioUtenti)&Stato(Multiutenza)"), "21");
    RecordCursor town(*cities, AllRecords);
    town.goTo(1);
    cities.set(town, city, "Asti");
    EXPECT_EQ(other("get 1 Luogo Asti"), "Asti");
}

TEST(Sharing, OthersAreAskedToCloseAFileBeforeItsHostDoes) {
    Shared shared;
    shared.record({{shared.name, "Rossi"}});
    const int id = shared->id();
    Other other("Prova.TB3");
    EXPECT_EQ(other("works 1"), "1");
    shared.answers.choices = {2};
    EXPECT_EQ(closeDocument(*shared).code, Fail::Stopped);
    EXPECT_EQ(other("set 1 Nome Verdi"), "0");
    other.tell("hear");
    sharing::tellGuests(*shared, "Pausa");
    EXPECT_EQ(other.answer(), "Pausa");
    shared.answers.choices = {1};
    other.tell("wait");
    EXPECT_FALSE(closeDocument(*shared));
    EXPECT_FALSE(documentById(id));
    EXPECT_EQ(other.answer(), "closed");
}

TEST(Sharing, TheHostHoldsGuestsToTheirPasswords) {
    Shared shared;
    shared.record({{shared.name, "Rossi"}, {shared.number, "5"}});
    const CatalogKey secret = shared.data("Segreto"), fixed = shared.data("Fisso");
    {
        Action action;
        documentSettings().passwordRounds = 1000;
        must(addPassword(*shared, "capo", AllPrivileges));
        const Bytes others = must(addGroup(*shared, "Altri")), chiefs = must(addGroup(*shared, "Capi"));
        must(addPassword(*shared, "scrive", PrivilegeOpen | PrivilegeEditRecords | PrivilegeCreateRecords,
                         {others}));
        must(addPassword(*shared, "legge", PrivilegeOpen, {others}));
        must(setFieldRule(*shared, secret.field, chiefs, FullAccess));
        must(setFieldRule(*shared, fixed.field, others, ReadOnlyAccess));
        action.note({Change::Items, shared->id(), {}, {}});
        must(action.commit());
    }
    RecordCursor first(*shared, AllRecords);
    first.goTo(1);
    shared.set(first, secret, "nascosto");
    shared.set(first, fixed, "fermo");

    Other("Prova.TB3", "Anna", "sbagliata", "failure 1Prova");
    Other writes("Prova.TB3", "Anna", "scrive");
    EXPECT_EQ(writes("set 1 Numero 7"), "0");
    EXPECT_EQ(writes("get 1 Fisso fermo"), "fermo");
    EXPECT_EQ(writes("get 1 Segreto failure"), "failure 202");
    EXPECT_EQ(writes("remove 1"), "200");
    EXPECT_EQ(writes("add Numero 8"), "0");
    EXPECT_EQ(shared.user.count(), 2);
    EXPECT_EQ(writes("stored 1 Segreto"), "none"); // not even in his copy
    // A program that does not care for rights:
    EXPECT_EQ(writes("force 1 Numero 9"), "0");
    EXPECT_EQ(writes("force 1 Fisso 9"), "200Prova");
    EXPECT_EQ(writes("force 1 Segreto 9"), "200Prova");
    // His own password he may change; the file stays sound, though he can't work out what proves it.
    EXPECT_EQ(writes("renew scrive penna"), "0");
    EXPECT_EQ(writes("renew penna capo"), "3851"); // it is another one's
    Other("Prova.TB3", "Anna", "scrive", "failure 1Prova");
    Other("Prova.TB3", "Anna", "penna");
    EXPECT_EQ(writes("password legge"), "0");
    EXPECT_EQ(writes("force 1 Numero 9"), "200Prova");
    EXPECT_EQ(shared.user.get(1, "Fisso"), "fermo");
    EXPECT_EQ(writes("password capo"), "0");
    EXPECT_EQ(writes("get 1 Segreto nascosto"), "nascosto");
    EXPECT_EQ(writes("force 1 Segreto 9"), "0");
    writes.kill();
    EXPECT_TRUE(soon([&] { return sharing::guestsOf(*shared).empty(); }));
    shared.reopen({.password = "penna"}); // not damaged
}

TEST(Sharing, AllShowTheSameAfterManyChangesAtOnce) {
    Shared shared;
    const CatalogKey serial = shared.data("Codice", NumberType, EntersSerial);
    shared.relate("Omonimi", shared.name, shared.name); // asks the index, which all of them keep
    shared.unstored("Quanti", "Conteggio(Omonimi::Nome)");
    const int changes = qEnvironmentVariableIntValue("SHARING_TEST_CHANGES") ?: 300;
    std::set<Text> serials;
    {
        Other anna("Prova.TB3"), bruno("Prova.TB3", "Bruno");
        Other killed("Prova.TB3", "Carla");
        killed.tell("change 1000000 4");
        anna.tell("change " + std::to_string(changes) + " 1");
        bruno.tell("change " + std::to_string(changes) + " 2");
        std::mt19937 random(3);
        for (int i = 0; i < changes / 10; ++i) {
            const Failure failure = shared.user.change(random);
            EXPECT_TRUE(mayFail(failure)) << failure.code;
            QCoreApplication::processEvents();
            if (i == changes / 20) killed.kill(); // whatever he was at
        }
        EXPECT_EQ(anna.answer(600'000), "0");
        EXPECT_EQ(bruno.answer(600'000), "0");
        const Text all = shared.user.all();
        EXPECT_GT(all.size(), 100u);
        EXPECT_EQ(anna("all"), all);
        EXPECT_EQ(bruno("all"), all);
    }
    const int count = shared.user.count();
    for (int number = 1; number <= count; ++number)
        serials.insert(shared.user.get(number, "Codice"));
    EXPECT_EQ(int(serials.size()), count); // nobody got the same one
    EXPECT_EQ(shared->recordCount(), count);
    EXPECT_EQ(engine::verify(shared->read().cursor), engine::kOk);
    const std::string path = shared->path();
    ASSERT_FALSE(closeDocument(*shared));
    Mended mended;
    EXPECT_FALSE(mendFile(path, mended));
    EXPECT_EQ(mended.records + mended.values + mended.entries + mended.lost + mended.doubtful, 0);
    EXPECT_EQ(mended.notes, std::vector<Text>());
}

// What others add and delete comes into what is shown, and goes from it; a found set stays what was found.
TEST(Sharing, EachHasAFoundSetAndAnOrderOfHisOwn) {
    Shared shared;
    for (const char *name : {"Verdi", "Bianchi", "Rossi", "Neri"})
        shared.record({{shared.name, name}});
    {
        Other other("Prova.TB3");
        EXPECT_EQ(other("sort Nome"), "0");
        EXPECT_EQ(other("shown Bianchi,Neri,Rossi,Verdi,"), "Bianchi,Neri,Rossi,Verdi,");
        EXPECT_EQ(shared.user.shown(), "Verdi,Bianchi,Rossi,Neri,");
        EXPECT_FALSE(shared.user.remove(3));
        EXPECT_FALSE(shared.user.add("Nome", "Aldi"));
        EXPECT_EQ(other("shown Bianchi,Neri,Verdi,Aldi,"),
                  "Bianchi,Neri,Verdi,Aldi,"); // at the end, until it is sorted again
        EXPECT_EQ(other("find 1 3"), "0");
        EXPECT_FALSE(shared.user.sort("Nome"));
        EXPECT_EQ(other("remove 1"), "0");
        EXPECT_EQ(other("shown Bianchi,"), "Bianchi,");
        EXPECT_EQ(shared.user.shown(), "Aldi,Bianchi,Neri,");
        EXPECT_EQ(other("add Nome Gialli"), "0");
        EXPECT_EQ(shared.user.shown(), "Aldi,Bianchi,Neri,Gialli,");
        EXPECT_EQ(other("shown Bianchi,"), "Bianchi,");
    }
    shared.reopen();
    EXPECT_EQ(User(*shared).shown(), "Aldi,Bianchi,Neri,Gialli,");
}

TEST(Sharing, DamagedRequestsHarmNeitherTheFileNorOthers) {
    Shared shared;
    for (const char *name : {"Rossi", "Verdi", "Neri"})
        shared.record({{shared.name, name}, {shared.number, "1"}});
    Other other("Prova.TB3");
    const int rounds = qEnvironmentVariableIntValue("SHARING_TEST_ROUNDS") ?: 15;
    std::mt19937 random(5);
    const auto any = [&](size_t below) { return random() % below; };
    const auto send = [&](network::Connection &connection) {
        using namespace sharing;
        const Bytes place = at::Records + Key({1, 1});
        Message open(Say::Open), read(Say::ReadOn), commit(Say::Commit);
        open.pstr("Prova.TB3").u8(0).u16(1).u32(0);
        read.u32(uint32_t(any(300))).u32(uint32_t(place.size())).raw(place);
        commit.u8(1).u32(uint32_t(any(300)));
        commit.large("\0\0\0\0\0\3a\0\0\0\0\0\3abc"s); // [a] becomes "abc"
        write(commit, std::vector<Bytes>{place});
        write(commit, std::vector<Change>{{Change::Added, 0, Key({1}), {}}});
        for (const Message &message :
             {open, read, Message(Say::Turn), commit, open, Message(Say::Turn), commit}) {
            Bytes sent = message.bytes();
            for (size_t damage = any(3); damage > 0; --damage) {
                const size_t at = any(sent.size());
                if (any(2))
                    sent[at] = char(random());
                else
                    sent.resize(at + 1);
            }
            if (!connection.send(sent)) return;
        }
        network::Connection::wait({&connection}, 5);
        while (connection.next()) {
        }
    };
    std::atomic<bool> done = false;
    std::thread attacker([&, address = sharing::address()] {
        for (int round = 0; round < rounds; ++round) {
            const auto connection = network::Connection::to(address, Secret);
            for (int i = 0; connection && i < 50 && connection->isOpen(); ++i)
                send(*connection);
        }
        done = true;
    });
    EXPECT_TRUE(soon([&] { return done.load(); }, 120'000));
    attacker.join();
    EXPECT_EQ(other("set 2 Nome Gialli"), "0");
    EXPECT_EQ(shared.user.get(2, "Nome"), "Gialli");
    EXPECT_EQ(shared.user.count(), 3);
    EXPECT_EQ(other("all"), shared.user.all());
    EXPECT_EQ(engine::verify(shared->read().cursor), engine::kOk);
}

TEST(Sharing, TwoHostsThatUseEachOthersFilesDoNotWaitForEver) {
    Shared shared;
    Other other("Prova.TB3");
    const std::string place = other("own");
    Document *theirs = openDocument(place).valueOr(nullptr);
    ASSERT_TRUE(theirs) << place;
    User there(*theirs);
    other.tell("both 60");
    for (int i = 0; i < 60; ++i) {
        Action action;
        EXPECT_FALSE(shared.user.add("Numero", "1"));
        EXPECT_FALSE(there.add("Numero", "1"));
        EXPECT_FALSE(action.commit());
    }
    EXPECT_EQ(other.answer(60'000), "0");
    EXPECT_TRUE(soon([&] { return there.count() == 120; }));
    EXPECT_EQ(shared.user.count(), 120);
    EXPECT_EQ(other("count 120"), "120");
    EXPECT_FALSE(closeDocument(*theirs));
}

TEST(Sharing, WhoeverHoldsTheTurnAndSaysNothingLosesIt) {
    Shared shared(2);
    shared.record({{shared.name, "Rossi"}});
    Other other("Prova.TB3");
    other.tell("hold");
    EXPECT_EQ(other.answer(), "held");
    QElapsedTimer time;
    time.start();
    shared.answers.stopAt = 0; // the user does not want to wait
    EXPECT_EQ(shared.user.set(1, "Nome", "Verdi").code, Fail::Stopped);
    shared.answers.stopAt = -1;
    EXPECT_FALSE(shared.user.set(1, "Nome", "Verdi"));
    EXPECT_GT(time.elapsed(), 500);
    EXPECT_TRUE(sharing::guestsOf(*shared).empty());
}
