#include "platform/profile/profile.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QSaveFile>
#include <QStandardPaths>
#include <QStringDecoder>
#include <QTemporaryDir>
#include <algorithm>
#include <cstdlib>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace {

constexpr char utf8Mark[] = "\xEF\xBB\xBF";

// Keeps other processes and threads from changing the file. The lock lies on a neighbour, because the file
// itself is replaced by each change, and ends with the process at the latest.
class FileLock {
public:
    explicit FileLock(const QString &path) {
        QFileInfo file(path);
        QString name = file.path() + "/." + file.fileName() + ".lock";
        descriptor_ = open(QFile::encodeName(name).constData(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
        // Another user's lock can be read at least.
        if (descriptor_ < 0) descriptor_ = open(QFile::encodeName(name).constData(), O_RDONLY | O_CLOEXEC);
        while (descriptor_ >= 0 && flock(descriptor_, LOCK_EX) != 0)
            if (errno != EINTR) {
                close(descriptor_);
                descriptor_ = -1;
            }
    }
    ~FileLock() {
        if (descriptor_ >= 0) close(descriptor_);
    }
    FileLock(const FileLock &) = delete;
    FileLock &operator=(const FileLock &) = delete;
    bool held() const { return descriptor_ >= 0; }

private:
    int descriptor_;
};

bool same(const QString &a, const QString &b) {
    return a.compare(b, Qt::CaseInsensitive) == 0;
}

bool quoted(const QString &text) {
    return text.size() >= 2 && text.front() == text.back() && (text.front() == '"' || text.front() == '\'');
}

// Quotes protect what reading would strip. A number may carry a blank in place of its sign, which needs none.
QString written(const QString &value) {
    QString trimmed = value.trimmed();
    bool isNumber = false;
    trimmed.toDouble(&isNumber);
    bool plain = value == trimmed ? !quoted(value) : isNumber && value == ' ' + trimmed;
    return plain ? value : '"' + value + '"';
}

bool fits(const QString &text) {
    return !text.contains('\n') && !text.contains('\r') && !text.contains(QChar(0));
}

// The file's lines as they stand, and where sections and keys are among them.
class Lines {
public:
    // False when there is a file but it cannot be read; then it must not be replaced.
    bool load(const QString &path) {
        QFile file(path);
        if (!file.exists()) return true;
        if (!file.open(QIODevice::ReadOnly)) return false;
        QByteArray bytes = file.readAll();
        if (file.error() != QFile::NoError) return false;
        const QString text = fromAnyText(bytes);
        utf8_ = text.size() != bytes.size(); // else every character is one byte
        if (!text.isEmpty()) lines_ = text.split('\n');
        if (!lines_.isEmpty() && lines_.last().isEmpty()) lines_.removeLast();
        if (!lines_.isEmpty() && !lines_.first().endsWith('\r')) lineEnd_.clear();
        return true;
    }

    bool save(const QString &path) const {
        QString text = lines_.join('\n');
        if (!lines_.isEmpty()) text += '\n';
        bool whole = true;
        QByteArray bytes = toWindowsText(text, &whole);
        if (utf8_ || !whole) bytes = utf8Mark + text.toUtf8();
        return replaceFile(path, bytes);
    }

    std::optional<QString> value(const QString &section, const QString &key) const {
        qsizetype line = findKey(section, key);
        if (line < 0) return std::nullopt;
        QString value = lines_[line].mid(lines_[line].indexOf('=') + 1).trimmed();
        return quoted(value) ? value.mid(1, value.size() - 2) : value;
    }

    void set(const QString &section, const QString &key, const QString &value) {
        QString entry = key + '=' + written(value) + lineEnd_;
        qsizetype line = findKey(section, key);
        if (line >= 0) {
            lines_[line] = entry;
            return;
        }
        qsizetype header = findSection(section);
        if (header < 0) {
            header = lines_.size();
            lines_.append('[' + section + ']' + lineEnd_);
        }
        qsizetype end = sectionEnd(header);
        while (lines_[end - 1].trimmed().isEmpty())
            --end;
        lines_.insert(end, entry);
    }

private:
    static bool isHeader(const QString &line) { return line.trimmed().startsWith('['); }
    static QString headerName(const QString &line) {
        QString name = line.trimmed().mid(1);
        return name.left(name.lastIndexOf(']')).trimmed();
    }
    static QString keyName(const QString &line) {
        qsizetype equals = line.indexOf('=');
        return equals < 0 || line.trimmed().startsWith(';') ? QString() : line.left(equals).trimmed();
    }

    qsizetype findSection(const QString &section) const {
        for (qsizetype i = 0; i < lines_.size(); ++i)
            if (isHeader(lines_[i]) && same(headerName(lines_[i]), section.trimmed())) return i;
        return -1;
    }
    qsizetype sectionEnd(qsizetype header) const {
        qsizetype end = header + 1;
        while (end < lines_.size() && !isHeader(lines_[end]))
            ++end;
        return end;
    }
    qsizetype findKey(const QString &section, const QString &key) const {
        qsizetype header = findSection(section);
        if (header < 0 || key.trimmed().isEmpty()) return -1;
        for (qsizetype i = header + 1; i < lines_.size() && !isHeader(lines_[i]); ++i)
            if (same(keyName(lines_[i]), key.trimmed())) return i;
        return -1;
    }

    QStringList lines_; // each without its '\n'
    QString lineEnd_ = "\r";
    bool utf8_ = false;
};

} // namespace

Profile Profile::varelo() {
    return Profile(QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/Varelo.Ini");
}

std::optional<QString> Profile::text(const QString &section, const QString &key) const {
    Lines lines;
    lines.load(path_);
    return lines.value(section, key);
}

QString Profile::text(const QString &section, const QString &key, const QString &fallback) const {
    return text(section, key).value_or(fallback);
}

std::optional<int> Profile::number(const QString &section, const QString &key) const {
    std::optional<QString> value = text(section, key);
    if (!value) return std::nullopt;
    long long number = std::strtoll(value->toLatin1().constData(), nullptr, 10);
    return int(std::clamp<long long>(number, INT_MIN, INT_MAX));
}

int Profile::number(const QString &section, const QString &key, int fallback) const {
    return number(section, key).value_or(fallback);
}

bool Profile::write(const QString &section, const QString &key, const QString &value) {
    if (!fits(section + key + value) || section.contains(']') || key.contains('=') ||
        key.trimmed().isEmpty() || key.trimmed().startsWith(';') || key.trimmed().startsWith('['))
        return false;
    if (!QDir().mkpath(QFileInfo(path_).path())) return false;
    FileLock lock(path_);
    Lines lines;
    if (!lock.held() || !lines.load(path_)) return false;
    if (lines.value(section, key) == value) return true;
    lines.set(section, key, value);
    return lines.save(path_);
}

namespace {

// Programs and libraries stay where they are installed; the folder may be a system one full of them.
bool isProgram(const QFileInfo &file) {
    return file.isExecutable() || file.fileName().endsWith(".so") || file.fileName().contains(".so.");
}

bool copyData(const QString &from, const QString &to) {
    if (!QDir().mkpath(to)) return false;
    for (const QFileInfo &entry :
         QDir(from).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot)) {
        QString target = to + '/' + entry.fileName();
        if (entry.isDir()) {
            if (!entry.isSymLink() && !copyData(entry.filePath(), target)) return false;
        } else if (entry.isFile() && !isProgram(entry)) {
            if (!QFile::copy(entry.filePath(), target)) return false;
            QFile::setPermissions(target, QFile::permissions(target) | QFile::ReadOwner | QFile::WriteOwner);
        }
    }
    return true;
}

} // namespace

QString programFolder() {
    return programFolder(QCoreApplication::applicationDirPath(),
                         QFileInfo(QCoreApplication::applicationFilePath()).fileName(),
                         QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation));
}

