// The smaller services: colours, drawn controls, pointers, clipboard and drags, file dialogs, sounds.
#include "platform/toolbox/clipboard.h"
#include "platform/toolbox/colours.h"
#include "platform/toolbox/controls.h"
#include "platform/toolbox/cursors.h"
#include "platform/toolbox/filedialogs.h"
#include "platform/toolbox/sound.h"

#include <QApplication>
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QDropEvent>
#include <QFileDialog>
#include <QLineEdit>
#include <QMessageBox>
#include <QMimeData>
#include <QProcess>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTimer>
#include <QUrl>
#include <QWindow>
#include <QtTest>
#include <gtest/gtest.h>
#include <set>

using namespace toolbox;

TEST(Colours, ThePaletteHoldsEachColourOnceAndFindsIt) {
    std::set<Colour> seen;
    for (int position = 1; position <= PaletteColours; ++position) {
        EXPECT_EQ(PaletteIndexOfColour(PaletteColourAt(position)), position);
        seen.insert(PaletteColourAt(position));
    }
    EXPECT_EQ(seen.size(), size_t(PaletteColours));
    for (const Colour c : {Black, White, 0x0000FFu, 0x00FF00u, 0xFF0000u, 0x00FFFFu})
        EXPECT_TRUE(seen.count(c)) << c;
    EXPECT_EQ(PaletteIndexOfColour(0x123456), 2);
    EXPECT_EQ(PaletteColourAt(PaletteColours + 1), 0x333333u);
}

TEST(Colours, DrawingColoursStandOutAndFollowThePrinter) {
    EXPECT_FALSE(IsDarkColour(0x00FF00));
    EXPECT_TRUE(IsDarkColour(0x0000FF));
    EXPECT_EQ(LightenColour(0xF01000, 0x20), 0xFF3020u);
    EXPECT_EQ(DarkenColour(0xF01000, 0x20), 0xD00000u);
    const struct {
        Inks inks;
        Colour colour;
        bool seen;
        Colour fore;
    } cases[] = {{Inks::All, 0x40C0FF, true, 0x40C0FF},   {Inks::All, White, true, White},
                 {Inks::Eight, 0x40C0FF, true, 0x00FFFF}, {Inks::Black, 0x40C0FF, false, White},
                 {Inks::Black, 0x800000, true, Black},    {Inks::Black, White, false, White}};
    for (const auto &c : cases) {
        Canvas canvas(QSize(4, 4));
        canvas.inks = c.inks;
        EXPECT_EQ(SetDrawColor(canvas, c.colour, 2), c.seen) << int(c.inks) << " " << c.colour;
        EXPECT_EQ(canvas.foreColor(), c.fore);
    }
}

TEST(Controls, AButtonIsPressedWhileTheMouseIsInside) {
    Window window(WindowKind::DialogPort, nullptr);
    window.widget()->resize(200, 100);
    window.show();
    const Rect16 rect{10, 10, 100, 32};
    const Control ok{.title = "OK"};
    DrawControl(window.port(), ok, rect);
    const QImage normal = window.port().image().copy();
    for (const bool inside : {true, false}) {
        bool answer = !inside, pressed = false;
        window.mouseDown = [&](const MousePress &) { answer = TrackControlButton(window, ok, rect); };
        const QPoint end = inside ? QPoint(60, 20) : QPoint(150, 80);
        QTimer::singleShot(20, [&] { pressed = window.port().image() != normal; });
        QTimer::singleShot(40, [&] { QTest::mouseMove(window.widget(), end); });
        QTimer::singleShot(60, [&] { QTest::mouseRelease(window.widget(), Qt::LeftButton, {}, end); });
        QTest::mousePress(window.widget(), Qt::LeftButton, {}, {20, 20});
        EXPECT_EQ(answer, inside);
        EXPECT_TRUE(pressed);
        EXPECT_EQ(window.port().image(), normal);
    }
}

