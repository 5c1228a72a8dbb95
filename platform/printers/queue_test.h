// Print queues for one test, on a server of their own.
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
    // The first is the computer's choice, and says nothing of its paper. The other one has labels 4 inches
    // wide and 2 high and sheets of 12 by 18, and takes others of 1 to 5 inches.
    static constexpr const char *Name = "Prova", *Other = "Etichette";

    TestQueue() {
        const QByteArray root = folder.path().toUtf8();
        QDir(folder.path()).mkdir("jobs"); // what it does not know there, the server removes
        QDir(folder.path()).mkdir("ppd");
        write("ppd/Etichette.ppd",
              "*PPD-Adobe: \"4.3\"\n*LanguageEncoding: ISOLatin1\n*cupsFilter: \"application/pdf 0 -\"\n"
              "*OpenUI *PageSize: PickOne\n*PageSize Larga: \"\"\n*PageSize ARCHB: \"\"\n"
              "*CloseUI: *PageSize\n*PaperDimension Larga: \"288 144\"\n"
              "*PaperDimension ARCHB: \"864 1296\"\n*CustomPageSize True: \"\"\n"
              "*ParamCustomPageSize Width: 1 points 72 360\n"
              "*ParamCustomPageSize Height: 2 points 72 360\n");
        write("cupsd.conf",
              "Listen " + root +
                  "/socket\nWebInterface No\nBrowsing Off\nDefaultAuthType None\n"
                  "<Location />\nOrder allow,deny\nAllow all\n</Location>\n"
                  "<Policy default>\n<Limit All>\nOrder allow,deny\nAllow all\n</Limit>\n</Policy>\n");
        write("files.conf", "FileDevice Yes\nServerRoot " + root + "\nRequestRoot " + root +
                                "/jobs\nCacheDir " + root + "\nStateDir " + root + "\nTempDir " + root +
                                "/jobs\nErrorLog " + root + "/errors\nAccessLog " + root +
                                "/accesses\nPageLog " + root + "/pages\n");
        const QByteArray ready = ">\nDeviceURI file:/dev/null\nState Idle\nAccepting Yes\n</";
        write("printers.conf", "<DefaultPrinter " + QByteArray(Name) + ready + "DefaultPrinter>\n<Printer " +
                                   QByteArray(Other) + ready + "Printer>\n");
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

    std::string last(const char *attribute) const { // that its job was given
        ipp_t *asked = ippNewRequest(IPP_OP_GET_JOB_ATTRIBUTES);
        const std::string job = "ipp://localhost/jobs/" + std::to_string(jobs());
        ippAddString(asked, IPP_TAG_OPERATION, IPP_TAG_URI, "job-uri", nullptr, job.c_str());
        ipp_t *answer = cupsDoRequest(CUPS_HTTP_DEFAULT, asked, "/");
        char value[256] = "";
        if (ipp_attribute_t *found = ippFindAttribute(answer, attribute, IPP_TAG_ZERO))
            ippAttributeString(found, value, sizeof value);
        ippDelete(answer);
        return value;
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
