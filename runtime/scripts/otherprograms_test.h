// Stands for other programs while it lives: each notes what it was given, and runs a line of shell.
#pragma once

#include <QFile>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <QThread>
#include <gtest/gtest.h>

namespace scripts {

struct OtherPrograms {
    QTemporaryDir folder; // first on the path
    const QByteArray path = qgetenv("PATH");

    OtherPrograms() {
        QStandardPaths::setTestModeEnabled(true);
        qputenv("PATH", folder.path().toLocal8Bit() + ':' + path);
    }
    ~OtherPrograms() { qputenv("PATH", path); }
    OtherPrograms(const OtherPrograms &) = delete;

    QString file(const QString &name) const { return folder.filePath(name); }
    void write(const QString &name, const QByteArray &text) const {
        QFile made(file(name));
        EXPECT_TRUE(made.open(QFile::WriteOnly));
        made.write(text);
    }
    void make(const QString &name, const QByteArray &shell) const {
        write(name, "#!/bin/sh\n[ $# = 0 ] || printf '[%s]' \"$@\" > \"$0.got.new\"\n"
                    "[ $(basename $0) != sendmail ] || cat > \"$0.mail\"\nmv \"$0.got.new\" \"$0.got\"\n" +
                        shell + '\n');
        QFile::setPermissions(file(name), QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }
    // What it was given last, each argument in brackets; empty: not started yet.
    QString given(const QString &program) const {
        QFile noted(file(program + ".got"));
        return noted.open(QFile::ReadOnly) ? QString::fromUtf8(noted.readAll()) : QString();
    }
    // The same once, when it has started.
    std::string got(const QString &program) const {
        const QString noted = file(program + ".got");
        for (int i = 0; i < 100 && !QFile::exists(noted); ++i)
            QThread::msleep(10); // it may run on its own
        const QString text = given(program);
        return QFile::remove(noted) ? text.toStdString() : "nothing";
    }
};

} // namespace scripts
