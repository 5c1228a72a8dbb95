// The whole program with one solution, driven by keys and clicks as a person does it.
//
//     Program program(R"(
//         field Nome text
//         layout Scheda
//           body 100
//             field Nome 10 10 200 18
//         record
//     )");
//     program.click("Nome");
//     program.type("Rossi\t");
//     EXPECT_EQ(program.value("Nome"), "Rossi");
//
// The source is that of tbmake. Whatever asks something waits inside the key or click: begin a dialogs::User,
// see user_test.h, before it.
#pragma once

#include "runtime/dialogs/user_test.h"
#include "runtime/shell/shell.h"
#include "tools/tbmake/maker.h"

#include <QDragEnterEvent>
#include <QMimeData>
#include <QStandardPaths>
#include <QTemporaryDir>

namespace shell {

class Program {
public:
    // `folder`: where the source names pictures from.
    explicit Program(const char *source, const std::string &folder = ".") {
        QStandardPaths::setTestModeEnabled(true);
        qputenv("XDG_RUNTIME_DIR", m_folder.path().toLocal8Bit()); // apart from other programs of this user
        EXPECT_EQ(maker::make(source, path(), folder), "");
        start();
    }
    void start(bool kiosk = false) {
        m_shell = std::make_unique<Shell>(kiosk);
        if (!kiosk) {
            m_shell->frame().setWindowState(Qt::WindowNoState); // it starts enlarged
            m_shell->frame().setGeometry(0, 0, 1000, 700);
        }
        m_shell->frame().show();
        m_shell->open({QString::fromStdString(path())});
        m_shell->frame().activateWindow();
        settle();
    }
    std::string path(const char *file = "Prova.TB3") const { return m_folder.filePath(file).toStdString(); }
    Shell &shell() { return *m_shell; }
    void end() { m_shell.reset(); }
    void restart() {
        end();
        start();
    }

    DocumentWindow &window() { return *frontWindow(); }
    Document &document() { return window().document(); }
    QWidget *keys() { // who gets them
        // Without a window manager nobody does after a menu has closed quickly.
        if (!QApplication::focusWidget()) QApplication::setActiveWindow(window().window().widget()->window());
        return QApplication::focusWidget();
    }

    // ---- What a person does
    // "\t" is the tab key, "\n" the return key.
    void type(const QString &text) {
        for (const QChar character : text) {
            if (character == '\t')
                key(Qt::Key_Tab);
            else if (character == '\n')
                key(Qt::Key_Return);
            else
                QTest::keyClicks(keys(), QString(character));
        }
        settle();
    }
    void key(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        QTest::keyClick(keys(), key, modifiers);
        settle();
    }
    void click(const char *field, int row = 1, int repetition = 1) {
        const Rect16 box = window().placeOf({object(field), row, repetition});
        clickAt({int16_t(box.left + 3), int16_t(box.top + box.height() / 2)});
    }
    void clickAt(Point16 at) {
        QWidget *canvas = window().window().widget();
        const QPoint point(at.h, at.v);
        // The press may wait for the button to be up.
        QTimer::singleShot(1, canvas, [=] { QTest::mouseRelease(canvas, Qt::LeftButton, {}, point); });
        QTest::mousePress(canvas, Qt::LeftButton, {}, point);
        settle();
    }
    void choose(int menu, int item) { // from a menu
        m_shell->frame().command({menu, item});
        settle();
    }
    // From another program, or a file manager; false: it is not taken there.
    bool drop(const QMimeData &data, QPoint at, Qt::KeyboardModifiers held = {}) {
        QWidget *canvas = window().window().widget();
        QDragEnterEvent enter(at, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(canvas, &enter);
        QDragMoveEvent move(at, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(canvas, &move);
        const bool taken = move.isAccepted();
        QDropEvent drop(at, Qt::CopyAction, &data, Qt::LeftButton, held);
        if (taken) QApplication::sendEvent(canvas, &drop);
        settle();
        return taken;
    }
    void settle() { // what was put off happens now
        for (int i = 0; i < 4; ++i)
            QTest::qWait(1);
    }
    void idle(int rounds = 1) { // what painting has left out is fetched
        for (int i = 0; i < rounds; ++i) {
            m_shell->frame().idleNow();
            settle();
        }
    }

    // ---- What there is
    CatalogKey field(const char *name) {
        const Answer<CatalogKey> key = findFieldByName(document(), toText(QString::fromUtf8(name)));
        EXPECT_TRUE(key) << name;
        return key.valueOr({});
    }
    int object(const char *name) {
        const CatalogKey key = field(name);
        const Layout &layout = window().layout();
        for (size_t i = 0; i < layout.objects.size(); ++i) {
            const LayoutObject &object = layout.objects[i];
            if (object.kind == LayoutObject::Field && object.field == key.field &&
                object.relationship == key.relationship)
                return int(i);
        }
        ADD_FAILURE() << name << " is not on the layout";
        return -1;
    }
    // Of the record shown; related ones by their row.
    std::string value(const char *name, int row = 1, int repetition = 1) {
        CatalogKey key = field(name);
        RecordCursor cursor = window().cursor();
        if (!key.relationship.empty()) {
            const Answer<RecordCursor> related = RecordCursor::related(cursor, key.relationship, row);
            if (!related) return "no row";
            cursor = *related;
            key.relationship.clear();
        }
        key.repetition = repetition;
        const Answer<FieldValue> value = getValue(cursor, key);
        return value ? toQString(value->text.text).toStdString() : "absent";
    }
    std::string edited() { // the field's text as the person sees it
        EditRecord *text = ActiveEdit::text();
        return text ? toQString(text->QTEGetText()).toStdString() : "no text";
    }
    std::string selected() {
        EditRecord *text = ActiveEdit::text();
        if (!text) return "no text";
        const auto [start, end] = text->QTEGetSelRange();
        return toQString(text->QTEGetText().substr(size_t(start), size_t(end - start))).toStdString();
    }
    std::string inField() { // its name; empty between fields
        if (ActiveEdit::place().object < 0) return {};
        const LayoutObject &object = window().layout().objects[size_t(ActiveEdit::place().object)];
        return toQString(fieldName(document(), {object.relationship, object.field, 1})).toStdString();
    }

private:
    QTemporaryDir m_folder;
    std::unique_ptr<Shell> m_shell;
};

} // namespace shell
