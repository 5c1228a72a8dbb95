// Two programs on one file, for tests. The other one is the test program again: it does what it is told in
// lines, see partner_test.cpp.
#pragma once

#include "platform/network/network.h"
#include "runtime/documents/questions.h"
#include "runtime/records/finding.h"
#include "runtime/records/matches.h"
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

namespace sharing {
using namespace records;

inline constexpr char Secret[] = "segreta";

template <class Holds> bool soon(Holds holds, int milliseconds = 15000) { // the machine may be busy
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
    Failure usePassword(const Text &password) { return documents::ApplyPassword(m_document, password); }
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
    // All records, as one long work; the answer tells how many.
    Text replaceAll(const Text &field, const Text &text) {
        int changed = 0;
        const Failure failure = replaceValues(m_document, AllRecords, key(field), {value(text)},
                                              *questions().progress(0, 0, true), changed);
        return std::to_string(changed) + ":" + std::to_string(failure.code);
    }
    Text removeAll() {
        Deleted deleted;
        const Failure failure =
            deleteRecords(m_document, AllRecords, *questions().progress(0, 0, true), deleted);
        return std::to_string(deleted.count) + ":" + std::to_string(deleted.inUse) + ":" +
               std::to_string(failure.code);
    }
    Text index(const Text &field) {
        wishIndex(m_document, key(field).field);
        while (makeWishedIndexes(25)) {
        }
        FieldDefinition definition;
        GetFieldDefinition(m_document, key(field).field, definition);
        return definition.indexFlags ? "made" : "none";
    }
    Text having(const Text &field, const Text &text) {
        return std::to_string(findRecords(m_document, {{{{key(field), text}}}}).valueOr({}).size());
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
    // A container's contents, of so many bytes.
    Failure fill(int number, const Text &field, int size) {
        const Contents contents({{"PICT", Bytes(size_t(size), 'x')}});
        return storeContents({m_document.id(), at(number).record(), key(field).field, 1}, contents);
    }
    int sizeOf(int number, const Text &field) {
        const Answer<FieldValue> value = getValue(at(number), key(field));
        const Answer<Contents> contents = value ? contentsOf(*value) : Answer<Contents>();
        return contents && contents->part("PICT") ? int(contents->part("PICT")->size()) : 0;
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
        return at::Records + at(number).record() + key(field).field;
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
inline bool mayFail(const Failure &failure) {
    return !failure || failure.code == Fail::RecordInUse || failure.code == Fail::NoRecord;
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

} // namespace sharing
