#include "platform/desktop/desktop.h"

#include "platform/profile/profile.h"

#include <QDir>
#include <QFileInfo>
#include <QGuiApplication>
#include <QStandardPaths>

namespace desktop {

namespace {

// As values stand in an entry.
QString asValue(QString text) {
    return text.replace('\\', "\\\\").replace('\n', "\\n").replace('\t', "\\t").replace('\r', "\\r");
}

// As one word of an entry's command line.
QString asArgument(QString text) {
    for (const char special : {'\\', '"', '`', '$'})
        text.replace(special, QString('\\') + special);
    return '"' + text.replace('%', "%%") + '"';
}

} // namespace

QString dataFolder() {
    if (QStandardPaths::isTestModeEnabled() || QGuiApplication::platformName() == "offscreen") return {};
    return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation);
}

bool writeEntry(const Entry &entry, const QString &program, const QString &folder) {
    if (program.isEmpty() || folder.isEmpty()) return false; // replaced since it was started, or a test
    const QString icon = folder + "/icons/hicolor/64x64/apps/" + entry.id + ".png";
    if (!QFileInfo::exists(icon) && QDir().mkpath(QFileInfo(icon).path()))
        entry.picture.pixmap({64, 64}, 1).save(icon);
    const QString path = folder + "/applications/" + entry.id + ".desktop",
                  place = "TryExec=" + asValue(program);
    QFile former(path);
    if (former.open(QIODevice::ReadOnly) && QString::fromUtf8(former.readAll()).split('\n').contains(place))
        return false;
    const QStringList lines{"[Desktop Entry]",
                            "Type=Application",
                            "Name=" + entry.name,
                            "Icon=" + asValue(icon), // GNOME looks for new names at the next login only
                            place,
                            "Exec=" + asValue(asArgument(program)) + ' ' + entry.files};
    return update(path, (lines + entry.more).join('\n') + '\n');
}

bool update(const QString &path, const QString &text) {
    const QByteArray wanted = text.toUtf8();
    QFile file(path);
    if (file.open(QIODevice::ReadOnly) && file.readAll() == wanted) return false;
    QDir().mkpath(QFileInfo(path).path());
    return replaceFile(path, wanted);
}

} // namespace desktop
