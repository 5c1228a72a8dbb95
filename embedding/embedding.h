// TBOLE: embedded and linked objects for a host that stores them as bytes. A library of flat functions.
//
//     TbOleHost host{notify, nullptr};
//     TbOleInitialize("Varelo", "/home/io/.../oggetti", &host);
//     TbOleInitFrame(mainWindow, nullptr, nullptr, &room, "Runtime");
//     TbOleDoc *document = TbOleNewDoc(window, "/home/io/Bottega.tb3");
//     TbOleObject *object = TbOleNewObject(document, nullptr, nullptr, 0);
//     if (TbOleLoadFromMemory(object, bytes, size, &persist, TbOleContent)) TbOleDoVerb(object, 0, ...);
//
// Everything is called from the thread of the host's QApplication. Handles are null for "none", which every
// function takes: it then does nothing and answers 0. Results are 1 for success and 0 for failure unless said
// otherwise; what failed has been told to the user where that is said. Texts and paths are UTF-8. Objects go
// before their document.
//
// While one of these functions runs, and whenever the user works in an object, the library tells the host
// what happened by TbOleHost::notify. The host may call any function from there but those that delete.
#pragma once

#include <cstddef>
#include <cstdint>

class QMainWindow;
class QMenuBar;
class QMimeData;
class QPainter;
class QWidget;

#define TBOLE_EXPORT extern "C" __attribute__((visibility("default")))

struct TbOleDoc;        // the objects of one window
struct TbOleObject;     // an embedded or linked object
struct TbOleDataObj;    // data for the clipboard or a drag
struct TbOleDropTarget; // a window that takes drags

struct TbOleRect {
    int32_t left, top, right, bottom;
};
struct TbOleBlock { // the host's own, free() its data
    uint8_t *data;
    size_t size;
};
struct TbOleClass {
    uint8_t bytes[16]; // all 0: none
};
enum TbOleAspect : int32_t { TbOleContent = 1, TbOleIcon = 4 };

// ---- What the library tells the host

enum TbOleMsg : int32_t {
    // The Links dialog. `object`: the link to go on after, null to start; the host puts the next one there,
    // or null.
    TbOleMsgNextLink = 1692,
    TbOleMsgCancelLink = 1693,    // break the link: 1 when that is done and nothing needs the object any more
    TbOleMsgObjectChanged = 1694, // looks different. value: 1 after Convert; needsStore
    TbOleMsgIsLinkSelected = 1695, // 1: the host shows it selected
    // The object in place wants `position`; the host leaves there where it may be, and answers 1 to agree.
    TbOleMsgPosRectChanged = 1696,
    TbOleMsgGetWindowContext = 1697, // fill `position` and `clip`, in the document's window
    TbOleMsgInPlaceActive = 1698,    // value: 1 begins to be edited in place, 0 ends
    TbOleMsgShowObject = 1705,       // bring it into view. value: 1 when the user works in it
    TbOleMsgActivateAs = 1706,       // call activateAs(object, activateAsData) for each object loaded
    TbOleMsgRefreshAfterConvert = 1707,
    TbOleMsgObjectReloaded = 1708, // value: the verb to run on it
    // Store it now: TbOleGetObjectInMem and TbOleGetPersistData. 1: it is stored. Else it still needs to be.
    TbOleMsgObjectSaved = 1713,
    // value 1: is being opened in a program of its own, which edits a file in the folder `text`. What that
    // program
    // saves there is told as long as the object lives; the folder stays, and is the host's to remove. 0: that
    // ended,
    // or did not begin.
    TbOleMsgShowWindow = 1714,
    TbOleMsgSiteContextHelp = 1715,
    TbOleMsgFrameContextHelp = 1716,
    TbOleMsgLinkState = 1717,      // value: 1 when the link's source can be reached now, 0 when no longer
    TbOleMsgLinkChanged = 1718,    // its source or its way of updating
    TbOleMsgShowLinks = 1719,      // the user wants the Links dialog
    TbOleMsgEnableModeless = 1720, // value: 0 while a dialog of the object is open, then 1
    TbOleMsgUIDeactivated = 1721,
    TbOleMsgDataChanged = 1722,   // of an object shown as an icon
    TbOleMsgViewChanged = 1723,   // its size may be another
    TbOleMsgSetStatusText = 1724, // `text`, empty for none
    TbOleMsgAspectChanged = 1725, // between content and icon
    TbOleMsgIsLinkKept = 1726     // 1: the user may neither break the link nor change where it leads
};

