#include "catalogue/core/ini.h"
#include "catalogue/windows/tips.h"
#include "catalogue/windows/windows.h"
#include "platform/forms/answers.h"

#include <QApplication>
#include <QDir>
#include <QPushButton>
#include <QRegularExpression>
#include <QTest>
#include <QTextBrowser>
#include <QTimer>
#include <gtest/gtest.h>

using namespace catalogue;

namespace {

// Runs work while a window that shows itself modally is open, then closes it.
template <typename Open, typename Work> bool inWindow(const char *name, const Open &open, const Work &work) {
    bool found = false;
    QTimer::singleShot(0, [&] {
        QWidget *window = QApplication::activeModalWidget();
        found = window && window->objectName() == name;
        if (found) work(window);
        if (window) window->close();
    });
    open();
    return found;
}

// The settings beside the program are as before when the tests are done.
class Windows : public testing::Test {
protected:
    static void SetUpTestSuite() {
        QFile settings(scfIni("").file);
        there = settings.open(QIODevice::ReadOnly);
        before = settings.readAll();
    }
    static void TearDownTestSuite() {
        QFile settings(scfIni("").file);
        if (!there)
            settings.remove();
        else if (settings.open(QIODevice::WriteOnly))
            settings.write(before);
    }

private:
    inline static bool there = false;
    inline static QByteArray before;
};

TEST_F(Windows, TipsStepWithoutWrappingAround) {
    forms::Answers user;
    const auto check = [](QWidget *window) {
        const auto *number = window->findChild<QLabel *>("lblNumero");
        const int count = number->text().section(' ', -1).toInt();
        ASSERT_GT(count, 2);
        auto *next = window->findChild<QPushButton *>("cmdAvanti");
        for (int i = 0; i < count; ++i)
            QTest::mouseClick(next, Qt::LeftButton);
        EXPECT_EQ(number->text(), QString("Suggerimento nr. %1 di %1").arg(count));
        auto *previous = window->findChild<QPushButton *>("cmdIndietro");
        for (int i = 0; i < count; ++i)
            QTest::mouseClick(previous, Qt::LeftButton);
        EXPECT_EQ(number->text(), QString("Suggerimento nr. 1 di %1").arg(count));
        EXPECT_FALSE(window->findChild<QPlainTextEdit *>("txtNota")->toPlainText().isEmpty());
    };
    for (const char *group : {"MAIN", "ORDINE", "ELEMULT", "RAGGRUPP", "GRAFICI"})
        EXPECT_TRUE(inWindow("frmSin", [&] { MostraSuggerimenti(group, nullptr); }, check)) << group;
    MostraSuggerimenti("L'ALTRO", nullptr); // no tips: returns at once, without a message
    EXPECT_TRUE(user.messages.isEmpty());
}

TEST_F(Windows, MissingTipsAreReported) {
    EXPECT_THROW(frmSin(nullptr).Carica("/manca/SIN.SIN", "MAIN"), archive::Error);
}

TEST_F(Windows, TheTipsBoxDecidesAboutTheNextStart) {
    const auto atStart = [] {
        int value = -1;
        bLeggiInt(scfIni("Application"), "SuggAvvio", &value);
        return value;
    };
    bScriviStr(scfIni("Application"), "SuggAvvio", "1");
    const auto click = [](QWidget *window) {
        auto *box = window->findChild<QCheckBox *>("chkAvvio");
        EXPECT_TRUE(box->isChecked());
        box->click();
    };
    EXPECT_TRUE(inWindow("frmSin", [] { MostraSuggerimenti("MAIN", nullptr); }, click));
    EXPECT_EQ(atStart(), 0);
    bScriviStr(scfIni("Application"), "SuggAvvio", "1");
}

TEST_F(Windows, F1OpensThePageOfTheWindow) {
    AttivaGuida();
    const auto pageAfterF1 = [](QWidget *window) {
        QTest::keyClick(window, Qt::Key_F1);
        for (QWidget *help : QApplication::topLevelWidgets())
            if (auto *text = help->findChild<QTextBrowser *>("txtGuida"); text && help->isVisible()) {
                EXPECT_GT(text->toPlainText().size(), 100);
                return text->source().fileName();
            }
        return QString();
    };
    QWidget window;
    QLineEdit field(&window);
    window.setObjectName("frmFiltro");
    window.show();
    EXPECT_EQ(pageAfterF1(&field), "filtro.html");
    window.setProperty("helpContext", 60);
    EXPECT_EQ(pageAfterF1(&window), "archivi.html");
    window.setProperty("helpContext", {});
    window.setObjectName("altro");
    EXPECT_EQ(pageAfterF1(&window), "indice.html");
}

// Every link of every page leads somewhere, and every page can be reached from the first.
TEST_F(Windows, HelpPagesHangTogether) {
    AttivaGuida();
    QStringList reached{"indice.html"};
    for (int i = 0; i < reached.size(); ++i) {
        QFile file(":/help/" + reached[i]);
        ASSERT_TRUE(file.open(QIODevice::ReadOnly)) << reached[i].toStdString();
        const QString text = QString::fromUtf8(file.readAll());
        for (auto match = QRegularExpression("(href|src)=\"([^\"]+)\"").globalMatch(text); match.hasNext();) {
            const QString target = match.next().captured(2);
            if (target.startsWith("qrc:"))
                EXPECT_TRUE(QFile::exists(target.mid(3))) << target.toStdString();
            else if (target.endsWith(".html") && !reached.contains(target))
                reached.append(target);
        }
    }
    EXPECT_EQ(reached.size(), QDir(":/help").entryList({"*.html"}).size());
}

TEST_F(Windows, SplashGoesWhenClicked) {
    MostraSplash();
    const auto splash = [] {
        for (QWidget *window : QApplication::topLevelWidgets())
            if (window->objectName() == "frmAbout" && window->isVisible()) return window;
        return (QWidget *)nullptr;
    };
    ASSERT_NE(splash(), nullptr);
    EXPECT_EQ(splash()->size(), QSize(482, 282));
    QTest::mouseClick(splash(), Qt::LeftButton);
    EXPECT_EQ(splash(), nullptr);
    ChiudiSplash(); // nothing left to close
}

} // namespace
