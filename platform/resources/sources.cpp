#include "platform/resources/store.h"

#include <QDirIterator>
#include <QFile>
#include <QRegularExpression>
#include <functional>
#include <optional>
#include <set>

namespace resources {

namespace {

using Constants = std::map<QString, int>;

QRegularExpressionMatchIterator all(const char *pattern, const QString &text) {
    return QRegularExpression(pattern).globalMatch(text);
}

// "constexpr int AlertTexts = 13;" and the names of an enum; one without a number counts on from a numbered
// one.
void readConstants(const QString &source, Constants &constants) {
    for (auto part = all("\\b(?:constexpr|enum)\\b[^;]*;", source); part.hasNext();) {
        const QString text = part.next().captured();
        std::optional<int> last;
        for (auto name = all("(\\w+)(?:\\s*=\\s*(\\w+))?\\s*(?=[,;}])", text); name.hasNext();) {
            const auto found = name.next();
            bool plain = found.capturedLength(2) == 0 && last && text.startsWith("enum");
            const int value = plain ? *last + 1 : found.captured(2).toInt(&plain);
            last = plain ? std::optional(value) : std::nullopt;
            if (plain) constants[found.captured(1)] = value;
        }
    }
}

std::map<QString, QString> readSources(const QString &folder) { // without tests and comments
    std::map<QString, QString> sources;
    const QRegularExpression comment(R"re(("(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\])')|//[^\n]*)re");
    QDirIterator files(folder, {"*.cpp", "*.h"}, QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        QFile file(files.next());
        const bool isTest = file.fileName().endsWith("_test.cpp") || file.fileName().endsWith("_test.h");
        if (isTest || !file.open(QFile::ReadOnly)) continue;
        sources[file.fileName()] = QString::fromUtf8(file.readAll()).replace(comment, "\\1");
    }
    return sources;
}

// Whether there is such a resource. The second number is that of an item, where it is known.
struct Call {
    const char *pattern;
    std::function<bool(int, std::optional<int>)> exists;
};

std::vector<Call> calls() {
    static const Store &store = Store::get();
    const auto item = [](const auto &lists) {
        return [&lists](int list, std::optional<int> number) {
            const auto at = lists.find(list);
            return at != lists.end() && (!number || at->second.count(*number) > 0);
        };
    };
    const auto one = [](const auto &map) {
        return [&map](int number, std::optional<int>) { return map.count(number) > 0; };
    };
    return {{"GetIndString", item(store.lists)},
            {"GetIndPattern", item(store.patterns)},
            {"GetString", one(store.strings)},
            {"(?:GetDialog|Dialog(?: \\w+)?|alert|ask)", one(store.dialogs)},
            {"choose(?!\\(Do::)", // that one chooses a command
             [](int alert, std::optional<int>) {
                 return store.dialogs.count(alert) + store.errors.count(alert) > 0;
             }},
            {"GetMenu", one(store.menus)},
            {"GetPicture", [](int a, std::optional<int>) { return !GetPicture(a).isNull(); }},
            {"GetCursor", [](int a, std::optional<int>) { return HasCursor(a); }}};
}

} // namespace

void checkSources(const QString &folder, std::vector<std::string> &mistakes) {
    const std::map<QString, QString> sources = readSources(folder);
    Constants shared;
    for (const auto &[name, source] : sources)
        if (name.endsWith(".h")) readConstants(source, shared);
    for (const auto &[name, source] : sources) {
        Constants constants = shared;
        readConstants(source, constants); // its own count first
        const auto number = [&constants = constants](const QString &word) -> std::optional<int> {
            bool plain = false;
            const int value = word.toInt(&plain);
            if (plain) return value;
            const auto found = constants.find(word.section("::", -1));
            return found == constants.end() ? std::nullopt : std::optional(found->second);
        };
        for (const Call &call : calls())
            for (auto found =
                     all(qPrintable(QString("\\b%1\\(\\s*([\\w:]+)(?=[,)])(?:,\\s*([\\w:]+)(?=[,)]))?")
                                        .arg(call.pattern)),
                         source);
                 found.hasNext();) {
                const auto match = found.next();
                const std::optional<int> first = number(match.captured(1));
                if (first && !call.exists(*first, number(match.captured(2))))
                    mistakes.push_back(name.toStdString() + ": " + match.captured(0).toStdString() +
                                       ") has no resource");
            }
    }
}

void checkAlerts(const std::map<int, DialogTemplate> &alerts, const QString &folder,
                 std::vector<std::string> &mistakes) {
    const std::map<QString, QString> sources = readSources(folder);
    std::map<QString, int> words; // how often they stand in all sources
    std::set<int> asked;
    std::vector<std::pair<QString, int>> named;
    for (const auto &[name, source] : sources) {
        Constants own;
        readConstants(source, own);
        named.insert(named.end(), own.begin(), own.end());
        for (auto word = all("\\w+", source); word.hasNext();)
            ++words[word.next().captured()];
        for (auto number = all("(?:(\\w+) = )?(?<![\\w.])(\\d+)\\b", source); number.hasNext();) {
            const auto found = number.next();
            if (!own.count(found.captured(1))) asked.insert(found.captured(2).toInt());
        }
    }
    for (const auto &[name, value] : named)
        if (words[name] > 1) asked.insert(value);
    for (const auto &[code, alert] : alerts)
        if (!asked.count(code)) mistakes.push_back("error " + std::to_string(code) + ": nobody asks for it");
}

} // namespace resources
