// What a point hits, from the front to the back.
#include "runtime/layouts/painter.h"

#include <algorithm>
#include <cmath>

namespace layouts {
namespace {

bool inOval(const Rect16 &r, Place p) {
    const double h = (2 * (p.h + 0.5) - r.left - r.right) / std::max(1, r.width());
    const double v = (2 * (p.v + 0.5) - r.top - r.bottom) / std::max(1, r.height());
    return h * h + v * v <= 1;
}

bool nearLine(const LayoutObject &object, Place p, double zoom) {
    const int pen = std::max(1, std::abs(int(object.attributes.penWidth)));
    const double left = object.rect.left + pen / 2, right = object.rect.right - (pen - pen / 2);
    const double top = object.rect.top + pen / 2, bottom = object.rect.bottom - (pen - pen / 2);
    const bool rising = object.kind == LayoutObject::RisingLine;
    const double dh = rising ? left - right : right - left, dv = bottom - top;
    const double qh = p.h - (rising ? right : left), qv = p.v - top;
    const double across = std::abs(dh) > std::abs(dv) ? qv - qh * dv / dh
                          : dv != 0                   ? qh - qv * dh / dv
                                                      : std::max(std::abs(qh), std::abs(qv));
    return std::abs(across) <= (2 / zoom + pen) / 2;
}

bool isOn(const LayoutObject &object, Place p, double zoom) {
    const Rect16 &r = object.rect;
    const bool inside = r.left <= p.h && p.h < r.right && r.top <= p.v && p.v < r.bottom;
    switch (object.kind) {
    case LayoutObject::GroupBegin:
    case LayoutObject::GroupEnd:
    case LayoutObject::Inert:
        return false;
    case LayoutObject::RisingLine:
    case LayoutObject::FallingLine:
        return inside && nearLine(object, p, zoom);
    case LayoutObject::Oval:
        return inside && inOval(r, p);
    default:
        return inside;
    }
}

class Finder {
public:
    Finder(const Layout &layout, Source &source, const DrawSettings &settings)
        : m_layout(layout), m_source(source), m_settings(settings) {}

    // Among some objects. `portal`: the one whose row they stand in; the point is then in its first row.
    Hit among(const std::vector<int> &objects, Place p, int portal, int row) {
        for (auto i = objects.rbegin(); i != objects.rend(); ++i) {
            const LayoutObject &object = m_layout.objects[size_t(*i)];
            if (!isOn(object, p, m_settings.zoom)) continue;
            const int button = m_layout.derived.button[size_t(*i)];
            if (button >= 0)
                return {Hit::Button, button, portal,
                        row,         1,      onCanvas(m_layout.objects[size_t(button)].rect, portal, row)};
            if (object.kind == LayoutObject::Portal) return inPortal(*i, p);
            if (object.kind == LayoutObject::Field && canBeHit(object)) return onField(*i, p, portal, row);
        }
        return {};
    }

private:
    bool canBeHit(const LayoutObject &object) {
        if (object.fieldOptions & NoEntry) return false;
        const Answer<FieldDefinition> definition =
            m_source.definition({object.relationship, object.field, 1});
        return !definition || definition->state != 0;
    }
    Rect16 onCanvas(const Rect16 &rect, int portal, int row) {
        if (portal < 0) return toUnits(rect, m_settings);
        return toUnits(offsetRect(rect, 0, (row - firstRow(portal)) * portalRows(m_layout, portal).step),
                       m_settings);
    }
    int firstRow(int portal) const {
        return m_settings.firstRow ? std::max(1, m_settings.firstRow(portal)) : 1;
    }

    Hit onField(int index, Place p, int portal, int row) {
        Hit hit{Hit::Field, index, portal, row, 1, {}};
        const int count = shownRepetitions(m_layout.objects[size_t(index)]);
        for (int r = 1; r <= count; ++r) {
            if (repetitionRect(m_layout, index, r, true).contains({int16_t(p.h), int16_t(p.v)})) {
                hit.repetition = r;
                break;
            }
        }
        hit.rect = fieldRect(m_layout, index, row, hit.repetition, m_settings);
        return hit;
    }
    Hit inPortal(int portal, Place p) {
        const PortalRows rows = portalRows(m_layout, portal);
        if (!rows.scrollBar.isEmpty() && p.h >= rows.scrollBar.left)
            return {Hit::ScrollBar, portal, portal, 0, 1, toUnits(rows.scrollBar, m_settings)};
        const int shown = std::clamp((p.v - rows.first.top) / std::max(1, rows.step), 0, rows.count - 1);
        const int row = shown + firstRow(portal);
        p.v -= shown * rows.step;
        Hit hit = among(m_layout.derived.ofPortal[size_t(portal)], p, portal, row);
        if (hit.kind != Hit::Nothing) return hit;
        return {Hit::Row, portal, portal, row, 1, onCanvas(rows.first, portal, row)};
    }

    const Layout &m_layout;
    Source &m_source;
    const DrawSettings &m_settings;
};

} // namespace

Hit hit(const Layout &layout, Source &source, Point16 point, const DrawSettings &settings, int part) {
    DrawSettings at = settings;
    if (part >= 0) at.at.v -= toUnits(layout.parts[size_t(part)].top, settings.zoom);
    Finder finder(layout, source, at);
    const Place p = toPoints(point, at);
    // Later parts are drawn over earlier ones.
    for (int i = int(layout.parts.size()) - 1; i >= 0; --i) {
        if (part >= 0 && part != i) continue;
        if (Hit found = finder.among(layout.derived.ofPart[size_t(i)], p, -1, 1); found.kind != Hit::Nothing)
            return found;
    }
    return {};
}

Hit hit(const Layout &layout, const RecordCursor &cursor, Point16 point, const DrawSettings &settings,
        int part) {
    return hit(layout, *recordSource(cursor), point, settings, part);
}

} // namespace layouts
