#include "runtime/dialogs/user_test.h"
#include "runtime/documents/stepparameters.h"
#include "runtime/scripts/otherprograms_test.h"
#include "runtime/scripts/test_solution.h"
#include "runtime/services/mail.h"
#include "runtime/services/phone.h"
#include "runtime/services/services.h"

#include <QElapsedTimer>
#include <QLabel>
#include <QLocalServer>
#include <QLocalSocket>
#include <QProcess>
#include <QThread>
#include <fcntl.h>
#include <unistd.h>

namespace services {
namespace {

using scripts::Solution;

struct Services : testing::Test {
    scripts::OtherPrograms others;

    Services() {
        for (const char *name : {"xdg-open", "xdg-email", "sendmail", "lp", "nota"})
            others.make(name, "exit 0");
        qputenv("XDG_RUNTIME_DIR", others.folder.path().toLocal8Bit());
    }

    // Runs it, and tells what went wrong.
    static int16_t failureOf(Solution &solution, const char *script) {
        solution.answers.reports.clear();
        solution.run(script);
        return solution.answers.reports.empty() ? int16_t(0) : solution.answers.reports.back().code;
    }
    static void give(Solution &solution, const char *field, const QString &text) {
        Action action;
        RecordCursor record = solution.window().cursor();
        const CatalogKey key = findFieldByName(solution.document(), field).valueOr({});
        EXPECT_FALSE(setValue(record, key, {TextType, {toText(text), {}, {}}, 0, nullptr}));
        EXPECT_FALSE(action.commit());
    }
};

TEST_F(Services, OpenDocumentsAndStartProgramsButAskBeforeARecordDoes) {
    Solution solution(R"(
field Comando text
layout Scheda
  body 100
script Programma
  send message "nota /p \"due parole\""
script Manca
  send message "nonesiste x"
script Apri
  send message by Comando
script Stampa
  send message by Comando print
script Sito
  open address by Comando without dialog
record
  Comando: x
)");
    addServiceSteps();
    EXPECT_EQ(failureOf(solution, "Programma"), 0);
    EXPECT_EQ(others.got("nota"), "[/p][due parole]");
    EXPECT_EQ(failureOf(solution, "Manca"), Fail::NoFile);

    const QString document = others.file("due parole; rm x.txt");
    others.write("due parole; rm x.txt", "");
    const struct {
        const char *script;
        QString text;
        int16_t code;
        const char *program;
        QString got;
        bool asks = true;
    } cases[] = {
        {"Apri", document, 0, "xdg-open", document},
        {"Stampa", document, 0, "lp", "--][" + document},
        {"Apri", others.file("nota") + " a 'b'; c", 0, "nota", "a]['b';][c"},
        {"Apri", "nota a", Fail::NoFile, "", "", false}, // not from the path
        {"Apri", QString(515, 'a'), Fail::NoParameter, "", "", false},
        {"Sito", "www.esempio.it/citt\u00e0", 0, "xdg-open", "http://www.esempio.it/citt%C3%A0", false},
        {"Sito", "anna@esempio.it", 0, "xdg-open", "mailto:anna@esempio.it", false},
        {"Sito", "file:///etc/passwd", 0, "xdg-open", "file:///etc/passwd"},
        {"Sito", "/tmp/100% città.pdf", 0, "xdg-open", "file:///tmp/100%25%20citt%C3%A0.pdf"},
        {"Sito", "", Fail::NoParameter, "", "", false},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.text.toStdString());
        give(solution, "Comando", each.text);
        solution.answers.asked.clear();
        EXPECT_EQ(failureOf(solution, each.script), each.code);
        EXPECT_EQ(solution.answers.asked.size(),
                  size_t(each.asks) + (each.code != 0)); // and whether to go on
        const std::string expected = '[' + each.got.toStdString() + ']';
        EXPECT_TRUE(!*each.program || others.got(each.program) == expected) << expected;
        if (!each.asks) continue;
        solution.answers.choices = {2}; // no
        EXPECT_EQ(failureOf(solution, each.script), Fail::Stopped);
        EXPECT_FALSE(QFile::exists(others.file(QString(each.program) + ".got")));
    }
    others.make("xdg-open", "exit 3");
    give(solution, "Comando", document);
    EXPECT_EQ(failureOf(solution, "Apri"), Fail::NotAvailable);
}

TEST_F(Services, TellWhatNobodyAnsweredUnlessTheScriptHearsIt) {
    Solution solution(R"(
field Esito global text
layout Scheda
  body 100
script Sito
  open address "www.esempio.it" without dialog
script Ascolta
  capture errors on
  send command "x" to nessuno about niente
  set Esito = Stato (UltimoErrore)
  open address "www.esempio.it" without dialog
  set Esito = Esito & Stato (UltimoErrore)
record
)");
    addServiceSteps();
    others.make("xdg-open", "exit 3");
    const dialogs::People people;
    {
        std::string told;
        const dialogs::User user({[&] {
                                      for (const QLabel *label : dialogs::front()->findChildren<QLabel *>())
                                          told += label->text().toStdString();
                                      dialogs::click(1);
                                  },
                                  [] { dialogs::click(1); }}); // whether the script is to go on
        solution.run("Sito");
        EXPECT_NE(told.find("Apri indirizzo"), std::string::npos) << told;
    }
    solution.run("Ascolta");
    EXPECT_EQ(solution.value("Esito"), "35");
}

TEST_F(Services, StartProgramsBehindWhenTheyShould) {
    Solution solution(R"(
layout Scheda
  body 100
script Davanti
  send message "nota"
)");
    addServiceSteps();
    others.make("nota", "echo \"$DESKTOP_STARTUP_ID\" > \"$0.started\"");
    Step step;
    step.code = Step::SendMessage;
    for (const bool toFront : {true, false}) {
        step.parameters = toParameters(MessageParameters{.toFront = toFront,
                                                         .source = MessageParameters::Own,
                                                         .command = toText(others.file("nota") + " x")});
        Script script{scriptByName(solution.document(), "Prova"), "Prova", true, {step}};
        {
            Action action;
            ASSERT_FALSE(saveScript(solution.document(), script));
            ASSERT_FALSE(action.commit());
        }
        QFile::remove(others.file("nota.started"));
        solution.run("Prova");
        EXPECT_NE(others.got("nota"), "nothing");
        QFile started(others.file("nota.started"));
        QTRY_VERIFY_WITH_TIMEOUT(started.size() > 0, 5000);
        ASSERT_TRUE(started.open(QFile::ReadOnly));
        EXPECT_EQ(started.readAll().trimmed().endsWith("_TIME0"), !toFront);
    }
}

// As another program reads it: what stands in each part, one a line.
std::string readMail(const QString &path) {
    QProcess python;
    python.start("python3", {"-c", R"(
import email, email.policy, sys
mail = email.message_from_binary_file(open(sys.argv[1], 'rb'), policy=email.policy.default)
for head in ('To', 'Cc', 'Subject'):
    print(mail[head])
print(repr(mail.get_body().get_content()))
for part in mail.iter_attachments():
    print(part.get_filename(), len(part.get_content()), part.get_content_type())
print(mail.defects + [each for part in mail.walk() for each in part.defects])
)",
                             path});
    EXPECT_TRUE(python.waitForFinished());
    EXPECT_EQ(python.readAllStandardError().toStdString(), "");
    return python.readAllStandardOutput().toStdString();
}