TEST(Cursors, ABusyPointerAppearsOnlyWhenItLasts) {
    CursorPush(BusyCursor, 3);
    CursorIdle();
    EXPECT_EQ(QGuiApplication::overrideCursor(), nullptr);
    CursorPop();
    SetCursorFrames(StoppableCursor, {QCursor(Qt::BusyCursor), QCursor(Qt::WaitCursor)});
    CursorPush(StoppableCursor, 2);
    Delay(4);
    CursorPush(StoppableCursor, 45); // a part of the same operation does not put it off
    UserAbortRequested();
    ASSERT_NE(QGuiApplication::overrideCursor(), nullptr);
    EXPECT_EQ(QGuiApplication::overrideCursor()->shape(), Qt::BusyCursor);
    Delay(17);
    CursorIdle();
    EXPECT_EQ(QGuiApplication::overrideCursor()->shape(), Qt::WaitCursor);
    CursorPop();
    EXPECT_NE(QGuiApplication::overrideCursor(), nullptr);
    CursorPop();
    EXPECT_EQ(QGuiApplication::overrideCursor(), nullptr);
}

TEST(Clipboard, KeepsPartsAndSpeaksToOtherPrograms) {
    int made = 0;
    Parts parts;
    parts.put("TEXT", toText(QString::fromUtf8("Perch\u00e9\r\u00bb")));
    parts.promise("TBP3", [&made] { return ++made, Bytes("\0\1x", 3); });
    PutScrap(parts);
    EXPECT_EQ(made, 0);
    EXPECT_EQ(QGuiApplication::clipboard()->text(), QString::fromUtf8("Perch\u00e9\n\u00bb"));
    EXPECT_EQ(QGuiApplication::clipboard()->mimeData()->data("text/plain;charset=utf-8"),
              "Perch\u00e9\n\u00bb");
    EXPECT_EQ(GetScrap().get("TBP3"), Bytes("\0\1x", 3));
    EXPECT_EQ(GetScrap().get("TBP3"), Bytes("\0\1x", 3));
    EXPECT_EQ(made, 1);
    EXPECT_FALSE(GetScrap().has("PICT"));

    QGuiApplication::clipboard()->setText(QString::fromUtf8("citt\u00e0"));
    EXPECT_EQ(toQString(*GetScrap().get("TEXT")), QString::fromUtf8("citt\u00e0"));
    EXPECT_EQ(GetScrap().get("WTXT"), "citt\xE0");
    QImage red(3, 2, QImage::Format_RGB32);
    red.fill(Qt::red);
    QGuiApplication::clipboard()->setImage(red);
    const Bytes bit = GetScrap().get("BIT ").value_or("");
    EXPECT_EQ(QImage::fromData(QByteArray::fromStdString(bit)).size(), QSize(3, 2));
    Parts picture;
    picture.put("PTFR", "a form that others do not know");
    picture.put("BIT ", bit);
    PutScrap(picture);
    EXPECT_EQ(QGuiApplication::clipboard()->image().pixel(0, 0), qRgb(255, 0, 0));
    ZeroScrap();
    EXPECT_TRUE(GetScrap().types().empty());
}

// As programs offer a text under Wayland.
TEST(Clipboard, AFormatOfOthersIsNotTakenForOurPartOfThatName) {
    const QString text = QString::fromUtf8("Societ\u00e0 12 \u20ac");
    auto *data = new QMimeData;
    for (const char *format : {"text/plain", "TEXT", "STRING", "UTF8_STRING"})
        data->setData(format, text.toUtf8());
    QGuiApplication::clipboard()->setMimeData(data);
    EXPECT_EQ(toQString(GetScrap().get("TEXT").value_or("")), text);
    EXPECT_EQ(GetScrap().get("text/plain"), text.toStdString());
}

