#include "runtime/documents/questions.h"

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
    std::string openFile(const Text &, const std::string &) override { return {}; }
    std::string saveFile(const Text &, const std::string &, const std::string &) override { return {}; }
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

std::string Answers::openFile(const Text &, const std::string &) {
    return next(files, std::string());
}

std::string Answers::saveFile(const Text &, const std::string &, const std::string &) {
    return next(files, std::string());
}

} // namespace documents
