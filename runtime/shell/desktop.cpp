#include "runtime/shell/desktop.h"

#include "platform/resources/resources.h"
#include "platform/toolbox/texts.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QGuiApplication>
#include <QImage>
#include <QProcess>
#include <QSaveFile>
#include <QStandardPaths>

namespace shell {
using namespace resources;
using namespace toolbox;

namespace {

constexpr int Extension = 2081, Type = 2082, Description = 2083; // texts of the resources
constexpr int ProgramPicture = 1, IconSize = 64;
constexpr char Icon[] = "TBPRO40R"; // in the theme of icons

QString words(int number) {
    return toQString(GetString(number));
}

// As values stand in a desktop entry.
QString asValue(QString text) {
    return text.replace('\\', "\\\\").replace('\n', "\\n").replace('\t', "\\t").replace('\r', "\\r");
}

// As one word of a desktop entry's command line.
QString asArgument(QString text) {
    for (const char special : {'\\', '"', '`', '$'})
        text.replace(special, QString('\\') + special);
    return '"' + text.replace('%', "%%") + '"';
}

QString typeEntry() {
    // The extension, or the mark that each solution carries near its beginning.
    return QString(R"(<?xml version="1.0" encoding="UTF-8"?>
<mime-info xmlns="http://www.freedesktop.org/standards/shared-mime-info">
  <mime-type type="%1">
    <comment>%2</comment>
    <icon name="%3"/>
    <glob pattern="*.%4"/>
    <magic><match type="string" offset="525" value="HBAM"/></magic>
  </mime-type>
</mime-info>
)")
        .arg(words(Type), words(Description).toHtmlEscaped(), Icon, words(Extension).toLower());
}

QString programEntry(const QString &program) {
    const QStringList lines{"[Desktop Entry]",
                            "Type=Application",
                            "Name=TBPRO40R",
                            QString("Icon=") + Icon,
                            "TryExec=" + asValue(program),
                            "Exec=" + asValue(asArgument(program)) + " %F",
                            "MimeType=" + words(Type) + ';',
                            "NoDisplay=true"};
    return lines.join('\n') + '\n';
}

bool write(const QString &path, const QByteArray &bytes) {
    QDir().mkpath(QFileInfo(path).path());
    QSaveFile file(path);
    return file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size() && file.commit();
}

bool update(const QString &path, const QString &contents) {
    const QByteArray wanted = contents.toUtf8();
    QFile file(path);
    if (file.open(QIODevice::ReadOnly) && file.readAll() == wanted) return false;
    return write(path, wanted);
}

} // namespace

bool writeDesktopEntries(const QString &program, const QString &folder) {
    const QString icon = folder + "/icons/hicolor/64x64/apps/" + Icon + ".png";
    if (!QFileInfo::exists(icon) && QDir().mkpath(QFileInfo(icon).path()))
        GetPicture(ProgramPicture, IconSize / 64.0).save(icon);
    const bool isTypeNew = update(folder + "/mime/packages/TBPRO40R.xml", typeEntry());
    const bool isProgramNew = update(folder + "/applications/TBPRO40R.desktop", programEntry(program));
    return isTypeNew || isProgramNew;
}

void tellDesktop() {
    if (QStandardPaths::isTestModeEnabled() || QGuiApplication::platformName() == "offscreen") return;
    const QString program = QCoreApplication::applicationFilePath();
    if (program.isEmpty()) return; // replaced since it was started
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation);
    const bool isNew = writeDesktopEntries(program, folder);
    // The desktop reads what these programs collect from the entries.
    const struct {
        const char *command, *entries, *result;
    } collectors[] = {{"update-mime-database", "/mime", "/mime.cache"},
                      {"update-desktop-database", "/applications", "/mimeinfo.cache"}};
    for (const auto &[command, entries, result] : collectors) {
        if (!isNew && QFileInfo::exists(folder + entries + result)) continue;
        QProcess collector;
        collector.setProgram(command);
        collector.setArguments({folder + entries});
        collector.setStandardOutputFile(QProcess::nullDevice());
        collector.setStandardErrorFile(QProcess::nullDevice());
        collector.startDetached();
    }
}

} // namespace shell
