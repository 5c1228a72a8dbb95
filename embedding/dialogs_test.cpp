#include "embedding/test_host.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QListWidget>
#include <QMessageBox>
#include <QPushButton>
#include <QRadioButton>
#include <QTextEdit>
#include <QToolBar>
#include <QTreeWidget>

namespace {

class ObjectDialogs : public HostTest {
protected:
    TbOleObject *makeNote() {
        answer([](QDialog &dialog) { dialog.accept(); });
        TbOleInsertRequest request{};
        request.flags = TbOleInsertNew;
        EXPECT_TRUE(TbOleInsertObjectDlg(nullptr, &request));
        return make(request.flags, {}, request.type);
    }
    QStringList menus() const {
        QStringList shown;
        for (const QAction *action : frame.menuBar()->actions()) {
            if (action->isVisible()) shown << action->text().remove('&');
        }
        return shown;
    }
};

TEST_F(ObjectDialogs, InsertsAFileOrALink) {
    write(path("a.txt"), "Uno");
    answer([&](QDialog &dialog) {
        dialog.findChild<QRadioButton *>("file")->click();
        dialog.findChild<QLineEdit *>("path")->setText(path("a.txt"));
        dialog.findChild<QCheckBox *>("link")->click();
        dialog.findChild<QCheckBox *>("icon")->click();
        dialog.accept();
    });
    TbOleInsertRequest request{};
    request.flags = TbOleInsertNew;
    ASSERT_TRUE(TbOleInsertObjectDlg(nullptr, &request));
    EXPECT_EQ(request.flags, TbOleInsertLink | TbOleInsertAsIcon);
    EXPECT_EQ(request.file, path("a.txt"));
}

TEST_F(ObjectDialogs, NotesAreWrittenInPlace) {
    TbOleObject *note = makeNote();
    TbOleSetExtentPixels(note, 300, 160);
    TbOleSetFrameIPVars(frame.menuBar(), 0, 2);
    ASSERT_TRUE(TbOleDoVerb(note, TbOleShow, nullptr, &place, 1, 1));
    EXPECT_TRUE(TbOleIsInPlaceUIActive(note));
    EXPECT_EQ(menus(), QStringList({"File", "Nota", "Finestre"}));
    EXPECT_EQ(file->actions().last()->text(), "Esci Prova\tCtrl+Q");
    EXPECT_TRUE(frame.findChild<QToolBar *>("noteTools"));

    auto *view = window->findChild<QTextEdit *>("note");
    ASSERT_TRUE(view);
    EXPECT_EQ(view->mapTo(window, QPoint()), QPoint(50, 40));
    EXPECT_EQ(view->size(), QSize(300, 160));
    QTest::keyClicks(view, "Ciao");
    QTest::keyClick(view, Qt::Key_B, Qt::ControlModifier);
    EXPECT_GT(view->fontWeight(), QFont::Normal);

    // Scrolled half out of the window.
    place = {-100, 40, 200, 200};
    TbOleUpdateIPObjectRects();
    EXPECT_EQ(view->mapTo(window, QPoint()), QPoint(-100, 40));
    EXPECT_EQ(view->parentWidget()->geometry(), QRect(0, 40, 200, 160));

    QTest::keyClick(view, Qt::Key_Escape);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !TbOleIsInPlaceActive(note); }));
    EXPECT_TRUE(heard({TbOleMsgInPlaceActive, 0}) && heard({TbOleMsgUIDeactivated, 0}));
    EXPECT_EQ(menus(), QStringList({"File", "Record", "Finestre"}));
    EXPECT_EQ(file->actions().last()->text(), "Esci\tCtrl+Q");
    EXPECT_FALSE(frame.findChild<QToolBar *>("noteTools"));
    EXPECT_TRUE(TbOleSave(note));
    TbOleDeleteObject(note);

    note = TbOleNewObject(document, nullptr, nullptr, 0);
    ASSERT_TRUE(load(note, stored));
    desktopRuns("true");
    ASSERT_TRUE(TbOleDoVerb(note, TbOleOpen, nullptr, nullptr, 1, 1));
    view = frame.findChild<QTextEdit *>("note");
    ASSERT_TRUE(view && !TbOleIsInPlaceActive(note)) << "in a window of its own";
    EXPECT_EQ(view->toPlainText(), "Ciao");
    view->selectAll();
    QTest::keyClicks(view, "Addio");
    view->window()->close();
    EXPECT_TRUE(QTest::qWaitFor([&] { return heard({TbOleMsgShowWindow, 0}); }));
    TbOleDeleteObject(note);
    note = TbOleNewObject(document, nullptr, nullptr, 0);
    ASSERT_TRUE(load(note, stored));
    TbOleDoVerb(note, TbOleShow, nullptr, &place, 1, 1);
    EXPECT_EQ(window->findChild<QTextEdit *>("note")->toPlainText(), "Addio");
    TbOleDeleteObject(note); // while it is edited
    EXPECT_EQ(menus(), QStringList({"File", "Record", "Finestre"}));
}

