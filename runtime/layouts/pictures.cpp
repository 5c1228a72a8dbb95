// Pictures of items, kept ready in the size in which they were drawn last.
#include "platform/toolbox/pictures.h"
#include "platform/toolbox/postscript.h"
#include "runtime/layouts/painter.h"

#include <QCache>
#include <QCoreApplication>
#include <QDateTime>
#include <QFileInfo>
#include <QHash>
#include <QPainter>
#include <QSet>
#include <QThreadPool>
#include <algorithm>
#include <atomic>
#include <cmath>

namespace layouts {
namespace {

constexpr int CacheSize = 96 * 1024;                       // in KB of dots
constexpr int MostSharp = 600, MostSharpDots = 16'000'000; // dots an inch of paper, and in all
constexpr qint64 LargeDots = 2'000'000;        // from here on a photograph is read while the window goes on
constexpr int MostAwaited = 4, MostAtOnce = 2; // each takes its memory; those still seen are asked for again
constexpr int SoundPicture = 270, FilmPicture = 271;
constexpr int PlaceTexts = 32, NoFile = 4, Unreadable = 5;
constexpr QSize PlaceSize(100, 100);

struct ItemKey {
    int document;
    ItemStore store;
    Bytes item;
    QSize dots; // empty: of its size
    bool operator==(const ItemKey &) const = default;
};
size_t qHash(const ItemKey &key, size_t seed) {
    return qHashMulti(seed, key.document, int(key.store),
                      QByteArrayView(key.item.data(), qsizetype(key.item.size())), key.dots.width(),
                      key.dots.height());
}

// By what an item is shown.
struct Visible {
    enum Form : uint8_t { Nothing, Picture, Program, Symbol, Message } form = Nothing;
    Bytes bytes;            // of the picture
    QSize size;             // natural
    int number = 0;         // of the symbol, or the message...
    Text name;              // ...with a file's name
    bool mayChange = false; // without the document: the file comes back, or is another one
    std::string path = {};  // of that file
    Bytes state = {};       // what it was like
};

// Whatever may have changed a picture empties it.
class Pictures : public Observer {
public:
    QCache<ItemKey, QImage> cache{CacheSize};
    QHash<ItemKey, QSize> sizes;
    std::pair<ItemKey, Visible> last; // the size is asked first, then the picture
    QSet<ItemKey> awaited;
    std::atomic<int> changes = 0; // readers give up what is outdated

