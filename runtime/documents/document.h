// An open solution file, with or without a window.
//
//     Answer<Document *> file = openDocument(path);
//     ...
//     closeDocument(**file);
#pragma once

#include "platform/toolbox/locale.h"
#include "runtime/documents/action.h"
#include "runtime/documents/schema.h"

#include <any>
#include <functional>
#include <memory>
#include <string>
#include <typeindex>
#include <vector>

namespace documents {

// The current password's rights, as stored in its entry.
enum Privilege : uint16_t {
    PrivilegeOpen = 0x0001,
    PrivilegeEditRecords = 0x0002,
    PrivilegePrint = 0x0004,
    PrivilegeDesignLayouts = 0x0008,
    PrivilegeFullAccess = 0x0010,
    PrivilegeCreateRecords = 0x0020,
    PrivilegeDeleteRecords = 0x0040,
    PrivilegeScripts = 0x0080,
    PrivilegeValidationOverride = 0x0100,
    PrivilegeExport = 0x0200,
    PrivilegeDefineValueLists = 0x0400,
    PrivilegeLimitedMenus = 0x0800,
    PrivilegeMinimalMenus = 0x1000,
    AllPrivileges = 2047
};

struct DocumentData;
struct DocumentPrefs;
struct WindowStateRecord;

class Document {
public:
    ~Document();
    Document(const Document &) = delete;
    Document &operator=(const Document &) = delete;

    int id() const; // keep this across event loops; never given twice
    std::string path() const;
    Text title() const; // the file's name without its extension
    bool readOnly() const;
    bool isReadElsewhere() const; // it is read-only because another program reads it
    int recordCount() const;      // of the whole file

    // Places at the root of the file. Each call gives a slot of its own. The file stays in use until the last
    // slot on it is gone.
    FileSlot read() const;
    FileSlot write();     // joins the current Action; there must be one
    FileSlot temporary(); // edit copies, related lists; gone when the file closes. Joins too, if there is one
    FileSlot
    lists(); // found set, requests, sorted order: the file, or the temporary one when they lie beside it
    bool hasOwnLists() const; // they do: the file is read-only, or another machine's

    const IntlFormats &formats() const; // of the file's values
    const IntlNames &names() const;
    // People may see and type values in the program's own formats instead.
    const IntlFormats &formatsInUse() const;
    bool hasForeignFormats() const; // the file's differ, so there is a choice
    void useSystemFormats(bool use);
    uint16_t privileges() const;
    bool may(Privilege privilege) const { return privileges() & (privilege | PrivilegeFullAccess); }
    Text userName() const;

    // Fonts are stored by numbers of the file's own table; 0 stands for the default font. Local numbers are
    // those of platform/toolbox/fonts.h, and need a display.
    int16_t localFont(int16_t stored) const; // of a similar font when the machine lacks it
    int16_t storedFont(int16_t local);       // enters a new one, in an Action; without one a new font gives 0
    Text fontNameOf(int16_t stored) const;   // empty for a number without a font
    int16_t storedFontByName(std::string_view name);

    // What a higher folder keeps for this file: made at first use with T(Document &), gone before the file
    // closes, the last one first. A state may use others.
    template <class T> T &state() {
        if (void *held = findState(typeid(T))) return *static_cast<T *>(held);
        auto made = std::make_shared<T>(*this);
        keepState(typeid(T), made);
        return *made;
    }

private:
    friend struct OpenFiles;
    explicit Document(std::unique_ptr<DocumentData> data);
    void *findState(std::type_index type) const;
    void keepState(std::type_index type, std::shared_ptr<void> state);
    std::unique_ptr<DocumentData> d;
};

struct OpenOptions {
    bool readOnly = false;
    std::optional<Text> password = {}; // none: the file's own way, which may ask
    Document *origin = nullptr; // it needs this one: its password is tried first, its choice of formats holds
    Privilege needs = PrivilegeOpen; // PrivilegePrint when it opens only to print
    bool askPassword = false;        // even if the file has a default one
};
// A file that is open already is answered as it is. One that was not closed properly is verified first. May
// ask for a password, unless an Action is going on; failure 1: the user gave none. A file that cannot be
// written opens read-only.
Answer<Document *> openDocument(const std::string &path, const OpenOptions &options = {});
Answer<Document *> createDocument(const std::string &path); // a new file without fields
// With the last writes on the disk; not in an Action. When it does not take them the file stays open, so that
// they are not lost; `anyway` closes it all the same.
Failure closeDocument(Document &document, bool anyway = false);
// What a file needs before its values are read: called when one was opened for an `origin`, which may do so
// at once, in an Action too. Set by the program.
extern void (*whenNeeded)(Document &document);
// Makes a file that opens of one of the former generation, and answers its path. Set by the folder that can
// do it.
std::function<Answer<std::string>(const std::string &path)> &formerFiles();
Document *documentById(int id);                 // null when it has been closed
Document *documentAt(const std::string &path);  // null when it is not open; a path as path() tells it
const std::vector<Document *> &openDocuments(); // in the order of opening

// How the file's window was left, with what else is stored there; see storedrecords.h.
WindowStateRecord windowState(const Document &document);
Failure writeWindowState(Document &document, const WindowStateRecord &state); // in an Action
Failure keepWindowState(Document &document, const WindowStateRecord &state);  // makes an action of its own

DocumentPrefs prefsOf(const Document &document); // what its maker has set for the whole file

// What the program tells this folder at its start.
struct DocumentSettings {
    Text userName;                     // at most 31 characters
    std::string temporaryFolder;       // empty: the system's
    uint32_t passwordRounds = 210'000; // the work that it takes to try a password
};
DocumentSettings &documentSettings();

} // namespace documents
