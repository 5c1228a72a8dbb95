// Two programs on one file. The other one is this test program again: it does what it is told in lines.
#include "platform/network/network.h"
#include "runtime/records/sorting.h"
#include "runtime/records/test_solution.h"
#include "runtime/sharing/messages.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QProcess>
#include <QSocketNotifier>

#include <gtest/gtest.h>

#include <iostream>
#include <random>
#include <set>
#include <thread>
#include <unistd.h>

using namespace records;
using namespace std::string_literals;

namespace {

constexpr char Secret[] = "segreta";

template <class Holds> bool soon(Holds holds, int milliseconds = 5000) {
    QElapsedTimer time;
    time.start();
    while (!holds()) {
        if (time.elapsed() > milliseconds) return false;
        QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
    }
    return true;
}

// A file as a user works in it: by the names of its fields, and by the numbers of its records.
class User {
public:
    explicit User(Document &document) : m_document(document), m_cursor(document, AllRecords) {}

    Document &document() { return m_document; }
    RecordCursor at(int number) {
        RecordCursor cursor(m_document, AllRecords);
        cursor.goTo(number);
        return cursor;
    }
    Text get(int number, const Text &field) {
        const Answer<FieldValue> value = getValue(at(number), key(field));
        return value            ? value->text.text
               : value.failed() ? "failure " + std::to_string(value.failure().code)
                                : "absent";
    }
    Failure set(int number, const Text &field, const Text &text) {
        Action action;
        RecordCursor cursor = at(number);
        if (Failure failure = setValue(cursor, key(field), value(text))) return failure;
        return action.commit();
    }
    // In the file, whatever the password is.
    Text stored(int number, const Text &field) {
        FileSlot file = m_document.read();
        Text text;
        return DBGet(file, placeOf(number, field), text) ? text : "none";
    }
    Failure force(int number, const Text &field, const Text &text) {
        Action action;
        FileSlot file = m_document.write();
        DBPut(file, placeOf(number, field), text);
        return action.commit();
    }
    Failure add(const Text &field, const Text &text) {
        Action action;
        RecordCursor cursor(m_document, AllRecords);
        if (Failure failure = addRecord(cursor)) return failure;
        if (Failure failure = setValue(cursor, key(field), value(text))) return failure;
        if (Failure failure = endEdit(cursor)) return failure;
        return action.commit();
    }
    Failure remove(int number) {
        Action action;
        RecordCursor cursor = at(number);
        if (Failure failure = deleteRecord(cursor)) return failure;
        return action.commit();
    }
    Failure enter(int number) { // and stays in it
        Action action;
        m_cursor = at(number);
        if (Failure failure = beginEdit(m_cursor)) return failure;
        return action.commit();
    }
    Failure leave() {
        Action action;
        if (Failure failure = endEdit(m_cursor)) return failure;
        return action.commit();
    }
    Failure usePassword(const Text &password) { return documents::usePassword(m_document, password); }
    Failure type(const Text &field, const Text &text) {
        Action action;
        if (Failure failure = setValue(m_cursor, key(field), value(text))) return failure;
        return action.commit();
    }
    Failure revert() {
        Action action;
        if (Failure failure = revertEdit(m_cursor)) return failure;
        return action.commit();
    }
    Text works(const Text &text) {
        formulas::Formula formula;
        if (formulas::compile(m_document, text, formula)) return "?";
        const Answer<FieldValue> value = workOut(at(1), formula.code);
        return value ? value->text.text : Text("absent");
    }
    Failure sort(const Text &field) {
        SortField by;
        by.field = key(field);
        return sortRecords(m_document, {by});
    }
    Failure find(int first, int second) {
        Action action;
        if (Failure failure = showFoundSet(m_document, {at(first).record(), at(second).record()}))
            return failure;
        return action.commit();
    }
    Text shown() {
        Text names;
        RecordCursor cursor(m_document, shownList(m_document));
        for (bool more = cursor.goTo(1); more; more = cursor.step(1))
            names += getValue(cursor, key("Nome")).valueOr({}).text.text + ",";
        return names;
    }
    int count() { return RecordCursor(m_document, AllRecords).count(); }
    // All that is shown, in one text.
    Text all() {
        Text all;
        RecordCursor cursor(m_document, AllRecords);
        for (bool more = cursor.goTo(1); more; more = cursor.step(1)) {
            for (const Bytes &field : fieldsInOrder(m_document)) {
                const Answer<FieldValue> value = getValue(cursor, {{}, field});
                all += (value ? value->text.text : Text("-")) + ";";
            }
            all += "|";
        }
        return all;
    }
    Failure change(std::mt19937 &random) {
        const auto any = [&](int below) { return int(random() % unsigned(below)); };
        const int number = count() ? 1 + any(count()) : 0, what = any(10);
        if (what < 2 || number == 0) return add("Numero", std::to_string(any(1000)));
        if (what == 2 && count() > 50) return remove(number);
        return what < 6 ? set(number, "Nome", "nome " + std::to_string(any(50)))
                        : set(number, "Numero", std::to_string(any(1000)));
    }

private:
    Bytes placeOf(int number, const Text &field) {
        return Key({RecordData}) + at(number).record() + key(field).field;
    }
    CatalogKey key(const Text &field) { return {{}, fieldKeyByName(m_document, field)}; }
    FieldValue value(const Text &text) {
        FieldValue made{TextType, {}, 0, &m_document};
        made.text.text = text;
        return made;
    }
    Document &m_document;
    RecordCursor m_cursor;
};

// Another one may have it in edit, or have deleted it.
bool mayFail(const Failure &failure) {
    return !failure || failure.code == Fail::RecordInUse || failure.code == Fail::NoRecord;
}

// What the other program does with a line.
Text follow(User &user, const Answers &answers, const QStringList &words) {
    const QString what = words.value(0);
    const int number = words.value(1).toInt();
    const Text second = words.value(2).toStdString(), third = words.value(3).toStdString();
    const auto told = [](const Failure &failure) { return std::to_string(failure.code) + failure.about; };
    if (what == "get") {
        soon([&] { return user.get(number, second).starts_with(third); });
        return user.get(number, second);
    }
    if (what == "count") {
        soon([&] { return user.count() == number; });
        return std::to_string(user.count());
    }
    if (what == "set") return told(user.set(number, second, third));
    if (what == "type") return told(user.type(words.value(1).toStdString(), second));
    if (what == "revert") return told(user.revert());
    if (what == "reports") {
        Text codes;
        for (const Failure &failure : answers.reports)
            codes += std::to_string(failure.code);
        return codes;
    }
    if (what == "works") return user.works(words.value(1).toStdString());
    if (what == "hear") {
        static Text heard;
        sharing::visits().told = [](const Text &, const Text &message) { heard = message; };
        soon([] { return !heard.empty(); });
        return heard;
    }
    if (what == "wait") {
        static bool closed;
        sharing::visits().closeWanted = [](int id, const Text &) {
            closed = !closeDocument(*documentById(id));
        };
        soon([] { return closed; });
        return closed ? "closed" : "open";
    }
    if (what == "hold") {
        const Action action;
        std::cout << "held" << std::endl; // behind the sign of an answer
        sleep(4);
        return "over";
    }
    if (what == "sort") return told(user.sort(words.value(1).toStdString()));
    if (what == "find") return told(user.find(number, words.value(2).toInt()));
    if (what == "shown") {
        soon([&] { return user.shown() == words.value(1).toStdString(); });
        return user.shown();
    }
    static std::optional<KeyLock> lock;
    if (what == "lock") {
        Answer<KeyLock> made = lockKey(user.document(), Key({LayoutKeys, 5, 1}), Fail::LayoutInUse);
        if (made) lock = std::move(*made);
        return told(made.failure());
    }
    if (what == "unlock") return lock.reset(), "0";
    static std::unique_ptr<Solution> own;
    if (what == "own") {
        own = std::make_unique<Solution>("Altro.TB3");
        own->data("Numero", NumberType);
        sharing::share(**own, true);
        return "tb3://" + sharing::address() + "/Altro.TB3";
    }
    if (what == "both") {
        User there(**own);
        for (int i = 0; i < number; ++i) {
            Action action;
            if (Failure failure = there.add("Numero", "2")) return told(failure);
            if (Failure failure = user.add("Numero", "2")) return told(failure);
            if (Failure failure = action.commit()) return told(failure);
        }
        return "0";
    }
    if (what == "renew") return told(changePassword(user.document(), words.value(1).toStdString(), second));
    if (what == "stored") return user.stored(number, second);
    if (what == "force") return told(user.force(number, second, third));
    if (what == "add") return told(user.add(words.value(1).toStdString(), second));
    if (what == "remove") return told(user.remove(number));
    if (what == "enter") return told(user.enter(number));
    if (what == "leave") return told(user.leave());
    if (what == "password") return told(user.usePassword(words.value(1).toStdString()));
    if (what == "all") {
        const Text wanted = second;
        soon([&] { return user.all() == wanted; }, 1000);
        return user.all();
    }
    if (what == "change") {
        std::mt19937 random{unsigned(words.value(2).toInt())};
        for (int i = 0; i < number; ++i)
            if (Failure failure = user.change(random); !mayFail(failure)) return told(failure);
        return "0";
    }
    return "?";
}

// Another program with the file of this one.
class Other {
public:
    explicit Other(const Text &file, const char *user = "Anna", const char *password = "",
                   const char *expected = "opened") {
        m_process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        m_process.start(
            QCoreApplication::applicationFilePath(),
            {"--gtest_filter=Partner.*", "--gtest_also_run_disabled_tests", "--gtest_brief=1",
             QString::fromStdString(file[0] == '/' ? file : "tb3://" + sharing::address() + "/" + file), user,
             password});
        EXPECT_EQ(answer(), expected);
    }
    ~Other() {
        m_process.closeWriteChannel();
        soon([&] { return m_process.state() == QProcess::NotRunning; });
        m_process.kill();
        m_process.waitForFinished();
    }
    void tell(const std::string &line) {
        m_process.write((line + "\n").c_str());
        m_process.waitForBytesWritten();
    }
    std::string answer(int milliseconds = 20000) {
        std::string line;
        soon(
            [&] {
                while (line.empty() && m_process.canReadLine())
                    if (const QByteArray read = m_process.readLine(); read.startsWith("> "))
                        line = read.mid(2).trimmed().toStdString();
                return !line.empty() || m_process.state() == QProcess::NotRunning;
            },
            milliseconds);
        return line;
    }
    std::string operator()(const std::string &line) {
        tell(line);
        return answer();
    }
    void kill() {
        m_process.kill();
        soon([&] { return m_process.state() == QProcess::NotRunning; });
    }

private:
    QProcess m_process;
};

struct Shared : Solution {
    Text works(const Text &formula) { return user.works(formula); }
    explicit Shared(int patience = 30) {
        name = data("Nome");
        number = data("Numero", NumberType);
        twice = calculation("Doppio", "Numero * 2");
        total = summary("Somma", 1, number);
        must(sharing::start({.password = Secret, .patience = patience}));
        sharing::share(*document, true);
    }
    ~Shared() { sharing::stop(); }
    CatalogKey name, number, twice, total;
    Answers answers;
    User user{*document};
};

} // namespace