struct TbOleMessage {
    TbOleMsg message;
    QWidget *window; // of the object's document; of the frame for help and status text
    TbOleObject *object;
    int32_t value;
    int32_t needsStore;
    TbOleRect position, clip;
    const char *text;
    void (*activateAs)(TbOleObject *object, void *data);
    void *activateAsData;
};

struct TbOleHost {
    int32_t (*notify)(TbOleMessage *message); // 0 where no answer is named
    // 16001: title of Paste Special; 16002: an unknown kind of object; 16003: an error, with %1 for the
    // application and %2 for the code. Null, also as an answer: the library's own texts.
    const char *(*text)(int32_t number);
};

// ---- Start and end, and the frame that objects are edited in

// `folder`: a private one for files that other programs edit. It must outlast the program.
TBOLE_EXPORT int32_t TbOleInitialize(const char *application, const char *folder, const TbOleHost *host);
// The objects' tool bars may take as much of the frame as `space` says at each side; null: nothing. `client`
// holds the document windows, `bottom` a status area; both may be null. `settings` begins the names of the
// sections in the profile that list objects not to be edited in place ("Runtime NoInplace": Count=1,
// NoInplace1={...}).
TBOLE_EXPORT int32_t TbOleInitFrame(QMainWindow *frame, QWidget *client, QWidget *bottom,
                                    const TbOleRect *space, const char *settings);
TBOLE_EXPORT int32_t TbOleUnInitialize(); // the clipboard keeps what came from here
// The host's menus that stay while an object is edited in place: its first group and its windows, by their
// positions in the bar. The object's own menus come between them. Gives the number of the frame's keys.
TBOLE_EXPORT int32_t TbOleSetFrameIPVars(QMenuBar *bar, int32_t fileMenu, int32_t windowMenu);
TBOLE_EXPORT int32_t TbOleClearFrameIPVars();
TBOLE_EXPORT int32_t TbOleResizeIPFrame(const TbOleRect *border);
TBOLE_EXPORT int32_t TbOleFrameSetF1HelpState(int32_t enter);
TBOLE_EXPORT int32_t TbOleFrameWindowActivate(int32_t active);
TBOLE_EXPORT int32_t TbOleFrameWindowResized(int32_t width, int32_t height);
TBOLE_EXPORT QWidget *TbOleSetIPFocus();         // into the object; gives the widget that had it
TBOLE_EXPORT int32_t TbOleUpdateIPObjectRects(); // its place has changed: the library asks for it

// ---- Documents

// `name`: the host's file. Links find their source again when both moved together.
TBOLE_EXPORT TbOleDoc *TbOleNewDoc(QWidget *window, const char *name);
TBOLE_EXPORT int32_t TbOleDeleteDoc(TbOleDoc *document); // 0: an object still holds it
TBOLE_EXPORT QWidget *TbOleDocHwnd(TbOleDoc *document);
TBOLE_EXPORT int32_t TbOleResizeIPDoc(const TbOleRect *border);
TBOLE_EXPORT int32_t TbOleDocContextSensitiveHelp(TbOleDoc *document, int32_t enter);

// ---- Objects and their bytes

