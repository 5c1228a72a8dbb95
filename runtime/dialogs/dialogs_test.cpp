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
