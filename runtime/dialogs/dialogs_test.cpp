#include "platform/toolbox/events.h"
#include "runtime/dialogs/user_test.h"
#include "runtime/documents/action.h"

#include <QClipboard>
#include <QLabel>
#include <QLineEdit>
#include <QMainWindow>
#include <QTabBar>
#include <QWindow>

using namespace dialogs;

namespace {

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

TEST(Dialogs, TheEndOfAPastedLineStaysOutOfANameOrPassword) {
    People people;
    const auto paste = [](int number, const char *text) {
        return [=] {
            QApplication::clipboard()->setText(text);
            QTest::keyClick(item(number), Qt::Key_V, Qt::ControlModifier);
            click(1);
        };
    };
    User user({paste(3, "segreta\r\n"), paste(2, "uno\ndue\n"), [] { click(1); }, paste(3, "uno\n")});
    EXPECT_EQ(questions().ask(523), "segreta");
    EXPECT_EQ(questions().ask(5041), "uno\rdue");
    EXPECT_EQ(questions().ask(5041, "Caro\r"), "Caro\r") << "nobody touched it";
    EXPECT_EQ(questions().ask(5019), "uno\r") << "several lines";
}

TEST(Dialogs, ReturnBeginsALineAndWithCtrlAcceptsTheLines) {
    People people;
    User user({[] {
        for (const QLabel *label : front()->findChildren<QLabel *>())
            EXPECT_TRUE(label->buddy() || !label->text().contains('&'))
                << "it shows " << label->text().toStdString();
        QTest::keyClick(item(3), Qt::Key_End, Qt::ControlModifier);
        QTest::keyClick(item(3), Qt::Key_Return);
        QTest::keyClicks(item(3), "due");
        QTest::keyClick(item(3), Qt::Key_Return, Qt::ControlModifier);
    }});
    EXPECT_EQ(questions().ask(5019, "uno"), "uno\rdue");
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
        questions().report(Failure(Fail::SomeRecordsInUse).told(1561, "3"));
    }
    ASSERT_EQ(told.size(), 4u);
    EXPECT_TRUE(told[0].startsWith("Il file “Vini & ^0” non")) << told[0].toStdString();
    EXPECT_TRUE(told[1].startsWith("Il file non")) << told[1].toStdString();
    EXPECT_TRUE(told[2].contains("“Vini” non si trova")) << told[2].toStdString();
    EXPECT_TRUE(told[3].startsWith("3 record")) << told[3].toStdString();
}

TEST(Dialogs, AScriptThatCapturesErrorsHearsThemInPlaceOfTheUser) {
    People people;
    ScriptErrors script;
    script.running = script.captured = true;
    int told = 0;
    {
        User user({[&] {
            ++told;
            QTest::keyClick(front(), Qt::Key_Escape);
        }});
        questions().report({803, {}, {}});
        EXPECT_EQ(told, 0);
        EXPECT_EQ(script.last, 803);
        questions().report({802, {}, {}}); // nobody may miss it
        EXPECT_EQ(script.last, 802);
    }
    EXPECT_EQ(told, 1);
    questions().report({2005, {}, {}});
    EXPECT_EQ(script.last, 101);
    questions().report({1, {}, {}});
    EXPECT_EQ(script.last, 101) << "stopping does not hide the error before it";
    EXPECT_EQ(askFindFailed(401), FindFailed::Continue);
    EXPECT_EQ(script.last, 401);
}