TEST(Clipboard, DropsReachTheWindowsTarget) {
    Window window(WindowKind::Document, nullptr);
    window.widget()->resize(100, 100);
    window.show();
    std::string log;
    SetDropTarget(window, {.wants = {},
                           .within =
                               [&](const Parts &parts, Point16 at, int, int) {
                                   log += "within ";
                                   return parts.has("OFN ") && at.h < 50 ? DragCopy : DragNone;
                               },
                           .leave = [&] { log += "leave "; },
                           .drop =
                               [&](const Parts &parts, Point16, int modifiers, int) {
                                   log += *parts.get("OFN ") + (modifiers == ShiftKey ? " shift" : "");
                                   return DragCopy;
                               }});
    QMimeData data;
    data.setUrls({QUrl::fromLocalFile("/tmp/foto.png")});
    QDragEnterEvent enter({10, 5}, Qt::CopyAction, &data, Qt::LeftButton, {});
    QCoreApplication::sendEvent(window.widget(), &enter);
    for (const int x : {10, 70}) {
        QDragMoveEvent move({x, 5}, Qt::CopyAction, &data, Qt::LeftButton, {});
        QCoreApplication::sendEvent(window.widget(), &move);
        EXPECT_EQ(move.isAccepted(), x == 10);
    }
    QDropEvent drop({10, 5}, Qt::CopyAction, &data, Qt::LeftButton, Qt::ShiftModifier);
    QCoreApplication::sendEvent(window.widget(), &drop);
    EXPECT_EQ(log, "within within within leave /tmp/foto.png shift");
}

// The tests' screen knows no drags, so this one starts itself again on another.
TEST(Clipboard, TheMouseDragsPartsToAnotherWindow) {
    if (QGuiApplication::platformName() == "offscreen") {
        QProcess again;
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("QT_QPA_PLATFORM", "minimal");
        again.setProcessEnvironment(environment);
        again.setProcessChannelMode(QProcess::MergedChannels);
        again.start(QCoreApplication::applicationFilePath(), {"--gtest_filter=Clipboard.TheMouse*"});
        EXPECT_TRUE(again.waitForFinished(20000));
        EXPECT_EQ(again.exitCode(), 0) << again.readAll().toStdString();
        return;
    }
    Window from(WindowKind::Document, nullptr), to(WindowKind::Document, nullptr);
    from.widget()->setGeometry(0, 0, 100, 100);
    to.widget()->setGeometry(150, 0, 100, 100);
    Text dropped;
    const auto accept = [](const Parts &, Point16, int, int) { return DragMove; };
    SetDropTarget(
        to, {.wants = {}, .within = accept, .leave = {}, .drop = [&](const Parts &parts, Point16, int, int) {
                 dropped = parts.get("TBP3").value_or("");
                 return DragMove;
             }});
    from.show();
    to.show();
    pumpEvents(3);
    Parts parts;
    parts.put("TBP3", "riga 4");
    DragAction done = DragNone;
    from.mouseDown = [&](const MousePress &) { done = TrackDrag(from, parts, {}, DragCopy | DragMove); };
    QWindow *screen = from.widget()->windowHandle();
    for (const int x : {30, 180, 200})
        QTimer::singleShot(x, [=] { QTest::mouseMove(screen, {x, 20}); });
    QTimer::singleShot(300, [=] { QTest::mouseRelease(screen, Qt::LeftButton, {}, {200, 20}); });
    QTest::mousePress(screen, Qt::LeftButton, {}, {20, 20});
    EXPECT_EQ(done, DragMove);
    EXPECT_EQ(dropped, "riga 4");
}