TEST_F(Services, SendMailThatArrivesWhole) {
    Solution solution(R"(
field Email text
  repeats 2
field Oggetto text
layout Scheda
  body 100
script Tutti
  send mail to all Email cc "Rossi, Anna <anna@esempio.it>;Niccolò <n@esempio.it>" subject by Oggetto text "Città\n.\nfine" without dialog
script Mostra
  send mail to "a@b.it, \"e@f.it, Bar\" <c@d.it> ,Verdi, Dino <v@d.it>, x@e-f.it <x@e-f.it> / y@g.it-z@h.it e w@i.it" subject "Uno & due" text "Più\n<righe>"
script Nessuno
  send mail to " ; " text "Uno" without dialog
record
  Email: uno@esempio.it
  Email-2: due@esempio.it
record
  Email: tre@esempio.it
)");
    addServiceSteps();
    const QString subject = QString("Perché la fattura è già scaduta? ").repeated(4).trimmed();
    solution.window().goToRecord(1);
    give(solution, "Oggetto", subject + "\nBcc: spia@esempio.it");
    EXPECT_EQ(failureOf(solution, "Tutti"), 0);
    EXPECT_EQ(others.got("sendmail"), "[-t][-i]");
    EXPECT_EQ(readMail(others.file("sendmail.mail")),
              "uno@esempio.it, due@esempio.it, tre@esempio.it\n"
              "\"Rossi, Anna\" <anna@esempio.it>, Niccolò <n@esempio.it>\n" +
                  subject.toStdString() + " Bcc: spia@esempio.it\n'Città\\r\\n.\\r\\nfine'\n[]\n");

    EXPECT_EQ(failureOf(solution, "Mostra"), 0);
    EXPECT_EQ(others.got("xdg-open"), "[mailto:a@b.it,c@d.it,v@d.it,x@e-f.it,y@g.it,z@h.it,w@i.it"
                                      "?subject=Uno%20%26%20due&body=Pi%C3%B9%0D%0A%3Crighe%3E]");
    EXPECT_EQ(failureOf(solution, "Nessuno"), Fail::NoParameter);

    QDir(outbox()).removeRecursively();
    others.make("sendmail", "exit 75"); // it waits where the person finds it
    EXPECT_EQ(failureOf(solution, "Tutti"), Fail::MailWaits);
    const QStringList waiting = QDir(outbox()).entryList({"*.eml"});
    ASSERT_EQ(waiting.size(), 1);
    EXPECT_NE(readMail(outbox() + '/' + waiting[0]).find("fine"), std::string::npos);
    QFile draft(outbox() + '/' + waiting[0]);
    EXPECT_TRUE(draft.open(QFile::ReadOnly) && draft.readLine() == "X-Unsent: 1\n");
    QDir(outbox()).removeRecursively();
}

