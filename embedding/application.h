// What the whole library shares: the host, its frame, and what is edited there.
#pragma once

#include "embedding/server.h"

#include <QPointer>
#include <QRect>
#include <QWidget>

class QMainWindow;
class QMenuBar;

namespace embedding {

struct Frame {
    QPointer<QMainWindow> window;
    TbOleRect space{}; // for tools, at each side
    QString settings;
    QPointer<QMenuBar> bar;
    int fileMenu = -1, windowMenu = -1;
    TbOleObject *inPlace = nullptr; // the one that is edited in it
};

struct Application {
    bool ready = false;
    QString name, folder;
    TbOleHost host{};
    Frame frame;
    bool busyDialog = true, notRespondingDialog = true;
};
Application &application();

int32_t tellHost(TbOleMessage &message); // 0 without a host
int32_t tellFrame(TbOleMsg message, int32_t value);

// Whether objects of this kind are never edited in place, by the profile's lists.
bool isListed(const TbOleClass &type, const QString &list);

// Before a file from a document is opened that could run something.
bool askToOpen(QWidget *owner, const QString &name);
// Tells the user what failed, with what he can do about it.
void report(Error error, TbOleObject *object, bool offerConvert);

inline QRect fromTbOleRect(const TbOleRect &r) {
    return {r.left, r.top, r.right - r.left, r.bottom - r.top};
}

} // namespace embedding