TEST(FileDialog, TakesNameTypeAndExtras) {
    QTemporaryDir folder;
    FileRequest request{
        .save = true,
        .prompt = "Esporta",
        .path = folder.filePath("clienti"),
        .types = {{"Testo", "*.txt"}, {"Pagina", "*.htm *.html"}},
        .extras = {{1053, "Registra solo un riferimento", {}, 0}, {1138, "Copia:", {"Intera", "Vuota"}, 0}},
        .elsewhere = {}};
    QTimer::singleShot(0, [&] {
        auto *dialog = qobject_cast<QFileDialog *>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        EXPECT_TRUE(IsStdFileUp());
        dialog->findChild<QCheckBox *>("item1053")->click();
        dialog->findChild<QComboBox *>("item1138")->setCurrentIndex(1);
        auto *types = dialog->findChild<QComboBox *>("fileTypeCombo");
        types->setCurrentIndex(1);
        emit types->textActivated(types->currentText());
        emit types->activated(1);
        dialog->findChild<QLineEdit *>("fileNameEdit")->setText("soci");
        QMetaObject::invokeMethod(dialog, "accept");
    });
    ASSERT_TRUE(StdFile(request));
    EXPECT_EQ(request.path, folder.filePath("soci.htm"));
    EXPECT_EQ(request.type, 1);
    EXPECT_EQ(request.extras[0].value, 1);
    EXPECT_EQ(request.extras[1].value, 1);

    // A choice proposes its own name, but keeps one that was typed.
    request.path = "Soci copia";
    request.extras[1].names = {"Soci copia", "Soci vuoto"};
    request.extras[1].value = 0;
    QTimer::singleShot(0, [] {
        QWidget *dialog = QApplication::activeModalWidget();
        auto *name = dialog->findChild<QLineEdit *>("fileNameEdit");
        auto *kinds = dialog->findChild<QComboBox *>("item1138");
        kinds->setCurrentIndex(1);
        EXPECT_EQ(name->text(), "Soci vuoto");
        name->setText("mio");
        kinds->setCurrentIndex(0);
        EXPECT_EQ(name->text(), "mio");
        QTest::keyClick(dialog, Qt::Key_Escape);
    });
    EXPECT_FALSE(StdFile(request));

    const QString before = request.path;
    QTimer::singleShot(0, [] { QTest::keyClick(QApplication::activeModalWidget(), Qt::Key_Escape); });
    EXPECT_FALSE(StdFile(request));
    EXPECT_EQ(request.path, before);
}

TEST(FileDialog, BeginsWhereTheLastFileForTheSamePurposeCameFrom) {
    const QTemporaryDir pictures, beside;
    const QString photo = pictures.filePath("foto.png");
    QFile(photo).open(QIODevice::WriteOnly);
    const auto begins = [&](const char *prompt, bool follows) {
        FileRequest request;
        request.prompt = prompt;
        request.path = beside.path() + '/';
        request.followsLast = follows;
        QString folder;
        QTimer::singleShot(0, [&] {
            auto *dialog = qobject_cast<QFileDialog *>(QApplication::activeModalWidget());
            folder = dialog->directory().path();
            dialog->findChild<QLineEdit *>("fileNameEdit")->setText(photo);
            QMetaObject::invokeMethod(dialog, "accept");
        });
        EXPECT_TRUE(StdFile(request));
        return folder;
    };
    EXPECT_EQ(begins("Inserisci", true), beside.path());
    EXPECT_EQ(begins("Inserisci", true), pictures.path());
    EXPECT_EQ(begins("Inserisci", false), beside.path());
    EXPECT_EQ(begins("Importa", true), beside.path());
}

TEST(FileDialog, ADateIsNoEnding) {
    const std::vector<FileRequest::Type> solutions{{"Soluzioni", "*.TB3 *.tb3"}},
        exports{{"Testo", "*.txt *.tab"}, {"Virgole", "*.csv"}};
    const struct {
        const std::vector<FileRequest::Type> &types;
        const char *typed, *saved;
    } cases[] = {{solutions, "Fatture 31.12.2026", "Fatture 31.12.2026.TB3"},
                 {solutions, "Rossi S.r.l.", "Rossi S.r.l.TB3"},
                 {solutions, "Fatture.31.dic", "Fatture.31.dic.TB3"},
                 {solutions, "Fatture.tb3", "Fatture.tb3"},
                 {exports, "Fatture 31.12.2026", "Fatture 31.12.2026.txt"},
                 {exports, "Fatture.csv", "Fatture.csv"},
                 {exports, "Fatture.asc", "Fatture.asc"}}; // as another program wants it
    for (const auto &each : cases) {
        const QTemporaryDir folder;
        FileRequest request{
            .save = true, .prompt = "Salva", .path = folder.filePath("x"), .types = each.types, .extras = {}};
        QTimer::singleShot(0, [&] {
            QWidget *dialog = QApplication::activeModalWidget();
            dialog->findChild<QLineEdit *>("fileNameEdit")->setText(each.typed);
            QMetaObject::invokeMethod(dialog, "accept");
        });
        ASSERT_TRUE(StdFile(request));
        EXPECT_EQ(QFileInfo(request.path).fileName().toStdString(), each.saved);
    }
}