TEST_F(Services, KeepEachMailThatWaits) {
    constexpr int Mails = 47;
    Solution solution(
        "field N global number\nlayout Scheda\n  body 100\nscript Tutti\n  capture errors on\n  loop\n"
        "    set N = N + 1\n    send mail to \"a@b.it\" subject by N without dialog\n"
        "    exit loop if N = 47\nrecord\n");
    addServiceSteps();
    QFile::remove(others.file("sendmail"));
    QDir(outbox()).removeRecursively();
    solution.run("Tutti");
    const QStringList waiting = QDir(outbox()).entryList({"*.eml"}, QDir::Files, QDir::Name);
    ASSERT_EQ(waiting.size(), Mails);
    for (int i = 0; i < Mails; ++i) {
        QFile mail(outbox() + '/' + waiting[i]);
        ASSERT_TRUE(mail.open(QFile::ReadOnly));
        EXPECT_FALSE(mail.permissions() & (QFile::ReadGroup | QFile::ReadOther));
        EXPECT_TRUE(mail.readAll().contains("Subject: " + QByteArray::number(i + 1) + '\n'))
            << "in their order";
    }
    QDir(outbox()).removeRecursively();
}

// Some mail programs answer only when they are closed.
TEST_F(Services, GoOnWhileThePersonWritesTheMail) {
    Solution solution("layout Scheda\n  body 100\nscript Mostra\n  send mail to \"a@b.it\"\n");
    addServiceSteps();
    others.make("xdg-open", "exec sleep 60");
    QElapsedTimer timer;
    timer.start();
    EXPECT_EQ(failureOf(solution, "Mostra"), 0);
    EXPECT_LT(timer.elapsed(), 30'000);
    EXPECT_EQ(others.got("xdg-open"), "[mailto:a@b.it]");
    others.make("xdg-open", "exit 3"); // there is none
    EXPECT_EQ(failureOf(solution, "Mostra"), Fail::MailWaits);
    QDir(outbox()).removeRecursively();
}

TEST_F(Services, MailTheOpenSolutionWithWhatWasTypedLastAndToEachRow) {
    Solution solution(R"(
field Gruppo text
field Email text
field Volte global number
relationship Righe
  match Gruppo = Gruppo
layout Scheda
  body 200
    field Gruppo 10 10 100 18
    portal Righe 10 40 300 60 rows 3
      field Righe::Email 2 2 100 16
script Manda
  go to field Gruppo
  insert text " e amici"
  send mail to "a@b.it" file Prova.TB3
script Tutti
  go to field Righe::Email
  loop
    send mail to by Righe::Email file Prova.TB3
    set Volte = Volte + 1
    exit loop if Volte = 9
    go to row next or exit loop
table Gruppo | Email
  Soci | a@b.it
  Soci | c@d.it
  Soci | e@f.it
)");
    addServiceSteps();
    others.make("xdg-email", "echo \"${1%%\\?*}\" >> \"$0.to\"; cp \"${1#*attach=}\" \"$0.copy\"");
    EXPECT_EQ(failureOf(solution, "Tutti"), 0);
    QFile to(others.file("xdg-email.to")), copy(others.file("xdg-email.copy"));
    ASSERT_TRUE(to.open(QFile::ReadOnly));
    EXPECT_EQ(to.readAll().toStdString(), "mailto:a@b.it\nmailto:c@d.it\nmailto:e@f.it\n");
    EXPECT_EQ(failureOf(solution, "Manda"), 0);
    ASSERT_TRUE(copy.open(QFile::ReadOnly));
    EXPECT_TRUE(copy.readAll().contains("Soci e amici"));
}

TEST_F(Services, AttachAFileUnderItsName) {
    const QString path = others.file("Città \"due\".pdf");
    others.write("Città \"due\".pdf", QByteArray(100'000, '\x80'));
    const Answer<QByteArray> message = composed({{"a@b.it"}, {}, "", "Uno", path});
    ASSERT_TRUE(message);
    others.write("mail", *message);
    EXPECT_EQ(readMail(others.file("mail")),
              "a@b.it\nNone\nNone\n'Uno'\nCittà \"due\".pdf 100000 application/pdf\n[]\n");
    EXPECT_EQ(composed({{"a@b.it"}, {}, "", "", others.file("manca")}).failure().code, Fail::CannotOpenFile);

    // A person may send only when the solution has long written the next one there.
    others.make("xdg-email", "echo \"${1#*body=}\" >> \"$0.paths\"");
    const QByteArray temporary = qgetenv("TMPDIR");
    qputenv("TMPDIR", others.folder.path().toLocal8Bit());
    for (const char *customer : {"Anna", "Marino"}) {
        others.write("Ordini, due.pdf", customer);
        EXPECT_FALSE(sendMail({{"a@b.it"}, {}, "", "<b>5 < 6", others.file("Ordini, due.pdf")}, true));
    }
    temporary.isNull() ? qunsetenv("TMPDIR") : qputenv("TMPDIR", temporary);
    QFile attached(others.file("xdg-email.paths"));
    ASSERT_TRUE(attached.open(QFile::ReadOnly));
    for (const char *customer : {"Anna", "Marino"}) {
        const QString line = QUrl::fromPercentEncoding(attached.readLine().trimmed());
        EXPECT_EQ(line.section("&attach=", 0, 0), "< b>5 < 6") << "no tag, and no comma";
        QFile file(line.section("&attach=", 1));
        EXPECT_TRUE(file.open(QFile::ReadOnly) && file.fileName().endsWith("/Ordini  due.pdf"));
        EXPECT_EQ(file.readAll(), customer);
    }
}

TEST(Phone, DialsWhatPeopleWrite) {
    EXPECT_EQ(dialled("(02) PI-ZA 1;\r", false), "027421");
    EXPECT_EQ(dialled("+39 02/55", true), "+390255");
    for (const char *first : {"0039 0332/123456", "0332 / 123456", "02 1234567", "112"})
        for (const char *second : {"", "\n347 1234567", " ; 347 1234567"})
            EXPECT_EQ(dialled(QString(first) + second, true), QString(first).remove(' ').remove('/'))
                << second;
    for (const char *written : {"02 1234567 / 347 1234567", "Tel. 02/1234567 int. 3",
                                "Ufficio:\n02 1234567 (casa)", "02 1234567 o +39 347 1234567"})
        EXPECT_EQ(dialled(written, true), "021234567") << written;
    EXPECT_EQ(dialled("1-800-FLOWERS", true), "18003569377");
    EXPECT_EQ(dialled("AB-C", true), "222");
    const std::vector<DialPrefix> abroad{{"0", ""}, {"00", "+"}, {"", "9"}, {"02", "1"}, {"02", "3"}};
    EXPECT_EQ(withPrefixes("004112", abroad, true), "+4112");
    EXPECT_EQ(withPrefixes("0255", abroad, true), "355");
    EXPECT_EQ(withPrefixes("112", abroad, true), "9112");
    EXPECT_EQ(withPrefixes("112", {{"", ""}, {"1123", "4"}}, true), "112");
}

constexpr const char *Telephone = R"(
field Telefono text
relationship Altri
  match Telefono = Telefono
layout Scheda
  body 100
    field Telefono 10 10 200 18
script Chiama
  dial by Telefono without dialog
script Chiedi
  dial "1"
record
  Telefono: 02 555-ALT
)";

TEST_F(Services, DialByTheDesktopOrByAModem) {
    Solution solution(Telephone);
    addServiceSteps();
    storeDialSetting(DialSetting::UsesModem, "0");
    EXPECT_EQ(failureOf(solution, "Chiama"), 0);
    EXPECT_EQ(others.got("xdg-open"), "[tel:02555258]");

    storeDialSetting(DialSetting::UsesModem, "1");
    storeDialSetting(DialSetting::Port, others.file("nota")); // no line
    EXPECT_EQ(failureOf(solution, "Chiama"), Fail::NotAvailable);
    const int modem = posix_openpt(O_RDWR | O_NOCTTY);
    ASSERT_TRUE(modem >= 0 && grantpt(modem) == 0 && unlockpt(modem) == 0);
    storeDialSetting(DialSetting::Port, ptsname(modem));
    const dialogs::User user({[] { dialogs::click(1); }}); // has lifted the receiver
    EXPECT_EQ(failureOf(solution, "Chiama"), 0);
    std::string heard;
    for (char byte; read(modem, &byte, 1) == 1;)
        heard += byte; // until the line is closed
    EXPECT_EQ(heard, "ATQ0V1E1S0=0DT02555258\rATH0\r");
    close(modem);
    storeDialSetting(DialSetting::UsesModem, "0");
}

TEST_F(Services, DialFromThePortalsRow) {
    Solution solution(R"(
field Nome text
field Telefono text
relationship Numeri
  match Nome = Nome
layout Scheda
  body 200
    portal Numeri 10 10 300 80 rows 4
      field Numeri::Telefono 4 2 100 16
      button "Chiama" 200 2 60 16
        dial by Numeri::Telefono without dialog
table Nome | Telefono
  Anna | 111
  Anna | 222
  Anna | 333
)");
    addServiceSteps();
    const auto &objects = solution.window().layout().objects;
    const auto dials = [](const LayoutObject &object) {
        return object.kind == LayoutObject::GroupEnd && object.stepCode == Step::DialPhone;
    };
    const auto button = std::ranges::find_if(objects, dials);
    ASSERT_NE(button, objects.end());
    EXPECT_FALSE(pressButton(solution.window(), int(button - objects.begin()), 3));
    EXPECT_EQ(others.got("xdg-open"), "[tel:333]");
    EXPECT_EQ(pressButton(solution.window(), int(button - objects.begin()), 4).code, 0); // the empty row
    EXPECT_FALSE(QFile::exists(others.file("xdg-open.got")));
}

TEST_F(Services, AskForTheNumberAndItsField) {
    Solution solution(Telephone);
    addServiceSteps();
    const auto click = [](int item) { return [item] { dialogs::click(item); }; };
    {
        const dialogs::User user({click(3), click(1), click(1)});
        EXPECT_EQ(failureOf(solution, "Chiedi"), 0);
        EXPECT_EQ(others.got("xdg-open"), "[tel:02555258]");
    }
    const dialogs::User user({click(2)});
    EXPECT_EQ(failureOf(solution, "Chiedi"), Fail::Stopped);
}

TEST_F(Services, TalkToAnotherProgramUntilTheScriptEnds) {
    Solution solution(R"(
field Nome text
layout Scheda
  body 100
script Comandi
  send command "[Aggiorna]" to "Foglio 1" about "Fatture.ods"
  send command "[Stampa\nora]" to "foglio 1" about "fatture.ods"
  send command "[No]" to "Foglio 1" about "Altro.ods"
script Solo
  send command "[Aggiorna]" to Nessuno about "Fatture.ods"
record
  Nome: Anna
)");
    addServiceSteps();
    std::string heard;
    const std::unique_ptr<QThread> program(QThread::create([&heard, path = others.file("varelo-foglio_1")] {
        QLocalServer server;
        if (!server.listen(path)) return;
        for (int talks = 0; talks < 2 && server.waitForNewConnection(20'000); ++talks) {
            const std::unique_ptr<QLocalSocket> socket(server.nextPendingConnection());
            while (socket->canReadLine() || socket->waitForReadyRead(20'000)) {
                const QByteArray line = socket->readLine();
                heard += line.toStdString();
                socket->write(line.contains("[No]") ? "NO\n" : "OK\n");
                socket->waitForBytesWritten();
            }
            heard += "end\n";
        }
    }));
    program->start();
    while (!QFile::exists(others.file("varelo-foglio_1")))
        QThread::msleep(5);
    EXPECT_EQ(failureOf(solution, "Comandi"), Fail::NotAvailable); // the last one
    EXPECT_EQ(solution.answers.reports.size(), 1u);
    ASSERT_TRUE(program->wait(20'000)); // both talks have ended
    EXPECT_EQ(heard, "TOPIC Fatture.ods\nEXECUTE [Aggiorna]\nEXECUTE [Stampaora]\nend\n"
                     "TOPIC Altro.ods\nEXECUTE [No]\nend\n");
    EXPECT_EQ(failureOf(solution, "Solo"), Fail::NotAvailable);
}

} // namespace
} // namespace services
