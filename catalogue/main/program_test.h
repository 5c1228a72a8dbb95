// For tests: the whole program on a copy of the sample archive, with settings of its own beside the test
// program.
#pragma once

#include "catalogue/main/mainwindow.h"

#include "platform/forms/answers.h"
#include "platform/profile/profile.h"

#include <QApplication>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <gtest/gtest.h>

class ProgramTest : public testing::Test {
protected:
    void SetUp() override {
        // The window of the test before has ended the event loop: without a new one no dialog would wait.
        QTimer::singleShot(0, qApp, &QCoreApplication::quit);
        QApplication::exec();
        const QString settings = programFolder() + "/scf.ini";
        QFile::remove(settings);
        ASSERT_TRUE(QFile::copy(SOURCE_DIR "/../main/scf.ini", settings));
        path = folder.filePath("prova.mdb");
        ASSERT_TRUE(QFile::copy(PROGRAMS "/esempi.db", path));
        catalogue::session() = {};
        start();
    }
    void TearDown() override { window->close(); }

    void start() {
        window = std::make_unique<catalogue::frmMain>();
        ASSERT_TRUE(window->bApriDB(catalogue::Apertura::Percorso, path, true));
        window->Avvia();
        window->activateWindow();
    }

    // Runs step in the next modal window that opens, unless another one is given before that.
    void inDialog(const std::function<void(QWidget *)> &step) {
        dialogs_.disconnect();
        QObject::connect(&dialogs_, &QTimer::timeout, &dialogs_, [this, step] {
            QWidget *dialog = QApplication::activeModalWidget();
            if (!dialog) return;
            dialogs_.stop();
            step(dialog);
        });
        dialogs_.start(5);
    }
    void menu(const QString &name) { window->findChild<QAction *>(name)->trigger(); }
    static void press(QWidget *dialog, const QString &button) {
        QTest::mouseClick(dialog->findChild<QWidget *>(button), Qt::LeftButton);
    }
    template <class T> static T *control(QWidget *dialog, const QString &name) {
        T *found = dialog->findChild<T *>(name);
        EXPECT_TRUE(found) << name.toStdString();
        return found;
    }
    static void choose(QWidget *dialog, const QString &list, const QString &text) {
        auto *combo = control<QComboBox>(dialog, list);
        const int row = combo->findText(text);
        EXPECT_GE(row, 0) << text.toStdString();
        combo->setCurrentIndex(row);
    }
    // SCREENSHOTS names a folder for pictures of the windows.
    static void picture(QWidget *dialog, const QString &name) {
        const QString pictures = qEnvironmentVariable("SCREENSHOTS");
        if (!pictures.isEmpty()) dialog->grab().save(pictures + '/' + name + ".png");
    }

    // What the sqlite3 program answers.
    QString sql(const QString &statement) {
        QProcess process;
        process.start("sqlite3", {path, statement});
        process.waitForFinished();
        return QString::fromUtf8(process.readAllStandardOutput() + process.readAllStandardError()).trimmed();
    }

    QTemporaryDir folder;
    QString path;
    forms::Answers user;
    std::unique_ptr<catalogue::frmMain> window;

private:
    QTimer dialogs_;
};
