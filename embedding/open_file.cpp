#include "embedding/open_file.h"

#include "embedding/texts.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QProcess>
#include <QSocketNotifier>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <sys/inotify.h>
#include <unistd.h>
#include <utility>

namespace embedding {

bool openWithDesktop(const QString &path, const std::function<void(Error)> &failed) {
    const QString opener = QStandardPaths::findExecutable("xdg-open");
    if (opener.isEmpty()) return false;
    // Some desktops answer only when the program is closed, so it may outlive this one and has no owner.
    auto *process = new QProcess;
    process->setChildProcessModifier([] { setsid(); });
    process->setStandardInputFile(QProcess::nullDevice());
    process->setStandardOutputFile(QProcess::nullDevice());
    process->setStandardErrorFile(QProcess::nullDevice());
    QObject::connect(process, &QProcess::finished, process, [=](int code, QProcess::ExitStatus status) {
        process->deleteLater();
        if (status == QProcess::NormalExit && code)
            failed(code == 2 ? Error::SourceMissing : Error::NoProgram);
    });
    process->start(opener, {path});
    if (process->waitForStarted()) return true;
    process->deleteLater();
    return false;
}

FileWatch::FileWatch(const QString &path, std::function<void()> written)
    : m_notify(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)), m_path(path),
      m_time(QFileInfo(path).lastModified()) {
    const QByteArray folder = QFile::encodeName(QFileInfo(path).absolutePath());
    m_works =
        m_notify >= 0 && inotify_add_watch(m_notify, folder.constData(), IN_CLOSE_WRITE | IN_MOVED_TO) >= 0;
    if (!m_works) return;
    auto *notifier = new QSocketNotifier(m_notify, QSocketNotifier::Read, this);
    connect(notifier, &QSocketNotifier::activated, notifier, written);
}

FileWatch::~FileWatch() {
    if (m_notify >= 0) close(m_notify);
}

bool FileWatch::takeWritten() {
    if (!m_works) {
        const QDateTime former = std::exchange(m_time, QFileInfo(m_path).lastModified());
        return m_time != former;
    }
    const QByteArray name = QFile::encodeName(QFileInfo(m_path).fileName());
    alignas(inotify_event) char buffer[8192];
    bool written = false;
    for (ssize_t size; (size = read(m_notify, buffer, sizeof buffer)) > 0;) {
        for (ssize_t at = 0; at < size;) {
            const auto *event = reinterpret_cast<const inotify_event *>(buffer + at);
            written = written || (event->mask & IN_Q_OVERFLOW) || (event->len && name == event->name);
            at += ssize_t(sizeof(inotify_event) + event->len);
        }
    }
    return written;
}

QString plainName(const QString &name) {
    QString plain = QString(name).replace('\\', '/').section('/', -1);
    plain.removeIf([](QChar c) { return c.category() == QChar::Other_Control || c == u'\u202E'; });
    while (plain.startsWith('.') || plain.startsWith(' '))
        plain.remove(0, 1);
    const QString suffix = '.' + plain.section('.', -1).left(16);
    while (plain.toUtf8().size() > 200)
        plain = plain.left(plain.size() - suffix.size() - 8) + suffix;
    return plain.isEmpty() ? textOf(Texts::UntitledFile) : plain;
}

QString makePrivateFolder(const QString &parent) {
    if (parent.isEmpty() || !QDir().mkpath(parent)) return {};
    QTemporaryDir folder(parent + "/XXXXXX"); // readable by its owner only
    folder.setAutoRemove(false);
    return folder.isValid() ? folder.path() : QString();
}

} // namespace embedding
