// The objects that are loaded: of the field in edit, open in other programs, or listed by a dialog. Private
// to this folder.
#pragma once

#include "embedding/embedding.h"
#include "runtime/documents/contents.h"
#include "runtime/objects/objects.h"

#include <QLockFile>

namespace objects {

class LiveObject {
public:
    // `window`: where it is shown, and who owns its dialogs. Silent: neither the user nor this folder hears
    // of it.
    LiveObject(ContentPlace place, QWidget *window, bool silent = false);
    ~LiveObject(); // without storing
    LiveObject(const LiveObject &) = delete;
    LiveObject &operator=(const LiveObject &) = delete;

    bool load(const Contents &contents); // false: told already
    Contents contents();                 // as the record keeps it; empty when it cannot be had
    // Into its record, if that still has this object. Also called by the library; store() asks it to.
    Failure put();
    bool store() { return TbOleSave(object); }
    // Also after undoing has brought it back. Not before it was stored there first.
    bool isInField() const;

    Document *home() const { return documentById(place.document); } // null: closed

    ContentPlace place;
    TbOleDoc *document;
    TbOleObject *object;
    bool writable = true;
    bool reachable = true;  // a link's source, as its record has it
    bool isOpen = false;    // in another program, or a window of its own
    bool isWaiting = false; // could not be stored yet
    bool isLost = false;    // its field holds something else by now
    bool isNoted = true;    // what was put into its record is stored, see noteStored()
    QStringList versions;   // that it has been in its field
    std::string folder;     // where another program edits it
    std::unique_ptr<QLockFile> lock;
};

// Those that are open elsewhere stay when their field is left, even when something else has been put there.
std::vector<std::unique_ptr<LiveObject>> &liveObjects();
// The one that was last stored there in this version; null when there is none. After undoing it is another
// one: that which is open elsewhere still has what was undone.
LiveObject *loadedAt(const ContentPlace &place, const QString &version);
// Loads what lies there, or finds it loaded; null when there is no object, or it was told why not.
LiveObject *loadAt(const ContentPlace &place, QWidget *window);
void forget(LiveObject *live);

Bytes bytesOf(const TbOleBlock &block); // which it frees
bool isObject(const Contents &contents);
QString versionOf(const Contents &contents); // of an object; empty for others
QString versionIn(const Answer<FieldValue> &value);
Answer<FieldValue> valueAt(const ContentPlace &place);
bool isInEdit(const ContentPlace &place); // what is stored there now goes if the edit is given up
Failure storeAt(ContentPlace &place,
                const Contents &contents); // which follows it; Fail::NoRecord: it is gone
// Of an object's small parts: "OLER" is there for every object.
enum class Found { Nothing, Object, Link };
Found findAt(const ContentPlace &place);
bool isBusy(); // nothing may be stored now

// ---- The field that is being edited (editing.cpp)
std::optional<ContentPlace> placeInEdit(); // of the container, or selected on a layout; nothing outside one
LiveObject *activeObject();                // of that field; null when it is not loaded
LiveObject *loadActive();                  // the same, loaded; null when there is none, or it was told why
void setActiveObject(LiveObject *live);
bool openActive(int verb);
int32_t heard(TbOleMessage &message); // from the library
void addEditing();

// ---- Commands
void addInsertCommand();
Failure insert(const TbOleInsertRequest &request);      // into the container in edit
int16_t insertFile(const std::string &path, int flags); // an alert's number
void addPasteCommand();
void addLinkCommands();
void addLinkSteps();
void addVerbs();                             // what the object in edit can do, in the menu
int32_t heardByLinks(TbOleMessage &message); // while their dialog is open
bool isLinksDialogUp();
void followLinks(); // those of the record shown, while nothing else goes on

// ---- Files that other programs edit (leftovers.cpp)
std::string folderForFiles();
void noteFolder(LiveObject &live, const std::string &folder);
// What was put into a record in edit counts as stored once the record is: if that was given up, it is
// offered.
void noteStored(LiveObject &live);
void removeFolder(LiveObject &live);
void offerLeftovers(Document &document);

} // namespace objects
