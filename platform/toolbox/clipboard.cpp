#include "platform/toolbox/clipboard.h"
#include "platform/toolbox/directsave.h"
#include "platform/toolbox/pictures.h"
#include "platform/toolbox/richtext.h"
#include "platform/toolbox/texts.h"
#include "platform/toolbox/windows.h"

#include <QApplication>
#include <QBuffer>
#include <QClipboard>
#include <QDrag>
#include <QDropEvent>
#include <QMimeData>
#include <QPointer>
#include <QTimer>
#include <QUrl>
#include <QWidget>
#include <algorithm>

namespace toolbox {

namespace {

bool isMedia(const std::string &type) {
    return type.find('/') != type.npos;
}

QString mimeOf(const std::string &type) {
    if (isMedia(type)) return QString::fromStdString(type);
    return "application/x-varelo-" + QString::fromLatin1(QByteArray::fromStdString(type).toHex());
}

Bytes toBytes(const QByteArray &data) {
    return data.toStdString();
}

Bytes pngOf(const QImage &picture, int quality = -1) {
    QBuffer file;
    picture.save(&file, "PNG", quality);
    return toBytes(file.data());
}

StyledText textIn(const Parts &parts) {
    StyledText text{parts.get("TEXT").value_or(""), {}, {}};
    SwapStyleScrap(parts.get("styl").value_or(""), text.styles);
    return text;
}

constexpr const char *Utf8Text = "text/plain;charset=utf-8"; // on Wayland GNOME takes accents from no other

// Offers the parts, and makes promised ones when another program wants them.
class Offer : public QMimeData {
public:
    explicit Offer(const Parts &parts) : parts(parts) {}

    QStringList formats() const override {
        QStringList list;
        for (const std::string &type : parts.types())
            list << mimeOf(type);
        if (parts.has("TEXT")) list << "text/plain" << Utf8Text;
        if (parts.has("styl")) list << "text/html";
        if (parts.has("BIT "))
            list << "application/x-qt-image"
                 << "image/png";
        if (parts.has("FNAM")) list << DirectSave;
        list.removeDuplicates();
        return list;
    }

    const Parts parts;

protected:
    QVariant retrieveData(const QString &format, QMetaType) const override {
        if (format == "text/plain" || format == Utf8Text) return toQString(parts.get("TEXT").value_or(""));
        if (format == "text/html") return toHtml(textIn(parts));
        for (const std::string &type : parts.types())
            if (mimeOf(type) == format) return QByteArray::fromStdString(parts.get(type).value_or(""));
        if (format == DirectSave)
            return QByteArray::fromStdString(saveWhereDropped(parts.get("FILE").value_or("")));
        const Bytes picture = parts.get("BIT ").value_or("");
        if (format == "application/x-qt-image") return DecodePicture(picture);
        if (format != "image/png") return {};
        constexpr int Quick = 80; // desktops ask for a copy at once, and this program waits until it is made
        return QByteArray::fromStdString(
            picture.starts_with("\x89PNG") ? picture : pngOf(DecodePicture(picture), Quick));
    }
};

// Pictures within make some HTML too long to be read to its end.
StyledText styledTextOf(const QMimeData &data) {
    const QString html = data.html();
    if (html.size() <= LongestHtml || !data.hasText()) return fromHtml(html);
    StyledText plain;
    plain.text = toText(data.text());
    return plain;
}

// `data` may be gone when a part is asked for, so it is looked up again.
Parts partsOf(const std::function<const QMimeData *()> &data) {
    Parts parts;
    const QMimeData *now = data();
    if (!now) return parts;
    if (const auto *own = dynamic_cast<const Offer *>(now)) return own->parts;
    const auto promise = [&](const std::string &type, std::function<Bytes(const QMimeData &)> make) {
        parts.promise(type, [data, make] { return data() ? make(*data()) : Bytes(); });
    };
    const QString prefix = mimeOf("");
    for (const QString &format : now->formats()) {
        // Some programs offer a "TEXT" of their own, which is not in our character set.
        if (!isMedia(format.toStdString())) continue;
        const bool isOwn = format.startsWith(prefix) && format.size() == prefix.size() + 8;
        promise(isOwn ? QByteArray::fromHex(format.mid(prefix.size()).toLatin1()).toStdString()
                      : format.toStdString(),
                [format](const QMimeData &m) { return toBytes(m.data(format)); });
    }
    if (now->hasUrls() && now->urls().value(0).isLocalFile()) {
        promise("OFN ", [](const QMimeData &m) { return toBytes(m.urls().value(0).toLocalFile().toUtf8()); });
        if (now->urls().size() > 1) parts.put("OFNS", {});
    } else if (now->hasHtml()) { // fonts have other numbers in another run of this program
        promise("TEXT", [](const QMimeData &m) { return styledTextOf(m).text; });
        promise("styl", [](const QMimeData &m) { return SwapStyleScrap(styledTextOf(m).styles); });
    } else if (now->hasText() && !parts.has("TEXT")) {
        promise("TEXT", [](const QMimeData &m) { return toText(m.text()); });
        promise("WTXT", [](const QMimeData &m) { return MapText(toText(m.text()), ToWindows); });
    }
    if (now->hasImage() && !parts.has("BIT "))
        promise("BIT ", [](const QMimeData &m) { return pngOf(qvariant_cast<QImage>(m.imageData())); });
    return parts;
}

constexpr std::pair<DragAction, Qt::DropAction> actionTable[] = {
    {DragCopy, Qt::CopyAction}, {DragMove, Qt::MoveAction}, {DragLink, Qt::LinkAction}};

Qt::DropActions toQt(int actions) {
    Qt::DropActions result;
    for (const auto &[own, qt] : actionTable)
        result.setFlag(qt, actions & own);
    return result;
}

int fromQt(Qt::DropActions actions) {
    int result = DragNone;
    for (const auto &[own, qt] : actionTable)
        result |= actions & qt ? own : 0;
    return result;
}

// Some programs offer to move only, and delete what was taken. A copy may always be answered, but not through
// Qt unless the event has it among its actions.
class CopiesToo : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject *object, QEvent *event) override {
        const QEvent::Type type = event->type();
        if (object->isWindowType() &&
            (type == QEvent::DragEnter || type == QEvent::DragMove || type == QEvent::Drop))
            (static_cast<QDropEvent *>(event)->*Opened::actions()) |= Qt::CopyAction;
        return false;
    }

private:
    struct Opened : QDropEvent {
        static constexpr Qt::DropActions QDropEvent::*actions() { return &Opened::m_actions; }
    };
};

