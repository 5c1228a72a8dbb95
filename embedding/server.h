// What a kind of object has to do, and what it may ask of the object around it. Adding a kind: implement
// Server and add a row to serverRows().
#pragma once

#include "embedding/storage.h"

#include <QImage>
#include <QSize>
#include <memory>
#include <vector>

class QMenu;
class QPainter;
class QToolBar;
class QWidget;

namespace embedding {

enum class Error {
    None,
    Cancelled,     // by the user: nothing is told
    SourceMissing, // a link's file is not there
    NoProgram,     // no program opens such files
    UnknownKind,   // no server reads the object
    Failed         // all else
};

struct Verb {
    QString name;
    bool neverDirties = false;
};

// What edits an object within the frame, or in a window of its own. The server keeps them.
struct Editor {
    QWidget *view;
    std::vector<QMenu *> menus;
    QToolBar *tools;
};

class Site {
public:
    virtual ~Site() = default;
    virtual void changed() = 0; // looks different, or has another size
    virtual void save() = 0;    // now: the object's own program has saved it
    // Is open in another program that edits files in `folder`; or no longer.
    virtual void shown(bool open, const QString &folder = {}) = 0;
    virtual void failed(Error error) = 0; // later than the call that began it
    // Shows the editor until Server::edited(); in its own window if asked, or if there is no room in the
    // host's.
    virtual Error edit(const Editor &editor, bool ownWindow) = 0;
    virtual QWidget *window() = 0;
    virtual QString hostFile() = 0; // links are kept relative to it
};

// A file as it enters or leaves an object.
struct FileContent {
    QString name; // without a folder
    QByteArray bytes;
};

class Link {
public:
    virtual ~Link() = default;
    virtual QString source() = 0; // the file's full path
    virtual void setSource(const QString &path) = 0;
    virtual TbOleUpdate way() = 0;
    virtual void setWay(TbOleUpdate way) = 0;
    virtual bool isUpToDate() = 0; // false too when it cannot be reached
    virtual Error update() = 0;
};

class Server {
public:
    virtual ~Server() = default;

    virtual bool load(const Storage &storage) = 0;
    virtual Storage save() = 0;
    virtual bool isDirty() = 0; // since load() or save()

    // The same contents as a file, to turn one kind into another. take() answers false for files it cannot
    // hold.
    virtual FileContent file() = 0;
    virtual bool take(const FileContent &file) = 0;

    virtual std::vector<Verb> verbs() = 0; // from 0
    virtual Error doVerb(int verb) = 0;
    virtual bool isOpen() = 0; // in a program or window of its own
    virtual void edited() {}   // the editor is hidden again

    virtual QString title() = 0; // below its icon
    virtual QImage icon(int size) = 0;
    virtual QSize extent() = 0;      // hundredths of a millimetre
    virtual void setExtent(QSize) {} // only where it composes itself anew: else the picture is scaled
    virtual bool composes() { return false; }
    virtual void draw(QPainter &painter, const QRectF &place) = 0;
    virtual QImage picture() = 0; // what it shows, with its resolution

    virtual Link *link() { return nullptr; }
};

struct ServerRow {
    TbOleClass type;
    QString name, shortName; // as people read them
    bool isNew;              // can begin empty
    std::unique_ptr<Server> (*make)(Site &site);
};
const std::vector<ServerRow> &serverRows();
const ServerRow *serverRow(const TbOleClass &type); // null: no server reads it

extern const TbOleClass PackageType, LinkType, NoteType;
std::unique_ptr<Server> makePackage(Site &site);
std::unique_ptr<Server> makeLink(Site &site);
std::unique_ptr<Server> makeNote(Site &site);
std::unique_ptr<Server> makeForeign(); // of any other kind
std::unique_ptr<Server> linkTo(Site &site, const QString &path);
// A link from one host's file in another one: it leads to the same source from there. Either may be empty.
Storage movedLink(Storage link, const QString &from, const QString &to);

} // namespace embedding
