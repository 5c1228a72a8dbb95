#include "platform/resources/store.h"
#include "platform/toolbox/filedialogs.h"
#include "runtime/dialogs/dialogs.h"

#include <QApplication>
#include <QLabel>
#include <QLineEdit>
#include <QTest>
#include <QTimer>
#include <gtest/gtest.h>

using namespace dialogs;

namespace {

QWidget *front() {
    return QApplication::activeModalWidget();
}

QWidget *item(int number) {
    return front()->findChild<QWidget *>(QString("item%1").arg(number));
}

void click(int number) {
    QTest::mouseClick(item(number), Qt::LeftButton);
}

// What the user does, one thing after another, each in whatever dialog is in front then.
struct User {
    std::vector<std::function<void()>> doings;
    QTimer timer;

    explicit User(std::vector<std::function<void()>> doings) : doings(std::move(doings)) {
        QObject::connect(&timer, &QTimer::timeout, [this] {
            if (!front() || this->doings.empty()) return;
            const auto next = this->doings.front();
            this->doings.erase(this->doings.begin());
            next();
        });
        timer.start(20);
    }
    ~User() { EXPECT_TRUE(doings.empty()) << doings.size() << " left"; }
};

QString alertText() {
    for (const QLabel *label : front()->findChildren<QLabel *>())
        if (!label->text().isEmpty()) return label->text();
    return {};
}

} // namespace

TEST(Dialogs, ANumberOutOfItsRangeIsToldAndTheDialogStays) {
    Dialog dialog(5041);
    dialog.setRange(2, 1, 100);
    dialog.setText(2, "7");
    QString told;
    bool selected = false;
    User user({[] { QTest::keyClicks(item(2), "250"); }, [] { QTest::keyClick(item(2), Qt::Key_Return); },
               [&] {
                   told = alertText();
                   QTest::keyClick(front(), Qt::Key_Return);
               },
               [&] {
                   selected = static_cast<QLineEdit *>(item(2))->selectedText() == "250";
                   QTest::keyClicks(item(2), "42");
                   QTest::keyClick(item(2), Qt::Key_Return);
               }});
    while (dialog.next() != 1) {
    }
    EXPECT_TRUE(told.contains("1") && told.contains("100")) << told.toStdString();
    EXPECT_TRUE(selected);
    EXPECT_EQ(dialog.number(2), 42);
}

TEST(Dialogs, PeopleAnswerQuestions) {
    People people;
    User user({[] {
                   EXPECT_EQ(static_cast<QLineEdit *>(item(2))->selectedText(), "Rossi");
                   QTest::keyClicks(item(2), "Verdi");
                   click(1);
               },
               [] { QTest::keyClick(front(), Qt::Key_Escape); }});
    EXPECT_EQ(questions().ask(5041, "Rossi"), "Verdi");
    EXPECT_EQ(questions().choose(18096, {"1", "^0"}), 1);
    EXPECT_FALSE(isDialogUp());
}

TEST(Dialogs, FailuresAreToldInFullSentences) {
    People people;
    std::vector<QString> told;
    const auto close = [&] {
        told.push_back(alertText());
        QTest::keyClick(front(), Qt::Key_Return);
    };
    {
        User user({close, close, close, close});
        questions().report({807, {}, "Vini & ^0"});
        questions().report({807, {}, {}});
        questions().report({1, {}, {}});
        questions().report({0, {}, {}});
        questions().report({-43, {}, "Vini"}); // the engine's own
        countBeforeNextReport(1561, 3);
        questions().report({2002, {}, {}});
    }
    ASSERT_EQ(told.size(), 4u);
    EXPECT_TRUE(told[0].startsWith("Il file “Vini & ^0” non")) << told[0].toStdString();
    EXPECT_TRUE(told[1].startsWith("Il file non")) << told[1].toStdString();
    EXPECT_TRUE(told[2].contains("“Vini” non si trova")) << told[2].toStdString();
    EXPECT_TRUE(told[3].startsWith("3 record")) << told[3].toStdString();
}

TEST(Dialogs, AScriptThatCapturesErrorsHearsThemInPlaceOfTheUser) {
    People people;
    struct Script {
        Script() { scriptErrors() = {.running = true, .captured = true}; }
        ~Script() { scriptErrors() = {}; }
    } script;
    int told = 0;
    {
        User user({[&] {
            ++told;
            QTest::keyClick(front(), Qt::Key_Escape);
        }});
        questions().report({803, {}, {}});
        EXPECT_EQ(told, 0);
        EXPECT_EQ(scriptErrors().last, 803);
        questions().report({802, {}, {}}); // nobody may miss it
        EXPECT_EQ(scriptErrors().last, 802);
    }
    EXPECT_EQ(told, 1);
    questions().report({2005, {}, {}});
    EXPECT_EQ(scriptErrors().last, 101);
    questions().report({1, {}, {}});
    EXPECT_EQ(scriptErrors().last, 101) << "stopping does not hide the error before it";
    EXPECT_EQ(askFindFailed(401), FindFailed::Continue);
    EXPECT_EQ(scriptErrors().last, 401);
}

TEST(Dialogs, WhatIsAgreedToIsAskedWithItsOwnButtons) {
    People people;
    User user({[] { click(1); }, [] { QTest::keyClick(front(), Qt::Key_Escape); }, [] { click(2); },
               [] { click(2); }, [] { click(1); }});
    EXPECT_TRUE(questions().confirm(3302));
    EXPECT_FALSE(questions().confirm(3302));
    EXPECT_EQ(questions().choose(3501, {{}, "Nome"}), 2);
    Refusal refusal{{503, {}, {}}, "Anno", "1900", "2000", {}, true, true};
    EXPECT_EQ(askRefused(refusal), Refused::Edit);
    EXPECT_EQ(askRefused(refusal), Refused::Accept);
}