TEST(Dialogs, EscapeEndsAScriptThatFoundNothingOnlyWhereItMayBeStopped) {
    ScriptErrors script;
    script.running = true;
    for (const bool mayStop : {true, false}) {
        script.mayStop = mayStop;
        User user({[] { QTest::keyClick(front(), Qt::Key_Escape); }});
        EXPECT_EQ(askFindFailed(401), mayStop ? FindFailed::Cancel : FindFailed::Change);
        EXPECT_EQ(std::exchange(script.ended, false), mayStop);
    }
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

TEST(Dialogs, ReturnGivesTheUsualAnswerAlsoWhereItsButtonStandsLast) {
    struct Gnome : QProxyStyle {
        int styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget,
                      QStyleHintReturn *result) const override {
            return hint == SH_DialogButtonLayout ? int(QDialogButtonBox::GnomeLayout)
                                                 : QProxyStyle::styleHint(hint, option, widget, result);
        }
    };
    QApplication::setStyle(new Gnome);
    People people;
    const auto enter = [] { QTest::keyClick(front()->windowHandle(), Qt::Key_Return); };
    User user({enter, enter});
    EXPECT_EQ(questions().choose(3501, {{}, "Nome"}), 1);
    EXPECT_EQ(askRefused({{503, {}, {}}, "Anno", "1900", "2000", {}, false, true}), Refused::Edit);
    QApplication::setStyle(new QProxyStyle);
}