enum TbOleInsert : int32_t {
    TbOleInsertNew = 2,
    TbOleInsertFile = 4,
    TbOleInsertLink = 8,
    TbOleInsertAsIcon = 16
};
struct TbOleInsertRequest {
    int32_t flags; // TbOleInsert
    QWidget *owner;
    const char *caption; // null: the library's own
    TbOleClass type;     // of a new object
    char file[4096];
};
struct TbOlePersistData { // stored beside an object's bytes, least significant bytes first
    int32_t size;         // 16, else nothing of it is used
    int32_t pendingExtent;
    int32_t width, height; // in hundredths of a millimetre
};

// Two values of the host's own go with it. `silent`: it tells neither the host nor the user anything.
TBOLE_EXPORT TbOleObject *TbOleNewObject(TbOleDoc *document, void *refCon, void *userData, int32_t silent);
TBOLE_EXPORT int32_t TbOleDeleteObject(TbOleObject *object);                    // without saving; gives 0
TBOLE_EXPORT int32_t TbOleInsertObjectDlg(void *, TbOleInsertRequest *request); // 0: cancelled
TBOLE_EXPORT int32_t TbOleInsertObjectDlgFree(TbOleInsertRequest *request);
// The next two tell the user what failed. The object is there to be deleted then.
TBOLE_EXPORT int32_t TbOleCreateObject(TbOleObject *object, const TbOleInsertRequest *request);
TBOLE_EXPORT int32_t TbOleLoadFromMemory(TbOleObject *object, const uint8_t *bytes, size_t size,
                                         const TbOlePersistData *persist, int32_t aspect);
TBOLE_EXPORT int32_t TbOleGetObjectInMem(TbOleObject *object, TbOleBlock *bytes); // a compound file
TBOLE_EXPORT int32_t TbOleGetPersistData(TbOleObject *object, TbOlePersistData *persist);
// Has the host store the object if that is needed. 0: it could not be saved or stored, and still needs it.
TBOLE_EXPORT int32_t TbOleSave(TbOleObject *object);
TBOLE_EXPORT int32_t TbOleUpdateOpen(TbOleObject *object);
TBOLE_EXPORT int32_t TbOleClose(TbOleObject *object); // after saving
TBOLE_EXPORT void *TbOleGetRefCon(TbOleObject *object);
TBOLE_EXPORT TbOleObject *TbOlePutRefCon(TbOleObject *object, void *value);
TBOLE_EXPORT void *TbOleGetUserData(TbOleObject *object);
TBOLE_EXPORT QWidget *TbOleObjectHwnd(TbOleObject *object);
TBOLE_EXPORT int32_t TbOleAddRef(TbOleObject *object); // these two only count
TBOLE_EXPORT int32_t TbOleRelease(TbOleObject *object);

// ---- Working with an object

enum TbOleVerb : int32_t { TbOlePrimary = 0, TbOleShow = -1, TbOleOpen = -2 };

// `position` in the document's window. `report`: tells the user what failed; `offerConvert`: and offers a way
// out.
TBOLE_EXPORT int32_t TbOleDoVerb(TbOleObject *object, int32_t verb, void *, const TbOleRect *position,
                                 int32_t report, int32_t offerConvert);
TBOLE_EXPORT int32_t TbOleDraw(TbOleObject *object, QPainter *painter, const TbOleRect *place, int32_t frame);
// The kind's short name, and for each verb from 0 on a byte, 1 when it never changes the object, and its name
// with a 0; a 0 ends the list.
TBOLE_EXPORT int32_t TbOleGetObjectVerbs(TbOleObject *object, char name[80], int32_t *count,
                                         TbOleBlock *verbs);
TBOLE_EXPORT int32_t TbOleVerbNeverDirties(TbOleObject *object, int32_t verb);
TBOLE_EXPORT int32_t TbOleGetExtentPixels(TbOleObject *object, void *, int32_t *width, int32_t *height);
TBOLE_EXPORT int32_t TbOleSetExtentPixels(TbOleObject *object, int32_t width, int32_t height);
TBOLE_EXPORT int32_t TbOleGetExtentSizeFromServer(int32_t force, TbOleObject *object);
TBOLE_EXPORT int32_t TbOleXformWidthInHimetricToPixels(const QPainter *painter,
                                                       int32_t width); // null: the screen
