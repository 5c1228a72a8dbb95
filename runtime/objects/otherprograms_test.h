// Stands for the desktop's programs while it lives: whatever is opened runs a line of shell.
#pragma once

#include "runtime/objects/live.h"

#include <QDir>
#include <QFile>
#include <QStandardPaths>
#include <gtest/gtest.h>

namespace objects {

class OtherPrograms {
public:
    explicit OtherPrograms(const QString &folder) : m_folder(folder), m_formerPath(qgetenv("PATH")) {
        QStandardPaths::setTestModeEnabled(true);
        QDir(QString::fromStdString(folderForFiles())).removeRecursively();
        qputenv("PATH", folder.toLocal8Bit() + ':' + m_formerPath);
    }
    ~OtherPrograms() { qputenv("PATH", m_formerPath); }
    OtherPrograms(const OtherPrograms &) = delete;

    void run(const QByteArray &shell) {
        QFile program(m_folder + "/xdg-open");
        ASSERT_TRUE(program.open(QIODevice::WriteOnly));
        program.write("#!/bin/sh\necho \"$1\" > \"$0.file\"\n" + shell + '\n');
        program.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }
    QString openedFile() const {
        QFile file(m_folder + "/xdg-open.file");
        return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll().trimmed()) : QString();
    }

private:
    QString m_folder;
    QByteArray m_formerPath;
};

} // namespace objects