TEST(Dialogs, AnUndecidedItemHasNoValueUntilItIsGivenOne) {
    Dialog dialog(makeTemplate(R"(edit 20 8
edit 21 8
check 22 "Attivo"
radio 23 "Su"
radio 24 "Giù"
popup 25
palette 26
button 1 "OK"
button 2 "Annulla"
)"));
    const int all[] = {20, 21, 22, 23, 24, 25, 26};
    dialog.setRange(20, 1, 9);
    dialog.setNumber(20, 5);
    dialog.setChecked(22);
    dialog.setChecked(23);
    dialog.setChoices(25, {"Uno", "Due"});
    dialog.setColours(26, Black);
    for (const int item : all)
        EXPECT_FALSE(dialog.isUndecided(item)) << item;
    for (const int item : all)
        dialog.setUndecided(item);
    for (const int item : all) {
        EXPECT_TRUE(dialog.isUndecided(item)) << item;
        EXPECT_FALSE(dialog.checked(item)) << item;
    }
    User user({[] { click(1); }, [] { QTest::keyClicks(item(20), "7"); }, [] { click(22); },
               [] { click(24); }, [] { QTest::keyClick(item(25), Qt::Key_Down); }, [] { click(1); }});
    EXPECT_EQ(dialog.next(), 1) << "no number is none out of its range";
    while (dialog.next() != 1) {
    }
    EXPECT_EQ(dialog.number(20), 7);
    EXPECT_TRUE(dialog.isUndecided(21));
    EXPECT_TRUE(dialog.checked(22) && dialog.checked(24) && !dialog.checked(23));
    EXPECT_EQ(dialog.choice(25), 1);
    EXPECT_TRUE(dialog.isUndecided(26));
}

TEST(Dialogs, EveryKindOfItemAnswersByItsNumber) {
    Dialog dialog(makeTemplate(R"(tabs 20
page "Uno"
edit 21 20
edit 22 20 3
check 23 "Attivo"
check 24 "^0"
radio 25 "Su"
radio 26 "Giù"
end
page "Due"
popup 27
user 28 40 20
end
end
button 1 "OK"
button 2 "Annulla"
)"),
                  {"A & B"});
    dialog.setMaxLength(21, 4);
    dialog.makeExclusive(23, 24);
    dialog.setChecked(25);
    dialog.setChoices(27, {"Uno", {"Due", false}, "-", "Tre"}, 1);
    EXPECT_EQ(dialog.text(24), "^0");
    int leaving = 0;
    dialog.setMayLeave(20, [&](int page) { return page == 0 && ++leaving == 2; });
    const auto turn = [] { QTest::keyClick(item(20)->findChild<QTabBar *>(), Qt::Key_Right); };
    User user({[] { QTest::keyClicks(item(21), "uno"); },
               [] {
                   QTest::keyClicks(item(22), "a");
                   QTest::keyClick(item(22), Qt::Key_Return);
                   QTest::keyClicks(item(22), "b");
               },
               [] { click(23); }, [] { click(24); }, [] { click(26); },
               turn, // refused
               turn, [] { QTest::keyClick(item(27), Qt::Key_Down); }, [] { click(28); },
               [] { QTest::keyClick(front(), Qt::Key_Escape); }});
    std::vector<int> hits;
    do
        hits.push_back(dialog.next());
    while (hits.back() != 2);
    hits.erase(std::unique(hits.begin(), hits.end()), hits.end());
    EXPECT_EQ(hits, (std::vector<int>{21, 22, 23, 24, 26, 20, 27, 28, 2}));
    EXPECT_EQ(dialog.text(21), "uno");
    EXPECT_TRUE(dialog.changed(21));
    EXPECT_EQ(dialog.text(22), "a\rb");
    EXPECT_FALSE(dialog.checked(23)) << "the other one excludes it";
    EXPECT_TRUE(dialog.checked(24));
    EXPECT_EQ(dialog.radio(25, 26), 26);
    EXPECT_EQ(leaving, 2);
    EXPECT_EQ(dialog.page(20), 1);
    EXPECT_EQ(dialog.choice(27), 4) << "neither the one that is off nor the line";
}

TEST(Dialogs, ListsGiveWayOnALowScreen) {
    const std::string text = QString("una parola ").repeated(40).toStdString();
    Dialog dialog(makeTemplate(("rows 3 20 60\nstatic 4 \"" + text + "\"\nbutton 1 \"OK\"\n").c_str()));
    dialog.show();
    EXPECT_LT(dialog.widget()->height(), dialog.widget()->screen()->availableGeometry().height());
    const auto place = [&](int number) {
        return QRect(item(number)->mapToGlobal(QPoint()), item(number)->size());
    };
    EXPECT_GT(place(3).height(), 100);
    EXPECT_LT(place(3).bottom(), place(4).top());
    EXPECT_LT(place(4).bottom(), place(1).top());
}

TEST(Dialogs, ListsGiveWayOnANarrowScreen) {
    Dialog dialog(makeTemplate("rows 3 90 8\n+ button 7 \"Aggiungi\"\n+ rows 4 90 8\nbutton 1 \"OK\"\n"));
    dialog.show();
    EXPECT_LE(dialog.widget()->width(), dialog.widget()->screen()->availableGeometry().width());
    EXPECT_GT(item(3)->width(), item(7)->width());
    EXPECT_GT(item(4)->width(), item(7)->width());
}

TEST(Dialogs, LongChoicesLeaveTheButtonsOnTheScreen) {
    Dialog dialog(makeTemplate(
        "group\npopup 9\nrows 5 40 13\nend\n+ group\nbutton 7 \"Aggiungi\"\nend\n+ group\npopup 8\n"
        "rows 6 42 13\nend\nbutton 1 \"OK\"\n"));
    for (const int popup : {9, 8})
        dialog.setChoices(popup, {Dialog::Choice(Text(110, 'W'))}, 1);
    dialog.show();
    EXPECT_LT(dialog.widget()->width(), 1024);
    EXPECT_GE(item(9)->width(), item(9)->fontMetrics().averageCharWidth() * 30)
        << "still wide enough to read";
}

TEST(Dialogs, LongTextsAndBadNumbersAreRefusedWhereTheyAreTyped) {
    Dialog dialog(makeTemplate(R"(static "Nome:"
+ edit 3 20
static "Note:"
+ edit 4 20 3
static "Peso:"
+ edit 5 8
button 1 "OK"
button 2 "Annulla"
)"));
    dialog.setMaxLength(3, 4);
    dialog.setMaxLength(4, 4);
    dialog.setRealRange(5, 0, 1, 2);
    std::vector<QString> told;
    const auto close = [&] {
        told.push_back(alertText());
        QTest::keyClick(front(), Qt::Key_Return);
    };
    User user({[] { QTest::keyClicks(item(3), "abcde"); }, close,
               [&] {
                   EXPECT_EQ(dialog.text(3), "abcd");
                   EXPECT_EQ(dialog.focused(), 3);
                   QTest::keyClick(item(3), Qt::Key_O, Qt::AltModifier); // "Note", as N is taken
                   EXPECT_EQ(dialog.focused(), 4);
                   QTest::keyClicks(item(4), "abcd");
                   QTest::keyClicks(item(4), "e");
               },
               close,
               [] {
                   click(5);
                   QTest::keyClicks(item(5), "-1x,,01");
               }, // only 1,01 comes through
               [&] {
                   EXPECT_EQ(dialog.text(5), "1,01");
                   QTest::keyClick(item(5), Qt::Key_Tab, Qt::ShiftModifier);
               },
               close,
               [&] {
                   EXPECT_EQ(dialog.focused(), 5) << "it may not be left";
                   QTest::keyClicks(item(5), "0.759"); // on the keypad
                   QTest::keyClick(item(5), Qt::Key_Return);
               }});
    while (dialog.next() != 1) {
    }
    ASSERT_EQ(told.size(), 3u);
    EXPECT_TRUE(told[0].contains(" 4 ")) << told[0].toStdString();
    EXPECT_TRUE(told[2].contains("0,00 e 1,00")) << told[2].toStdString();
    EXPECT_EQ(dialog.real(5), 0.75);
}

TEST(Dialogs, LongWorkShowsItselfToWhoIsThereAndIsStoppedByItsButton) {
    People people;
    QMainWindow window;
    window.show();
    {
        QWidget other; // takes the keys away
        other.show();
        QTest::qWait(1);
    }
    ASSERT_FALSE(QGuiApplication::focusWindow());
    const std::unique_ptr<Progress> progress = questions().progress(280, 0, true);
    EXPECT_TRUE(isDialogUp());
    const uint32_t start = TickCount();
    bool pressed = false, shownEarly = false;
    int64_t done = 0;
    while (progress->step(++done)) {
        const uint32_t time = TickCount() - start;
        QWidget *dialog = front();
        shownEarly = shownEarly || (dialog && time < 300);
        if (time > 300) window.activateWindow(); // the person comes back
        if (dialog && !pressed) {
            pressed = true;
            QTimer::singleShot(0, [] { click(1); }); // arrives during a step
        }
        ASSERT_LT(time, 600u) << "nothing stopped it";
    }
    EXPECT_TRUE(pressed);
    EXPECT_FALSE(shownEarly);
    EXPECT_FALSE(progress->step(++done)) << "it stays stopped";
}

TEST(Dialogs, EscapeStopsLongWorkUnlessItMustGoOn) {
    People people;
    QWidget window;
    window.show();
    for (const bool mayStop : {true, false}) {
        const std::unique_ptr<Progress> progress = questions().progress(280, 100, mayStop);
        QTimer::singleShot(0, [&] { QTest::keyClick(window.windowHandle(), Qt::Key_Escape); });
        const uint32_t start = TickCount();
        bool stopped = false;
        while (!stopped && TickCount() - start < 30)
            stopped = !progress->step(1);
        EXPECT_EQ(stopped, mayStop);
    }
}

TEST(Dialogs, NothingIsAskedWithinAnActionOrWhereNobodyCanAnswer) {
    People people;
    {
        bool over = false, told = false;
        User user({[&] {
            told = over;
            QTest::keyClick(front(), Qt::Key_Return);
        }});
        {
            Action action;
            questions().report({809, {}, {}});
            QTest::qWait(120);
            over = true;
        }
        QTest::qWait(200);
        EXPECT_TRUE(told);
    }
    {
        bool over = false, told = false;
        const auto answer = [&] {
            told = over;
            QTest::keyClick(front(), Qt::Key_Return);
        };
        User user({answer, answer});
        QTimer::singleShot(0, [] {
            databaseServices().reportFileFailure("/Prova.TB3", 0);
            questions().report({809, {}, {}});
        });
        const uint32_t start = TickCount();
        while (TickCount() - start < 12) // a long work, which holds all input
            UserAbortRequested();
        over = true;
        EXPECT_TRUE(QTest::qWaitFor([&] { return user.doings.empty(); }));
        EXPECT_TRUE(told);
    }
    EXPECT_DEATH(
        {
            Action action;
            questions().confirm(3302);
        },
        "A dialog inside an action");
}