TBOLE_EXPORT int32_t TbOleXformHeightInHimetricToPixels(const QPainter *painter, int32_t height);
TBOLE_EXPORT int32_t TbOleGetDrawAspect(TbOleObject *object);
TBOLE_EXPORT int32_t TbOleSetDrawAspect(TbOleObject *object, int32_t aspect, int32_t silent);
// What the object shows, "image/png", or holds: the type of its file, or TbOleAnyFile for whatever it is, and
// TbOleFileName. TbOleFiles: where a link's source lies.
#define TbOleAnyFile "application/octet-stream"
#define TbOleFileName "application/x-varelo-file-name"
TBOLE_EXPORT int32_t TbOleCopyData(TbOleObject *object, const char *format, void *, TbOleBlock *data);
TBOLE_EXPORT int32_t TbOleIsInPlaceActive(TbOleObject *object);
TBOLE_EXPORT int32_t TbOleIsInPlaceUIActive(TbOleObject *object);
TBOLE_EXPORT QWidget *TbOleGetInPlaceHwnd(TbOleObject *object);
TBOLE_EXPORT int32_t TbOleInPlaceDeactivate(TbOleObject *object);
TBOLE_EXPORT int32_t TbOleUIDeactivate(TbOleObject *object,
                                       int32_t quiet); // quiet: without TbOleMsgUIDeactivated
TBOLE_EXPORT int32_t TbOleReactivateAndUndo(TbOleObject *object);
TBOLE_EXPORT int32_t TbOleOnIPDocWindowActivate(TbOleObject *object, int32_t active);

// ---- Clipboard and drags

// Formats are media types. Objects travel in these; TbOleFiles is a list of files as file managers copy them,
// of which the first can be embedded or linked.
#define TbOleEmbeddedObject "application/x-varelo-object"
#define TbOleObjectDescriptor "application/x-varelo-object-descriptor"
#define TbOleFiles "text/uri-list"

// Supplies a format by TbOleSetData when somebody wants it; 0: it cannot.
using TbOleRender = int32_t (*)(TbOleDataObj *data, const char *format, void *value);
struct TbOlePasteEntry {
    const char *format;
    const char *name, *result; // as the dialog lists and explains it
    int32_t asIcon;            // may be shown as an icon
    int32_t link;              // pastes a link
};
enum TbOlePaste : int32_t { TbOlePasteChoice = 2, TbOlePasteLinkChoice = 4, TbOlePasteAsIcon = 8 };
struct TbOlePasteRequest {
    int32_t flags;    // TbOlePaste: what is chosen at first; afterwards, what was
    int32_t onlyLink; // nothing but a link may be chosen
    int32_t entry;    // of TbOleSetupPasteFmts
    const char *format;
    int32_t link, asIcon;
};

TBOLE_EXPORT TbOleDataObj *TbOleNewDataObj(TbOleRender render, void *value);
TBOLE_EXPORT int32_t TbOleDeleteDataObj(TbOleDataObj *data);
TBOLE_EXPORT int32_t TbOleSetOleData(TbOleDataObj *data, TbOleObject *object);
// `bytes` null: supplied when wanted. At most 32 formats.
TBOLE_EXPORT int32_t TbOleSetData(TbOleDataObj *data, const char *format, const void *bytes, size_t size);
TBOLE_EXPORT int32_t TbOleSetClipboard(TbOleObject *object, TbOleRender render,
                                       void *value); // null: empties it
// `data` null: what is on the clipboard.
TBOLE_EXPORT TbOleObject *TbOleGetOleData(TbOleDoc *document, const QMimeData *data, const char *format,
                                          int32_t link, void *refCon);