// Turns Qt's drag events into the target's calls.
class DropFilter : public QObject {
public:
    DropFilter(QWidget *widget, DropTarget target) : QObject(widget), target(std::move(target)) {
        setObjectName("dropFilter");
        widget->setAcceptDrops(true);
        widget->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject *, QEvent *event) override {
        switch (event->type()) {
        case QEvent::DragEnter:
            if (target.wants) {
                // Taken here, whatever lies under the mouse now: else what lies below hears of all moves.
                const QMimeData *data = static_cast<QDropEvent *>(event)->mimeData();
                event->setAccepted(target.wants(partsOf([data] { return data; })));
                return true;
            }
            [[fallthrough]];
        case QEvent::DragMove:
            ask(*static_cast<QDropEvent *>(event), target.within);
            return true;
        case QEvent::DragLeave:
            if (target.leave) target.leave();
            return true;
        case QEvent::Drop:
            if (target.leave) target.leave();
            ask(*static_cast<QDropEvent *>(event), target.drop);
            return true;
        default:
            return false;
        }
    }

private:
    DropTarget target;

    static void ask(QDropEvent &event, const decltype(DropTarget::drop) &call) {
        const QPointF p = event.position();
        const QMimeData *data = event.mimeData();
        const int keys = toModifiers(event.modifiers());
        const DragAction action =
            call ? call(partsOf([data] { return data; }), {int16_t(p.x()), int16_t(p.y())}, keys,
                        fromQt(event.possibleActions()))
                 : DragNone;
        event.setDropAction(Qt::DropAction(int(toQt(action))));
        event.setAccepted(action != DragNone);
    }
};

} // namespace

void Parts::put(const std::string &type, Bytes data) {
    promise(type, [data = std::move(data)] { return data; });
}

void Parts::promise(const std::string &type, std::function<Bytes()> make) {
    std::erase_if(parts, [&](const Part &part) { return part.type == type; });
    auto made = std::make_shared<std::optional<Bytes>>();
    parts.push_back({type, [made, make = std::move(make)] {
                         if (!*made) *made = make();
                         return **made;
                     }});
}

bool Parts::has(const std::string &type) const {
    return std::any_of(parts.begin(), parts.end(), [&](const Part &part) { return part.type == type; });
}

std::optional<Bytes> Parts::get(const std::string &type) const {
    for (const Part &part : parts)
        if (part.type == type) return part.make();
    return {};
}

std::vector<std::string> Parts::types() const {
    std::vector<std::string> list;
    for (const Part &part : parts)
        list.push_back(part.type);
    return list;
}

void PutScrap(const Parts &parts) {
    QGuiApplication::clipboard()->setMimeData(new Offer(parts));
}

void ZeroScrap() {
    QGuiApplication::clipboard()->clear();
}

Parts GetScrap() {
    return partsOf([] { return QGuiApplication::clipboard()->mimeData(); });
}

void StopWinScrap() {
    const auto *own = dynamic_cast<const Offer *>(QGuiApplication::clipboard()->mimeData());
    if (!own) return;
    Parts kept;
    for (const std::string &type : own->parts.types())
        kept.put(type, *own->parts.get(type));
    PutScrap(kept);
}

DragSettings &dragSettings() {
    static DragSettings settings;
    return settings;
}

DragAction TrackDrag(Window &window, const Parts &parts, const QImage &picture, int actions) {
    auto *drag = new QDrag(window.widget()); // Qt deletes it
    drag->setMimeData(new Offer(parts));
    if (const std::optional<Bytes> name = parts.get("FNAM"))
        QTimer::singleShot(0, drag, [name = QString::fromStdString(*name)] { offerFileName(name); });
    if (!picture.isNull()) drag->setPixmap(QPixmap::fromImage(picture));
    return DragAction(fromQt(drag->exec(toQt(actions))));
}

void SetDropTarget(Window &window, DropTarget target) {
    static const QPointer<QObject> copies = [] {
        auto *filter = new CopiesToo(qApp);
        qApp->installEventFilter(filter);
        return filter;
    }();
    delete window.widget()->findChild<QObject *>("dropFilter", Qt::FindDirectChildrenOnly);
    new DropFilter(window.widget(), std::move(target));
}

} // namespace toolbox
