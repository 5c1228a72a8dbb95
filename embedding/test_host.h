// A small host for the tests: one window that stores one object's bytes.
#pragma once

#include "embedding/embedding.h"

#include <QApplication>
#include <QDialog>
#include <QFile>
#include <QMainWindow>
#include <QMenuBar>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <gtest/gtest.h>

inline void write(const QString &path, const QByteArray &bytes) {
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(bytes);
}
inline QByteArray read(const QString &path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray("(none)");
}

class HostTest : public testing::Test {
protected:
    struct Told {
        TbOleMsg message;
        int32_t value;
        bool operator==(const Told &) const = default;
    };

    void SetUp() override {
        test = this;
        qputenv("XDG_CONFIG_HOME", QFile::encodeName(folder.path()));
        // What the desktop would do with a file: a line of shell, with the file as $1.
        formerPath = qgetenv("PATH");
        qputenv("PATH", QFile::encodeName(folder.path()) + ':' + formerPath);
        const TbOleHost host{[](TbOleMessage *message) { return test->notify(*message); }, nullptr};
        ASSERT_TRUE(TbOleInitialize("Prova", path("open").toUtf8(), &host));
        file = frame.menuBar()->addMenu("File");
        file->addAction("Esci\tCtrl+Q");
        frame.menuBar()->addMenu("Record");
        frame.menuBar()->addMenu("Finestre");
        window = new QWidget;
        frame.setCentralWidget(window);
        frame.resize(800, 600);
        frame.show();
        const TbOleRect space{0, 255, 0, 0};
        ASSERT_TRUE(TbOleInitFrame(&frame, nullptr, nullptr, &space, "Prova"));
        document = TbOleNewDoc(window, path("host.tb3").toUtf8());
    }
    void TearDown() override {
        EXPECT_TRUE(TbOleDeleteDoc(document)) << "an object was left";
        TbOleUnInitialize();
        qputenv("PATH", formerPath);
    }

    int32_t notify(TbOleMessage &message) {
        told.push_back({message.message, message.value});
        switch (message.message) {
        case TbOleMsgObjectSaved:
            if (refuse) return 0;
            stored = bytesOf(message.object);
            return 1;
        case TbOleMsgGetWindowContext:
            message.position = place;
            message.clip = {0, 0, window->width(), window->height()};
            return 0;
        case TbOleMsgShowWindow:
            if (message.value) openFolder = message.text;
            return 0;
        case TbOleMsgNextLink: {
            const auto at = std::find(links.begin(), links.end(), message.object);
            message.object = !message.object         ? (links.empty() ? nullptr : links[0])
                             : at + 1 == links.end() ? nullptr
                                                     : at[1];
            return 1;
        }
        case TbOleMsgIsLinkKept:
            return keepsLinks;
        default:
            return 1;
        }
    }
    bool heard(Told what) const { return std::find(told.begin(), told.end(), what) != told.end(); }

    QString path(const char *name) const { return folder.path() + '/' + name; }
    void desktopRuns(const QByteArray &shell) {
        write(path("xdg-open"), "#!/bin/sh\n" + shell + '\n');
        QFile::setPermissions(path("xdg-open"), QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }

    static QByteArray bytesOf(TbOleObject *object) {
        TbOleBlock block;
        if (!TbOleGetObjectInMem(object, &block)) return {};
        return taken(block);
    }
    static QByteArray taken(const TbOleBlock &block) {
        const QByteArray bytes(reinterpret_cast<char *>(block.data), qsizetype(block.size));
        free(block.data);
        return bytes;
    }
    QByteArray contentOf(const QByteArray &stored, const char *type = "text/plain") {
        TbOleObject *object = TbOleNewObject(document, nullptr, nullptr, 1);
        TbOleBlock block{};
        if (load(object, stored)) TbOleCopyData(object, type, nullptr, &block);
        TbOleDeleteObject(object);
        return taken(block);
    }
    static bool load(TbOleObject *object, const QByteArray &bytes) {
        return TbOleLoadFromMemory(object, reinterpret_cast<const uint8_t *>(bytes.constData()),
                                   size_t(bytes.size()), nullptr, TbOleContent);
    }
    TbOleObject *make(int32_t flags, const QString &source = {}, TbOleClass type = {}) {
        TbOleInsertRequest request{};
        request.flags = flags;
        request.type = type;
        qstrcpy(request.file, source.toUtf8().constData());
        TbOleObject *object = TbOleNewObject(document, nullptr, nullptr, 0);
        EXPECT_TRUE(TbOleCreateObject(object, &request));
        return object;
    }

    // Answers the dialog that the next call opens.
    template <class Answer> void answer(Answer answer) {
        QTimer::singleShot(0, [this, answer] {
            QWidget *dialog = QApplication::activeModalWidget();
            if (!dialog) return this->answer(answer);
            answer(*static_cast<QDialog *>(dialog));
        });
    }

    static inline HostTest *test;
    QTemporaryDir folder;
    QByteArray formerPath;
    QMainWindow frame;
    QMenu *file = nullptr;
    QWidget *window = nullptr;
    TbOleDoc *document = nullptr;
    TbOleRect place{50, 40, 350, 200};
    std::vector<Told> told;
    std::vector<TbOleObject *> links;
    QByteArray stored, openFolder;
    bool refuse = false, keepsLinks = false;
};