TBOLE_EXPORT int32_t TbOleGetData(const QMimeData *data, const char *format, TbOleBlock *bytes);
TBOLE_EXPORT int32_t TbOleQueryGetData(const QMimeData *data, const char *format);
TBOLE_EXPORT int32_t TbOleGetDataDrawAspect(const QMimeData *data);
TBOLE_EXPORT int32_t TbOleIsOleFormat(const char *format);
// Which formats a host can paste, the best one first; at most 20. Gives the first one that the clipboard has,
// or -1.
TBOLE_EXPORT int32_t TbOleSetupPasteFmts(const TbOlePasteEntry *entries, int32_t count);
TBOLE_EXPORT int32_t TbOlePasteSpecial(TbOleDoc *document, TbOlePasteRequest *request);
TBOLE_EXPORT int32_t TbOlePasteSpecialDlgFree(TbOlePasteRequest *request);
TBOLE_EXPORT int32_t TbOleGetUserType(const TbOleClass *type, char *name,
                                      int32_t size); // null: on the clipboard
TBOLE_EXPORT int32_t TbOleNewObjectDescriptor(const TbOleClass *type, int32_t aspect, int32_t width,
                                              int32_t height, const char *userType, const char *source,
                                              TbOleBlock *descriptor);
TBOLE_EXPORT int32_t TbOleStringFromCLSID(const TbOleClass *type, char text[40]);
TBOLE_EXPORT int32_t TbOleCLSIDNULL(const TbOleClass *type); // 1: it is none
TBOLE_EXPORT void *
TbOleCreateTargetDevice(void *printer); // objects look the same everywhere: the printer itself
TBOLE_EXPORT int32_t TbOleDeleteTargetDevice(void *device);

enum TbOleDropCode : int32_t { TbOleDragEnter = 0, TbOleDragOver = 1, TbOleDragLeave = 2, TbOleDrop = 3 };
// 1: takes it, with the effect (Qt::DropAction) left in *effect.
using TbOleDropProc = int32_t (*)(int32_t code, const QMimeData *data, void *value, int32_t keys,
                                  int32_t *effect);
TBOLE_EXPORT TbOleDropTarget *TbOleRegisterDragTarget(QWidget *window, TbOleDropProc drop, void *value);
TBOLE_EXPORT int32_t TbOleUnRegisterDragTarget(TbOleDropTarget *target);
// 0 moved, 1 copied, -2 cancelled, -1 failed.
TBOLE_EXPORT int32_t TbOleDoDragDrop(QWidget *source, void *, TbOleDataObj *data);

// ---- Links and conversion

enum TbOleUpdate : int32_t { TbOleAutomatic = 1, TbOleManual = 3 };

TBOLE_EXPORT int32_t TbOleIsLink(TbOleObject *object);
TBOLE_EXPORT int32_t TbOleLinkGetUpdateOptions(TbOleObject *object); // TbOleUpdate; 0: no link
TBOLE_EXPORT int32_t TbOleCanUpdateLink(TbOleObject *object);        // 0: its source was not to be reached
TBOLE_EXPORT int32_t TbOleUpdateLink(TbOleObject *object); // asks nothing. Objects that are no links: 1
TBOLE_EXPORT int32_t TbOleLinkIsUpToDate(TbOleObject *object);
TBOLE_EXPORT int32_t TbOleEditLinksDlg(TbOleDoc *document);
struct TbOleConvertRequest {
    QWidget *owner;
    const char *caption; // null: the library's own
};
TBOLE_EXPORT int32_t TbOleConvertObjDlg(TbOleObject *object, const TbOleConvertRequest *request, int32_t run);

// ---- While the desktop takes its time to open a file. Off: nothing is said about it.

TBOLE_EXPORT int32_t TbOleDisableBusyDialogs(int32_t *notResponding,
                                             int32_t *busy); // gives the former states
TBOLE_EXPORT int32_t TbOleEnableBusyDialogs(int32_t notResponding, int32_t busy);
