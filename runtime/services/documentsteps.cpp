// Documents and programs that a step opens, and addresses.
#include "runtime/services/ownservices.h"
#include "runtime/services/programs.h"

#include <QFile>
#include <QFileInfo>
#include <QProcess>
#include <QStandardPaths>

namespace services {
namespace {

constexpr int AskCommand = 8120;
constexpr size_t LongestCommand = 514;

struct Outside { // what a step opens, prints or starts
    QString path;
    QStringList arguments = {};
};

// Some disks say of every file that it may be run.
bool isProgram(const QString &path) {
    QFile file(path);
    if (!QFileInfo(path).isExecutable() || !file.open(QFile::ReadOnly)) return false;
    const QByteArray start = file.read(4);
    return start == "\x7F"
                    "ELF" ||
           start.startsWith("#!");
}

// "/usr/bin/nota /p x.txt", with quotes around what holds blanks; a path alone needs none.
Answer<Outside> outsideOf(const QString &command, bool fromRecord) {
    if (QFileInfo::exists(command) && QFileInfo(command).isAbsolute()) return Outside{command};
    QStringList words = QProcess::splitCommand(command);
    if (words.isEmpty()) return Fail::NoParameter;
    const QString first = words.takeFirst();
    const bool isPath = QFileInfo(first).isAbsolute();
    const QString path = isPath ? first : fromRecord ? QString() : QStandardPaths::findExecutable(first);
    if (path.isEmpty() || !QFileInfo::exists(path)) return Failure(Fail::NoFile, {}, toText(first));
    return Outside{path, words};
}

Failure open(const Outside &outside, const MessageParameters &step) {
    if (step.prints) return printFile(outside.path);
    if (isProgram(outside.path)) return startProgram(outside.path, outside.arguments, step.toFront);
    return openWithDesktop(outside.path, step.toFront);
}

} // namespace

Failure sendMessageStep(StepCall &call) {
    MessageParameters step;
    if (!fromParameters(call.step.parameters, step)) return Fail::NoParameter;
    if (!step.isKnown) return Fail::NotAvailable;
    if (step.source == MessageParameters::File) {
        const Answer<QString> file = fileOfStep(call);
        return file ? open({*file}, step) : file.failure();
    }
    const bool fromRecord = step.source == MessageParameters::Field;
    const Answer<Text> text = textOfStep(call, {fromRecord, step.field, step.command});
    if (!text) return text.failure();
    if (text->empty() || text->size() > LongestCommand) return Fail::NoParameter;
    const QString command = toQString(*text).trimmed();
    if (hasKnownScheme(command) && !step.prints) return openAddress(command, fromRecord, step.toFront);
    const Answer<Outside> outside = outsideOf(command, fromRecord);
    if (!outside) return outside.failure();
    // Whoever wrote the record may not be the person at the screen.
    if (fromRecord && !questions().confirm(AskCommand, {*text})) return Fail::Stopped;
    return open(*outside, step);
}

Failure openAddressStep(StepCall &call) {
    AddressParameters step;
    if (!fromParameters(call.step.parameters, step)) return Fail::NoParameter;
    if (!call.has(Step::WithoutDialog) && !askAddress(call, step)) return {};
    const Answer<Text> address = textOfStep(call, step.address);
    if (!address) return address.failure();
    return openAddress(toQString(*address), step.address.fromField);
}

} // namespace services