TEST_F(ObjectDialogs, ListedKindsAreNotEditedInPlace) {
    TbOleObject *note = makeNote();
    write(path("Varelo.Ini"), "[Prova NoInplace]\nCount=3\nNoInplace1=E52B9042\n"
                              "NoInplace3={E52B9042-662E-469F-931A-A75E88C3C892}\n");
    EXPECT_TRUE(TbOleDoVerb(note, TbOleShow, nullptr, &place, 1, 1));
    EXPECT_FALSE(TbOleIsInPlaceActive(note));
    TbOleDeleteObject(note);
}

TEST_F(ObjectDialogs, LinksAreListedChangedAndBroken) {
    write(path("a.txt"), "Uno");
    write(path("b.txt"), "Due");
    links = {make(TbOleInsertLink, path("a.txt")), make(TbOleInsertLink, path("b.txt"))};
    QFile::remove(path("b.txt"));
    answer([&](QDialog &dialog) {
        auto *list = dialog.findChild<QTreeWidget *>();
        ASSERT_EQ(list->topLevelItemCount(), 2);
        EXPECT_EQ(list->topLevelItem(1)->text(2), "Non disponibile");
        list->setCurrentItem(list->topLevelItem(1));
        answer([](QDialog &box) { box.accept(); });
        dialog.findChild<QPushButton *>("update")->click();
        EXPECT_EQ(list->topLevelItem(1)->text(2), "Non disponibile");
        EXPECT_EQ(list->topLevelItem(0)->text(2), "Aggiornato");
        const auto enabled = [&] {
            QStringList names;
            for (const QPushButton *button : dialog.findChildren<QPushButton *>())
                if (button->isEnabled() && !button->objectName().isEmpty()) names += button->objectName();
            return names.join(' ');
        };
        keepsLinks = true;
        list->setCurrentItem(list->topLevelItem(0));
        EXPECT_EQ(enabled(), "update open");
        keepsLinks = false;
        list->setCurrentItem(list->topLevelItem(1));
        EXPECT_EQ(enabled(), "update open change break");
        answer([](QDialog &box) { box.findChildren<QPushButton *>().first()->click(); });
        dialog.findChild<QPushButton *>("break")->click();
        EXPECT_EQ(list->topLevelItemCount(), 1);
        dialog.accept();
    });
    TbOleEditLinksDlg(document);
    EXPECT_TRUE(heard({TbOleMsgCancelLink, 0}) && heard({TbOleMsgLinkState, 0}));
    for (TbOleObject *link : links)
        TbOleDeleteObject(link);
}

TEST_F(ObjectDialogs, ConvertsTextsToNotesAndBack) {
    write(path("a.txt"), "Uno");
    TbOleObject *object = make(TbOleInsertFile, path("a.txt"));
    QTimer closer;
    QObject::connect(&closer, &QTimer::timeout, [&] {
        if (auto *box = qobject_cast<QMessageBox *>(QApplication::activeModalWidget())) box->accept();
    });
    const auto convertTo = [&](int row) {
        answer([&, row](QDialog &dialog) {
            dialog.findChild<QListWidget *>()->setCurrentRow(row);
            dialog.accept();
            closer.start(0); // a refusal
        });
        const TbOleConvertRequest request{};
        return TbOleConvertObjDlg(object, &request, 0);
    };
    char name[80];
    EXPECT_TRUE(convertTo(0));
    TbOleGetObjectVerbs(object, name, nullptr, nullptr);
    EXPECT_STREQ(name, "Nota");
    EXPECT_TRUE(convertTo(1));
    TbOleGetObjectVerbs(object, name, nullptr, nullptr);
    EXPECT_STREQ(name, "File");
    EXPECT_FALSE(convertTo(0)) << "a document that notes cannot read";
    TbOleGetObjectVerbs(object, name, nullptr, nullptr);
    EXPECT_STREQ(name, "File");
    TbOleDeleteObject(object);
}

} // namespace
