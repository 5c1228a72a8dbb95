#include "runtime/sharing/programs_test.h"

#include <unistd.h>

using namespace sharing;

namespace {

// What the host wanted; it may come before the line that asks for it.
Text heard;
int toClose = 0;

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
        soon([] { return !heard.empty(); });
        return heard;
    }
    if (what == "wait") {
        soon([] { return toClose != 0; });
        return toClose && !closeDocument(*documentById(toClose)) ? "closed" : "open";
    }
    if (what == "hold") {
        const Action action;
        std::cout << "held" << std::endl; // behind the sign of an answer
        sleep(4);
        return "over";
    }
    if (what == "replaceAll") return user.replaceAll(words.value(1).toStdString(), second);
    if (what == "removeAll") return user.removeAll();
    if (what == "index") return user.index(words.value(1).toStdString());
    if (what == "having") return user.having(words.value(1).toStdString(), second);
    if (what == "sort") return told(user.sort(words.value(1).toStdString()));
    if (what == "find") return told(user.find(number, words.value(2).toInt()));
    if (what == "shown") {
        soon([&] { return user.shown() == words.value(1).toStdString(); });
        return user.shown();
    }
    static std::optional<KeyLock> lock;
    if (what == "lock") {
        Answer<KeyLock> made = lockKey(user.document(), at::Layouts + Key({1}), Fail::LayoutInUse);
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
    if (what == "fill") return told(user.fill(number, second, std::stoi(third)));
    if (what == "size") {
        soon([&] { return user.sizeOf(number, second) == std::stoi(third); });
        return std::to_string(user.sizeOf(number, second));
    }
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

} // namespace

TEST(Partner, DISABLED_DoesWhatItIsTold) {
    const QStringList arguments = QCoreApplication::arguments().last(3);
    documentSettings().userName = arguments[1].toStdString();
    documentSettings().passwordRounds = 1000;
    manyRecords = 1000;
    recordsAtOnce = 700;
    sharing::visits().told = [](const Text &, const Text &message) { heard = message; };
    sharing::visits().closeWanted = [](int id, const Text &) { toClose = id; };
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
