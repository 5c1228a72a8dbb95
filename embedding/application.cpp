// Start and end, the host's frame, and what is told to the host.
#include "embedding/application.h"

#include "embedding/object.h"
#include "embedding/transfer.h"
#include "platform/profile/profile.h"

#include <QApplication>
#include <QMainWindow>
#include <QMenuBar>

namespace embedding {

Application &application() {
    static Application all;
    return all;
}

int32_t tellHost(TbOleMessage &message) {
    const TbOleHost &host = application().host;
    return host.notify ? host.notify(&message) : 0;
}

int32_t tellFrame(TbOleMsg message, int32_t value) {
    TbOleMessage told{};
    told.message = message;
    told.window = application().frame.window;
    told.value = value;
    return tellHost(told);
}

bool isListed(const TbOleClass &type, const QString &list) {
    const Profile profile = Profile::varelo();
    const QString section = application().frame.settings + ' ' + list, text = classText(type);
    const int count = std::min(profile.number(section, "Count", 0), 1000);
    for (int i = 1; i <= count; ++i) {
        if (profile.text(section, list + QString::number(i), {}).compare(text, Qt::CaseInsensitive) == 0)
            return true;
    }
    return false;
}

namespace {

EditorPlace *activePlace() {
    const TbOleObject *object = application().frame.inPlace;
    return object ? object->place.get() : nullptr;
}

} // namespace
} // namespace embedding

using namespace embedding;

int32_t TbOleInitialize(const char *name, const char *folder, const TbOleHost *host) {
    Application &all = application();
    if (all.ready) return 1;
    if (!qApp) return 0;
    all.name = QString::fromUtf8(name).left(255);
    all.folder = QString::fromUtf8(folder);
    if (host) all.host = *host;
    return all.ready = true;
}

int32_t TbOleInitFrame(QMainWindow *window, QWidget *, QWidget *, const TbOleRect *space,
                       const char *settings) {
    if (!window) return 0;
    Frame frame;
    frame.window = window;
    if (space) frame.space = *space;
    frame.settings = QString::fromUtf8(settings);
    if (TbOleObject *object = application().frame.inPlace) object->endEditing();
    application().frame = frame;
    return 1;
}

int32_t TbOleUnInitialize() {
    if (TbOleObject *object = application().frame.inPlace) object->endEditing();
    keepClipboard();
    application() = {};
    return 1;
}

int32_t TbOleSetFrameIPVars(QMenuBar *bar, int32_t fileMenu, int32_t windowMenu) {
    Frame &frame = application().frame;
    if (!frame.inPlace) {
        frame.bar = bar;
        frame.fileMenu = fileMenu;
        frame.windowMenu = windowMenu;
    }
    if (!frame.window) return 0;
    const QList<QAction *> actions = frame.window->findChildren<QAction *>();
    return int32_t(std::count_if(actions.begin(), actions.end(),
                                 [](const QAction *action) { return !action->shortcut().isEmpty(); }));
}

int32_t TbOleClearFrameIPVars() {
    Frame &frame = application().frame;
    if (frame.inPlace) return 0; // its menus still stand there
    frame.bar = nullptr;
    frame.fileMenu = frame.windowMenu = -1;
    return 0;
}

int32_t TbOleResizeIPFrame(const TbOleRect *border) {
    return border ? TbOleUpdateIPObjectRects() : 0;
}
int32_t TbOleResizeIPDoc(const TbOleRect *border) {
    return border ? TbOleUpdateIPObjectRects() : 0;
}
int32_t TbOleFrameWindowResized(int32_t, int32_t) {
    return TbOleUpdateIPObjectRects();
}

int32_t TbOleUpdateIPObjectRects() {
    EditorPlace *place = activePlace();
    if (place) place->follow();
    return place != nullptr;
}

int32_t TbOleFrameSetF1HelpState(int32_t enter) {
    return activePlace() ? tellFrame(TbOleMsgFrameContextHelp, enter) : 0;
}

int32_t TbOleDocContextSensitiveHelp(TbOleDoc *document, int32_t enter) {
    if (document && activePlace() && document->contextHelp != bool(enter)) {
        document->contextHelp = enter;
        tellFrame(TbOleMsgSiteContextHelp, enter);
    }
    return document != nullptr;
}

int32_t TbOleFrameWindowActivate(int32_t active) {
    EditorPlace *place = activePlace();
    if (place && active) place->focus();
    return place != nullptr;
}

QWidget *TbOleSetIPFocus() {
    EditorPlace *place = activePlace();
    QWidget *former = QApplication::focusWidget();
    if (!place) return nullptr;
    place->focus();
    return former;
}

int32_t TbOleDisableBusyDialogs(int32_t *notResponding, int32_t *busy) {
    Application &all = application();
    if (!all.frame.window) return 0;
    const bool former = std::exchange(all.busyDialog, false);
    const bool formerNotResponding = std::exchange(all.notRespondingDialog, false);
    if (notResponding) *notResponding = formerNotResponding;
    if (busy) *busy = former;
    return former;
}

int32_t TbOleEnableBusyDialogs(int32_t notResponding, int32_t busy) {
    if (!application().frame.window) return 0;
    application().notRespondingDialog = notResponding;
    application().busyDialog = busy;
    return 1;
}