TEST(Partner, DISABLED_DoesWhatItIsTold) {
    const QStringList arguments = QCoreApplication::arguments().last(3);
    documentSettings().userName = arguments[1].toStdString();
    documentSettings().passwordRounds = 1000;
    must(sharing::start({.password = Secret}));
    Answers answers;
    const Answer<Document *> document =
        openDocument(arguments[0].toStdString(), {.password = arguments[2].toStdString()});
    std::cout << "> "
              << (document ? "opened"
                           : "failure " + std::to_string(document.failure().code) + document.failure().about)
              << std::endl;
    if (!document) return;
    User user(**document);
    // It serves others while it waits for the next line.
    QSocketNotifier lines(0, QSocketNotifier::Read);
    QEventLoop loop;
    QObject::connect(&lines, &QSocketNotifier::activated, [&] {
        char bytes[500];
        const ssize_t size = read(0, bytes, sizeof bytes);
        if (size <= 0) return loop.quit();
        const QString line = QString::fromUtf8(bytes, int(size)).trimmed();
        std::cout << "> " << follow(user, answers, line.split(' ')) << std::endl;
    });
    loop.exec();
    if (!openDocuments().empty()) closeDocument(**document);
    sharing::stop();
}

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
    const Bytes layout = Key({LayoutKeys, 5, 1});
    EXPECT_EQ(other("lock"), "0");
    EXPECT_EQ(lockKey(*shared, layout, Fail::LayoutInUse).failure().about, "Anna");
    EXPECT_TRUE(lockKey(*shared, Key({LayoutKeys, 5, 2}), Fail::LayoutInUse));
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
    shared.calculation("Quanti", "Conteggio(Omonimi::Nome)", NumberType, FieldDefinition::Calculation);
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
        const Bytes place = Key({RecordData, 1, 1});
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
