#include "embedding/test_host.h"

#include <QMessageBox>
#include <QPushButton>
#include <gsf/gsf.h>

namespace {

class ForeignObjects : public HostTest {
protected:
    // As another system's program leaves it: class, the kind's name, and its document.
    static QByteArray made(const char *stream, const QByteArray &document) {
        GsfOutput *memory = gsf_output_memory_new();
        GsfOutfile *file = gsf_outfile_msole_new(memory);
        const guint8 type[16] = {6, 9, 2, 0, 0, 0, 0, 0, 0xC0, 0, 0, 0, 0, 0, 0, 0x46};
        gsf_outfile_msole_set_class_id(GSF_OUTFILE_MSOLE(file), type);
        const QByteArray name = "Documento Word", description = QByteArray(28, '\0') + char(name.size() + 1) + QByteArray(3, '\0') + name + '\0';
        for (const auto &[part, bytes] : {std::pair<const char *, QByteArray>("\1CompObj", description), {stream, document}}) {
            GsfOutput *child = gsf_outfile_new_child(file, part, FALSE);
            gsf_output_write(child, size_t(bytes.size()), reinterpret_cast<const guint8 *>(bytes.constData()));
            gsf_output_close(child);
            g_object_unref(child);
        }
        gsf_output_close(GSF_OUTPUT(file));
        const QByteArray whole(reinterpret_cast<const char *>(gsf_output_memory_get_bytes(GSF_OUTPUT_MEMORY(memory))),
                               qsizetype(gsf_output_size(memory)));
        g_object_unref(file);
        g_object_unref(memory);
        return whole;
    }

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
    const QByteArray word = made("WordDocument", QByteArray(600, 'W'));
    EXPECT_EQ(openedAfterConverting(word, message), "Documento Word.doc|" + word);
    EXPECT_TRUE(message.contains("Documento Word")) << message.toStdString();
    EXPECT_EQ(openedAfterConverting(made("CONTENTS", "%PDF-1.4\n"), message), "Documento Word.pdf|%PDF-1.4\n");
}

TEST_F(ForeignObjects, StayAsTheyAreWhenNobodyKnowsTheirDocument) {
    const QByteArray drawing = made("Disegno", "\1\2\3");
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
