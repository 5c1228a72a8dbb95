// A file that another program edits.
#pragma once

#include "embedding/server.h"

#include <QDateTime>
#include <QObject>
#include <QString>
#include <functional>

namespace embedding {

// Opens it with the desktop's program; false when there is no way to try. `failed` hears later that the
// desktop could not: it may take a while to answer.
bool openWithDesktop(const QString &path, const std::function<void(Error)> &failed);

// Hears when a file has been written, whole: in place or, as many editors do, beside it and renamed.
class FileWatch : public QObject {
public:
    FileWatch(const QString &path, std::function<void()> written); // called in the event loop
    ~FileWatch() override;
    bool takeWritten(); // since the last call

private:
    int m_notify;
    bool m_works = false; // else it can only look at the file's time
    QString m_path;
    QDateTime m_time;
};

// A name from elsewhere, as one that is safe in any folder.
QString plainName(const QString &name);
// A new folder of its own in `parent`, for the user alone; empty when it cannot be made.
QString makePrivateFolder(const QString &parent);

} // namespace embedding
