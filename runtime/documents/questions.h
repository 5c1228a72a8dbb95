// What the program asks a person, and tells one. Dialogs answer; tests answer in their place, and without
// either nothing is shown: confirmations are then refused.
#pragma once

#include "platform/toolbox/filedialogs.h"
#include "runtime/documents/answer.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace documents {

// Shown while long work goes on, after a moment. step() repaints and looks for Escape; no command can come
// in.
class Progress {
public:
    virtual ~Progress() = default;
    virtual bool step(int64_t done) = 0; // false: the user wants it to stop
};

class Questions {
public:
    virtual ~Questions() = default;
    virtual void report(const Failure &failure) = 0; // a script that captures errors only notes it
    // A question with the text of an alert's number: true when the user agrees.
    virtual bool confirm(int code, const std::vector<Text> &texts = {}) = 0;
    // An alert with several buttons: the one chosen, from 1; 0 when it could not be shown or was cancelled.
    virtual int choose(int alert, const std::vector<Text> &texts = {}) = 0;
    // A text typed into a dialog, a password for example; absent when cancelled.
    virtual std::optional<Text> ask(int dialog, const Text &proposed = {},
                                    const std::vector<Text> &texts = {}) = 0;
    virtual std::unique_ptr<Progress> progress(int title, int64_t total, bool mayStop) = 0;
    // A file dialog, with controls of its own where the request has some. False when cancelled: then the
    // request is as it was.
    virtual bool file(FileRequest &request) = 0;

    // The usual ones. Paths of this machine in UTF-8; empty when cancelled. `filter` as in "Soluzioni
    // (*.TB3)".
    std::string openFile(const Text &title, const std::string &filter);
    std::string saveFile(const Text &title, const std::string &proposed, const std::string &filter);
};

Questions &questions();

// Takes the questions while it lives.
class QuestionsScope {
public:
    explicit QuestionsScope(Questions &answering);
    ~QuestionsScope();
    QuestionsScope(const QuestionsScope &) = delete;
    QuestionsScope &operator=(const QuestionsScope &) = delete;

private:
    Questions *m_former;
};

// For tests: answers in place of a user, and keeps what was told.
class Answers : public Questions {
public:
    std::vector<Failure> reports;
    std::vector<int> asked;                 // numbers of confirmations, choices and questions, in turn
    std::vector<int> choices;               // given in turn to choose() and confirm(); then 1
    std::vector<std::optional<Text>> texts; // given in turn to ask(); then cancelled
    std::vector<std::string> files;         // given in turn to the file dialogs; then cancelled
    int64_t stopAt = -1;                    // progress stops there

    void report(const Failure &failure) override;
    bool confirm(int code, const std::vector<Text> &texts) override;
    int choose(int alert, const std::vector<Text> &texts) override;
    std::optional<Text> ask(int dialog, const Text &proposed, const std::vector<Text> &texts) override;
    std::unique_ptr<Progress> progress(int title, int64_t total, bool mayStop) override;
    bool file(FileRequest &request) override;

private:
    QuestionsScope m_scope{*this};
};

} // namespace documents
