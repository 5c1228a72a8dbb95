#include "embedding/server.h"
#include "embedding/test_host.h"

#include <QBuffer>
#include <QDir>
#include <QFileInfo>
#include <QImage>
#include <QMessageBox>
#include <QMimeData>
#include <QProcess>
#include <QRegularExpression>
#include <dlfcn.h>

namespace {

class EmbeddingTest : public HostTest {};

TEST_F(EmbeddingTest, OffersAllItsFunctions) {
    const QString header = read(SOURCE_DIR "/embedding.h");
    QRegularExpressionMatchIterator names =
        QRegularExpression("^TBOLE_EXPORT [^(]*?(TbOle\\w+)\\(", QRegularExpression::MultilineOption)
            .globalMatch(header);
    int count = 0;
    for (; names.hasNext(); ++count) {
        const QByteArray name = names.next().captured(1).toUtf8();
        EXPECT_TRUE(dlsym(RTLD_DEFAULT, name)) << name.constData();
    }
    EXPECT_EQ(count, 83);
}

// Other programs list what is stored, and find the file in it.
TEST_F(EmbeddingTest, FilesAreStoredAsCompoundFiles) {
    write(path("più.txt"), "Uno\nDue\n");
    TbOleObject *object = make(TbOleInsertFile, path("più.txt"));
    EXPECT_TRUE(TbOleSave(object));
    EXPECT_EQ(contentOf(stored), "Uno\nDue\n");
    EXPECT_EQ(bytesOf(object), stored) << "equal objects have equal bytes";
    write(path("stored"), stored);
    QProcess python;
    python.start("/usr/bin/python3",
                 {"-c",
                  "import olefile, sys; f = olefile.OleFileIO(sys.argv[1]); "
                  "print(f.root.clsid, f.listdir(), f.openstream('\\1Ole10Native').read()[6:13])",
                  path("stored")});
    ASSERT_TRUE(python.waitForFinished());
    EXPECT_EQ(python.readAllStandardOutput(),
              "0003000C-0000-0000-C000-000000000046 [['\\x01Ole10Native']] b'pi\\xf9.txt'\n")
        << python.readAllStandardError().constData();
    TbOleDeleteObject(object);
}

TEST_F(EmbeddingTest, DamagedObjectsAreToldAndNotLoaded) {
    write(path("a.txt"), "Uno");
    TbOleObject *object = make(TbOleInsertFile, path("a.txt"));
    const QByteArray good = bytesOf(object);
    TbOleDeleteObject(object);
    std::vector<QByteArray> damaged = {"", "Uno", good.left(700)};
    for (int at = 0; at < good.size(); at += 37) {
        damaged.push_back(good);
        damaged.back()[at] = char(damaged.back()[at] ^ 0xFF);
    }
    for (const QByteArray &bytes : damaged) {
        bool toldUser = false;
        QTimer closer;
        QObject::connect(&closer, &QTimer::timeout, [&] {
            if (QWidget *box = QApplication::activeModalWidget()) toldUser = box->close();
        });
        closer.start(0);
        object = TbOleNewObject(document, nullptr, nullptr, 0);
        EXPECT_NE(bool(load(object, bytes)), toldUser);
        TbOleDeleteObject(object);
    }
}

TEST_F(EmbeddingTest, ShowsWhatIsInTheFile) {
    QImage red(300, 100, QImage::Format_RGB32);
    red.fill(Qt::red);
    red.save(path("red.png"));
    write(path("text.txt"), "Prima riga\n");
    write(path("data.bin"), QByteArray("\1\2\3\0", 4));
    const auto shown = [&](const char *name) {
        TbOleObject *object = make(TbOleInsertFile, path(name));
        TbOleBlock block;
        EXPECT_TRUE(TbOleCopyData(object, "image/png", nullptr, &block));
        TbOleDeleteObject(object);
        return QImage::fromData(taken(block));
    };
    const QImage picture = shown("red.png"), text = shown("text.txt"), other = shown("data.bin");
    EXPECT_EQ(picture.size(), red.size());
    EXPECT_EQ(picture.pixelColor(150, 50), QColor(Qt::red));
    EXPECT_GT(text.width(), 600) << "a page of text";
    EXPECT_GT(other.height(), 0);
    EXPECT_LT(other.height(), 250) << "an icon and its name";
}

// In place, beside it and renamed, and once more: what the program saves comes back, as long as the object
// lives.
TEST_F(EmbeddingTest, OtherProgramsChangeTheFile) {
    write(path("lettera.txt"), "Prima");
    TbOleObject *object = make(TbOleInsertFile, path("lettera.txt"));
    TbOleSave(object);
    desktopRuns("printf Dopo > \"$1\"");
    ASSERT_TRUE(TbOleDoVerb(object, TbOleOpen, nullptr, nullptr, 1, 1));
    EXPECT_TRUE(heard({TbOleMsgShowWindow, 1}));
    const QString open = openFolder + "/lettera.txt";
    EXPECT_EQ(QFileInfo(openFolder).permissions() & (QFile::ReadGroup | QFile::ReadOther), 0);
    EXPECT_TRUE(QTest::qWaitFor([&] { return contentOf(stored) == "Dopo"; }));
    write(open + "~", "Ancora");
    ASSERT_EQ(rename(QFile::encodeName(open + "~"), QFile::encodeName(open)), 0);
    EXPECT_TRUE(QTest::qWaitFor([&] { return contentOf(stored) == "Ancora"; }));

    // The host could not store it: it will be asked again, until it has.
    refuse = true;
    write(open, "Infine");
    EXPECT_FALSE(TbOleSave(object));
    EXPECT_EQ(contentOf(stored), "Ancora");
    bytesOf(object); // taking the bytes is not yet storing them
    refuse = false;
    EXPECT_TRUE(TbOleUpdateOpen(object));
    EXPECT_EQ(contentOf(stored), "Infine");
    told.clear();
    EXPECT_TRUE(TbOleSave(object));
    EXPECT_FALSE(heard({TbOleMsgObjectSaved, 0})) << "nothing has changed";
    TbOleDeleteObject(object);
    EXPECT_EQ(read(open), "Infine") << "the folder is the host's";

    object = TbOleNewObject(document, nullptr, nullptr, 0);
    ASSERT_TRUE(load(object, stored));
    EXPECT_TRUE(TbOleSave(object));
    EXPECT_FALSE(heard({TbOleMsgObjectSaved, 0})) << "it was only looked at";
    EXPECT_TRUE(TbOleSetDrawAspect(object, TbOleIcon, 0));
    EXPECT_TRUE(TbOleSave(object));
    EXPECT_TRUE(heard({TbOleMsgObjectSaved, 0})) << "the host stores how it is shown";
    TbOleDeleteObject(object);
}

TEST_F(EmbeddingTest, TellsWhenNoProgramOpensTheFile) {
    write(path("a.txt"), "Uno");
    TbOleObject *object = make(TbOleInsertFile, path("a.txt"));
    desktopRuns("exit 3");
    QString message;
    answer([&](QDialog &dialog) {
        message = static_cast<QMessageBox &>(dialog).text();
        dialog.accept();
    });
    TbOleDoVerb(object, TbOlePrimary, nullptr, nullptr, 1, 1);
    EXPECT_TRUE(QTest::qWaitFor([&] { return message.contains("a.txt"); }));
    EXPECT_TRUE(heard({TbOleMsgShowWindow, 0}));
    TbOleDeleteObject(object);
}

TEST_F(EmbeddingTest, NotesShowOnlyTheirOwnPictures) {
    const auto picture = [](Qt::GlobalColor colour) {
        QImage image(40, 40, QImage::Format_RGB32);
        image.fill(colour);
        QByteArray bytes;
        QBuffer buffer(&bytes);
        image.save(&buffer, "PNG");
        return bytes;
    };
    write(path("rosso.png"), picture(Qt::red));
    const QByteArray file = QFile::encodeName(path("rosso.png"));
    const QByteArray html = "<body background=\"" + file + "\"><img src=\"file://" + file + "\"><img src=\"" +
                            file + "\"><img src=\"data:image/png;base64," + picture(Qt::blue).toBase64() +
                            "\"></body>";
    const QByteArray note = embedding::toCompoundFile({embedding::NoteType, {{"Note", html}}});
    QImage shown;
    ASSERT_TRUE(shown.loadFromData(contentOf(note, "image/png")));
    int red = 0, blue = 0;
    for (int i = 0; i < shown.width() * shown.height(); ++i) {
        const QColor colour = shown.pixelColor(i % shown.width(), i / shown.width());
        red += colour.red() > 200 && colour.green() < 50 && colour.alpha() > 200;
        blue += colour.blue() > 200 && colour.green() < 50 && colour.alpha() > 200;
    }
    EXPECT_EQ(red, 0);
    EXPECT_GT(blue, 1000);
}

// Names and contents come from elsewhere.
TEST_F(EmbeddingTest, AsksBeforeItOpensWhatCouldRun) {
    desktopRuns("touch \"$0.ran\"");
    for (const char *name : {"gioco.desktop", "prova.sh", "finto.txt", "Fattura 12.pdf<style>.desktop"}) {
        write(path(name), "#!/bin/sh\n");
        TbOleObject *object = make(TbOleInsertFile, path(name));
        bool asked = false;
        answer([&](QDialog &dialog) {
            asked = true;
            EXPECT_EQ(static_cast<QMessageBox &>(dialog).textFormat(), Qt::PlainText)
                << "a name could hide the text";
            dialog.reject();
        });
        EXPECT_FALSE(TbOleDoVerb(object, TbOlePrimary, nullptr, nullptr, 1, 1)) << name;
        EXPECT_TRUE(asked) << name;
        TbOleDeleteObject(object);
    }
    QTest::qWait(50);
    EXPECT_FALSE(QFile::exists(path("xdg-open.ran")));
    EXPECT_FALSE(QFile::exists(path("open"))) << "nothing was written";
}

TEST_F(EmbeddingTest, LinksFollowTheirSource) {
    QDir(folder.path()).mkdir("docs");
    write(path("docs/a.txt"), "Uno");
    TbOleObject *link = make(TbOleInsertLink, path("docs/a.txt"));
    EXPECT_TRUE(TbOleIsLink(link));
    EXPECT_TRUE(TbOleLinkIsUpToDate(link));
    TbOleSave(link);
    EXPECT_LT(stored.size(), 20000);

    QFile changed(path("docs/a.txt"));
    ASSERT_TRUE(changed.open(QIODevice::ReadWrite));
    changed.write("Due");
    changed.flush();
    changed.setFileTime(QDateTime::currentDateTime().addSecs(5), QFile::FileModificationTime);
    EXPECT_FALSE(TbOleLinkIsUpToDate(link));
    told.clear();
    EXPECT_TRUE(TbOleUpdateLink(link));
    EXPECT_TRUE(heard({TbOleMsgObjectChanged, 0}));
    EXPECT_TRUE(TbOleSave(link));

    changed.remove();
    EXPECT_FALSE(TbOleUpdateLink(link));
    EXPECT_FALSE(TbOleCanUpdateLink(link));
    EXPECT_TRUE(heard({TbOleMsgLinkState, 0}));
    TbOleDeleteObject(link);

    // The host's file and the link's have moved together, or been copied.
    QDir(folder.path()).mkpath("moved/docs");
    write(path("moved/docs/a.txt"), "Tre");
    const QByteArray first = path("host.tb3").toUtf8(), second = path("moved/host.tb3").toUtf8();
    const auto content = [&](const QByteArray &host, const QByteArray &bytes) {
        TbOleDoc *document = TbOleNewDoc(window, host);
        TbOleObject *link = TbOleNewObject(document, nullptr, nullptr, 0);
        EXPECT_TRUE(load(link, bytes));
        EXPECT_TRUE(TbOleUpdateLink(link));
        TbOleBlock content;
        TbOleCopyData(link, "text/plain", nullptr, &content);
        TbOleDeleteObject(link);
        TbOleDeleteDoc(document);
        return taken(content);
    };
    EXPECT_EQ(content(second, stored), "Tre");
    write(path("docs/a.txt"), "Due");
    EXPECT_EQ(content(second, stored), "Tre") << "the copied folder has its own";
    EXPECT_EQ(content(first, stored), "Due");

    // Pasted into the other host's file it still leads to the first one's.
    for (const QByteArray &from : {first, QByteArray("Fatture")}) {
        QMimeData data;
        data.setData(TbOleEmbeddedObject, stored);
        TbOleBlock descriptor;
        ASSERT_TRUE(TbOleNewObjectDescriptor(nullptr, TbOleContent, 0, 0, "", from, &descriptor));
        data.setData(TbOleObjectDescriptor, taken(descriptor));
        TbOleDoc *other = TbOleNewDoc(window, second);
        link = TbOleGetOleData(other, &data, TbOleEmbeddedObject, 0, nullptr);
        ASSERT_TRUE(link);
        EXPECT_EQ(content(second, bytesOf(link)), "Due");
        TbOleDeleteObject(link);
        TbOleDeleteDoc(other);
    }
}

TEST_F(EmbeddingTest, ObjectsTravelByTheClipboard) {
    write(path("a.txt"), "Uno");
    TbOleObject *object = make(TbOleInsertFile | TbOleInsertAsIcon, path("a.txt"));
    ASSERT_TRUE(TbOleSetClipboard(object, nullptr, nullptr));
    TbOleDeleteObject(object);
    const TbOlePasteEntry entries[] = {{"text/html", "Testo", "", 0, 0},
                                       {TbOleEmbeddedObject, "Oggetto", "", 1, 0}};
    EXPECT_EQ(TbOleSetupPasteFmts(entries, 2), 1);
    char name[64];
    EXPECT_TRUE(TbOleGetUserType(nullptr, name, sizeof name));
    EXPECT_STREQ(name, "File incorporato");
    answer([](QDialog &dialog) { dialog.accept(); });
    TbOlePasteRequest request{};
    ASSERT_TRUE(TbOlePasteSpecial(document, &request));
    EXPECT_STREQ(request.format, TbOleEmbeddedObject);
    object = TbOleGetOleData(document, nullptr, request.format, request.link, nullptr);
    ASSERT_TRUE(object);
    EXPECT_EQ(TbOleGetDrawAspect(object), TbOleIcon);
    EXPECT_EQ(contentOf(bytesOf(object)), "Uno");
    TbOleDeleteObject(object);
    EXPECT_TRUE(TbOleSetClipboard(nullptr, nullptr, nullptr));
    EXPECT_FALSE(TbOleGetOleData(document, nullptr, TbOleEmbeddedObject, 0, nullptr));
}

} // namespace
