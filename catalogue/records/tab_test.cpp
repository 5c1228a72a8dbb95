#include "catalogue/records/tab.h"

#include "catalogue/core/session.h"
#include "catalogue/core/tables.h"
#include "platform/forms/answers.h"

#include <QAbstractButton>
#include <QApplication>
#include <QTemporaryDir>
#include <QTest>
#include <gtest/gtest.h>

using namespace catalogue;

static int fieldOf(int collection, const QString &list) {
    for (int i = 0; i < aCampi[collection].size(); ++i)
        if (aCampi[collection][i].list == list) return i;
    return -1;
}

// The editor of the genres of the audio items, which their tracks use too.
class Tab : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(
            QFile::copy(QCoreApplication::applicationDirPath() + "/modello.mdb", folder.filePath("a.mdb")));
        db = session().dbArchivio = archive::Database::open(folder.filePath("a.mdb"));
        db->execute("DELETE FROM TAB WHERE TipoTab = 'GENERE'");
        for (const char *voice : {"Rock", "Jazz", "Lirica"})
            db->execute("INSERT INTO TAB (ID, TipoTab, TipoRac, [Desc]) VALUES (?, 'GENERE', 2, ?)",
                        {++last, voice});
        editor.CaricaTAB(2, fieldOf(2, "GENERE"));
        editor.show();
    }
    void TearDown() override {
        editor.hide();
        db->close();
    }
    void press(const char *button) { editor.findChild<QAbstractButton *>(button)->click(); }
    void add(const QString &text) {
        auto *box = editor.findChild<QLineEdit *>("txtAdd");
        box->clear();
        QTest::keyClicks(box, text);
        QTest::keyClick(box, Qt::Key_Return);
    }
    QString voices() {
        QStringList all;
        auto *grid = editor.findChild<forms::Grid *>("grd");
        for (int i = 0; i < grid->rowCount(); ++i)
            all << grid->cell(i, 0) + grid->cell(i, 1);
        return all.join(',');
    }
    qlonglong id(const QString &voice) {
        return db->value("SELECT ID FROM TAB WHERE TipoTab = 'GENERE' AND [Desc] = ?", {voice}).toLongLong();
    }

    QTemporaryDir folder;
    archive::DatabasePtr db;
    qlonglong last = 9000;
    forms::Answers user;
    frmTab editor{nullptr};
};

TEST_F(Tab, AddsVoicesInTheirOrderAndRefusesDoubles) {
    EXPECT_EQ(editor.windowTitle(), "Raccolta Audio: Genere");
    EXPECT_EQ(voices(), "Jazz,Lirica,Rock");
    EXPECT_EQ(editor.IDCorrente(), 0);
    add("L'altro");
    EXPECT_EQ(voices(), "Jazz,L'altro,Lirica,Rock");
    EXPECT_EQ(editor.IDCorrente(), id("L'altro"));
    auto *box = editor.findChild<QLineEdit *>("txtAdd");
    box->setText("Marcia");
    QTest::mouseClick(editor.findChild<QWidget *>("cmdAdd"), Qt::LeftButton);
    EXPECT_EQ(editor.focusWidget(), box) << "the first blank of the next name would press a button";
    add("   ");
    EXPECT_TRUE(user.messages.isEmpty());
    add("rock");
    for (const QString pasted : {"Rock\n", "L’altro"}) { // a cell of another program, a word of a web page
        QApplication::clipboard()->setText(pasted);
        box->clear();
        box->paste();
        QTest::keyClick(box, Qt::Key_Return);
    }
    EXPECT_EQ(user.messages, QStringList(3, "Voce gia' presente in elenco!"));
    EXPECT_EQ(voices(), "Jazz,L'altro,Lirica,Marcia,Rock");
}

TEST_F(Tab, RenamesInTheGridAndStaysOpenWhileATextIsRefused) {
    auto *grid = editor.findChild<forms::Grid *>("grd");
    const auto type = [&](const QString &text) {
        grid->setCurrentRow(0);
        grid->edit(grid->model()->index(0, 0));
        grid->findChildren<QLineEdit *>().last()->setText(text);
        press("cmdEsci");
    };
    const qlonglong jazz = id("Jazz");
    type(" ");
    EXPECT_TRUE(editor.isVisible());
    type("Rock");
    EXPECT_TRUE(editor.isVisible());
    EXPECT_EQ(user.messages, (QStringList{"Non e' possibile inserire una descrizione vuota!",
                                          "Voce gia' presente in elenco!"}));
    type("Jazz e blues");
    EXPECT_FALSE(editor.isVisible());
    EXPECT_EQ(id("Jazz e blues"), jazz);
    EXPECT_EQ(editor.IDCorrente(), jazz);
}

TEST_F(Tab, LettersBehindAClickLookForAVoice) {
    const int usual = QApplication::doubleClickInterval();
    QApplication::setDoubleClickInterval(1);
    editor.ValoreCorrente(id("Jazz"));
    auto *grid = editor.findChild<forms::Grid *>("grd");
    QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, grid->visualRect(grid->currentIndex()).center());
    QTest::qWait(20);
    QTest::keyClicks(editor.focusWidget(), "ro");
    QApplication::setDoubleClickInterval(usual);
    EXPECT_EQ(editor.IDCorrente(), id("Rock"));
    EXPECT_TRUE(grid->commitEdit());
    EXPECT_EQ(voices(), "Jazz,Lirica,Rock");
}

