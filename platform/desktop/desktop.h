// What the programs tell the desktop that they run on.
#pragma once

#include <QCoreApplication>
#include <QIcon>
#include <QStringList>

class QWidget;

namespace desktop {

// A program as the desktop's menu knows it. Its windows get this name and picture too, and can be kept among
// the favourites.
struct Entry {
    QString id; // the application's name: by it the desktop finds the entry of a window
    QString name;
    QIcon picture;
    QString files;         // "%f": the program opens one, "%F": any number
    QStringList more = {}; // further lines
};

// Where this user's desktop looks for entries. Nothing while tests run.
QString dataFolder();

// True: the entry was new, or for a program at another place; else it stays as people have changed it. Where
// nothing can be written, nothing happens.
bool writeEntry(const Entry &entry, const QString &program = QCoreApplication::applicationFilePath(),
                const QString &folder = dataFolder());

// Writes a text unless the file holds it already. True: it did.
bool update(const QString &path, const QString &text);

// For a window that is to come up maximized, before it is shown.
void maximize(QWidget &window);

// For a window that people need now, though another program has the keys.
void bringToFront(QWidget &window);

} // namespace desktop
