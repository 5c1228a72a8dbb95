// The program with a file of another one, as a person uses it. The other program is this test again, without
// windows.
#include "runtime/shell/program_test.h"

#include "runtime/sharing/sharing.h"

#include <QLabel>
#include <QListWidget>
#include <QProcess>
#include <QSocketNotifier>
#include <iostream>
#include <unistd.h>

using namespace shell;
using dialogs::User;

namespace {

constexpr const char *People = R"(
field Nome text
field Anni number
field Somma summary total Anni
layout Scheda
  body 300
    field Nome 10 10 200 18
    field Anni 10 40 100 18
    field Somma 10 70 100 18
layout Elenco list
  header 20
  body 20
    field Nome 10 1 200 18
table Nome | Anni
  Anna | 30
  Bruno | 40
  Carla | 50
)";

class Host {
public:
    Host() {
        m_process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        m_process.start(
            QCoreApplication::applicationFilePath(),
            {"--gtest_filter=HostProgram.*", "--gtest_also_run_disabled_tests", "--gtest_brief=1"});
        address = answer();
    }
    ~Host() {
        m_process.closeWriteChannel();
        m_process.waitForFinished(5000);
        m_process.kill();
        m_process.waitForFinished();
    }
    QString operator()(const QString &line) {
        m_process.write((line + "\n").toUtf8());
        return answer();
    }
    void kill() {
        m_process.kill();
        m_process.waitForFinished();
    }
    QString address;

private:
    QString answer() {
        QString line;
        EXPECT_TRUE(QTest::qWaitFor(
            [&] {
                while (line.isEmpty() && m_process.canReadLine())
                    if (const QString read = m_process.readLine(); read.startsWith("> "))
                        line = read.mid(2).trimmed();
                return !line.isEmpty();
            },
            20000));
        return line;
    }
    QProcess m_process;
};

struct Guest : Program {
    Guest() : Program(People) {
        EXPECT_FALSE(
            sharing::start({.host = "", .password = "segreta", .hosts = {host.address.toStdString()}}));
    }
    ~Guest() {
        end();
        sharing::stop();
    }
    void openHosted() {
        shell().open({"tb3://" + host.address + "/Comune.TB3"});
        settle();
    }
    Host host;
};

} // namespace

TEST(HostProgram, DISABLED_DoesWhatItIsTold) {
    QTemporaryDir folder;
    const std::string path = folder.filePath("Comune.TB3").toStdString();
    ASSERT_EQ(maker::make(People, path), "");
    documentSettings().userName = "Olga";
    dialogs::nobodyThere = true;
    ASSERT_FALSE(sharing::start({.password = "segreta"}));
    Document &document = **openDocument(path);
    sharing::share(document, true);
    std::cout << "> " << sharing::address() << std::endl;
    const auto follow = [&](const QStringList &words) -> Text {
        const CatalogKey field = findFieldByName(document, words.value(2).toStdString()).valueOr({});
        RecordCursor cursor(document, AllRecords);
        cursor.goTo(words.value(1).toInt());
        if (words[0] == "get") return getValue(cursor, field).valueOr({}).text.text;
        if (words[0] == "ask") return sharing::askToClose(document), "done";
        if (words[0] == "users") return std::to_string(sharing::guestsOf(document).size());
        Action action;
        if (words[0] == "layout") { // its first field goes elsewhere
            Layout layout = loadLayout(document, layoutNames(document).at(0).key).valueOr({});
            layout.objects.at(0).rect = {300, 10, 450, 28};
            Failure failure = saveLayout(document, layout);
            if (!failure) failure = action.commit();
            return std::to_string(failure.code);
        }
        FieldValue value{TextType, {}, 0, &document};
        value.text.text = words.value(3).toStdString();
        Failure failure = words[0] == "set"     ? setValue(cursor, field, value)
                          : words[0] == "enter" ? beginEdit(cursor)
                                                : deleteRecord(cursor);
        if (!failure) failure = action.commit();
        return std::to_string(failure.code);
    };
    // It serves others while it waits for the next line.
    QSocketNotifier lines(0, QSocketNotifier::Read);
    QEventLoop loop;
    QObject::connect(&lines, &QSocketNotifier::activated, [&] {
        char bytes[200];
        const ssize_t size = read(0, bytes, sizeof bytes);
        if (size <= 0) return loop.quit();
        std::cout << "> " << follow(QString::fromUtf8(bytes, int(size)).trimmed().split(' ')) << std::endl;
    });
    loop.exec();
    closeDocument(document, true);
    sharing::stop();
}