TEST(FileDialog, TheWindowHasTheKeysAgainAfterAFileIsReplaced) {
    const QTemporaryDir folder;
    ASSERT_TRUE(QFile(folder.filePath("soci.txt")).open(QFile::WriteOnly));
    QLineEdit window;
    window.show();
    window.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    FileRequest request{.save = true,
                        .prompt = "Salva",
                        .path = folder.filePath("soci.txt"),
                        .types = {{"Testo", "*.txt"}},
                        .extras = {}};
    QTimer::singleShot(0, [] {
        QWidget *dialog = QApplication::activeModalWidget();
        QTimer::singleShot(0, [dialog] {
            auto *question = qobject_cast<QMessageBox *>(QApplication::activeModalWidget());
            ASSERT_TRUE(question) << "it asks before it replaces";
            EXPECT_NE(question, dialog);
            question->button(QMessageBox::Yes)->click();
        });
        QMetaObject::invokeMethod(dialog, "accept");
    });
    ASSERT_TRUE(StdFile(request));
    EXPECT_TRUE(QTest::qWaitFor([&] { return window.hasFocus(); }));
}

TEST(FileDialog, SavesUnderTheNameThatIsTypedWhateverTheListKeeps) {
    const QTemporaryDir folder;
    ASSERT_TRUE(QFile(folder.filePath("soci.txt")).open(QFile::WriteOnly));
    FileRequest request{.save = true,
                        .prompt = "Salva",
                        .path = folder.filePath("soci.txt"),
                        .types = {{"Testo", "*.txt"}},
                        .extras = {}};
    QTimer::singleShot(0, [&] {
        auto *dialog = qobject_cast<QFileDialog *>(QApplication::activeModalWidget());
        auto *name = dialog->findChild<QLineEdit *>("fileNameEdit");
        {
            const QSignalBlocker unheard(name);
            name->setText(folder.filePath("soci2.txt"));
        }
        ASSERT_EQ(dialog->selectedFiles().value(0), folder.filePath("soci.txt"));
        QTimer::singleShot(0, [] {
            if (QWidget *question = QApplication::activeModalWidget()) question->close();
        });
        QMetaObject::invokeMethod(dialog, "accept");
        if (dialog->isVisible()) dialog->reject();
    });
    EXPECT_TRUE(StdFile(request));
    EXPECT_EQ(QFileInfo(request.path).fileName().toStdString(), "soci2.txt");
}

TEST(Sound, RefusesWhatItCannotPlay) {
    const Bytes wave(
        "RIFF\x28\0\0\0WAVEfmt \x10\0\0\0\1\0\1\0\x22\x56\0\0\x44\xAC\0\0\2\0\x10\0data\4\0\0\0\0\0\1\0", 48);
    Bytes sound;
    EXPECT_EQ(WaveToSnd(wave, sound), 0);
    EXPECT_EQ(SndPlay(sound), CanPlaySound() ? 0 : NoSoundHardware);
    for (size_t cut : {0u, 11u, 20u, 44u})
        EXPECT_EQ(SndPlay(wave.substr(0, cut)), NoSound) << cut;
    if (!CanRecordSound()) {
        EXPECT_EQ(SndRecord(nullptr, sound), NoSoundHardware);
    }
}
