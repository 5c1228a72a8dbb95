#include "platform/resources/resources.h"
#include "platform/resources/store.h"
#include "platform/toolbox/cursors.h"

#include <QFile>
#include <QPainter>
#include <QSvgRenderer>

namespace resources {

namespace {

template <class Map, class Key> const typename Map::mapped_type *find(const Map &map, const Key &key) {
    const auto at = map.find(key);
    return at == map.end() ? nullptr : &at->second;
}

template <class Lists> auto findItem(const Lists &lists, int list, int item) {
    const auto *items = find(lists, list);
    return items ? find(*items, item) : nullptr;
}

// Drawings are as large as their files say, in units.
QImage draw(const QString &file, double scale) {
    if (!QFile::exists(file)) return {};
    QSvgRenderer svg(file);
    QImage image((QSizeF(svg.defaultSize()) * scale).toSize(), QImage::Format_ARGB32_Premultiplied);
    if (image.isNull()) return {};
    image.fill(Qt::transparent);
    {
        QPainter painter(&image);
        svg.render(&painter);
    }
    image.setDevicePixelRatio(scale);
    return image;
}

} // namespace

Text GetIndString(int list, int item, const std::vector<Text> &with) {
    const Text *known = findItem(Store::get().lists, list, item);
    if (!known) return {};
    Text text = *known;
    for (size_t i = 0; i < with.size(); ++i)
        ReplaceAll(text, "^" + std::to_string(i), with[i]);
    return text;
}

int CountIndStrings(int list) {
    const auto *items = find(Store::get().lists, list);
    return items && !items->empty() ? items->rbegin()->first : 0;
}

Text GetString(int number) {
    const Text *text = find(Store::get().strings, number);
    return text ? *text : Text();
}

Text GetResource(std::string_view type, int id) {
    const Text *bytes = find(Store::get().tables, std::pair(std::string(type), id));
    return bytes ? *bytes : Text();
}

Pattern GetIndPattern(int list, int item) {
    const Pattern *pattern = findItem(Store::get().patterns, list, item);
    return pattern ? *pattern : Patterns::White;
}

const DialogTemplate *GetDialog(int number) {
    return find(Store::get().dialogs, number);
}

const DialogTemplate *GetError(int code) {
    return find(Store::get().errors, code);
}

static bool designs = false;
void showDesignItems() {
    designs = true;
}
bool showsDesignItems() {
    return designs;
}

std::unique_ptr<Menu> GetMenu(int id) {
    const MenuTemplate *source = find(Store::get().menus, id);
    if (!source || (source->designs && !designs)) return nullptr;
    auto menu = std::make_unique<Menu>(id, source->title);
    for (const MenuEntry &entry : source->items) {
        if (entry.designs && !designs) continue;
        if (entry.number == 0) {
            menu->appendSeparator();
            continue;
        }
        menu->append(entry.text, entry.number);
        if (entry.submenu) menu->setSubmenu(entry.number, entry.submenu);
        if (entry.hidden) menu->hideItem(entry.number);
    }
    return menu;
}

const std::vector<Accelerator> &GetAccelerators(const std::string &table) {
    static const std::vector<Accelerator> none;
    const auto *keys = find(Store::get().accelerators, table);
    return keys ? *keys : none;
}

QImage GetPicture(int id, double scale) {
    return draw(QString(":/resources/pictures/%1.svg").arg(id), scale);
}

bool HasCursor(int id) {
    return Store::get().cursors.count(id) > 0;
}

QCursor GetCursor(int id) {
    const QPoint *spot = find(Store::get().cursors, id);
    const QImage image = draw(QString(":/resources/cursors/%1.svg").arg(id), 1);
    return spot && !image.isNull() ? QCursor(QPixmap::fromImage(image), spot->x(), spot->y())
                                   : QCursor(Qt::ArrowCursor);
}

void InitCursorTable() {
    for (int kind = 0; kind <= 12; ++kind) {
        std::vector<QCursor> frames;
        for (int id = 1000 + 100 * kind; HasCursor(id); ++id)
            frames.push_back(GetCursor(id));
        if (!frames.empty()) SetCursorFrames(kind, frames);
    }
}

} // namespace resources