    void clear() {
        cache.clear();
        sizes.clear();
        last = {};
        awaited.clear();
        ++changes;
    }
    void closing(Document &) override { clear(); }
    void changed(const std::vector<Change> &changes) override {
        for (const Change &change : changes) {
            if (change.kind == Change::Layout || change.kind == Change::Items ||
                change.kind == Change::TakenBack)
                return clear();
        }
    }
};

Pictures &pictures() {
    static auto &all = *new Pictures; // pictures cannot be deleted at the end
    return all;
}

Bytes readFile(const std::string &path) {
    QFile file(QString::fromStdString(path));
    return !path.empty() && file.open(QIODevice::ReadOnly) ? file.readAll().toStdString() : Bytes();
}

Bytes stateOf(const std::string &path) {
    const QFileInfo file(QString::fromStdString(path));
    return std::to_string(file.lastModified().toMSecsSinceEpoch()) + ' ' + std::to_string(file.size());
}

Visible referred(Document &document, ItemStore store, const Bytes &item) {
    const Answer<Item> parts = readItem(document, store, item);
    if (!parts) return {};
    const Contents contents(*parts);
    const std::string path = contents.file(&document);
    const Bytes state = stateOf(path);
    Visible shown{Visible::Picture, readFile(path), {}, 0, {}, true, path, state};
    shown.size = PictureSize(shown.bytes);
    if (!shown.size.isEmpty()) return shown;
    shown.size = PostScriptBounds(shown.bytes).size();
    shown.form = Visible::Program;
    if (!shown.size.isEmpty()) return shown;
    return {Visible::Message, {}, PlaceSize, NoFile, contents.fileName(), true};
}

Visible symbol(int number) {
    return {Visible::Symbol, {}, GetPicture(number).size(), number, {}};
}

Visible shownBy(Document &document, ItemStore store, const Bytes &item) {
    bool any = false;
    for (const ContentKind &kind : contentKinds()) {
        Answer<Bytes> part = readItemPart(document, store, item, kind.part);
        if (!part) continue;
        any = true;
        QSize size;
        switch (kind.form) {
        case ContentForm::File:
            return referred(document, store, item);
        case ContentForm::Sound:
            return symbol(SoundPicture);
        case ContentForm::Film:
            return symbol(FilmPicture);
        case ContentForm::Object:
            return {};
        case ContentForm::Program:
            size = PostScriptBounds(*part).size();
            if (!size.isEmpty()) return {Visible::Program, std::move(*part), size, 0, {}};
            break;
        case ContentForm::Picture:
            size = PictureSize(*part);
            if (size.isEmpty()) break;
            const Size16 object = objectSize(readItemPart(document, store, item, "OLEP").valueOr({}));
            if (object.width > 0 && object.height > 0) size = {object.width, object.height};
            return {Visible::Picture, std::move(*part), size, 0, {}};
        }
    }
    return any ? Visible{Visible::Message, {}, PlaceSize, Unreadable, {}} : Visible();
}

const Visible &find(Document &document, ItemStore store, const Bytes &item) {
    Pictures &all = pictures();
    const ItemKey key{document.id(), store, item, {}};
    const auto isOutdated = [](const Visible &shown) {
        return shown.mayChange && (shown.path.empty() || shown.state != stateOf(shown.path));
    };
    if (all.last.first != key || isOutdated(all.last.second))
        all.last = {key, shownBy(document, store, item)};
    return all.last.second;
}

// A picture in a file of its own is another one after that has changed.
ItemKey keyOf(Document &document, ItemStore store, const Bytes &item, QSize dots) {
    const bool isOwn = pictures().sizes.contains({document.id(), store, item, {}});
    return {document.id(), store, isOwn ? item : item + find(document, store, item).state, dots};
}

// In place of what cannot be shown.
QImage message(const Visible &shown, QSize dots) {
    QImage image(dots.expandedTo({1, 1}), QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    const double scale =
        std::min(double(image.width()) / shown.size.width(), double(image.height()) / shown.size.height());
    painter.scale(scale, scale);
    const QRect all(QPoint(), (QSizeF(image.size()) / scale).toSize());
    painter.setPen(Qt::gray);
    painter.drawRect(all.adjusted(0, 0, -1, -1));
    QFont font;
    font.setPixelSize(10);
    painter.setFont(font);
    painter.setPen(Qt::black);
    painter.drawText(all.adjusted(4, 4, -4, -4), Qt::TextWrapAnywhere,
                     toQString(GetIndString(PlaceTexts, shown.number) + shown.name));
    return image;
}

QImage orMessage(const QImage &image, QSize dots) { // its head was sound, the rest is not
    return image.isNull() ? message({Visible::Message, {}, PlaceSize, Unreadable, {}}, dots) : image;
}

QImage draw(const Visible &shown, QSize dots) {
    switch (shown.form) {
    case Visible::Picture:
        return orMessage(DecodePicture(shown.bytes, dots), dots);
    case Visible::Program:
        return DrawPostScript(shown.bytes, dots);
    case Visible::Symbol:
        return GetPicture(shown.number, double(dots.width()) / std::max(1, shown.size.width()));
    case Visible::Message:
        return message(shown, dots);
    default:
        return {};
    }
}

QSize sizeOf(Document &document, ItemStore store, const Bytes &item) {
    if (item.empty()) return {};
    const ItemKey key{document.id(), store, item, {}};
    Pictures &all = pictures();
    if (const auto known = all.sizes.constFind(key); known != all.sizes.constEnd()) return *known;
    const Visible &shown = find(document, store, item);
    if (!shown.mayChange) all.sizes.insert(key, shown.size);
    return shown.size;
}

QImage kept(const ItemKey &key, const std::function<QImage()> &make) {
    if (const QImage *known = pictures().cache.object(key)) return *known;
    const QImage image = make();
    pictures().cache.insert(key, new QImage(image), std::max<int>(1, int(image.sizeInBytes() / 1024)));
    return image;
}

// What lies below shows where it is white.
QImage withoutWhite(const QImage &picture) {
    QImage clear = picture.convertToFormat(QImage::Format_ARGB32_Premultiplied);
    for (int y = 0; y < clear.height(); ++y) {
        auto *line = reinterpret_cast<QRgb *>(clear.scanLine(y));
        std::replace(line, line + clear.width(), qRgb(255, 255, 255), QRgb(0));
    }
    return clear;
}

// As its program draws it: for paper, where dots of a preview would show. Null without one.
QImage sharpPicture(Document &document, ItemStore store, const Bytes &item, QSize dots) {
    return kept({document.id(), store, item + "EPS ", dots}, [&] {
        const Answer<Bytes> program = readItemPart(document, store, item, "EPS ");
        return program ? DrawPostScript(*program, dots) : QImage();
    });
}

QThreadPool &readers() {
    static QThreadPool pool;
    pool.setMaxThreadCount(MostAtOnce);
    return pool;
}

// False: it is being read, and whoever draws is told when it is there.
bool isReady(const ItemKey &key, const Visible &shown) {
    Pictures &all = pictures();
    const bool isProgram = shown.form == Visible::Program; // which may take any time
    const bool isLarge =
        shown.form == Visible::Picture && qint64(shown.size.width()) * shown.size.height() >= LargeDots;
    if (!(isProgram || isLarge) || !picturesArrived || all.cache.contains(key)) return true;
    if (all.awaited.contains(key) || all.awaited.size() >= MostAwaited) return false;
    all.awaited.insert(key);
    readers().start([key, isProgram, bytes = shown.bytes, changes = all.changes.load()] {
        const auto isWanted = [&] { return changes == pictures().changes; };
        const QImage image = !isWanted() ? QImage()
                             : isProgram ? DrawPostScript(bytes, key.dots, isWanted)
                                         : DecodePicture(bytes, key.dots);
        if (!qApp) return;
        QMetaObject::invokeMethod(
            qApp,
            [key, isProgram, image, changes] {
                Pictures &all = pictures();
                if (changes == all.changes) {
                    all.awaited.remove(key);
                    kept(key, [&] { return isProgram ? image : orMessage(image, key.dots); });
                }
                if (picturesArrived) picturesArrived();
            },
            Qt::QueuedConnection);
    });
    return false;
}

} // namespace

std::function<void()> picturesArrived;

QImage pictureOf(Document &document, ItemStore store, const Bytes &item, QSize dots) {
    if (item.empty()) return {};
    if (dots.isEmpty()) dots = sizeOf(document, store, item);
    if (dots.isEmpty()) return {};
    const ItemKey key = keyOf(document, store, item, dots);
    const auto make = [&] { return draw(find(document, store, item), dots); };
    // What is missing may be there next time.
    if (!pictures().cache.contains(key) && find(document, store, item).form == Visible::Message)
        return make();
    return kept(key, make);
}

Rect16 fitPicture(QSize picture, const Rect16 &frame, uint16_t options) {
    const bool larger = picture.width() > frame.width() || picture.height() > frame.height();
    if (options & (larger ? 1 : 2)) {
        if (!(options & 4) || picture.isEmpty() || frame.isEmpty()) return frame;
        picture = picture.scaled(frame.width(), frame.height(), Qt::KeepAspectRatio).expandedTo({1, 1});
    }
    const int dh = frame.width() - picture.width(), dv = frame.height() - picture.height();
    const int left = frame.left + (options & 0x08 ? 0 : options & 0x20 ? dh : dh / 2);
    const int top = frame.top + (options & 0x10 ? 0 : options & 0x80 ? dv : dv / 2);
    return toRect16({left, top, picture.width(), picture.height()});
}

Rect16 Painter::placeOfPicture(Document &document, ItemStore store, const Bytes &item, const Rect16 &frame,
                               uint16_t options) const {
    const QSizeF size = sizeOf(document, store, item);
    if (size.isEmpty() || frame.isEmpty()) return {};
    return fitPicture((size * m_settings.zoom).toSize().expandedTo({1, 1}), frame, options);
}

void Painter::drawPicture(Document &document, ItemStore store, const Bytes &item, const Rect16 &frame,
                          uint16_t options) {
    const Rect16 to = placeOfPicture(document, store, item, frame, options);
    if (to.isEmpty() || !isHere(to) || measure) return;
    Saver saver(m_canvas);
    m_canvas.addClip(toQRect(frame));
    QSizeF dots = QSizeF(to.width(), to.height()) *
                  (m_canvas.isPaper() ? MostSharp / 72.0 : m_canvas.painter().device()->devicePixelRatioF());
    dots *= std::min(1.0, std::sqrt(MostSharpDots / (dots.width() * dots.height())));
    const QSize whole = dots.toSize().expandedTo({1, 1});
    if (m_canvas.isPaper())
        if (const QImage sharp = sharpPicture(document, store, item, whole); !sharp.isNull())
            return m_canvas.drawImage(sharp, to);
    const ItemKey key = keyOf(document, store, item, whole);
    if (!m_settings.printing && !pictures().cache.contains(key) && !isReady(key, find(document, store, item)))
        return;
    const QImage picture = pictureOf(document, store, item, whole);
    if (options & ClearWhite)
        return m_canvas.drawImage(
            kept({key.document, store, key.item + "clear", whole}, [&] { return withoutWhite(picture); }),
            to);
    m_canvas.drawImage(picture, to);
}

} // namespace layouts
