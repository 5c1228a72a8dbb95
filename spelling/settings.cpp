#include "spelling/settings.h"

#include "platform/profile/profile.h"
#include "spelling/messages.h"
#include "spelling/spelling.h"

#include <QApplication>
#include <QButtonGroup>
#include <QDialog>
#include <QDialogButtonBox>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QGroupBox>
#include <QRadioButton>
#include <QScreen>
#include <QTemporaryFile>
#include <QVBoxLayout>
#include <cstring>
#include <dlfcn.h>

namespace {

QString withSlash(const QString &folder) {
    return folder.endsWith('/') ? folder : folder + '/';
}

QString findIn(const QString &folder, const QString &name) {
    QString path = folder == "." ? name : withSlash(folder) + name;
    return !folder.isEmpty() && QFileInfo(path).isFile() ? path : QString();
}

QString libraryFolder() {
    Dl_info info{};
    return dladdr(reinterpret_cast<void *>(&SPInitSpeller), &info)
               ? QFileInfo(QFile::decodeName(info.dli_fname)).path()
               : QString();
}

QString search(const QString &name, const QString &plainFolder) {
    if (name.contains('/')) return QFileInfo(name).isFile() ? name : QString();
    for (const QString &folder :
         {Profile::varelo().text("Varelo", textOf(5126), {}), plainFolder, sharedFolder()})
        if (QString path = findIn(folder, name); !path.isEmpty()) return path;
    return {};
}

int32_t searchInto(char *name, int32_t size, const QString &plainFolder) {
    QString found = name && *name ? search(QFile::decodeName(name), plainFolder) : QString();
    return !found.isEmpty() && copyPath(found, name, size);
}

// A group of radio buttons, each with its documented number and the code it stands for.
struct Choice {
    int item, code;
    const char *text;
};

QButtonGroup *addChoices(QVBoxLayout *layout, const QString &title, std::initializer_list<Choice> choices,
                         int current) {
    auto *box = new QGroupBox(title);
    auto *column = new QVBoxLayout(box);
    auto *group = new QButtonGroup(box);
    for (const Choice &choice : choices) {
        auto *button = new QRadioButton(choice.text);
        button->setObjectName(QString::number(choice.item));
        button->setChecked(choice.code == current);
        group->addButton(button, choice.code);
        column->addWidget(button);
    }
    layout->addWidget(box);
    return group;
}

} // namespace

QString sharedFolder() {
    std::optional<QString> folder = Profile::varelo().text("Varelo", "Varelo Directory");
    if (!folder || folder->isEmpty()) folder = programFolder();
    return QFileInfo(*folder).isDir() ? withSlash(*folder) : QString();
}

QString findFile(const QString &name) {
    return search(name, ".");
}

bool copyPath(const QString &path, char *buffer, qsizetype size) {
    QByteArray bytes = QFile::encodeName(path);
    if (bytes.size() >= size) return false;
    memcpy(buffer, bytes.constData(), size_t(bytes.size()) + 1);
    return true;
}

int32_t ML_GetVareloProfileString(const char *section, const char *key, const char *fallback, char *buffer,
                                  int32_t size, void *) {
    std::optional<QString> value = Profile::varelo().text(fromWindowsText(section), fromWindowsText(key));
    if (size <= 0) return 0;
    qstrncpy(buffer, value ? toWindowsText(*value).constData() : fallback ? fallback : "", size_t(size));
    return int32_t(strlen(buffer));
}

int16_t ML_GetVareloProfileInt(const char *section, const char *key, int16_t fallback, void *) {
    return int16_t(Profile::varelo().number(fromWindowsText(section), fromWindowsText(key), fallback));
}

int32_t ML_WriteVareloProfileString(const char *section, const char *key, const char *text, void *) {
    return Profile::varelo().write(fromWindowsText(section), fromWindowsText(key), fromWindowsText(text));
}

char *ML_GetVareloDir(char *buffer, void *) {
    if (!copyPath(sharedFolder(), buffer, SPPathSize)) *buffer = 0;
    return buffer;
}

int32_t FindVareloFile(void *) {
    return QFileInfo::exists(Profile::varelo().path());
}

int32_t SP_CFIsFileInPath(char *name, int32_t size, void *, int32_t, int32_t, int32_t) {
    return searchInto(name, size, ".");
}

int32_t CFIsFile(char *name, int32_t size, void *, int32_t, int32_t, int32_t) {
    return searchInto(name, size, libraryFolder());
}

int32_t FileExists(const char *path) {
    return QFileInfo::exists(QFile::decodeName(path));
}

void MakeTempFileName(char *buffer) {
    QTemporaryFile file(QDir::tempPath() + "/vrrsXXXXXX");
    file.setAutoRemove(false);
    if (!file.open() || !copyPath(file.fileName(), buffer, SPPathSize)) *buffer = 0;
}

int32_t IsNewShell() {
    return 1;
}
int32_t IsWin32s() {
    return 0;
}

int16_t SP_SpellingOptions(int16_t *whileTyping, int16_t *position) {
    useItalianTexts();
    QDialog dialog(QApplication::activeWindow());
    dialog.setObjectName("OPTIONSDLG");
    dialog.setWindowTitle("Opzioni di controllo ortografico");
    auto *layout = new QVBoxLayout(&dialog);
    auto *signal = addChoices(
        layout, "Controllo in fase di scrittura:",
        {{200, 8, "I&nattivo"}, {201, 6, "&Segnale acustico"}, {202, 7, "Segnale &visivo"}}, *whileTyping);
    auto *place = addChoices(layout, "Posizione della finestra di dialogo:",
                             {{203, 9, "&Automatica"}, {204, 10, "&Personalizzata"}}, *position);
    auto *buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    layout->addWidget(buttons);
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    if (signal->checkedButton()) signal->checkedButton()->setFocus();
    if (dialog.exec() != QDialog::Accepted) return 0;

    int16_t oldTyping = *whileTyping, oldPosition = *position;
    if (signal->checkedId() >= 0) *whileTyping = int16_t(signal->checkedId());
    if (place->checkedId() >= 0) *position = int16_t(place->checkedId());
    return *whileTyping != oldTyping || *position != oldPosition;
}

void SPCenterWindow(void *window) {
    auto *widget = static_cast<QWidget *>(window);
    QRect frame = widget->frameGeometry();
    frame.moveCenter(widget->screen()->availableGeometry().center());
    widget->move(frame.topLeft());
}
