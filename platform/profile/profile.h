// Settings files in the old profile format, for all programs:
//
//     [Section]
//     Key=value
//
//     Profile settings(programFolder() + "/scf.ini");
//     int start = settings.number("Application", "RacAvvio", 0);
//     settings.write("Application", "RacAvvio", "3");
//
// Sections and keys are found whatever their case. Every read goes to the file, so several programs may share
// one; writing keeps comments, unknown lines and the order of everything else.
#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>
#include <optional>

class Profile {
public:
    explicit Profile(const QString &path) : path_(path) {}

    // The settings that the database runtime and its libraries share, one file for each user.
    static Profile varelo();

    QString path() const { return path_; }

    // The value without the blanks and the quotes around it; nothing when file, section or key is missing.
    // A key without a value gives an empty text.
    std::optional<QString> text(const QString &section, const QString &key) const;
    QString text(const QString &section, const QString &key, const QString &fallback) const;

    // The value as a decimal number: as far as its digits go, 0 when it does not begin with one.
    std::optional<int> number(const QString &section, const QString &key) const;
    int number(const QString &section, const QString &key, int fallback) const;

    // Whether the file now holds the value; if not, it is as it was. File, section and key are made as
    // needed. It is one step for other processes too. A text with a line break is refused.
    bool write(const QString &section, const QString &key, const QString &value);

private:
    QString path_;
};

// The folder, without a slash at its end, where a program keeps settings and data beside itself: the
// executable's own if it can be written, else one of the program's name below the user's data folder. That
// one is filled at the first start with all that lies beside the executable, programs and libraries left out.
QString programFolder();

// The same for a given executable's folder, program name and user's data folder.
QString programFolder(const QString &executableFolder, const QString &program, const QString &dataFolder);

// Writes a file beside its place and moves it there when it is whole: the earlier file stays as it was if
// anything fails, a full disk included, and error says what.
bool replaceFile(const QString &path, const QByteArray &bytes, QString *error = nullptr);

// Whether only this user and root can change a library or put another one in its place: file and folders are
// theirs, and closed to others. Asked before a library is loaded that does not come with the programs.
bool isSafeToLoad(const QString &library);

// Windows text, one byte a character (code page 1252). Characters that it lacks become '?', and `whole`
// tells.
QString fromWindowsText(const QByteArray &bytes);
QByteArray toWindowsText(const QString &text, bool *whole = nullptr);
// Text that a person may have written with any editor: UTF-8 where it can be that, else Windows text.
QString fromAnyText(const QByteArray &bytes);
