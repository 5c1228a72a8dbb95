#include "catalogue/core/session.h"
#include "catalogue/core/util.h"

#include "catalogue/core/calendar.h"
#include "catalogue/core/ini.h"
#include "platform/forms/answers.h"
#include "platform/profile/profile.h"

#include <QApplication>
#include <QDir>
#include <QLabel>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <gtest/gtest.h>

using namespace catalogue;

// Runs step in the dialog that opens next.
template <class Step> static void inDialog(Step step) {
    QTimer::singleShot(0, [step] { step(static_cast<QDialog *>(QApplication::activeModalWidget())); });
}

TEST(Messages, ShowErrorsWithTheirProcedureAndAnswerQuestions) {
    forms::Answers user;
    QWidget splash;
    splash.setObjectName("frmAbout");
    splash.show();
    EXPECT_FALSE(
        Esegui("frmSub!Carica", [] { throw archive::Error(archive::Error::Full, 13, "disco pieno"); }));
    EXPECT_FALSE(splash.isVisible());
    EXPECT_EQ(user.messages.value(0),
              "Si e' verificato un errore durante l'elaborazione. \n\nCodice errore: 13\n"
              "Descrizione: disco pieno\nProcedura: frmSub!Carica");
    user.answers = {forms::Answer::No};
    EXPECT_EQ(iMessaggio("?", 2), 0);
    EXPECT_EQ(iMessaggio("?", 2), 1);
    EXPECT_EQ(iMessaggio("!", 0), -1);
}

TEST(Messages, EnterDeletesButLosesNoEdit) {
    const auto enter = [](QDialog *question) { QTest::keyClick(question, Qt::Key_Return); };
    inDialog(enter);
    EXPECT_FALSE(bPerdeModifica());
    inDialog(enter);
    EXPECT_EQ(iMessaggio("Cancellare?", 2), 1);
}

TEST(Messages, AskingForATextGivesNothingWhenCancelled) {
    inDialog([](QDialog *ask) {
        auto *text = ask->findChild<QLineEdit *>("txtAsk");
        QTest::keyClicks(text, "Nuovo nome");
        QTest::keyClick(text, Qt::Key_Return);
    });
    EXPECT_EQ(sChiedi("Nome:", "vecchio", 8), "Nuovo no");
    inDialog([](QDialog *ask) { QTest::keyClick(ask, Qt::Key_Escape); });
    EXPECT_EQ(sChiedi("Nome:", "vecchio", 8), "");
}

TEST(Paths, OfTheSettingsStartAtTheProgramFolder) {
    const struct {
        QString name, path, file;
    } paths[] = {{".\\report\\gruppi.rpt", programFolder() + "/report/gruppi.rpt", "gruppi.rpt"},
                 {"scf.ini", programFolder() + "/scf.ini", "scf.ini"},
                 {"/home/a/Libri: 1.mdb", "/home/a/Libri: 1.mdb", "Libri: 1.mdb"},
                 {"C:\\arc\\a.mdb", "C:\\arc\\a.mdb", "a.mdb"}};
    for (const auto &[name, path, file] : paths) {
        EXPECT_EQ(sPercorsoApp(name), path) << name.toStdString();
        EXPECT_EQ(sNomeFile(name), file) << name.toStdString();
    }
    // Noted in the settings, a path leads to the same file again; in a copied program folder, to the copy's.
    const std::pair<QString, QString> noted[] = {
        {programFolder() + "/museo.mdb", "./museo.mdb"},
        {programFolder() + "/copie/", "./copie/"},
        {programFolder() + "/c:1.mdb", "./c:1.mdb"},
        {programFolder() + "/a\\b.mdb", programFolder() + "/a\\b.mdb"},
        {programFolder() + "2/a.mdb", programFolder() + "2/a.mdb"}};
    for (const auto &[path, text] : noted) {
        EXPECT_EQ(sPercorsoIni(path), text);
        EXPECT_EQ(QDir::cleanPath(sPercorsoApp(text)), QDir::cleanPath(path));
    }
    QTemporaryDir folder;
    const QString first = folder.filePath("a"), second = folder.filePath("b");
    EXPECT_FALSE(bStessoFile(first, first)); // neither is there
    QFile(first).open(QIODevice::WriteOnly);
    QFile::link(first, second);
    EXPECT_TRUE(bStessoFile(first, second));
}