QString programFolder(const QString &executableFolder, const QString &program, const QString &dataFolder) {
    if (QFileInfo(executableFolder).isWritable()) return executableFolder;
    QString folder = dataFolder + '/' + program;
    if (QFileInfo::exists(folder)) return folder;
    // Filled under another name, so that an interrupted first start begins anew.
    QDir().mkpath(dataFolder);
    QTemporaryDir filling(folder + ".XXXXXX");
    if (!filling.isValid() || !copyData(executableFolder, filling.path())) return executableFolder;
    if (QDir().rename(filling.path(), folder)) filling.setAutoRemove(false);
    return QFileInfo::exists(folder) ? folder : executableFolder;
}

namespace {

// What the bytes 0x80 to 0x9F stand for; those without a character stand for themselves.
constexpr char16_t windowsCharacters[32] = {0x20AC, 0x81,   0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                            0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x8D,   0x017D, 0x8F,
                                            0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                            0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D,   0x017E, 0x0178};

} // namespace

bool replaceFile(const QString &path, const QByteArray &bytes, QString *error) {
    QSaveFile file(path);
    // commit() alone would take a file whose last part did not fit on the disk.
    if (file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size() && file.flush() && file.commit())
        return true;
    if (error) *error = file.errorString();
    return false;
}

QString fromAnyText(const QByteArray &bytes) {
    QStringDecoder utf8(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
    const QString text = utf8(bytes);
    return utf8.hasError() ? fromWindowsText(bytes) : text;
}

QString fromWindowsText(const QByteArray &bytes) {
    QString text = QString::fromLatin1(bytes);
    for (QChar &c : text)
        if (c >= QChar(0x80) && c <= QChar(0x9F)) c = windowsCharacters[c.unicode() - 0x80];
    return text;
}

QByteArray toWindowsText(const QString &text, bool *whole) {
    QByteArray bytes;
    bytes.reserve(text.size());
    if (whole) *whole = true;
    for (QChar c : text) {
        char16_t code = c.unicode();
        const char16_t *found = std::find(std::begin(windowsCharacters), std::end(windowsCharacters), code);
        if (found != std::end(windowsCharacters)) {
            bytes += char(0x80 + (found - windowsCharacters));
        } else if (code < 0x80 || (code >= 0xA0 && code <= 0xFF)) {
            bytes += char(code);
        } else {
            bytes += '?';
            if (whole) *whole = false;
        }
    }
    return bytes;
}
