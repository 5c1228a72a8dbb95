// A print queue for one test, on a server of its own.
#pragma once

#include <cups/cups.h>

#include <QDeadlineTimer>
#include <QDir>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <QThread>

namespace printers {

class TestQueue {
public:
    static constexpr const char *Name = "Prova";

    TestQueue() {
        const QByteArray root = folder.path().toUtf8();
        QDir(folder.path()).mkdir("jobs"); // what it does not know there, the server removes
        write("cupsd.conf",
              "Listen " + root +
                  "/socket\nWebInterface No\nBrowsing Off\nDefaultAuthType None\n"
                  "<Location />\nOrder allow,deny\nAllow all\n</Location>\n"
                  "<Policy default>\n<Limit All>\nOrder allow,deny\nAllow all\n</Limit>\n</Policy>\n");
        write("files.conf", "FileDevice Yes\nServerRoot " + root + "\nRequestRoot " + root +
                                "/jobs\nCacheDir " + root + "\nStateDir " + root + "\nTempDir " + root +
                                "/jobs\nErrorLog " + root + "/errors\nAccessLog " + root +
                                "/accesses\nPageLog " + root + "/pages\n");
        write("printers.conf",
              "<DefaultPrinter " + QByteArray(Name) +
                  ">\nDeviceURI file:/dev/null\nState Idle\nAccepting Yes\n</DefaultPrinter>\n");
        m_server.start("/usr/sbin/cupsd",
                       {"-f", "-c", folder.filePath("cupsd.conf"), "-s", folder.filePath("files.conf")});
        cupsSetServer(folder.filePath("socket").toUtf8());
        for (const QDeadlineTimer end(30000); jobs() < 0 && !end.hasExpired();)
            QThread::msleep(20);
    }
    ~TestQueue() {
        cupsSetServer(nullptr);
        m_server.terminate();
        m_server.waitForFinished();
    }

    int jobs() const { // that were ever handed over; -1: the server does not answer
        cups_job_t *all = nullptr;
        const int found = cupsGetJobs2(CUPS_HTTP_DEFAULT, &all, nullptr, 0, CUPS_WHICHJOBS_ALL);
        cupsFreeJobs(std::max(0, found), all);
        return found;
    }
    QByteArray last() const { // as it was handed over
        const QDir kept(folder.filePath("jobs"));
        QFile file(kept.filePath(kept.entryList({"d*"}, QDir::Files, QDir::Name).value(jobs() - 1)));
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }

private:
    void write(const char *name, const QByteArray &text) const {
        QFile file(folder.filePath(name));
        if (file.open(QIODevice::WriteOnly)) file.write(text);
    }

    QTemporaryDir folder;
    QProcess m_server;
};

} // namespace printers