TEST(Ini, TellsMissingKeysFromEmptyOnes) {
    QTemporaryDir folder;
    const IniSezione ini{folder.filePath("scf.ini"), "ManArc"};
    QString text = "x";
    int number = 1;
    EXPECT_FALSE(bLeggiStr(ini, "db_DirArc", &text));
    EXPECT_FALSE(bLeggiInt(ini, "db_version", &number));
    EXPECT_EQ(text + QString::number(number), "0");
    EXPECT_TRUE(bScriviStr(ini, "db_DirArc", "") && bScriviStr(ini, "db_version", "-1"));
    EXPECT_TRUE(bLeggiStr(ini, "DB_DIRARC", &text) && bLeggiInt(ini, "db_version", &number));
    EXPECT_EQ(text + QString::number(number), "-1");
}

TEST(Focus, HighlightsTheFocusedFieldAlone) {
    QWidget window;
    forms::TextBox text(0, &window), other(0, &window);
    forms::CheckBox box("", &window);
    text.setObjectName("txtTitolo");
    other.setObjectName("TxtAltro");
    box.setObjectName("chkOriginale");
    EvidenziaFocus(&window);
    const QColor own = text.palette().color(QPalette::Base), yellow(255, 255, 192);
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    const auto colours = [&] {
        QList<QColor> all;
        for (const QWidget *control : std::initializer_list<QWidget *>{&text, &other, &box})
            all.append(control->palette().color(QPalette::Base));
        return all;
    };
    text.setFocus();
    EXPECT_EQ(colours(), (QList<QColor>{yellow, own, own}));
    other.setFocus();
    EXPECT_EQ(colours(), (QList<QColor>{own, yellow, own}));
    box.setFocus();
    EXPECT_EQ(colours(), (QList<QColor>{own, own, own}));
}

TEST(Calendar, TurnsMonthsAndMarksDays) {
    frmCalendario calendar;
    const auto press = [&](const char *button) { calendar.findChild<QAbstractButton *>(button)->click(); };
    const struct {
        QDate from;
        const char *button;
        QDate to;
    } turns[] = {{{1999, 1, 31}, "cmdAvanti", {1999, 2, 1}},   {{2030, 12, 5}, "cmdAvanti", {2031, 1, 5}},
                 {{1900, 1, 5}, "cmdIndietro", {1900, 12, 5}}, {{1998, 12, 5}, "cmdAvanti", {1999, 1, 5}},
                 {{1965, 3, 5}, "cmdIndietro", {1965, 2, 5}},  {{2040, 3, 5}, "cmdAvanti", {2040, 4, 5}},
                 {{1896, 2, 29}, "cmdAvanti", {1900, 3, 28}}};
    for (const auto &[from, button, to] : turns) {
        calendar.ImpostaData(from);
        press(button);
        EXPECT_EQ(calendar.data(), to) << from.toString().toStdString();
    }
    calendar.ImpostaData({1998, 3, 1}); // a Sunday: all cells but the first six
    EXPECT_EQ(calendar.findChild<QLabel *>("cmdGiorno(5)")->text(), "");
    EXPECT_EQ(calendar.findChild<QLabel *>("cmdGiorno(36)")->text(), "31");
}

TEST(Calendar, WritesTheFieldOnlyWhenADateWasChosen) {
    forms::DateEdit field;
    field.show();
    inDialog([](QDialog *calendar) { QTest::keyClick(calendar, Qt::Key_Escape); });
    ApriCalendario(&field);
    EXPECT_EQ(field.text(), "");
    field.setRawData("05031998");
    inDialog([](QDialog *calendar) {
        auto *day = calendar->findChild<QLabel *>("cmdGiorno(36)");
        QTest::mouseDClick(day, Qt::LeftButton);
    });
    ApriCalendario(&field);
    EXPECT_EQ(field.text(), "31-03-1998");
    inDialog([](QDialog *calendar) { // Enter turns no further month
        QTest::mouseClick(calendar->findChild<QWidget *>("cmdAvanti"), Qt::LeftButton);
        QTest::mouseClick(calendar->findChild<QWidget *>("cmdGiorno(6)"), Qt::LeftButton);
        QTest::keyClick(calendar->focusWidget(), Qt::Key_Return);
    });
    ApriCalendario(&field);
    EXPECT_EQ(field.text(), "05-04-1998");
}
