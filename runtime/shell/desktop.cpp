#include "runtime/shell/desktop.h"

#include "platform/desktop/desktop.h"
#include "platform/resources/resources.h"
#include "platform/toolbox/texts.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QProcess>

namespace shell {
using namespace resources;
using namespace toolbox;

namespace {

constexpr int Extension = 2081, Type = 2082, Description = 2083; // texts of the resources
constexpr int ProgramPicture = 1;
constexpr char Program[] = "TBPRO40R"; // its entry, and its picture in the theme of icons

QString words(int number) {
    return toQString(GetString(number));
}

// Of solutions and dictionaries.
QString typeEntries() {
    // The extension, or the mark that each solution carries near its beginning.
    return QString(R"(<?xml version="1.0" encoding="UTF-8"?>
<mime-info xmlns="http://www.freedesktop.org/standards/shared-mime-info">
  <mime-type type="%1">
    <comment>%2</comment>
    <icon name="%3"/>
    <glob pattern="*.%4"/>
    <magic><match type="string" offset="525" value="HBAM"/></magic>
  </mime-type>
  <mime-type type="application/x-varelo-dizionario-principale">
    <comment>Varelo Dizionario principale</comment><glob pattern="*.mpr"/>
  </mime-type>
  <mime-type type="application/x-varelo-dizionario-utente">
    <comment>Varelo Dizionario utente</comment><glob pattern="*.upr"/>
  </mime-type>
  <mime-type type="application/x-varelo-thesaurus">
    <comment>Varelo Thesaurus</comment><glob pattern="*.mth"/>
  </mime-type>
  <mime-type type="application/x-varelo-hyphenation">
    <comment>Varelo Hyphenation</comment><glob pattern="*.chy"/>
  </mime-type>
</mime-info>
)")
        .arg(words(Type), words(Description).toHtmlEscaped(), Program, words(Extension).toLower());
}

} // namespace

bool writeDesktopEntries(const QString &program, const QString &folder) {
    const bool isTypeNew = desktop::update(folder + "/mime/packages/TBPRO40R.xml", typeEntries());
    const QIcon picture(QPixmap::fromImage(GetPicture(ProgramPicture)));
    const QStringList more{"MimeType=" + words(Type) + ';', "NoDisplay=true"};
    const desktop::Entry entry{Program, Program, picture, "%F", more};
    const bool isProgramNew = desktop::writeEntry(entry, program, folder);
    return isTypeNew || isProgramNew;
}

void tellDesktop() {
    const QString program = QCoreApplication::applicationFilePath(), folder = desktop::dataFolder();
    if (program.isEmpty() || folder.isEmpty()) return; // replaced since it was started, or a test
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
