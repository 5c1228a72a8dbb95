#include "embedding/foreign_test.h"
#include "embedding/test_host.h"

#include <QMessageBox>
#include <QPushButton>

namespace {

class ForeignObjects : public HostTest {
protected:
    // Opens it, presses the button in the message, and answers Convert as it comes. What the desktop got.
    QByteArray openedAfterConverting(const QByteArray &object, QString &message) {
        desktopRuns("cp \"$1\" \"$0.got\"; basename \"$1\" > \"$0.name\"");
        QFile::remove(path("xdg-open.name"));
        TbOleObject *live = TbOleNewObject(document, nullptr, nullptr, 0);
        EXPECT_TRUE(load(live, object));
        EXPECT_EQ(bytesOf(live), object) << "it stays as it came";
        answer([&](QDialog &dialog) {
            auto &box = static_cast<QMessageBox &>(dialog);
            message = box.text();
            answer([](QDialog &convert) { convert.accept(); });
            for (QAbstractButton *button : box.buttons())
                if (box.buttonRole(button) == QMessageBox::ActionRole) return button->click();
            box.accept();
        });
        TbOleDoVerb(live, TbOlePrimary, nullptr, nullptr, 1, 1);
        EXPECT_TRUE(QTest::qWaitFor([&] { return read(path("xdg-open.name")).endsWith('\n'); }));
        TbOleSave(live);
        EXPECT_NE(stored, object);
        TbOleDeleteObject(live);
        return read(path("xdg-open.name")).trimmed() + '|' + read(path("xdg-open.got"));
    }
};

TEST_F(ForeignObjects, BecomeFilesThatOtherProgramsOpen) {
    QString message;
    const QByteArray word = foreignObject("WordDocument", QByteArray(600, 'W'));
    EXPECT_EQ(openedAfterConverting(word, message), "Documento Word.doc|" + word);
    EXPECT_TRUE(message.contains("Documento Word")) << message.toStdString();
    EXPECT_EQ(openedAfterConverting(foreignObject("CONTENTS", "%PDF-1.4\n"), message),
              "Documento Word.pdf|%PDF-1.4\n");
    const QByteArray picture = "BM\x3A" + QByteArray(60, '\0');
    EXPECT_EQ(
        openedAfterConverting(foreignObject("\1Ole10Native", QByteArray("\x3F\0\0\0", 4) + picture), message),
        "Documento Word.bmp|" + picture);
}

TEST_F(ForeignObjects, StayAsTheyAreWhenNobodyKnowsTheirDocument) {
    const QByteArray drawing = foreignObject("Disegno", "\1\2\3");
    TbOleObject *live = TbOleNewObject(document, nullptr, nullptr, 0);
    ASSERT_TRUE(load(live, drawing));
    answer([](QDialog &convert) { convert.accept(); });
    const TbOleConvertRequest request{};
    EXPECT_TRUE(TbOleConvertObjDlg(live, &request, 1));
    EXPECT_EQ(bytesOf(live), drawing);
    ASSERT_TRUE(TbOleSetClipboard(live, nullptr, nullptr));
    TbOleDeleteObject(live);
    live = TbOleGetOleData(document, nullptr, TbOleEmbeddedObject, 0, nullptr);
    EXPECT_EQ(bytesOf(live), drawing);
    TbOleDeleteObject(live);
}

} // namespace
