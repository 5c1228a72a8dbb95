#include "runtime/services/mail.h"

#include "platform/profile/profile.h"
#include "runtime/services/programs.h"

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QMimeDatabase>
#include <QRegularExpression>
#include <QStandardPaths>
#include <QSysInfo>
#include <QTemporaryDir>
#include <QUrl>
#include <QUuid>

namespace services {
namespace {

constexpr int MailProgress = 8112;

bool isPlain(const QString &text) {
    return std::ranges::all_of(text, [](QChar c) { return c >= u' ' && c < u'\x7F'; });
}

// A line break would begin another header.
QString inOneLine(const QString &text) {
    static const QRegularExpression control("[\\x00-\\x1F\\x7F\\x85\\x{2028}\\x{2029}]+");
    return QString(text).replace(control, " ").trimmed();
}

// Other characters than plain ones travel in words of at most 75 characters, none of them cut.
QByteArray encoded(const QString &text) {
    constexpr int WordBytes = 45;
    if (isPlain(text) && text.size() < 900) return text.toLatin1();
    QByteArray all, word;
    const auto endWord = [&] {
        if (!word.isEmpty()) all += (all.isEmpty() ? "" : "\n ") + ("=?UTF-8?B?" + word.toBase64() + "?=");
        word.clear();
    };
    for (const char32_t character : text.toUcs4()) {
        const QByteArray bytes = QString::fromUcs4(&character, 1).toUtf8();
        if (word.size() + bytes.size() > WordBytes) endWord();
        word += bytes;
    }
    endWord();
    return all;
}

struct Address {
    QString name, address;
};

Address split(const QString &recipient) {
    static const QRegularExpression named("^(.*)<([^<>]+)>$");
    const QString line = inOneLine(recipient);
    const QRegularExpressionMatch match = named.match(line);
    if (!match.hasMatch()) return {{}, line};
    return {match.captured(1).remove('"').trimmed(), match.captured(2).trimmed()};
}

QByteArray recipients(const QStringList &all) {
    QByteArrayList written;
    for (const QString &each : all) {
        const auto [name, address] = split(each);
        if (name.isEmpty())
            written += address.toUtf8();
        else
            written +=
                (isPlain(name) ? '"' + QString(name).replace('\\', "\\\\").toLatin1() + '"' : encoded(name)) +
                " <" + address.toUtf8() + '>';
    }
    return written.join(",\n ");
}

QByteArray inLines(const QByteArray &bytes) {
    constexpr qsizetype BytesInLine = 57;
    QByteArray lines;
    lines.reserve(bytes.size() * 4 / 3 + bytes.size() / BytesInLine + 8);
    for (qsizetype at = 0; at < bytes.size(); at += BytesInLine)
        lines += bytes.mid(at, BytesInLine).toBase64() + '\n';
    return lines;
}

QByteArray textPart(const QString &text) {
    return "Content-Type: text/plain; charset=UTF-8\nContent-Transfer-Encoding: base64\n\n" +
           inLines(QString(text).replace('\n', "\r\n").toUtf8());
}

QByteArray filePart(const QString &path, const QByteArray &content) {
    const QString name = inOneLine(QFileInfo(path).fileName());
    const bool isSimple = isPlain(name) && !name.contains('"') && !name.contains('\\');
    const QByteArray written = isSimple ? "filename=\"" + name.toLatin1() + '"'
                                        : "filename*=UTF-8''" + QUrl::toPercentEncoding(name);
    return "Content-Type: " + QMimeDatabase().mimeTypeForFile(path).name().toLatin1() +
           "\nContent-Transfer-Encoding: base64\nContent-Disposition: attachment;\n " + written + "\n\n" +
           inLines(content);
}

// /usr/sbin is on the path of few people.
QString findSendmail() {
    const QString found = QStandardPaths::findExecutable("sendmail");
    return found.isEmpty() ? QStandardPaths::findExecutable("sendmail", {"/usr/sbin", "/usr/lib"}) : found;
}

// Mail programs read the file only when the person sends, and by then a solution may have written the next
// one in its place: each mail has a copy of its own, which stays as long as the system keeps such files.
// xdg-open takes no files. xdg-email has Thunderbird read the text as HTML, where "<" before a letter begins
// what nobody sees, and what it attaches as a list with commas.
Answer<int> showMail(Mail mail) {
    if (mail.attachment.isEmpty()) return showProgram("xdg-open", {asAddress(mail)});
    static const QRegularExpression tag("<(?=[A-Za-z/!?])");
    mail.text.replace(tag, "< ");
    QTemporaryDir folder;
    const QString copy = folder.filePath(QFileInfo(mail.attachment).fileName().replace(',', ' '));
    if (!QFile::copy(mail.attachment, copy)) return {};
    mail.attachment = copy;
    const Answer<int> code = showProgram("xdg-email", {asAddress(mail)});
    folder.setAutoRemove(!code || *code != 0);
    return code;
}

// Sent: 0; absent: it did not work.
Answer<int> handOver(const Mail &mail, const QByteArray &message, bool showFirst) {
    if (showFirst) return showMail(mail);
    const QString sendmail = findSendmail();
    if (sendmail.isEmpty()) return {};
    return runProgram(sendmail, {"-t", "-i"}, message, MailProgress);
}

Failure keep(const QByteArray &message) {
    QDir().mkpath(outbox());
    QFile file; // keeps its place: scripts, and other programs, send several in a millisecond
    do {
        const QString name = QDateTime::currentDateTime().toString("yyyy-MM-dd HH.mm.ss.zzz") + ".eml";
        file.setFileName(outbox() + '/' + name);
    } while (!file.open(QFile::NewOnly, QFile::ReadOwner | QFile::WriteOwner) && file.exists());
    // As a draft: mail programs take others for received ones.
    if (file.isOpen() && replaceFile(file.fileName(), "X-Unsent: 1\n" + message))
        return Failure(Fail::MailWaits, {}, toText(file.fileName()));
    if (file.isOpen()) file.remove();
    return Failure(Fail::CannotCreateFile, {}, toText(QFileInfo(file).fileName()));
}

} // namespace

Answer<QByteArray> composed(const Mail &mail) {
    QByteArray head = "To: " + recipients(mail.to) + '\n';
    if (!mail.cc.isEmpty()) head += "Cc: " + recipients(mail.cc) + '\n';
    if (!mail.subject.isEmpty()) head += "Subject: " + encoded(inOneLine(mail.subject)) + '\n';
    head += "Date: " + QDateTime::currentDateTime().toString(Qt::RFC2822Date).toLatin1() + '\n';
    const QByteArray unique = QUuid::createUuid().toByteArray(QUuid::WithoutBraces);
    head +=
        "Message-ID: <" + unique + '@' + QUrl::toAce(QSysInfo::machineHostName()) + ">\nMIME-Version: 1.0\n";
    if (mail.attachment.isEmpty()) return head + textPart(mail.text);

    QFile file(mail.attachment);
    if (!file.open(QFile::ReadOnly))
        return Failure(Fail::CannotOpenFile, {}, toText(QFileInfo(mail.attachment).fileName()));
    const QByteArray content = file.readAll(), line = "--" + unique;
    return head + "Content-Type: multipart/mixed; boundary=\"" + unique + "\"\n\n" + line + '\n' +
           textPart(mail.text) + line + '\n' + filePart(mail.attachment, content) + line + "--\n";
}

QString asAddress(const Mail &mail) {
    const auto addresses = [](const QStringList &recipients) {
        QStringList all;
        for (const QString &each : recipients)
            all += QUrl::toPercentEncoding(split(each).address, "@");
        return all.join(',');
    };
    QStringList parts;
    const auto add = [&](const char *what, const QString &encoded) {
        if (!encoded.isEmpty()) parts += what + encoded;
    };
    add("cc=", addresses(mail.cc));
    add("subject=", QUrl::toPercentEncoding(inOneLine(mail.subject)));
    add("body=", QUrl::toPercentEncoding(QString(mail.text).replace('\n', "\r\n")));
    add("attach=", QUrl::toPercentEncoding(mail.attachment, "/"));
    return "mailto:" + addresses(mail.to) + (parts.isEmpty() ? "" : "?" + parts.join('&'));
}

QString outbox() {
    return programFolder() + "/Posta in uscita";
}

Failure sendMail(const Mail &mail, bool showFirst) {
    const Answer<QByteArray> message = composed(mail);
    if (!message) return message.failure();
    const Answer<int> code = handOver(mail, *message, showFirst);
    if (code.failed()) return code.failure();
    return code && *code == 0 ? Failure() : keep(*message);
}

} // namespace services
