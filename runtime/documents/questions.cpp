#include "runtime/documents/questions.h"

#include "runtime/documents/missing.h"

#include <QStringList>

namespace documents {
namespace {

struct Unstopped : Progress {
    bool step(int64_t) override { return true; }
};

// Without a person: failures are kept by their callers' answers, and nothing is agreed to.
struct Nobody : Questions {
    void report(const Failure &) override {}
    bool confirm(int, const std::vector<Text> &) override { return false; }
    int choose(int, const std::vector<Text> &) override { return 0; }
    std::optional<Text> ask(int, const Text &, const std::vector<Text> &) override { return {}; }
    std::unique_ptr<Progress> progress(int, int64_t, bool) override { return std::make_unique<Unstopped>(); }
    bool file(FileRequest &) override { return false; }
};

Questions *&current() {
    static Nobody nobody;
    static Questions *questions = &nobody;
    return questions;
}

template <class T> T next(std::vector<T> &given, T otherwise) {
    if (given.empty()) return otherwise;
    T first = std::move(given.front());
    given.erase(given.begin());
    return first;
}

struct Stopping : Progress {
    explicit Stopping(int64_t at) : at(at) {}
    bool step(int64_t done) override { return at < 0 || done < at; }
    int64_t at;
};

} // namespace

Questions &questions() {
    return *current();
}

QuestionsScope::QuestionsScope(Questions &answering) : m_former(std::exchange(current(), &answering)) {}

QuestionsScope::~QuestionsScope() {
    current() = m_former;
}

void withoutAsking(const std::function<void()> &work) {
    Nobody nobody;
    const QuestionsScope scope(nobody);
    const auto before = std::exchange(doesScriptHearOfFiles, [] { return true; });
    work();
    doesScriptHearOfFiles = before;
}

void Answers::report(const Failure &failure) {
    reports.push_back(failure);
}

bool Answers::confirm(int code, const std::vector<Text> &) {
    asked.push_back(code);
    return next(choices, 1) == 1;
}

int Answers::choose(int alert, const std::vector<Text> &) {
    asked.push_back(alert);
    return next(choices, 1);
}

std::optional<Text> Answers::ask(int dialog, const Text &, const std::vector<Text> &) {
    asked.push_back(dialog);
    return next(texts, std::optional<Text>());
}

std::unique_ptr<Progress> Answers::progress(int, int64_t, bool) {
    return std::make_unique<Stopping>(stopAt);
}

bool Answers::file(FileRequest &request) {
    const std::string chosen = next(files, std::string());
    if (!chosen.empty()) request.path = QString::fromStdString(chosen);
    return !chosen.empty();
}

// ---- The usual file dialogs

namespace {

// "Soluzioni (*.TB3);;Tutti i file (*)"
std::vector<FileRequest::Type> typesOf(const std::string &filter) {
    std::vector<FileRequest::Type> types;
    for (const QString &each : QString::fromStdString(filter).split(";;", Qt::SkipEmptyParts)) {
        const qsizetype open = each.lastIndexOf('('), close = each.lastIndexOf(')');
        if (open > 0 && close > open)
            types.push_back({each.left(open).trimmed(), each.mid(open + 1, close - open - 1)});
    }
    return types;
}

std::string askFile(Questions &questions, bool save, const Text &title, const std::string &proposed,
                    const std::string &filter) {
    FileRequest request;
    request.save = save;
    request.prompt = toQString(title);
    request.path = QString::fromStdString(proposed);
    request.types = typesOf(filter);
    return questions.file(request) ? request.path.toStdString() : std::string();
}

} // namespace

std::string Questions::openFile(const Text &title, const std::string &filter) {
    return askFile(*this, false, title, {}, filter);
}

std::string Questions::saveFile(const Text &title, const std::string &proposed, const std::string &filter) {
    return askFile(*this, true, title, proposed, filter);
}

} // namespace documents
