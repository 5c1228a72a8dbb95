// Paper as people and scripts get it. Which part stands on which page is tested in runtime/pages.
#include "platform/toolbox/clipboard.h"
#include "runtime/pages/setup.h"
#include "runtime/scripts/scripts.h"
#include "runtime/shell/program_test.h"

#include <QComboBox>
#include <QFile>

using namespace shell;
using dialogs::User;

namespace {

constexpr const char *People = R"(
paper A4 margins 36 36 36 36
field Nome text
layout Scheda
  body 400
    field Nome 10 10 200 18
layout Elenco list
  body 200
    field Nome 10 10 200 18
table Nome
  Anna
  Bruno
  Carla
  Dino
  Elsa
script Stampa
  print A5 landscape current record without dialog
)";

int pagesIn(const QString &pdf) {
    QFile file(pdf);
    return file.open(QIODevice::ReadOnly) ? int(file.readAll().count("/Type /Page\n")) : -1;
}

TEST(Printing, ThePrintDialogMakesAFileThatLaterPrintsTake) {
    Program program(People);
    QTemporaryDir folder;
    const QString path = folder.filePath("carta.pdf");
    {
        Answers answers;
        answers.files = {path.toStdString()};
        User user({[] {
            EXPECT_TRUE(dialogs::item(6)->property("checked").toBool()) << "all pages";
            dialogs::click(1);
        }});
        program.choose(2, 4);
        EXPECT_TRUE(answers.reports.empty());
        EXPECT_EQ(pagesIn(path), 5);
    }
    QFile::remove(path);
    program.choose(2, 10);
    EXPECT_EQ(pagesIn(path), 5) << "without a dialog it goes where it went last";
    QFile::remove(path);

    // The script's own page setup is the file's from then on.
    ASSERT_FALSE(scripts::startScript(program.document(), scriptByName(program.document(), "Stampa")));
    scripts::runToEnd();
    EXPECT_FALSE(pages::setupOf(program.document()).print.portrait);
}

TEST(Printing, PagesTurnByKeysWheelAndBookAndComeAnewAfterAChange) {
    Program program(People);
    program.choose(4, 3);
    DocumentWindow &window = program.window();
    EXPECT_EQ(window.pages().number, 1);
    for (int i = 0; i < 3; ++i)
        program.key(Qt::Key_PageDown); // through the page, then on
    EXPECT_GT(window.pages().number, 1);
    EXPECT_TRUE(window.goToPage(5));
    EXPECT_FALSE(window.goToPage(9));
    EXPECT_EQ(window.pages().number, 5) << "there is no more";
    program.choose(9, 5);
    EXPECT_EQ(window.pages().number, 4) << "the command for the record before turns a page";
    program.key(Qt::Key_Home);
    EXPECT_EQ(window.pages().number, 1);
    EXPECT_EQ(window.cursor().number(), 1) << "the record stays";

    program.choose(5, 10); // not in preview
    ASSERT_TRUE(window.goToLayout(layoutNames(program.document())[1].key));
    program.settle();
    window.goToPage(99);
    EXPECT_EQ(window.pages().count, 2) << "three of these stand on a page";
}

TEST(Printing, PageSetupShowsAtOnceInPreview) {
    Program program(People);
    program.choose(4, 3);
    program.window().goToPage(99);
    ASSERT_EQ(program.window().pages().count, 5);
    User user({[] { dialogs::click(5); }, [] { dialogs::click(1); }});
    program.choose(2, 3);
    program.window().goToPage(99);
    EXPECT_FALSE(pages::setupOf(program.document()).print.portrait);
    program.restart();
    EXPECT_FALSE(pages::setupOf(program.document()).print.portrait) << "it is kept with the file";
}

TEST(Printing, FollowsRightsAndModes) {
    Program program(R"(
field Nome text
layout Scheda
  body 400
    field Nome 10 10 200 18
password capo full access
password banco edit default
)");
    CommandCall call = frontCall();
    EXPECT_FALSE(isEnabled({2, 4}, call)) << "the password may not print";
    EXPECT_TRUE(isEnabled({2, 3}, call));
}

TEST(Printing, AReadOnlyFileAndOneWithoutRecords) {
    Program program("field Nome text\nlayout Scheda\n  body 400\n    field Nome 10 10 200 18\n");
    program.end();
    QFile::setPermissions(QString::fromStdString(program.path()), QFile::ReadOwner);
    program.start();
    QTemporaryDir folder;
    Answers answers;
    answers.files = {folder.filePath("carta.pdf").toStdString()};
    User user({[] { dialogs::click(1); },
               [] {
                   qobject_cast<QComboBox *>(dialogs::item(4))->setCurrentIndex(2);
                   dialogs::click(1);
               }});
    program.choose(2, 4);
    EXPECT_EQ(pagesIn(folder.filePath("carta.pdf")), 1) << "an empty form";
    ASSERT_EQ(answers.reports.size(), 1u) << "before it was chosen";
    EXPECT_EQ(answers.reports[0].code, Fail::MayNotPrint);
    program.choose(4, 3);
    program.key(Qt::Key_PageDown);
    EXPECT_EQ(program.window().pages().number, 0);
}

TEST(Printing, ScriptsGoToAPageAsSoonAsThePreviewIsThere) {
    Program program((std::string(People) + "script Vai\n  preview\n  go to record 2\n").c_str());
    ASSERT_FALSE(scripts::startScript(program.document(), scriptByName(program.document(), "Vai")));
    scripts::runToEnd();
    EXPECT_EQ(program.window().pages().number, 2);
}

TEST(Printing, APageCanBeCopied) {
    Program program(People);
    program.choose(4, 3);
    program.choose(3, 4);
    const QImage page = QImage::fromData(QByteArray::fromStdString(GetScrap().get("BIT ").value_or("")));
    EXPECT_EQ(page.size(), QSize(1653, 2339)) << "A4 at 200 dots an inch";
}

} // namespace
