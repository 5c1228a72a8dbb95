// Pictures of items, kept ready in the size in which they were drawn last.
#include "platform/toolbox/postscript.h"
#include "runtime/layouts/painter.h"

#include <QCache>
#include <QPainter>
#include <cmath>

namespace layouts {
namespace {

constexpr int CacheSize = 64 * 1024; // in KB of dots

struct PictureKey {
    int document;
    ItemStore store;
    Bytes item;
    QSize dots;
    bool operator==(const PictureKey &) const = default;
};
size_t qHash(const PictureKey &key, size_t seed) {
    return qHashMulti(seed, key.document, int(key.store),
                      QByteArrayView(key.item.data(), qsizetype(key.item.size())), key.dots.width(),
                      key.dots.height());
}

// Whatever may have changed a picture empties it.
class Pictures : public Observer {
public:
    QCache<PictureKey, QImage> cache{CacheSize};

    void closing(Document &) override { cache.clear(); }
    void changed(const std::vector<Change> &changes) override {
        for (const Change &change : changes) {
            if (change.kind == Change::Layout || change.kind == Change::Items ||
                change.kind == Change::TakenBack)
                return cache.clear();
        }
    }
};

Pictures &pictures() {
    static auto &all = *new Pictures; // pictures cannot be deleted at the end
    return all;
}

QImage read(Document &document, ItemStore store, const Bytes &item) {
    for (const ContentKind &kind : contentKinds()) {
        if (!kind.naturalSize || kind.isReference) continue; // no picture
        const Answer<Bytes> part = readItemPart(document, store, item, kind.part);
        if (!part) continue;
        QImage image = QImage::fromData(QByteArrayView(part->data(), qsizetype(part->size())));
        if (image.isNull()) continue;
        const Size16 size = objectSize(readItemPart(document, store, item, "OLEP").valueOr({}));
        if (size.width > 0) image.setDevicePixelRatio(double(image.width()) / size.width);
        return image;
    }
    return {};
}

constexpr int MostSharp = 600, MostSharpDots = 16'000'000; // dots an inch of paper, and in all

// As its program draws it: for paper, where dots of a preview would show. Null without one.
QImage sharpPicture(Document &document, ItemStore store, const Bytes &item, const Rect16 &to) {
    QSizeF dots = QSizeF(to.width(), to.height()) * (MostSharp / 72.0);
    dots *= std::min(1.0, std::sqrt(MostSharpDots / (dots.width() * dots.height())));
    const PictureKey key{document.id(), store, item + "EPS ", dots.toSize()};
    if (const QImage *known = pictures().cache.object(key)) return *known;
    const Answer<Bytes> program = readItemPart(document, store, item, "EPS ");
    const QImage drawn = program ? DrawPostScript(*program, dots.toSize()) : QImage();
    pictures().cache.insert(key, new QImage(drawn), std::max<int>(1, int(drawn.sizeInBytes() / 1024)));
    return drawn;
}

} // namespace

QImage pictureOf(Document &document, ItemStore store, const Bytes &item, QSize dots) {
    if (item.empty()) return {};
    const PictureKey key{document.id(), store, item, dots};
    if (const QImage *known = pictures().cache.object(key)) return *known;
    QImage image;
    if (dots.isEmpty()) {
        image = read(document, store, item);
    } else {
        image = pictureOf(document, store, item);
        image.setDevicePixelRatio(1); // scaled() minds it
        // Made smaller in one good step; made larger when drawn.
        if (!image.isNull() && (dots.width() < image.width() || dots.height() < image.height()))
            image = image.scaled(dots, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    }
    pictures().cache.insert(key, new QImage(image), std::max<int>(1, int(image.sizeInBytes() / 1024)));
    return image;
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
    const QSizeF size = pictureOf(document, store, item).deviceIndependentSize();
    if (size.isEmpty() || frame.isEmpty()) return {};
    return fitPicture((size * m_settings.zoom).toSize().expandedTo({1, 1}), frame, options);
}

void Painter::drawPicture(Document &document, ItemStore store, const Bytes &item, const Rect16 &frame,
                          uint16_t options) {
    const Rect16 to = placeOfPicture(document, store, item, frame, options);
    if (to.isEmpty() || !isHere(to) || measure) return;
    // Paper takes all there is.
    const double dots = m_canvas.isPaper() ? 0 : m_canvas.painter().device()->devicePixelRatioF();
    Saver saver(m_canvas);
    m_canvas.addClip(toQRect(frame));
    if (m_canvas.isPaper())
        if (const QImage sharp = sharpPicture(document, store, item, to); !sharp.isNull())
            return m_canvas.drawImage(sharp, to);
    m_canvas.drawImage(pictureOf(document, store, item, (QSizeF(to.width(), to.height()) * dots).toSize()),
                       to);
}

} // namespace layouts
