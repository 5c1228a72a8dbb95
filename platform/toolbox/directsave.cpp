#include "platform/toolbox/directsave.h"

#include "platform/desktop/x11.h"

#include <QFile>
#include <QFileInfo>
#include <QUrl>

#include <cstdlib>
#include <memory>

namespace toolbox {
namespace {

using desktop::atom;
using desktop::connection;

template <class Reply> using Owned = std::unique_ptr<Reply, decltype(&free)>;

xcb_window_t source() { // of the drag
    const Owned<xcb_get_selection_owner_reply_t> reply(
        xcb_get_selection_owner_reply(connection(),
                                      xcb_get_selection_owner(connection(), atom("XdndSelection")), nullptr),
        &free);
    return reply ? reply->owner : xcb_window_t(XCB_NONE);
}

// "Foto 2.png" when there is a "Foto.png".
QString freeName(const QString &path) {
    const QFileInfo info(path);
    const QString ending = info.suffix().isEmpty() ? QString() : '.' + info.suffix();
    QString name = path;
    for (int number = 2; QFile::exists(name) && number < 1000; ++number)
        name = info.path() + '/' + info.completeBaseName() + ' ' + QString::number(number) + ending;
    return name;
}

} // namespace

void offerFileName(const QString &name) {
    if (!connection()) return;
    const QByteArray bytes = name.toUtf8();
    xcb_change_property(connection(), XCB_PROP_MODE_REPLACE, source(), atom(DirectSave), atom("text/plain"),
                        8, uint32_t(bytes.size()), bytes.constData());
    xcb_flush(connection());
}

Bytes saveWhereDropped(const Bytes &file) {
    constexpr char Done[] = "S", Failed[] = "E";
    constexpr uint32_t LongestPlace = 4096; // in fours of bytes
    if (!connection()) return Failed;
    const Owned<xcb_get_property_reply_t> reply(
        xcb_get_property_reply(connection(),
                               xcb_get_property(connection(), false, source(), atom(DirectSave),
                                                XCB_GET_PROPERTY_TYPE_ANY, 0, LongestPlace),
                               nullptr),
        &free);
    if (!reply) return Failed;
    const QByteArray place(static_cast<const char *>(xcb_get_property_value(reply.get())),
                           xcb_get_property_value_length(reply.get()));
    const QUrl url = QUrl::fromEncoded(QByteArray(place.constData())); // some end it with a zero
    if (url.scheme() != "file" || url.path().isEmpty()) return Failed;
    QFile saved(freeName(url.path())); // the host in it is this one
    const bool written = saved.open(QIODevice::WriteOnly | QIODevice::NewOnly) &&
                         saved.write(file.data(), qint64(file.size())) == qint64(file.size()) &&
                         saved.flush();
    if (!written && saved.isOpen()) saved.remove();
    return written ? Done : Failed;
}

} // namespace toolbox