TEST_F(Tab, DeletesOnlyVoicesThatNoCollectionUses) {
    db->execute("INSERT INTO AUDSUB (AudID, " + aCampi[subBrani][fieldOf(subBrani, "GENERE")].column +
                    ") VALUES (1, ?)",
                {id("Jazz")}); // a track, not an audio item
    editor.ValoreCorrente(id("Jazz"));
    press("cmdElimina");
    EXPECT_EQ(user.messages, QStringList{"Impossibile cancellare una voce utilizzata nelle raccolte!"});
    editor.ValoreCorrente(id("Lirica"));
    press("cmdElimina");
    EXPECT_EQ(voices(), "Jazz,Rock");
    EXPECT_EQ(id("Lirica"), 0);
    EXPECT_EQ(editor.IDCorrente(), 0); // its neighbour was not chosen
}

TEST_F(Tab, HasOneDefaultAtMost) {
    editor.ValoreCorrente(id("Jazz"));
    press("cmdPredefinito");
    EXPECT_EQ(voices(), "Jazz✓,Lirica,Rock");
    auto *grid = editor.findChild<forms::Grid *>("grd");
    const QRect cell = grid->visualRect(grid->model()->index(2, 1));
    QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, cell.center());
    EXPECT_EQ(voices(), "Jazz,Lirica,Rock✓");
    EXPECT_EQ(editor.IDCorrente(), id("Rock"));
    press("cmdNoPredefinito");
    EXPECT_EQ(voices(), "Jazz,Lirica,Rock");
    EXPECT_EQ(editor.IDCorrente(), 0);

    editor.ValoreCorrente(id("Rock"));
    for (const char *text : {"Lirica", "Rock duro"}) { // a refused name stays open
        grid->edit(grid->currentIndex());
        grid->findChildren<QLineEdit *>().last()->setText(text);
        press("cmdPredefinito");
    }
    EXPECT_EQ(user.messages, QStringList{"Voce gia' presente in elenco!"});
    EXPECT_EQ(voices(), "Jazz,Lirica,Rock duro✓");
}

// Whoever mends a list beside an open record does not mean to change the record.
TEST_F(Tab, OnlyAVoiceThatWasChosenOrIsNewReplacesTheFieldsOwn) {
    auto *grid = editor.findChild<forms::Grid *>("grd");
    const auto correct = [&](const QString &voice, const QString &text) {
        for (int row = 0; row < grid->rowCount(); ++row)
            if (grid->cell(row, 0) == voice) grid->setCurrentRow(row);
        grid->edit(grid->currentIndex());
        auto *cell = grid->findChildren<QLineEdit *>().last();
        cell->setText(text);
        QTest::keyClick(cell, Qt::Key_Backtab);
        EXPECT_EQ(grid->commitEdit(), user.messages.isEmpty());
    };
    editor.ValoreCorrente(id("Jazz"));
    EXPECT_EQ(editor.IDScelto(), id("Jazz"));
    correct("Rock", "Rock duro");
    EXPECT_EQ(editor.IDScelto(), 0);
    grid->setCurrentRow(1);
    EXPECT_EQ(editor.IDScelto(), id("Lirica"));
    press("cmdPredefinito");
    EXPECT_EQ(editor.IDScelto(), 0);
    QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, grid->visualRect(grid->currentIndex()).center());
    EXPECT_EQ(editor.IDScelto(), id("Lirica"));
    for (const auto end : {Qt::Key_Escape, Qt::Key_Return, Qt::Key_Tab}) { // nothing to correct after all
        const QPoint rock = grid->visualRect(grid->model()->index(2, 0)).center();
        QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, rock);
        EXPECT_EQ(editor.IDScelto(), id("Rock duro"));
        QTest::mouseDClick(grid->viewport(), Qt::LeftButton, {}, rock);
        QTest::keyClick(grid->findChildren<QLineEdit *>().last(), end);
        QTest::qWait(0); // the cell's editor goes
        EXPECT_EQ(editor.IDScelto(), 0) << end;
    }
    add("Bleus");
    correct("Bleus", "Blues");
    EXPECT_EQ(editor.IDScelto(), id("Blues"));
    correct("Rock duro", "Rock");
    EXPECT_EQ(editor.IDScelto(), id("Blues"));
    grid->setCurrentRow(0);
    press("cmdElimina");
    EXPECT_EQ(editor.IDScelto(), 0);

    editor.ValoreCorrente(0); // an empty field
    correct("Jazz", "Jazz freddo");
    EXPECT_EQ(editor.IDScelto(), 0);
    QTest::mouseDClick(grid->viewport(), Qt::LeftButton, {},
                       grid->visualRect(grid->model()->index(2, 0)).center());
    QTest::keyClick(grid->findChildren<QLineEdit *>().last(), Qt::Key_Return);
    QTest::qWait(0);
    EXPECT_EQ(editor.IDScelto(), id("Rock")) << "chosen by a double click";
    editor.ValoreCorrente(id("Jazz freddo"));
    correct("Rock", "Lirica");
    EXPECT_EQ(editor.IDScelto(), 0) << "a refused correction chooses nothing either";
}