TEST(SharedFile, ShowsWhatOthersChangeWhileItIsOpen) {
    Guest guest;
    guest.openHosted();
    EXPECT_EQ(guest.document().title(), "Comune");
    EXPECT_EQ(guest.value("Nome"), "Anna");
    EXPECT_EQ(guest.value("Somma"), "120");
    EXPECT_EQ(guest.host("set 1 Anni 31"), "0");
    EXPECT_TRUE(QTest::qWaitFor([&] { return guest.value("Anni") == "31"; }));
    EXPECT_EQ(guest.value("Somma"), "121");
    // Typed here, seen there.
    guest.click("Nome");
    guest.key(Qt::Key_A, Qt::ControlModifier);
    guest.type("Dario");
    EXPECT_EQ(guest.host("set 1 Nome Elena"), "301"); // he is in it
    EXPECT_EQ(guest.host("set 2 Nome Elena"), "0");
    guest.key(Qt::Key_Enter);
    EXPECT_EQ(guest.host("get 1 Nome"), "Dario");
    // And the other way round: the alert names who is in the record.
    EXPECT_EQ(guest.host("enter 1 Nome"), "0");
    QString alert;
    {
        User user({[&] {
            for (const QLabel *label : dialogs::front()->findChildren<QLabel *>())
                alert += label->text();
            dialogs::click(1);
        }});
        guest.click("Nome");
    }
    EXPECT_TRUE(alert.contains("Olga")) << alert.toStdString();
    EXPECT_EQ(guest.value("Nome"), "Dario");
    const int16_t left = guest.window().placeOf({0, 1, 1}).left;
    EXPECT_EQ(guest.host("layout"), "0");
    EXPECT_TRUE(QTest::qWaitFor([&] { return guest.window().placeOf({0, 1, 1}).left > left + 100; }));
    EXPECT_EQ(guest.host("delete 3"), "0");
    EXPECT_TRUE(QTest::qWaitFor([&] { return guest.window().cursor().count() == 2; }));
}

TEST(SharedFile, IsFoundInTheDialogThatOpensFilesAndClosesWhenItsHostAsks) {
    Guest guest;
    {
        User user({[] {
            User inside({[] { dialogs::click(1); }});
            dialogs::click(1034);
        }});
        guest.choose(2, 22);
    }
    ASSERT_EQ(guest.document().path(), "tb3://" + guest.host.address.toStdString() + "/Comune.TB3");
    EXPECT_EQ(guest.host("users"), "1");
    {
        bool asked = false;
        User user({[&] {
            asked = true;
            dialogs::click(2); // not now
        }});
        guest.host("ask");
        EXPECT_TRUE(QTest::qWaitFor([&] { return asked; }, 20'000));
    }
    EXPECT_EQ(guest.host("users"), "1");
    guest.click("Nome");
    guest.type("X");
    {
        User user({[] { dialogs::click(1); }});
        guest.host("ask");
        EXPECT_TRUE(QTest::qWaitFor([&] { return guest.document().title() == "Prova"; }));
    }
    EXPECT_TRUE(QTest::qWaitFor([&] { return guest.host("users") == "0"; })); // it hears of it in its time
    EXPECT_EQ(guest.host("get 1 Nome"), "XAnna");
}

TEST(SharedFile, CanStillBeReadWhenItsHostIsGone) {
    Guest guest;
    {
        User user({[] { dialogs::click(1); }});
        guest.choose(Do::OpenFromHost.menu, Do::OpenFromHost.item);
    }
    ASSERT_EQ(guest.document().title(), "Comune");
    guest.click("Nome");
    guest.type("X");
    {
        bool told = false;
        User user({[&] {
            told = true;
            dialogs::click(1);
        }});
        guest.host.kill();
        EXPECT_TRUE(QTest::qWaitFor([&] { return told; }, 20'000));
    }
    EXPECT_EQ(guest.value("Nome"), "XAnna"); // what was typed is still there to be copied
    {
        User user({[] { dialogs::click(1); }}); // it can't be stored
        guest.key(Qt::Key_Enter);
    }
    EXPECT_EQ(guest.value("Nome"), "XAnna");
    {
        User user({[] { dialogs::click(1); }}); // to be agreed to
        guest.choose(Do::RevertRecord.menu, Do::RevertRecord.item);
    }
    EXPECT_EQ(guest.value("Nome"), "Anna");
    guest.choose(Do::Close.menu, Do::Close.item);
    EXPECT_EQ(guest.document().title(), "Prova");
}
