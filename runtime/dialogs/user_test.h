// A user for tests of dialogs.
#pragma once

#include "platform/resources/store.h"
#include "runtime/dialogs/dialogs.h"

#include <QApplication>
#include <QTest>
#include <QTimer>
#include <gtest/gtest.h>

namespace dialogs {

inline QWidget *front() {
    return QApplication::activeModalWidget();
}

inline QWidget *item(int number) {
    return front()->findChild<QWidget *>(QString("item%1").arg(number));
}

inline void click(int number) {
    QTest::mouseClick(item(number), Qt::LeftButton, {}, QPoint(8, item(number)->height() / 2));
}

// Does one thing after another, each in whatever dialog is in front then. One that still waits for somebody
// long after the last is cancelled, and the test fails.
struct User {
    std::vector<std::function<void()>> doings;
    QTimer timer;
    int pause = 0; // the dialog gets the keys first
    static constexpr int Patience = 3000;

    explicit User(std::vector<std::function<void()>> doings) : doings(std::move(doings)) {
        QObject::connect(&timer, &QTimer::timeout, [this] {
            // On a busy machine the program may not have answered the former step yet.
            if (!front() || ++pause < (this->doings.empty() ? Patience : 3)) return;
            pause = 0;
            if (this->doings.empty()) {
                ADD_FAILURE() << "nobody answers " << front()->windowTitle().toStdString();
                front()->close();
                return;
            }
            const auto next = this->doings.front();
            this->doings.erase(this->doings.begin());
            next();
        });
        timer.start(20);
    }
    ~User() { EXPECT_TRUE(doings.empty()) << doings.size() << " left"; }
};

// The lines of a template without its head.
inline const DialogTemplate *makeTemplate(const char *lines) {
    static std::vector<std::unique_ptr<resources::Store>> all;
    all.push_back(std::make_unique<resources::Store>());
    all.back()->read("test", QString::fromUtf8("dialog 1 \"Prova\"\n") + QString::fromUtf8(lines));
    EXPECT_EQ(all.back()->mistakes, std::vector<std::string>());
    return &all.back()->dialogs[1];
}

} // namespace dialogs
