#include "runtime/services/programs.h"

#include <QFileInfo>
#include <QProcess>
#include <QRegularExpression>
#include <QStandardPaths>
#include <QUrl>
#include <QUuid>
#include <unistd.h>

namespace services {
namespace {

constexpr int PrintProgress = 8119, AskAddress = 8121;

// Window managers read from it when a program was wanted: one of moment 0 stays behind what people work in.
QProcessEnvironment surroundings(bool toFront) {
    QProcessEnvironment made = QProcessEnvironment::systemEnvironment();
    if (toFront) return made;
    made.insert("DESKTOP_STARTUP_ID", QUuid::createUuid().toString(QUuid::WithoutBraces) + "_TIME0");
    made.remove("XDG_ACTIVATION_TOKEN");
    return made;
}

// It may outlive this program, so it has no owner and no terminal of ours.
QProcess *makeProcess() {
    auto *process = new QProcess;
    process->setChildProcessModifier([] { setsid(); });
    process->setStandardOutputFile(QProcess::nullDevice());
    process->setStandardErrorFile(QProcess::nullDevice());
    QObject::connect(process, &QProcess::finished, process, &QObject::deleteLater);
    return process;
}

bool start(QProcess &process, const QString &program, const QStringList &arguments) {
    const QString path = QStandardPaths::findExecutable(program);
    if (!path.isEmpty()) {
        process.start(path, arguments);
        if (process.waitForStarted()) return true;
    }
    process.deleteLater();
    return false;
}

bool isDone(const QProcess &process) {
    return process.state() == QProcess::NotRunning;
}

} // namespace

Answer<int> runProgram(const QString &program, const QStringList &arguments, const QByteArray &input,
                       int progress) {
    QProcess *process = makeProcess();
    if (!start(*process, program, arguments)) return {};
    process->write(input);
    process->closeWriteChannel();
    const std::unique_ptr<Progress> shown = questions().progress(progress, 0, true);
    while (!process->waitForFinished(50) && !isDone(*process)) {
        if (shown->step(0)) continue;
        process->terminate();
        return Fail::Stopped;
    }
    if (process->exitStatus() != QProcess::NormalExit) return {};
    return process->exitCode();
}

Answer<int> showProgram(const QString &program, const QStringList &arguments, bool toFront) {
    constexpr int Patience = 2000;
    QProcess *process = makeProcess();
    process->setStandardInputFile(QProcess::nullDevice());
    process->setProcessEnvironment(surroundings(toFront));
    if (!start(*process, program, arguments)) return {};
    if (!process->waitForFinished(Patience) && !isDone(*process)) return 0;
    if (process->exitStatus() != QProcess::NormalExit) return {};
    return process->exitCode();
}

Failure openWithDesktop(const QString &pathOrAddress, bool toFront) {
    const Answer<int> code = showProgram("xdg-open", {pathOrAddress}, toFront);
    return code && *code == 0 ? Failure() : Fail::NotAvailable;
}

Failure startProgram(const QString &path, const QStringList &arguments, bool toFront) {
    QProcess process;
    process.setProgram(path);
    process.setArguments(arguments);
    process.setProcessEnvironment(surroundings(toFront));
    process.setWorkingDirectory(QFileInfo(path).absolutePath());
    return process.startDetached() ? Failure() : Fail::NotAvailable;
}

Failure printFile(const QString &path) {
    const Answer<int> code = runProgram("lp", {"--", path}, {}, PrintProgress);
    if (code.failed()) return code.failure();
    return code && *code == 0 ? Failure() : Fail::NotAvailable;
}

bool hasKnownScheme(const QString &address) {
    static const QRegularExpression known("^(https?|ftp|mailto|tel):",
                                          QRegularExpression::CaseInsensitiveOption);
    return known.match(address).hasMatch();
}

Failure openAddress(const QString &address, bool fromRecord, bool toFront) {
    static const QRegularExpression anyScheme("^[A-Za-z][A-Za-z0-9+.-]*:(?![0-9]+(/|$))"); // no port
    QString whole = address.trimmed();
    if (whole.isEmpty()) return Fail::NoParameter;
    if (whole.startsWith('/')) whole = QUrl::fromLocalFile(whole).toString(QUrl::FullyEncoded);
    if (!anyScheme.match(whole).hasMatch())
        whole.prepend(whole.contains('@') && !whole.contains('/') ? "mailto:" : "http://");
    if (fromRecord && !hasKnownScheme(whole) && !questions().confirm(AskAddress, {toText(whole)}))
        return Fail::Stopped;
    const QUrl url(whole);
    const QString encoded = url.isValid() ? QString::fromLatin1(url.toEncoded()) : whole;
    return openWithDesktop(encoded, toFront) ? Fail::NoParameter : Fail::None;
}

} // namespace services
