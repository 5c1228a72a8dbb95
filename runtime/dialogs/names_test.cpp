#include "runtime/dialogs/names.h"
#include "runtime/dialogs/user_test.h"

#include <QFile>
#include <QLineEdit>
#include <QTemporaryDir>

using namespace dialogs;

TEST(Names, GetTheNextNumberUntilTheyAreFree) {
    EXPECT_EQ(uniqueName("Vini", 60), "Vini copia");
    EXPECT_EQ(uniqueName("Vini copia", 60), "Vini copia 1");
    EXPECT_EQ(uniqueName("Vini Copia 9", 60), "Vini Copia 10");
    EXPECT_EQ(uniqueName("Vini copia7", 60), "Vini copia8");
    EXPECT_EQ(uniqueName("Fotocopia", 60), "Fotocopia copia");
    EXPECT_EQ(uniqueName("Vini copia bella", 60), "Vini copia bella copia");
    EXPECT_EQ(uniqueName("Vini", 7), "Vini co");
    EXPECT_EQ(uniqueName("Vini", 60, [](const Text &name) { return name != "Vini copia 3"; }),
              "Vini copia 3");
    User user({[] {
        EXPECT_EQ(static_cast<QLineEdit *>(item(2))->text(), "Vini co");
        QTest::keyClicks(item(2), "Rossi");
        QTest::keyClick(item(2), Qt::Key_Return);
    }});
    EXPECT_EQ(uniqueName("Vini", 7, [](const Text &name) { return name != "Rossi"; }), "Rossi");
}

TEST(Names, FilesKeepTheirExtension) {
    QTemporaryDir folder;
    const auto path = [&](const QString &name) { return folder.filePath(name).toStdString(); };
    const auto make = [&](const std::string &file) {
        return QFile(QString::fromStdString(file)).open(QFile::WriteOnly);
    };
    const std::string first = uniqueFile(path("Vini.tbp"), " recuperato");
    EXPECT_EQ(first, path("Vini recuperato.tbp"));
    ASSERT_TRUE(make(first));
    EXPECT_EQ(uniqueFile(path("Vini.tbp"), " recuperato"), path("Vini recuperato 2.tbp"));
    EXPECT_EQ(uniqueFile(path("Bianchi.tbp"), {}), path("Bianchi.tbp"));
    EXPECT_EQ(uniqueFile(first, {}), path("Vini recuperato 2.tbp"));
    const std::string longName = uniqueFile(path(QString(200, QChar(0xE8)) + ".tbp"), " recuperato");
    EXPECT_TRUE(longName.ends_with(" recuperato.tbp"));
    EXPECT_TRUE(make(longName));
}
