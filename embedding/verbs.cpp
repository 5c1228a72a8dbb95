// What can be done with an object, how large it is and how it looks.
#include "embedding/object.h"

#include <QBuffer>
#include <QMimeDatabase>
#include <QPainter>
#include <QUrl>

using namespace embedding;

namespace {

constexpr double UnitsPerInch = 2540;

// Layouts are drawn alike on all screens.
double dotsPerInch(const QPainter *painter, bool across) {
    if (!painter) return 96;
    return across ? painter->device()->logicalDpiX() : painter->device()->logicalDpiY();
}

int32_t toDots(const QPainter *painter, int32_t units, bool across) {
    return int32_t(qRound(units * dotsPerInch(painter, across) / UnitsPerInch));
}
int32_t toUnits(int32_t dots, bool across) {
    return int32_t(qRound(std::abs(double(dots)) * UnitsPerInch / dotsPerInch(nullptr, across)));
}

} // namespace

int32_t TbOleDoVerb(TbOleObject *object, int32_t verb, void *, const TbOleRect *, int32_t tellUser,
                    int32_t offerConvert) {
    if (!object || !object->server) return 0;
    if (std::exchange(object->extentPending, false)) object->server->setExtent(object->extent);
    const Error error = object->server->doVerb(verb);
    if (object->link() && error != Error::Cancelled) object->setAvailable(error != Error::SourceMissing);
    if (error != Error::None && tellUser) report(error, object, offerConvert);
    return error == Error::None;
}

int32_t TbOleDraw(TbOleObject *object, QPainter *painter, const TbOleRect *place, int32_t frame) {
    if (!object || !object->server || !painter || !place || TbOleIsInPlaceActive(object)) return 0;
    const QRect rect = fromTbOleRect(*place);
    if (object->aspect == TbOleIcon) {
        painter->drawImage(rect, object->picture());
    } else {
        object->server->draw(*painter, rect);
    }
    if (frame) {
        painter->setPen(QPen(Qt::gray, 1, object->link() ? Qt::DashLine : Qt::SolidLine));
        painter->drawRect(rect.adjusted(0, 0, -1, -1));
    }
    return 1;
}

int32_t TbOleGetObjectVerbs(TbOleObject *object, char name[80], int32_t *count, TbOleBlock *verbs) {
    if (name) *name = 0;
    if (count) *count = 0;
    if (verbs) *verbs = {};
    if (!object || !object->server) return 0;
    const ServerRow *row = serverRow(object->type());
    if (name) qstrncpy(name, (row ? row->shortName : object->kind()).toUtf8(), 80);
    QByteArray list;
    const std::vector<Verb> all = object->server->verbs();
    for (const Verb &verb : all)
        list += char(verb.neverDirties) + verb.name.toUtf8() + '\0';
    if (count) *count = int32_t(all.size());
    if (verbs) *verbs = blockOf(list + '\0');
    return 1;
}

int32_t TbOleVerbNeverDirties(TbOleObject *object, int32_t verb) {
    if (!object || !object->server) return 0;
    const std::vector<Verb> verbs = object->server->verbs();
    return verb >= 0 && size_t(verb) < verbs.size() && verbs[size_t(verb)].neverDirties;
}

int32_t TbOleGetExtentPixels(TbOleObject *object, void *reserved, int32_t *width, int32_t *height) {
    *width = *height = 0;
    if (!object || reserved) return 0;
    object->refreshExtent();
    *width = toDots(nullptr, object->extent.width(), true);
    *height = toDots(nullptr, object->extent.height(), false);
    return *width || *height;
}

int32_t TbOleSetExtentPixels(TbOleObject *object, int32_t width, int32_t height) {
    if (!object || !object->server) return 0;
    object->extentStale = false;
    object->extent = {toUnits(width, true), toUnits(height, false)};
    if (object->server->composes()) {
        object->server->setExtent(object->extent);
        object->extentPending = false;
    } else {
        object->extentPending = !object->server->isOpen();
    }
    return 1;
}

int32_t TbOleGetExtentSizeFromServer(int32_t force, TbOleObject *object) {
    if (object) object->refreshExtent(force);
    return object != nullptr;
}

int32_t TbOleXformWidthInHimetricToPixels(const QPainter *painter, int32_t width) {
    return toDots(painter, width, true);
}
int32_t TbOleXformHeightInHimetricToPixels(const QPainter *painter, int32_t height) {
    return toDots(painter, height, false);
}

int32_t TbOleGetDrawAspect(TbOleObject *object) {
    return object ? object->aspect : int32_t(TbOleContent);
}

int32_t TbOleSetDrawAspect(TbOleObject *object, int32_t aspect, int32_t silent) {
    if (!object || !object->server || (aspect != TbOleContent && aspect != TbOleIcon)) return 0;
    if (object->aspect == aspect) return 1;
    object->endEditing();
    if (object->server->composes())
        object->storage() = object->server->save(); // with its size, for the way back
    object->aspect = aspect;
    object->needsStore = true;
    object->refreshExtent(true);
    object->extentPending = false;
    if (!silent) object->tellChanged(0);
    return 1;
}

int32_t TbOleCopyData(TbOleObject *object, const char *format, void *, TbOleBlock *data) {
    *data = {};
    if (!object || !object->server || !format) return 0;
    const QByteArray wanted = format;
    QByteArray bytes;
    if (wanted == "image/png") {
        QBuffer buffer(&bytes);
        buffer.open(QIODevice::WriteOnly);
        object->picture().save(&buffer, "PNG");
    } else if (wanted == TbOleFiles) {
        if (object->link()) bytes = QUrl::fromLocalFile(object->link()->source()).toEncoded() + "\r\n";
    } else {
        const FileContent file = object->server->file();
        if (wanted == TbOleFileName)
            bytes = file.name.toUtf8();
        else if (wanted == TbOleAnyFile ||
                 QMimeDatabase().mimeTypeForFileNameAndData(file.name, file.bytes).name() == format)
            bytes = file.bytes;
    }
    if (!bytes.isEmpty()) *data = blockOf(bytes);
    return data->data != nullptr;
}
