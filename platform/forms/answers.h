// For tests: answers the questions of the program in place of a user, while it lives.
//
//     forms::Answers user;
//     user.answers = {forms::Answer::No};
//     ...
//     EXPECT_EQ(user.messages, QStringList{"Vuoi veramente...?"});
#pragma once

#include "platform/forms/forms.h"

namespace forms {

class Answers : public Questions {
public:
    Answers() : former_(setQuestions(this)) {}
    ~Answers() override { setQuestions(former_); }

    QStringList messages;  // shown so far
    QList<Answer> answers; // given in turn; then Yes to a question, Ok to a message
    QStringList files;     // given in turn to the file dialogs; then the empty text, cancelled
    bool printer = false;  // whether the printer dialog is confirmed

    Answer message(const QString &, const QString &text, Icon, bool yesNo) override {
        messages.append(text);
        return answers.isEmpty() ? (yesNo ? Answer::Yes : Answer::Ok) : answers.takeFirst();
    }
    QString openFile(QWidget *, const QString &, const QString &, const QString &) override {
        return nextFile();
    }
    QString saveFile(QWidget *, const QString &, const QString &, const QString &) override {
        return nextFile();
    }
    bool choosePrinter(QWidget *, QPrinter &) override { return printer; }

private:
    QString nextFile() { return files.isEmpty() ? QString() : files.takeFirst(); }
    Questions *former_;
};

} // namespace forms
